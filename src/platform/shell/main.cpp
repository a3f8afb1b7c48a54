/*
 * Reads the command line and then plays movies in windows, writes projectors or prints the usage.
 * main runs all of it on the script thread and returns its result as the exit status, 0 for
 * success. A program that carries its own movie plays that one and leaves its arguments unread.
 */
#include <algorithm>
#include <cstdio>
#include <string>
#include <vector>

#include "foundation/player_globals.h"
#include "memory/script_thread.h"
#include "platform/host/loop.h"
#include "platform/shell/application.h"
#include "platform/shell/projector.h"

namespace {

constexpr char kUsage[] =
    "Usage: zindo-player [MOVIE...]\n"
    "       zindo-player --create-projector MOVIE...\n"
    "\n"
    "Plays ZMV movies: files or addresses, each in a window of its own. With --create-projector it makes a\n"
    "program of each file that plays it, beside it as MOVIE.prj.app, and prints its path.\n";

int createProjectors(const std::vector<std::string>& movies) {
    int result = movies.empty() ? 1 : 0;
    if (movies.empty()) std::fputs(kUsage, stderr);
    // A movie that fails does not stop the rest. Paths go to stdout and problems to stderr, and
    // one failure is enough to make the result 1.
    for (const std::string& movie : movies) {
        std::string projector;
        const std::string problem = writeProjectorOf(movie, &projector);
        if (problem.empty()) {
            std::puts(projector.c_str());
        } else {
            std::fprintf(stderr, "zindo-player: no projector of %s: %s\n", movie.c_str(), problem.c_str());
            result = 1;
        }
    }
    return result;
}

int play(const std::vector<std::string>& movies, bool hasDisplay) {
    if (!hasDisplay) {
        std::fputs("zindo-player: there is no display to open a window on\n", stderr);
        return 1;
    }
    int result;
    {
        // The inner scope destroys the application before the leak report, so that what it holds
        // while it lives is not reported.
        Application application;
        result = application.run(movies);
    }
    writeLeakReport();
    return result;
}

int runProgram(int argc, char** argv) {
    const bool hasDisplay = host::start(argc, argv);  // takes the toolkit's options out
    std::vector<std::string> words(argv + 1, argv + argc);
    if (findOwnMovie()) return play({}, hasDisplay);
    const auto end = std::ranges::find(words, "--");  // behind it are movies, whatever their names
    const auto found =
        std::find_if(words.begin(), end, [](const std::string& word) { return word.starts_with('-'); });
    const std::string option = found == end ? "" : *found;
    // This one goes first: it lies behind `found`, which therefore stays valid. Erasing `found`
    // first would invalidate `end`.
    if (end != words.end()) words.erase(end);
    if (option.empty()) return play(words, hasDisplay);
    words.erase(found);
    if (option == "--create-projector") return createProjectors(words);
    // fputs returns a negative number when it fails, so the exit status is 1 then and 0 otherwise.
    if (option == "--help") return std::fputs(kUsage, stdout) < 0;
    std::fprintf(stderr, "zindo-player: there is no option %s\n%s", option.c_str(), kUsage);
    return 1;
}

}  // namespace

int main(int argc, char** argv) {
    // Stays 1 unless runProgram returns a result of its own.
    int result = 1;
    runOnScriptThread([&] { result = runProgram(argc, argv); });
    return result;
}
