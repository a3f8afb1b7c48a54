// Where the machine's objects keep what code reads without calling C++, in bytes from their start.
#pragma once

#include <bit>
#include <cstddef>

#include "vm2/classes/arrays/array.h"
#include "vm2/classes/arrays/bytes.h"
#include "vm2/classes/arrays/vector.h"
#include "vm2/classes/objects/function.h"
#include "vm2/classes/objects/method_closures.h"
#include "vm2/core/domain.h"
#include "vm2/exec/late/site.h"
#include "vm2/exec/toplevel.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Winvalid-offsetof"  // none has a virtual base

namespace ork2 {

// A pointer field has eight bytes, and but for kElementsData and kMemoryBase its upper half is zero.
struct Layout {
    // Each offset counts from the start of the whole object, base classes included. The compiler
    // works them out, so a field that moves in its class moves here too, as long as code uses
    // these names and not bare numbers.
    static constexpr int32_t kObjectShape = offsetof(ScriptObject, shapeWord_),
                             kObjectVTable = offsetof(ScriptObject, vtable),
                             kObjectDelegate = offsetof(ScriptObject, delegate),
                             kClassPrototype = offsetof(ClassClosure, prototype),
                             kFunctionEnv = offsetof(FunctionObject, env),
                             kClosureEnv = offsetof(MethodClosure, env),
                             kClosureReceiver = offsetof(MethodClosure, savedThis);

    // What C++ puts first into a plain object; 0 while the library has not made one.
    static uint64_t startOfPlain(const Toplevel& toplevel) {
        const ClassClosure* const objects = toplevel.builtinClass(CoreClass::kObject);
        const ScriptObject* const plain = objects ? objects->prototype.get() : nullptr;
        // Reads the first eight bytes of the Object class's prototype, which serves as the sample
        // of a plain object. A caller has to take 0 as "not known yet" and must not write it into
        // a new object.
        return plain ? *reinterpret_cast<const uint64_t*>(plain) : 0;
    }

    // `kVTableMethods` is the size of the struct because the table of methods lies right behind
    // it. A field added to VTable therefore shifts every method's place, and code made with the
    // old offset would call the wrong one.
    static constexpr int32_t kVTableTraits = offsetof(VTable, traits), kVTableBase = offsetof(VTable, base),
                             kVTablePoolEnv = offsetof(VTable, poolEnv), kVTableInit = offsetof(VTable, init),
                             kVTableInstances = offsetof(VTable, ivtable),
                             kVTableFactory = offsetof(VTable, factory), kVTableMethods = sizeof(VTable),
                             kVTableIsOfFunction = offsetof(VTable, isOfFunction);  // a byte
    static constexpr int32_t kVTableToplevel = offsetof(VTable, toplevel);
    // The built-in classes lie in a row of eight-byte fields, ordered by their CoreClass number: a
    // class with number 3 would be 24 bytes after `kToplevelClasses`.
    static constexpr int32_t kToplevelObjectTable = offsetof(Toplevel, objectTable),
                             kToplevelClasses = offsetof(Toplevel, builtinClasses_),
                             kToplevelObjectClass =
                                 kToplevelClasses + static_cast<int32_t>(CoreClass::kObject) * 8,
                             kToplevelArrayClass =
                                 kToplevelClasses + static_cast<int32_t>(CoreClass::kArray) * 8;
    // The scope's values follow the struct directly, so their offset is its size; the types are
    // reached through a field instead.
    static constexpr int32_t kScopeValues = sizeof(ScopeChain), kScopeOuter = offsetof(ScopeChain, outer),
                             kScopeTypes = offsetof(ScopeChain, types);
    // The row of supertypes also begins where the struct ends, and moves when Traits gets another
    // field.
    static constexpr int32_t kTraitsInstanceSize = offsetof(Traits, sizeofInstance),
                             kTraitsFlags = offsetof(Traits, flags),
                             kTraitsInterfaceTable = offsetof(Traits, interfaceTable),
                             kTraitsSupertypeMask = offsetof(Traits, supertypeMask_),
                             kTraitsSupertypes = sizeof(Traits);
    // Where the search for a supertype begins, before the mask. Every table has the first kLeastSupertypes.
    static uint32_t supertypePlace(const Traits& type) { return type.place_; }
    static constexpr uint32_t kLeastSupertypes = Traits::kLeastTable;

    static bool hasCountedSlots(const Traits& type) { return type.hasCountedSlots_; }
    // A view into the type's own row, not a copy: it must not be used longer than the type lives.
    static std::span<const Traits::SlotDefault> slotDefaults(const Traits& type) {
        return {type.defaults_, type.defaultCount_};
    }

    // The last two offsets are sums, not taken from the fields by name. They hold only while the
    // invocation count fills eight bytes and is followed by the activation's VTable and then by
    // the closures.
    static constexpr int32_t kEnvEntry = offsetof(MethodEnv, impl), kEnvMethod = offsetof(MethodEnv, method),
                             kEnvVTable = offsetof(MethodEnv, vtable), kEnvScope = offsetof(MethodEnv, scope),
                             kEnvInvocations = offsetof(MethodEnv, invocationCount),
                             kEnvActivation = kEnvInvocations + int32_t{sizeof(uint64_t)},  // the next fields
        kEnvClosures = kEnvActivation + int32_t{sizeof(Member<VTable>)};
    // Stops the build when a field is added at the end or changes its size. It proves the sum and
    // not the order: exchanging the two last fields would pass, so that has to be watched by hand.
    static_assert(sizeof(MethodEnv) == kEnvClosures + sizeof(Member<MethodClosures>), "they are the last");
    static constexpr int32_t kClosuresNewest = offsetof(MethodClosures, newest),
                             kWeakTarget = sizeof(GCFinalizable);  // the only field
    // The bits of an empty reference, which need not be zero, so code compares with this constant
    // and not with 0. The cast compiles only while a HiddenRef has the four bytes of an int32_t.
    static constexpr auto kNoWeakTarget = std::bit_cast<int32_t>(HiddenRef<GCFinalizable>());  // and its mask
    static constexpr int32_t kMethodEntry = offsetof(MethodInfo, impl);
    // The methods lie behind the struct here as well, while the definitions have a field of their
    // own.
    static constexpr int32_t kPoolEnvDefinitions = offsetof(PoolEnv, definitions),
                             kPoolEnvMethods = sizeof(PoolEnv);
    // The base may have bits in its upper half, so code has to load all eight bytes of it; four
    // would do for most other pointers here.
    static constexpr int32_t kMemoryBase = offsetof(Domain, memoryBase),
                             kMemorySize = offsetof(Domain, memorySize);

