/*
 * Feeds faulty sources to the builders of odc and compares the message of the odc::Error they
 * throw with the one expected. The tests walk tables of sources and messages, so a failing row is
 * reported and the rows behind it still run. A message begins with the number of the line at
 * fault, counted from 1. Where a table also holds sources that must be accepted, an empty message
 * stands for no error. Tests that need files write them to the temporary folder, under names that
 * hold the process id, and remove them at the end.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "odc/library.h"

namespace {

// Each source is broken in one place; the tool must name its line and say what is wrong.
TEST(Errors, NameTheLineAndTheFault) {
    const struct {
        // The literal with \xF6\xDF is split in two because a hexadecimal escape takes in every
        // hex digit that follows, and the e behind it is one.
        const char *source, *error;
    } kCases[] = {
        // script
        {"a = 1;\nvar b = ;", "2: expected a value before ;"},
        {"a = 1\n\nb = 2;", "1: expected ';' before b"},
        {"a = b\n++c;", "1: expected ';' before ++"},
        {"f(1 2);", "1: expected ')' before 2"},
        {"random();", "1: random takes 1 argument"},
        {"a = 1;\ngetURL();", "2: getURL takes 1 to 3 arguments"},
        {"startDrag(a, true, 1);", "1: startDrag takes all four bounds or none"},
        {"loadMovie('a', b, 'PUT');", "1: loadMovie sends with \"GET\" or \"POST\""},
        {"function random() { }", "1: random is an action, and no name for a function"},
        {"#movie 5\na = 'x\u4E00';", "2: movies below version 6 have no such letter in their texts"},
        {"var if = 1;", "1: expected a name before if"},
        {"a = {b 1};", "1: expected ':' before 1"},
        {"while (a)\n{\n  b();\n", "2: this { has no }"},
        {"a();\nfunction f() {\n  if (a) { b(); }\n", "2: this { has no }"},
        {"a();\n\n}\nb();", "3: this } has no {"},
        {"a = function(b,\n    c) {\n  if (b) {\n    c();\n};\nd();", "3: this { has no }"},
        {"function a() {\n\tif (b)\n\t\tc();\n    }\n}\nd();", "4: this } has no {"},
        {"switch (a) {\n case 1:\n  b();", "1: this { has no }"},
        {"a = function() {\n  if (b) {\n    c();\n}\n};\nd()", "6: expected ';' before the end"},
        {"try { a(); } catch (e)\n{", "2: this { has no }"},
        {"switch (a) {\n  case 1:\n    if (b) {\n      c();\n    break;\n  case 2:\n    d();\n}",
         "3: this { has no }"},
        {"function a() {\n  if (b) {\n    c();\n  }}\n  d();\n}", "4: this } has no {"},
        {"a(function() {\n  if (b) {\n    c();\n});", "2: this { has no }"},
        {"a(function() {\nif (b) {\nc();\n});", "4: expected a value before )"},
        {"a(;\nb();\n}", "1: expected a value before ;"},
        {"while (a) {\n  b(\n", "2: expected a value before the end"},
        {"a = \"x\n\";", "1: this text has no closing quote"},
        {"a = '\\q';", "1: unknown escape \\q"},
        {"a = '\\u12';", "1: this escape needs 4 hexadecimal digits"},
        {"\n/* no\nend", "2: this comment has no end"},
        {"a = 3b;", "1: a name right behind a number"},
        {"a @ b;", "1: unknown character '@'"},
        {"a = \u201Cb\u201D;", "1: unknown character '\u201C'"},
        {"#clip a\n  #box b 9 9 FF0000\n#end", "2: a directive has its own line, and no blanks before it"},
        {"f() = 2;", "1: only names and members can be changed"},
        {"break;", "1: break outside of a loop or switch"},
        {"while (a) {\n  function f() { continue; }\n}", "2: continue outside of a loop"},
        {"while (a) { try { break; } finally { } }",
         "1: break and continue cannot leave a try that has a finally"},
        {"try { }\na();", "1: expected 'catch' or 'finally' before a"},
        {"switch (a) {\n default:\n default:\n}", "3: a switch has one default"},
        {"a = function b() {};", "1: a function used as a value has no name"},
        {"function () {}", "1: this function needs a name"},
        {"%Nothing();", "1: no action is called Nothing"},
        {"%GotoFrame();", "1: the operands behind ';' do not fit GotoFrame"},
        {"%GotoFrame(; 65536);", "1: this operand must be a whole number from 0 to 65535"},
        {"%GetURL(; 'a', 1);", "1: this operand must be a text"},
        {"%Push(; a);", "1: Push takes literals, float(x), register(n) and constant(n)"},
        // directives
        {"a();\n#nothing", "2: no directive is called #nothing"},
        {"#clip a\n#end\n#place a - 1\n\n#on load\n#end", "5: #on stands directly behind #place"},
        {"#to", "1: #to stands in a #morph"},
        {"#clip a\n#end\n#place a b 1\n#frame\n#text t 1 0 0 9 9",
         "5: depth 1 holds what line 3 has placed there; #remove it first"},
        {"\uFEFF#movie 8\na = ;", "2: expected a value before ;"},
        {"/*\n#nothing\n#end */\na = ;", "4: expected a value before ;"},
        {"#frame one two", "1: unexpected 'two'"},
        {"a();\n#movie 8", "2: #movie stands before everything else"},
        {"#movie 8 100x", "1: expected a height in place of ''"},
        {"#clip a\nb();", "1: this block has no #end"},
        {"#end", "1: #end without a block"},
        {"#clip a\n#end\n#clip a\n#end", "3: there is already a character a"},
        {"#clip a\nb(;\n#end", "2: expected a value before ;"},
        {"#file b.zmv\n#clip a\n#end\n#end\n#place a - 1", "5: there is no character a"},
        {"#box a 10 10 red", "1: expected a colour, RRGGBB or RRGGBBAA, in place of 'red'"},
        {"#clip a\n#end\n#place a - 1 5", "3: expected y"},
        {"#clip a\n#end\n#place a - 1 shade=3", "3: unexpected 'shade=3'"},
        {"#clip a\n#end\n#place a - 1 filter=fog:1", "3: no filter is called 'fog'"},
        {"#clip a\n#end\n#place a - 1 filter=blur:1", "3: wrong count of values for the filter blur"},
        {"#clip a\n#end\n#place a - 1\n#on lunch\n#end", "4: no clip event is called 'lunch'"},
        {"#shape a\nfill FF0000\nM 0 0 L 9 0 9 9\n#end",
         "4: the outline before this line has neither a line nor a closing Z"},
        {"#shape a\nL 0 0\n#end", "2: an outline begins with M"},
        {"#shape a\n  // long\n  line 1 FF0000\nM 0 0 L 4000 0\n#end",
         "4: an edge is longer than 3276 pixels"},
        {"#shape a\nfill FF0000\nM 0 0 L 9 0\nfill FFFF00\nL 9 9 Z\n#end", "5: an outline begins with M"},
        {"#shape a winding\nfill FF0000\nE 0 0 9 9\n#end", "1: winding needs #movie 10"},
        {"#box a 9 9 FF0000\n#shape b\nfill bitmap a\nE 0 0 9 9\n#end", "3: a is no bitmap"},
        {"#shape a\nfill FF0000\nE 0 0 9 9\n#place a - 1", "1: this drawing has no #end"},
        {"#shape a tag=2\nfill FF000080\nE 0 0 9 9\n#end", "1: this drawing needs tag 32"},
        {"#morph a\nline 1 FF0000\nM 0 0 L 10 0\n#end", "1: this morph has no #to"},
        {"#morph a\nline 1 FF0000\nM 0 0 L 10 0\n#to\nM 0 0\n#end",
         "1: both ends need equally many edges in each outline"},
        {"#shape a\nM 0 0 L 9 0 9 9 Z\n#end", "2: an outline needs a fill or a line before it"},
        {"#shape a\nfill FF0000\nM 0 0 9 0 9 9 Z\n#end",
         "3: M draws nothing: a line to the next point begins with L"},
        {"#text t 1 0 0 9 9\n#move 1 x=9 over=5\n#frame\n#move 1 x=0",
         "4: depth 1 is still moving, up to frame 5"},
        {"#move 1 x=9", "1: nothing stands at depth 1"},
        {"#text t 1 0 0 9 9\n#frame\n#remove 1\n#frame\n#remove 1", "5: nothing stands at depth 1"},
        {"#box a 9 9 FF0000\n#place a - 1\n#on press\n#end",
         "3: only clips have events: put this into a #clip"},
        {"#clip a\n#end\n#place a - 1\n#on\n#end", "4: expected an event"},
        {"#tag 14 $a 0E 00 00 00 00\n#place a - 1", "2: a is nothing that can be seen"},
        {"#button a - - - -\n#end\n#place a - 1\n#on press\n#end",
         "4: a button's script stands in its #button block"},
        {"#frame\na = 'Gr\xF6\xDF"
         "e';",
         "2: this line is not in UTF-8: save the text in that encoding"},
        {"#tag 9 F", "1: expected two hexadecimal digits in place of 'F'"},
        {"#tag 9 @no.file", "1: cannot read no.file"},
        {"#tag 9 @\"no such.file\"", "1: cannot read no such.file"},
        {"#tag 21 $a @/dev/null", "1: /dev/null is no JPEG, PNG or GIF picture"},
        {"#at 1 wheel", "1: expected mouse or key"},
    };
    // A build that throws nothing falls through to ADD_FAILURE, which records the failure without
    // leaving the loop.
    for (const auto& c : kCases) {
        try {
            odc::buildMovie(c.source);
            ADD_FAILURE() << "no error for:\n" << c.source;
        } catch (const odc::Error& error) {
            // Both sides are C strings, so EXPECT_STREQ is needed: EXPECT_EQ would compare the
            // pointers. The whole message must match, including the line number.
            EXPECT_STREQ(error.what(), c.error) << c.source;
        }
    }
}

