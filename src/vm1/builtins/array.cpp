/*
 * Implements the script class for arrays: making, changing, copying, joining and sorting. Scripts
 * reach the methods through a table of numbers, and most of them need an object as this. Several
 * changes first try to move plain elements at once, and go through the elements one by one if that
 * is refused. Sorting takes a snapshot, orders indices into it, and touches the array only at the
 * end. Several loops whose length a script can choose watch the time limit and may stop early.
 */
#include <algorithm>
#include <bit>
#include <memory>
#include <numeric>
#include <string>
#include <vector>

#include "foundation/numbers.h"
#include "foundation/strings/char_buffer.h"
#include "foundation/strings/letter_case.h"
#include "foundation/strings/utf.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "security/scoped_context.h"
#include "vm1/builtins/native_call.h"
#include "vm1/object/lent_classes.h"
#include "vm1/ork1_machine.h"

// Array. Its methods work on every object that has a length.
namespace {

using Order = Ork1Object::Order;

// --- What the methods share

Ork1Atom elementOf(Ork1Object* object, int32_t i) {
    Ork1Atom value;
    object->getElement(i, &value);
    return value;
}

// An argument passed as undefined counts as left out, so slice(1, undefined) runs to the end.
bool isGiven(Ork1NativeCall& call, uint32_t i) {
    return !call.argument(i).isUndefined();
}

int32_t integerArgument(Ork1NativeCall& call, uint32_t i, int32_t otherwise) {
    return isGiven(call, i) ? call.machine().toInt32(call.arguments[i]) : otherwise;
}

// A position from the start or, below 0, from the end.
int32_t clampPosition(int32_t position, int32_t length) {
    // With length 5, -2 gives 3, -9 gives 0 and 8 gives 5. The sum has 64 bits, as a very low
    // position and a negative length would overflow 32.
    return position < 0 ? int32_t(std::max<int64_t>(int64_t{position} + length, 0))
                        : std::min(position, length);
}

// At once, if nobody has a say. `from` keeps the values alive meanwhile.
bool appendToPlainArray(Ork1Machine& machine, Ork1Object* from, int32_t first, int32_t end, Ork1Object* to) {
    const Ork1Property* const length = from->findProperty(machine.names.length);
    // The length has to be a stored integer that reaches `end`. An object with length 1000000 and
    // three members is refused too, or it would fill a list with a million atoms.
    if (!length || length->value.get().tag() != Ork1Atom::kInteger || end > length->value.get().integer() ||
        uint32_t(end - first) > from->count)  // it has a length, but few elements
        return false;
    std::vector<Ork1Atom> values;
    values.reserve(size_t(end - first));
    for (int32_t i = first; i < end; ++i) {
        const Ork1Property* const record = from->findElement(i);
        values.push_back(record ? record->value.get().plain() : Ork1Atom::undefined());
    }
    // Removing nothing at the end appends. The caller starts over after false, so a refused splice
    // must leave `to` as it was.
    return to->splicePlainArray(to->getLength(), 0, values, Order::kRising);
}

// To a new array: what its prototypes say of new members is for those that scripts put there.
void appendElements(Ork1Machine& machine, Ork1Object* from, int32_t first, int32_t end, Ork1Object* to,
                    uint16_t putFlags = kNoInheritedSetter) {
    // It looks at all that `to` holds, which must be worth it.
    constexpr int32_t kSeveral = 4;
    // With 100 members in `to`, 25 new elements are enough to try; with 10 members, 4 are.
    if (end - first >= kSeveral && uint32_t(end - first) >= to->count / 4 &&
        appendToPlainArray(machine, from, first, end, to))
        return;
    // If time runs out, `to` keeps the elements copied so far.
    for (int32_t i = first; i < end && !machine.isOutOfTime(); ++i)
        to->arrayPush(elementOf(from, i), putFlags);
}

// Makes a table entry of a method that needs an object. For any other this the method is not
// called and the result stays untouched.
template <void (*method)(Ork1NativeCall& call, Ork1Object* array)>
void onArray(Ork1NativeCall& call) {
    if (call.thisValue.isObject()) method(call, call.thisValue.object());
}

// --- Making and changing

void construct(Ork1NativeCall& call) {
    // With new, the object is already there as this; a plain call makes an array and returns it.
    Ork1Object* array = call.construct && call.thisValue.isObject() ? call.thisValue.object() : nullptr;
    if (!call.construct) {
        array = call.machine().newArray();
        if (array) call.result = Ork1Atom::rawObject(array);
    }
    if (!array) return;
    // concat() and sortOn() go by this kind to tell arrays from other objects.
    array->kind = kArrayObject;
    // A single number is a length: Array(3) has length 3, while Array(3, 4) and Array("3") hold
    // their arguments.
    if (call.argumentCount == 1 && call.arguments[0].isNumber()) {
        array->setLength(call.machine().toInt32(call.arguments[0]), true);
        return;
    }
    array->setLength(0, true);
    for (uint32_t i = 0; i < call.argumentCount; ++i) array->arrayPush(call.arguments[i]);
}

void push(Ork1NativeCall& call, Ork1Object* array) {
    for (uint32_t i = 0; i < call.argumentCount; ++i) array->arrayPush(call.arguments[i]);
    call.result = call.machine().integer(array->getLength());
}

void pop(Ork1NativeCall& call, Ork1Object* array) {
    array->arrayPop(&call.result);
}

void shift(Ork1NativeCall& call, Ork1Object* array) {
    // Read before the rest moves down over it.
    array->getElement(0, &call.result);
    if (!array->splicePlainArray(0, 1, {}, Order::kRising)) array->shiftElements(-1);
}

void unshift(Ork1NativeCall& call, Ork1Object* array) {
    const std::span added(call.arguments, call.argumentCount);
    if (!added.empty() && !array->splicePlainArray(0, 0, added, Order::kMovedFallingThenNew)) {
        // With two new elements, the old element 0 moves to place 2, which leaves places 0 and 1
        // free.
        array->shiftElements(int32_t(added.size()));
        for (uint32_t i = 0; i < added.size(); ++i) array->setElement(int32_t(i), added[i]);
    }
    call.result = call.machine().integer(array->getLength());
}

void reverse(Ork1NativeCall& call, Ork1Object* array) {
    call.result = call.thisValue;
    const int32_t length = std::max(array->getLength(), 0);
    // Pairs are exchanged from the ends inwards, and the middle one of an odd number stays. If
    // time runs out, the outer pairs are exchanged and the inner ones are not.
    for (int32_t i = 0, j = length - 1; i < j && !call.machine().isOutOfTime(); ++i, --j) {
        const Ork1Atom first = elementOf(array, i), last = elementOf(array, j);
        array->setElement(i, last);
        array->setElement(j, first);
    }
}

// --- Parts and texts

Ork1Object* newListFrom(Ork1Machine& machine, const Ork1Object& array) {
    // The array is made while these rights hold, which come from the source array and end with the
    // return.
    const CalleeRights rights(machine.player, ownerOfParts(array));
    return machine.newArray();
}

void concat(Ork1NativeCall& call, Ork1Object* array) {
    Ork1Machine& machine = call.machine();
    Ork1Object* joined = newListFrom(machine, *array);
    if (!joined) return;
    call.result = Ork1Atom::rawObject(joined);
    appendElements(machine, array, 0, array->getLength(), joined);
    for (uint32_t i = 0; i < call.argumentCount; ++i) {
        const Ork1Atom value = call.arguments[i].plain();
        // Arrays are spread by one level: the argument [1, [2]] adds 1 and the array [2]. Another
        // object is added as one value, even if it has a length.
        if (value.isObject() && value.object()->kind == kArrayObject) {
            appendElements(machine, value.object(), 0, value.object()->getLength(), joined);
        } else {
            joined->arrayPush(value, kNoInheritedSetter);
        }
    }
}

void slice(Ork1NativeCall& call, Ork1Object* array) {
    const int32_t length = array->getLength();
    // Of 5 elements, slice(-2) copies places 3 and 4. A start behind the end, as in slice(4, 2),
    // gives an empty array.
    const int32_t start = clampPosition(integerArgument(call, 0, 0), length);
    const int32_t end = clampPosition(integerArgument(call, 1, length), length);
    Ork1Object* part = newListFrom(call.machine(), *array);
    if (!part) return;
    call.result = Ork1Atom::rawObject(part);
    appendElements(call.machine(), array, start, end, part);
}

void splice(Ork1NativeCall& call, Ork1Object* array) {
    // splice(1) removes all from place 1 on, but splice(1, undefined) does nothing and gives no
    // result.
    if (!isGiven(call, 0) || (call.argumentCount > 1 && !isGiven(call, 1))) return;
    Ork1Machine& machine = call.machine();
    const int32_t length = array->getLength();
    const int32_t start = clampPosition(machine.toInt32(call.arguments[0]), length);
    const int32_t count = integerArgument(call, 1, length - start);
    if (count < 0) return;
    // With length 5, start 3 and count 9, the end is 3 + 2 = 5. Taking the smaller first also
    // keeps a huge count from overflowing the sum.
    const int32_t end = start + std::min(count, length - start);

    Ork1Object* removed = newListFrom(machine, *array);
    if (!removed) return;
    appendElements(machine, array, start, end, removed);
    call.result = Ork1Atom::rawObject(removed);
    // The arguments from the third on. With a single argument the offset is 1, as a span cannot
    // begin past its end.
    const auto added =
        std::span(call.arguments, call.argumentCount).subspan(std::min(call.argumentCount, 2u));
    // Converting the arguments may have changed the length.
    if (array->getLength() == length && array->splicePlainArray(start, end - start, added, Order::kRising))
        return;

    // What stays is gathered first, with the new elements in between: splice(1, 2, 9) on [1, 2, 3,
    // 4] gathers 1, then 9, then 4. Only then is the array emptied and filled again.
    Ork1Object* kept = machine.newArray();
    if (!kept) return;
    appendElements(machine, array, 0, start, kept);
    for (const Ork1Atom value : added) kept->arrayPush(value);
    appendElements(machine, array, end, length, kept);
    array->setLength(0);
    // No flags here: the array belongs to the script, so inherited setters have their say.
    appendElements(machine, kept, 0, kept->getLength(), array, 0);
}

// Without a separator: a comma.
void joinWith(Ork1NativeCall& call, Ork1Object* array, Ork1String* separator) {
    Ork1Machine& machine = call.machine();
    std::u16string text;
    auto append = [&](Ork1String* part) {
        const char16_t* units = part->chars();
        // A part that would make the text too long is left out, and the script is aborted.
        if (text.size() + part->length() > Ork1String::kMaxLength) {
            call.player.scriptRun.abortScripts = true;
        } else {
            text.append(units, part->length());
        }
    };
    // The length is asked for in each turn, because turning an element into text may run a script
    // that changes the array.
    for (int32_t i = 0; i < array->getLength() && !machine.isOutOfTime(); ++i) {
        if (i) separator ? append(separator) : text.push_back(u',');
        append(machine.toString(elementOf(array, i)));
    }
    call.result = Ork1Atom::string(Ork1String::fromUtf16(call.player, text.c_str(), machine.version()));
}

void join(Ork1NativeCall& call, Ork1Object* array) {
    // Here an argument of undefined does count and becomes the separator as text. Only a call
    // without arguments takes the comma.
    joinWith(call, array, call.argumentCount ? call.machine().toString(call.arguments[0]) : nullptr);
}

void toString(Ork1NativeCall& call, Ork1Object* array) {
    joinWith(call, array, nullptr);
}

// --- Sorting

enum SortFlag : uint32_t {
    // Bits to be combined: 18 is kNumeric with kDescending.
    kCaseInsensitive = 1,
    kDescending = 2,
    kUniqueSort = 4,
    kReturnIndexedArray = 8,
    kNumeric = 16
};

// One name to sort by, with rules of its own. Its flags may hold kDescending, which turns the
// result for this field alone.
struct SortField {
    Ork1Atom name;
    uint32_t flags = 0;
};

// As utf16Compare() does with copies in capitals.
int compareInCapitals(const char16_t* a, const char16_t* b) {
    // Capitals are looked up only where the units differ: "a" against "B" gives 65 - 66 = -1.
    // Equal units that are zero end both texts and give 0.
    for (;; ++a, ++b) {
        const int difference = *a == *b ? 0 : upperCaseOf(*a) - upperCaseOf(*b);
        if (difference || !*a) return difference;
    }
}

// Sorts a snapshot of the elements, so a comparison function may change the array meanwhile.
class Sorter {
  public:
    Sorter(Ork1NativeCall& call, Ork1Object* array)
        : machine_(call.machine()),
          call_(call),
          array_(array),
          count_(uint32_t(std::max(array->getLength(), 0))) {
        constexpr uint32_t kMost = 1u << 26;
        // Such an array is treated as empty, as it is when memory runs out below: run() then
        // changes no element.
        if (!count_ || count_ > kMost) {
            count_ = 0;
            return;
        }
        values_ = static_cast<Ork1Atom*>(call.player.gc->calloc(count_, sizeof(Ork1Atom), GC::kRecord));
        if (!values_) {
            count_ = 0;
            return;
        }
        order_.resize(count_);
        std::iota(order_.begin(), order_.end(), 0u);
        for (uint32_t i = 0; i < count_; ++i) {
            Ork1Property* record = array->findElement(int32_t(i));
            // A missing element takes part as undefined.
            storeAtom(&values_[i], record ? record->value.get().plain() : Ork1Atom::undefined());
        }
    }
    ~Sorter() { GC::free(values_); }

