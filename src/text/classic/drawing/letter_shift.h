#pragma once

#include <cstdint>
#include <vector>

enum class LetterSize;
struct Matrix;
class ShownRun;
class TextField;

// By how much letters are seen beside their places in the layout; see lines/seen_letters.h.

// For the one at `offset` of `run.whole`, in layout units.
double letterShift(TextField& field, const ShownRun& run, int32_t offset, LetterSize size);
LetterSize sizeOfOutlines(const Matrix& toSubpixels, int antialiasScale);

// Of all glyphs of `run.whole`, whose font is embedded and fitted to the pixels of the layout.
std::vector<double> refittedAdvances(const TextField& field, const ShownRun& run);
