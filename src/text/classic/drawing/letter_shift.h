#pragma once

#include <cstdint>
#include <vector>

struct Matrix;
class ShownRun;
class TextField;

// Letters do not grow evenly: at another size than they are laid out in, words would be wider or narrower. So
// those of each word are moved together or apart, and stand beside their places in the layout. Who marks
// letters, or looks for one under the mouse, goes by where they are shown.

// By how much, for the letter at `offset` of `run.whole`, in layout units. `scale`: of the letters; 1: they
// are as large as they are laid out.
double letterShift(TextField& field, const ShownRun& run, int32_t offset, double scale);
double letterShift(TextField& field, int32_t line, int32_t offset, double scale);  // in a line
double scaleOfOutlines(const Matrix& toSubpixels, int antialiasScale);             // 0: they are turned

// Of all glyphs of `run.whole`, whose font is embedded and fitted to the pixels of the layout.
std::vector<double> refittedAdvances(const TextField& field, const ShownRun& run);
