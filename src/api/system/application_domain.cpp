/*
 * Gives scripts their handles on the domains that hold definitions, and guards what can be reached
 * through them. A handle pairs a DomainEnv with the SecurityContext that owns the code there, and
 * calls that look up definitions or touch domainMemory first test the caller against that owner.
 * Handles are made afresh on request, so state such as domainMemory lives on the shared Domain and
 * not on the handle. The object for a security domain, in contrast, is made once and kept on its
 * DomainRecord.
 */
#include "api/system/application_domain.h"

#include "api/integration/toplevel.h"
#include "api/system/application_domain.natives.h"
#include "api/utils/byte_array.h"
#include "player/movie/movie.h"

namespace ork2 {
namespace {

ApplicationDomainObject* newHandle(PlayerToplevel& top, DomainEnv* domainEnv, SecurityContext* owner) {
    auto* handle = static_cast<ApplicationDomainObject*>(
        top.playerClass(ApplicationDomainNatives::kClass)->newInstance());
    handle->domainEnv = domainEnv;
    handle->securityContext = owner;
    return handle;
}

// False for a domain without an owner; SecurityError when the owner keeps the caller out.
bool passesOwner(NativeCall& call, SecurityContext* owner, const char* operation) {
    if (!owner) return false;
    PlayerToplevel& top = PlayerToplevel::of(call);
    SecurityContext& caller = top.currentSecurityContext();
    if (caller.canAccess(owner)) return true;
    // The throw leaves the function, so a caller that gets false back knows that there was no
    // owner and not that access was refused.
    top.throwSecurityError(ErrorId::kSandboxAccess, operation, urlOf(caller), urlOf(*owner));
}

// The toplevel that the domain itself belongs to, which need not be the one of the calling script.
PlayerToplevel& toplevelOf(const ApplicationDomainObject& domain) {
    return PlayerToplevel::of(*domain.domainEnv->toplevel());
}

// Of the outermost movie, which has the class library and what is around all others.
SecurityContext* outermostOwner(const ApplicationDomainObject& domain) {
    const PlayerToplevel& top = toplevelOf(domain);
    return top.outermost ? top.outermost : top.firstMovie->securityContext;
}

}  // namespace

ApplicationDomainObject* ApplicationDomainObject::of(PlayerToplevel& top, const PlayerCodeContext& movie) {
    ApplicationDomainObject* handle = newHandle(top, movie.domainEnv, movie.securityContext);
    // Set here and not in newHandle, because a handle on a parent must keep it null.
    handle->domainRecord = movie.securityContext->domainRecord();
    return handle;
}

// A child sees all that its parent defines and what is around that, and can change the class library. So only
// who may look into both gets one.
void ApplicationDomainNatives::constructor(NativeCall& call, ApplicationDomainObject* self,
                                           ApplicationDomainObject* parentDomain) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    self->domainRecord = top.currentSecurityContext().domainRecord();
    if (!parentDomain) {
        // Without a parent the domain gets a toplevel of its own on the same VM, and shares no
        // application definitions with the caller's. securityContext stays null, so until it is
        // set getDefinition answers null and hasDefinition false.
        self->domainEnv = PlayerToplevel::start(top.vm(), top.firstMovie)->applicationEnv;
        return;
    }
    if (parentDomain->securityContext != &top.currentSecurityContext()) {
        // Both are called for their throw. The answer is dropped, since false only says that there
        // is no owner to ask.
        passesOwner(call, parentDomain->securityContext, "ApplicationDomain");
        passesOwner(call, outermostOwner(*parentDomain), "ApplicationDomain");
    }
    DomainEnv* parent = parentDomain->domainEnv;
    // The Domain and its DomainEnv are each chained to the parent's counterpart, so that both
    // chains keep the same shape.
    self->domainEnv =
        gcNew<DomainEnv>(call.gc(), 0, gcNew<Domain>(call.gc(), 0, parent->domain.get()), parent);
}

ApplicationDomainObject* ApplicationDomainNatives::get_currentDomain(NativeCall& call, ClassClosure*) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    return ApplicationDomainObject::of(top, top.codeContext());
}

// The domain of the libraries is never handed out.
ApplicationDomainObject* ApplicationDomainNatives::get_parentDomain(NativeCall& call,
                                                                    ApplicationDomainObject* self) {
    DomainEnv* parent = self->domainEnv->base;
    // An env without a base is the outermost one, that of the libraries. For a chain of libraries,
    // application and child, the child answers the application, and the application answers null.
    if (!parent || !parent->base) return nullptr;
    return newHandle(PlayerToplevel::of(call), parent,
                     self->securityContext ? outermostOwner(*self) : nullptr);
}

Atom ApplicationDomainNatives::getDefinition(NativeCall& call, ApplicationDomainObject* self, String* name) {
    // The owner is tested before the name, so a domain without an owner answers null even for a
    // null name.
    if (!passesOwner(call, self->securityContext, "getDefinition")) return Atom::null();
    PlayerToplevel::of(call).checkNullArgument(name, "definitionName");
    const Atom found = toplevelOf(*self).getDefinitionByName(*self->domainEnv, name);
    return found.isUndefined() ? Atom::null() : found;
}

bool ApplicationDomainNatives::hasDefinition(NativeCall& call, ApplicationDomainObject* self, String* name) {
    // Unlike getDefinition, this answers false for a null name or a refused caller and does not
    // throw.
    if (!name || !self->securityContext) return false;
    if (!PlayerToplevel::of(call).currentSecurityContext().canAccess(self->securityContext)) return false;
    return toplevelOf(*self).hasDefinition(*self->domainEnv, name);
}

uint32_t ApplicationDomainNatives::get_MIN_DOMAIN_MEMORY_LENGTH(NativeCall&, ClassClosure*) {
    return Domain::kMinMemorySize;
}

ByteArrayObject* ApplicationDomainNatives::get_domainMemory(NativeCall& call, ApplicationDomainObject* self) {
    if (!passesOwner(call, self->securityContext, "globalMemory")) return nullptr;
    // The cast relies on the Domain holding a ByteArrayObject, which is what set_domainMemory
    // stores.
    return static_cast<ByteArrayObject*>(self->domainEnv->domain->globalMemory());
}

void ApplicationDomainNatives::set_domainMemory(NativeCall& call, ApplicationDomainObject* self,
                                                ByteArrayObject* value) {
    if (!passesOwner(call, self->securityContext, "globalMemory")) return;
    if (!self->domainEnv->domain->setGlobalMemory(value)) call.toplevel().throwError(ErrorId::kEndOfFile);
}

SecurityDomainObject* SecurityDomainNatives::get_currentDomain(NativeCall& call, AbstractClass* self) {
    DomainRecord& record = *PlayerToplevel::of(call).currentSecurityContext().domainRecord();
    // One object per DomainRecord, so scripts that share a record can compare what they get by
    // identity. Its vtable and prototype come from the class that asked first.
    if (!record.securityDomainObject) {
        auto* made = newScriptObject<SecurityDomainObject>(self->ivtable(), self->prototype.get());
        made->record = &record;
        record.securityDomainObject = made;
    }
    return static_cast<SecurityDomainObject*>(record.securityDomainObject.get());
}

}  // namespace ork2
