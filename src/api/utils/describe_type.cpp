// describeType writes the XML as text and has the XML class parse it.

#include <algorithm>
#include <vector>

#include "api/integration/toplevel.h"
#include "api/utils/describe_type.natives.h"
#include "vm2/classes/xml/xml.h"
#include "vm2/exec/exception.h"
#include "vm2/kob/metadata.h"

namespace ork2 {

namespace {

// The text grows in out_ in a single pass, so one object serves one describe call. describe writes
// the root element and calls members for the type itself; when that type belongs to a class
// object, it calls members again for the instance type inside a factory element. Every value that
// comes from a program goes through attribute, which does the escaping.
class TypeDescriber {
  public:
    explicit TypeDescriber(PlayerToplevel& top) : top_(top), out_(top.gc()) {}

    String* describe(Traits* type) {
        out_.append("<type");
        attribute("name", type);
        // A type without a base, such as the root of the hierarchy, gets no base attribute at all,
        // not an empty one.
        if (type->base) attribute("base", type->base);
        flag("isDynamic", type->isDynamic());
        flag("isFinal", type->is(Traits::kFinal));
        flag("isStatic", type->itraits);
        // For a class object the alias is looked up for its instance type, so a class and its
        // instances show the same one. An empty string stands for no alias and leaves the
        // attribute out.
        if (const String* alias = top_.getAliasForTraits(type->itraits ? type->itraits.get() : type);
            !alias->empty()) {
            attribute("alias", alias->view());
        }
        out_.append(">");
        members(type);
        // The members written above are those of the class object itself, its static ones; those
        // of its instances follow here.
        if (type->itraits) {
            out_.append("<factory");
            attribute("type", type->itraits);
            out_.append(">");
            members(type->itraits);
            out_.append("</factory>");
        }
        return out_.append("</type>").finish();
    }

  private:
    // A reference that the author has written stays one.
    static bool startsReference(Text text) {
        // The search starts behind the ampersand. In "&#60;" it stops at index 4, on the
        // semicolon, so the reference stays. "&;" stops at index 1 and "&lt" without a semicolon
        // runs to the end, so in both the ampersand is escaped.
        const size_t end = text.find_first_not_of(u"#abcdefghijklmnopqrstuvwxyzABCDEF0123456789", 1);
        return end > 1 && end != Text::npos && text[end] == ';';
    }

    // The value stands between double quotes, so a double quote must be escaped as well as the
    // markup characters. They become numeric references: Vector.<int> is written as
    // Vector.&#60;int&#62;. An ampersand is looked at together with the text after it.
    void attribute(std::string_view name, Text value) {
        out_.append(" ").append(name).append("=\"");
        for (size_t at = 0; at < value.size(); ++at) {
            const char16_t unit = value[at];
            if (unit == '"' || unit == '<' || unit == '>' ||
                (unit == '&' && !startsReference(value.substr(at)))) {
                out_.append("&#").appendNumber(unit).append(";");
            } else {
                out_.append(unit);
            }
        }
        out_.append("\"");
    }
    // A null type means untyped and is written as "*". The slots, return types and parameters
    // below rely on this and pass their type on unchecked.
    void attribute(std::string_view name, Traits* type) {
        attribute(name, type ? type->getQualifiedName()->view() : u"*");
    }
    void flag(std::string_view name, bool value) { attribute(name, value ? u"true" : u"false"); }

    void typeElement(std::string_view element, Traits* type) {
        out_.append("<").append(element);
        attribute("type", type);
        out_.append("/>");
    }

    // Signatures are resolved before the slots, the constructor and the methods are read below.
    // The order of the output is fixed here: metadata, base classes, interfaces, constructor, then
    // the other members.
    void members(Traits* type) {
        type->resolveSignatures(&top_);
        metadata(type->metadataPos);
        // Starts at the base, so the type does not list itself, and goes from the nearest class up
        // to the root.
        for (Traits* base = type->base; base; base = base->base) typeElement("extendsClass", base);

        Unwound<std::vector<Traits*>> interfaces;
        type->forEachSupertype([&](Traits* each) {
            if (each->isInterface()) interfaces->push_back(each);
        });
        // Sorting by name makes the output independent of the order in which the supertypes are
        // visited.
        std::ranges::sort(*interfaces, {}, [](Traits* each) { return each->getQualifiedName()->view(); });
        for (Traits* each : *interfaces) typeElement("implementsInterface", each);

        // A constructor without parameters gets no element.
        if (type->init && type->init->paramCount) {
            out_.append("<constructor>");
            parameters(type->init);
            out_.append("</constructor>");
        }
        // Inherited members are listed too, the type's own first. member gets the type and not the
        // owner, so the index in an inherited binding is looked up in the tables of the type that
        // is described.
        for (const Traits* owner = type; owner; owner = owner->base) {
            owner->bindings.forEach([&](const MultinameHashtable::Entry& entry) {
                if (top_.core().finds(entry.since()) && isShown(entry.ns(), *interfaces) &&
                    !isAlias(owner, entry.ns()) && isNearest(type, owner, entry))
                    member(type, entry);
            });
        }
    }

