// Cuts XML text into tokens. It checks quotes and ends, but no names, and throws nothing.
//
// A token is made of views into the text, with references like "&lt;" as they stand; decodeXml turns a view
// into a String.
#pragma once

#include <vector>

#include "vm2/core/string.h"

namespace ork2 {

// Scripts see the numbers of both enumerations.
enum class XMLStatus : int32_t {
    kToken = 0,
    kEnd = -1,
    kOpenCData = -2,
    kOpenDeclaration = -3,
    kOpenDocType = -4,
    kOpenComment = -5,
    kMalformedTag = -6,
    kOpenAttribute = -8,
    kOpenInstruction = -11,
};

struct XMLParseToken {
    enum Type : uint32_t {
        kTag = 1,
        kText = 3,
        kCData = 4,
        kInstruction = 7,
        kComment = 8,
        kDocType = 10,
        kDeclaration = 13
    };
    struct Attribute {
        Text name, value;
    };

    Type type = kText;
    Text text;  // of a tag its name, with "/" in front in an end tag
    bool isEmptyTag = false;
    std::vector<Attribute> attributes;
};

class XMLTokenizer {
  public:
    // With `ignoreWhite`, white space alone makes no text token.
    XMLTokenizer(Text text, bool ignoreWhite) : rest_(text), ignoreWhite_(ignoreWhite) {}

    XMLStatus getNext(XMLParseToken* token);
    Text rest() const { return rest_; }

  private:
    Text take(size_t count);
    void skipSpace();
    XMLStatus readDocType(XMLParseToken* token);
    XMLStatus readTag(XMLParseToken* token);
    XMLStatus readAttribute(XMLParseToken* token);

    Text rest_;
    bool ignoreWhite_;
};

// `part` lies in `source`, whose units the result shares when it holds no reference.
String* decodeXml(String* source, Text part);

bool startsWithInAnyCase(Text text, Text lowerCasePrefix);

}  // namespace ork2