    Ork1Object* comparator = nullptr;
    uint32_t flags = 0;  // without kDescending but in fields
    bool descending = false;
    bool byFields = false;
    SortField* fields = nullptr;  // collected; kept by the caller
    uint32_t fieldCount = 0;

    // Tries the cheapest way first: by keys, then quickSort(), and by ranks if that gave up.
    // Whichever it is leaves its outcome in order_.
    void run() {
        if (!sortByKeys() && !quickSort()) sortByRanks();
        // The whole order is turned round, so elements that compare equal change places too.
        if (descending) std::reverse(order_.begin(), order_.end());
        // After sorting, equal elements stand side by side. If there are any, the array stays
        // unsorted and the result is 0.
        if ((flags & kUniqueSort) && hasEqualNeighbours()) {
            call_.result = Ork1Atom::smallInteger(0);
        } else if (flags & kReturnIndexedArray) {
            Ork1Object* indices = machine_.newArray(count_);
            if (!indices) return;
            // For [20, 30, 10] this gives [2, 0, 1], the places in the array, which itself stays
            // unsorted.
            for (uint32_t index : order_) indices->arrayPush(machine_.integer(index));
            call_.result = Ork1Atom::rawObject(indices);
        } else {
            for (uint32_t i = 0; i < count_; ++i) {
                // The values come from the snapshot, so no write can spoil a later one. Elements
                // already in place are not written.
                if (order_[i] != i) array_->setElement(int32_t(i), values_[order_[i]]);
            }
            call_.result = call_.thisValue;
        }
    }

