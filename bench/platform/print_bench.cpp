// Printing a page of paths, from the Print command to the finished document, against cairo's PostScript
// surface with the same outlines on the same paper. CPU time.
#include <cairo-ps.h>
#include <time.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <fstream>
#include <functional>
#include <random>
#include <string>
#include <vector>

#include "bench/measure.h"
#include "memory/script_thread.h"
#include "odc/odc.h"
#include "platform/headless/headless.h"
#include "platform/host/file.h"
#include "platform/shell/application.h"
#include "platform/shell/menus/menus.h"

namespace {

constexpr int kWidth = 1280, kHeight = 720, kRuns = 9;
constexpr double kPaperWidth = 595, kPaperHeight = 842;  // points

struct Place {
    double x, y;
};
using Curve = std::array<Place, 2>;  // control point and end

// Holds either curves or corners. Both printers close the path themselves, so the last corner need
// not repeat the start.
struct Outline {
    uint32_t rgb;
    Place start;
    std::vector<Curve> curves;  // without any: the corners of a polygon
    std::vector<Place> corners;
};

// With isOneFill all outlines share a single fill, so they are expected to have the same colour.
struct Case {
    const char* name;
    std::vector<Outline> outlines;
    bool isOneFill = false;
};

std::vector<Case> makeCases() {
    constexpr int kBlobs = 200, kCurves = 64, kQuads = 20'000;
    std::mt19937 random(1);
    // Gives 0 up to just below limit, in steps of a ten-thousandth of it. The fixed seed makes the
    // scenes the same on each run.
    auto upTo = [&random](double limit) { return double(random() % 10'000) * limit / 10'000; };
    std::vector<Case> cases = {{"200 shapes of 64 curves", {}},
                               {"20,000 quads in one fill", {}, true},
                               {"20,000 quads with fills of their own", {}}};
    for (int i = 0; i < kBlobs; ++i) {
        const Place center{upTo(kWidth), upTo(kHeight)};
        const double radius = 100 + upTo(100);
        // 128 half steps go round the centre. Even ones, at 0.9 of the radius, are ends of curves,
        // and odd ones, at 1.1, are control points.
        auto at = [&](int half) {
            const double angle = half * M_PI / kCurves, r = radius * (half % 2 ? 1.1 : 0.9);
            return Place{center.x + r * std::cos(angle), center.y + r * std::sin(angle)};
        };
        Outline& outline = cases[0].outlines.emplace_back(uint32_t(random() & 0xFFFFFF), at(0));
        // The last curve, 63, has its control point at 127 and ends at 128 % 128 = 0, exactly the
        // start, so rounding leaves no gap.
        for (int curve = 0; curve < kCurves; ++curve)
            outline.curves.push_back({at(2 * curve + 1), at((2 * curve + 2) % (2 * kCurves))});
    }
    for (int i = 0; i < kQuads; ++i) {
        // The 10 held back keep a quad, which reaches at most 8 to the right and down, inside the
        // movie.
        const double x = upTo(kWidth - 10), y = upTo(kHeight - 10);
        Outline quad{uint32_t(i), {x, y}, {}, {{x + 8, y + upTo(2)}, {x + 7, y + 8}, {x + upTo(2), y + 7}}};
        // The same quad goes into both cases, first with its own colour and then with the common
        // one, so the two scenes differ only in their fills.
        cases[2].outlines.push_back(quad);
        quad.rgb = 0x3060C0;
        cases[1].outlines.push_back(quad);
    }
    return cases;
}

// Writes the scene as source text for odc::buildMovie: one shape with all outlines, placed once on
// a single frame.
std::string movieOf(const Case& scene) {
    std::string text =
        "#movie 8 " + std::to_string(kWidth) + "x" + std::to_string(kHeight) + " 20\n#shape s\n";
    auto add = [&text](const char* form, auto... values) {
        // snprintf cuts what does not fit. The longest piece, a Q with four coordinates of up to 7
        // characters, needs 34.
        char line[100];
        std::snprintf(line, sizeof line, form, values...);
        text += line;
    };
    for (const Outline& outline : scene.outlines) {
        // The first outline is known by its address, so the loop has to go by reference. Later
        // outlines of a one-fill scene add no fill line and stay in the same fill.
        if (!scene.isOneFill || &outline == &scene.outlines[0]) add("fill %06X\n", outline.rgb);
        add("M %.2f %.2f", outline.start.x, outline.start.y);
        for (const auto& [control, end] : outline.curves)
            add(" Q %.2f %.2f %.2f %.2f", control.x, control.y, end.x, end.y);
        for (const Place& corner : outline.corners) add(" L %.2f %.2f", corner.x, corner.y);
        text += " Z\n";
    }
    return text + "#end\n#place s - 1\n#frame\n";
}

void printWithCairo(const Case& scene, const std::string& path) {
    cairo_surface_t* const surface = cairo_ps_surface_create(path.c_str(), kPaperWidth, kPaperHeight);
    cairo_t* const cr = cairo_create(surface);
    // Both axes take the ratio of the widths, 595 / 1280 = 0.46, which keeps the proportions; the
    // 720 rows then cover about 335 of the 842 points.
    cairo_scale(cr, kPaperWidth / kWidth, kPaperWidth / kWidth);
    for (const Outline& outline : scene.outlines) {
        Place at = outline.start;
        cairo_move_to(cr, at.x, at.y);
        for (const auto& [control, end] : outline.curves) {
            // Cairo draws cubic curves. A quadratic one is the same curve as a cubic whose control
            // points lie two thirds of the way from each end to its control point: for 0, 3, 6
            // they are 2 and 4.
            auto between = [&control](Place point) {
                return Place{(point.x + 2 * control.x) / 3, (point.y + 2 * control.y) / 3};
            };
            const Place first = between(at), second = between(end);
            cairo_curve_to(cr, first.x, first.y, second.x, second.y, end.x, end.y);
            at = end;
        }
        for (const Place& corner : outline.corners) cairo_line_to(cr, corner.x, corner.y);
        cairo_close_path(cr);
        // The outlines of a one-fill scene gather in one path, and the last one fills them all.
        // Otherwise cairo_fill paints each outline and clears the path for the next.
        if (scene.isOneFill && &outline != &scene.outlines.back()) continue;
        cairo_set_source_rgb(cr, (outline.rgb >> 16 & 255) / 255.0, (outline.rgb >> 8 & 255) / 255.0,
                             (outline.rgb & 255) / 255.0);
        cairo_fill(cr);
    }
    cairo_show_page(cr);
    cairo_destroy(cr);
    // Cairo completes the file when the last reference to the surface goes, so this belongs to the
    // timed work.
    cairo_surface_destroy(surface);
}

double medianMs(const std::function<void()>& run) {
    auto now = [] {
        timespec time;
        // Counts all threads of the process, so work handed to another thread is included.
        clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
        return double(time.tv_sec) * 1e3 + double(time.tv_nsec) / 1e6;
    };
    std::vector<double> times;
    for (int i = 0; i < kRuns; ++i) {
        const double start = now();
        run();
        times.push_back(now() - start);
    }
    std::ranges::sort(times);
    // Index 4 of nine sorted times is the median.
    return times[kRuns / 2];
}

void compare(Application& application, const Case& scene) {
    const std::string folder = host::folder(host::Folder::kTemporary), movie = folder + "/print.zmv";
    const odc::Bytes bytes = odc::buildMovie(movieOf(scene), ".", odc::Language::kOd2).bytes;
    std::ofstream(movie, std::ios::binary)
        .write(reinterpret_cast<const char*>(bytes.data()), std::streamsize(bytes.size()));
    StandalonePlayer* const player = application.open(movie.c_str());
    host::step(100);
    // Building, saving and opening the movie come before the clock starts, so a run is the Print
    // command with its answer and the document it gives. cairo's runs below likewise start from
    // finished outlines.
    const double ours = medianMs([&] {
        host::answer(0, {});
        host::sendMenu(host::window(0), kFileMenu, 4);
        host::printed();
    });
    const double theirs = medianMs([&] { printWithCairo(scene, folder + "/cairo.ps"); });
    printRatio(scene.name + std::string(", cairo"), ours, theirs, 1);
    // The menu command goes to window 0, so each scene closes its player before the next one
    // opens.
    application.close(*player);
}

}  // namespace

int main() {
    runOnScriptThread([] {
        Application application;
        // The menu bar is installed before compare sends its first File menu command.
        installMenuBar();
        for (const Case& scene : makeCases()) compare(application, scene);
    });
}
