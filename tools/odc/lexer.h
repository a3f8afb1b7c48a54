#pragma once

#include "odc/odc.h"

namespace odc {

struct Token {
    // The text of a RegExp is its pattern; a String with its flags follows. An XML literal is Xml (text:
    // "XML" or "XMLList"), its pieces and XmlEnd. A piece is a String, or XmlValue, the tokens of an
    // expression and "}"; the text of XmlValue names the opcode that turns the value into XML.
    enum Kind { Name, Number, String, Sign, RegExp, Xml, XmlValue, XmlEnd, End };

    Kind kind;
    std::string text;  // of a String: its value
    double number = 0;
    int line = 0;
    int indent = 0;  // of the line

    bool is(std::string_view sign) const { return kind == Sign && text == sign; }
    bool isWord(std::string_view word) const { return kind == Name && text == word; }
};

// Cuts a script into tokens; the last one is End. Lines are counted from `firstLine`. With `byteStrings`
// (movies below version 6) a text has a byte for each letter, and "\xNN" is one; else it is UTF-8. The
// expected trace lines found in comments are added to `expected`.
std::vector<Token> readTokens(std::string_view source, Language language, int firstLine, bool byteStrings,
                              std::vector<Expectation>* expected);

// Whether what follows the script still belongs to its last comment.
bool endsInComment(std::string_view source, Language language);

}  // namespace odc
