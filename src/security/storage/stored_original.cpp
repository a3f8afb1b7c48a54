/*
 * Lets a machine work in AMF0 on the members of an AMF3 file without losing what AMF0 cannot
 * express. The constructor writes the members in AMF0, setShown() links the machine's objects to
 * the stored nodes and to how they were first shown, and withChanges() compares a later image with
 * that first one. If the bytes differ, Merge builds new members from three sources: what is there
 * now, what was shown and what was stored. setShown() must run before a merge, which reads shown_.
 */
#include "security/storage/stored_original.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <limits>
#include <unordered_set>
#include <utility>

#include "net/amf/ork2_markers.h"

using Kind = AmfValue::Kind;
using ork2::Amf3Marker;

namespace {

// The first machine gives dates no identity.
bool isMachineObject(const AmfValue& value) {
    // Values that fail this test, dates among them, are matched by their place and compared by
    // value instead of by identity.
    return value.isObject() && value.kind != Kind::kDate && value.kind != Kind::kHolder;
}

bool isSameSimpleValue(const AmfValue& a, const AmfValue& b) {
    // NaN is unequal to itself, so without the second test an untouched NaN would count as a
    // change.
    const bool isSameNumber = a.number == b.number || (std::isnan(a.number) && std::isnan(b.number));
    return a.kind == b.kind && a.isOn == b.isOn && isSameNumber && a.text == b.text;
}

std::string_view classNameOf(const AmfValue& value) {
    switch (value.kind) {
        case Kind::kBoolean:
            return "Boolean";
        case Kind::kString:
            return "String";
        case Kind::kDate:
            return "Date";
        case Kind::kXml:
            return "XML";
        case Kind::kArray:
            return "Array";
        case Kind::kObject:
            return value.text;
        default:
            return {};
    }
}

// Of an object or array that may not be there.
class Content {
  public:
    explicit Content(const AmfValue* value) : value_(value) {
        // If a name occurs twice, the last one wins.
        if (value && value->kind != Kind::kDictionary)
            for (const auto& [name, member] : value->members) members_[name] = member;
        if (value && value->kind == Kind::kDictionary) {
            // A dictionary holds keys and values in turn, and its string keys stand in for member
            // names. Of the elements "a", 1, object, 2, only "a" can be found here, with the value
            // 1.
            for (size_t i = 0; i + 1 < value->elements.size(); i += 2) {
                if (value->elements[i]->kind == Kind::kString)
                    members_[value->elements[i]->text] = value->elements[i + 1];
            }
        }
    }
    const AmfValue* member(std::string_view name) const {
        const auto found = members_.find(name);
        return found == members_.end() ? nullptr : found->second;
    }
    const AmfValue* element(size_t index) const {
        // Beyond the end there is no counterpart, so an element that was appended counts as new.
        return value_ && index < value_->elements.size() ? value_->elements[index] : nullptr;
    }

  private:
    const AmfValue* const value_;
    std::unordered_map<std::string_view, const AmfValue*> members_;
};

// The bytes of a vector with these elements. Nothing: they are none of its kind.
template <class Number>
std::optional<std::string> numbersOf(const AmfValue& array) {
    AmfDataWriter out;
    for (const AmfValue* each : array.elements) {
        const double number = each->number;
        using Limits = std::numeric_limits<Number>;
        // For int32_t, 3 fits, but 3.5 and 2147483648 do not; the latter fits uint32_t. NaN fails
        // the comparisons and fits neither.
        const bool fits =
            std::is_floating_point_v<Number> ||
            (number >= Limits::lowest() && number <= Limits::max() && number == std::trunc(number));
        if (each->kind != Kind::kNumber || !fits) return std::nullopt;
        if constexpr (std::is_floating_point_v<Number>) {
            out.writeDouble(number);
        } else {
            // The step through Number matters for negative values, as converting a negative double
            // straight to uint32_t is undefined. So -1 becomes int32_t -1 and then 4294967295.
            out.writeU32(uint32_t(Number(number)));
        }
    }
    return std::string(asText(out.bytes));
}

std::optional<std::string> numbersOf(const AmfValue& array, Amf3Marker vector) {
    // A vector has no room for named members, so an array that has got some must stay an array.
    if (!array.members.empty()) return std::nullopt;
    return vector == Amf3Marker::kIntVector    ? numbersOf<int32_t>(array)
           : vector == Amf3Marker::kUintVector ? numbersOf<uint32_t>(array)
                                               : numbersOf<double>(array);
}

}  // namespace

