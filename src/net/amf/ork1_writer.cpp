/*
 * Turns values into AMF0 bytes at the end of `stream` without recursion. A simple value is written
 * whole, but an object or array writes only its head and goes on `open_`; writeMembers then works
 * on the innermost container until none is left. A container gets its number in `written_` before
 * its members are written, and `table_` finds that number again, so cycles and repeats become
 * references. While a value is written, `next_` and `limit_` bound the unused tail of the buffer,
 * which endBytes must cut off before `stream` is used directly. Stored objects take the same path,
 * member by member.
 */
#include "net/amf/ork1_writer.h"

#include <algorithm>
#include <array>
#include <bit>
#include <charconv>
#include <cstring>
#include <unordered_set>

#include "foundation/clock.h"
#include "vm1/object/lent_classes.h"
#include "vm1/ork1_machine.h"

namespace {

using enum Amf0Marker;

bool isFunction(Ork1Atom value) {
    return value.isObject() && value.object()->isFunction();
}

bool isWritten(const Ork1Property& record) {
    return !record.isEmpty() && !(record.attributes() & kDontEnumerate) && !isFunction(record.value);
}

// An object that is read back inherits them again; a value of its own would hide them.
bool hasAccessors(Ork1Object& object, const Ork1Property& record) {
    // Hooks alone do not decide it: if their getter is undefined, an inherited member is still
    // written as a value.
    if (!(record.attributes() & kHasHooks)) return false;
    const Ork1PropertyHooks* const hooks = object.findHooks(record.nameAtom());
    return hooks && !hooks->getter.get().isUndefined();
}

std::span<Ork1Property> recordsOf(const Ork1Object& object) {
    return {object.records, object.count};
}

// For "12" the run of digits ends at the closing zero, for "12a" at the "a". One written member of
// the second kind rules out the strict form, which has no place for names.
bool hasNonIndexMembers(const Ork1Object& array) {
    return std::ranges::any_of(recordsOf(array), [](const Ork1Property& record) {
        if (record.isElement() || !isWritten(record)) return false;
        const char* const name = record.name()->utf8();
        return name[std::strspn(name, "0123456789")] != 0;
    });
}

}  // namespace

Ork1AmfWriter::Ork1AmfWriter(Ork1Machine& machine, Arrays arrays)
    : machine_(machine), arrays_(arrays), inherited_(machine.player.gc), kept_(machine.player.gc) {}

// These go together: `table_` holds numbers into `written_`, and `firstDate_` is a count of it.
// hasUnclearReferences_ stays, because it tells of bytes that are already in the stream.
void Ork1AmfWriter::clearReferences() {
    written_.clear();
    table_.clear();
    kept_.clear();
    keepsAll_ = false;
    firstDate_.reset();
}

// --- Bytes

void Ork1AmfWriter::makeRoom(size_t count) {
    // Starts a run of writing as well as extending one: without `next_`, the end of the stream is
    // where it begins. With 10 bytes there, makeRoom(0) leaves 1034, of which 10 are used.
    // Resizing may move the buffer, so both pointers are made anew and pointers from an earlier
    // room() are void.
    constexpr size_t kPiece = 1024;
    std::vector<uint8_t>& bytes = stream.bytes;
    const size_t used = next_ ? next_ - bytes.data() : bytes.size();
    bytes.resize(used + std::max(count, kPiece));
    next_ = bytes.data() + used;
    limit_ = bytes.data() + bytes.size();
}

// The null pointers make the next makeRoom start from the size of the stream, which may have grown
// by direct writes in between.
void Ork1AmfWriter::endBytes() {
    stream.bytes.resize(next_ - stream.bytes.data());
    next_ = limit_ = nullptr;
}

// Highest byte first, as AMF0 wants it: uint16_t 258 becomes 01 02.
template <class Number>
void Ork1AmfWriter::put(Number value) {
    auto bytes = std::bit_cast<std::array<uint8_t, sizeof(Number)>>(value);
    if constexpr (std::endian::native == std::endian::little) std::ranges::reverse(bytes);
    std::memcpy(room(sizeof bytes), bytes.data(), sizeof bytes);
    next_ += sizeof bytes;
}

