#include "net/amf/ork1_writer.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <unordered_set>

#include "foundation/clock.h"
#include "vm1/ork1_machine.h"

namespace {

using enum Amf0Marker;

constexpr Ork1Atom kEndOfObject = Ork1Atom::null(), kEndOfStrictArray = Ork1Atom::boolean(false);

bool isFunction(Ork1Atom value) {
    return value.isObject() && value.object()->isFunction();
}

bool isWritten(const Ork1Property& record) {
    return !record.isEmpty() && !(record.attributes() & kDontEnumerate) && !isFunction(record.value);
}

std::span<Ork1Property> recordsOf(const Ork1Object& object) {
    return {object.records, object.count};
}

bool hasNonIndexMembers(const Ork1Object& array) {
    return std::ranges::any_of(recordsOf(array), [](const Ork1Property& record) {
        if (record.isElement() || !isWritten(record)) return false;
        const char* const name = record.name()->utf8();
        return name[std::strspn(name, "0123456789")] != 0;
    });
}

}  // namespace

Ork1AmfWriter::Ork1AmfWriter(Ork1Machine& machine, Arrays arrays)
    : machine_(machine), arrays_(arrays), planned_(machine.player.gc), written_(machine.player.gc) {}

void Ork1AmfWriter::clearReferences() {
    references_.clear();
    written_.clear();
}

void Ork1AmfWriter::plan(Ork1Atom name, Ork1Atom value) {
    if (planned_.add(name) && !planned_.add(value.plain())) planned_.removeAt(planned_.size() - 1);
}

bool Ork1AmfWriter::write(Ork1Atom firstName, Ork1Atom firstValue) {
    if (!writeName(firstName)) return false;
    writeWithMarker(firstValue.plain());
    while (!planned_.empty() && !machine_.isOutOfTime()) {
        const Ork1Atom name = planned_[planned_.size() - 2], value = planned_[planned_.size() - 1];
        planned_.removeAt(planned_.size() - 1);
        planned_.removeAt(planned_.size() - 1);
        if (name == kEndOfObject || name == kEndOfStrictArray) {
            references_[value.object()].isOpen = false;
            if (name == kEndOfObject) stream.endObject();
        } else if (writeName(name)) {
            writeWithMarker(value);
        }
    }
    planned_.clear();
    return true;
}

bool Ork1AmfWriter::writeName(Ork1Atom name) {
    if (name.isUndefined()) return true;
    if (name.isNumber()) {
        char digits[16];
        stream.writeString({digits, std::to_chars(digits, std::end(digits), name.integer()).ptr});
        return true;
    }
    const OwnedText bytes = machine_.toCString(name);
    if (!bytes || std::strlen(bytes.get()) > kAmfLongestShortString) return false;
    stream.writeString(bytes.get());
    return true;
}

void Ork1AmfWriter::writeWithMarker(Ork1Atom value) {
    if (value.isNumber()) {
        stream.writeNumberValue(value.number());
    } else if (value.isText()) {
        const OwnedText bytes = machine_.toCString(value);
        stream.writeStringValue(bytes ? bytes.get() : "");
    } else if (value.isObject()) {
        writeObject(*value.object());
    } else if (value.type() == Ork1Atom::kBoolean) {
        stream.writeMarker(kBoolean);
        stream.writeU8(value.isTrue());
    } else {
        stream.writeMarker(value.isNull() ? kNull : kUndefined);
    }
}

// --- Objects

// One whose number is too large for a reference is written again, but not inside itself.
bool Ork1AmfWriter::writeReference(Ork1Object& object) {
    const auto known = references_.find(&object);
    if (known == references_.end()) return false;
    const Reference& reference = known->second;
    if (reference.index <= UINT16_MAX) {
        stream.writeMarker(kReference);
        stream.writeU16(uint16_t(reference.index));
    } else if (reference.isOpen) {
        stream.writeMarker(kUndefined);
    }
    return reference.index <= UINT16_MAX || reference.isOpen;
}

void Ork1AmfWriter::enter(Ork1Object& object, bool isOpen) {
    references_[&object] = {written_.size(), isOpen};
    written_.add(&object);
}

