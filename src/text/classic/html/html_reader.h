#pragma once

#include <string>

class LinkWriters;
class TextField;

// Inserts an HTML text into a field that is empty, with the styles of its style sheet, and lays it out.
//
// Elements change the field's formats for new text as they open and close, so those that are never closed
// also hold for what is typed later. Reading ends quietly at the first tag that cannot be read, and
// where elements are nested beyond all reason.
void readHtml(TextField& field, const char* text, const LinkWriters& links);

// What becomes of a link's address when a script reads the text as HTML and writes that back.
std::string linkReadBack(const TextField& field, const std::string& url);
