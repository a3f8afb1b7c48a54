/*
 * Turns XML text into a tree below the document and keeps the XML declaration and the document
 * type beside it. parse clears the old contents and then pulls one token at a time; Parser hangs
 * each on `current`, the innermost open element, which moves down at a start tag and up at an end
 * tag. Both the tokenizer and the tree building report through one status, and the first value
 * other than kParsed ends the loop. writeDocument puts the kept declarations back in front of the
 * tree.
 */
#include "foundation/strings/utf.h"
#include "net/io/xml_tokenizer.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "vm1/builtins/xml_node.h"
#include "vm1/ork1_machine.h"

Ork1XmlDocument::~Ork1XmlDocument() = default;

Ork1XmlDocument* Ork1XmlDocument::of(Ork1Atom value) {
    // makeXmlDocument binds documents with kXmlObject, plain nodes get kXmlNodeObject, so the kind
    // decides whether the cast is right.
    const bool isDocument = value.isObject() && value.object()->kind == kXmlObject;
    return isDocument ? static_cast<Ork1XmlDocument*>(Ork1XmlNode::of(value)) : nullptr;
}

// --- Settings, which a movie can also make for all documents of a class

Ork1Atom Ork1XmlDocument::settingOfClass(const char* name) {
    Ork1Object* proto = scriptObject_ ? scriptObject_->getProto() : nullptr;
    const Ork1Property* record = proto ? proto->findPropertyByCString(name) : nullptr;
    return record ? record->value.get().plain() : Ork1Atom::undefined();
}

bool Ork1XmlDocument::ignoresWhite() {
    if (ignoreWhite != kNotSet) return ignoreWhite == kOn;
    const Ork1Atom setting = settingOfClass("ignoreWhite");
    return !setting.isUndefined() && machine().toBoolean(setting);
}

// The document's own type comes first, then from version 6 that of the class, then the usual one
// for forms.
Ork1String* Ork1XmlDocument::effectiveContentType() {
    if (contentType) return contentType;
    const Ork1Atom setting = machine().version() > 5 ? settingOfClass("contentType") : Ork1Atom::undefined();
    return machine().toString(setting.isUndefined() ? machine().text("application/x-www-form-urlencoded")
                                                    : setting);
}

// --- Reading

struct Ork1XmlDocument::Parser {
    using Token = XmlToken<char16_t>;

    Ork1String* textOf(const std::u16string& text) const {
        return Ork1String::fromUtf16Length(machine.player, text.data(), uint32_t(text.size()), version);
    }

    // A failure is not returned but left in status, which parse tests after each token.
    void append(uint32_t type, Ork1String* text) {
        Ork1XmlNode* node = Ork1XmlNode::make(machine, type, text);
        if (node) {
            current->insert(node, nullptr);
        } else {
            status = kNoMemory;
        }
    }

    void handle(const Token& token) {
        switch (token.kind) {
            case Token::kDeclaration: {
                Ork1String* const text = textOf(token.text);
                Ork1String* const before = document.declaration;
                // Several declarations are joined in their order, whereas a later document type
                // replaces the earlier one.
                document.declaration = before ? Ork1String::concat(before, text) : text;
                // Version 5 also keeps an empty node at this place, which Ork1XmlNode::visible
                // passes over.
                if (version == 5) append(kDeclaration, machine.emptyString);
                break;
            }
            case Token::kDocType:
                document.docType = textOf(token.text);
                if (version == 5) append(Ork1XmlNode::kDocType, machine.emptyString);
                break;
            case Token::kTag:
                // An end tag comes as a tag with a slash in front: "/b" closes "b".
                if (token.text[0] == '/') {
                    closeElement(token.text.c_str() + 1);
                } else {
                    openElement(token);
                }
                break;
            default:
                append(kText, textOf(token.text));
        }
    }

    static bool isNamed(const Ork1XmlNode* node, const char16_t* name) {
        return node->name && node->name->length() && !utf16Compare(node->name->chars(), name);
    }