    static constexpr int32_t kScopeXmlNamespace = offsetof(ScopeChain, defaultXmlNamespace);

    // The length shares its word with flags; the units' address is a word.
    static constexpr int32_t kStringUnits = offsetof(String, units_),
                             kStringLength = kStringUnits - sizeof(uint32_t);
    // The length has to be masked before it is compared or added. The flag is the next bit up,
    // which holds only while the greatest length is all ones in binary: a mask of 0xFF would give
    // the flag 0x100.
    static constexpr uint32_t kStringLengthMask = String::kMaxLength,
                              kStringIsInterned = kStringLengthMask + 1;

    static constexpr int32_t kElementsData = offsetof(AtomArray, first_),
                             kElementsCount = offsetof(AtomArray, count_),
                             kElementsRoom = offsetof(AtomArray, room_);
    // `kTableFlags` is the first of several byte-sized flags that code can load as one word and
    // test with masks such as `kTableShowsNothing`.
    static constexpr int32_t kTablePairs = offsetof(Hashtable, pairs_),
                             kTableCount = offsetof(Hashtable, count_),
                             kTableMask = offsetof(Hashtable, mask_),
                             kTableFlags = offsetof(Hashtable, markBit_),
                             kPairValue = offsetof(Hashtable::Pair, value);
    static constexpr uint32_t kTableKeyMark = Hashtable::kDontEnumerate,
                              kTableFirstStep = Hashtable::kFirstStep;
    // Turns the flag's distance in bytes into a bit of the word loaded at `kTableFlags`, lowest
    // byte first: a flag three bytes on would be 1 << 24. From four bytes on the shift would be
    // too wide, and the constant would not compile.
    static constexpr uint32_t kTableShowsNothing = 1
                                                   << 8 * (offsetof(Hashtable, showsNothing_) - kTableFlags);
    // These count from the start of the PropertySite, with the Site part in front. For an entry of
    // `earlier`, which is a bare Shortcut, `kSiteType` has to be subtracted from the others.
    static constexpr int32_t kSiteType = offsetof(PropertySite, type),
                             kSiteAccess = offsetof(PropertySite, access),
                             kSiteRep = offsetof(PropertySite, rep),
                             kSiteOffset = offsetof(PropertySite, offset),
                             kSitePairIndex = offsetof(PropertySite, pairIndex),
                             kSitePlaces = offsetof(PropertySite, places);
    static constexpr int32_t kShapeCount = offsetof(Shape, count), kShapeInside = offsetof(Shape, inside),
                             kShapeFirstPlace = offsetof(Shape, firstPlace),
                             kShapeRowAt = offsetof(Shape, rowAt),
                             kShapeIsBesideTable = offsetof(Shape, isBesideTable),
                             kShapeNamesMember = offsetof(Shape, namesMember);
    static constexpr uint32_t kHadShape = ScriptObject::kHadShape;
    // The offset means something only after the shape has matched the object's. A Place that was
    // forgotten has a null shape and offset 0, which would point at the start of the object.
    static constexpr int32_t kPlaceShape = offsetof(Place, shape), kPlaceOffset = offsetof(Place, offset);
    // The flag sits in the ValueArray inside the array object, so both offsets are added to reach
    // it from the object's start.
    static constexpr int32_t kArrayElements = offsetof(ArrayObject, dense_),
                             kArrayIsScanned = kArrayElements + offsetof(ValueArray, areScanned_),  // a byte
        kArrayLength = offsetof(ArrayObject, length_),
                             kArrayTable = sizeof(ArrayObject);  // of one of the class itself
    // Unlike the array offsets above, these count from the ValueArray: `kArrayElements` plus
    // `kElementsForm` is `kArrayIsScanned`.
    static constexpr int32_t kElementsLead = offsetof(ValueArray, lead_),
                             kElementsForm = offsetof(ValueArray, areScanned_);  // with areInside_
    // For a word loaded at `kElementsForm`: if the flag is the very next byte, this is 1 << 8, or
    // 256.
    static constexpr uint32_t kAreInside = 1 << 8 * (offsetof(ValueArray, areInside_) - kElementsForm);
    // Measured on the int Vector but used for every kind.
    static constexpr int32_t kVectorElements = offsetof(IntVectorObject, elements),
                             kVectorLength = kVectorElements + kElementsCount;
    // Lets code reach the elements of any Vector, byte array or Array by one offset. It vouches
    // for where the field begins, not for the width or form of an element, which still depends on
    // the kind.
    static_assert(kVectorElements == offsetof(DoubleVectorObject, elements) &&
                  kVectorElements == offsetof(ObjectVectorObject, elements) &&
                  kVectorElements == offsetof(BytesObject, bytes_) && kVectorElements == kArrayElements);
};

}  // namespace ork2

#pragma GCC diagnostic pop
