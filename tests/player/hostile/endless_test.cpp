/*
 * Plays a movie named by an environment variable for about twelve seconds at most and reports to
 * stderr how long its steps take, then plays a tiny movie in the same application to show that the
 * player still works. Without the variable the test is skipped.
 */
#include <fstream>
#include <iterator>

#include "player/movie/movie_thread.h"
#include "tests/player/hostile/hostile_calls.h"

TEST_F(HostileCalls, Explore) {
    const char* path = std::getenv("ZINDO_MOVIE");
    if (!path) GTEST_SKIP();
    application.globals.traceSink = [](void*, const char* t) { std::fprintf(stderr, "T %.200s", t); };
    std::ifstream in(path);
    const std::string source(std::istreambuf_iterator<char>(in), {});
    const auto start = std::chrono::steady_clock::now();
    auto passed = [&] { return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count(); };
    application.globals.config.od3Mir = !std::getenv("ZINDO_INTERPRET");
    play(source, std::string(path).ends_with("3") ? odc::Language::kOd3 : odc::Language::kOd2);
    double longest = 0;
    while (passed() < 12) {
        const double before = passed();
        host::step(20);
        // Only a new record is printed, and the print itself raises `longest`: steps of 0.1, 0.3
        // and 0.2 s give two lines.
        if (passed() - before > longest) std::fprintf(stderr, "  step of %.1f s at %.1f\n", longest = passed() - before, before);
        for (const std::string& s : host::shown()) std::fprintf(stderr, "  shown: %.150s\n", s.c_str());
        if (!host::window(0)) break;
        if (!player->rootMovie->headerRead()) { std::fprintf(stderr, "  movie ended\n"); break; }
    }
    play("#movie 8\ntrace('good');", odc::Language::kOd2);
    host::step(100);
    std::fprintf(stderr, "  whole %.1f s\n", passed());
}