  private:
    // --- Comparisons: above 0 when a comes after b

    double compare(Ork1Atom a, Ork1Atom b) {
        if (!comparator) return compareBuiltIn(a, b);
        // Once time is up, all pairs count as equal, and the loops end without further calls.
        if (machine_.isOutOfTime()) return 0;
        // The last argument goes first, so the function gets a and then b.
        machine_.operandStack.push(b);
        machine_.operandStack.push(a);
        return machine_.toNumber(machine_.callWithStack(comparator, nullptr, 2));
    }

    // Elements that are equal or in order take n * n comparisons, so each of them counts for the time limit.
    double compareBuiltIn(Ork1Atom a, Ork1Atom b) {
        if (machine_.isOutOfTime()) return 0;
        return byFields ? compareFields(a, b) : compareValues(a, b, flags);
    }

    double compareValues(Ork1Atom a, Ork1Atom b, uint32_t rules) {
        const int sign = rules & kDescending ? -1 : 1;
        // Both have to be numbers: 10 and the text "9" are compared as texts even with kNumeric,
        // and "10" comes first. NaN is neither above nor below, so it equals every number.
        if ((rules & kNumeric) && a.isNumber() && b.isNumber()) {
            const double x = a.number(), y = b.number();
            return x > y ? sign : x < y ? -sign : 0;
        }
        Ork1String *first = machine_.toString(a), *second = machine_.toString(b);
        const auto compareTexts = rules & kCaseInsensitive ? compareInCapitals : utf16Compare;
        return compareTexts(first->chars(), second->chars()) * sign;
    }

