#pragma once

#include <cstdint>

class TextField;
class TextImage;

// The display objects of an inline image: its clip, and a mask that keeps it inside the field. Both are
// children of the field's object. Where they go is decided in inline_images.h.

// Gives the new ones their clips, and with symbols of the movie their sizes; one stays without when that
// fails. Scripts may run, and do anything to the field: so it is no part of a layout, which drawing may ask
// for.
void loadImages(TextField& field);
void fitLoadedImage(TextField& field, TextImage& image, int32_t width,
                    int32_t height);                                     // the content's pixels
void moveImage(TextField& field, TextImage& image, double x, double y);  // pixels
void removeImageClips(TextImage& image);
