// Definitions by the names that scripts and movie files spell.

#include "api/integration/toplevel.h"
#include "memory/script_thread.h"
#include "vm2/core/domain.h"
#include "vm2/exec/exception.h"
#include "vm2/exec/foreign_objects.h"

namespace ork2 {
namespace {

// The last "::" divides namespace from name, and only without one does the last dot. "a.b::Name"
// is cut at 3 and its name begins at 5. A bare name goes to the public namespace.
Multiname splitName(OrkCore& core, Text text) {
    size_t at = text.rfind(u"::"), separator = 2;
    if (at == Text::npos) at = text.rfind(u'.'), separator = 1;
    if (at == Text::npos) return {core.publicNamespace, core.internChars(text), true};
    Namespace* ns = core.internNamespace(core.newNamespace(core.internChars(text.substr(0, at))));
    return {ns, core.internChars(text.substr(at + separator)), true};
}

}  // namespace

std::optional<Atom> PlayerToplevel::findDefinition(DomainEnv& domain, String* name) {
    // Nested vectors call this again for each level, and the name sets the depth, so the stack is
    // tested first.
    if (script_thread::stackExhausted()) core().stackOverflow(vtable->init);
    constexpr Text kVector = u"Vector", kApplied = u"Vector.<";
    const Text text = name->view();
    // The first "Vector.<" counts and the bracket must close the text, so inner vectors stay
    // whole: in "Vector.<Vector.<int>>", 21 characters long, inner is 8 and the 12 characters from
    // there are "Vector.<int>".
    if (const size_t at = text.find(kApplied); at != Text::npos && text.size() > 9 && text.back() == u'>') {
        const auto inner = uint32_t(at + kApplied.size());
        const std::optional<Atom> generic =
            at == 0 ? builtinClass(CoreClass::kVector)->atom()
                    : findDefinition(domain, name->substring(0, at + kVector.size()));
        String* elementName = name->substring(inner, name->length() - inner - 1);
        // For "*" the element is a null atom, which is a found value; an empty optional means that
        // the name is unknown.
        const std::optional<Atom> element =
            elementName->equalsLatin1("*") ? Atom::null() : findDefinition(domain, elementName);
        if (!generic || !element) return {};
        return op_applytype(*generic, 1, &*element);
    }

    const Multiname qualified = splitName(core(), text);
    ScriptEnv* script = nullptr;
    // The walk goes on after a hit, so the outermost open definition wins over one of the same
    // name further in.
    for (const DomainEnv* env = &domain; env; env = env->base) {
        ScriptEnv* const defining = env->namedScripts.getMulti(qualified).value;
        if (defining && isOpenToCaller(*defining->vtable)) script = defining;
    }
    // In place of a closed class library's there is what the asker's own has.
    if (!script) script = of(callersToplevel(*this)).libraryEnv->getNamedScriptEnv(qualified).value;
    if (!script) return {};
    ScriptObject* global = script->global();
    return getproperty(global->atom(), qualified, global->vtable);
}

Atom PlayerToplevel::getDefinitionByName(DomainEnv& domain, String* name) {
    if (!name) throwArgumentError(ErrorId::kNullArgument, "name");
    const std::optional<Atom> found = findDefinition(domain, name);
    if (!found) throwReferenceError(ErrorId::kDefinitionNotFound, name);
    return *found;
}

ClassClosure* PlayerToplevel::getClassByName(DomainEnv& domain, String* name) {
    const Atom found = findDefinition(domain, name).value_or(Atom::null());
    // A missing definition has become null and so ends in the same error as a value that is no
    // class.
    auto* type =
        core().istype(found, core().traits.classType) ? static_cast<ClassClosure*>(found.object()) : nullptr;
    if (!type || !type->ivtable()) throwReferenceError(ErrorId::kClassNotFound, name);
    return type;
}

bool PlayerToplevel::hasDefinition(DomainEnv& domain, String* name) {
    bool found = false;
    // If the lookup throws, found is still false, so an error counts as no definition.
    tryScript(core(), Catch::kSwallow, [&] { found = findDefinition(domain, name).has_value(); });
    return found;
}

}  // namespace ork2
