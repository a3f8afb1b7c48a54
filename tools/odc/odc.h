#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

// The script tool as a library: a text of script and directives becomes a movie, together with everything a
// test runner needs to play it and to judge what it traced. README.md beside this file describes the texts.
namespace odc {

using Bytes = std::vector<uint8_t>;

// A fault in the source. what() is "LINE: text", so a caller that knows the file prints "FILE:" in front.
struct Error : std::runtime_error {
    Error(int line, const std::string& text)
        : std::runtime_error(std::to_string(line) + ": " + text), line(line) {}
    int line;
    std::string file;  // empty: the source that the caller gave
};

enum class Language { kOd2, kOd3 };  // for the first script machine, for the second

// A trace line that the movie must write, from a comment "//= TEXT" or "//~ TEXT".
struct Expectation {
    int line;          // of the source, for the runner's message
    std::string text;  // without line end
    bool prefix;       // the trace line need only begin with the text
};

// Input to hand to the player just before a step is played ("#at").
struct Input {
    enum Kind { MouseMove, MouseDown, MouseUp, Key };

    int step;  // from 1: the first step played
    Kind kind;
    double x, y;  // mouse: pixels of the movie's stage; a press or release also moves there
    int key;      // Key: the key's code, pressed and released
};

struct File {
    std::string name;  // relative to the folder in which the movie is played
    Bytes bytes;
};

// How to run it: write `files` beside the movie, start the player with `bytes`, then play `steps` steps of
// one frame period each, giving it the `input` of a step first. The player's trace lines, split at line ends,
// must match `expected` one by one, none too many and none too few.
struct Movie {
    Bytes bytes;
    std::vector<Expectation> expected;  // in the order of the source
    std::vector<Input> input;           // ascending by step; equal steps in the order of the source
    std::vector<File> files;            // further movies that this one loads
    std::vector<std::string> inputs;    // files that the source has named, relative to its folder
    int steps = 0;
    bool log = false;      // player messages count as trace lines, written "[kind number] text"
    bool trusted = false;  // the user trusts the movie's folder
};

// OD3 code that needs no player: the entry script of each KOB file is run in turn, all in one domain.
struct Bytecode {
    std::vector<Bytes> files;
    std::vector<Expectation> expected;
    std::vector<std::string> inputs;  // like those of a movie
};

// All throw Error. Files that the source names are looked for in `folder`; `name` is what "#debug" calls the
// source.
Movie buildMovie(std::string_view source, const std::string& folder = ".", Language language = Language::kOd2,
                 const std::string& name = "test.od3");
// For a debugger: OD3 code then holds files, lines and the names of registers. For OD2 they stand in
// a file beside each movie, whose name ends in ".zmx"; that of the first movie is `debugFile`.
Movie buildDebugMovie(std::string_view source, Bytes* debugFile, const std::string& folder = ".",
                      Language language = Language::kOd2, const std::string& name = "test.od2");
Bytecode buildBytecode(std::string_view source, const std::string& folder = ".",
                       const std::string& name = "test.od3");

// Throws Error at the first line that differs, is missing or is one too many.
void checkTrace(const std::vector<Expectation>& expected, std::string_view traced);

Language languageOf(std::string_view fileName);

}  // namespace odc