// stored_ reads from the copy in data_, not from the argument, so data_ must be declared before
// it. If the members cannot be written in AMF0, inAmf0_ is empty.
StoredOriginal::StoredOriginal(std::span<const uint8_t> data)
    : data_(data.begin(), data.end()), stored_(data_) {
    inAmf0_ = storedData(stored_.all, false, &readNodes_).value_or(std::vector<uint8_t>());
}

// Both lists go by object number: read[i] was made from readNodes_[i], and image.objects[i] is
// written as node i of shown_. The machine's object is the link between the two. An object that
// was read but is not in the image keeps a null `shown`.
void StoredOriginal::setShown(std::span<const void* const> read, const Image& image) {
    // The first holds the members, and is no value itself.
    for (size_t i = 1; i < std::min(read.size(), readNodes_.size()); ++i)
        known_.try_emplace(read[i], Known{readNodes_[i]});
    // shown_ reads from this copy, which must therefore be filled first and left alone afterwards.
    shownData_.assign(image.data.begin(), image.data.end());
    shown_ = std::make_unique<StoredMembers>(shownData_);
    for (size_t i = 0; i < std::min(image.objects.size(), shown_->objects().size()); ++i) {
        const auto known = known_.find(image.objects[i]);
        if (known != known_.end()) known->second.shown = shown_->objects()[i];
    }
}

// --- Merging

// Objects are made first and filled later: what they hold may lead back to them, and lie deep.
class StoredOriginal::Merge {
  public:
    Merge(const StoredOriginal& original, const StoredMembers& now, const Image& image)
        : original_(original), now_(now) {
        const size_t count = std::min(now.objects().size(), image.objects.size());
        for (size_t i = 0; i < count; ++i) {
            const void* const object = image.objects[i];
            const AmfValue* const node = now.objects()[i];
            objects_[node] = object;
            const auto known = original.known_.find(object);
            // Lets stored() find an object that the machine still holds, even if it has moved to
            // another place.
            if (known != original.known_.end()) shownBy_.try_emplace(known->second.stored, node);
        }
    }

    // A name that was shown but is gone now has been deleted and is left out. One that was neither
    // shown nor is there now is carried over from the file.
    std::vector<StoredMember> members() {
        std::vector<StoredMember> all;
        for (const StoredMember& each : now_.all) {
            const auto valueIn = [&](const StoredMembers& members) {
                const StoredMember* const found = members.find(each.name);
                return found ? found->value : nullptr;
            };
            all.push_back(each);
            all.back().value = valueOf(*each.value, valueIn(*original_.shown_), valueIn(original_.stored_));
        }
        for (const StoredMember& each : original_.stored_.all) {
            if (original_.shown_->find(each.name) || now_.find(each.name)) continue;
            all.push_back(each);
            all.back().value = stored(*each.value);
        }
        // fill() may queue more objects while it uses the front one; adding to the end of a deque
        // leaves references to its elements valid.
        for (; !open_.empty(); open_.pop_front()) fill(open_.front());
        // Has to wait until the queue is empty, because the elements of a vector get their kind
        // and class name only when they are filled.
        for (const auto& [vector, stored] : vectors_) {
            if (!isOfItsType(*vector, *stored)) vector->text = {};
        }
        return all;
    }

  private:
    struct Open {
        AmfValue& made;
        const AmfValue *now, *stored, *shown;
    };

