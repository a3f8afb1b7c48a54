// The objects of scripts.
//
// An object is its C++ class, then the slots that its type lays out, then, when the type is dynamic, a table
// of further properties. A plain object that scripts make has them in the places of a Shape at first, which
// lie behind all that. Names that the type binds never arrive at the virtual operations here: Toplevel deals
// with those first. What is declared here is how a plain object behaves.
//
// In every `argv` the receiver comes first, and `argc` does not count it. A callee may overwrite `argv[0]`.
#pragma once

#include <cstdint>
#include <new>
#include <utility>

#include "vm2/core/atom.h"
#include "vm2/core/for_in.h"
#include "vm2/core/scriptable_object.h"
#include "vm2/core/shape.h"
#include "vm2/core/vtable.h"

namespace ork2 {

class ScriptObject : public ScriptableObject {
    uint32_t shapeWord_ = 0;  // stands first, where the base class leaves room

  public:
    static constexpr uint32_t kDefaultCapacity = 8;

    // Through newScriptObject and newShapedObject only: the slots need room behind the C++ object.
    ScriptObject(VTable* vtable, ScriptObject* delegate, uint32_t capacity = kDefaultCapacity);
    ScriptObject(VTable* vtable, ScriptObject* delegate, const Shape& shape)
        : ScriptableObject(Atom::kObject, vtable),
          shapeWord_(toWord(&shape)),
          vtable(vtable),
          delegate(delegate) {}
    ~ScriptObject() override;

    Atom atom() const final { return Atom::fromObject(this); }
    Traits* traits() const { return vtable->traits; }
    Toplevel& toplevel() const { return *vtable->toplevel; }
    OrkCore& core() const { return *traits()->core; }

    Atom getSlotAtom(uint32_t index) const;
    void setSlotAtom(uint32_t index, Atom value);  // which has the slot's type already

    bool isDynamic() const { return traits()->isDynamic(); }
    Hashtable& getTable() const {  // of a dynamic object, which has no Shape any more then
        if (shape()) [[unlikely]]
            const_cast<ScriptObject*>(this)->leaveShape();
        return table();
    }
    // Where a dynamic object has its indexes. Without a Shape it has its names there too.
    bool hasTable() const { return !shape() || shape()->isBesideTable; }
    const Hashtable& indexes() const { return table(); }
    Hashtable& tableForIndexes() {
        if (!hasTable()) goBesideTable();
        return table();
    }
    uint32_t dynamicCount() const;  // removed properties included

    // --- The places of the dynamic properties, if the object has a Shape

    Shape* shape() const { return shapeWord_ & kHadShape ? nullptr : fromWord<Shape>(shapeWord_); }
    // An object whose C++ class leaves its properties alone gets a Shape as soon as somebody asks for a name.
    Shape* shapeForNames() const {
        return shapeWord_ ? shape() : const_cast<ScriptObject*>(this)->startShape();
    }
    Shape* shapeForNewName() {  // one with indexes only has none yet
        const bool mayReturn = shapeWord_ & kHadShape && table().holdsOnlyIntegers();
        return mayReturn ? returnToShape() : shapeForNames();
    }
    // Are the dynamic properties what this class makes of them? Then code may go to them by itself.
    virtual bool hasPlainProperties() const { return true; }
    ValueField& place(uint32_t index) const {
        const Shape& known = *shape();
        return index < known.inside ? fromWord<ValueField>(toWord(this) + known.firstPlace)[index]
                                    : fromWord<ValueField>(row())[index - known.inside];
    }
    void setPlace(uint32_t index, Value value);
    void enterShape(Shape& later, Value added);  // which has one property more
    void releaseProperties();                    // of a dying object

    // --- Dynamic properties by a key as they are kept: an interned string that is no index, or a small
    // integer

    std::optional<Value> ownProperty(Atom key) const;
    bool mayHoldIndexes() const { return isDynamic() && hasTable() && table().mayHoldIntegers(); }
    // That of the first object from `start` on that has it, as far as the running code sees them.
    static std::optional<Value> findAlongChain(const ScriptObject* start, Atom key);
    Atom keyOf(Atom name) const;

    // --- Properties by a name that is an interned string (for a dictionary: any object too)

    virtual Atom getAtomProperty(Atom name);
    virtual void setAtomProperty(Atom name, Atom value);
    virtual bool deleteAtomProperty(Atom name);
    virtual bool hasAtomProperty(Atom name);
    virtual bool getAtomPropertyIsEnumerable(Atom name);
    virtual void setAtomPropertyIsEnumerable(Atom name, bool enumerable);
    // ReferenceError about `traits` when no object from `start` on has it.
    Atom getAtomPropertyFromProtoChain(Atom name, const ScriptObject* start, Traits* traits) const;
    // What the library has put on the prototypes from `start` on, for a name in a namespace that it does not
    // know.
    Atom getLibraryMethod(const Multiname& name, const ScriptObject* start, Traits* traits) const;
    void defineHiddenProperty(Atom name, Atom value);  // one that `for in` leaves out

