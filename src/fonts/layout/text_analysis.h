#pragma once

#include "fonts/layout/glyph_run.h"

// What can be known about a paragraph's characters before any font is asked. Groups are included.
namespace fonts::TextAnalysis {

// Levels, atoms, words, the boundary table, scripts and automatic kerning.
void analyse(GlyphRun& run, uint8_t paragraphLevel);

// Before analysis. Gives the range's new end.
enum class CaseMapping : uint8_t { kUpper, kLower, kSmallCaps };
int applyCase(GlyphRun& run, int start, int end, CaseMapping mapping);

// After analysis: atoms with Rotation::kAuto take `upright` if they are wide East Asian characters, else
// `other`.
void resolveRotation(GlyphRun& run, Rotation upright, Rotation other);

}  // namespace fonts::TextAnalysis