    double compareFields(Ork1Atom a, Ork1Atom b) {
        // Something that is no object has no fields, so the two are compared whole, by the rules
        // of the first field.
        if (!a.isObject() || !b.isObject()) return compareValues(a, b, fieldCount ? fields[0].flags : flags);
        for (uint32_t i = 0; i < fieldCount; ++i) {
            Ork1Property* first = a.object()->findProperty(fields[i].name);
            const Ork1Atom x = first ? first->value.get().plain() : Ork1Atom::undefined();
            Ork1Property* second = b.object()->findProperty(fields[i].name);
            const Ork1Atom y = second ? second->value.get().plain() : Ork1Atom::undefined();
            // A field that neither object has decides nothing. If one has it, it is compared with
            // undefined.
            const double result = first || second ? compareValues(x, y, fields[i].flags) : 0;
            if (result != 0) return result;
        }
        return 0;
    }

    bool hasEqualNeighbours() {
        for (uint32_t i = 1; i < count_; ++i) {
            // The built-in comparison decides here even when a function did the sorting.
            if (compareBuiltIn(values_[order_[i - 1]], values_[order_[i]]) == 0) return true;
        }
        return false;
    }

    // --- Sorting

    // Numbers that all differ come out the same whatever way they are sorted, so the fast one serves.
    bool sortByKeys() {
        if (comparator || byFields || !(flags & kNumeric)) return false;
        std::vector<std::pair<double, uint32_t>> keys;
        for (uint32_t i = 0; i < count_; ++i) {
            // Only numbers will do, and std::sort needs a consistent order, which NaN does not
            // have.
            if (!values_[i].isNumber() || isNaN(values_[i].number())) return false;
            keys.emplace_back(values_[i].number(), i);
        }
        std::sort(keys.begin(), keys.end());
        // Here equal numbers stand by index, as the pairs compare that way, but quickSort() may
        // leave them otherwise. So [3, 1, 3] is refused.
        for (uint32_t i = 1; i < count_; ++i) {
            if (keys[i - 1].first == keys[i].first) return false;
        }
        for (uint32_t i = 0; i < count_; ++i) order_[i] = keys[i].second;
        return true;
    }