    void closeElement(const char16_t* name) {
        if (isNamed(current, name) && current->parent) {
            current = current->parent;
        } else {
            // In <a><b></a> the open element is b, but its parent is a, so b was left open; </c>
            // at the same place fits neither and is a wrong end. Both stop the parsing.
            const bool closesOuter = current->parent && isNamed(current->parent, name);
            status = closesOuter ? kOpenElement : kWrongEnd;
        }
    }

    void openElement(const Token& token) {
        const Ork1Atom name = machine.internString(textOf(token.text));
        Ork1XmlNode* element = Ork1XmlNode::make(machine, kElement, name.text());
        Ork1Object* members = element && !token.attributes.empty() ? element->attributes() : nullptr;
        if (!element || (!members && !token.attributes.empty())) {
            status = kNoMemory;
            return;
        }
        // From the last to the first, as they are written again in the opposite order.
        for (auto each = token.attributes.rbegin(); each != token.attributes.rend(); ++each) {
            members->putMember(machine.internString(textOf(each->name)),
                               Ork1Atom::string(textOf(each->value)));
        }
        current->insert(element, nullptr);
        if (!token.isEmptyTag) current = element;
        // Only after the insertion, since an element without an object finds its owner through its
        // parent when enterId asks for its object.
        if (members) document.enterId(element);
    }

    Ork1XmlDocument& document;
    Ork1Machine& machine;
    const int32_t version;
    Ork1XmlNode* current;
    int32_t status = kParsed;
};

void Ork1XmlDocument::parse(Ork1String* text) {
    name = value = declaration = docType = nullptr;
    attributes_ = nullptr;
    // A document may itself have been put into another tree; it leaves that before it is filled
    // again.
    remove();
    removeChildren();

    // The tokenizer reads the characters of this string while nodes are being allocated, so it
    // must not be collected meanwhile.
    GCKeep keep(text);
    Parser parser{*this, machine(), machine().version(), this};
    XmlTokenizer<char16_t> tokenizer(text->chars(), {.movieVersion = parser.version,
                                                     .useCodePage = machine().player.scriptRun.useCodepage,
                                                     .ignoreWhite = ignoresWhite()});
    Parser::Token token;
    do {
        parser.status = int32_t(tokenizer.next(&token));
        if (parser.status == kParsed) parser.handle(token);
    } while (parser.status == kParsed && !machine().isOutOfTime());
    // Reaching the end of the text is a success only if every element was closed: after "<a>"
    // current is still a, and the status is kOpenElement.
    const bool isWhole = parser.status == int32_t(XmlResult::kEnd);
    status = !isWhole ? parser.status : parser.current == this ? kParsed : kOpenElement;
}

// Elements with an id can be asked for by it: in a table of the document, before version 8 in the document.
void Ork1XmlDocument::enterId(Ork1XmlNode* element) {
    const Ork1Property* record = element->attributes()->findPropertyByCString("id");
    Ork1String* const id = record ? machine().toString(record->value) : nullptr;
    Ork1Object* map = id && id->length() ? object() : nullptr;
    // Elements with an id get their script object during the parsing, others when they are first
    // asked for.
    Ork1Object* const found = map ? element->object() : nullptr;
    if (!found) return;
    if (machine().version() >= 8) {
        const Ork1Property* existing = map->findPropertyByCString("idMap");
        Ork1Atom table = existing ? existing->value.get() : Ork1Atom::undefined();
        Ork1Object* tableObject = machine().toObject(&table);
        // An idMap that already gives an object is added to; otherwise a new table takes its
        // place.
        if (!tableObject) {
            tableObject = machine().newObject();
            if (!tableObject) return;
            map->setMemberByName("idMap", Ork1Atom::rawObject(tableObject));
        }
        map = tableObject;
    }
    map->putMember(machine().internString(id), machine().objectAtom(found));
}

// Both texts were kept as markup and are written unescaped. The nodes that version 5 adds for them
// are empty, so nothing appears twice.
void Ork1XmlDocument::writeDocument(std::u16string* out) {
    if (declaration) *out += declaration->chars();
    if (docType) *out += docType->chars();
    write(out);
}