    // --- By multiname

    virtual Atom getMultinameProperty(const Multiname& name);
    virtual void setMultinameProperty(const Multiname& name, Atom value);
    virtual bool deleteMultinameProperty(const Multiname& name);
    virtual bool hasMultinameProperty(const Multiname& name);
    virtual Atom getDescendants(const Multiname& name);
    virtual Atom callProperty(const Multiname& name, int32_t argc, Atom* argv);
    virtual Atom constructProperty(const Multiname& name, int32_t argc, Atom* argv);

    // --- By index

    virtual Atom getUintProperty(uint32_t index);
    virtual void setUintProperty(uint32_t index, Atom value);
    virtual bool delUintProperty(uint32_t index);
    virtual bool hasUintProperty(uint32_t index);

    // --- Enumeration: index 0 starts, the answer 0 ends

    virtual int32_t nextNameIndex(int32_t index, ForInSite site);
    virtual Atom nextName(int32_t index);
    virtual Atom nextValue(int32_t index);

    // --- As a value, a function or a class

    virtual Atom defaultValue();
    virtual String* toString();
    virtual Atom call(int32_t argc, Atom* argv);
    virtual Atom construct(int32_t argc, Atom* argv);
    virtual Atom applyTypeArgs(int32_t argc, const Atom* types);  // no receiver in front of these
    virtual bool isMethodClosure() const { return false; }
    MethodEnv* functionEnv() const;  // what calling it runs, if it is a FunctionObject
    virtual MethodEnv* getMethodEnv() const { return nullptr; }

    virtual String* format(OrkCore& core) const;  // for messages and listings
    uint64_t size() const override;

    VTable* vtable;  // never changes
    Member<ScriptObject> delegate;

  protected:
    bool isPlainName(const Multiname& name) const;  // could it name a dynamic property?

  private:
    friend struct Layout;

    // In the word of an object that has a table by now: a running for-in still counts the Shape's places.
    static constexpr uint32_t kHadShape = 1;

    Hashtable& table() const { return *fromWord<Hashtable>(toWord(this) + traits()->hashtableOffset); }
    uint32_t& row() const { return *fromWord<uint32_t>(toWord(this) + shape()->rowAt); }
    Shape* startShape();
    Shape* returnToShape();
    void goBesideTable();
    void leaveShape();
    const Shape* formerShape() const {
        return shapeWord_ & kHadShape ? fromWord<Shape>(shapeWord_ - kHadShape) : nullptr;
    }
    Atom toPrimitive(String* firstMethod, String* secondMethod);
};

// Zeroed memory for an object of the table's type, or Error 1000.
void* allocateScriptObject(const VTable* vtable, uint32_t extraBytes = 0);

// T is the C++ class of the table's type, and its constructor takes the table first.
template <class T = ScriptObject, class... Arguments>
T* newScriptObject(VTable* vtable, Arguments&&... arguments) {
    return ::new (allocateScriptObject(vtable)) T(vtable, std::forward<Arguments>(arguments)...);
}

// For scripts: of a dynamic type without a C++ class of its own.
ScriptObject* newShapedObject(VTable* vtable, ScriptObject* delegate, const Shape& shape);

// A class, or a function that is no method. Its own table describes the static side.
//
// A native class derives from it to be called or constructed in a way of its own. Its constructor takes the
// table; when it sets no prototype it gets a plain one.
class ClassClosure : public ScriptObject {
  public:
    explicit ClassClosure(VTable* vtable, ScriptObject* delegate = nullptr)
        : ScriptObject(vtable, delegate) {}

    VTable* ivtable() const { return vtable->ivtable; }  // null for an instance of a subclass of Class
    Traits* instanceTraits() const { return ivtable()->traits; }

    // `prototype` of a function is made when it is first asked for here: few are ever constructed.
    ScriptObject* getPrototype();
    void setPrototype(ScriptObject* object);
    void createVanillaPrototype();

    ScriptObject* newInstance();  // on which no constructor of a script has run
    // Makes the C++ object for an instance of this class, or of a subclass that has no C++ class of its own.
    // By default it is the [Native] instance type, constructed with these two arguments.
    virtual ScriptObject* createInstance(VTable* ivtable, ScriptObject* prototype);
    virtual bool wantsPrototype() const { return true; }  // Math has none

    Atom call(int32_t argc, Atom* argv) override;  // of a class: coerces the one argument
    Atom construct(int32_t argc, Atom* argv) override;
    String* format(OrkCore& core) const override;
    uint64_t size() const override;

    Member<ScriptObject> prototype;

  protected:
    bool prototypeIsDue_ = false;
};

}  // namespace ork2
