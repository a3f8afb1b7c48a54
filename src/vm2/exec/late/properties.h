// Properties that no static type binds. A Site remembers the short way for the type that it met last.
#pragma once

#include "vm2/exec/late/operators.h"
#include "vm2/exec/late/site.h"

namespace ork2::late {

// --- By the site's fixed name

Value getProperty(MethodEnv* env, Value object, PropertySite* site);
void setProperty(MethodEnv* env, Value object, Value value, PropertySite* site);

// --- By a key from the stack, in the site's namespaces, which include the public one

Value getElement(MethodEnv* env, Value object, Value key, PropertySite* site);
void setElement(MethodEnv* env, Value object, Value key, Value value, PropertySite* site);

// Of any object. The numbers of Arrays and Vectors need no boxes.
Value getByIndex(OrkCore& core, ScriptObject& object, uint32_t index);

// Tells the site of an index whose elements it is about, unless they are an Array's.
void noteIndexed(const OrkCore& core, const ScriptObject& object, PropertySite& site);

// Has a plain object or one of its prototypes the property, by a key as they are kept?
bool hasKey(const ScriptObject& object, Atom key);

// --- For the routines of operations.def

enum class Use : uint8_t { kRead, kWrite, kCall };

// How a method or getter of the library is done in place; kGeneral for all others.
Shortcut::Access libraryAccess(const Traits& type, const MethodInfo& method, int32_t argc);

// Makes the site hold for the object's type.
void bindSite(MethodEnv* env, const ScriptObject& object, PropertySite& site, Use use);

// What the site knows of the object's type from before it met another.
inline const Shortcut* earlierShortcut(const ScriptObject& object, const PropertySite& site) {
    if (!site.earlier) return nullptr;
    for (const Shortcut& known : *site.earlier.get()) {
        if (known.type == object.traits()) return &known;
    }
    return nullptr;
}

// Where the site found the dynamic property last time, if it is there in this object of its type too.
[[gnu::always_inline]] inline Hashtable::Pair* rememberedPair(const ScriptObject& object,
                                                              const PropertySite& site) {
    if (site.access != Shortcut::Access::kTable) return nullptr;
    return static_cast<Hashtable*>(placeIn(&object, site.tableOffset()))
        ->findAt(site.pairIndex, Atom::fromString(site.name.name));
}

// That of the prototype that has the known property, while all up to there have their Shapes. It holds
// undefined for one that is missing.
ValueField* inheritedPlace(const MethodEnv* env, const ScriptObject& object, const Place& known);

// The place that the object's Shape tells, which may be in a prototype. Null when the site has not met it, or
// the object has no such property yet.
[[gnu::always_inline]] inline ValueField* knownPlace(const MethodEnv* env, const ScriptObject& object,
                                                     const PropertySite& site) {
    const Shape* shape = site.places ? object.shape() : nullptr;
    if (!shape) return nullptr;
    for (const Place& known : *site.places.get()) {
        if (known.shape != shape) continue;
        if (!known.above) return known.later ? nullptr : &object.place(known.index);
        if (ValueField* place = inheritedPlace(env, object, known)) return place;
    }
    return nullptr;
}

// Of a plain object or its prototypes; none when no object has it. The site holds for the object, with
// Access::kTable.
std::optional<Value> findDynamicProperty(MethodEnv* env, const ScriptObject& object, PropertySite& site);

// The site's name with its parts from the stack, where they lie from `parts` on.
Multiname completeName(MethodEnv* env, const Site& site, const Value* parts);

inline uint32_t namePartCount(const Site& site) {
    return site.name.hasRuntimeNamespace() + site.name.hasRuntimeName();
}

// The global object of the script that the verifier has found a name in.
ScriptObject* findBoundDefinition(MethodEnv* env, DefinitionSite* site);

}  // namespace ork2::late
