/*
 * Finds what a name means along a chain of domains, the root-most definition winning; declared
 * types, declared scripts and running scripts share one loop for it. A domain also holds the base
 * and size of its script-visible memory, which a provider updates through resizeGlobalMemory.
 */
#include "vm2/core/domain.h"

#include "vm2/exec/toplevel.h"

namespace ork2 {
namespace {

// What the root-most of a chain of domains answers. Scripts can make the chain long, so this does not
// recurse.
template <class Link, class Ask>
auto askFromRoot(const Link* link, Ask ask) {
    decltype(ask(*link)) answer{};
    for (; link; link = link->base) {
        // Runs from the starting link to the root, each find replacing the last: if child and root
        // both know a name, the root's remains.
        if (const auto found = ask(*link)) answer = found;
    }
    return answer;
}

}  // namespace

Domain::Domain(Domain* base) : base(base) {}

Domain::~Domain() = default;

Traits* Domain::getNamedTraits(const Multiname& name) const {
    return askFromRoot(this, [&](const Domain& domain) { return domain.namedTraits.getMulti(name).value; });
}

Found<MethodInfo> Domain::getNamedScript(const Multiname& name) const {
    return askFromRoot(this, [&](const Domain& domain) { return domain.namedScripts.getMulti(name); });
}

bool Domain::setGlobalMemory(DomainMemoryProvider* provider) {
    // Subscribing comes first, so that a refusal leaves the old provider and its bytes in place.
    if (provider && !provider->subscribe(this)) return false;
    if (provider_ && provider_ != provider) provider_->unsubscribe(this);
    memoryOwner_ = provider ? provider->scriptObject() : nullptr;
    provider_ = provider;
    // A provider has already set its bytes while subscribing; only null needs this.
    if (!provider) resizeGlobalMemory(defaultMemory_, kMinMemorySize);
    return true;
}

void Domain::resizeGlobalMemory(uint8_t* bytes, uint32_t size) {
    memoryBase = bytes;
    memorySize = size;
}

DomainEnv::DomainEnv(Domain* domain, DomainEnv* base) : domain(domain), base(base) {}

Found<ScriptEnv> DomainEnv::getNamedScriptEnv(const Multiname& name) const {
    return askFromRoot(this, [&](const DomainEnv& env) { return env.namedScripts.getMulti(name); });
}

Toplevel* DomainEnv::toplevel() const {
    const DomainEnv* env = this;
    while (!env->toplevel_ && env->base) env = env->base;
    return env->toplevel_;
}

void DomainEnv::setToplevel(Toplevel* toplevel) {
    toplevel_ = toplevel;
}

}  // namespace ork2
