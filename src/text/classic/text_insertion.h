#pragma once

#include <cstdint>
#include <string_view>

class TextField;

// The one way of characters into a field: in place of its selection, in its formats for new text, with the
// caret behind them afterwards.

enum class TextSource {
    kScript,
    kUser,  // only what the field's font, `restrict` and `maxChars` allow; may overwrite
};

// True: the text has changed.
bool insertText(TextField& field, std::u16string_view codes, TextSource source = TextSource::kScript);
bool insertBytes(TextField& field, std::string_view bytes, TextSource source = TextSource::kScript);

// In place of all text, with the selection at its start. Paragraphs that the new text begins with, too, are
// not laid out again: a text that grows costs what is new. False: the text was there already.
bool replaceAllText(TextField& field, std::u16string_view codes);

bool deleteRange(TextField& field, int32_t from, int32_t to);  // in either order; the caret goes there
