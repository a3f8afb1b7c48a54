#pragma once

#include <string>

#include "text/classic/link_writers.h"

class TextField;
class TextStyleSheetRef;

// Replaces all text of a field; the bytes are in its movie's encoding. They are read as HTML when `html` is
// given and the field shows HTML, and always when it has a style sheet. The selection stays as far as it can.
// False: the text was there already. Else the caller invalidates the display object.
bool setText(TextField& field, const std::string& text, bool html, const LinkWriters& links = {});

void setStyleSheet(TextField& field, TextStyleSheetRef* sheet);  // null: none; the text keeps its looks
void reapplyStyleSheet(TextField& field);                        // its styles have changed