void Ork1AmfWriter::putBytes(std::string_view bytes) {
    std::ranges::copy(bytes, room(bytes.size()));
    next_ += bytes.size();
}

// --- Values

void Ork1AmfWriter::writeValue(Ork1Atom value) {
    // `written_` has bare addresses. If the object were collected, a new one at its address would
    // be taken for it and written as a reference.
    if (value.isObject()) kept_.add(value.object());
    makeRoom(0);
    writeWithMarker(value.plain());
    while (!open_.empty() && !machine_.isOutOfTime()) writeMembers();
    // When time runs out, containers are still open here. The next value must start without them
    // and without their inherited members.
    open_.clear();
    inherited_.clear();
    endBytes();
}

bool Ork1AmfWriter::writeMember(Ork1Atom name, Ork1Atom value) {
    if (!writeLoneName(name)) return false;
    writeValue(value);
    return true;
}

bool Ork1AmfWriter::writeLoneName(Ork1Atom name) {
    makeRoom(0);
    const bool isWritten = writeText(name, false);
    endBytes();
    return isWritten;
}

// Of the innermost container, up to a member that becomes a container itself, or to the end. The text of XML
// is a script's, so records are found by number.
void Ork1AmfWriter::writeMembers() {
    constexpr int kMostAtOnce = 1000;  // then the time is looked at
    // A changed depth ends the loop, so the caller looks at the time again. `container` must not
    // be used after writeWithMarker, which may grow `open_` and move it; that is why `next` is
    // advanced first.
    const size_t depth = open_.size();
    for (int i = 0; i < kMostAtOnce && open_.size() == depth; ++i) {
        Container& container = open_.back();
        Ork1Object& object = *container.object;
        if (container.next < container.elements) {
            // The head has promised a count, so a hole, a function or a hidden element still takes
            // its place: 1, hole, 3 becomes 1, undefined, 3.
            const Ork1Property* const record = object.findElement(int32_t(container.next++));
            writeWithMarker(record && isWritten(*record) ? record->value.get().plain()
                                                         : Ork1Atom::undefined());
        } else if (!container.isStrict && container.next < object.count) {
            object.nameElements();
            const Ork1Property& record = object.records[container.next++];
            if (!isWritten(record)) continue;
            const Ork1Atom value = record.value.get().plain();
            if (record.isElement()) {
                writeElementName(record.elementIndex());
            } else if (!writeText(record.nameAtom(), false)) {
                // Nothing of a name that is too long has been written, so the member can simply be
                // skipped.
                continue;
            }
            writeWithMarker(value);
        } else if (inherited_.size() > container.inheritedBefore) {
            // The name lies above its value. Both are taken off before the value is written, since
            // that may open an object which puts its own pairs on top.
            const Ork1Atom name = inherited_[inherited_.size() - 1],
                           value = inherited_[inherited_.size() - 2];
            inherited_.removeAt(inherited_.size() - 1);
            inherited_.removeAt(inherited_.size() - 1);
            if (writeText(name, false)) writeWithMarker(value);
        } else {
            // From here on the object no longer counts as being inside itself. A strict array ends
            // by its count, the others by an empty name and the end marker; the length is given
            // because the text contains zeros.
            written_[container.index].word &= ~1u;
            if (!container.isStrict) putBytes({"\0\0\x09", 3});
            open_.pop_back();
        }
    }
}

void Ork1AmfWriter::writeElementName(int32_t index) {
    char digits[16];
    const size_t length = std::to_chars(digits, std::end(digits), index).ptr - digits;
    put(uint16_t(length));
    putBytes({digits, length});
}

