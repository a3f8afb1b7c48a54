// Plays script texts in the real player and compares what they trace with the lines that they expect. OD3 is
// played twice: compiled and interpreted. What od3_test runs without a player (no "#movie") is played as the
// code of a movie.
//
//     script_test FILE...     exit code 1 when a file fails; its first difference is printed
#include <unistd.h>

#include <cmath>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <regex>

#include "foundation/configuration.h"
#include "memory/script_thread.h"
#include "odc/odc.h"
#include "platform/headless/headless.h"
#include "platform/shell/application.h"
#include "platform/shell/standalone_player.h"
#include "player/movie/movie_thread.h"
#include "vm1/ork1_machine.h"

namespace {

namespace fs = std::filesystem;

void write(const fs::path& path, const odc::Bytes& bytes) {
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(bytes.data()), std::streamsize(bytes.size()));
}

// By the number that scripts know it by.
void pressKey(Player& player, int code) {
    constexpr std::pair<int, KeyEvent::SpecialKey> kSpecial[] = {
        {8, KeyEvent::kBackspace}, {9, KeyEvent::kTab},       {13, KeyEvent::kEnter}, {27, KeyEvent::kEscape},
        {33, KeyEvent::kPageUp},   {34, KeyEvent::kPageDown}, {35, KeyEvent::kEnd},   {36, KeyEvent::kHome},
        {37, KeyEvent::kLeft},     {38, KeyEvent::kUp},       {39, KeyEvent::kRight}, {40, KeyEvent::kDown},
        {45, KeyEvent::kInsert},   {46, KeyEvent::kDelete}};
    KeyEvent event;
    event.key = uint32_t(code);
    event.knownScriptKeyCode = code;
    for (const auto& [number, key] : kSpecial) {
        if (number != code) continue;
        event.key = key;
        event.isSpecialKey = true;
    }
    player.keyDown(event);
    player.deliverKeyToFocus(event);
    player.keyUp(event);
}

void send(StandalonePlayer& player, const odc::Input& input) {
    if (input.kind == odc::Input::Key) return pressKey(player, input.key);
    using Kind = host::MouseInput::Kind;
    host::Window* const window = player.window();
    const int x = int(std::lround(input.x)), y = int(std::lround(input.y));
    host::sendMouse(window, {.kind = Kind::kMove, .x = x, .y = y});
    if (input.kind == odc::Input::MouseDown) {
        host::sendMouse(window, {.kind = Kind::kDown, .x = x, .y = y, .button = 1});
    } else if (input.kind == odc::Input::MouseUp) {
        host::sendMouse(window, {.kind = Kind::kUp, .x = x, .y = y, .button = 1});
    }
}

// As a user does it, in a file beside the configuration.
void trust(const fs::path& movies, bool isTrusted) {
    const fs::path list = fs::path(host::folder(host::Folder::kData)) / "VovadIdevidTrust" / "test";
    fs::create_directories(list.parent_path());
    std::ofstream(list) << (isTrusted ? movies.string() : "");
}

std::string play(const odc::Movie& movie, const fs::path& folder, bool compiled) {
    trust(folder, movie.trusted);
    write(folder / "test.zmv", movie.bytes);
    for (const odc::File& file : movie.files) write(folder / file.name, file.bytes);

    std::string trace;
    {
        Application application;
        application.globals.config.errorReportingEnable = movie.log;
        application.globals.config.od3Mir = compiled;
        application.globals.traceSinkContext = &trace;
        application.globals.traceSink = [](void* lines, const char* text) {
            *static_cast<std::string*>(lines) += text;
        };
        if (StandalonePlayer* player = application.open((folder / "test.zmv").c_str())) {
            auto input = movie.input.begin();
            double due = 0;
            for (int step = 1, now = 0; step <= movie.steps; ++step) {
                for (; input != movie.input.end() && input->step <= step; ++input) {
                    send(*player, *input);
                    script_thread::clearUnusedStack();  // the steps' frames would keep what it leaves
                }
                // The frame that is due at the end is played, whichever way its time is rounded.
                due += player->rootMovie->framePeriod;
                const int end = int(std::floor(due + 0.001)) + 1;
                host::step(end - now);
                now = end;
            }
            if (player->ork1 && !player->ork1->missingNatives.empty()) {
                const auto& native = player->ork1->missingNatives[0];
                throw odc::Error{0, "the class library needs native " + std::to_string(native.classNumber) +
                                        ", " + std::to_string(native.method)};
            }
        }
    }
    return trace;
}

