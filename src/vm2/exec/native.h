// Methods written in C++.
//
// A native is a plain function `R f(NativeCall&, Self, P...)` whose types are those of its declaration
// (tools/odc/README.md, "Libraries"); native<&f> is its Entry. Its arguments have been counted and converted,
// and `self` is never null. But no constructor need have run on `self`: KOB code can leave out
// `constructsuper`.
#pragma once

#include <cstdint>
#include <cstring>
#include <span>
#include <tuple>
#include <type_traits>

#include "vm2/core/core.h"
#include "vm2/core/object.h"
#include "vm2/exec/late/operators.h"
#include "vm2/exec/toplevel.h"
#include "vm2/kob/native_library.h"

namespace ork2 {

using Rest = std::span<const Atom>;  // `...args`

// A running native. It stands on the call stack; a script error may jump over it.
class NativeCall {
  public:
    NativeCall(MethodEnv* env, int32_t argc) : env(*env), core(*env->core), argc(argc) {
        node_.env = env;
        node_.next = core.callStack;
        node_.file = nullptr;
        node_.line = 0;
        node_.landing = 0;
        core.callStack = &node_;
        ++env->invocationCount;
        if (core.hooks) [[unlikely]]
            env->debugEnter(node_);
    }
    ~NativeCall() {
        if (core.hooks) [[unlikely]]
            env.debugExit(node_);
        core.callStack = node_.next;
    }
    NativeCall(const NativeCall&) = delete;
    NativeCall& operator=(const NativeCall&) = delete;

    Toplevel& toplevel() const { return env.toplevel(); }
    GC* gc() const { return GC::of(&env); }

    MethodEnv& env;
    OrkCore& core;
    const int32_t argc;  // as the caller passed them, without the receiver

  private:
    CallStackNode node_;
};

namespace native_detail {

// Compiled code stores no more than this half of what is no double. Reading the whole would have to wait
// until it has left the processor's store buffer.
inline uint32_t wordOf(const Value& argument) {
    uint32_t word;
    std::memcpy(&word, &argument, sizeof word);
    return word;
}

template <class T>
T read(OrkCore& core, const Value& argument) {
    if constexpr (std::is_same_v<T, double>) {
        return argument.asDouble();
    } else if constexpr (std::is_same_v<T, Atom>) {
        return argument.toAtom(core);
    } else if constexpr (std::is_pointer_v<T>) {
        return payload<std::remove_pointer_t<T>>(wordOf(argument));  // a receiver may come as a Value
    } else {
        return T(wordOf(argument));
    }
}

// A default value fits its parameter's type: that was checked with the signature.
template <class T>
T fromDefault(Atom value) {
    if constexpr (std::is_same_v<T, bool>) {
        return value == Atom::fromBool(true);
    } else if constexpr (std::is_arithmetic_v<T>) {
        return value.isInt() ? T(value.intValue()) : T(value.doubleValue());
    } else if constexpr (std::is_same_v<T, Atom>) {
        return value;
    } else {
        return payload<std::remove_pointer_t<T>>(value.word());
    }
}

template <class R>
Result pack(R value) {
    if constexpr (std::is_same_v<R, double>) {
        return {0, value};
    } else if constexpr (std::is_same_v<R, Atom>) {
        return {Value::of(value).bits(), 0};
    } else if constexpr (std::is_pointer_v<R>) {
        return {toWord(value), 0};
    } else {
        return {uint32_t(value), 0};
    }
}

// Takes the receiver and the parameters one after the other.
class Arguments {
  public:
    Arguments(NativeCall& call, Value* args) : call_(call), args_(args) {}

    template <class T>
    T take() {
        const int32_t index = taken_++;
        if constexpr (std::is_same_v<T, Rest>) {
            const size_t count = call_.argc >= index ? call_.argc - index + 1 : 0;
            return {late::toAtoms(call_.core, args_ + index, count), count};
        } else {
            if (index > 0 && index > call_.argc) return fromDefault<T>(call_.env.method->defaultValue(index));
            return read<T>(call_.core, args_[index]);
        }
    }

  private:
    NativeCall& call_;
    Value* const args_;
    int32_t taken_ = 0;
};

template <auto F>
struct Native;

template <class R, class... P, R (*F)(NativeCall&, P...)>
struct Native<F> {
    static Result entry(MethodEnv* env, int32_t argc, Value* args, uint32_t) {
        NativeCall call(env, argc);
        Arguments arguments(call, args);
        const std::tuple<NativeCall&, P...> all{call, arguments.take<P>()...};  // braces: from left to right
        if constexpr (std::is_void_v<R>) {
            std::apply(F, all);
            return pack(Atom::undefined());
        } else {
            return pack(std::apply(F, all));
        }
    }
};

template <class Cls>
ClassClosure* createClass(VTable* classTable) {
    return newScriptObject<Cls>(classTable);
}

template <class Instance>
ScriptObject* createInstance(VTable* instanceTable, ScriptObject* prototype) {
    if constexpr (std::is_constructible_v<Instance, VTable*, ScriptObject*>) {
        return newScriptObject<Instance>(instanceTable, prototype);
    } else {
        instanceTable->toplevel->throwTypeError(ErrorId::kNotAConstructor, instanceTable->traits);
    }
}

}  // namespace native_detail

template <auto F>
constexpr Entry native = native_detail::Native<F>::entry;

template <class Cls, class Instance>
constexpr NativeClass nativeClass{native_detail::createClass<Cls>, native_detail::createInstance<Instance>,
                                  sizeof(Cls), sizeof(Instance)};

}  // namespace ork2