// Behind its length, and a value behind its marker. False: it is too long for a name.
bool Ork1AmfWriter::writeText(Ork1Atom value, bool isValue) {
    // The characters of most texts are their bytes.
    Ork1String& text = *value.text();
    // Tries plain bytes first: units are copied while their bits are gathered, and `next_` moves
    // only if all were from 1 to 127. Otherwise the slower way below overwrites the attempt.
    const char16_t* const units = text.chars();
    if (const uint32_t length = text.length(); length <= kAmfLongestShortString) {
        uint8_t* at = room(3 + length);
        if (isValue) *at++ = uint8_t(kString);
        *at++ = uint8_t(length >> 8);
        *at++ = uint8_t(length);
        char16_t bits = 0;
        for (uint32_t i = 0; i < length; ++i) {
            at[i] = uint8_t(units[i]);
            bits |= units[i] | char16_t(units[i] - 1);  // above 127 also for 0
        }
        if (bits < 0x80) {
            next_ = at + length;
            return true;
        }
    }
    // A text can have more bytes than units, so the limit is checked again. A name beyond it must
    // fail before the first put, as callers rely on an unchanged stream.
    const OwnedText bytes = machine_.toCString(value);
    const std::string_view all = bytes ? bytes.get() : "";
    const bool isLong = all.size() > kAmfLongestShortString;
    if (isLong && !isValue) return false;
    if (isValue) put(isLong ? kLongString : kString);
    isLong ? put(uint32_t(all.size())) : put(uint16_t(all.size()));
    putBytes(all);
    return true;
}

// For objects and arrays this writes just the head and leaves the members to writeMembers, which
// keeps the stack flat.
void Ork1AmfWriter::writeWithMarker(Ork1Atom value) {
    if (value.isNumber()) {
        put(kNumber);
        put(value.number());
    } else if (value.isText()) {
        writeText(value, true);
    } else if (value.isObject()) {
        writeObject(*value.object());
    } else if (value.type() == Ork1Atom::kBoolean) {
        put(kBoolean);
        put(uint8_t(value.isTrue()));
    } else {
        put(value.isNull() ? kNull : kUndefined);
    }
}

// --- Objects

// The place of its number, or where that belongs.
uint32_t* Ork1AmfWriter::slotOf(const Ork1Object& object) {
    // The table must not be empty, and its size is a power of two, so the mask wraps the search.
    // It ends because enter keeps at least half of the slots free.
    const size_t mask = table_.size() - 1;
    for (size_t i = (toWord(&object) >> 4) * 0x9E3779B1u >> 8;; ++i) {
        uint32_t& slot = table_[i & mask];
        if (!slot || written_[slot - 1].isOf(object)) return &slot;
    }
}

uint32_t Ork1AmfWriter::enter(Ork1Object& object, bool isOpen) {
    constexpr size_t kFirstSlots = 64;
    // The lowest bit of the address is free to say that the object is open. At the 33rd object 66
    // exceeds 64 slots, so the table doubles and all numbers are placed anew. An object entered
    // twice is found by its later number in either branch.
    written_.push_back({toWord(&object) | isOpen});
    if (keepsAll_) kept_.add(&object);
    const auto number = uint32_t(written_.size());
    if (number * 2 > table_.size()) {
        table_.assign(std::max(kFirstSlots, table_.size() * 2), 0);
        for (uint32_t i = 0; i < number; ++i) *slotOf(*fromWord<Ork1Object>(written_[i].word & ~1u)) = i + 1;
    } else {
        *slotOf(object) = number;
    }
    return number - 1;
}

// One whose number is too large for a reference is written again, but not inside itself.
bool Ork1AmfWriter::writeReference(const Ork1Object& object) {
    const uint32_t number = table_.empty() ? 0 : *slotOf(object);
    if (!number) return false;
    const uint32_t index = number - 1;
    const bool isOpen = written_[index].isOpen();
    if (index <= UINT16_MAX) {
        // With two objects before the first date, references 0 and 1 mean the same to every
        // reader; from 2 on it matters whether dates are counted.
        hasUnclearReferences_ |= firstDate_ && index >= *firstDate_;
        put(kReference);
        put(uint16_t(index));
    } else if (isOpen) {
        // Writing an open object again would never end.
        put(kUndefined);
    }
    return index <= UINT16_MAX || isOpen;
}