// Its samples would be noise. A WAV file may hold an MP3, though, and stands for raw samples.
TEST(Errors, WaveInPlaceOfMp3) {
    // The message quotes the path, which is known only at run time, so this table holds
    // std::string where the others hold literals. The process id keeps test programs that run side
    // by side from writing to the same file.
    const std::string file = testing::TempDir() + "wave" + std::to_string(getpid()),
                      error = "1: " + file + " is a WAV file: convert it to MP3";
    // Only the first row is to be refused. The second has the same format bytes but another codec
    // in the file, the third the same codec but other format bytes, so neither value may lead to a
    // refusal by itself.
    const struct {
        const char* format;
        char codec;
        std::string error;
    } kCases[] = {
        {"2F FF FF FF 7F 00 00", 1, error}, {"2F FF FF FF 7F 00 00", 0x55, ""}, {"3E FF FF FF 7F", 1, ""}};
    for (const auto& c : kCases) {
        // The length of the format chunk goes with the codec: 16 for codec 1, 30 for 0x55. It is a
        // char so that the stream writes it as one raw byte and not as digits.
        const char size = c.codec == 1 ? 16 : 30;
        // Writes the 22 bytes up to the codec: four blanks where the RIFF size belongs, the chunk
        // length in four bytes and the codec in two, both with the low byte first. The zeros are
        // single chars because a string literal would end at the first of them. The stream is a
        // temporary, so the file is closed before the build below reads it.
        std::ofstream(file) << "RIFF    WAVEfmt " << size << '\0' << '\0' << '\0' << c.codec << '\0';
        std::string found;
        try {
            odc::buildMovie(std::string("#tag 14 $a ") + c.format + " @" + file);
        } catch (const odc::Error& refusal) {
            // Stays empty when the build succeeds, which is what the rows without an error expect.
            found = refusal.what();
        }
        EXPECT_EQ(found, c.error) << c.format;
    }
    // A failed EXPECT does not return from the test, so this line is reached after mismatches too.
    std::filesystem::remove(file);
}

