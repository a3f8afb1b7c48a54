#pragma once

#include <cstdint>
#include <optional>

#include "foundation/geometry/point.h"
#include "player/calls/text.h"
#include "text/classic/text_content.h"

class TextField;
class TextImage;

// What lies at a point of a field. Points are in its layout units unless they are said to be pixels.

// These two also bring the layout up to date.
FloatPoint pointInField(TextField& field, Point windowPixels);
text_calls::CaretPlace caretInWindow(TextField& field);

bool isInText(const TextField& field, FloatPoint point);  // in its area

// Both are moved into the text's area first.
TextPosition caretPositionAt(TextField& field, FloatPoint point);  // the nearest place between characters
// The character under the point, or the end of the line. None: the point lies below the last line.
std::optional<TextPosition> characterPositionAt(TextField& field, FloatPoint point);

TextImage* imageAtPoint(TextField& field, FloatPoint point);  // with the space around it; null: none

// For scripts: pixels from the field's origin. -1: nothing is there.
int32_t getLineIndexAtPoint(TextField& field, double x, double y);
int32_t getCharIndexAtPoint(TextField& field, double x, double y);
