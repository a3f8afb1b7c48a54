// The routines of operations.def for scopes, new objects, types, iteration and XML.
#include "vm2/exec/late/operations.h"

#include "memory/gc_layout.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/classes/arrays/vector.h"
#include "vm2/core/debugger.h"
#include "vm2/core/xml_escaping.h"
#include "vm2/exec/late/properties.h"
#include "vm2/exec/late/scratch.h"

namespace ork2::late {

namespace {

// The running method's scope stack as atoms.
class ScopeAtoms : public Scratch<Atom> {
  public:
    // Scopes are converted in the order of the stack. The callers build this as a temporary inside
    // the expression of the call that uses it, so the row lasts until that call returns. What
    // items() gives must not be kept any longer.
    ScopeAtoms(const MethodEnv* env, const Value* scopes, uint32_t count) : Scratch(*env->core, count) {
        for (uint32_t i = 0; i < count; ++i) set(i, scopes[i].toAtom(*env->core));
    }
};

// The name is completed from the operands before the scopes are converted. `strict` is passed on
// to findproperty and is the one difference between the two routines that share this.
Value find(MethodEnv* env, const Value* operands, const Value* scopes, Site* site, bool strict) {
    const auto* scoped = site->as<ScopeSite>();
    const Multiname name = completeName(env, *site, operands);
    return Value::of(env->findproperty(
        {ScopeAtoms(env, scopes, scoped->scopeDepth).items(), scoped->withBase}, name, strict));
}

// An object is tested by its traits, without an atom. The type Object takes in each of them, even
// one whose traits do not descend from it. Values that are not objects are left to istype.
bool isOfType(MethodEnv* env, Value value, const Traits* type) {
    if (value.isObject())
        return value.object()->traits()->isSubtypeOf(type) || type == env->core->traits.object;
    return env->core->istype(value.toAtom(*env->core), type);
}

Traits* instanceTypeOf(MethodEnv* env, Value classObject) {
    return env->toClassITraits(classObject.toAtom(*env->core));
}

}  // namespace

// --- Scopes

Value findProperty(MethodEnv* env, Value* operands, const Value* scopes, Site* site) {
    return find(env, operands, scopes, site, false);
}

Value findPropertyStrict(MethodEnv* env, Value* operands, const Value* scopes, Site* site) {
    return find(env, operands, scopes, site, true);
}

Value findDefinition(MethodEnv* env, Value*, const Value*, Site* site) {
    return Value::of(env->finddef(site->name));
}

// --- New objects

Shape* shapeOfLiteral(OrkCore& core, std::span<String* const> names, uint32_t room) {
    const auto count = static_cast<uint32_t>(names.size());
    // The larger of what the site has learned and what the names need. With room 0, three names
    // get 3 places and an empty literal gets kUsualRoom; with room 5 the three names get 5.
    Shape* shape = Shape::first(*core.traits.object, std::max(room, count ? count : Shape::kUsualRoom));
    for (String* each : names) {
        // Places are looked up by atom, so the name must be interned first. Otherwise two equal
        // texts in different strings would pass as two names.
        String* name = core.internString(each);
        if (name->hasCachedIndex() || shape->find(name->atom())) return nullptr;
        shape = shape->with(name->atom());
        if (!shape) return nullptr;
    }
    return shape;
}

// All objects of a literal mostly get the same properties later on. So from the third on they have room for
// what the second has got by then: outside of the object it would cost a block more.
static void learnRoom(LiteralSite& site) {
    constexpr uint32_t kMost = 8;
    // The reference is weak: the object may be gone by now, or have no Shape any more, and then
    // the room stays as it was. A sample with 5 properties gives room 5, one with 12 gives 8. The
    // sample is dropped in either case, so a site learns only once.
    const auto* sample = static_cast<const ScriptObject*>(site.sample->get());
    if (sample && sample->shape()) site.room = std::min(sample->shape()->count, kMost);
    site.sample = nullptr;
}

static void noteMade(LiteralSite& site, ScriptObject* object) {
    // The counter goes 0, 1, 2 and stops there, so the reference is taken exactly once, when the
    // second object has been made.
    constexpr uint8_t kSecond = 2;
    if (site.made < kSecond && ++site.made == kSecond) site.sample = GC::getWeakRef(object);
}

// The names lie in every second operand, and are mostly the same each time.
static Shape* shapeFor(OrkCore& core, const Value* operands, LiteralSite& site) {
    // The operands are pairs of name and value: name i lies at 2 * i, its value right after it.
    const uint32_t count = site.count / 2;
    const auto nameAt = [&](uint32_t i) { return operands[2 * i].string(); };
    // Here the third object arrives. After learning, the Shape is built anew even if the names are
    // the same, because the cached one still has the old room.
    if (site.sample) {
        learnRoom(site);
    } else if (site.shape) {
        // The names are compared by atom and in order, so the same names in another order need
        // another Shape. An empty literal has nothing to compare and takes the cached Shape at
        // once.
        uint32_t same = 0;
        while (same < count && nameAt(same)->atom() == site.shape->nameAt(same)) ++same;
        if (same == count) return site.shape;
    }
    // Must come before the names are copied, since the array below has just kMaxPlaces elements.
    if (count > Shape::kMaxPlaces) return nullptr;
    String* names[Shape::kMaxPlaces];
    for (uint32_t i = 0; i < count; ++i) names[i] = nameAt(i);
    // A null is stored too. The next run then finds no Shape and tries again, perhaps with other
    // names.
    return site.shape = shapeOfLiteral(core, {names, count}, site.room);
}

Value newObject(MethodEnv* env, Value* operands, const Value*, Site* site) {
    auto& literal = *site->as<LiteralSite>();
    const Shape* shape = shapeFor(*env->core, operands, literal);
    // Names that no Shape can hold go the general way. This turns the operands into atoms in
    // place, so they cannot be read as Values afterwards.
    if (!shape)
        return Value::of(env->op_newobject({toAtoms(*env->core, operands, literal.count), literal.count}));
    GCLayout::reapIfDue(env->core->gc);
    const Toplevel& toplevel = env->toplevel();
    ScriptObject* made = newShapedObject(toplevel.objectTable, toplevel.objectPrototype(), *shape);
    // Each name has added one place, in order, so place i belongs to pair i. For {a: 1, b: 2}
    // place 0 gets operands[1] and place 1 gets operands[3].
    for (uint32_t i = 0; i < shape->count; ++i) made->place(i).start(operands[2 * i + 1]);
    // Only objects with a Shape are counted; those from op_newobject returned earlier and never
    // become the sample.
    noteMade(literal, made);
    return Value::of(made);
}

Value newArray(MethodEnv* env, Value* operands, const Value*, Site* site) {
    return Value::of(ArrayObject::makeOf(env->toplevel(), {operands, site->as<RowSite>()->count}));
}

Value newActivation(MethodEnv* env, Value*, const Value*, Site*) {
    return Value::of(env->newactivation());
}

Value newCatch(MethodEnv* env, Value*, const Value*, Site* site) {
    return Value::of(env->newcatch(site->as<TypeSite>()->type));
}

Value newFunction(MethodEnv* env, Value*, const Value* scopes, Site* site) {
    const auto* scoped = site->as<ScopeSite>();
    return Value::of(makeFunction(scoped->method, env, scopes, scoped->scopeDepth));
}

FunctionObject* makeFunction(MethodInfo* function, MethodEnv* maker, const Value* scopes, uint32_t count) {
    return maker->newfunction(function, ScopeAtoms(maker, scopes, count).items());
}

Value newClass(MethodEnv* env, Value* operands, const Value* scopes, Site* site) {
    const auto* scoped = site->as<ScopeSite>();
    auto* base = static_cast<ClassClosure*>(operands[0].object());
    return Value::of(
        env->newclass(scoped->method, base, ScopeAtoms(env, scopes, scoped->scopeDepth).items()));
}

// --- Types

Value isType(MethodEnv* env, Value* operands, const Value*, Site* site) {
    return Value::boolean(isOfType(env, operands[0], site->as<TypeSite>()->type));
}

Value isTypeLate(MethodEnv* env, Value* operands, const Value*, Site*) {
    return Value::boolean(isOfType(env, operands[0], instanceTypeOf(env, operands[1])));
}

// Nothing is converted: the operand comes back as it is, or null takes its place.
Value asType(MethodEnv* env, Value* operands, const Value*, Site* site) {
    return isOfType(env, operands[0], site->as<TypeSite>()->type) ? operands[0] : Value::null();
}

Value asTypeLate(MethodEnv* env, Value* operands, const Value*, Site*) {
    return isOfType(env, operands[0], instanceTypeOf(env, operands[1])) ? operands[0] : Value::null();
}

Value instanceOf(MethodEnv* env, Value* operands, const Value*, Site*) {
    return Value::boolean(inherits(env, operands[0], operands[1]));
}

bool inherits(MethodEnv* env, Value object, Value constructor) {
    // The answer does not depend on which number it is, so 12 and 3.7 both stand in as the small
    // integer 0. That spares a box for the double. What is left is plain and has its atom already.
    const auto sample = [](Value value) {  // all numbers are alike here
        return value.isNumber() ? Atom::fromSmallInt(0) : value.atom();
    };
    return env->toplevel().instanceof (sample(object), sample(constructor));
}

// An index of a plain object's own, which needs no name.
static bool hasIndex(const OrkCore& core, Value object, Value key) {
    if (!object.isObject() || !key.isInteger()) return false;
    const Traits* type = object.object()->traits();
    // The range is checked before the cast, which would make 4294967295 of -1. The traits must
    // match exactly, so subclasses go the general way. False means only that this shortcut found
    // nothing.
    const int64_t index = key.asInteger();
    return (type == core.traits.object || type == core.traits.array) && index >= 0 && index <= UINT32_MAX &&
           object.object()->hasUintProperty(static_cast<uint32_t>(index));
}

// operands[0] is the key and operands[1] the object. The shortcuts come first because they need
// the operands as Values; the general way at the end overwrites them with atoms.
Value in(MethodEnv* env, Value* operands, const Value*, Site*) {
    OrkCore& core = *env->core;
    if (hasIndex(core, operands[1], operands[0])) return Value::boolean(true);
    if (operands[0].isString() && operands[1].isObject()) {
        const ScriptObject& object = *operands[1].object();
        const Atom name = core.internString(operands[0].string())->atom();
        // Only for a plain Object whose traits have no binding of that name. Here the result of
        // hasKey is final, also when it is false, unlike that of hasIndex.
        if (object.traits() == core.traits.object && !object.traits()->bindings.getName(name.string()))
            return Value::boolean(hasKey(object, object.keyOf(name)));
    }
    const Atom* atoms = toAtoms(*env->core, operands, 2);
    return Value::boolean(env->in(atoms[0], atoms[1]));
}

Value typeOf(MethodEnv* env, Value* operands, const Value*, Site*) {
    const OrkCore& core = *env->core;
    // A number is answered before atom() is asked for, which only plain values have.
    return Value::of(operands[0].isNumber() ? core.names.number : core._typeof(operands[0].atom()));
}

// --- Iteration

Value hasNext(MethodEnv* env, Value* operands, const Value*, Site* site) {
    return Value::integer(env->hasnext(operands[0].toAtom(*env->core), operands[1].asInt(), site));
}

static ArrayObject* arrayIn(const MethodEnv* env, Value object) {  // null: of a subclass, or none
    const bool isArray = object.isObject() && object.object()->traits() == env->core->traits.array;
    return isArray ? static_cast<ArrayObject*>(object.object()) : nullptr;
}

// The Shape of an object that has all its properties there.
static const Shape* shapeIn(Value object) {
    const Shape* const shape = object.isObject() ? object.object()->shape() : nullptr;
    return shape && !shape->isBesideTable ? shape : nullptr;
}

// The next index of an object whose properties are its own matter; 0 also for all others.
static int32_t nextIndexOf(const MethodEnv* env, Value object, int32_t index, ForInSite site) {
    // A 0 from the Shape is returned as well, without trying the other kinds. The caller then
    // takes the general way.
    if (const Shape* const shape = shapeIn(object)) return shape->nextIndex(index);
    // Naming the class makes this a direct call instead of a virtual one. That is right only
    // because arrayIn lets no subclass through.
    if (ArrayObject* const array = arrayIn(env, object))
        return array->ArrayObject::nextNameIndex(index, site);
    const Traits* const type = object.isObject() ? object.object()->traits() : nullptr;
    const bool isMap = type && (type == env->core->traits.object || type->is(Traits::kDictionary));
    return isMap ? object.object()->nextNameIndex(index, site) : 0;
}

// The quick way changes only the index and leaves the object register alone. A 0 from nextIndexOf
// may mean the end or a kind of object it does not handle, so it never ends the loop by itself:
// env->hasnext2 decides. A negative position goes there directly.
bool hasNext2(MethodEnv* env, Value* object, Value* index, uint32_t offset) {
    int32_t position = index->asInt();
    if (const int32_t next = position >= 0 ? nextIndexOf(env, *object, position, offset) : 0) {
        *index = Value::integer(next);
        return true;
    }
    // hasnext2 may change both the holder and the position. Both are written back even when
    // nothing was found, so the registers always agree with each other.
    Atom holder = object->toAtom(*env->core);
    const bool found = env->hasnext2(holder, position, offset);
    *object = Value::of(holder);
    *index = Value::integer(position);
    return found;
}

Value nameAt(MethodEnv* env, Value object, int32_t index) {
    // An index that gives no place within the count, or a place without a name, is not an error
    // here: it falls through to nextName. Values that are not objects, and indexes that are not
    // positive, go to the environment.
    const uint32_t place = Shape::placeOf(index);
    const Shape* shape = shapeIn(object);
    if (shape && place < shape->count && !shape->nameAt(place).isNull())
        return Value::of(shape->nameAt(place));
    return Value::of(object.isObject() && index > 0 ? object.object()->nextName(index)
                                                    : env->nextname(object.toAtom(*env->core), index));
}

Value nextName(MethodEnv* env, Value* operands, const Value*, Site*) {
    return nameAt(env, operands[0], operands[1].asInt());
}

Value nextValue(MethodEnv* env, Value* operands, const Value*, Site* site) {
    const int32_t index = operands[1].asInt();
    // Indexes count from 1 and elements from 0, so index 3 reads elements[2]. An index past the
    // dense part is left to the array's own nextValue.
    if (ArrayObject* const array = index > 0 ? arrayIn(env, operands[0]) : nullptr) {
        const std::span<const Value> elements = array->dense();
        const auto place = static_cast<uint32_t>(index - 1);
        return place < elements.size() ? elements[place] : Value::of(array->ArrayObject::nextValue(index));
    }
    const Shape* shape = shapeIn(operands[0]);
    // The 0 is never used as a place, because each use below tests the Shape first. The conditions
    // are those of nameAt, so name and value come from the same place.
    const uint32_t known = shape ? Shape::placeOf(index) : 0;
    if (shape && known < shape->count && !shape->nameAt(known).isNull())
        return operands[0].object()->place(known);
    if (!operands[0].isObject() || index <= 0)
        return Value::of(env->nextvalue(operands[0].toAtom(*env->core), index));
    ScriptObject& object = *operands[0].object();
    // The site may be null, and then nothing is noted.
    if (site && object.traits()->is(Traits::kHoldsRow))
        noteIndexed(*env->core, object, *site->as<PropertySite>());
    if (object.traits() == env->core->traits.doubleVector) {
        const auto& numbers = static_cast<const DoubleVectorObject&>(object);
        // The index is positive here, so the subtraction cannot wrap: index 1 reads number 0. A
        // place past the length falls through to nextValue.
        const auto place = static_cast<uint32_t>(index - 1);
        if (place < numbers.length()) return Value::loaded(numbers.get(place));  // not by way of a box
    }
    return Value::of(object.nextValue(index));
}

// --- XML

Value escapeElement(MethodEnv* env, Value* operands, const Value*, Site*) {
    return Value::of(toXMLString(*env->core, operands[0].toAtom(*env->core)));
}

Value escapeAttribute(MethodEnv* env, Value* operands, const Value*, Site*) {
    return Value::of(escapeAttributeValue(*env->core, operands[0].toAtom(*env->core)));
}

Value checkFilter(MethodEnv* env, Value* operands, const Value*, Site*) {
    // Called for its check alone. If it returns, the operand goes on unchanged.
    env->checkfilter(operands[0].toAtom(*env->core));
    return operands[0];
}

Value setDefaultNamespace(MethodEnv* env, Value* operands, const Value*, Site*) {
    OrkCore& core = *env->core;
    // The conversion may run a script or throw, so it comes before the change. If it fails, the
    // old default namespace stays in force.
    Namespace* ns = core.newNamespace(core.internString(toString(env, operands[0])));
    core.callStack->defaultXmlNamespace = ns;
    return Value::undefined();
}

// --- Debugging

Value breakpoint(MethodEnv* env, Value*, const Value*, Site*) {
    // Without a debugger the instruction has no effect.
    if (env->core->debugger) env->core->debugger->breakpoint();
    return Value::undefined();
}

}  // namespace ork2::late