    bool isAfter(uint32_t a, uint32_t b) { return compare(values_[a], values_[b]) > 0; }

    // Well above what shuffled elements take. Small arrays are never given up.
    int64_t mostSteps() const {
        constexpr int64_t kSmall = 64, kPerElementAndLevel = 2;
        // For 1000 elements this is 2 * 1000 * 10 = 20000, since 1000 has 10 bits.
        return count_ <= kSmall ? INT64_MAX : kPerElementAndLevel * count_ * std::bit_width(count_);
    }

    // The order of elements that compare equal follows from these very steps. False: it gave up, as elements
    // that are equal or in order already would take the square of their number.
    bool quickSort() {
        int64_t steps = mostSteps();
        const auto after = [this](uint32_t a, uint32_t b) { return isAfter(a, b); };
        // A list of open ranges takes the place of recursion, so an unlucky order cannot use up
        // the call stack.
        std::vector<std::pair<int64_t, int64_t>> ranges{{0, int64_t{count_} - 1}};
        while (!ranges.empty() && !machine_.player.scriptRun.abortScripts) {
            const auto [low, high] = ranges.back();
            ranges.pop_back();
            if (low >= high) continue;
            if (high == low + 1) {
                if (isAfter(order_[low], order_[high])) std::swap(order_[low], order_[high]);
                continue;
            }
            // Each partition costs the length of its range. With 1000 elements already in order,
            // these are 999, 998 and so on, and the 21st exceeds the 20000 of mostSteps().
            if ((steps -= high - low) < 0) return false;
            const int64_t middle = partition(after, low, high);
            // The lower range is pushed last and so taken first. A comparison function can notice
            // the order of its calls.
            ranges.push_back({middle + 1, high});
            ranges.push_back({low, middle - 1});  // first
        }
        return true;
    }

