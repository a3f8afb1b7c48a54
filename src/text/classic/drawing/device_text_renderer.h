#pragma once

#include <cstdint>

#include "text/classic/text_format.h"
#include "text/classic/text_line.h"

class DevicePicture;
class TextField;

// Text of a field in the fonts of the device. All in pixels, at the field's present scale.

FontMetrics getDeviceFontMetrics(TextField& field, TextFormatRecord& format);
int32_t measureDeviceText(TextField& field, TextFormatRecord& format, TextCells cells);
// From a point of the baseline.
void drawDeviceText(TextField& field, DevicePicture& picture, TextFormatRecord& format, int32_t x, int32_t y,
                    TextCells cells, uint32_t argb);
