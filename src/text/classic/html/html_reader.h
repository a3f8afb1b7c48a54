#pragma once

class TextField;

// Inserts an HTML text into a field that is empty, with the styles of its style sheet, and lays it out.
//
// Elements change the field's formats for new text as they open and close, so those that are never closed
// also hold for what is typed later. Reading ends quietly at the first tag that cannot be read, and
// where elements are nested beyond all reason.
void readHtml(TextField& field, const char* text);