    // A value of the machine, and what stands in the same place of what it has read.
    const AmfValue* valueOf(const AmfValue& now, const AmfValue* shown, const AmfValue* stored) {
        if (isMachineObject(now)) return objectOf(now);
        const bool isUnchanged = stored && shown && isSameSimpleValue(now, *shown);
        return isUnchanged ? this->stored(*stored) : &now;
    }

    const AmfValue* objectOf(const AmfValue& now) {
        const auto object = objects_.find(&now);
        // A node without a known machine object stands for itself, so its own address serves as
        // the key.
        const void* const key = object == objects_.end() ? static_cast<const void*>(&now) : object->second;
        const auto known = original_.known_.find(key);
        const bool isNew = known == original_.known_.end();
        return make(key, isNew ? Sources{&now} : Sources{&now, known->second.stored, known->second.shown});
    }

    // What the machine does not show, or shows as it was. Objects in it may be shown elsewhere.
    const AmfValue* stored(const AmfValue& value) {
        if (!value.isObject() || value.kind == Kind::kHolder) return &value;
        const auto shown = shownBy_.find(&value);
        // If the object is shown elsewhere, both places must lead to the same made value, or one
        // object would be written as two.
        return shown == shownBy_.end() ? make(&value, {nullptr, &value, nullptr}) : objectOf(*shown->second);
    }

    struct Sources {
        const AmfValue *now, *stored = nullptr, *shown = nullptr;
    };
    // Returns the value for the key at once, still empty, and queues it for fill(). It is entered
    // in made_ before its contents are looked at, so an object that contains itself finds its own
    // entry. A second call with the same key ignores its sources.
    const AmfValue* make(const void* key, const Sources& sources) {
        const auto [place, isNew] = made_.try_emplace(key, nullptr);
        if (!isNew) return place->second;
        AmfValue& value = values_.emplace_back();
        place->second = &value;
        open_.push_back({value, sources.now, sources.stored, sources.shown});
        return &value;
    }

    void fill(const Open& open) {
        const auto& [made, now, stored, shown] = open;
        if (!now) return copyStored(made, *stored);
        const Kind kind = stored ? stored->kind : now->kind;
        // Byte arrays are taken from the file, whatever the machine has in their place.
        if (kind == Kind::kBytes) return void(made = *stored);
        if (kind == Kind::kXml || kind == Kind::kXmlDocument) {
            const bool isUnchanged = shown && shown->text == now->text;
            made = isUnchanged ? *stored : *now;
            // Changed text still goes out as the stored one of the two XML kinds.
            made.kind = kind;
            return;
        }
        made.kind = now->kind;
        made.length = now->length;
        // An array has no class name of its own, so the name of a stored vector's type comes from
        // here.
        made.text = now->text.empty() && stored ? stored->text : now->text;
        const Content inStored(stored), inShown(shown);
        for (const auto& [name, value] : now->members) {
            const AmfValue *const before = inShown.member(name), *const source = inStored.member(name);
            // A member that was shown and is unchanged, but is not in the file, did not come from
            // the data and is not added to them. With x=0 shown and not stored, x=0 now is left
            // out, while x=1 is written.
            const bool isOfClass = stored && !source && before && isSameSimpleValue(*value, *before);
            if (!isOfClass) made.members.emplace_back(name, valueOf(*value, before, source));
        }
        for (size_t i = 0; i < now->elements.size(); ++i)
            made.elements.push_back(valueOf(*now->elements[i], inShown.element(i), inStored.element(i)));
        if (stored) keepKind(made, *stored, Content(now), inShown);
    }

    // Copies the node itself but sends its contents through stored(), so that changes to objects
    // deeper down are still picked up.
    void copyStored(AmfValue& made, const AmfValue& value) {
        made = value;
        for (auto& [name, member] : made.members) member = stored(*member);
        for (const AmfValue*& element : made.elements) element = stored(*element);
    }