// Code that grows past what a record's length or a jump can tell is refused, not cut.
TEST(Errors, CodeThatIsTooLong) {
    // The sizes only have to pass the limits. 9000 calls break 65535 bytes as soon as each takes 8
    // bytes, and 32767 bytes as soon as each takes 4; 300 variables are 50 more than allowed.
    std::string body, variables;
    for (int i = 0; i < 9000; i++) body += "a(1);\n";
    for (int i = 0; i < 300; i++) variables += "var v" + std::to_string(i) + ";";
    const struct {
        std::string source;
        const char* error;
    } kCases[] = {{"function f() {\n" + body + "}", "1: this function is longer than 65535 bytes"},
                  {"if (a) {\n" + body + "}", "9001: this jump is longer than 32767 bytes"},
                  {"function f() {" + variables + "}", "1: this function has more than 250 variables"}};
    for (const auto& c : kCases) {
        try {
            odc::buildMovie(c.source);
            // Prints the expected message in place of the source, which has more than 54000
            // characters in two of the rows.
            ADD_FAILURE() << "no error, expected " << c.error;
        } catch (const odc::Error& error) {
            EXPECT_STREQ(error.what(), c.error);
        }
    }
}

// The second language has classes, packages and typed variables, and so more places where a
// forgotten brace shows. If a margin gives it away, the open { is named. If nothing is indented,
// the error falls on the first definition that cannot stand where it is, and asks whether a } is
// missing above.
TEST(Errors, InOd3) {
    const struct {
        const char *source, *error;
    } kCases[] = {
        {"a = 1 b = 2", "1: expected ';' before b"},
        {"var v:Vector.<int = null;", "1: expected '>' before ="},
        {"a = /b\n/;", "1: this regular expression has no end"},
        {"a = <b>\n<c/>", "2: this XML has no end"},
        {"function f(...a, b) {}", "1: expected ')' before b"},
        {"function f(a = 1,\n b) {}", "1: b needs a constant of its type as default"},
        {"function f(a:int = 'x') {}", "1: a needs a constant of its type as default"},
        {"a: { continue a; }", "1: nothing that fits has the label a"},
        {"class A {\n function b() {}\n var b;\n}", "3: b is defined twice"},
        {"class A extends Vector.<int> {}", "1: a Vector cannot be extended"},
        {"class A extends B {}\nclass B extends A {}", "1: A is derived from itself"},
        {"class A {\n mine var b;\n}", "2: no namespace is called mine here"},
        {"class A {\n function b();\n}", "2: b needs a body"},
        {"interface A {\n function b() {}\n}", "2: b cannot have a body"},
        {"package a {\n class A {\n  function b() {}\n }\n", "1: this { has no }"},
        {"class A {\n function b() {\n  var c = <a>{d}</a>\n }\n", "1: this { has no }"},
        {"function f() {\n class A {}\n}", "2: A cannot be defined here"},
        {"class A {\n function b() {\n  if (c) {\n }\n override public function d() {}\n}",
         "3: this { has no }"},
        {"function a() {\n  b();\n\nfunction c() {\n  d();\n}\nclass E {\n  public var f;\n}",
         "1: this { has no }"},
        {"class A {\nfunction b() {\nif (c) {\n}\noverride public function d() {}\n}",
         "5: override cannot stand in the function of line 2: is a } missing above?"},
        {"package a {\nclass B {\n  var c;\n\nclass D {\n}\n}\n",
         "5: a class cannot stand in the class of line 2: is a } missing above?"},
        {"function a() { b();\nfunction c() { d(); }\npublic var e;", "1: this { has no }"},
        {"a(function() {\n  b();\n}", "3: expected ')' before the end"},
        {"function a() {\n  if (b) {\n    c();\n    }\n  }\nd(5", "6: expected ')' before the end"},
        {"a(function() {\n    b();\n  });\nfunction c() {\n  if (d)\n    e();\n  }\n}", "7: this } has no {"},
        {"class A {\n    function b() {\n\tif (c) {\n\t    d();\n    }\n}", "3: this { has no }"},
        {"class A {\n\tfunction b(c,\n\t           d) {\n        if (c) {\n\t\t\td();\n\t}\n}",
         "4: this { has no }"},
        {"package a {\nclass B {\n  var c;\n}\npublic class D {\n}\nfunction e() {\n}\n",
         "6: a } is missing here or below: the { in line 1 has none"},
        {"%getslot(a);", "1: the operands behind ';' do not fit getslot"},
        {"%jump(; away);", "1: no %target or %label is called away"},
        {"#frame", "1: without #movie no directive is called #frame"},
        {"\n#movie 9", "2: this source is a movie, no KOB file"},
        {"#movie 9\n#source no.od3", "2: cannot read no.od3"},
        {"\n#source no.od3", "2: cannot read no.od3"},
        {"#movie 9\n#class . a.Main\nb();", "2: frames with script need a class of this movie"},
        {"#movie 8\na();", "1: OD3 needs version 9; for a movie in OD2 write od2 behind the version"},
        {"#movie 9\n#clip a\n#end\n#init a\nb();\n#end", "4: in OD3 this block holds no script"},
    };
    for (const auto& c : kCases) {
        try {
            // Sources that begin with #movie are built as movies, the rest as bytecode alone. The
            // row "\n#movie 9" relies on this test being literal: its leading line break sends it
            // to buildBytecode, which has to refuse a movie.
            if (std::string_view(c.source).starts_with("#movie")) {
                odc::buildMovie(c.source, ".", odc::Language::kOd3);
            } else {
                odc::buildBytecode(c.source);
            }
            // Reached only if neither builder has thrown.
            ADD_FAILURE() << "accepted: " << c.source;
        } catch (const odc::Error& error) {
            EXPECT_STREQ(error.what(), c.error) << c.source;
        }
    }
}