void Ork1AmfWriter::writeObject(Ork1Object& object) {
    if (writeReference(object)) return;
    switch (object.kind) {
        case kPlainObject: {
            const char* const className = registeredNameOf(object);
            stream.writeMarker(className ? kTypedObject : kObject);
            if (className) stream.writeString(className);
            return planMembers(object);
        }
        case kArrayObject: {
            const bool isStrict = isWrittenStrictly(object);
            stream.writeMarker(isStrict ? kStrictArray : kEcmaArray);
            stream.writeU32(uint32_t(object.getLength()));
            return isStrict ? planElements(object) : planMembers(object);
        }
        case kDateObject:
            return writeDate(*static_cast<const double*>(object.ext->nativeData));
        case kXmlObject: {
            enter(object, false);
            const OwnedText source = machine_.toCString(Ork1Atom::rawObject(&object));
            stream.writeMarker(kXmlDocument);
            return stream.writeLongString(source ? source.get() : "");
        }
        default:
            return stream.writeMarker(kUnsupported);
    }
}

void Ork1AmfWriter::writeDate(double time) {
    constexpr double kMsPerMinute = 60000;
    stream.writeMarker(kDate);
    stream.writeDouble(time);
    stream.writeU16(
        uint16_t(doubleToInt32(-(tzOffsetForTime(time) + dstOffsetForTime(time)) / kMsPerMinute)));
}

const char* Ork1AmfWriter::registeredNameOf(Ork1Object& object) {
    const Ork1Property* record = object.findProperty(machine_.names.constructor);
    if (!record) record = object.findProperty(machine_.names.hiddenConstructor);
    const Ork1Atom constructor = record ? record->value.get() : Ork1Atom::undefined();
    const char* const name = constructor.isObject() ? constructor.object()->ext->registeredName : nullptr;
    return name && machine_.registeredClass(machine_.makeName(name)) ? name : nullptr;
}

// Each hole would cost a byte.
bool Ork1AmfWriter::isWrittenStrictly(Ork1Object& array) {
    constexpr int64_t kMostHoles = 1000000;
    return arrays_ == Arrays::kStrictWherePossible &&
           array.getLength() - int64_t(array.count) <= kMostHoles && array.getLength() >= 0 &&
           !hasNonIndexMembers(array);
}

void Ork1AmfWriter::planElements(Ork1Object& array) {
    enter(array, true);
    plan(kEndOfStrictArray, Ork1Atom::rawObject(&array));
    for (int32_t i = array.getLength(); i--;) {
        const Ork1Property* const record = array.findElement(i);
        plan(Ork1Atom::undefined(),
             record && isWritten(*record) ? record->value.get() : Ork1Atom::undefined());
    }
}

void Ork1AmfWriter::planMembers(Ork1Object& object) {
    std::vector<const Ork1Property*> members;
    for (const Ork1Property& record : recordsOf(object)) {
        if (isWritten(record)) members.push_back(&record);
    }
    std::unordered_set<uint32_t> names;  // few objects inherit any, so it is filled on the first need
    Ork1Object* proto = object.getProto();
    for (uint32_t depth = 1; proto && depth < Ork1Object::kMaxChain; ++depth, proto = proto->getProto()) {
        for (const Ork1Property& record : recordsOf(*proto)) {
            if (!isWritten(record)) continue;
            for (size_t i = names.size(); i < members.size(); ++i) names.insert(members[i]->key());
            if (!names.contains(record.key())) members.push_back(&record);
        }
    }
    enter(object, true);
    plan(kEndOfObject, Ork1Atom::rawObject(&object));
    for (size_t i = members.size(); i--;) {
        const Ork1Property& member = *members[i];
        const bool isNumbered = member.isElement() && Ork1Atom::isSmall(member.elementIndex());
        plan(isNumbered ? Ork1Atom::smallInteger(member.elementIndex()) : member.nameAtom(), member.value);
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

bool Ork1AmfWriter::writeSharedObjectData(Ork1Object& data, uint32_t word,
                                          const std::function<uint8_t(Ork1Atom)>& stateOf) {
    stream.writeU32(word);
    enter(data, true);
    const size_t start = stream.bytes.size();
    forStoredMembers(data, [&](Ork1Atom name, Ork1Atom value) {
        if (writeMember(name, value)) stream.writeU8(stateOf(name));
    });
    return stream.bytes.size() > start;
}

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
        if (!(isRemoved ? writeName(name) : writeMember(name, value))) return stream.bytes.resize(event);
        stream.replaceNumber(content - 4, stream.bytes.size() - content, 4);
        if (clearAfterEach) clearReferences();
    });
    return stream.bytes.size() > start;
}
