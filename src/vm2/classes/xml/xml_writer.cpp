#include <algorithm>
#include <vector>

#include "vm2/classes/xml/xml.h"
#include "vm2/classes/xml/xml_text.h"
#include "vm2/core/xml_escaping.h"
#include "vm2/exec/exception.h"

namespace ork2 {
namespace {

using Kind = E4XNode::Kind;

// No script runs while a tree is written, so the tree keeps the URIs.
struct Declaration {
    std::u16string prefix;
    const String* uri;
    size_t hiddenAt = 0;  // the depth of the element that has declared its prefix anew
};

// "aaa", "aab" and so on.
void advance(std::u16string* prefix) {
    for (size_t i = prefix->size(); i-- > 0;) {
        if ((*prefix)[i]++ != u'z') return;
        (*prefix)[i] = u'a';
    }
    *prefix += u'a';
}

class XmlWriter {
  public:
    XmlWriter(const Toplevel& toplevel, StringBuilder* out)
        : toplevel_(toplevel),
          out_(*out),
          step_(XMLClass::of(toplevel).settings.prettyIndent),
          isPretty_(XMLClass::of(toplevel).settings.prettyPrinting && step_ >= 0) {}

    // `around` is the element that is being written, if any.
    void write(const E4XNode& node, const E4XElement* around, uint64_t indent) {
        if (const E4XElement* const element = node.asElement()) return writeElement(*element, around, indent);
        const Text value = node.value->view();
        if (node.kind == Kind::kText) {
            appendElementValue(&out_, isPretty_ ? trimXmlSpace(value) : value);
        } else if (node.kind == Kind::kAttribute) {
            appendAttributeValue(&out_, value);
        } else if (node.kind == Kind::kCData) {
            out_.append("<![CDATA[").append(value).append("]]>");
        } else if (node.kind == Kind::kComment) {
            out_.append("<!--").append(value).append("-->");
        } else {
            out_.append("<?");
            if (node.localName()) out_.append(node.localName()).append(u' ');
            out_.append(value).append("?>");
        }
    }

    void writeStartTag(const E4XElement& element, const E4XElement* around) {
        guardWalk(toplevel_);
        const size_t inherited = declared_->size();
        ++depth_;
        declareInScope(element, around);
        declareIfMissing(element);
        for (const E4XNode* attribute : element.attributes()) declareIfMissing(*attribute);

        out_.append(u'<');
        writeName(element);
        for (const E4XNode* attribute : element.attributes()) {
            out_.append(u' ');
            writeName(*attribute);
            writeValue(attribute->value);
        }
        for (size_t i = inherited; i < declared_->size(); ++i) {
            const Declaration& added = (*declared_)[i];
            if (added.uri->empty()) continue;
            out_.append(added.prefix.empty() ? " xmlns" : " xmlns:").append(added.prefix);
            writeValue(added.uri);
        }
        out_.append(element.children().empty() ? "/>" : ">");
    }

  private:
    void writeElement(const E4XElement& element, const E4XElement* around, uint64_t indent) {
        const size_t inherited = declared_->size();
        writeStartTag(element, around);
        const NodeList& children = element.children();
        if (!children.empty()) {
            const bool hasLines = isPretty_ && (children.size() > 1 || !children[0]->isText());
            for (const E4XNode* child : children) {
                if (hasLines) beginLine(indent + uint64_t(step_));
                write(*child, &element, indent + uint64_t(step_));
            }
            if (hasLines) beginLine(indent);
            out_.append("</");
            writeName(element);
            out_.append(u'>');
        }
        if (declared_->size() != inherited) {
            declared_->resize(inherited);
            for (Declaration& outer : *declared_)
                if (outer.hiddenAt == depth_) outer.hiddenAt = 0;
        }
        --depth_;
    }

    void beginLine(uint64_t indent) { std::fill_n(out_.append(u'\n').extend(indent), indent, u' '); }

    void writeName(const E4XNode& node) {
        const String* const uri = node.nameSpace()->uri();
        const Declaration* const found = find(node);
        const Text prefix = found ? found->prefix : uri->view() == kXmlNamespaceUri ? u"xml" : Text();
        if (!prefix.empty()) out_.append(prefix).append(u':');
        out_.append(node.localName());
    }

    void writeValue(const String* value) {
        appendAttributeValue(&out_.append("=\""), value->view());
        out_.append(u'"');
    }

    // --- Namespaces

    // What `around` has in scope is declared already.
    void declareInScope(const E4XElement& element, const E4XElement* around) {
        const bool inherits = around && element.parent == around;
        if (inherits && element.namespaces.empty()) return;
        auto* const inScope = gcNew<AtomArray>(toplevel_.core().gc, 0);
        element.collectNamespaces(toplevel_, inScope);
        for (const Atom ns : inScope->view()) {
            const Text prefix = ns.ns()->prefix().string()->view();
            Declaration* const before = findPrefix(prefix);
            if (before && before->uri == ns.ns()->uri()) continue;
            if (before) before->hiddenAt = depth_;
            declared_->push_back({std::u16string(prefix), ns.ns()->uri()});
        }
    }

    // The default namespace does not hold for attributes, so they never get it.
    void declareIfMissing(const E4XNode& node) {
        const String* const uri = node.nameSpace()->uri();
        if (uri->empty() || find(node) || uri->view() == kXmlNamespaceUri) return;
        const bool mayBeDefault = !node.isAttribute() && !findPrefix(u"");
        Unwound<std::u16string> prefix(mayBeDefault ? u"" : u"aaa");
        for (; findPrefix(*prefix); advance(&*prefix)) guardWalk(toplevel_);
        declared_->push_back({*prefix, uri});
    }

    const Declaration* find(const E4XNode& node) {
        const String* const uri = node.nameSpace()->uri();
        if (uri->empty()) return nullptr;
        for (const Declaration& candidate : *declared_)
            if (!candidate.hiddenAt && candidate.uri == uri &&
                !(node.isAttribute() && candidate.prefix.empty()))
                return &candidate;
        return nullptr;
    }

    Declaration* findPrefix(Text prefix) {
        for (Declaration& candidate : *declared_)
            if (!candidate.hiddenAt && candidate.prefix == prefix) return &candidate;
        return nullptr;
    }

    const Toplevel& toplevel_;
    StringBuilder& out_;
    const int32_t step_;
    const bool isPretty_;
    Unwound<std::vector<Declaration>> declared_;  // by the elements that are open
    size_t depth_ = 0;
};

}  // namespace

void writeXml(const Toplevel& toplevel, const E4XNode& node, StringBuilder* out) {
    XmlWriter(toplevel, out).write(node, nullptr, 0);
}

void writeStartTag(const Toplevel& toplevel, const E4XNode& node, StringBuilder* out) {
    if (!node.asElement()) return writeXml(toplevel, node, out);
    XmlWriter(toplevel, out).writeStartTag(*node.asElement(), nullptr);
}

String* stringValueOf(const Toplevel& toplevel, const E4XNode& node) {
    if (node.isText() || node.isAttribute()) return node.value;
    StringBuilder text(toplevel.core().gc);
    if (!node.hasSimpleContent()) {
        writeXml(toplevel, node, &text);
        return text.finish();
    }
    const NodeList& children = node.asElement()->children();
    if (children.size() == 1 && children[0]->isText()) return children[0]->value;
    for (const E4XNode* child : children)
        if (!child->isRemark()) text.append(child->value);
    return text.finish();
}

}  // namespace ork2
