// Objects: their slots, properties and elements, and loops over them. What sites have met tells how code
// finds a property without a call.
#pragma once

#include <map>
#include <optional>

#include "vm2/exec/late/site.h"
#include "vm2/jit/lowering/frame.h"

namespace ork2::jit {

class ObjectCode : public FrameCode {
  public:
    void emitGetOuterScope(uint32_t index, uint32_t slot, Rep rep) override;
    void emitFindDef(DefinitionSite* site, uint32_t slot) override;
    void emitGetSlot(uint32_t object, const Traits* owner, uint32_t index) override;
    void emitSetSlot(uint32_t object, uint32_t value, const Traits* owner, uint32_t index) override;
    void emitSetProperty(PropertySite* site, uint32_t object) override;
    void emitGetElement(PropertySite* site, uint32_t object) override;
    void emitSetElement(PropertySite* site, uint32_t object) override;
    void emitGetTypedElement(uint32_t vector, Rep element) override;
    void emitSetTypedElement(uint32_t vector, Rep element) override;
    void emitHasNext2(uint32_t objectRegister, uint32_t indexRegister, uint32_t result) override;

  protected:
    using FrameCode::FrameCode;

    Ref outerScope(Ref env, const MethodInfo& method, uint32_t index);
    Ref slotBase(Ref object, const Traits* owner);
    Ref loadSlot(Ref object, const Traits* owner, uint32_t index);
    NamedWay wayOf(const PropertySite* site) const;
    Ref named(MirOp op, Routine routine, Inputs inputs, const PropertySite* site);
    Ref element(MirOp op, Storage storage, Routine routine, Inputs inputs, PropertySite* site = nullptr);
    bool makeLiteral(const LiteralSite& site, uint32_t first, uint32_t count);
    void makeArray(uint32_t first, uint32_t count);
    void nextName(uint32_t object);
    void nextElement(const PropertySite& site, uint32_t object);

  private:
    // --- Scopes, slots and properties (objects.cpp)

    Ref keptScope(uint32_t index);
    Ref slotWord(uint32_t slot);
    Ref shapedObjectIn(Ref value);
    bool takeAtom(Ref& value) const;

    // --- Elements (elements.cpp)

    const Traits* typeOf(uint32_t slot);
    // None: not by a number. What has no type counts as an Array, until the site tells (guessStorage).
    std::optional<Storage> storageOf(uint32_t object);
    std::optional<Storage> storageOf(const Traits* type) const;
    Storage guessStorage(Inputs& inputs, const PropertySite& site, bool stores);
    Ref fromElement(Ref atom, const Traits* vector, bool isByNumber);
    Ref keyOf(Typed key);
    Ref getElement(PropertySite* site, uint32_t object);
    Ref getOfType(Storage storage, Routine byLong, PropertySite* site, uint32_t object, Ref key);
    Ref getNumber(Storage storage, PropertySite* site, uint32_t object, Ref key);
    Ref getOfAny(PropertySite* site, uint32_t object, bool mayBeIndex);
    void readRestElement(PropertySite* site, uint32_t slot);
    bool fitsElements(const Traits* vector, uint32_t slot);
    void setByRoutine(PropertySite* site, uint32_t object, Typed value);
    void setOfAny(PropertySite* site, uint32_t object, Typed value);
    void setOfType(Storage storage, PropertySite* site, uint32_t object, Typed value);

    // --- Loops over objects (iteration.cpp)

    // One step of a loop, which goes on at `done`. The others are slots.
    struct Iteration {
        uint32_t object, index, result;
        LabelId done;
        const Kept& kept;
    };
    Ref prototypeOf(int32_t classInToplevel);
    void goOnWith(const Iteration& loop, Ref place);
    void endUnlessPrototypesShow(const Iteration& loop, Ref arrays, LabelId other);
    void takeNextPlace(const Iteration& loop, LabelId other);
    void takeNextOfVector(const Iteration& loop, LabelId other);
    void takeNextOfRest(const Iteration& loop);
    Ref nextOfRest(Ref object, Ref place);

    std::map<uint32_t, uint32_t> keptScopes_;  // by index: their variables
};

}  // namespace ork2::jit
