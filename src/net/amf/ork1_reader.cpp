/*
 * Decodes AMF0 values into objects of an `Ork1Machine`. `readValue` keeps a list of open
 * containers: `open` starts one, `beginMember` finds its next value, `store` puts a finished value
 * in and `finish` closes it. Objects and dates are listed apart, because reference numbers may or
 * may not count dates. Two caches, `names_` and `texts_`, save making the same short string again.
 * When the stream fails, the open containers are closed one by one and keep what they have so far.
 */
#include "net/amf/ork1_reader.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <string>
#include <utility>

#include "vm1/builtins/xml_node.h"
#include "vm1/ork1_machine.h"

using enum Amf0Marker;

// The lists of the reader keep its objects alive.
struct Ork1AmfReader::OpenObject {
    Ork1Object* object;
    bool isStrictArray = false, isConstructed = false;
    int32_t length = 0, nextElement = 0;
    std::string_view memberName = {};  // of the value that is being read
};

Ork1AmfReader::Ork1AmfReader(Ork1Machine& machine, std::span<const uint8_t> bytes)
    : stream(bytes),
      machine_(machine),
      spareRecords_(uint32_t(bytes.size() / 4)),
      references_(machine.player.gc),
      constructors_(machine.player.gc),
      dates_(machine.player.gc) {}

// --- Texts

// No byte is written to memory and read again with others: the processor would wait.
Ork1AmfReader::ShortText::ShortText(std::string_view bytes) {
    const size_t size = bytes.size();
    const auto read = [bytes]<class Part>(size_t at, Part part) -> uint64_t {
        std::memcpy(&part, bytes.data() + at, sizeof part);
        return part;
    };
    // The top byte holds the length, so `a` and `aa` differ though both give the same `start`. The
    // seven bytes below have room for the characters after the eighth.
    rest = uint64_t{size} << 56;
    if (size > 8) {
        start = read(0, uint64_t());
        rest |= read(size - 8, uint64_t()) >> 8 * (16 - size);
    } else if (size >= 4) {
        // The two reads overlap below eight characters: with 6, bytes 2 and 3 come twice and land
        // in the same place.
        start = read(0, uint32_t()) | read(size - 4, uint32_t()) << 8 * (size - 4);
    } else if (size) {
        start = read(0, uint8_t()) << 16 | read(size / 2, uint8_t()) << 8 | read(size - 1, uint8_t());
    }
}

size_t Ork1AmfReader::ShortText::hash() const {
    return ((start + (rest >> 56)) * 0x9E3779B97F4A7C15 ^ rest * 0xC2B2AE3D27D4EB4F) >> 40;
}

Ork1Atom Ork1AmfReader::name(std::string_view bytes) {
    const auto make = [&] { return machine_.makeName(std::string(bytes).c_str()); };
    if (bytes.empty() || bytes.size() > ShortText::kLongest) return make();
    const ShortText text(bytes);
    Name& known = names_[text.hash() % names_.size()];
    if (known.text != text) known = {text, make()};
    return known.name;
}

Ork1Atom Ork1AmfReader::text(std::string_view bytes) {
    constexpr uint32_t kFew = 32;
    if (bytes.empty() || bytes.size() > ShortText::kLongest) return newText(bytes);
    // A table is made only after 32 misses, so small messages do without one. Later, 512 misses
    // turn 256 places into 1024.
    if (textMisses_ >= std::max(kFew, 2 * uint32_t(texts_.size()))) growTexts();
    if (texts_.empty()) {
        ++textMisses_;
        return newText(bytes);
    }
    const ShortText text(bytes);
    size_t place = text.hash() & (texts_.size() - 1);
    // Each text has two possible places, `place` and its neighbour `place ^ 1`; a miss leaves
    // `place` at the second.
    if (texts_[place] == text || texts_[place ^= 1] == text) return textValues_[place];
    place ^= ++textMisses_ & 1;  // either of the two has to go
    storeAtom(&textValues_[place], newText(bytes));
    texts_[place] = text;
    return textValues_[place];
}

Ork1Atom Ork1AmfReader::newText(std::string_view bytes) {
    // Excludes NUL and, with a signed `char`, the bytes of longer UTF-8 sequences. Such texts take
    // the general way, where a text ends at its first NUL.
    const auto isAscii = [](char c) { return c > 0; };
    if (bytes.size() > ShortText::kLongest || !std::ranges::all_of(bytes, isAscii))
        return machine_.text(std::string(bytes).c_str());
    char16_t units[ShortText::kLongest];
    std::ranges::copy(bytes, units);
    return Ork1Atom::string(
        Ork1String::fromUtf16Length(machine_.player, units, uint32_t(bytes.size()), machine_.version()));
}

