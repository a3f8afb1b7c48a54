/*
 * Turns the element type of a vector into a name and back. Both directions try a registered alias
 * first, then the two tables of fixed names, then the form `Vector.<...>`, for which they call
 * themselves with the inner type. A type without a name gives the empty string, and a name that
 * fits nothing gives Object.
 */
#include "net/amf/element_types.h"

#include <string_view>

#include "api/utils/byte_array.h"
#include "api/utils/dictionary.natives.h"
#include "api/xml/xml_document.natives.h"
#include "vm2/classes/arrays/vector.h"

namespace ork2 {
namespace {

constexpr struct {
    std::string_view name;
    CoreClass type;
} kCoreTypes[] = {
    {"String", CoreClass::kString},
    {"Boolean", CoreClass::kBoolean},
    {"Date", CoreClass::kDate},
    {"Array", CoreClass::kArray},
    {"XML", CoreClass::kXml},
    {"Vector.<int>", CoreClass::kIntVector},
    {"Vector.<uint>", CoreClass::kUintVector},
    {"Vector.<Number>", CoreClass::kDoubleVector},
    {"Vector.<*>", CoreClass::kObjectVector},
};

const struct {
    std::string_view name;
    ApiClass type;
} kPlayerTypes[] = {
    {"zindo.utils.ByteArray", ByteArrayObject::classId()},
    {"zindo.utils.Dictionary", DictionaryNatives::kClass},
    {"zindo.xml.XMLDocument", XMLDocumentNatives::kClass},
};

constexpr int kDeepestVector = 8;  // vectors in vectors: each level is a class

String* nameOf(PlayerToplevel& top, Traits* type, int depth) {
    OrkCore& core = top.core();
    String* const alias = top.getAliasForTraits(type);
    if (!alias->empty()) return alias;
    String* name = nullptr;
    for (const auto& [known, id] : kCoreTypes) {
        // Only the very same type matches: a subclass of Date needs an alias of its own.
        if (type == top.builtinClass(id)->instanceTraits()) name = core.internStringUTF8(known);
    }
    for (const auto& [known, id] : kPlayerTypes) {
        if (type == top.vm().classTraits(id)) name = core.internStringUTF8(known);
    }
    if (type->element && depth < kDeepestVector)
        name =
            core.internString(core.concatStrings({"Vector.<", nameOf(top, type->element, depth + 1), ">"}));
    // `typeNamed` looks for aliases first, so a name that some class has as its alias would lead
    // to that class. It is given up for the empty one.
    const bool isTaken = name && top.findClassForAlias(name);
    return name && !isTaken ? name : core.names.empty;
}

ClassClosure* typeNamed(PlayerToplevel& top, String* name, int depth) {
    if (ClassClosure* const type = top.findClassForAlias(name)) return type;
    for (const auto& [known, id] : kCoreTypes) {
        if (name->equalsLatin1(known)) return top.builtinClass(id);
    }
    for (const auto& [known, id] : kPlayerTypes) {
        if (name->equalsLatin1(known)) return top.playerClass(id);
    }
    constexpr Text kStart = u"Vector.<";
    const Text text = name->view();
    // Each level takes off one `Vector.<` and its `>`. After eight levels, only aliases and the
    // fixed names still count.
    if (depth == kDeepestVector || !text.starts_with(kStart) || !text.ends_with(u'>'))
        return top.builtinClass(CoreClass::kObject);
    // `Vector.<Vector.<String>>` has 24 characters: 24 - 8 - 1 leaves the 15 of `Vector.<String>`.
    const auto length = uint32_t(text.size() - kStart.size() - 1);
    String* const inner = top.core().internString(name->substring(kStart.size(), length));
    return top.builtinClass<VectorClass>(CoreClass::kVector)->of(typeNamed(top, inner, depth + 1));
}

}  // namespace

String* elementTypeName(PlayerToplevel& top, Traits* type) {
    return type ? nameOf(top, type, 0) : top.core().names.asterisk;
}

ClassClosure* elementTypeNamed(PlayerToplevel& top, String* name) {
    // Compared by address, so `name` has to be an interned string.
    return name == top.core().names.asterisk ? nullptr : typeNamed(top, name, 0);
}

}  // namespace ork2
