/*
 * Builds the records that running code reaches its methods through, each allocated in one block
 * with its fields behind it. VTable::make only stores the links; resolve() later completes the
 * traits and fills the method table, sharing the base's MethodEnv for an inherited method and
 * making a new one otherwise. New ones are also registered in the PoolEnv by method id. A base
 * table has to be resolved before those that build on it, as its entries are copied.
 */
#include "vm2/core/vtable.h"

#include "memory/counting_record.h"
#include "vm2/core/core.h"
#include "vm2/core/domain.h"
#include "vm2/core/pool.h"
#include "vm2/exec/toplevel.h"
#include "vm2/jit/compiler.h"

namespace ork2 {
namespace {

// A zeroed record with `count` fields behind it.
template <class Record, class Field>
Record* newRecord(OrkCore& core, uint32_t count) {
    void* block = core.allocRecord(sizeof(Record) + uint64_t{count} * sizeof(Field));
    return ::new (counting_record::note(block)) Record;
}

}  // namespace

PoolEnv* PoolEnv::make(ConstantPool& pool, DomainEnv* domainEnv, CodeContext* context) {
    auto* env = newRecord<PoolEnv, Member<MethodEnv>>(*pool.core, pool.methods.size());
    env->pool = &pool;
    env->definitions =
        static_cast<uint32_t*>(pool.core->allocRecord((pool.multinames.size() + 1) * sizeof(uint32_t)));
    env->domainEnv = domainEnv;
    env->codeContext = context;
    return env;
}

ScopeChain* ScopeChain::make(OrkCore& core, ScopeTypeChain* types, ScopeChain* before,
                             std::span<const Atom> inner, Namespace* defaultXmlNamespace) {
    void* block = core.allocRecord(sizeof(ScopeChain) + uint64_t{ownSize(*types)} * sizeof(AtomField));
    return ::new (counting_record::note(block)) ScopeChain(core, types, before, inner, defaultXmlNamespace);
}

VTable* VTable::make(Traits* traits, VTable* base, ScopeChain* scope, PoolEnv* poolEnv, Toplevel* toplevel) {
    auto* table = newRecord<VTable, Member<MethodEnv>>(*traits->core, traits->methodCount);
    table->traits = traits;
    table->base = base;
    table->scope = scope;
    table->poolEnv = poolEnv;
    table->toplevel = toplevel;
    if (base) table->factory = base->factory;
    return table;
}

// When linking fails the table stays unresolved, and the next user meets the same error.
void VTable::resolve() {
    // Has to come first: it fills the method list read below, and when it throws nothing in this
    // table has changed yet.
    traits->resolveSignatures(toplevel);
    if (traits->init && !init) init = makeMethodEnv(traits->init);

    const std::span<MethodInfo* const> own = traits->methods();
    const std::span<MethodInfo* const> inherited =
        base ? base->traits->methods() : std::span<MethodInfo* const>();
    for (uint32_t id = 0; id < own.size(); ++id) {
        if (!own[id]) {
            if (traits->pool && traits->pool->verbose) {
                traits->core->console.format("WARNING: empty disp_id %d on %t\n", id, traits.get());
            }
        } else if (id < inherited.size() && inherited[id] == own[id]) {
            // The same MethodInfo at the same id means no override. The shared MethodEnv still
            // names the base as its vtable, which size() relies on.
            methods()[id] = base->method(id);
        } else {
            methods()[id] = makeMethodEnv(own[id]);
        }
    }
    if (base && base->traits->is(Traits::kDictionary)) traits->flags |= Traits::kDictionary;
    resolved_ = true;
}

MethodEnv* VTable::makeMethodEnv(MethodInfo* method) {
    auto* env = gcNew<MethodEnv>(traits->core->gc, 0, method, this);
    // The PoolEnv's table is indexed by the ids of its own pool, so a method without an id or from
    // another pool must not be registered there.
    if (method->id < 0 || method->pool != poolEnv->pool) return env;
    Member<MethodEnv>& registered = poolEnv->methodEnv(uint32_t(method->id));
    if (!registered) {
        registered = env;
    } else if (method->is(MethodInfo::kBound) && !method->pool->isBuiltin &&
               !method->is(MethodInfo::kInterpretOnly)) {
        method->flags |= MethodInfo::kInterpretOnly;
        jit::forgetCode(*traits->core);  // which knows the first one by its address
    } else if (method->pool->verbose) {
        traits->core->console.format("WARNING: tried to re-register global MethodEnv for %m\n", method);
    }
    return env;
}

uint64_t VTable::size() const {
    uint64_t bytes = sizeof(VTable) + traits->bindings.capacity() * sizeof(MultinameHashtable::Entry) +
                     traits->methodCount * sizeof(Member<MethodEnv>);
    // Counts a method only where its MethodEnv belongs to this table. If 2 of 10 inherited methods
    // are overridden, those 2 count here, and the base's own 10 come in through the recursion
    // below.
    for (uint32_t id = 0; id < traits->methodCount; ++id) {
        if (method(id) && method(id)->vtable == this) bytes += method(id)->method->size();
    }
    return base ? bytes + base->size() : bytes;
}

}  // namespace ork2
