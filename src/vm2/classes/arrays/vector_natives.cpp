// The methods of the four kinds of Vector: one template, and at the end the natives that lead to it.

#include <algorithm>

#include "vm2/classes/arrays/array_methods.h"
#include "vm2/classes/arrays/vector.h"
#include "vm2/classes/arrays/vector.natives.h"
#include "vm2/exec/late/properties.h"
#include "vm2/exec/native.h"

namespace ork2 {

namespace {

using array_methods::Callback;
using array_methods::clampIndex;

// Works on the raw elements of one kind of vector. New vectors come from newThisType and so have
// the type of `self`. Any conversion of an argument may run a script, so lengths and positions
// that matter are read after it.
template <class Vector>
struct VectorMethods {
    using Element = typename Vector::Element;
    static constexpr bool kHoldsAtoms = std::is_same_v<Element, Atom>;

    // Uses the table and delegate of `self`, so a Vector.<Foo> yields another Vector.<Foo>. The
    // result starts empty and is not fixed, even if `self` is.
    static Vector* newThisType(Vector* self) {
        return static_cast<Vector*>(self->vtable->factory->createInstance(self->vtable, self->delegate));
    }

    // Before the vector changes: converting may fail, or run scripts that look at it.
    static Vector* converted(Vector* self, Rest values) {
        Vector* result = newThisType(self);
        // Elements are converted by the rules of `self` but gathered in a vector that no script
        // has seen, so scripts run on the way cannot disturb it. If one value fails, `self` has
        // not been touched.
        for (const Atom value : values) result->elements.push(self->toElement(value));
        return result;
    }

    // What `pop` and `shift` return for an empty vector: undefined for atoms, and zero for
    // numbers, also for Number, where one might expect NaN.
    static Element nothing() {
        if constexpr (kHoldsAtoms) return Atom::undefined();
        return {};
    }

    static uint32_t push(Vector* self, Rest values) {
        // Checked even without values, so a fixed vector refuses an empty push; `unshift` lets an
        // empty call pass.
        self->checkNotFixed();
        for (const Atom value : values) {
            // The conversion is a statement of its own because it may run a script that changes
            // the length. Only afterwards is the length read as the place to write; as two
            // arguments of one call, their order would be unspecified. Values are stored one at a
            // time: if the third fails to convert, the first two stay in the vector.
            const Element element = self->toElement(value);
            self->set(self->length(), element);
        }
        return self->length();
    }

    static uint32_t unshift(Vector* self, Rest values) {
        if (!values.empty()) {
            self->checkNotFixed();
            // All values are converted before the first one is inserted, unlike in `push`, so a
            // failure leaves the vector as it was. A script may have fixed the vector meanwhile;
            // the splice below checks that again, since the length is about to grow.
            const Vector* front = converted(self, values);
            // The splice receives only a view of the elements, which does not keep their owner
            // alive, so the owner is held until the end of the block.
            const GCKeep keep(front);
            self->splice(0, 0, front->elements.view());
        }
        return self->length();
    }

    static Element pop(Vector* self) {
        // Comes before the test for emptiness: a fixed vector throws even when it has nothing to
        // give.
        self->checkNotFixed();
        if (self->elements.empty()) return nothing();
        // Read through `get` and not from the raw elements, so that an atom never stored comes out
        // as null or false and not as a zero word.
        const Element last = self->get(self->length() - 1);
        self->elements.pop();
        return last;
    }

    static Element shift(Vector* self) {
        self->checkNotFixed();
        if (self->elements.empty()) return nothing();
        // Taken before the elements move down, and through `get` for the same reason as in `pop`.
        const Element first = self->get(0);
        self->elements.shift();
        return first;
    }

    // Copies from `start` up to but not including `end`, which must not exceed the length. With
    // start 3 and end 1 the result is empty. Raw words may be copied, as both vectors have the
    // same type and an element never stored reads the same in both.
    static Vector* copyOf(Vector* self, uint32_t start, uint32_t end) {
        Vector* result = newThisType(self);
        if (start < end) result->elements.append(self->elements.view().subspan(start, end - start));
        return result;
    }

