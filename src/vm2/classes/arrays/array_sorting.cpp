// sort and sortOn. Every element is read once, a permutation is sorted, and only then the object is written:
// an error or a script on the way finds it as it was.

#include <algorithm>

#include "vm2/classes/arrays/array_methods.h"
#include "vm2/classes/arrays/index_sort.h"
#include "vm2/classes/heap_scratch.h"
#include "vm2/exec/call_recorder.h"
#include "vm2/exec/foreign_objects.h"
#include "vm2/exec/late/calls.h"
#include "vm2/exec/toplevel.h"

namespace ork2::array_methods {

namespace {

// The constants of Array.
enum Option : uint32_t {
    // The values are single bits and can be combined: 18 is kNumeric with kDescending.
    kCaseInsensitive = 1,
    kDescending = 2,
    kUniqueSort = 4,
    kReturnIndexedArray = 8,
    kNumeric = 16,
};

struct SortField {
    String* name;  // interned
    uint32_t options;
};

// NaN sorts behind every number.
int compareNumbers(double a, double b) {
    // The sign of the difference is the order: 3 against 5 gives -2, and so -1. A NaN operand
    // makes the difference NaN too, and the last line then answers 1 for NaN against 5, -1 for 5
    // against NaN and 0 for two NaNs.
    const double difference = a - b;
    if (!isNaN(difference)) return (difference > 0) - (difference < 0);
    return !isNaN(b) ? 1 : !isNaN(a) ? -1 : 0;
}

// The first units of a text as one number, which settles most comparisons.
struct TextKey {
    // Packs four units with the first one highest and pads a short text with zeros: "ab" becomes
    // 0x0061006200000000. Comparing two such numbers is then the same as comparing unit by unit.
    // With kCaseInsensitive both the number and the text come from the lower-case form.
    static TextKey of(OrkCore& core, Atom value, uint32_t options) {
        String* text = core.string(value);
        TextKey key{0, options & kCaseInsensitive ? text->toLowerCase() : text};
        for (uint32_t i = 0; i < sizeof key.start / sizeof(char16_t); ++i) {
            key.start = key.start << 16 | (i < key.text->length() ? key.text->getCharAt(i) : 0);
        }
        return key;
    }
    // Equal starts settle nothing, since the texts may differ after the fourth unit; only then are
    // the whole texts compared.
    int compare(const TextKey& other) const {
        return start == other.start ? text->compare(other.text) : start < other.start ? -1 : 1;
    }

    uint64_t start;
    String* text;
};

// Serves one call. A public method checks hasRoom, lets readElements fill `elements_` and
// `indices_`, and normally ends in sortWith, which orders the indices and makes the result.
// Comparisons are given old indices, not places, so what they look up stays put while the
// permutation changes.
class IndexSorter {
  public:
    IndexSorter(const Toplevel& toplevel, ScriptObject* target, uint32_t options)
        : toplevel_(toplevel),
          core_(toplevel.core()),
          target_(target),
          options_(options),
          length_(sortableLength(target)),
          indices_(core_.gc, length_),
          spare_(core_.gc, length_),
          elements_(core_.gc, length_) {}

    Atom byValue() {
        if (!hasRoom()) return target_->atom();
        readDefined(options_ & kNumeric);
        return byKeys(elements_, options_);
    }

    Atom byFunction(ScriptObject* function) {
        if (!hasRoom()) return target_->atom();
        // The function is called with these copies, so changing the object from within it does not
        // change what is compared.
        readDefined(false);
        CallRecorder* const recorder = CallRecorder::alone(core_);
        MethodEnv* const callee = function->functionEnv();
        const Value receiver = Value::of(callee ? receiverOf(*callee, target_->atom()) : target_->atom());
        return sortWith(options_, [&](uint32_t a, uint32_t b) {
            if (recorder && core_.hooks == recorder) recorder->reopenLog();
            Value args[] = {receiver, Value::of(elements_[a]), Value::of(elements_[b])};
            const Value answer =
                callee ? late::callChecked(callee, 2, args) : late::callBack(*function, 2, args);
            // An answer strictly between -1 and 1 counts as equal, and so does NaN: 0.5 gives 0,
            // -3 gives -1.
            const double order = answer.isNumber() ? answer.asNumber() : core_.number(answer.atom());
            return (order >= 1) - (order <= -1);
        });
    }