// Empty ones, until there are too many texts for that to help.
void Ork1AmfReader::growTexts() {
    constexpr size_t kFirst = 256, kMost = 16384;  // powers of two
    const size_t count = std::clamp(texts_.size() * 4, kFirst, kMost);
    // Reset even when the table stays as it is, at its largest size or for want of memory, so the
    // next attempt waits for as many misses again.
    textMisses_ = 0;
    if (count == texts_.size()) return;
    GC* const gc = machine_.player.gc;
    auto* const values = static_cast<Ork1Atom*>(gc->calloc(count, sizeof(Ork1Atom), GC::kRecord));
    if (!values) return;
    GC::free(std::exchange(textValues_, values));
    texts_.assign(count, {});
}

Ork1Atom Ork1AmfReader::readValue() {
    return readValue(stream.readMarker());
}

std::optional<Ork1AmfReader::NamedValue> Ork1AmfReader::readMember() {
    const Ork1Atom key = name(stream.readString());
    const Amf0Marker marker = stream.readMarker();
    return marker == kObjectEnd ? std::nullopt : std::optional(NamedValue{key, readValue(marker)});
}

// Returns when the value that `first` begins is complete. Nested containers take entries in
// `containers` and no further stack frames, however deep the message goes.
Ork1Atom Ork1AmfReader::readValue(Amf0Marker first) {
    std::vector<OpenObject> containers;
    for (std::optional marker = first;; marker = beginMember(containers.back())) {
        Ork1Atom value;
        // No marker means that the innermost container has ended; it becomes a value for the one
        // around it.
        if (!marker) {
            finish(containers.back());
            value = Ork1Atom::rawObject(containers.back().object);
            containers.pop_back();
        } else if (const std::optional<OpenObject> container = open(*marker)) {
            containers.push_back(*container);
            continue;
        } else {
            // Also gets the containers that `open` could not make; they become undefined.
            value = readSimple(*marker);
        }
        // Past this line the list is not empty, which the call of `beginMember` relies on.
        if (containers.empty()) return value;
        store(containers.back(), value);
    }
}

Ork1Atom Ork1AmfReader::readSimple(Amf0Marker marker) {
    switch (marker) {
        case kNumber:
            return machine_.number(stream.readDouble());
        case kBoolean:
            return Ork1Atom::boolean(stream.readU8());
        case kString:
        case kMovieClip:
            return text(stream.readString());
        case kLongString:
            return text(stream.readLongString());
        case kNull:
            return Ork1Atom::null();
        case kReference:
            return known(stream.readU16());
        case kDate:
            return readDate();
        case kXmlDocument:
            return readXml();
        default:
            return Ork1Atom::undefined();
    }
}

// The first number that fits only if dates count settles the question for the rest of the message.
// After an object, a date and another object, `references_` has two entries and the date has
// number 1. A 2 is then out of range without dates, so counting begins: one earlier date is taken
// off, and index 1 is the second object.
Ork1Atom Ork1AmfReader::known(uint32_t number) {
    areDatesCounted |= number >= references_.size() && number < references_.size() + dates_.size();
    uint32_t earlierDates = 0;
    if (areDatesCounted) {
        const Date* const next = std::ranges::lower_bound(dates_, number, {}, &Date::number);
        if (next != dates_.end() && next->number == number) return Ork1Atom::rawObject(next->object);
        earlierDates = uint32_t(next - dates_.begin());
    }
    const uint32_t index = number - earlierDates;
    return index < references_.size() ? Ork1Atom::rawObject(references_[index]) : Ork1Atom::undefined();
}

Ork1Atom Ork1AmfReader::readDate() {
    const double time = stream.readDouble();
    stream.skip(2);  // the writer's time zone
    Ork1Object* const global = machine_.getGlobalObject(true);
    Ork1Atom constructor;
    if (!global || !machine_.getMemberByName(global, "Date", &constructor) || !constructor.isObject())
        return {};
    const Ork1Atom date = machine_.construct(constructor.object(), nullptr, 0);
    if (!date.isObject()) return date;
    // Its number in the joint count of objects and dates. As both lists only grow, `dates_` stays
    // sorted for the search in `known`.
    dates_.add(Date{date.object(), references_.size() + dates_.size()});
    // A script may have put its own constructor in place of `Date`; an object of another kind gets
    // no time.
    double* const made = date.object()->kind == kDateObject
                             ? static_cast<double*>(date.object()->behind().nativeData)
                             : nullptr;
    if (made) *made = time;
    return date;
}

Ork1Atom Ork1AmfReader::readXml() {
    const Ork1Atom source = text(stream.readLongString());
    Ork1Object* const object = machine_.newObject();
    if (!object || !references_.add(object)) return {};
    machine_.setPrototypeFromClass(object, machine_.makeName("XML"));
    makeXmlDocument(*object, source.text());
    return Ork1Atom::rawObject(object);
}

// --- Objects and arrays

