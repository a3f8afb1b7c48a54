/*
 * Builds a tree of E4X nodes from XML text in one pass over the tokenizer's tokens. Tokens go
 * through add, which opens or closes an element or hangs a leaf on the innermost open one. A
 * wrapper element stands above the outermost nodes and is what the caller receives. Two fields
 * carry the state and must change together: open_ is the element being filled, and declaring_ is
 * the stack of open elements with namespace declarations, searched when a prefix is resolved.
 * Faults found by the tokenizer or by the checks here are raised as a TypeError.
 */
#include "vm2/classes/xml/namespace_class.h"
#include "vm2/classes/xml/xml.h"
#include "vm2/classes/xml/xml_text.h"
#include "vm2/classes/xml/xml_tokenizer.h"
#include "vm2/core/xml_escaping.h"
#include "vm2/exec/exception.h"

namespace ork2 {
namespace {

using Kind = E4XNode::Kind;

constexpr Text kXmlns = u"xmlns";
constexpr size_t kLongestSharedText = 31;  // short texts often repeat

// kEnd has no entry, so a text read to its end passes through the loop in build without an error.
constexpr std::pair<XMLStatus, ErrorId> kErrors[] = {
    {XMLStatus::kOpenCData, ErrorId::kXmlUnterminatedCdata},
    {XMLStatus::kOpenDeclaration, ErrorId::kXmlUnterminatedDeclaration},
    {XMLStatus::kOpenDocType, ErrorId::kXmlUnterminatedDoctype},
    {XMLStatus::kOpenComment, ErrorId::kXmlUnterminatedComment},
    {XMLStatus::kMalformedTag, ErrorId::kXmlMalformedElement},
    {XMLStatus::kOpenAttribute, ErrorId::kXmlUnterminatedAttribute},
    {XMLStatus::kOpenInstruction, ErrorId::kXmlUnterminatedInstruction},
};

class TreeBuilder {
  public:
    TreeBuilder(const Toplevel& toplevel, String* source)
        : toplevel_(toplevel),
          core_(toplevel.core()),
          settings_(XMLClass::of(toplevel).settings),
          source_(source),
          defaultUri_(toplevel.getDefaultNamespace()->uri()),
          wrapper_(E4XElement::make(core_.gc)),
          open_(wrapper_),
          declaring_(gcNew<NodeList>(core_.gc, 0)) {}

    E4XElement* build() {
        // The wrapper never passes through startTag, so its declaration and its place at the
        // bottom of declaring_ are set by hand. Both must exist before the first token, since an
        // element without a prefix may find its namespace only here.
        wrapper_->declareNamespace(
            core_, newNamespacePrefixUri(core_, core_.names.empty->atom(), defaultUri_->atom()));
        declaring_->push(wrapper_);
        XMLTokenizer tokenizer(source_->view(), settings_.ignoreWhitespace);
        Unwound<XMLParseToken> token;
        XMLStatus status;
        while ((status = tokenizer.getNext(&*token)) == XMLStatus::kToken) add(*token);
        for (const auto& [fault, id] : kErrors)
            if (status == fault) toplevel_.throwTypeError(id);
        // At the end of the text only the wrapper may be open: "<a><b></b>" leaves open_ at a and
        // raises.
        if (open_ != wrapper_) throwUnclosed();
        return wrapper_;
    }

  private:
    void add(const XMLParseToken& token) {
        switch (token.type) {
            case XMLParseToken::kTag:
                // The tokenizer refuses a tag with empty text, so text[0] exists. "</a>" arrives
                // as "/a".
                return token.text[0] == u'/' ? endTag(decoded(token.text.substr(1))) : startTag(token);
            case XMLParseToken::kText:
                return text(decoded(token.text));
            case XMLParseToken::kCData:
                addLeaf(Kind::kCData, token.text);
                return;
            case XMLParseToken::kComment:
                if (!settings_.ignoreComments) addLeaf(Kind::kComment, token.text);
                return;
            case XMLParseToken::kInstruction:
                if (!settings_.ignoreProcessingInstructions) instruction(token.text);
                return;
            case XMLParseToken::kDocType:
            case XMLParseToken::kDeclaration:
                return;
        }
    }

    // Makes no String for a part without references.
    Text decoded(Text part) const {
        return part.find(u'&') == part.npos ? part : decodeXml(source_, part)->view();
    }

    E4XNode* addLeaf(Kind kind, Text value) {
        String* const text =
            value.size() <= kLongestSharedText ? core_.internChars(value) : core_.newString(value);
        E4XNode* const leaf = E4XNode::makeLeaf(core_.gc, kind, text);
        open_->appendChild(leaf);
        return leaf;
    }

    void text(Text value) { addLeaf(Kind::kText, settings_.ignoreWhitespace ? trimXmlSpace(value) : value); }

    // "go a b" becomes a leaf named go with the value "a b"; without a space the value is empty.
    void instruction(Text content) {
        size_t end = 0;
        while (end < content.size() && !isXMLSpace(content[end])) ++end;
        String* const target = core_.internChars(content.substr(0, end));
        while (end < content.size() && isXMLSpace(content[end])) ++end;
        addLeaf(Kind::kInstruction, content.substr(end))->setName(core_, target, nullptr);
    }