    Atom byField(SortField field) {
        HeapScratch<Atom> values(core_.gc, length_);
        if (!hasRoom() || values.empty()) return target_->atom();
        // Reads the property of each object once, before any comparison. What is not an object
        // gets null and stays behind the objects in either direction. Two such neighbours have
        // equal keys, so kUniqueSort finds them equal.
        readElements([&](uint32_t index, Atom element) {
            values[index] =
                element.isObject() ? toplevel_.getPublicProperty(element, field.name) : Atom::null();
            return element.isObject();
        });
        return byKeys(values, field.options);
    }

    Atom byFields(std::span<const SortField> fields) {
        // Multiplied in 64 bits, as the product may not fit into 32. Each field has a row of
        // `length_` values, which compareField fills on demand.
        const uint64_t valueCount = uint64_t{length_} * fields.size();
        if (valueCount > AtomArray::kMaxCount) core_.throwOutOfMemory();
        HeapScratch<Atom> values(core_.gc, uint32_t(valueCount));
        if (!hasRoom() || values.size() != valueCount) return target_->atom();
        readDefined(false);
        // Passes no direction, because compareByFields applies that of each field itself.
        return sortWith(0, [&](uint32_t a, uint32_t b) { return compareByFields(a, b, fields, values); });
    }

  private:
    // A length above the limit becomes 0, which leaves the scratches empty and the object as it
    // is.
    static uint32_t sortableLength(ScriptObject* target) {
        const uint32_t length = ArrayClass::getLengthProperty(target);
        return length <= AtomArray::kMaxCount ? length : 0;
    }

    // Also false for a length of 0: the callers then return the object itself, even with
    // kReturnIndexedArray.
    bool hasRoom() const { return !indices_.empty() && !spare_.empty() && !elements_.empty(); }

    // Afterwards `indices_` lists the elements to compare, then the others, then the holes.
    template <class IsCompared>
    void readElements(IsCompared isCompared) {
        comparedCount_ = presentCount_ = length_;
        // Runs downwards, so the places a swap reaches are already filled. For 5, undefined, a
        // hole and 7 the indices end as 0, 3, 1, 2, with `comparedCount_` 2 and `presentCount_` 3.
        for (uint32_t index = length_; index--;) {
            core_.checkInterrupt();
            indices_[index] = index;
            elements_[index] = target_->getUintProperty(index);
            if (isCompared(index, elements_[index])) continue;
            std::swap(indices_[index], indices_[--comparedCount_]);
            if (!target_->hasUintProperty(index))
                std::swap(indices_[comparedCount_], indices_[--presentCount_]);
        }
    }

    void readDefined(bool numbersOnly) {
        readElements([&](uint32_t, Atom element) {
            // For a numeric sort by value, whatever is not a number and converts to NaN throws
            // here, before anything is written. A NaN that is a number passes, and compareNumbers
            // places it.
            if (numbersOnly && !element.isNumber() && isNaN(core_.number(element))) {
                toplevel_.throwTypeError(ErrorId::kCoercionFailed, core_.formatAtom(element),
                                         core_.traits.number);
            }
            return !element.isUndefined();
        });
    }

    Atom byKeys(std::span<const Atom> values, uint32_t options) {
        // Takes precedence over kCaseInsensitive, which matters to text keys alone.
        if (options & kNumeric) {
            return byConverted<double>(
                values, options, [&](Atom value) { return core_.number(value); }, compareNumbers);
        }
        return byConverted<TextKey>(
            values, options, [&](Atom value) { return TextKey::of(core_, value, options); },
            [](const TextKey& a, const TextKey& b) { return a.compare(b); });
    }

    // Converts each value once, and none that no comparison would ask for.
    template <class Key, class Convert, class Compare>
    Atom byConverted(std::span<const Atom> values, uint32_t options, Convert convert, Compare compare) {
        HeapScratch<Key> keys(core_.gc, length_);
        if (keys.empty()) return target_->atom();
        // kUniqueSort later compares neighbours through the whole list, so the elements behind the
        // compared ones need keys as well. A single element is never compared and is not
        // converted.
        const uint32_t count = options_ & kUniqueSort ? length_ : comparedCount_;
        for (const uint32_t index : indices_.first(count > 1 ? count : 0))
            keys[index] = convert(values[index]);
        return sortWith(options, [&](uint32_t a, uint32_t b) { return compare(keys[a], keys[b]); });
    }

