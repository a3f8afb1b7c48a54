#pragma once

class DisplayObject;
struct DrawContext;

// Static texts whose fonts come without outlines, just with a name and their characters: an installed font
// draws them, each letter where the movie has set it. False when the text is not of that sort, or is turned
// or mirrored.
bool drawWithDeviceFonts(DisplayObject& text, const DrawContext& context);
