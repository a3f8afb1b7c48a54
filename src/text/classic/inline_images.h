#pragma once

#include <cstdint>

#include "foundation/point.h"

class DisplayObject;
class TextField;
class TextImage;

// The images of an HTML text. Each is a clip inside the field's display object, made when the layout reaches
// its blank; the lines beside it get wider margins (ParagraphFormat::lineMargins).

Point imageBox(const TextField& field,
               const TextImage& image);  // its size with the space around; layout units

// --- By the layout
void flowFirstImage(TextField& field);            // before line 0 is broken
void flowImages(TextField& field, int32_t line);  // that line is finished, and another follows
void resetImageFlow(TextField& field);            // before all text is laid out anew
void layoutImages(TextField& field);              // afterwards: those of the last line go below the text
void placeImages(TextField& field);               // all clips, for the field's bounds and scrolling

void removeImagesInRange(TextField& field, int32_t first,
                         int32_t last);                             // those characters are being deleted
void forgetImageClip(TextField& field, const DisplayObject& clip);  // it has left the field
// The content for a clip in the field has arrived, with that size in pixels.
void onImageLoaded(TextField& field, DisplayObject& clip, int32_t width, int32_t height);