    static Vector* concat(Vector* self, Rest others) {
        // The copy is what grows, so `self` stays unchanged and may itself be among the arguments.
        Vector* result = copyOf(self, 0, self->length());
        for (const Atom other : others) {
            const auto* vector =
                static_cast<Vector*>(self->toplevel().coerce(other, self->traits()).object());
            // The coercion can yield null, which is no vector to append and is reported with the
            // value the caller passed.
            if (!vector) self->toplevel().throwNullError(other);
            if (vector->traits() == self->traits()) {
                result->elements.append(vector->elements.view());
            } else {  // what was never stored reads differently there
                // Takes each element as the other vector reads it. An unset element of a Boolean
                // vector reads as false there, but its zero word would read as null in a vector of
                // another type; `get` returns the false, and that is stored.
                for (uint32_t index = 0; index < vector->length(); ++index)
                    result->elements.push(vector->get(index));
            }
        }
        return result;
    }

    static Vector* splice(Vector* self, Rest args) {
        // Without arguments the result is null, not an empty vector.
        if (args.empty()) return nullptr;
        const array_methods::SpliceRequest request(self->core(), args);
        // Comes before the range is worked out, because converting may run a script that resizes
        // the vector.
        const Vector* inserted = converted(self, request.inserted);
        const GCKeep keep(inserted);
        // Both are computed from the present length, so the range fits the vector as it is now.
        // For a length of 5, a start of 1 and a count of 2, elements 1 and 2 are removed; with one
        // value inserted the length becomes 4.
        const uint32_t start = request.start(self->length()), count = request.deleteCount(self->length());
        // Has to be copied first, since the splice below overwrites or moves these elements. That
        // splice also refuses a fixed vector, before it changes anything.
        Vector* removed = copyOf(self, start, start + count);
        self->splice(start, count, inserted->elements.view());
        return removed;
    }

    static int32_t indexOf(Vector* self, Element wanted, int32_t from) {
        if constexpr (kHoldsAtoms) {
            return array_methods::indexOf(self, wanted, from);
        } else {
            const std::span<const Element> all = self->elements.view();
            // Numbers are compared directly, without making atoms. NaN equals nothing, so looking
            // for it gives -1. The clamped start must lie within the span; at its very end the
            // search is empty and also gives -1.
            const auto found = std::find(all.begin() + clampIndex(from, self->length()), all.end(), wanted);
            return found == all.end() ? -1 : int32_t(found - all.begin());
        }
    }

    static Vector* filter(Vector* self, const Callback& callback) {
        Vector* result = newThisType(self);
        // The count is taken once, so elements that the callback appends are not visited. If it
        // shortens the vector, `get` throws at the first index that is gone. A null callback
        // accepts nothing and gives an empty vector.
        for (uint32_t index = 0, count = callback.isNull() ? 0 : self->length(); index < count; ++index) {
            // Read before the callback runs: the result receives this element even if the callback
            // overwrites it in the vector.
            const Element element = self->get(index);
            if (callback.accepts(late::getByIndex(self->core(), *self, index), index, self))
                result->elements.push(element);
        }
        return result;
    }

