// Plays script texts in the real player and compares what they trace with the lines that they expect. OD3 is
// played twice: compiled and interpreted. What od3_test runs without a player (no "#movie") is played as the
// code of a movie.
//
//     script_test FILE...     exit code 1 when a file fails; its first difference is printed
//     script_test -p FILE...  prints the trace output, too
//     script_test -s 5,10 FILE...
//                             inside shells: another movie, of version 5 and then of version 10, loads that
//                             of the script, as sites do. The lines must be the same. Where they honestly
//                             differ (who is level 0, places, sizes), the script says so: "// Not in shells
//                             5-8: WHY"
#include <unistd.h>

#include <cmath>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <regex>
#include <sstream>
#include <stdexcept>
#include <string>
#include <vector>

#include "foundation/configuration.h"
#include "memory/script_thread.h"
#include "odc/odc.h"
#include "platform/headless/headless.h"
#include "platform/shell/application.h"
#include "platform/shell/standalone_player.h"
#include "player/core/lifetime.h"
#include "player/movie/movie.h"
#include "vm1/ork1_machine.h"

namespace {

namespace fs = std::filesystem;

// Versions of shells.
constexpr int kFirstWithClosedRoots = 7, kFirstOfSecondMachine = 9;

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

// A movie that loads "test.zmv", with a stage and frames like those that the source asks for: up to version 6
// into a level, then into a clip that closes off what is around it, at last into a Loader.
odc::Bytes shellFor(const std::string& source, int version) {
    static const std::regex stage("(?:^|\\n)#movie (\\S+)((?: +\\d+x\\d+)?(?: +[\\d.]+)?)");
    std::smatch found;
    std::regex_search(source, found, stage);
    const std::string movie = "#movie " + std::to_string(version) + found.str(2);
    if (version < kFirstWithClosedRoots)
        return odc::buildMovie(movie + "\nloadMovieNum(\"test.zmv\", 7);").bytes;
    if (version < kFirstOfSecondMachine) {
        return odc::buildMovie(movie +
                               "\n#clip holder\n#end\n#place holder section 1\n"
                               "section._lockroot = true; section.loadMovie(\"test.zmv\");")
            .bytes;
    }
    const char* const script =
        "\nvar section:Loader = new Loader(); addChild(section);"
        "section.load(new URLRequest(\"test.zmv\"));";
    return odc::buildMovie(movie + script, ".", odc::Language::kOd3).bytes;
}

// On a busy machine the files that a movie loads come later. It stands still until then; so does its time
// here.
void playFor(StandalonePlayer& player, int ms) {
    constexpr int kLongest = 5000;
    const auto hasFiles = [](void* who) {
        return !static_cast<StandalonePlayer*>(who)->lifetime.awaitedFiles;
    };
    for (; ms > 0; --ms) {
        host::step(1);
        host::stepUntil(hasFiles, &player, kLongest);
    }
}

// Until its first frame has been played.
void awaitSection(StandalonePlayer& player) {
    constexpr int kMost = 1000;
    for (int now = 0; now < kMost; ++now) {
        for (const Movie* movie : player.loadedMovies) {
            if (movie != player.rootMovie && movie->displayObject && movie->currentFrame >= 0) return;
        }
        playFor(player, 1);
    }
    throw odc::Error(0, "the shell does not load it");
}

// Names of clips tell where the shell has put them.
std::string seenFromInside(const std::string& trace) {
    static const std::regex slashes("_level7/|/section\\b/?"), dots("_level0\\.section\\b|_level7\\b");
    return std::regex_replace(std::regex_replace(trace, slashes, "/"), dots, "_level0");
}

std::string play(const odc::Movie& movie, const fs::path& folder, bool compiled, const odc::Bytes& shell) {
    trust(folder, movie.trusted);
    write(folder / "test.zmv", movie.bytes);
    write(folder / "shell.zmv", shell);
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
        if (StandalonePlayer* player =
                application.open((folder / (shell.empty() ? "test.zmv" : "shell.zmv")).c_str())) {
            auto input = movie.input.begin();
            double due = 0;
            int step = 1, now = 0;
            if (!shell.empty()) awaitSection(*player);
            for (; step <= movie.steps; ++step) {
                for (; input != movie.input.end() && input->step <= step; ++input) {
                    send(*player, *input);
                    script_thread::clearUnusedStack();  // the steps' frames would keep what it leaves
                }
                // The frame that is due at the end is played, whichever way its time is rounded.
                due += player->rootMovie->framePeriod;
                const int end = int(std::floor(due + 0.001)) + 1;
                playFor(*player, end - now);
                now = end;
            }
            if (player->ork1 && !player->ork1->missingNatives.empty()) {
                const auto& native = player->ork1->missingNatives[0];
                throw odc::Error{0, "the class library needs native " + std::to_string(native.classNumber) +
                                        ", " + std::to_string(native.method)};
            }
        }
    }
    return shell.empty() ? trace : seenFromInside(trace);
}

