// What code names by its address, because there is only one.
//
// A movie's file has one environment, and so one global object for each of its scripts, one object for each
// of its classes and one MethodEnv for each of their methods. Whatever is reached from these by fields that
// never change is known while a method is compiled. They live for as long as the code can run. The one
// exception, a class that is made twice, VTable::makeMethodEnv reports in time.
#pragma once

#include <optional>

#include "vm2/core/method.h"
#include "vm2/exec/env.h"

namespace ork2::jit {

class KnownObjects {
  public:
    explicit KnownObjects(const MethodInfo& method) : method_(method), code_(method.pool) {}

    // What has run before in this environment tells what will run.
    void learnFrom(const MethodEnv& env) {
        poolEnv_ = env.vtable->poolEnv;
        ownEnv_ = &env;
    }
    // For a method that is taken into the other's code. It has an environment of its own.
    void learnFrom(const KnownObjects& outer) {
        poolEnv_ = outer.poolEnv_;
        code_ = outer.code_;
    }

    bool hasOneEnvironment() const;
    // Null when there may be several, as of function values.
    const MethodEnv* environmentOf(const MethodInfo& method) const;
    std::optional<Atom> scope(uint32_t index) const;  // an outer one
    uint32_t definition(uint32_t name) const;         // the object's address; 0: not found yet
    std::optional<Value> constantIn(const ScriptObject& holder, const Traits& owner, uint32_t index) const;

    // How often a method has been called, once something has been learned.
    bool knowsCalls() const { return poolEnv_; }
    uint64_t callsOf(const MethodInfo& method) const;

    bool outlivesCode(const ConstantPool* pool) const;
    bool outlivesCode(const Traits* type) const;
    // Functions of another movie may be met here, and go.
    bool staysWithCode(const MethodInfo& function) const;

  private:
    bool isOnlyClassObject(const Traits* type) const;

    const MethodInfo& method_;
    const ConstantPool* code_;  // of the method whose code it becomes
    PoolEnv* poolEnv_ = nullptr;
    const MethodEnv* ownEnv_ = nullptr;
};

}  // namespace ork2::jit
