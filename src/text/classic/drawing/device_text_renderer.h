#pragma once

#include <cstdint>
#include <vector>

#include "foundation/geometry/rect.h"
#include "platform/host/font.h"
#include "text/classic/text_format.h"
#include "text/classic/text_line.h"

class DevicePicture;
class ShownRun;
struct SurfacePlace;
class TextField;

// Text of a field in the fonts of the device. All in the pixels of its layout.

FontMetrics getDeviceFontMetrics(TextField& field, TextFormatRecord& format);
double measureDeviceText(TextField& field, TextFormatRecord& format, TextCells cells);
// From the text's start; none: they stand in the order of the text.
std::vector<host::PlacedLetter> reorderedDeviceLetters(TextField& field, TextFormatRecord& format,
                                                       TextCells cells);
// As letter_shift.h has it.
double shiftOfDeviceLetter(TextField& field, const ShownRun& run, int32_t offset, double scale);

// Where a run begins on its line, in the layout, and how that lies on the surface.
struct RunStart {
    const SurfacePlace& place;
    double x;
    int32_t baseline;
};
// Opaque. `part`: all of it that is drawn; null: the whole.
void drawDeviceText(TextField& field, DevicePicture& picture, const ShownRun& run, const RunStart& start,
                    uint32_t color, const Rect* part = nullptr);