    // Splits a range around its first element, the pivot, and returns where that ends up. What
    // comes before it goes below, the rest above, equal elements included. For 2, 3, 1 the 3 and 1
    // are exchanged, then 2 and 1, which gives 1, 2, 3 and place 1.
    template <typename IsAfter>
    int64_t partition(IsAfter isAfter, int64_t low, int64_t high) {
        const uint32_t pivot = order_[low];
        int64_t i = low + 1, j = high;
        for (bool swapped = false;; swapped = true) {
            const int64_t oldI = i, oldJ = j;
            while (i < j && isAfter(pivot, order_[i])) ++i;
            while (j > low && !isAfter(pivot, order_[j])) --j;
            if (j <= i) break;
            std::swap(order_[i], order_[j]);
            // A function that contradicts itself would swap the same two for ever.
            if (swapped && i == oldI && j == oldJ) ++i, --j;
        }
        // j is at the last element that belongs before the pivot, or at `low` if there is none,
        // and then nothing moves.
        std::swap(order_[low], order_[j]);
        return j;
    }

    // To the same order as quickSort(): merging finds each element's rank, and the same steps with ranks need
    // no more of the costly comparisons.
    void sortByRanks() {
        // quickSort() may have left its work half done. Where equal elements end depends on the
        // order at the start, so this goes back to it.
        std::iota(order_.begin(), order_.end(), 0u);
        const std::vector<uint32_t> sorted = merged();
        std::vector<uint32_t> ranks(count_);  // by element
        bool equalIsAfter = false;  // some functions answer that each of two equal elements is greater
        for (uint32_t i = 1; i < count_; ++i) {
            // Asked both ways, as a function may contradict itself. Only a clear rise begins a new
            // rank: 5, 5, 7 get 0, 0, 1.
            const bool rises = isAfter(sorted[i], sorted[i - 1]), falls = isAfter(sorted[i - 1], sorted[i]);
            ranks[sorted[i]] = ranks[sorted[i - 1]] + (rises && !falls);
            equalIsAfter |= rises && falls;
        }
        // The last rank gets this high only if every step rose. Then there are no ties, and the
        // merged order is the answer.
        if (ranks[sorted.back()] == count_ - 1) {  // all differ
            order_ = sorted;
            return;
        }
        // Stands in for isAfter(). Ties follow what the function said of equal neighbours, so that
        // partition() takes the same path as it would with the function.
        const auto after = [&](uint32_t a, uint32_t b) {
            return ranks[a] > ranks[b] || (equalIsAfter && ranks[a] == ranks[b]);
        };
        std::vector<std::pair<int64_t, int64_t>> ranges{{0, int64_t{count_} - 1}};
        while (!ranges.empty()) {
            // The elements in a range have, in some order, the ranks of sorted[low] to
            // sorted[high]. The test below relies on this.
            auto [low, high] = ranges.back();
            ranges.pop_back();
            // What belongs first in its range stays there, and nothing else moves.
            while (low < high && ranks[order_[low]] == ranks[sorted[low]] &&
                   !after(order_[low], sorted[low + 1])) {
                // A partition would go through the whole range just to split off this one element,
                // so elements in order now cost one step each.
                ++low;
            }
            if (low >= high) continue;
            // The length of the range is handed over at once, as partition() does not look at the
            // time here. After this return order_ still has each index once, so no element is
            // lost.
            if (machine_.isOutOfTime(uint32_t(high - low))) return;
            const int64_t middle = partition(after, low, high);
            ranges.push_back({middle + 1, high});
            ranges.push_back({low, middle - 1});
        }
    }

    // The elements' numbers, sorted; equal elements keep their places.
    std::vector<uint32_t> merged() {
        std::vector<uint32_t> from = order_, to(count_);
        // Asks whether a is after b the other way round, so equal elements give false and
        // std::merge() takes the one from the first run.
        const auto before = [this](uint32_t a, uint32_t b) { return isAfter(b, a); };
        // Runs of 1, 2, 4 and more are merged in pairs, and the two lists change roles after each
        // pass. With 5 elements and width 2, the run at 4 has an empty partner and is just copied.
        for (size_t width = 1; width < from.size(); width *= 2) {
            for (size_t low = 0; low < from.size(); low += 2 * width) {
                const auto first = from.begin() + std::ptrdiff_t(low);
                const auto middle = from.begin() + std::ptrdiff_t(std::min(low + width, from.size()));
                const auto last = from.begin() + std::ptrdiff_t(std::min(low + 2 * width, from.size()));
                std::merge(first, middle, middle, last, to.begin() + std::ptrdiff_t(low), before);
            }
            from.swap(to);
        }
        return from;
    }

