/*
 * Builds the environments in which a file's scripts run and enters their definitions in the tables
 * where names are looked up. Each script gets its own ScriptEnv and table, while a file's scripts
 * share one PoolEnv and one scope chain. startToplevel() also runs the script it prepares, with
 * the new toplevel as its global object; prepareScripts() runs none and needs a domain that
 * already has a toplevel.
 */
#include "vm2/exec/scripts.h"

#include "vm2/core/domain.h"
#include "vm2/core/pool.h"
#include "vm2/exec/toplevel.h"

namespace ork2 {
namespace {

// A script has no outer scopes, so all of a file's share one empty chain.
ScopeChain* newScriptScope(OrkCore& core) {
    return ScopeChain::make(core, ScopeTypeChain::make(core, nullptr, 0), nullptr, {},
                            core.newNamespace(core.names.empty));
}

ScriptEnv* newScriptEnv(MethodInfo* init, VTable* objectTable, ScopeChain* scope, PoolEnv* poolEnv) {
    VTable* table = VTable::make(init->declaringTraits, objectTable, scope, poolEnv, objectTable->toplevel);
    auto* script = gcNew<ScriptEnv>(table->traits->core->gc, 0, init, table);
    table->init = script;
    return script;
}

// The first definition of a name stays.
void exportDefs(ScriptEnv* script) {
    PoolEnv& poolEnv = *script->vtable->poolEnv;
    script->vtable->traits->bindings.forEach([&](const MultinameHashtable::Entry& entry) {
        // Private names go to a table of this file alone, all others to the one of the domain.
        // MethodEnv::findScript() asks the domain's first.
        if (entry.ns()->isPrivate())
            return poolEnv.privateScripts.addIfAbsent(entry.name(), entry.ns(), script, entry.since());
        if (poolEnv.pool->verbose)
            script->core->console.format("exporting %S::%S\n", entry.ns()->uri(), entry.name());
        poolEnv.domainEnv->namedScripts.addIfAbsent(entry.name(), entry.ns(), script, entry.since());
    });
}

}  // namespace

// The toplevel exists before any class. Until the script has made Object and Class, their instance tables are
// stand-ins.
Toplevel* startToplevel(OrkCore& core, DomainEnv& domainEnv) {
    ConstantPool& pool = *core.builtinPool;
    PoolEnv* poolEnv = PoolEnv::make(pool, &domainEnv, nullptr);
    ScopeChain* scope = newScriptScope(core);
    // Made without a toplevel, because the toplevel is created from the script's table, which in
    // turn needs this one. Both tables get the pointer below, once it exists.
    VTable* objectTable = VTable::make(core.traits.object, nullptr, scope, poolEnv, nullptr);
    objectTable->resolveSignatures();

    MethodInfo* init = pool.scripts[0];
    // This script's global object is the Toplevel itself, so its traits must have that size before
    // the object is made.
    init->declaringTraits->sizeofInstance = core.toplevelSize();
    ScriptEnv* script = newScriptEnv(init, objectTable, scope, poolEnv);
    script->vtable->resolveSignatures();

    Toplevel* toplevel = core.createToplevel(script->vtable);
    script->setGlobal(toplevel);
    script->vtable->toplevel = toplevel;
    objectTable->toplevel = toplevel;
    domainEnv.setToplevel(toplevel);
    toplevel->objectTable = objectTable;
    toplevel->classTable = VTable::make(core.traits.classType, objectTable, scope, poolEnv, toplevel);
    toplevel->classTable->resolveSignatures();
    core.traits.function->resolveSignatures(toplevel);

    // Exported before the script runs, so that its own code can already find its names through the
    // domain.
    exportDefs(script);
    const PseudoFrame itself(core, nullptr);
    script->coerceEnter(toplevel->atom());
    return toplevel;
}

ScriptEnv* prepareScripts(ConstantPool& pool, DomainEnv& domainEnv, CodeContext* context) {
    const Toplevel& toplevel = *domainEnv.toplevel();
    if (pool.scripts.empty()) toplevel.throwVerifyError(ErrorId::kNoEntryPoint);
    PoolEnv* poolEnv = PoolEnv::make(pool, &domainEnv, context);
    ScopeChain* scope = newScriptScope(*pool.core);
    const auto prepare = [&](uint32_t index) {
        ScriptEnv* script = newScriptEnv(pool.scripts[index], toplevel.objectTable, scope, poolEnv);
        exportDefs(script);
        return script;
    };

    // Cannot wrap around, since an empty list of scripts has thrown above.
    const uint32_t last = pool.scripts.size() - 1;
    // The entry goes first because exportDefs() keeps the first definition of a name, so its
    // definitions win over those of the file's other scripts. Three scripts are prepared in the
    // order 2, 0, 1.
    ScriptEnv* entry = prepare(last);
    for (uint32_t i = 0; i < last; ++i) prepare(i);
    return entry;
}

}  // namespace ork2
