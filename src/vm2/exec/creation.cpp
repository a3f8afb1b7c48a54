// The instructions that make classes, functions and objects.

#include <cstring>
#include <optional>

#include "memory/usual_finalizer.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/core/plain_finalizer.h"
#include "vm2/core/pool.h"
#include "vm2/exec/env.h"
#include "vm2/exec/exception.h"
#include "vm2/exec/function_image.h"
#include "vm2/exec/toplevel.h"

namespace ork2 {
namespace {

VTable* resolvedTable(Traits* traits, VTable* base, ScopeChain* scope, const VTable& maker) {
    VTable* table = VTable::make(traits, base, scope, maker.poolEnv, maker.toplevel);
    table->resolveSignatures();
    return table;
}

// The maker is the innermost method, so its own default namespace is at hand without a search.
Namespace* defaultXmlNamespaceOf(const MethodEnv& maker) {
    return maker.method->is(MethodInfo::kSetDxns) ? currentDefaultXmlNamespace(*maker.core)
                                                  : maker.scope->defaultXmlNamespace.get();
}

// The table of a function's objects, the model of their environments and their image are one block. The table
// differs from that of every Function only in its first fields. It names the classes around the function, and
// none of the scopes that change from one object to the next.
MethodEnv* makeModel(const MethodEnv& maker, MethodInfo* function, VTable* every) {
    Traits* const type = function->declaringTraits;
    const uint64_t tableSize = sizeof(VTable) + type->methodCount * sizeof(Member<MethodEnv>);
    auto* const block = static_cast<char*>(
        maker.core->allocRecord(tableSize + FunctionImage::kInModel + FunctionImage::sizeFor(*type)));
    std::memcpy(block, static_cast<const void*>(every), tableSize);
    auto* const table = reinterpret_cast<VTable*>(block);
    table->traits = type;
    table->toplevel = maker.vtable->toplevel;
    table->base = every;
    table->scope = maker.vtable->scope;
    table->poolEnv = maker.vtable->poolEnv;
    table->init = nullptr;
    table->ivtable = maker.toplevel().objectTable;
    table->isOfFunction = true;
    return ::new (block + tableSize) MethodEnv(function, table);
}

void checkBaseClass(const Toplevel& toplevel, const Traits* instances, const ClassClosure* base) {
    if (!base) {
        if (instances->base) toplevel.throwTypeError(ErrorId::kNullReference);
    } else if (!base->ivtable() || base->instanceTraits() != instances->base) {
        toplevel.throwVerifyError(ErrorId::kWrongBaseClass);
    }
}

ClassClosure* newClassObject(VTable* table) {
    const NativeClass* native = table->traits->nativeInfo;
    ClassClosure* made = native ? native->createClass(table) : newScriptObject<ClassClosure>(table);
    if (native) table->ivtable->factory = made;
    if (!made->prototype && made->wantsPrototype()) made->createVanillaPrototype();
    return made;
}

void registerCoreClass(Toplevel& toplevel, MethodInfo* classInit, ClassClosure* made) {
    ConstantPool& pool = *toplevel.core().builtinPool;
    if (classInit->pool != &pool) return;
    for (uint32_t id = 0; id < kCoreClassCount; ++id) {
        if (pool.classInits[id] == classInit) toplevel.setBuiltinClass(CoreClass(id), made);
    }
}

// Where the script keeps this class; none when it is a local value of some code.
std::optional<uint32_t> slotOfClass(const ScriptObject* global, const ClassClosure* made) {
    if (!global) return std::nullopt;
    const Traits* instances = made->instanceTraits();
    const Binding binding =
        global->traits()->findBinding(instances->pool->spell(instances->ns, instances->name));
    if (!binding.isSlot() || global->traits()->slots()[binding.index()].type != made->traits())
        return std::nullopt;
    return binding.index();
}

// The script's code stores a class under its name when it is complete. But the static initializer may need it
// there: a class often keeps instances of itself, as in `static const NONE:Range = new Range()`.
void initializeClass(ClassClosure* made, Atom globalObject) {
    ScriptObject* global = globalObject.isObject() ? globalObject.object() : nullptr;
    const std::optional<uint32_t> slot = slotOfClass(global, made);
    const Atom before = slot ? global->getSlotAtom(*slot) : Atom::null();
    if (slot) global->setSlotAtom(*slot, made->atom());
    const Finally restored([=] {
        if (slot) global->setSlotAtom(*slot, before);
    });
    made->vtable->init->coerceEnter(made->atom());
}

ScriptObject* newScopeObject(VTable* table) {
    ScriptObject* object = newScriptObject(table, nullptr);
    table->traits->applySlotDefaults(object);
    return object;
}

}  // namespace

ClassClosure* MethodEnv::newclass(MethodInfo* classInit, ClassClosure* base,
                                  std::span<const Atom> scopes) const {
    const PseudoFrame frame(*core, "[newclass]");
    Toplevel& top = toplevel();
    Traits* statics = classInit->declaringTraits;
    Traits* instances = statics->itraits;
    checkBaseClass(top, instances, base);
    statics->resolveSignatures(&top);
    instances->resolveSignatures(&top);

    ScopeChain* classScope =
        ScopeChain::make(*core, statics->scope, scope, scopes, defaultXmlNamespaceOf(*this));
    ScopeChain* instanceScope =
        ScopeChain::make(*core, instances->scope, classScope, {}, classScope->defaultXmlNamespace);
    VTable* instanceTable =
        resolvedTable(instances, base ? base->ivtable() : nullptr, instanceScope, *vtable);
    if (instances == core->traits.object) top.objectTable = instanceTable;
    if (instances == core->traits.classType) top.classTable = instanceTable;
    VTable* classTable = resolvedTable(statics, top.classTable, classScope, *vtable);
    classTable->ivtable = instanceTable;

    ClassClosure* made = newClassObject(classTable);
    registerCoreClass(top, classInit, made);
    if (instances == core->traits.object) UsualFinalizer::setFirst(*made->prototype, finalizePlain);
    if (ScriptObject* prototype = made->prototype) {
        if (base) prototype->delegate = base->prototype;
        prototype->defineHiddenProperty(core->names.constructor->atom(), made->atom());
    }
    instanceScope->set(classScope->size(), made->atom());
    if (ClassClosure* classClass = top.builtinClass(CoreClass::kClass))
        made->delegate = classClass->prototype;

    initializeClass(made, classScope->globalObject());
    return made;
}

MethodEnv& MethodEnv::modelOf(MethodInfo* function) const {
    Member<MethodEnv>& model = vtable->poolEnv->methodEnv(static_cast<uint32_t>(function->id));
    if (model && model->vtable->isOfFunction) return *model;
    Traits* type = function->declaringTraits;
    // The type of a class or script would not hold a function object.
    if (function->is(MethodInfo::kBound) || type->base != core->traits.function) {
        toplevel().throwVerifyError(ErrorId::kAlreadyBound, function, type);
    }
    model = makeModel(*this, function, toplevel().builtinClass(CoreClass::kFunction)->ivtable());
    return *model;
}

FunctionObject* MethodEnv::newfunction(MethodInfo* function, std::span<const Atom> scopes) {
    return FunctionObject::make(modelOf(function), *this, scopes, defaultXmlNamespaceOf(*this));
}

ScriptObject* MethodEnv::newcatch(Traits* scopeTraits) const {
    if (scopeTraits == core->traits.object) return toplevel().newObject();
    return newScopeObject(resolvedTable(scopeTraits, nullptr, vtable->scope, *vtable));
}

ScriptObject* MethodEnv::newactivation() {
    if (!activation_) {
        Member<VTable>& table = vtable->isOfFunction ? modelOf(method).activation_ : activation_;
        if (!method->activationTraits) toplevel().throwVerifyError(ErrorId::kCorruptKob);
        if (!table) table = resolvedTable(method->activationTraits, nullptr, vtable->scope, *vtable);
        activation_ = table;
    }
    return newScopeObject(activation_);
}

// From the last pair to the first: of two with the same name the first stays.
ScriptObject* MethodEnv::op_newobject(std::span<const Atom> namesAndValues) const {
    ScriptObject* object = toplevel().newObject(uint32_t(namesAndValues.size()) + 1);
    for (size_t i = 0; i + 1 < namesAndValues.size(); i += 2) {
        const Atom name = core->intern(namesAndValues[i])->atom();
        if (!object->ScriptObject::hasAtomProperty(name))  // of two equal ones the first wins
            object->ScriptObject::setAtomProperty(name, namesAndValues[i + 1]);
    }
    return object;
}

ArrayObject* MethodEnv::createRest(int32_t argc, const Atom* argv) const {
    const int32_t declared = std::min(argc, method->paramCount);
    return ArrayObject::make(toplevel(), {argv + 1 + declared, size_t(argc - declared)});
}

ArrayObject* MethodEnv::createArguments(int32_t argc, const Atom* argv) {
    ArrayObject* arguments = ArrayObject::make(toplevel(), {argv + 1, size_t(argc)});
    ScriptObject* callee = method->is(MethodInfo::kBound) ? toplevel().newMethodClosure(this, argv[0])
                                                          : FunctionObject::of(*this);
    arguments->defineHiddenProperty(core->names.callee->atom(), Atom::fromObject(callee));
    return arguments;
}

}  // namespace ork2
