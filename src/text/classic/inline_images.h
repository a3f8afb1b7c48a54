#pragma once

#include <cstdint>

#include "foundation/geometry/point.h"

class DisplayObject;
class TextField;
class TextImage;

// The images of an HTML text. Each is a clip inside the field's display object, made before the
// layout; the lines beside it get wider margins (TextField::imageMargins).

Point imageBox(const TextField& field,
               const TextImage& image);  // its size with the space around; layout units

int32_t imageBottom(const TextField& field, const TextImage& image);  // of that space; twips

// --- By the layout, which goes through all lines
void beginImageFlow(TextField& field);
void flowImages(TextField& field, int32_t line);  // that line is finished, and another follows
void layoutImages(TextField& field);  // at the end: those of the last line go below the text; all are placed

bool haveImagesEnded(const TextField& field, int32_t line);  // all of them, above that line

void placeImages(TextField& field);  // the clips, for the field's bounds and scrolling

void removeImagesInRange(TextField& field, int32_t first, int32_t last);  // whose characters are deleted
void forgetImageClip(TextField& field, const DisplayObject& clip);        // it has left the field
// The content for a clip in the field has arrived, with that size in pixels. The next layout makes room for
// all that have come (text_calls::makeRoomForImages).
void onImageLoaded(TextField& field, DisplayObject& clip, int32_t width, int32_t height);
