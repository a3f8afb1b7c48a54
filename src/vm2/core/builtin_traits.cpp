// OrkCore: finds the types that the machine itself knows in the core library, while that is parsed.
#include "vm2/core/core.h"
#include "vm2/core/core_classes.h"
#include "vm2/core/domain.h"
#include "vm2/core/pool.h"

namespace ork2 {
namespace {

constexpr uint32_t kSpecial = Traits::kNotComparedByIdentity | Traits::kCustomConstruct;
constexpr uint32_t kMachine = kSpecial | Traits::kMachineType;
constexpr uint32_t kNumeric = kMachine | Traits::kNumeric;

struct Builtin {
    CoreClass id;
    Traits* BuiltinTraits::*instances;
    Traits* BuiltinTraits::*classObject;
    uint32_t flags = 0;
    Rep rep = Rep::kObject;
    const char* shownName = nullptr;
};

using B = BuiltinTraits;
constexpr Builtin kBuiltins[] = {
    {CoreClass::kObject, &B::object, nullptr, kMachine, Rep::kAtom},
    {CoreClass::kClass, &B::classType, nullptr, kSpecial},
    {CoreClass::kFunction, &B::function, nullptr, kSpecial},
    {CoreClass::kNamespace, &B::namespaceType, nullptr, kSpecial, Rep::kNamespace},
    {CoreClass::kBoolean, &B::boolean, &B::booleanClass, kMachine, Rep::kBoolean},
    {CoreClass::kNumber, &B::number, &B::numberClass, kNumeric, Rep::kNumber},
    {CoreClass::kInt, &B::intType, &B::intClass, kNumeric, Rep::kInt},
    {CoreClass::kUint, &B::uintType, &B::uintClass, kNumeric, Rep::kUint},
    {CoreClass::kString, &B::string, &B::stringClass, kSpecial, Rep::kString},
    {CoreClass::kArray, &B::array, nullptr, Traits::kCustomConstruct | Traits::kHoldsRow},
    {CoreClass::kVector, &B::vector, &B::vectorClass},
    {CoreClass::kObjectVector, &B::objectVector, nullptr, Traits::kHoldsRow, Rep::kObject, "Vector.<*>"},
    {CoreClass::kIntVector, &B::intVector, nullptr, Traits::kHoldsRow, Rep::kObject, "Vector.<int>"},
    {CoreClass::kUintVector, &B::uintVector, nullptr, Traits::kHoldsRow, Rep::kObject, "Vector.<uint>"},
    {CoreClass::kDoubleVector, &B::doubleVector, nullptr, Traits::kHoldsRow, Rep::kObject, "Vector.<Number>"},
    {CoreClass::kMethodClosure, &B::methodClosure, nullptr, Traits::kNotComparedByIdentity},
    {CoreClass::kMath, nullptr, &B::mathClass, Traits::kCustomConstruct},
    {CoreClass::kError, &B::error, nullptr},
    {CoreClass::kDate, &B::date, nullptr, Traits::kCustomConstruct},
    {CoreClass::kRegExp, &B::regExp, nullptr, Traits::kCustomConstruct},
    {CoreClass::kXml, &B::xml, nullptr, kSpecial},
    {CoreClass::kXmlList, &B::xmlList, nullptr, kSpecial},
    {CoreClass::kQName, &B::qName, nullptr, kSpecial},
};

constexpr struct {
    LibraryMethod method;
    Traits* BuiltinTraits::*type;
    std::string_view name;
} kLibraryMethods[] = {
#define LIBRARY_METHOD(Name, type, name) {LibraryMethod::k##Name, &B::type, name},
#include "vm2/core/library_methods.def"
};

void noteLibraryMethods(const ConstantPool& pool) {
    for (const auto& [method, type, name] : kLibraryMethods) {
        for (const TraitEntry& entry : (pool.core->traits.*type)->entries()) {
            const Text text = pool.multiname(entry.name).name->view();
            const bool isTwin = text.starts_with(u'_');
            const bool isCalled = entry.kind == TraitKind::kMethod || entry.kind == TraitKind::kGetter;
            if (isCalled && std::ranges::equal(text.substr(isTwin), name))
                pool.methods[entry.subject]->library = method;
        }
    }
}

// A type that no class stands behind.
Traits* makeType(ConstantPool& pool, std::string_view name, uint32_t flags, Rep rep) {
    OrkCore& core = *pool.core;
    Traits* type = Traits::newTraits(core, nullptr, 0, 0, 0);
    type->flags = flags | Traits::kLinked | Traits::kFinal;
    type->rep = rep;
    type->pool = &pool;
    type->ns = core.publicNamespace;
    type->name = core.internStringUTF8(name);
    return type;
}

}  // namespace

void OrkCore::initBuiltinTraits(ConstantPool& pool) {
    for (const Builtin& builtin : kBuiltins) {
        Traits* type = pool.instanceTraits[uint32_t(builtin.id)];
        if (builtin.instances) traits.*builtin.instances = type;
        type->flags |= builtin.flags;
        type->rep = builtin.rep;
        if (builtin.shownName) type->name = internStringUTF8(builtin.shownName);
    }
    // Their properties are their nodes.
    traits.xml->flags &= ~Traits::kDynamic;
    traits.xmlList->flags &= ~Traits::kDynamic;

    traits.null = makeType(pool, "null", kSpecial, Rep::kObject);
    traits.voidType = makeType(pool, "void", kMachine, Rep::kAtom);
    pool.domain->namedTraits.add(traits.voidType->name, publicNamespace, traits.voidType);
}

void OrkCore::initBuiltinClassTraits(ConstantPool& pool) {
    for (const Builtin& builtin : kBuiltins) {
        if (builtin.classObject)
            traits.*builtin.classObject = pool.classInits[uint32_t(builtin.id)]->declaringTraits;
    }
    noteLibraryMethods(pool);
}

}  // namespace ork2
