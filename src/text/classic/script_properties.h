#pragma once

#include <optional>
#include <string_view>

#include "text/classic/render_settings.h"
#include "text/classic/text_field.h"

// What the TextField classes of both script machines do to a field. Whoever changes one calls showChange
// afterwards.

Character* emptyFieldCharacter(MovieThread& movie);                  // of the fields that its scripts make
void setFieldSize(TextField& field, int32_t width, int32_t height);  // pixels
void showChange(TextField& field);                                   // a script may have removed it meanwhile
void showText(TextField& field);  // the same for its text and formats, which may be those that are shown

// How a field is drawn, apart from its text, its formats and its size. Whoever sets a property takes the
// looks before, and shows a change after: most of what movies set in every frame is there already.
class FieldLooks {
  public:
    explicit FieldLooks(const TextField& field);  // as they are now

    void showChange(TextField& field) const;  // since then

  private:
    bool operator==(const FieldLooks&) const = default;

    uint32_t flags_, borderColor_, backgroundColor_;
    int32_t scroll_, hscroll_;
    int32_t selectionStart_, selectionEnd_;
    bool alwaysShowSelection_;
    TextField::AutoSize autoSize_;
    std::optional<TextRenderSettings> smoothing_;
    std::optional<uint32_t> textColor_;  // that all text has
};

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