void Ork1AmfWriter::writeObject(Ork1Object& object) {
    if (writeReference(object)) return;
    if (!machine_.canAccessObject(&object, Access::kUse)) return put(kUndefined);
    switch (object.kind) {
        case kPlainObject: {
            const char* const className = classNameOf(object);
            put(className ? kTypedObject : kObject);
            if (className) {
                put(uint16_t(std::strlen(className)));
                putBytes(className);
            }
            return open(object, false);
        }
        case kArrayObject: {
            const bool isStrict = isWrittenStrictly(object);
            put(isStrict ? kStrictArray : kEcmaArray);
            // In a strict array exactly this many values must follow; the named form ends by its
            // marker instead.
            put(uint32_t(object.getLength()));
            return open(object, isStrict);
        }
        case kDateObject:
            // Taken before the date itself is entered. A date without a number is not entered at
            // all, so it is written in full each time.
            if (!firstDate_) firstDate_ = uint32_t(written_.size());
            if (dates == AmfDates::kNumbered) enter(object, false);
            return writeDate(*static_cast<const double*>(object.behind().nativeData));
        case kXmlObject:
            return writeXml(object);
        default:
            return put(kUnsupported);
    }
}

// The offset is negated and in minutes: 3600000 ms in all gives -60, which is stored as 65476.
void Ork1AmfWriter::writeDate(double time) {
    constexpr double kMsPerMinute = 60000;
    put(kDate);
    put(time);
    put(uint16_t(doubleToInt32(-(tzOffsetForTime(time) + dstOffsetForTime(time)) / kMsPerMinute)));
}

// Getting the text may run a script, which can drop objects that are already numbered. So
// everything in `written_` is kept alive before the call, and enter keeps later ones. The script
// may also have added members to the prototype known as bare, so that knowledge is dropped.
void Ork1AmfWriter::writeXml(Ork1Object& document) {
    enter(document, false);
    if (!keepsAll_) {
        keepsAll_ = true;
        for (const Written each : written_) kept_.add(fromWord<Ork1Object>(each.word & ~1u));
    }
    const OwnedText source = machine_.toCString(Ork1Atom::rawObject(&document));
    const std::string_view text = source ? source.get() : "";
    barePrototype_ = nullptr;
    put(kXmlDocument);
    put(uint32_t(text.size()));
    putBytes(text);
}

// The name of a constructor counts only while a class is registered under it. Failing that, a
// stored object keeps the name it carries itself.
const char* Ork1AmfWriter::classNameOf(Ork1Object& object) {
    const Ork1Property* record = object.findProperty(machine_.names.constructor);
    if (!record) record = object.findProperty(machine_.names.hiddenConstructor);
    const Ork1Atom constructor = record ? record->value.get() : Ork1Atom::undefined();
    const char* const name =
        constructor.isObject() ? constructor.object()->ext->registeredName.get() : nullptr;
    if (name && machine_.registeredClass(machine_.makeName(name))) return name;
    return isStoredObject_ ? object.ext->registeredName.get() : nullptr;
}

// Each hole would cost a byte.
bool Ork1AmfWriter::isWrittenStrictly(Ork1Object& array) {
    // Length 1000003 with 3 records is just within the limit. A negative length, which could not
    // be a count, takes the named form.
    constexpr int64_t kMostHoles = 1000000;
    return arrays_ == Arrays::kStrictWherePossible &&
           array.getLength() - int64_t(array.count) <= kMostHoles && array.getLength() >= 0 &&
           !hasNonIndexMembers(array);
}

// `before` is taken ahead of planInherited, so that writeMembers can tell this object's pairs from
// those of outer containers. Remembering a bare prototype spares a row of similar objects the
// walk.
void Ork1AmfWriter::open(Ork1Object& object, bool isStrict) {
    const uint32_t before = inherited_.size();
    if (!isStrict && object.getProto() != barePrototype_) planInherited(object);
    const uint32_t elements = isStrict ? uint32_t(object.getLength()) : 0;
    open_.push_back({&object, enter(object, true), isStrict, elements, 0, before});
}

