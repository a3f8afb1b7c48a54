#pragma once

#include <string>

#include "memory/member.h"
#include "vm1/object/ork1_object.h"

class Ork1Machine;

// A node of an XML tree. Scripts see it through an object that is made when they first ask for it; node and
// object hold each other.
//
// The tree has no cycles: a node is never put below itself. Trees can be as deep as their text is long, so
// they are walked without recursion. Where a text is made of a value, a script may run and change the tree.
class Ork1XmlNode : public GCFinalizable {
  public:
    // Only elements have a name, attributes and children that count; every other type has a value.
    enum Type : uint32_t { kElement = 1, kText = 3, kDeclaration = 4, kDocType = 5 };

    Ork1XmlNode(uint32_t type, Ork1String* text);  // its name or value; null: none
    ~Ork1XmlNode() override;

    static Ork1XmlNode* of(Ork1Atom value);  // null: the value is no node
    static Ork1XmlNode* make(Ork1Machine& machine, uint32_t type, Ork1String* text);

    // --- The script's side
    Ork1Object* object();  // null: scripts do not see this node
    void bind(Ork1Object* object, Ork1Kind kind);
    Ork1Object* childNodes();  // an array, made anew with each change once it exists
    Ork1Object* attributes();
    void setAttributes(Ork1Object* from);  // copies what can be enumerated
    void setName(Ork1String* text);

    // --- The tree. Nothing happens when the node cannot go there or is a child already.
    void insert(Ork1XmlNode* child, Ork1XmlNode* before);  // null: at the end
    void remove();                                         // from its parent
    void removeChildren();
    Ork1XmlNode* clone(bool deep);

    // Neighbours as scripts see them: movies of version 5 pass over declarations.
    using Link = Member<Ork1XmlNode> Ork1XmlNode::*;
    Ork1XmlNode* visible(Link start, Link onward);

    // --- Texts
    void write(std::u16string* out);
    Ork1String* namespaceForPrefix(const std::u16string& prefix);  // null: there is none
    Ork1String* prefixForNamespace(Ork1String* uri);
    Ork1String* namespaceUri();
    size_t prefixLength() const;  // of the name; npos: it has no colon

    Member<Ork1XmlNode> parent, firstChild, lastChild, next, previous;
    const uint32_t type;
    Member<Ork1String> name, value;

  protected:
    Ork1Machine& machine() const;

    Member<Ork1Object> attributes_, scriptObject_;

  private:
    bool isDeclaration() const { return type == kDeclaration || type == kDocType; }
    SecurityContext* owner() const;  // null: who asks
    bool isInside(const Ork1XmlNode* other) const;
    void unlink();
    void refreshChildNodes();
    bool childNodesAreInStep() const;
    Ork1Atom listedAtom();  // in its parent's array
    Ork1XmlNode* copy();
    void writeStart(std::u16string* out);
    template <class Matches>
    bool findDeclaration(Matches&& matches);

    Member<Ork1String> namespaceUri_;  // found once, and kept until the name changes
    Member<Ork1Object> childNodes_;
    int32_t childCount_ = 0;
};

// An XML document: the root of its tree, with what stood before the first element.
class Ork1XmlDocument final : public Ork1XmlNode {
  public:
    Ork1XmlDocument() : Ork1XmlNode(kElement, nullptr) {}
    ~Ork1XmlDocument() override;

    static Ork1XmlDocument* of(Ork1Atom value);

    void parse(Ork1String* text);  // replaces the tree; `status` says how it went
    void writeDocument(std::u16string* out);
    bool ignoresWhite();
    Ork1String* effectiveContentType();

    enum Status : int32_t { kParsed = 0, kNoMemory = -7, kOpenElement = -9, kWrongEnd = -10 };
    enum Setting : int8_t { kNotSet = -1, kOff = 0, kOn = 1 };

    int32_t status = kParsed;  // below 0 also the results of the tokenizer
    Setting ignoreWhite = kNotSet, loaded = kNotSet;
    Member<Ork1String> contentType;  // null: that of the class
    Member<Ork1String> declaration, docType;

  private:
    struct Parser;

    Ork1Atom settingOfClass(const char* name);
    void enterId(Ork1XmlNode* element);
};

void makeXmlDocument(Ork1Object& object, Ork1String* text);  // as its constructor does; the text may be null
void appendXmlEscaped(const char16_t* text, std::u16string* out);