    static Vector* map(Vector* self, const Callback& callback) {
        Vector* result = newThisType(self);
        // The result has its full length from the start, so a null callback gives a vector of that
        // length whose elements are zero or unset.
        result->elements.resize(self->length());
        // Bounded by the result and not by `self`: the callback can resize `self` but is not
        // handed the result.
        for (uint32_t index = 0; !callback.isNull() && index < result->length(); ++index) {
            const Value value = callback(late::getByIndex(self->core(), *self, index), index, self);
            // Converts what the callback returned to the element type, so 2.7 is stored as 2 in a
            // vector of int. The index lies inside the result, so this replaces an element and
            // does not append.
            result->setUintProperty(index, value.toAtom(self->core()));
        }
        return result;
    }
};

}  // namespace

// Defines the natives of one kind of vector; they only unpack the arguments and forward. The
// constructor sets the length before `fixed`, as a vector already fixed would refuse it. `reverse`
// works in place and returns the same vector; it needs no check of `fixed`, since the length
// stays. `slice` clamps both ends to the length, as copyOf requires. `lastIndexOf` turns the
// wanted element into an atom for the shared method.
#define VECTOR_NATIVES(Natives, Vector)                                                             \
    void Natives::constructor(NativeCall&, Vector* self, uint32_t length, bool fixed) {             \
        self->setLength(length);                                                                    \
        self->fixed = fixed;                                                                        \
    }                                                                                               \
    uint32_t Natives::get_length(NativeCall&, Vector* self) {                                       \
        return self->length();                                                                      \
    }                                                                                               \
    void Natives::set_length(NativeCall&, Vector* self, uint32_t value) {                           \
        self->setLength(value);                                                                     \
    }                                                                                               \
    bool Natives::get_fixed(NativeCall&, Vector* self) {                                            \
        return self->fixed;                                                                         \
    }                                                                                               \
    void Natives::set_fixed(NativeCall&, Vector* self, bool value) {                                \
        self->fixed = value;                                                                        \
    }                                                                                               \
    uint32_t Natives::push(NativeCall&, Vector* self, Rest values) {                                \
        return VectorMethods<Vector>::push(self, values);                                           \
    }                                                                                               \
    uint32_t Natives::unshift(NativeCall&, Vector* self, Rest values) {                             \
        return VectorMethods<Vector>::unshift(self, values);                                        \
    }                                                                                               \
    Vector::Element Natives::pop(NativeCall&, Vector* self) {                                       \
        return VectorMethods<Vector>::pop(self);                                                    \
    }                                                                                               \
    Vector::Element Natives::shift(NativeCall&, Vector* self) {                                     \
        return VectorMethods<Vector>::shift(self);                                                  \
    }                                                                                               \
    Vector* Natives::reverse(NativeCall&, Vector* self) {                                           \
        self->elements.reverse();                                                                   \
        return self;                                                                                \
    }                                                                                               \
    Vector* Natives::concat(NativeCall&, Vector* self, Rest others) {                               \
        return VectorMethods<Vector>::concat(self, others);                                         \
    }                                                                                               \
    Vector* Natives::slice(NativeCall&, Vector* self, double start, double end) {                   \
        return VectorMethods<Vector>::copyOf(self, clampIndex(start, self->length()),               \
                                             clampIndex(end, self->length()));                      \
    }                                                                                               \
    Vector* Natives::splice(NativeCall&, Vector* self, Rest args) {                                 \
        return VectorMethods<Vector>::splice(self, args);                                           \
    }                                                                                               \
    int32_t Natives::indexOf(NativeCall&, Vector* self, Vector::Element wanted, int32_t from) {     \
        return VectorMethods<Vector>::indexOf(self, wanted, from);                                  \
    }                                                                                               \
    int32_t Natives::lastIndexOf(NativeCall&, Vector* self, Vector::Element wanted, int32_t from) { \
        return array_methods::lastIndexOf(self, self->toAtom(wanted), from);                        \
    }                                                                                               \
    String* Natives::join(NativeCall&, Vector* self, Atom separator) {                              \
        return array_methods::join(self, separator);                                                \
    }                                                                                               \
    String* Natives::toLocaleString(NativeCall&, Vector* self) {                                    \
        return array_methods::toLocaleString(self);                                                 \
    }                                                                                               \
    bool Natives::every(NativeCall&, Vector* self, ClassClosure* callback, Atom receiver) {         \
        return array_methods::every(self, {callback, receiver});                                    \
    }                                                                                               \
    bool Natives::some(NativeCall&, Vector* self, ClassClosure* callback, Atom receiver) {          \
        return array_methods::some(self, {callback, receiver});                                     \
    }                                                                                               \
    void Natives::forEach(NativeCall&, Vector* self, ClassClosure* callback, Atom receiver) {       \
        array_methods::forEach(self, {callback, receiver});                                         \
    }                                                                                               \
    Vector* Natives::filter(NativeCall&, Vector* self, ClassClosure* callback, Atom receiver) {     \
        return VectorMethods<Vector>::filter(self, {callback, receiver});                           \
    }                                                                                               \
    Vector* Natives::map(NativeCall&, Vector* self, ClassClosure* callback, Atom receiver) {        \
        return VectorMethods<Vector>::map(self, {callback, receiver});                              \
    }                                                                                               \
    Atom Natives::sort(NativeCall& call, Vector* self, Rest args) {                                 \
        return array_methods::sort(call.toplevel(), self, args);                                    \
    }

// Each line pairs a set of natives with the vector whose Element appears in their signatures, so
// the two must agree with the declarations in the natives header.
VECTOR_NATIVES(VectorIntNatives, IntVectorObject)
VECTOR_NATIVES(VectorUintNatives, UIntVectorObject)
VECTOR_NATIVES(VectorDoubleNatives, DoubleVectorObject)
VECTOR_NATIVES(VectorObjectNatives, ObjectVectorObject)

}  // namespace ork2