// Goes from the nearest prototype outwards, so the first member of a name wins. One that the
// running code may not use ends the walk, and those behind it add nothing.
void Ork1AmfWriter::planInherited(Ork1Object& object) {
    std::vector<const Ork1Property*> members;
    std::unordered_set<uint32_t> names;  // few objects inherit any, so it is filled on the first need
    Ork1Object* proto = object.getProto();
    for (uint32_t depth = 1; proto && depth < Ork1Object::kMaxChain; ++depth, proto = proto->getProto()) {
        if (!machine_.canAccessObject(proto, Access::kUse)) break;
        const bool isOwn = machine_.needsNoAccessCheck(proto);
        proto->nameElements();
        for (const Ork1Property& record : recordsOf(*proto)) {
            if (!isWritten(record) || !(isOwn || isThereForCaller(*proto, record))) continue;
            if (names.empty()) {
                // Keeps the set from being empty even if the object has no written members, so it
                // is filled only once.
                names.insert(0);
                object.nameElements();
                for (const Ork1Property& own : recordsOf(object)) {
                    if (isWritten(own)) names.insert(own.key());
                }
            }
            // The name is taken even if a getter keeps the member out; otherwise a farther one of
            // that name would be written in its place.
            const bool isNew = names.insert(record.key()).second;
            if (isNew && !hasAccessors(*proto, record)) members.push_back(&record);
        }
    }
    // Only if no prototype had a member to write. If the object's own members hid them all,
    // another object might still inherit them.
    if (names.empty()) barePrototype_ = object.getProto();
    // Added backwards because writeMembers takes from the end. A value whose name cannot be added
    // is removed, or the pairs would shift.
    for (size_t i = members.size(); i--;) {
        if (inherited_.add(members[i]->value.get().plain()) && !inherited_.add(members[i]->nameAtom()))
            inherited_.removeAt(inherited_.size() - 1);
    }
}

// --- Stored objects

// A hidden member without a value stands for one that was deleted. By number: the text of XML is a script's.
void Ork1AmfWriter::forStoredMembers(Ork1Object& data, const std::function<void(Ork1Atom, Ork1Atom)>& each) {
    for (uint32_t i = 0; i < data.count; ++i) {
        const Ork1Property& record = data.records[i];
        const Ork1Atom value = record.value;
        if (isWritten(record) || (!record.isEmpty() && value.isUndefined())) each(record.nameAtom(), value);
    }
}

// `data` is entered first, so after a fresh start it has number 0 and its members can refer to it.
// The answer ignores `word`, as `start` lies behind it.
bool Ork1AmfWriter::writeSharedObjectData(Ork1Object& data, uint32_t word,
                                          const std::function<uint8_t(Ork1Atom)>& stateOf) {
    isStoredObject_ = true;
    stream.writeU32(word);
    enter(data, true);
    const size_t start = stream.bytes.size();
    forStoredMembers(data, [&](Ork1Atom name, Ork1Atom value) {
        if (writeMember(name, value)) stream.writeU8(stateOf(name));
    });
    return stream.bytes.size() > start;
}

// An event is a type byte, a length of four bytes and the content. The length is known only
// afterwards, so 0 holds its place: member "a" with a number has 3 + 9 bytes, and 12 is filled in.
bool Ork1AmfWriter::writeDataMembers(Ork1Object& data, const std::function<bool(Ork1Atom)>& takeChange,
                                     bool clearAfterEach) {
    enum Event : uint8_t { kRequestChange = 3, kRequestRemoval = 10 };
    const size_t start = stream.bytes.size();
    forStoredMembers(data, [&](Ork1Atom name, Ork1Atom value) {
        if (!takeChange(name)) return;
        const bool isRemoved = value.isNull() || value.isUndefined();
        const size_t event = stream.bytes.size();
        stream.writeU8(isRemoved ? kRequestRemoval : kRequestChange);
        stream.writeU32(0);
        const size_t content = stream.bytes.size();
        // A name that is too long takes the whole event back, head included.
        if (!(isRemoved ? writeLoneName(name) : writeMember(name, value))) return stream.bytes.resize(event);
        stream.replaceNumber(content - 4, stream.bytes.size() - content, 4);
        // The next event then counts its objects from 0 and does not depend on this one.
        if (clearAfterEach) clearReferences();
    });
    return stream.bytes.size() > start;
}
