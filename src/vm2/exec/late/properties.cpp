/*
 * Carries out property reads, writes and deletes for compiled code, and lets each site remember
 * how the objects it met were answered. Reads and writes by a fixed name first try the places
 * noted by Shape, then the shortcut noted by type, and only then the slow routines, which have
 * bindSite work out a new shortcut and retry by it. Keyed access tries an index, then an object or
 * text key, and ends in a full lookup by Multiname. The site is shared, changing state: its
 * offset, form and binding hold only for objects whose traits equal the type it has noted.
 */
#include "vm2/exec/late/properties.h"

#include <algorithm>

#include "memory/gc_layout.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/classes/arrays/vector.h"
#include "vm2/core/e4x_object.h"
#include "vm2/core/own_box.h"
#include "vm2/exec/foreign_objects.h"
#include "vm2/exec/late/calls.h"
#include "vm2/exec/late/operations.h"

namespace ork2::late {

namespace {

bool isPlainAndDynamic(const ScriptObject& object) {
    return object.isDynamic() && object.hasPlainProperties();
}

// Goes from the cheapest way to the dearest: table, slot, closure, method, and kGeneral for what
// fits none. The answer depends on the use, so one binding can be a slot for a read and kGeneral
// for a write.
Shortcut::Access accessOf(MethodEnv* env, const ScriptObject& object, const Multiname& name, Binding binding,
                          Use use) {
    if (!binding) {
        // A name with a cached index is kept under an int key, as keyOf shows, while the table way
        // searches by text. Such a name must therefore take the general way or it would not be
        // found.
        const bool isPlainName = name.isBinding() && name.containsNamespace(env->core->publicNamespace) &&
                                 !name.name->hasCachedIndex();
        // An Array has something to say about what is put there.
        const bool isInTable =
            isPlainAndDynamic(object) || (use != Use::kWrite && object.traits() == env->core->traits.array);
        return isPlainName && isInTable ? Shortcut::Access::kTable : Shortcut::Access::kGeneral;
    }
    // Reads and calls accept any slot, but a write only a kVariable binding. A slot of another
    // kind goes on to the tests below and is not written directly.
    if (use == Use::kWrite ? binding.kind() == Binding::kVariable : binding.isSlot())
        return Shortcut::Access::kSlot;
    if (use == Use::kRead && binding.isMethod() && !env->toplevel().childrenHideMethods(object.atom(), name))
        return Shortcut::Access::kClosure;
    const bool isCall = use == Use::kWrite  ? binding.hasSetter()
                        : use == Use::kRead ? binding.hasGetter()
                                            : binding.isMethod();
    return isCall ? Shortcut::Access::kMethod : Shortcut::Access::kGeneral;
}

// Only computes: nothing of the site is changed here, so bindSite can still save the old shortcut
// afterwards. What offset means depends on the access: a slot's offset, a dispatch id, or where
// the type keeps its hashtable.
Shortcut findShortcut(MethodEnv* env, const ScriptObject& object, PropertySite& site, Use use) {
    Traits* type = object.traits();
    const Multiname& name = site.name;
    Shortcut way;
    way.type = type;
    way.binding =
        use == Use::kCall ? findCallee(env->toplevel(), type, name) : env->toplevel().getBinding(type, name);
    way.access = accessOf(env, object, name, way.binding, use);
    if (way.access == Shortcut::Access::kSlot) {
        const Traits::SlotInfo& slot = type->slots()[way.binding.index()];
        way.offset = slot.offset;
        way.rep = slot.rep;
        way.slotType = slot.type;
    } else if (way.access == Shortcut::Access::kMethod) {
        way.offset = use == Use::kWrite ? way.binding.setterId() : way.binding.index();
        const int32_t argc = use == Use::kCall ? site.as<CallSite>()->argumentCount : 0;
        // A getter is matched with no arguments, which is how a read of an Array's length turns
        // from kMethod into kArrayLength. When no row fits, the access stays kMethod and the
        // dispatch id already set is used.
        const Shortcut::Access inPlace = libraryAccess(*type, *type->methods()[way.offset], argc);
        if (inPlace != Shortcut::Access::kGeneral) way.access = inPlace;
    } else if (way.access == Shortcut::Access::kClosure) {
        way.offset = way.binding.index();
    } else if (way.access == Shortcut::Access::kTable) {
        way.offset = static_cast<uint32_t>(type->hashtableOffset);
    }
    return way;
}

// Of an object that has a table.
Hashtable::Pair* findPair(const ScriptObject& object, PropertySite& site) {
    const Hashtable& table = object.getTable();
    Hashtable::Pair* pair = table.find(Atom::fromString(site.name.name));
    // The index is kept for the next access by this site. A failed search leaves the old index
    // standing, so whoever uses it must compare the key again.
    if (pair) site.pairIndex = table.indexOf(pair);
    return pair;
}

// In place of what the site has known of such an object.
Place& notePlace(PropertySite& site, const ScriptObject& object, uint32_t index) {
    site.meet(object.traits());
    if (!site.places) site.places = gcNew<std::array<Place, 4>>(object.gc(), 0);
    std::array<Place, 4>& places = *site.places.get();
    const auto old = std::ranges::find_if(places, [&](const Place& place) {
        return place.shape == object.shape() &&
               (!place.above || place.likelyPrototype(0) == toWord(object.delegate.get()));
    });
    // Only the entries up to the one replaced move. With A B C D and a match at C, the row becomes
    // new A B D; without a match it becomes new A B C and D is dropped.
    std::shift_right(places.begin(), old == places.end() ? old : old + 1, 1);
    Place& place = places.front() = Place();
    place.shape = object.shape();
    place.index = index;
    // Places past those inside the object have no fixed distance from its start, so offset keeps
    // its default and only index tells where they are. Index 2 gives firstPlace plus the size of
    // two ValueFields.
    if (index < object.shape()->inside)
        place.offset = object.shape()->firstPlace + index * static_cast<uint32_t>(sizeof(ValueField));
    return place;
}

void storeInTable(OrkCore& core, AtomField& field, Value value) {
    const bool isSmall = value.isInteger() && Atom::fitsInt(value.asInteger());
    // Neither an int that is replaced nor the one that comes refers to an object, so the field can
    // simply be started anew. Everything else goes by storeNumber or by the assignment of the
    // field.
    if (isSmall && field.get().isInt()) return field.start(Atom::fromSmallInt(value.asInt()));
    value.isNumber() ? storeNumber(core, field, value.asNumber()) : void(field = value.toAtom(core));
}

// The property lies in a prototype. Where all up to there are plain objects of the code's own toplevel, their
// Shapes will tell that it still does.
void noteInherited(const MethodEnv* env, PropertySite& site, const ScriptObject& object,
                   const ScriptObject& holder, uint32_t index) {
    // The holder must lie above the object, not be the object: the loop steps up once before it
    // compares. When an object on the way belongs to another toplevel, has no Shape, or the row is
    // full, nothing is noted and later reads search again.
    Place::Prototypes above;
    size_t count = 0;
    const ScriptObject* at = &object;
    do {
        const bool isOwn = at->vtable->toplevel == env->vtable->toplevel;
        if (!isOwn || !at->shape() || count == above.shapes.size()) return;
        at = at->delegate;
        site.meet(at->traits());
        above.shapes[count] = at->shape();
        // The address is kept with its bits inverted, so the word does not read as a pointer to
        // the prototype. notePlace compares by it when it looks for an entry to replace.
        above.hidden[count++] = ~toWord(at);
    } while (at != &holder);
    Place& place = notePlace(site, object, index);
    place.above = gcNew<Place::Prototypes>(object.gc(), 0, above);
    // notePlace derived the offset from the receiver's Shape, but the index counts in the holder.
    // Left in place, the offset would point at an unrelated property of the receiver.
    place.offset = 0;
}

// Neither the object nor any up to `last` has the property. Where more kinds of objects come by than the site
// has places for, noting each would cost more than the search.
void noteMissing(const MethodEnv* env, PropertySite& site, const ScriptObject& object,
                 const ScriptObject& last) {
    // Places fill from the front, so an empty last one means there is still room. An object with
    // nothing above it is not noted, as noteInherited needs at least one step. Shape::kMaxPlaces
    // stands for the index of a property that does not exist.
    const bool hasRoom = !site.places || !site.places->back().shape;
    if (hasRoom && &last != &object) noteInherited(env, site, object, last, Shape::kMaxPlaces);
}

// Stores a dynamic property of a plain object.
void setNamed(ScriptObject& object, PropertySite& site, Value value) {
    OrkCore& core = object.core();
    const Atom name = Atom::fromString(site.name.name);
    // Three cases in order: the name already has a place, the Shape can grow by the name, or the
    // value goes to the table. Only the first two leave a place that setKnownPlace can use the
    // next time.
    if (Shape* shape = object.shapeForNewName()) {
        if (const std::optional<uint32_t> index = shape->find(name)) {
            notePlace(site, object, *index);
            return object.setPlace(*index, value);
        }
        if (Shape* later = shape->with(name)) {
            // Must come before enterShape: notePlace files the entry under the object's present
            // Shape, the one without the name. The next object of that Shape then goes straight to
            // the later one, without a search.
            notePlace(site, object, Shape::kMaxPlaces).later = later;
            return object.enterShape(*later, value);
        }
    }
    // An object that still has a Shape here is not searched and goes on to the add below. Only one
    // without a Shape can have its pair overwritten.
    Hashtable::Pair* pair = object.shape() ? nullptr : findPair(object, site);
    if (pair) return storeInTable(core, pair->value, value);
    GCLayout::noteHolding(object);
    object.getTable().add(name, value.toAtom(core));
}

// An interned name as it is kept.
Atom keyOf(const String* name) {
    // A text whose cached index is 12 becomes the int atom 12, the same key that setByIndex builds
    // for the index 12. So both spellings reach one entry.
    return name->hasCachedIndex() ? Atom::fromSmallInt(static_cast<int32_t>(name->cachedIndex()))
                                  : Atom::fromString(name);
}

// Sets a plain object's property by a key as they are kept.
void setByKey(OrkCore& core, ScriptObject& object, Atom key, Value value) {
    // An int key is never put into a Shape but goes to the table for indexes. A text key takes its
    // place, then a grown Shape, then the table. Unlike setNamed this notes nothing at the site,
    // as the key may differ each time.
    if (Shape* shape = key.isInt() ? nullptr : object.shapeForNames()) {
        if (const std::optional<uint32_t> index = shape->find(key)) return object.setPlace(*index, value);
        if (Shape* later = shape->withKey(key)) return object.enterShape(*later, value);
    }
    Hashtable& table = key.isInt() ? object.tableForIndexes() : object.getTable();
    Hashtable::Pair* pair = table.find(key);
    pair ? storeInTable(core, pair->value, value) : table.add(key, value.toAtom(core));
}

// The way for values that are no objects as well: toVTable supplies the table of methods that
// stands for the receiver.
Value getByName(MethodEnv* env, Value object, const Multiname& name) {
    const Toplevel& toplevel = env->toplevel();
    const Atom receiver = object.toAtom(*env->core);
    return Value::of(toplevel.getproperty(receiver, name, toplevel.toVTable(receiver)));
}

void setByName(MethodEnv* env, Value object, const Multiname& name, Value value) {
    const Toplevel& toplevel = env->toplevel();
    const Atom receiver = object.toAtom(*env->core);
    toplevel.setproperty(receiver, name, value.toAtom(*env->core), toplevel.toVTable(receiver));
}

// --- Keys

constexpr uint64_t kNoIndex = UINT64_MAX;

// Above UINT32_MAX when the key is none.
uint64_t indexOf(Value key) {
    // Unsigned arithmetic does the range check: the integer 5 gives 5, while -1 wraps to a number
    // far above UINT32_MAX, which throwOutOfRange casts back to -1.
    if (!key.isDouble()) return key.bits() - Value::kZero;
    const int64_t index = roundToInt64(key.asDouble());
    // A double counts when it is whole: 3.0 gives 3, 2.5 does not survive the round trip and gives
    // kNoIndex. NaN equals nothing, itself included, so it gives kNoIndex too.
    return static_cast<double>(index) == key.asDouble() ? static_cast<uint64_t>(index) : kNoIndex;
}

// A dictionary takes an object itself as the key.
bool isObjectKey(const Site& site, Value object, Value key) {
    // With a runtime namespace the first operand after the object is that namespace and not the
    // key, so such a site is turned away here.
    return key.isObject() && object.isObject() && !site.name.hasRuntimeNamespace() &&
           object.object()->traits()->is(Traits::kDictionary);
}

// Then it need not be made a name.
bool isIndexOfPlainObject(const OrkCore& core, const Site& site, Value object, Value key) {
    // The type must be exactly the plain object type, not one derived from it, and the index must
    // fit an int atom. The name must also be a public one that is no attribute, or the index alone
    // would not say what is meant.
    return key.isInteger() && key.asInteger() >= 0 && Atom::fitsInt(key.asInteger()) && object.isObject() &&
           object.object()->traits() == core.traits.object && !site.name.hasRuntimeNamespace() &&
           !site.name.isAttribute() && site.name.containsNamespace(core.publicNamespace);
}

void setByIndex(MethodEnv* env, ScriptObject& object, uint32_t index, Value value) {
    OrkCore& core = *env->core;
    const Traits* type = object.traits();
    if (type == core.traits.array) {
        auto& array = static_cast<ArrayObject&>(object);
        // Writing just past the end is an append: index 3 of an array of length 3 makes it 4 long.
        // Other indexes, further gaps included, are left to setValue.
        index == array.length() ? array.append(value) : array.setValue(index, value);
    } else if (type == core.traits.doubleVector) {
        static_cast<DoubleVectorObject&>(object).set(index, toNumber(env, value));
    } else if (type == core.traits.intVector) {
        static_cast<IntVectorObject&>(object).set(index, toInt(env, value));
    } else if (type == core.traits.uintVector) {
        // The cast keeps the 32 bits, so a converted -1 is stored as 4294967295.
        static_cast<UIntVectorObject&>(object).set(index, static_cast<uint32_t>(toInt(env, value)));
    } else if (type == core.traits.object && Atom::fitsInt(index)) {
        setByKey(core, object, Atom::fromSmallInt(static_cast<int32_t>(index)), value);
    } else {
        object.setUintProperty(index, value.toAtom(core));
    }
}

// Of a vector that does not hold numbers: the negative index of an int.
[[noreturn]] void throwOutOfRange(const ScriptObject& vector, uint64_t index) {
    static_cast<const ObjectVectorObject&>(vector).throwOutOfRange(static_cast<int64_t>(index));
}

// For keyed access by text, where no binding is fixed: only type and access are set, and the
// offset and binding of an older shortcut may remain. An object of the noted type returns at once,
// so the access must stay right for as long as the type stands.
void noteNamed(const ScriptObject& object, PropertySite& site) {
    if (object.traits() == site.type) return;
    site.meet(object.traits());
    site.type = object.traits();
    site.access = isPlainAndDynamic(object) ? Shortcut::Access::kTable : Shortcut::Access::kGeneral;
}

// Can the text only name a dynamic property? The site remembers whether the type has such.
bool namesDynamicProperty(const ScriptObject& object, const String* name, PropertySite& site) {
    noteNamed(object, site);
    // A name declared in the type or a base of it makes the answer false, since such a member must
    // be found by its full Multiname. The walk has to reach the end of the bases for the answer to
    // be true.
    if (site.access != Shortcut::Access::kTable) return false;
    const Traits* type = object.traits();
    while (type && !type->bindings.getName(name)) type = type->base;
    return !type;
}

}  // namespace

// --- By a fixed name

Shortcut::Access libraryAccess(const Traits& type, const MethodInfo& method, int32_t argc) {
    using enum Shortcut::Access;
    struct Row {
        LibraryMethod method;
        int32_t argc;
        Shortcut::Access access;
    };
    // Both method and argument count must match: a push of one value gets kArrayPush, a push of
    // two finds no row and stays an ordinary call.
    static constexpr Row kRows[] = {
        {LibraryMethod::kArrayLength, 0, kArrayLength},     {LibraryMethod::kArrayPush, 1, kArrayPush},
        {LibraryMethod::kArrayPop, 0, kArrayPop},           {LibraryMethod::kArrayShift, 0, kArrayShift},
        {LibraryMethod::kFunctionApply, 2, kFunctionApply}, {LibraryMethod::kStringCharAt, 1, kCharAt},
        {LibraryMethod::kStringCharCodeAt, 1, kCharCodeAt},
    };
    // Each function has a type of its own.
    const bool isOfType = method.declaringTraits == &type || type.base == type.core->traits.function;
    if (!isOfType) return kGeneral;
    // Tested ahead of the rows because it takes any number of arguments above zero, where a row
    // names exactly one count.
    if (method.library == LibraryMethod::kFunctionCall && argc > 0) return kFunctionCall;
    const auto* row = std::ranges::find_if(
        kRows, [&](const Row& row) { return row.method == method.library && row.argc == argc; });
    return row == std::end(kRows) ? kGeneral : row->access;
}

// Makes the site's current shortcut fit the object's type. A known type is swapped in without
// looking at the use, so a site must keep to one use: a shortcut found for reading could name a
// getter where a setter is needed.
void bindSite(MethodEnv* env, const ScriptObject& object, PropertySite& site, Use use) {
    Shortcut& current = site;
    if (site.earlier) {
        for (Shortcut& known : *site.earlier.get()) {
            if (known.type == object.traits()) return std::swap(known, current);
        }
    }
    const Shortcut found = findShortcut(env, object, site, use);
    site.meet(object.traits());
    // A fresh site has no type yet and nothing to save. Otherwise the current one goes in front:
    // with E current, A B C D earlier and F found, the row becomes E A B C, D is forgotten and F
    // is current.
    if (current.type) {
        if (!site.earlier) site.earlier = gcNew<std::array<Shortcut, 4>>(env->core->gc, 0);
        std::shift_right(site.earlier->begin(), site.earlier->end(), 1);
        site.earlier->front() = current;
    }
    current = found;
}

// Walks the object and its prototypes and takes the first dynamic one that has the name. An empty
// result means there is none, which differs from a property that holds undefined. Finds in a Shape
// are noted as places, finds in a table only by the index of the pair.
std::optional<Value> findDynamicProperty(MethodEnv* env, const ScriptObject& object, PropertySite& site) {
    const Atom name = Atom::fromString(site.name.name);
    const ScriptObject* last = &object;
    for (const ScriptObject* at = &object; at; at = delegateFor(*at, env->toplevel())) {
        // Once the loop ends, this is the top of the chain, which noteMissing needs because a
        // missing property is only proved by all the Shapes up to there.
        last = at;
        // An object that is not dynamic has no properties of this kind, but the ones above it may,
        // so the walk goes on.
        if (!at->isDynamic()) continue;
        if (!at->shapeForNames()) {
            if (const Hashtable::Pair* pair = findPair(*at, site)) return Value::of(pair->value.get());
        } else if (const std::optional<uint32_t> index = at->shape()->find(name)) {
            if (at == &object) {
                notePlace(site, object, *index);
            } else {
                noteInherited(env, site, object, *at, *index);
            }
            return at->place(*index).get();
        }
    }
    noteMissing(env, site, object, *last);
    return std::nullopt;
}

static ValueField placeOfMissing() {
    ValueField place;
    place.start(Value::undefined());
    return place;
}

// Does not compare the object's own Shape; the caller must have matched it with the place already.
// Equal Shapes all the way up mean equal names at equal places. Null only says that the note does
// not apply, and the caller has to search.
ValueField* inheritedPlace(const MethodEnv* env, const ScriptObject& object, const Place& known) {
    // One field holding undefined serves every missing property, so that a reader handles absence
    // like any other place. Being shared, it must never be written through.
    static ValueField missing = placeOfMissing();
    const ScriptObject* at = &object;
    for (const Shape* shape : known.prototypes()) {
        if (at->vtable->toplevel != env->vtable->toplevel) return nullptr;
        at = at->delegate;
        if (!at || at->shape() != shape) return nullptr;
    }
    // The note covers only the prototypes counted then. If the chain goes on above the last of
    // them, the property could lie there, so absence is no longer proved.
    if (known.isMissing()) return at->delegate ? nullptr : &missing;
    return &at->place(known.index);
}

[[gnu::noinline]] static Value lookUpProperty(MethodEnv* env, Value object, PropertySite* site) {
    if (!object.isObject()) [[unlikely]] {
        if (object.isString() && site->access == Shortcut::Access::kTextLength)
            return Value::integer(object.string()->length());
        // Noted as kTextLength, so that the next string at this site passes the test above without
        // comparing the name again.
        if (object.isString() && site->name.name == env->core->names.length && site->name.isBinding() &&
            site->name.containsNamespace(env->core->publicNamespace)) {
            site->type = env->core->traits.string;
            site->access = Shortcut::Access::kTextLength;
            return Value::integer(object.string()->length());
        }
        return getByName(env, object, site->name);
    }
    ScriptObject& target = *object.object();
    if (target.traits() != site->type) {
        // An earlier slot is read straight from its shortcut without swapping it in, so a site
        // that alternates between a few types does not reorder them at each read. Other ways need
        // the site itself set up and go through bindSite.
        const Shortcut* known = earlierShortcut(target, *site);
        if (known && known->access == Shortcut::Access::kSlot)
            return load(known->rep, placeIn(&target, known->slotOffset()));
        bindSite(env, target, *site, Use::kRead);
    }
    switch (site->access) {
        case Shortcut::Access::kSlot:
            return load(site->rep, placeIn(&target, site->slotOffset()));
        case Shortcut::Access::kTable:
            return findDynamicProperty(env, target, *site).value_or(Value::undefined());
        case Shortcut::Access::kArrayLength:
            return Value::integer(static_cast<ArrayObject&>(target).length());
        case Shortcut::Access::kMethod: {
            Value receiver = object;
            // The receiver is passed as the first value but not counted, so a getter is called
            // with a count of 0.
            return callChecked(target.vtable->method(site->dispatchId()), 0, &receiver);
        }
        case Shortcut::Access::kClosure:
            return Value::of(
                env->toplevel().newMethodClosure(target.vtable->method(site->dispatchId()), object.atom()));
        default:
            return Value::of(
                env->toplevel().getproperty(object.atom(), site->name, target.vtable, site->binding));
    }
}

[[gnu::noinline]] static void storeProperty(MethodEnv* env, Value object, Value value, PropertySite* site) {
    if (!object.isObject()) [[unlikely]]
        return setByName(env, object, site->name, value);
    ScriptObject& target = *object.object();
    OrkCore& core = *env->core;
    if (target.traits() != site->type) bindSite(env, target, *site, Use::kWrite);
    switch (site->access) {
        case Shortcut::Access::kSlot: {
            // The conversion may run a script that comes by this site with another object.
            const Rep rep = site->rep;
            void* place = placeIn(&target, site->slotOffset());
            return storeSlot(core, rep, place, coerce(env, value, site->slotType));
        }
        case Shortcut::Access::kTable:
            return setNamed(target, *site, value);
        case Shortcut::Access::kMethod: {
            // The receiver comes first and is not counted, hence a count of 1 for two values. What
            // the setter returns is dropped, as an assignment has no use for it.
            Value args[] = {object, value};
            return void(callChecked(target.vtable->method(site->dispatchId()), 1, args));
        }
        default:
            return env->toplevel().setproperty(object.atom(), site->name, value.toAtom(core), target.vtable,
                                               site->binding);
    }
}

// The site must have places; setProperty tests for that. False means the object was not touched,
// so the caller can still store in another way.
static bool setKnownPlace(ScriptObject& object, const PropertySite& site, Value value) {
    const Shape* shape = object.shape();
    if (!shape) return false;
    for (const Place& known : *site.places.get()) {
        if (known.shape != shape) continue;
        // Where a later Shape is noted, the object lacks the name and gains it by entering that
        // Shape with the value. Otherwise the name has a place already and only the value changes.
        known.later ? object.enterShape(*known.later, value) : object.setPlace(known.index, value);
        return true;
    }
    return false;
}

// These two need no frame for what they do themselves.
Value getProperty(MethodEnv* env, Value object, PropertySite* site) {
    if (!object.isObject()) return lookUpProperty(env, object, site);
    // Asked before the type, because a place is known by Shape and may fit an object whose type is
    // not the one the site has noted.
    if (const ValueField* place = knownPlace(env, *object.object(), *site)) {
        const Value value = *place;
        if (site->access == Shortcut::Access::kTable)  // else it is the form of another type's slot
            site->rep = value.isDouble() ? Rep::kNumber : Rep::kAtom;
        return value;
    }
    // The offset and form below belong to the noted type, so this test must come before any use of
    // them. What matches none of the three ways goes to lookUpProperty.
    if (object.object()->traits() == site->type) {
        if (site->access == Shortcut::Access::kSlot)
            return load(site->rep, placeIn(object.object(), site->slotOffset()));
        if (const Hashtable::Pair* pair = rememberedPair(*object.object(), *site)) {
            const Value value = Value::of(pair->value.get());
            site->rep = value.isDouble() ? Rep::kNumber : Rep::kAtom;
            return value;
        }
        if (site->access == Shortcut::Access::kArrayLength)
            return Value::integer(static_cast<ArrayObject*>(object.object())->length());
    }
    return lookUpProperty(env, object, site);
}

void setProperty(MethodEnv* env, Value object, Value value, PropertySite* site) {
    if (object.isObject() && site->places && setKnownPlace(*object.object(), *site, value)) return;
    // Only numbers are stored here, since they need no conversion that could run a script. An
    // integer 3 for a kNumber slot is stored as a number; 2.5 for a kInt slot goes on to
    // storeProperty, which coerces it.
    if (object.isObject() && object.object()->traits() == site->type && value.isNumber()) {
        if (site->access == Shortcut::Access::kSlot) {
            void* place = placeIn(object.object(), site->slotOffset());
            if (site->rep == Rep::kNumber)
                return storeSlot(*env->core, Rep::kNumber, place, Value::number(value.asNumber()));
            if (site->rep == Rep::kInt && value.isInteger())
                return storeSlot(*env->core, Rep::kInt, place, value);
        } else if (Hashtable::Pair* pair = rememberedPair(*object.object(), *site)) {
            return storeInTable(*env->core, pair->value, value);
        }
    }
    storeProperty(env, object, value, site);
}

void noteIndexed(const OrkCore& core, const ScriptObject& object, PropertySite& site) {
    Traits* type = object.traits();
    if (type == core.traits.array) {
        // noteNamed returns early while the type matches. With the type cleared, the next access
        // by text works its way out afresh instead of trusting what was noted before.
        if (site.access == Shortcut::Access::kTable) site.type = nullptr;
        return;
    }
    const bool isNews = type != site.type && type->flags & (Traits::kHoldsRow | Traits::kHoldsBytes);
    if (!isNews) return;
    site.meet(type);
    site.type = type;
    site.access = Shortcut::Access::kElement;
}

// --- By a name from the stack

Multiname completeName(MethodEnv* env, const Site& site, const Value* parts) {
    Multiname name = site.name;
    OrkCore& core = *env->core;
    if (name.hasRuntimeName()) {
        // The flag serves as an index: with a runtime namespace the parts are namespace and name,
        // so the name is parts[1]; without one it is parts[0].
        const Value key = parts[name.hasRuntimeNamespace()];
        if (key.isObject() && core.isQName(key.atom())) {
            // A QName brings its own namespace, so it replaces the site's name whole and a
            // namespace among the parts is passed over. Only the attribute mark is carried over
            // from the site.
            name = static_cast<E4XObject*>(key.object())->multiname();
            if (site.name.isAttribute()) name.setFlag(Multiname::kAttribute);
            return name;
        }
        name.setName(core.internString(toString(env, key)));
    }
    if (name.hasRuntimeNamespace()) name.setNamespace(env->internRtns(parts[0].toAtom(core)));
    return name;
}

// Scripts mostly use a key several times in a row. By its lowest bits: where some table had such a key last.
[[gnu::always_inline]] static inline const Hashtable::Pair* findPairByKey(const Hashtable& table, Atom key) {
    // Shared by all tables, so an entry may come from a different one, and findAt has to check the
    // key at that index. A wrong guess costs just the ordinary search. Int keys 6 and 70 share
    // entry 6, as 70 modulo 64 is 6.
    static std::array<uint32_t, 64> newest;
    uint32_t& index = newest[(key.w >> Atom::kTagBits) % newest.size()];
    if (const Hashtable::Pair* pair = table.findAt(index, key)) return pair;
    const Hashtable::Pair* pair = table.find(key);
    if (pair) index = table.indexOf(pair);
    return pair;
}

// As ScriptObject::findAlongChain does, which gives its answer by way of memory. For code of `reader`, or for
// the running code.
[[gnu::always_inline]] static inline bool findByKey(const ScriptObject& object, Atom key, Value& found,
                                                    const Toplevel* reader = nullptr) {
    const auto next = [&](const ScriptObject& at) {
        return reader ? delegateFor(at, *reader) : visibleDelegate(at);
    };
    for (const ScriptObject* at = &object; at; at = next(*at)) {
        const Shape* shape = at->shape();
        if (shape) {
            // On success the value is assigned before true is returned. On failure found is left
            // as it was, which getByKey relies on when it starts with undefined.
            if (const std::optional<uint32_t> index = shape->find(key))
                return found = at->place(*index), true;
        }
        // An object without a Shape keeps its properties in the table if it is dynamic. One with a
        // Shape is searched there only if the Shape says that a table stands beside it.
        if (shape ? shape->isBesideTable : at->isDynamic()) {
            if (const Hashtable::Pair* pair = findPairByKey(at->indexes(), key))
                return found = Value::of(pair->value.get()), true;
        }
    }
    return false;
}

static Value getByKey(const ScriptObject& object, Atom key, const Toplevel* reader = nullptr) {
    Value found = Value::undefined();
    findByKey(object, key, found, reader);
    return found;
}

// Follows the prototypes too, so an inherited key counts as present.
bool hasKey(const ScriptObject& object, Atom key) {
    Value found;
    return findByKey(object, key, found);
}

Value getByIndex(OrkCore& core, ScriptObject& object, uint32_t index) {
    const Traits* type = object.traits();
    if (type == core.traits.array) return static_cast<ArrayObject&>(object).getValue(index);
    if (type == core.traits.doubleVector)
        return Value::loaded(static_cast<DoubleVectorObject&>(object).get(index));
    if (type == core.traits.intVector)
        return Value::integer(static_cast<IntVectorObject&>(object).get(index));
    if (type == core.traits.uintVector)
        return Value::integer(static_cast<UIntVectorObject&>(object).get(index));
    // For a plain object the search includes its prototypes and gives undefined if none has the
    // index. An index too large for an int atom takes the general way below.
    if (type == core.traits.object && Atom::fitsInt(index))
        return getByKey(object, Atom::fromSmallInt(static_cast<int32_t>(index)));
    return Value::of(object.getUintProperty(index));
}

// Of an interned text that can name nothing else: mostly where the site found the last one or just behind, as
// in a loop over all names. Null when it has none.
[[gnu::always_inline]] static inline ValueField* placeByText(const ScriptObject& object, Atom name,
                                                             PropertySite& site) {
    const Shape* shape = object.shape();
    if (!shape || shape->namesMember) return nullptr;
    const auto isAt = [&](uint32_t place) { return place < shape->count && shape->nameAt(place) == name; };
    // If the last name was at place 4, place 5 is tried first, then 4 again, and only then the
    // whole Shape is searched. The index may also stem from a table search, so isAt checks both
    // range and name.
    uint32_t place = site.pairIndex + 1;
    if (!isAt(place) && !isAt(--place)) place = shape->find(name).value_or(Shape::kMaxPlaces);
    site.findsByText = place != Shape::kMaxPlaces;
    // setElement stores by the pairIndex set here, so it must be current whenever a field is
    // returned.
    return site.findsByText ? &object.place(site.pairIndex = place) : nullptr;
}

Value getElement(MethodEnv* env, Value object, Value key, PropertySite* site) {
    if (object.isObject()) [[likely]] {
        ScriptObject& target = *object.object();
        const uint64_t index = indexOf(key);
        if (index <= UINT32_MAX) {
            const bool isTable = target.traits() == env->core->traits.object && target.hasTable();
            if (isTable && Atom::fitsInt(static_cast<int64_t>(index))) {
                const Atom name = Atom::fromSmallInt(static_cast<int32_t>(index));
                noteNamed(target, *site);
                // Looks only at the object's own table. A miss falls through to getByIndex, which
                // walks the prototypes as well.
                if (const Hashtable::Pair* pair = findPairByKey(target.indexes(), name))
                    return Value::of(pair->value.get());
            }
            noteIndexed(*env->core, target, *site);
            return getByIndex(*env->core, target, static_cast<uint32_t>(index));
        }
        // By now the key is no valid index, and at a site marked as indexing a vector no other
        // kind of key is tried.
        if (site->indexesVector) throwOutOfRange(target, index);
        if (key.isObject() && target.traits()->is(Traits::kDictionary))
            return Value::of(target.getAtomProperty(key.atom()));
        if (key.isString()) {
            // Interning must come first: the searches below compare atoms, so equal texts have to
            // be the same string.
            key = Value::of(env->core->internString(key.string()));
            if (const ValueField* place = placeByText(target, key.atom(), *site)) return *place;
            if (namesDynamicProperty(target, key.string(), *site)) {
                const Atom name = keyOf(key.string());
                const Hashtable::Pair* pair =
                    target.hasTable() ? findPairByKey(target.indexes(), name) : nullptr;
                return pair ? Value::of(pair->value.get()) : getByKey(target, name, &env->toplevel());
            }
        }
    }
    // Two operands suit a site whose name lacks only its text. With a runtime namespace as well,
    // completeName would read a third.
    Value operands[] = {object, key};
    return getPropertyByStack(env, operands, nullptr, site);
}

void setElement(MethodEnv* env, Value object, Value key, Value value, PropertySite* site) {
    if (object.isObject()) [[likely]] {
        ScriptObject& target = *object.object();
        const uint64_t index = indexOf(key);
        if (index <= UINT32_MAX) {
            // For a plain object with a table the site is noted as named, and noteIndexed then
            // changes it only for types that hold rows or bytes, or for an Array.
            if (target.traits() == env->core->traits.object && target.hasTable()) noteNamed(target, *site);
            noteIndexed(*env->core, target, *site);
            return setByIndex(env, target, static_cast<uint32_t>(index), value);
        }
        if (site->indexesVector) throwOutOfRange(target, index);
        if (key.isObject() && target.traits()->is(Traits::kDictionary))
            return target.setAtomProperty(key.atom(), value.toAtom(*env->core));
        if (key.isString()) {
            key = Value::of(env->core->internString(key.string()));
            // Called to find the place and leave it in pairIndex; the write itself goes through
            // setPlace. A name the object lacks goes on to setByKey, which can add it.
            if (placeByText(target, key.atom(), *site)) return target.setPlace(site->pairIndex, value);
            if (namesDynamicProperty(target, key.string(), *site))
                return setByKey(*env->core, target, keyOf(key.string()), value);
        }
    }
    Value operands[] = {object, key, value};
    setPropertyByStack(env, operands, nullptr, site);
}

// --- The routines of operations.def

Value getPropertyByStack(MethodEnv* env, Value* operands, const Value*, Site* site) {
    if (isObjectKey(*site, operands[0], operands[1]))
        return Value::of(operands[0].object()->getAtomProperty(operands[1].atom()));
    return getByName(env, operands[0], completeName(env, *site, operands + 1));
}

Value setPropertyByStack(MethodEnv* env, Value* operands, const Value*, Site* site) {
    // The operands are the object, the parts of the name, then the value: a fixed name puts the
    // value at 1, a runtime name at 2, and a runtime namespace besides at 3.
    const Value value = operands[1 + namePartCount(*site)];
    if (isObjectKey(*site, operands[0], operands[1])) {
        operands[0].object()->setAtomProperty(operands[1].atom(), value.toAtom(*env->core));
    } else {
        setByName(env, operands[0], completeName(env, *site, operands + 1), value);
    }
    return Value::undefined();
}

Value initProperty(MethodEnv* env, Value* operands, const Value*, Site* site) {
    const Multiname name = completeName(env, *site, operands + 1);
    const Atom object = operands[0].toAtom(*env->core),
               value = operands[1 + namePartCount(*site)].toAtom(*env->core);
    env->initproperty(object, name, value, env->toplevel().toVTable(object));
    return Value::undefined();
}

Value deleteProperty(MethodEnv* env, Value* operands, const Value*, Site* site) {
    OrkCore& core = *env->core;
    if (site->name.hasRuntimeName()) {
        // The name is the last of its parts, so namePartCount is its index: 1 alone, 2 behind a
        // namespace.
        const Value key = operands[namePartCount(*site)];
        // Tried first, as it spares turning the number into an interned text.
        if (isIndexOfPlainObject(core, *site, operands[0], key))
            return Value::boolean(operands[0].object()->delUintProperty(static_cast<uint32_t>(key.asInt())));
        if (isObjectKey(*site, operands[0], key))
            return Value::boolean(operands[0].object()->deleteAtomProperty(key.atom()));
        if (key.isObject() && core.isXMLList(key.atom()))
            env->toplevel().throwTypeError(ErrorId::kDeleteUnsupported, key.object()->traits());
    }
    const Multiname name = completeName(env, *site, operands + 1);
    return Value::boolean(env->delproperty(operands[0].toAtom(core), name));
}

Value getSuper(MethodEnv* env, Value* operands, const Value*, Site* site) {
    const Multiname name = completeName(env, *site, operands + 1);
    return Value::of(env->getsuper(operands[0].toAtom(*env->core), name));
}

Value setSuper(MethodEnv* env, Value* operands, const Value*, Site* site) {
    const Multiname name = completeName(env, *site, operands + 1);
    env->setsuper(operands[0].toAtom(*env->core), name,
                  operands[1 + namePartCount(*site)].toAtom(*env->core));
    return Value::undefined();
}

Value getDescendants(MethodEnv* env, Value* operands, const Value*, Site* site) {
    const Multiname name = completeName(env, *site, operands + 1);
    // Comes after the name is completed, so a script run by converting the key runs even when the
    // object turns out to be null.
    nullCheck(env, operands[0]);
    return Value::of(env->getdescendants(operands[0].toAtom(*env->core), name));
}

// The object is not counted here: its script's environment holds it for as long as this one lives.
ScriptObject* findBoundDefinition(MethodEnv* env, DefinitionSite* site) {
    ScriptObject* global = env->finddef(site->name);
    env->toplevel().coerceobj(global, site->global);
    // Stored only once coerceobj has returned, so if that throws, the definition is not remembered
    // under this index.
    env->vtable->poolEnv->definitions[site->nameIndex] = toWord(global);
    return global;
}

}  // namespace ork2::late
