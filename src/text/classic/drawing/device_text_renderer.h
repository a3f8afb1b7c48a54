#pragma once

#include <cstdint>
#include <vector>

#include "foundation/geometry/rect.h"
#include "platform/host/font.h"
#include "text/classic/text_format.h"
#include "text/classic/text_line.h"

class DevicePicture;
class ShownRun;
class TextField;

// Text of a field in the fonts of the device. All in pixels, at the field's present scale unless another is
// asked for.
enum class FieldScale { kPresent, kUnscaled };

FontMetrics getDeviceFontMetrics(TextField& field, TextFormatRecord& format);
int32_t measureDeviceText(TextField& field, TextFormatRecord& format, TextCells cells,
                          FieldScale scale = FieldScale::kPresent);
// From the text's start; none: they stand in the order of the text.
std::vector<host::PlacedLetter> reorderedDeviceLetters(TextField& field, TextFormatRecord& format,
                                                       TextCells cells);
// Opaque, from a point of the baseline. `part`: all of it that is drawn; null: the whole.
void drawDeviceText(TextField& field, DevicePicture& picture, const ShownRun& run, Point baseline,
                    uint32_t color, const Rect* part = nullptr);