    // Declarations need a pass of their own ahead of the other attributes and the element's name:
    // in "<p:a p:x='1' xmlns:p='u'>" both uses of p come before its declaration. The element must
    // be open_ first, because declare and addAttribute write to open_, and on declaring_ before
    // the second pass, because resolvePrefix looks there.
    void startTag(const XMLParseToken& token) {
        E4XElement* const element = E4XElement::make(core_.gc);
        open_->appendChild(element);
        open_ = element;
        for (const auto& attribute : token.attributes)
            if (startsWithInAnyCase(attribute.name, kXmlns))
                declare(decoded(attribute.name), attribute.value);
        if (!element->namespaces.empty()) declaring_->push(element);
        for (const auto& attribute : token.attributes)
            if (!startsWithInAnyCase(attribute.name, kXmlns)) addAttribute(attribute, token.text);
        name(element, decoded(token.text));
        if (token.isEmptyTag) close();
    }

    // "xmlns" declares the empty prefix and "xmlns:p" the prefix p; a colon with nothing behind it
    // is an error.
    void declare(Text attributeName, Text uri) {
        const Text rest = attributeName.substr(kXmlns.size());
        if (rest == u":") toplevel_.throwTypeError(ErrorId::kXmlBadQName, core_.newString(attributeName));
        const String* const prefix = core_.internChars(rest.starts_with(u':') ? rest.substr(1) : Text());
        open_->declareNamespace(
            core_, newNamespacePrefixUri(core_, prefix->atom(), decodeXml(source_, uri)->atom()));
        guardWalk(toplevel_);
    }

    void addAttribute(const XMLParseToken::Attribute& given, Text tagName) {
        E4XNode* const attribute =
            E4XNode::makeLeaf(core_.gc, Kind::kAttribute, decodeXml(source_, given.value));
        name(attribute, decoded(given.name));
        const Multiname own = attribute->name();
        // The new attribute joins the element only after this loop, so it is not compared with
        // itself. The comparison uses the name after prefix resolution, not the written one.
        for (const E4XNode* other : open_->attributes()) {
            if (!other->isSelectedBy(own)) continue;
            toplevel_.throwTypeError(ErrorId::kXmlDuplicateAttribute, decodeXml(source_, given.name),
                                     decodeXml(source_, tagName));
        }
        open_->addAttribute(attribute);
    }

    // An attribute without a prefix gets a null namespace, while an element without one resolves
    // the empty prefix. The first colon divides the name, so "p:a" gives prefix p and local name
    // a; a colon at the start is an error.
    void name(E4XNode* node, Text qualified) {
        const size_t colon = qualified.find(u':');
        if (colon == 0) toplevel_.throwTypeError(ErrorId::kXmlBadQName, core_.newString(qualified));
        const bool hasPrefix = colon != qualified.npos;
        Namespace* const ns =
            hasPrefix || !node->isAttribute() ? resolvePrefix(qualified, hasPrefix ? colon : 0) : nullptr;
        node->setName(core_, core_.internChars(hasPrefix ? qualified.substr(colon + 1) : qualified), ns);
        guardWalk(toplevel_);
    }

    // The wrapper declares the empty prefix.
    Namespace* resolvePrefix(Text qualified, size_t prefixLength) const {
        const Text prefix = qualified.substr(0, prefixLength);
        // From the innermost element outwards, so that a nearer declaration hides an outer one of
        // the same prefix.
        for (uint32_t i = declaring_->size(); i-- > 0;) {
            for (const Atom declared : (*declaring_)[i]->asElement()->namespaces.view())
                if (declared.ns()->prefix().string()->view() == prefix) return declared.ns();
        }
        if (prefix != u"xml")
            toplevel_.throwTypeError(ErrorId::kXmlPrefixUnbound, core_.newString(prefix),
                                     core_.newString(qualified));
        return newNamespacePrefixUri(core_, core_.newString(prefix)->atom(),
                                     core_.newString(kXmlNamespaceUri)->atom());
    }

    void endTag(Text name) {
        // Must come before the namespace of open_ is read, as nothing here names the wrapper.
        if (open_ == wrapper_) toplevel_.throwTypeError(ErrorId::kXmlMarkupAfterRoot);
        const Namespace& ns = *open_->nameSpace();
        const Text local = open_->localName()->view(),
                   prefix = ns.hasPrefix() ? ns.prefix().string()->view() : Text();
        // "</a>" closes "<a>", and also "<p:a>" when the URI of p is the default one. With a
        // prefix the length is compared first, 3 == 1 + 1 + 1 for "p:a", which keeps the index of
        // the colon within the name.
        const bool fits = name == local
                              ? prefix.empty() || ns.uri() == defaultUri_
                              : !prefix.empty() && name.size() == prefix.size() + 1 + local.size() &&
                                    name.starts_with(prefix) && name[prefix.size()] == u':' &&
                                    name.ends_with(local);
        if (!fits) throwUnclosed();
        close();
    }

    // Mirrors the push in startTag, which happens only for an element with declarations; without
    // the same test an outer element's entry would be removed.
    void close() {
        if (!open_->namespaces.empty()) declaring_->removeAt(declaring_->size() - 1);
        open_ = open_->parent;
    }

    [[noreturn]] void throwUnclosed() const {
        toplevel_.throwTypeError(ErrorId::kXmlEndTagMismatch, open_->localName(), open_->localName());
    }

    const Toplevel& toplevel_;
    OrkCore& core_;
    const XMLSettings settings_;
    String* const source_;
    String* const defaultUri_;
    E4XElement* const wrapper_;
    E4XElement* open_;
    NodeList* const declaring_;  // the open elements that declare namespaces
};

}  // namespace

E4XElement* parseXml(const Toplevel& toplevel, String* text) {
    return TreeBuilder(toplevel, text).build();
}

}  // namespace ork2