    // `values` has room for those of each field.
    int compareByFields(uint32_t a, uint32_t b, std::span<const SortField> fields,
                        std::span<Atom> values) const {
        const auto directed = [](int order, uint32_t options) {
            return options & kDescending ? -order : order;
        };
        const bool isObject = elements_[a].isObject();
        // An object against something else gives 0 - 1, so it comes first; two that are not
        // objects are equal. Unlike in byField, kDescending in the options of the call turns this
        // round.
        if (!isObject || !elements_[b].isObject())
            return directed(elements_[b].isObject() - isObject, options_);
        for (const SortField& field : fields) {
            if (const int order = compareField(a, b, field, values)) return directed(order, field.options);
            // Moves on to the row of the next field, reached only on a tie. With a length of 5,
            // element 3 has its value for the third field in slot 13.
            values = values.subspan(length_);
        }
        return 0;
    }

    // What is undefined sorts behind the rest, and what is missing behind that.
    int compareField(uint32_t a, uint32_t b, SortField field, std::span<Atom> values) const {
        const auto valueOf = [&](uint32_t index) {  // read when it is first compared
            Atom& value = values[index];
            // A zero word marks a slot that is not read yet, so the scratch has to start out as
            // zeros. Fields behind the deciding one are not read for this pair.
            if (!value.word()) value = toplevel_.getPublicProperty(elements_[index], field.name);
            return value;
        };
        const Atom first = valueOf(a), second = valueOf(b);
        // If only the first object has the property, this is 0 - 1, and it comes first.
        if (first.isUndefined() && second.isUndefined())
            return holds(elements_[b].object(), field.name) - holds(elements_[a].object(), field.name);
        if (first.isUndefined() || second.isUndefined()) return first.isUndefined() ? 1 : -1;
        if (field.options & kNumeric) {
            // Converted in a statement of its own, because C++ leaves the order of arguments open
            // and a conversion may run a script. The text keys below are made one by one for the
            // same reason.
            const double number = core_.number(first);
            return compareNumbers(number, core_.number(second));
        }
        const TextKey key = TextKey::of(core_, first, field.options);
        return key.compare(TextKey::of(core_, second, field.options));
    }

    bool holds(ScriptObject* object, String* name) const {
        return toplevel_.getBinding(object->traits(), Multiname(core_.publicNamespace, name)) ||
               object->hasAtomProperty(name->atom());
    }

    template <class Compare>
    Atom sortWith(uint32_t direction, Compare ascending) {
        // Descending swaps the arguments instead of negating the answer, so a script's function is
        // also called with the two elements exchanged.
        const auto compare = [&, descending = direction & kDescending](uint32_t a, uint32_t b) {
            return descending ? ascending(b, a) : ascending(a, b);
        };
        // Only the compared part is sorted; the others and the holes stay at the end in both
        // directions.
        IndexSort(core_, indices_.first(comparedCount_), spare_.first(comparedCount_), compare).run();
        const auto equal = [&](uint32_t a, uint32_t b) { return compare(a, b) == 0; };
        // After sorting, equal elements are expected side by side, so neighbours suffice. The
        // search covers the others and the holes too, and on a match 0 is returned with the object
        // unwritten.
        if (options_ & kUniqueSort && std::ranges::adjacent_find(indices_, equal) != indices_.end()) {
            return Atom::fromSmallInt(0);
        }
        return options_ & kReturnIndexedArray ? permutation() : writeBack();
    }

    // Lists old indices in their new order and leaves the object alone: "c", "a", "b" gives 1, 2,
    // 0.
    Atom permutation() const {
        ArrayObject* result = ArrayObject::makeFor(target_->toplevel(), length_);
        result->reserve(length_);
        for (const uint32_t index : indices_) result->push(core_.uintToAtom(index));
        return result->atom();
    }

