// Paints sample pictures to PNG files, to be looked at: pictures FOLDER

#include <cairo.h>

#include <cmath>
#include <string>

#include "tests/raster/canvas.h"

namespace {

using Points = std::vector<double>;

void save(const Canvas& c, const std::string& path) {
    cairo_surface_t* image = cairo_image_surface_create_for_data(
        c.surface.pixels(), CAIRO_FORMAT_RGB24, c.surface.width(), c.surface.height(), c.surface.rowBytes());
    cairo_surface_write_to_png(image, path.c_str());
    cairo_surface_destroy(image);
}

Points star(double x, double y, double radius) {  // its middle is wound twice
    Points p;
    for (int i = 0; i < 5; ++i) {
        const double angle = i * 4 * M_PI / 5 - M_PI / 2;
        p.insert(p.end(), {x + radius * std::cos(angle), y + radius * std::sin(angle)});
    }
    return p;
}

Points flower(double x, double y, double radius, int petals) {  // corners and control points
    Points p;
    for (int i = 0; i < 2 * petals; ++i) {
        const double angle = i * M_PI / petals, r = i % 2 ? radius * 1.5 : radius * 0.5;
        p.insert(p.end(), {x + r * std::cos(angle), y + r * std::sin(angle)});
    }
    return p;
}

// Both fill rules and overlapping curves, at each quality.
void paintShapes(const std::string& folder) {
    for (int scale : {1, 2, 4}) {
        Canvas c(160, 60, scale);
        c.raster.setBackground(255, 255, 255);
        c.add(star(27, 30, 26), c.solid(0xFF204080), kToggleFirst);
        c.add(star(80, 30, 26), c.solid(0xFFC03020), kWinding);
        c.add(flower(132, 30, 18, 7), c.solid(0xFF20A040), kToggleFirst, true);
        c.add(flower(132, 30, 10, 5), c.solid(0x80FFFFFF), kWinding, true);
        c.raster.flush();
        save(c, folder + "/shapes" + std::to_string(scale) + ".png");
    }
}

// Each blend mode: a disc over coloured bars, in an object of its own on a layer.
void paintBlendModes(const std::string& folder) {
    Canvas c(7 * 60, 2 * 60, 4);
    c.raster.setBackground(255, 255, 255);
    for (int mode = kBlendNormal; mode <= kBlendHardlight; ++mode) {
        const double x = (mode - 1) % 7 * 60, y = (mode - 1) / 7 * 60;
        BlendGroupStack layer;
        layer.groups.push_back({.mode = kBlendLayer});
        c.raster.advanceLayer(&layer);
        const uint32_t bars[] = {0xFF000000, 0xFFC02020, 0xFF20C020, 0xFF2020C0, 0x80808080, 0xFFFFFFFF};
        for (int i = 0; i < 6; ++i) {
            BlendGroupStack groups = layer;
            groups.groups.emplace_back();
            c.addRect(x + 4 + i * 9, y + 4, x + 13 + i * 9, y + 56, c.solid(bars[i]), &groups);
        }
        BlendGroupStack groups = layer;
        groups.groups.push_back({.mode = BlendMode(mode)});
        c.add(flower(x + 30, y + 30, 16, 9), c.solid(0xC0E0A040), kWinding, true, &groups);
    }
    c.raster.flush();
    save(c, folder + "/blend_modes.png");
}

}  // namespace

int main(int argc, char** argv) {
    const std::string folder = argc > 1 ? argv[1] : ".";
    paintShapes(folder);
    paintBlendModes(folder);
}
