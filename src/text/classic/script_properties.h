#pragma once

#include <string_view>

#include "text/classic/render_settings.h"
#include "text/classic/text_field.h"

// What the TextField classes of both script machines do to a field. Whoever sets something calls showChange
// afterwards: what shows already is not drawn anew.

Character* emptyFieldCharacter(Movie& movie);                        // of the fields that its scripts make
void setFieldSize(TextField& field, int32_t width, int32_t height);  // pixels
void showChange(TextField& field);                                   // a script may have removed it meanwhile

void changeFlag(TextField& field, TextField::Flag flag, bool on);
void changeSmoothing(TextField& field, int32_t TextRenderSettings::*setting, int32_t type);
// Line breaks may be those that `text` reads.
void replaceSelection(TextField& field, std::u16string_view codes);
void replaceText(TextField& field, int32_t begin, int32_t end,
                 std::u16string_view codes);  // keeps the selection

constexpr int kMostThickness = 200, kMostSharpness = 400;

// --- Sizes are whole pixels, and lines count from 1. The layout must be valid.

int32_t toWholePixels(const TextField& field, Point distance);  // the length, from layout units
int32_t textWidth(TextField& field);
int32_t textHeight(TextField& field);

int32_t topLine(TextField& field);
int32_t lastTopLine(TextField& field);
int32_t bottomLine(TextField& field);
void setTopLine(TextField& field, int32_t line);

// Movies before version 9 scroll sideways by the units of the layout.
int32_t sideways(TextField& field);
int32_t mostSideways(TextField& field);
void setSideways(TextField& field, int32_t x);