// The text as it reads in one version. A range in its first line, "#movie 4-9", stands for several movies;
// "//5-6= TEXT" is expected in some of them only.
std::string forVersion(const std::string& source, int version) {
    static const std::regex marks("^#movie \\d-\\d|//(\\d)(?:-(\\d))?(?=[=~])");
    std::string text;
    const char* rest = source.data();
    for (std::cregex_iterator it(rest, rest + source.size(), marks), end; it != end; ++it) {
        const std::cmatch& mark = *it;
        text.append(rest, mark[0].first);
        rest = mark[0].second;
        if (!mark[1].matched) {
            text += "#movie " + std::to_string(version);
        } else {
            const int first = *mark[1].first - '0', last = mark[2].matched ? *mark[2].first - '0' : first;
            text += version >= first && version <= last ? "//" : "// ";
        }
    }
    return text.append(rest, source.data() + source.size());
}

bool isBytecode(const fs::path& path, const std::string& source) {
    return odc::languageOf(path.string()) == odc::Language::kOd3 && source.find("#movie ") == source.npos;
}

odc::Movie movieOfBytecode(const std::string& source, const fs::path& path, const fs::path& folder) {
    const odc::Bytecode code = odc::buildBytecode(source, path.parent_path(), path.filename());
    std::vector<odc::Bytes> files =
        odc::buildBytecode("package { public function collectGarbage():void {} }").files;
    files.insert(files.end(), code.files.begin(), code.files.end());
    std::string tags = "#movie 9\n";
    for (size_t i = 0; i < files.size(); ++i) {
        const std::string name = std::to_string(i) + ".kob";
        write(folder / name, files[i]);
        tags += "#tag 72 @" + name + "\n";
    }
    odc::Movie movie = odc::buildMovie(tags, folder, odc::Language::kOd3);
    movie.expected = code.expected;
    return movie;
}

bool passes(const char* path, bool print) {
    const fs::path folder = fs::temp_directory_path() / ("script_test" + std::to_string(getpid()));
    fs::create_directories(folder);
    std::string fault;
    int first = 0, last = 0;
    try {
        std::ifstream in(path, std::ios::binary);
        if (!in) throw odc::Error(0, "cannot read it");
        const std::string source(std::istreambuf_iterator<char>(in), {});
        if (std::sscanf(source.c_str(), "#movie %1d-%1d", &first, &last) != 2) first = last = 0;
        for (; first <= last; ++first) {
            const odc::Movie movie =
                isBytecode(path, source)
                    ? movieOfBytecode(source, path, folder)
                    : odc::buildMovie(forVersion(source, first), fs::path(path).parent_path(),
                                      odc::languageOf(path), fs::path(path).filename());
            const std::string trace = play(movie, folder, true);
            if (print) std::fputs(trace.c_str(), stdout);
            odc::checkTrace(movie.expected, trace);
            if (fs::path(path).extension() == ".od3")
                odc::checkTrace(movie.expected, play(movie, folder, false));
        }
    } catch (const odc::Error& error) {
        fault = error.what();
    }
    fs::remove_all(folder);
    fs::remove_all(host::folder(host::Folder::kData));  // what it has stored
    if (!fault.empty() && last) fault += " (version " + std::to_string(first) + ")";
    if (!fault.empty()) std::fprintf(stderr, "%s:%s\n", path, fault.c_str());
    return fault.empty();
}

}  // namespace

int main(int argc, char** argv) {
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);  // dates read the same everywhere
    tzset();
    bool good = argc > 1;
    const bool print = good && argv[1] == std::string_view("-p");  // shows the trace output
    runOnScriptThread([&] {
        for (int i = print ? 2 : 1; i < argc; ++i) good &= passes(argv[i], print);
    });
    return good ? 0 : 1;
}
