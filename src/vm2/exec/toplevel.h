// The root of one security domain: the global object of the core library, with that library's classes.
//
// Every error is thrown through a toplevel, so that it is an instance of that domain's error class. The
// operations here work on any value: they look at the bindings of its type first and hand the rest to the
// object.
#pragma once

#include <array>
#include <cstdint>

#include "vm2/core/core.h"
#include "vm2/core/core_classes.h"
#include "vm2/core/errors.h"
#include "vm2/core/object.h"
#include "vm2/exec/function_object.h"
#include "vm2/kob/native_library.h"

namespace ork2 {

class Toplevel : public ScriptObject {
  public:
    explicit Toplevel(VTable* vtable);

    // --- Classes

    // Null only while the core library's script has not come to it. T is the class's [Native] `cls` type.
    template <class T = ClassClosure>
    T* builtinClass(CoreClass id) const {
        return static_cast<T*>(builtinClasses_[size_t(id)].get());
    }
    void setBuiltinClass(CoreClass id, ClassClosure* made) { builtinClasses_[size_t(id)] = made; }
    virtual ClassClosure* playerClass(ApiClass) { return nullptr; }

    ScriptObject* objectPrototype() const { return builtinClass(CoreClass::kObject)->prototype; }
    ScriptObject* newObject(uint32_t capacity = kDefaultCapacity) const;
    // For code that will give it properties by their names. It has room for so many in itself.
    ScriptObject* newPlainObject(uint32_t room) const;
    ScriptObject* newMethodClosure(MethodEnv* method, Atom receiver) const;

    // The instance tables of Object and Class, which are needed before these classes exist.
    Member<VTable> objectTable, classTable;

    // --- Errors

    [[noreturn]] void throwError(CoreClass type, ErrorId id, ErrorArg a = {}, ErrorArg b = {},
                                 ErrorArg c = {}) const;
#define THROWS(Name)                                                                                     \
    [[noreturn]] void throw##Name(ErrorId id, ErrorArg a = {}, ErrorArg b = {}, ErrorArg c = {}) const { \
        throwError(CoreClass::k##Name, id, a, b, c);                                                     \
    }
    THROWS(Error)
    THROWS(ArgumentError)
    THROWS(RangeError)
    THROWS(ReferenceError)
    THROWS(SecurityError)
    THROWS(TypeError)
    THROWS(VerifyError)
#undef THROWS
    [[noreturn]] void throwNullError(Atom value) const;  // 1010 for undefined, else 1009

    // --- Properties (toplevel_properties.cpp). `table` is toVTable of the receiver.

    // Of a scope: there a qualified name may mean a definition further out.
    Binding getScopeBinding(const Traits* traits, const Multiname& name) const;
    Binding getBinding(const Traits* traits, const Multiname& name) const;
    Atom getproperty(Atom receiver, const Multiname& name, VTable* table) const;
    void setproperty(Atom receiver, const Multiname& name, Atom value, VTable* table) const;
    Atom callproperty(Atom receiver, const Multiname& name, int32_t argc, Atom* argv, VTable* table) const;
    Atom constructprop(const Multiname& name, int32_t argc, Atom* argv, VTable* table) const;

    // For a caller that knows what the name is bound to.
    Atom getproperty(Atom receiver, const Multiname& name, VTable* table, Binding binding) const;
    void setproperty(Atom receiver, const Multiname& name, Atom value, VTable* table, Binding binding) const;
    Atom callproperty(Atom receiver, const Multiname& name, int32_t argc, Atom* argv, VTable* table,
                      Binding binding) const;
    Atom constructprop(const Multiname& name, int32_t argc, Atom* argv, VTable* table, Binding binding) const;

    // Of XML, `x.name` is the child of that name although there is such a method.
    bool childrenHideMethods(Atom receiver, const Multiname& name) const;

    // `receiver.name` for native code; the name is public and interned.
    Atom getPublicProperty(Atom receiver, String* name) const;
    void setPublicProperty(Atom receiver, String* name, Atom value) const;
    Atom callPublicProperty(String* name, int32_t argc, Atom* argv) const;  // of argv[0]

    // --- Operators and types (toplevel.cpp)

    Atom op_call(Atom function, int32_t argc, Atom* argv) const;
    Atom op_construct(Atom constructor, int32_t argc, Atom* argv) const;
    Atom op_applytype(Atom factory, int32_t argc, const Atom* types) const;
    bool instanceof (Atom value, Atom constructor) const;
    Atom add2(Atom left, Atom right) const;

    Atom coerce(Atom value, Traits* type) const;
    void coerceobj(ScriptObject* object, Traits* type) const;

    // These three throw for null and undefined.
    VTable* toVTable(Atom value) const {
        return value.isObject() ? value.object()->vtable : classOfPrimitive(value)->ivtable();
    }
    Traits* toTraits(Atom value) const;
    ScriptObject* toPrototype(Atom value) const;  // where the search for a property goes on

    Namespace* getDefaultNamespace() const;  // for XML

  private:
    friend struct Layout;

    ClassClosure* classOfPrimitive(Atom value) const;
    bool isClassOrFunction(Atom value) const;
    Atom getPrimitiveMethod(Atom receiver, const Multiname& name) const;

    std::array<Member<ClassClosure>, kCoreClassCount> builtinClasses_;
};

}  // namespace ork2
