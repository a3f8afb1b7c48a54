#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "foundation/geometry/rect.h"
#include "text/classic/text_format.h"
#include "text/classic/text_line.h"

class DevicePicture;
enum class LetterSize;
struct SeenPart;
class ShownRun;
struct SurfacePlace;
class TextField;

// Text of a field in the fonts of the device. All in the pixels of its layout.

FontMetrics getDeviceFontMetrics(TextField& field, TextFormatRecord& format);
double measureDeviceText(TextField& field, TextFormatRecord& format, TextCells cells);
// From the text's start; none: they stand in the order of the text.
std::vector<SeenPart> reorderedDeviceLetters(TextField& field, TextFormatRecord& format, TextCells cells,
                                             LetterSize size);

// Of letters in another size than they are laid out in: the letterShift() of one, and the places of all of a
// run, which stand one behind the other.
double shiftOfDeviceLetter(TextField& field, const ShownRun& run, int32_t offset);
void spaceDeviceLetters(TextField& field, const ShownRun& run, std::span<SeenPart> letters);

// Where a run begins on its line, in the layout, and how that lies on the surface.
struct RunStart {
    const SurfacePlace& place;
    double x;
    int32_t baseline;
};
// Opaque, with letters as large as `start` shows them, each in its own colour unless there is one for all.
// `part`: all of it that is drawn; null: the whole.
void drawDeviceText(TextField& field, DevicePicture& picture, const ShownRun& run, const RunStart& start,
                    std::optional<uint32_t> color, const Rect* part = nullptr);