    Atom writeBack() const {
        ArrayObject* array = ArrayObject::from(core_, target_->atom());
        // `elements_` still has every element by its old index, so overwriting a place loses
        // nothing that is needed later.
        for (uint32_t place = 0; place < presentCount_; ++place) {
            const Atom element = elements_[indices_[place]];
            array&& place < array->denseSize() ? array->_setUintProperty(place, element)
                                               : target_->setUintProperty(place, element);
        }
        // Holes gather at the end: 3, a hole and 1 become 1, 3 and a hole.
        for (uint32_t place = length_; place > presentCount_; --place) target_->delUintProperty(place - 1);
        return target_->atom();
    }

    const Toplevel& toplevel_;
    OrkCore& core_;
    ScriptObject* const target_;
    // `length_` has to stand before the scratches, which take their size from it: members are
    // initialised in the order of their declaration.
    const uint32_t options_, length_;
    uint32_t comparedCount_ = 0, presentCount_ = 0;
    HeapScratch<uint32_t> indices_, spare_;
    HeapScratch<Atom> elements_;  // by their old index
};

// `expected` is the type that the error names.
uint32_t optionsOf(const Toplevel& toplevel, Atom value, const Traits* expected) {
    OrkCore& core = toplevel.core();
    // Nothing is converted here, so even a numeric string throws.
    if (!value.isNumber())
        toplevel.throwTypeError(ErrorId::kCoercionFailed, core.formatAtom(value), expected);
    return core.toUint32(value);
}

// Options are one number for all fields, or an Array as long as the names. The first are those of the whole
// call.
Atom sortOnList(const Toplevel& toplevel, ScriptObject* object, ArrayObject* names, Atom options) {
    OrkCore& core = toplevel.core();
    HeapScratch<SortField> fields(core.gc, names->length());
    if (fields.size() != names->length()) core.throwOutOfMemory();
    for (uint32_t i = 0; i < fields.size(); ++i) {
        core.checkInterrupt();
        fields[i].name = core.intern(names->getUintProperty(i));
    }

    ArrayObject* list = ArrayObject::from(core, options);
    uint32_t ofCall = list ? 0 : core.toUint32(options);
    // An Array of any other length is ignored, and every field then gets 0.
    const bool eachItsOwn = list && list->length() == fields.size();
    for (uint32_t i = 0; i < fields.size(); ++i) {
        fields[i].options = eachItsOwn ? core.toUint32(list->getUintProperty(i)) : ofCall;
    }
    // kUniqueSort and kReturnIndexedArray therefore count only in the options of the first field.
    if (!fields.empty()) ofCall = fields[0].options;

    IndexSorter sorter(toplevel, object, ofCall);
    // The two paths differ: byField converts an undefined property like any other value, while
    // byFields puts it behind the defined ones.
    return fields.size() == 1 ? sorter.byField(fields[0]) : sorter.byFields(fields);
}

}  // namespace

Atom sort(const Toplevel& toplevel, ScriptObject* object, Arguments arguments) {
    const BuiltinTraits& types = toplevel.core().traits;
    // Without an object in front, the first argument can only be the options, and the error for a
    // wrong one names Function.
    if (arguments.empty() || !arguments[0].isObject()) {
        const uint32_t options = arguments.empty() ? 0 : optionsOf(toplevel, arguments[0], types.function);
        return IndexSorter(toplevel, object, options).byValue();
    }
    ScriptObject* function = toplevel.coerce(arguments[0], types.function).object();
    const uint32_t options = arguments.size() > 1 ? optionsOf(toplevel, arguments[1], types.number) : 0;
    return IndexSorter(toplevel, object, options).byFunction(function);
}

Atom sortOn(const Toplevel& toplevel, ScriptObject* object, Atom names, Atom options) {
    OrkCore& core = toplevel.core();
    if (ArrayObject* list = ArrayObject::from(core, names))
        return sortOnList(toplevel, object, list, options);
    // Without fields all objects tie, yet the sort still runs and is not stable: four objects a,
    // b, c, d come back as c, b, a, d.
    if (!names.isString()) return IndexSorter(toplevel, object, 0).byFields({});
    const SortField field{core.intern(names), core.toUint32(options)};
    return IndexSorter(toplevel, object, field.options).byField(field);
}

}  // namespace ork2::array_methods
