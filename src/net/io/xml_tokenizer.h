#pragma once

#include <cstdint>
#include <string>
#include <vector>

// Cuts XML-like texts into tags, texts and declarations. It checks no more than it needs for that; comments
// and instructions are skipped and references like "&lt;" decoded. Texts are bytes (char) or UTF-16
// (char16_t).

enum class XmlResult : int32_t {
    kToken = 0,
    kEnd = -1,
    kOpenCdata = -2,
    kOpenDeclaration = -3,
    kOpenDocType = -4,
    kOpenComment = -5,
    kBadTag = -6,
    kBadAttributeValue = -8,
};

template <class Char>
struct XmlToken {
    using Text = std::basic_string<Char>;

    enum Kind { kTag = 1, kText = 3, kDeclaration = 4, kDocType = 5, kCdata = 6 };
    struct Attribute {
        Text name, value;
    };

    // Of the last attribute with the name, whatever the case; null: there is none.
    const Text* attribute(const char* name) const;

    Kind kind = kText;
    Text text;                          // of a tag its name, with a "/" in front in an end tag
    bool isEmptyTag = false;            // closed by "/>"
    std::vector<Attribute> attributes;  // as they are written
};

template <class Char>
class XmlTokenizer {
  public:
    struct Options {
        int32_t movieVersion = 8;
        bool useCodePage = false;    // numbered references stand for characters of the system's code page
        bool ignoreWhite = false;    // texts of blanks alone are no tokens
        bool condenseWhite = false;  // runs of blanks become one space
    };

    // The text ends with a 0 and stays the caller's.
    XmlTokenizer(const Char* text, const Options& options) : at_(text), options_(options) {}

    XmlResult next(XmlToken<Char>* token);

  private:
    using Token = XmlToken<Char>;
    using Text = typename Token::Text;

    bool startsWith(const char* prefix) const;
    const Char* find(const char* mark, const Char* from) const;  // null: it does not come
    XmlResult readSection(Token* token, typename Token::Kind kind, const char* mark, XmlResult open);
    XmlResult readDocType(Token* token);
    XmlResult readText(Token* token);
    XmlResult readTag(Token* token);
    XmlResult readAttribute(Token* token);
    void skipBlanks();
    Text decoded(const Char* first, const Char* last) const;
    bool appendReference(const Char* first, const Char*& last, const Char* textEnd, Text* out) const;
    void appendCharacter(uint32_t code, Text* out) const;

    const Char* at_;
    const Options options_;
};

extern template struct XmlToken<char>;
extern template struct XmlToken<char16_t>;
extern template class XmlTokenizer<char>;
extern template class XmlTokenizer<char16_t>;