std::optional<Ork1AmfReader::OpenObject> Ork1AmfReader::open(Amf0Marker marker) {
    const bool isArray = marker == kEcmaArray || marker == kStrictArray;
    if (!isArray && marker != kObject && marker != kTypedObject) return std::nullopt;
    Ork1Object* const object = isArray             ? newArray()
                               : marker == kObject ? machine_.newPlainObject(usualMembers_)
                                                   : machine_.newObject();
    // Added before its members are read, so that one of them can refer to the container itself.
    if (!object || !references_.add(object)) return std::nullopt;
    OpenObject container{.object = object, .isStrictArray = marker == kStrictArray};

    if (isArray) {
        container.length = object->getLength();
        return container;
    }
    if (marker == kObject) return container;
    const std::string_view className = stream.readString();
    Ork1Object* const constructor = machine_.registeredClass(name(className));
    // `constructors_` is a stack beside the open containers: `finish` takes its last entry, which
    // belongs to the innermost container marked here.
    container.isConstructed = constructor && constructors_.add(constructor);
    if (!constructor && isStoredObject_) object->setRegisteredName(std::string(className).c_str());
    if (container.isConstructed) {
        object->putMember(machine_.names.constructor, Ork1Atom::rawObject(constructor),
                          kDontEnumerate | kDontDelete);
        object->setProto(machine_.objectAtom(constructor->getProto()));
    } else if (machine_.version() >= 8) {
        machine_.setPrototypeFromClass(object, machine_.names.objectClass);
    }
    return container;
}

// With room for the elements that it says it has, as far as the message can hold them.
Ork1Object* Ork1AmfReader::newArray() {
    constexpr uint32_t kFewElements = 100;
    const auto length = int32_t(stream.readU32());
    // All arrays share one budget, a quarter of the message's bytes. In 400 bytes, a claimed
    // length of a million gets 100 records and the next array none. A negative length gets none
    // either.
    const uint32_t expected = std::min(uint32_t(std::max(length, 0)), spareRecords_);
    spareRecords_ -= expected;
    Ork1Object* const array = machine_.newArray(expected);
    if (!array) return nullptr;
    array->setLength(length);
    if (expected > kFewElements) {
        auto* const index = gcNew<Ork1PropertyTable>(machine_.player.gc, 0, 2 * expected);
        if (index && index->isUsable() && index->rebuild(array->records, array->count, index->slotCount()))
            array->index = index;
    }
    return array;
}

// The marker of its next value; nothing at its end.
std::optional<Amf0Marker> Ork1AmfReader::beginMember(OpenObject& container) {
    // Ends every open container in turn; a strict array would otherwise go on to its claimed
    // length.
    if (stream.failed()) return std::nullopt;
    if (container.isStrictArray) {
        return container.nextElement < container.length ? std::optional(stream.readMarker()) : std::nullopt;
    }
    container.memberName = stream.readString();
    const Amf0Marker marker = stream.readMarker();
    return marker == kObjectEnd ? std::nullopt : std::optional(marker);
}

// Of a member's name that spells one; other spellings are other names.
static std::optional<int32_t> elementNamed(std::string_view name) {
    int32_t index = 0;
    const auto [end, error] = std::from_chars(name.data(), name.data() + name.size(), index);
    // Accepts `0` and `12`, but not `-1`, `012`, `12a` or an empty name, whose error ends the test
    // before `name[0]` is read.
    const bool isOne = error == std::errc() && end == name.data() + name.size() && name[0] != '-' &&
                       (name[0] != '0' || name.size() == 1) && index <= Ork1Atom::kMaxInteger;
    return isOne ? std::optional(index) : std::nullopt;
}

void Ork1AmfReader::store(OpenObject& container, Ork1Atom value) {
    if (container.isStrictArray) {
        container.object->putElement(container.nextElement++, value);
    } else if (const std::optional<int32_t> element = elementNamed(container.memberName);
               element && container.object->kind == kArrayObject) {
        container.object->putElement(*element, value);
    } else {
        container.object->putMember(name(container.memberName), value);
    }
}

void Ork1AmfReader::finish(const OpenObject& container) {
    constexpr uint32_t kFewest = 2, kMost = 64;
    // A hint for the next plain object from the size of this one: a count of 10 gives 8, 1 gives 2
    // and 100 gives 62.
    if (container.object->kind == kPlainObject)
        usualMembers_ = std::clamp(container.object->count, kFewest + 2, kMost) - 2;
    if (!container.isConstructed) return;
    Ork1Object* const constructor = constructors_[constructors_.size() - 1];
    constructors_.removeAt(constructors_.size() - 1);
    // Runs only now, so that the constructor finds the members in place, and not for an object
    // that was cut short.
    if (!stream.failed()) machine_.constructOn(container.object, constructor);
}

// --- Stored objects

uint32_t Ork1AmfReader::readSharedObjectData(Ork1Object& data, uint64_t end, const StateSink& noteState) {
    isStoredObject_ = true;
    const uint32_t word = stream.readU32();
    // Counts as the first object, number 0 in a fresh reader, so that members can refer to it.
    references_.add(&data);
    while (stream.position() < end && !stream.failed()) {
        const std::optional<NamedValue> member = readMember();
        if (!member) break;
        // Follows each member in the stream, so it is read even when the member cannot be stored.
        const uint8_t state = stream.readU8();
        if (data.putMember(member->name, member->value)) noteState(member->name, state);
    }
    return word;
}
