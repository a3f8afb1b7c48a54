#pragma once

struct DrawContext;
class TextField;

// Fills the render cache of the field's object: its box, and the lines that it shows with selection and
// caret. `context` leads from the field's twips. False: a font's data are damaged.
bool drawTextField(TextField& field, const DrawContext& context, bool asMask);
