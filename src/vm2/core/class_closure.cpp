#include "vm2/core/core.h"
#include "vm2/core/object.h"
#include "vm2/exec/foreign_objects.h"
#include "vm2/exec/toplevel.h"
#include "vm2/kob/native_library.h"

namespace ork2 {

ScriptObject* ClassClosure::getPrototype() {
    if (prototypeIsDue_) {
        setPrototype(toplevel().newPlainObject(Shape::kUsualRoom));
        prototype->defineHiddenProperty(core().names.constructor->atom(), atom());
    }
    return prototype;
}

void ClassClosure::setPrototype(ScriptObject* object) {
    prototype = object;
    prototypeIsDue_ = false;
}

void ClassClosure::createVanillaPrototype() {
    setPrototype(toplevel().newObject());
}

ScriptObject* ClassClosure::createInstance(VTable* ivtable, ScriptObject* prototype) {
    const NativeClass* native = traits()->nativeInfo;
    return native ? native->createInstance(ivtable, prototype) : newScriptObject(ivtable, prototype);
}

Atom ClassClosure::construct(int32_t argc, Atom* argv) {
    if (!ivtable()) return ScriptObject::construct(argc, argv);
    const Atom instance = newInstance()->atom();
    argv[0] = instance;
    if (MethodEnv* function = functionEnv()) {
        const Atom result = function->coerceEnter(argc, argv);
        static_cast<FunctionObject*>(this)->learnFrom(*instance.object());
        return result.isObject() || result.isNull() ? result : instance;
    }
    ivtable()->init->coerceEnter(argc, argv);
    return instance;
}

Atom ClassClosure::call(int32_t argc, Atom* argv) {
    if (MethodEnv* function = functionEnv()) {
        argv[0] = receiverOf(*function, argv[0]);
        return function->coerceEnter(argc, argv);
    }
    if (!ivtable()) return ScriptObject::call(argc, argv);
    if (argc != 1) toplevel().throwArgumentError(ErrorId::kCoercionArgumentCount, argc);
    return toplevel().coerce(argv[1], instanceTraits());
}

String* ClassClosure::format(OrkCore& core) const {
    return traits()->name ? traits()->format()
                          : core.concatStrings({"CC{}@", core.toHexString(atom().word())});
}

uint64_t ClassClosure::size() const {
    return ScriptObject::size() + vtable->size();
}

}  // namespace ork2