    // The members of an interface also lie in a namespace of its own; they are shown once, as public ones.
    static bool isShown(const Namespace* ns, std::span<Traits* const> interfaces) {
        if (ns->kind() != Namespace::Kind::kPublic) return false;
        bool isOfInterface = false;
        // The unnamed public namespace gets an empty span, so the loop does not run and its
        // members are shown. A named one is compared by pointer with the namespaces of all entries
        // of each interface.
        for (const Traits* each : ns->uri()->empty() ? interfaces.first(0) : interfaces) {
            each->bindings.forEach(
                [&](const MultinameHashtable::Entry& entry) { isOfInterface |= entry.ns() == ns; });
        }
        return !isOfInterface;
    }

    // A library class may have its members under a namespace of a file, too: ConstantPool::checkOverride.
    static bool isAlias(const Traits* owner, const Namespace* ns) {
        // Outside the library nothing counts as an alias. Within it, a member is one when its
        // namespace is missing from the pool of its owner; index 0 of that pool is not looked at.
        if (!owner->pool->isBuiltin) return false;
        for (uint32_t i = 1; i < owner->pool->namespaces.size(); ++i) {
            if (owner->pool->namespaces[i] == ns) return false;
        }
        return true;
    }

    // An override stands in the tables of both classes.
    static bool isNearest(const Traits* type, const Traits* owner, const MultinameHashtable::Entry& entry) {
        while (!type->bindings.get(entry.name(), entry.ns())) type = type->base;
        // The climb ends at the owner at the latest, because the entry came from its table. If B
        // extends A and both have f, the search for the entry of A already stops at B, so only the
        // entry of B is written.
        return type == owner;
    }

    void member(Traits* type, const MultinameHashtable::Entry& entry) {
        const Binding binding = Binding::fromWord(entry.value);
        const std::string_view element = binding.isMethod()                     ? "method"
                                         : binding.isAccessor()                 ? "accessor"
                                         : binding.kind() == Binding::kConstant ? "constant"
                                                                                : "variable";
        // Shared by the three branches, because uri comes after their own attributes and metadata
        // must follow the closed start tag. Members of the unnamed namespace have no uri.
        const auto endStartTag = [&] {
            if (!entry.ns()->uri()->empty()) attribute("uri", entry.ns()->uri()->view());
            out_.append(">");
        };
        out_.append("<").append(element);
        attribute("name", entry.name()->view());
        if (binding.isSlot()) {
            attribute("type", type->slots()[binding.index()].type);
            endStartTag();
            metadata(type->getSlotMetadataPos(binding.index()));
        } else if (binding.isMethod()) {
            MethodInfo* method = resolved(type->methods()[binding.index()]);
            attribute("declaredBy", method->declaringTraits);
            attribute("returnType", method->returnType);
            endStartTag();
            parameters(method);
            metadata(type->getMethodMetadataPos(binding.index()));
        } else {
            accessorAttributes(type, binding);
            endStartTag();
            // Metadata of both halves lands in the one accessor element, the getter's first.
            if (binding.hasGetter()) metadata(type->getMethodMetadataPos(binding.getterId()));
            if (binding.hasSetter()) metadata(type->getMethodMetadataPos(binding.setterId()));
        }
        out_.append("</").append(element).append(">");
    }

    void accessorAttributes(const Traits* type, Binding binding) {
        // The getter is preferred as the source of type and declaredBy. With a setter alone, the
        // type is that of its first parameter, and parameters count from 1; a setter that has none
        // is shown as "*".
        const bool reads = binding.hasGetter();
        const MethodInfo* method = resolved(type->methods()[reads ? binding.getterId() : binding.setterId()]);
        attribute("access", !binding.hasSetter() ? u"readonly" : reads ? u"readwrite" : u"writeonly");
        attribute("type", reads                ? method->returnType.get()
                          : method->paramCount ? method->paramType(1)
                                               : nullptr);
        attribute("declaredBy", method->declaringTraits);
    }

    // An empty place in the method table raises a VerifyError here. The signature must be resolved
    // before the callers read return type and parameters.
    MethodInfo* resolved(MethodInfo* method) {
        if (!method) top_.throwVerifyError(ErrorId::kCorruptKob);
        method->resolveSignature(&top_);
        return method;
    }

    // The constructor comes here unresolved, so the method is resolved here as well. With three
    // parameters of which one is required, indices 2 and 3 are marked optional.
    void parameters(MethodInfo* method) {
        resolved(method);
        for (int32_t index = 1; index <= method->paramCount; ++index) {
            out_.append("<parameter index=\"").appendNumber(index).append("\"");
            attribute("type", method->paramType(index));
            flag("optional", index > method->requiredCount());
            out_.append(" />");
        }
    }

    void metadata(MetadataPos list) {
        forEachMetadata(list, &top_, [&](Text name, MetadataReader& in) {
            // Leaves only the callback, so the entries after this one are still written.
            if (list.pool->isBuiltin && name == u"Version") return;
            out_.append("<metadata");
            attribute("name", name);
            out_.append(">");
            for (uint32_t count = in.count(); count; --count) {
                out_.append("<arg");
                // Each call of text() reads on, so the key must be taken before the value.
                attribute("key", in.text());
                attribute("value", in.text());
                out_.append("/>");
            }
            out_.append("</metadata>");
        });
    }

    PlayerToplevel& top_;
    StringBuilder out_;
};

}  // namespace

// A class passed as the value is described as a class object, with its instances under factory;
// any other value is described by its own type.
XMLObject* DescribeTypeNatives::describeType(NativeCall& call, ScriptObject*, Atom value) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    return top.make<XMLObject>(top.builtinClass(CoreClass::kXml),
                               TypeDescriber(top).describe(call.core.traitsOf(value)));
}

}  // namespace ork2
