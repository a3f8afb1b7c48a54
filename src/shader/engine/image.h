#pragma once

// Pixels that a shader program reads or writes.
//
// Bytes and words are blue, green, red and alpha, from 0 to 255 and premultiplied. Floats are as many as
// there are channels, red first.
struct ShaderImage {
    enum Format { kBytes, kWords, kFloats };

    void* pixels = nullptr;  // none: samples are 0
    int width = 0, height = 0;
    int rowBytes = 0;  // negative when the last row stands first
    Format format = kBytes;
    int channels = 4;
    // From a place in the program to one in the image, whose first pixel begins at 0: x * scaleX + offset.
    float scaleX = 1, scaleY = 1;
    float offset = -0.5f;
    bool inStep = false;  // read at the pixel that is being made, wherever the program asks
    bool single = false;  // with inStep: one pixel stands for all

    int pixelBytes() const { return format == kFloats ? channels * 4 : format == kWords ? 8 : 4; }
};