// Natives get C++ types, so a type that is mistyped must not pass for some object.
TEST(Errors, InNativesOfALibrary) {
    namespace fs = std::filesystem;
    // Holds the two sources of the library; the process id keeps parallel runs apart.
    const fs::path folder = fs::temp_directory_path() / ("odc_library" + std::to_string(getpid()));
    fs::create_directories(folder);
    // Gives the natives a type from another file and another package, which the first row below
    // names both as Other and as b.Other.
    std::ofstream(folder / "other.od3") << "package b { public class Other {} }";
    // The file names are relative to the folder, and errors give them back in that form. test.od3
    // does not exist yet: each row writes it before it builds.
    odc::LibrarySources sources{"kLibrary", folder, {"test.od3", "other.od3"}, {}};
    // The sources of the core library are collected from the folder tree that the macro
    // CORE_LIBRARY names, so the test needs that tree at run time.
    for (const auto& file : fs::recursive_directory_iterator(CORE_LIBRARY))
        if (file.path().extension() == ".od3") sources.coreFiles.push_back(file.path());
    const struct {
        const char *native, *error;
    } kCases[] = {
        {"f(\n a:int, b:Later, c:Other, d:b.Other, e:Date, g:Vector.<Later>, h, ...i):*", ""},
        {"f(a:int,\n count:itn):void", "4: no class is called itn"},
        {"f():Sprit", "3: no class is called Sprit"},
        {"f(a:Vector.<Latr>):void", "3: no class is called Latr"},
        {"f(a:b.Othr):void", "3: no class is called Othr"},
        {"get f():Dat", "3: no class is called Dat"},
    };
    for (const auto& c : kCases) {
        // Opening the stream empties the file of the row before, and its end at the semicolon
        // closes the file before the build reads it.
        std::ofstream(folder / "test.od3") << "package a {\npublic class First {\n public native function "
                                           << c.native << ";\n}\npublic class Later {}\n}";
        try {
            odc::buildLibrary(sources);
            // Runs only after a build without error, and so fails for each row that expects one.
            EXPECT_STREQ("", c.error);
        } catch (const odc::Error& error) {
            // If the row that must pass throws, its message is compared with the empty text, which
            // fails and shows the message.
            EXPECT_STREQ(error.what(), c.error);
            // The message has only the line; the name of the file travels in a member of its own.
            EXPECT_EQ(error.file, "test.od3");
        }
    }
    // Removes both sources together with the folder.
    fs::remove_all(folder);
}

}  // namespace
