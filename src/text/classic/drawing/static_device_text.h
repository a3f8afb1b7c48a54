#pragma once

class DisplayObject;
struct DrawContext;

// Static texts whose fonts come without outlines, just with a name and their characters: the installed font
// of that name draws them. False when the text is not of that sort, a font is not installed, or the text is
// turned or mirrored.
bool drawWithDeviceFonts(DisplayObject& text, const DrawContext& context);