// The text as it reads in one version. A range in its first line, "#movie 4-9", stands for several movies;
// "//5-6= TEXT" is expected in some of them only.
std::string forVersion(const std::string& source, int version) {
    static const std::regex marks("^#movie \\d+-\\d+|//(\\d)(?:-(\\d))?(?=[=~])");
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

// "// Not in shells 5-8: WHY" in a source: what it traces there honestly differs.
bool fitsInto(int shell, const std::string& source) {
    static const std::regex marks("\\n// Not in shells (\\d+)(?:-(\\d+))?: ");
    for (std::sregex_iterator it(source.begin(), source.end(), marks), end; it != end; ++it) {
        const int first = std::stoi((*it)[1]), last = (*it)[2].matched ? std::stoi((*it)[2]) : first;
        if (shell >= first && shell <= last) return false;
    }
    return true;
}

struct Options {
    bool prints = false;            // the trace output
    std::vector<int> shells = {0};  // versions; 0: the movie alone
};

void check(const char* path, const Options& options, const fs::path& folder) {
    std::ifstream in(path, std::ios::binary);
    if (!in) throw odc::Error(0, "cannot read it");
    const std::string source(std::istreambuf_iterator<char>(in), {});
    int version = 0, last = 0;
    if (std::sscanf(source.c_str(), "#movie %2d-%2d", &version, &last) != 2) version = last = 0;
    for (; version <= last; ++version) {
        const odc::Movie movie =
            isBytecode(path, source)
                ? movieOfBytecode(source, path, folder)
                : odc::buildMovie(forVersion(source, version), fs::path(path).parent_path(),
                                  odc::languageOf(path), fs::path(path).filename());
        for (const int shellVersion : options.shells) {
            if (!fitsInto(shellVersion, source)) continue;
            fs::remove_all(host::folder(host::Folder::kData));  // what it has stored elsewhere
            const odc::Bytes shell = shellVersion ? shellFor(source, shellVersion) : odc::Bytes();
            for (const bool compiled : {true, false}) {
                if (!compiled && fs::path(path).extension() != ".od3") continue;
                const std::string trace = play(movie, folder, compiled, shell);
                if (options.prints && compiled) std::fputs(trace.c_str(), stdout);
                try {
                    odc::checkTrace(movie.expected, trace);
                } catch (const odc::Error& error) {
                    std::string fault = error.what();
                    if (last) fault += " (version " + std::to_string(version) + ")";
                    if (shellVersion)
                        fault += " (in a shell of version " + std::to_string(shellVersion) + ")";
                    throw std::runtime_error(fault);
                }
            }
        }
    }
}

bool passes(const char* path, const Options& options) {
    const fs::path folder = fs::temp_directory_path() / ("script_test" + std::to_string(getpid()));
    fs::create_directories(folder);
    std::string fault;
    try {
        check(path, options, folder);
    } catch (const std::runtime_error& error) {
        fault = error.what();
    }
    fs::remove_all(folder);
    fs::remove_all(host::folder(host::Folder::kData));  // what it has stored
    if (!fault.empty()) std::fprintf(stderr, "%s:%s\n", path, fault.c_str());
    return fault.empty();
}

}  // namespace

int main(int argc, char** argv) {
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);  // dates read the same everywhere
    tzset();
    Options options;
    for (int option; (option = getopt(argc, argv, "ps:")) != -1;) {
        if (option == '?') return 1;
        if (option == 'p') {
            options.prints = true;
            continue;
        }
        options.shells.clear();
        std::istringstream versions(optarg);
        for (std::string version; std::getline(versions, version, ',');)
            options.shells.push_back(std::stoi(version));
    }
    bool isGood = optind < argc;
    runOnScriptThread([&] {
        for (int i = optind; i < argc; ++i) isGood &= passes(argv[i], options);
    });
    return isGood ? 0 : 1;
}