    Ork1Machine& machine_;
    Ork1NativeCall& call_;
    Ork1Object* const array_;
    uint32_t count_;
    Ork1Atom* values_ = nullptr;  // collected
    // Indices into values_. It holds each number from 0 to count_ - 1 once, whichever way the
    // sorting goes.
    std::vector<uint32_t> order_;
};

void sort(Ork1NativeCall& call, Ork1Object* array) {
    Sorter sorter(call, array);
    uint32_t flags = 0;
    if (call.argumentCount) {
        const Ork1Atom how = call.arguments[0].plain();
        if (how.isObject()) {
            // Flags may still follow as the second argument.
            sorter.comparator = how.object();
        } else if (how.isNumber()) {
            flags = uint32_t(truncToInt(how.number()));
        } else {
            // Anything else, undefined included, leaves the array unsorted and sets no result.
            return;
        }
        const Ork1Atom more = call.argument(1).plain();
        if (more.isNumber()) flags = uint32_t(truncToInt(more.number()));
    }
    // Kept apart from the other flags, because run() turns the finished order round. Left in, it
    // would turn each comparison as well, and the two would cancel.
    sorter.descending = flags & kDescending;
    sorter.flags = flags & ~kDescending;
    sorter.run();
}

void sortOn(Ork1NativeCall& call, Ork1Object* array) {
    if (!call.argumentCount) return;
    Ork1Machine& machine = call.machine();
    const Ork1Atom names = call.arguments[0].plain(), how = call.argument(1).plain();
    const bool isList = names.isObject() && names.object()->kind == kArrayObject;
    // A list gives up to 1024 fields and a single name gives one. An object that is no array gives
    // none, and then objects all compare equal.
    const uint32_t count =
        isList ? uint32_t(std::clamp(names.object()->getLength(), 0, 1024)) : !names.isObject();

    Sorter sorter(call, array);
    sorter.byFields = true;
    sorter.fieldCount = count;
    auto* fields = static_cast<SortField*>(
        count ? call.player.gc->calloc(count, sizeof(SortField), GC::kRecord) : nullptr);
    if (count && !fields) return;
    // The sorter only points to the fields, so they are kept here until it has run.
    GCKeep keep(fields);
    sorter.fields = fields;
    // Flags in an array need to match the fields in number. Otherwise they are ignored and
    // `common` is 0.
    const bool flagsEach = isList && how.isObject() && how.object()->kind == kArrayObject &&
                           how.object()->getLength() == int32_t(count);
    // Beside a list, whatever is no object is converted to flags; beside a single name, only a
    // number is taken.
    const bool flagsForAll =
        isList ? call.argumentCount > 1 && !how.isObject() : !names.isObject() && how.isNumber();
    const uint32_t common = flagsForAll ? uint32_t(machine.toInt32(how)) : 0;
    for (uint32_t i = 0; i < count; ++i) {
        storeAtom(&fields[i].name, machine.toName(isList ? elementOf(names.object(), int32_t(i)) : names));
        // Flags of its own may keep kDescending for that field. The common one is taken out, as it
        // turns the whole order in run().
        fields[i].flags = flagsEach ? uint32_t(machine.toInt32(elementOf(how.object(), int32_t(i))))
                                    : common & ~kDescending;
    }
    sorter.descending = common & kDescending;
    // With flags for each field, those of the first also say whether the call wants unique
    // elements or indices.
    sorter.flags = (flagsEach && count ? fields[0].flags : common) & ~kDescending;
    sorter.run();
}

// construct stands without onArray, because it also has to work when this is no object.
constexpr Ork1NativeMethod kMethods[] = {
    {0, construct},        {1, onArray<push>},     {2, onArray<pop>},   {3, onArray<concat>},
    {4, onArray<shift>},   {5, onArray<unshift>},  {6, onArray<slice>}, {7, onArray<join>},
    {8, onArray<splice>},  {9, onArray<toString>}, {10, onArray<sort>}, {11, onArray<reverse>},
    {12, onArray<sortOn>},
};

}  // namespace

const Ork1NativeClass arrayClass{252, kMethods};