    // `made` is as the machine has it: an object or an array.
    void keepKind(AmfValue& made, const AmfValue& value, const Content& inNow, const Content& inShown) {
        switch (value.kind) {
            case Kind::kNumberVector:
                if (auto numbers = numbersOf(made, Amf3Marker(value.marker))) {
                    // Must be taken before the next line replaces the elements.
                    const auto length = uint32_t(made.elements.size());
                    made = value;
                    made.length = length;
                    made.text = texts_.emplace_back(std::move(*numbers));
                }
                return;
            case Kind::kObjectVector:
                // With named members it stays the array that the machine has.
                if (!made.members.empty()) return;
                made.kind = value.kind;
                made.isOn = value.isOn;
                return void(vectors_.emplace_back(&made, &value));
            case Kind::kDictionary:
                return keepPairs(made, value);
            default:
                for (const auto& [name, member] : value.members) {
                    // Keeps what the machine never saw. A member that was shown and is missing now
                    // was deleted, and must not come back.
                    if (!inNow.member(name) && !inShown.member(name))
                        made.members.emplace_back(name, stored(*member));
                }
        }
    }

    // A vector takes what is of its class, or like what it has held.
    static bool isOfItsType(const AmfValue& vector, const AmfValue& stored) {
        if (vector.text.empty() || vector.text == "*") return true;
        std::unordered_set<std::string_view> known = {vector.text};
        for (const AmfValue* each : stored.elements) known.insert(classNameOf(*each));
        return std::ranges::all_of(vector.elements, [&](const AmfValue* each) {
            return each->kind == Kind::kNull || known.contains(classNameOf(*each));
        });
    }

    void keepPairs(AmfValue& made, const AmfValue& dictionary) {
        made.kind = dictionary.kind;
        made.isOn = dictionary.isOn;
        // Emptying the members while they become pairs keeps them from being written twice.
        for (const auto& [name, member] : std::exchange(made.members, {})) {
            AmfValue& key = values_.emplace_back(AmfValue{.kind = Kind::kString});
            key.text = texts_.emplace_back(name);
            made.elements.push_back(&key);
            made.elements.push_back(member);
        }
        for (size_t i = 0; i + 1 < dictionary.elements.size(); i += 2) {
            // String keys come from the machine's members alone, so a deleted one stays deleted.
            // Pairs with other keys are taken over from the file.
            if (dictionary.elements[i]->kind == Kind::kString) continue;
            made.elements.push_back(stored(*dictionary.elements[i]));
            made.elements.push_back(stored(*dictionary.elements[i + 1]));
        }
    }

    const StoredOriginal& original_;
    const StoredMembers& now_;
    std::unordered_map<const AmfValue*, const void*> objects_;      // of the machine, by their nodes in now_
    std::unordered_map<const AmfValue*, const AmfValue*> shownBy_;  // stored nodes by those in now_
    std::unordered_map<const void*, const AmfValue*> made_;
    std::deque<AmfValue> values_;
    std::deque<std::string> texts_;
    std::deque<Open> open_;
    std::vector<std::pair<AmfValue*, const AmfValue*>> vectors_;  // of objects, and what they were
};

// An unchanged image gives back the very bytes of the file or, if part of it was unreadable, the
// members that could be read. An image that cannot be read in full gives nothing, since its unread
// members would pass for deleted ones.
std::optional<std::vector<uint8_t>> StoredOriginal::withChanges(const Image& image) const {
    const bool isUnchanged = std::ranges::equal(image.data, shownData_);
    if (isUnchanged && isWhole()) return data_;
    if (isUnchanged) return storedData(stored_.all, true);
    const StoredMembers now(image.data);
    if (!now.isWhole) return std::nullopt;
    // The members point into `merge`, `now` and stored_, so all three must live until the data are
    // written.
    Merge merge(*this, now, image);
    return storedData(merge.members(), true);
}
