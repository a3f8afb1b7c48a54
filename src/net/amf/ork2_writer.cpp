/*
 * Turns values of the second machine into AMF0 or AMF3 bytes in `stream`. An object is sorted by
 * its type and gets a number before its contents are written, so that a later occurrence can
 * become a reference. A class is described once, and its further instances use that description.
 * An AMF0 writer can hand what AMF0 cannot express to a second writer, inAmf3, and copies the
 * bytes that this one adds. Getters and writeExternal run scripts in the midst of the work, so
 * lengths and members are fixed before the values are written. The numbering has to match that of
 * AmfReader.
 */
#include "net/amf/ork2_writer.h"

#include <algorithm>

#include "api/display/movie_clip.natives.h"
#include "api/utils/byte_array.h"
#include "api/utils/dictionary.h"
#include "api/utils/dictionary.natives.h"
#include "api/utils/object_streams.natives.h"
#include "api/xml/xml_document.natives.h"
#include "net/amf/element_types.h"
#include "net/amf/ork2_attempt.h"
#include "net/amf/xml_blanks.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/classes/arrays/vector.h"
#include "vm2/classes/dates/date.h"
#include "vm2/classes/heap_scratch.h"
#include "vm2/classes/xml/xml.h"
#include "vm2/exec/exception.h"
#include "vm2/kob/metadata.h"

namespace ork2 {

// Sorts objects by the form in which they are written. amf3Object() uses the value as an index
// into kMarkers, so both must keep the same order.
enum class AmfWriter::Kind {
    kObject,
    kLeftOut,
    kArray,
    kDate,
    kXmlDocument,
    kXml,
    kByteArray,
    kDictionary,
    kIntVector,
    kUintVector,
    kDoubleVector,
    kObjectVector,
};

AmfWriter::AmfWriter(PlayerToplevel& toplevel, uint32_t objectEncoding, Arrays arrays)
    : top_(toplevel), isAmf3_(objectEncoding >= DataFormat::kAmf3), arrays_(arrays) {}

AmfWriter::Kind AmfWriter::kindOf(const ScriptObject* object) const {
    const Traits* const type = object->traits();
    const BuiltinTraits& builtin = top_.core().traits;
    if (type == builtin.object) return Kind::kObject;
    PlayerVmCore& vm = top_.vm();
    const std::pair<const Traits*, Kind> kinds[] = {
        {builtin.array, Kind::kArray},
        {builtin.date, Kind::kDate},
        {builtin.function, Kind::kLeftOut},
        {builtin.xml, Kind::kXml},
        {builtin.intVector, Kind::kIntVector},
        {builtin.uintVector, Kind::kUintVector},
        {builtin.doubleVector, Kind::kDoubleVector},
        {builtin.objectVector, Kind::kObjectVector},
        {vm.classTraits(ByteArrayObject::classId()), Kind::kByteArray},
        {vm.classTraits(DictionaryNatives::kClass), Kind::kDictionary},
        {vm.classTraits(XMLDocumentNatives::kClass), Kind::kXmlDocument},
        {vm.classTraits(MovieClipNatives::kClass), Kind::kLeftOut},
    };
    // Subclasses count as their base, so one of Array is written as an array. A type that matches
    // none is written by its members.
    for (const auto& [base, kind] : kinds) {
        if (type->isSubtypeOf(base)) return kind;
    }
    return Kind::kObject;
}

bool AmfWriter::isLeftOut(Atom value) const {
    // Functions alone: a movie clip as a member is not dropped but written as undefined, by
    // amf0Object() or amf3Object().
    return value.isObject() && value.object()->traits()->isSubtypeOf(top_.core().traits.function);
}

// Valid until the next text.
std::string_view AmfWriter::utf8(const String* text) {
    // Copies the text as if it were ASCII and collects the bits of its units. If the result is
    // below 0x80, the copy is UTF-8 already. Otherwise it is made anew: U+00E9 becomes the two
    // bytes C3 A9.
    const Text units = text->view();
    utf8_.resize(units.size());
    char16_t all = 0;
    for (size_t i = 0; i < units.size(); ++i) {
        utf8_[i] = char(units[i]);
        all |= units[i];
    }
    if (all >= 0x80) utf8_ = text->toUTF8();
    return utf8_;
}

std::optional<uint32_t> AmfWriter::enter(ScriptObject* object) {
    // Gives the number of an object that was met before. A new one gets the next number and the
    // result is empty, which tells the caller to write the contents. As the number comes first, an
    // object inside itself is found.
    if (!objects_) objects_ = gcNew<HeapHashtable>(top_.gc(), 0);
    const Atom known = objects_->get(object->atom());
    if (known.isInt()) return known.intValue();
    objects_->add(object->atom(), top_.toAtom(objectCount_++));
    return std::nullopt;
}

// --- Members

uint32_t AmfWriter::classNumber(Traits* type) {
    // The number is the place in classes_, in the order of first use. An unknown class is added
    // here, so whoever needs to know whether it was new must ask classNumbers_ beforehand.
    const auto known = classNumbers_.find(type);
    if (known != classNumbers_.end()) return known->second;
    describe(type, classes_.emplace_back());
    return classNumbers_[type] = uint32_t(classes_.size() - 1);
}

void AmfWriter::describe(Traits* type, ClassInfo& info) const {
    type->resolveSignatures(&top_);
    info.isDynamic = type->isDynamic();
    info.isExternalizable = type->isSubtypeOf(top_.vm().classTraits(IExternalizableNatives::kClass));
    info.hasAlias = !top_.getAliasForTraits(type)->empty();
    // An externalizable object writes itself, so its class has no list of members. Without an
    // alias a reader could not tell the class, hence the error.
    if (info.isExternalizable) {
        if (!info.hasAlias) top_.throwArgumentError(ErrorId::kInvalidParameter);
        return;
    }
    // Goes from the class up through its bases and lists an overridden name once: b and a over a
    // base with a and c give b, a, c. The binding is looked up in `type` each time, so the
    // override decides.
    for (const Traits* owner = type; owner; owner = owner->base) {
        for (const TraitEntry& entry : owner->entries()) {
            const Multiname& name = owner->pool->multiname(entry.name);
            if (isSerialized(type, name) && std::ranges::find(info.members, name.name) == info.members.end())
                info.members.push_back(name.name);
        }
    }
}

// A public variable, or an accessor that reads and writes.
bool AmfWriter::isSerialized(const Traits* type, const Multiname& name) const {
    Namespace* const publicNamespace = top_.core().publicNamespace;
    if (!name.containsNamespace(publicNamespace)) return false;
    const Binding binding = type->findBinding({publicNamespace, name.name});
    // The mark on a variable, or on either half of an accessor, keeps the member out.
    const auto isTransient = [&](MetadataPos list) {
        bool found = false;
        forEachMetadata(list, &top_, [&](Text each, KobReader&) { found |= each == u"Transient"; });
        return found;
    };
    if (binding.kind() == Binding::kVariable) return !isTransient(type->getSlotMetadataPos(binding.index()));
    // A getter alone could not be set by a reader, and a setter alone has no value to write.
    return binding.kind() == Binding::kGetterAndSetter &&
           !isTransient(type->getMethodMetadataPos(binding.getterId())) &&
           !isTransient(type->getMethodMetadataPos(binding.setterId()));
}

// Gives body(members) those of for-in that are wanted, as they are before what it calls can change them.
template <class IsWanted, class Body>
void AmfWriter::withMembers(ScriptObject* object, IsWanted isWanted, Body body) const {
    // Counts first, to allocate once. The second pass stops at that count, as there is no room for
    // more.
    uint32_t count = 0;
    if (object->traits() == top_.core().traits.object) {
        count = object->dynamicCount();
    } else {
        for (int32_t i = 0; (i = object->nextNameIndex(i, &i));) ++count;
    }
    const HeapScratch<NamedValue> members(top_.gc(), count);
    if (members.size() < count) top_.throwMemoryError();
    uint32_t found = 0;
    for (int32_t i = 0; (i = object->nextNameIndex(i, &i)) && found < count;) {
        const NamedValue member{object->nextName(i), object->nextValue(i)};
        if (isWanted(member)) members[found++] = member;
    }
    body(members.first(found));
}

Atom AmfWriter::declaredMember(ScriptObject* object, String* name) const {
    // Without outlivesErrors a failing getter ends the writing. With it the member becomes
    // undefined, so that the values still match the names of the class one by one.
    if (!outlivesErrors) return top_.getPublicProperty(object->atom(), name);
    Atom value = Atom::undefined();
    attempt(top_.core(), [&] { value = top_.getPublicProperty(object->atom(), name); });
    return value;
}

// By AMF: a namespace, or an object that writes itself and has no name to be read by.
bool AmfWriter::isRefused(Atom value) const {
    // Basic values pass. Among objects this finds those for which describe() would throw, so with
    // outlivesErrors it has to be asked before the class is described.
    if (value.isNullOrUndefined() || value.isBoolean() || value.isNumber() || value.isString()) return false;
    if (!value.isObject()) return true;
    Traits* const type = value.object()->traits();
    return kindOf(value.object()) == Kind::kObject &&
           type->isSubtypeOf(top_.vm().classTraits(IExternalizableNatives::kClass)) &&
           top_.getAliasForTraits(type)->empty();
}

Atom AmfWriter::tellRefused() const {
    // Thrown to be caught at once, so that the author is told in the same way as of other errors.
    // The caller writes the undefined in place of the value.
    attempt(top_.core(), [this] { top_.throwArgumentError(ErrorId::kInvalidParameter); });
    return Atom::undefined();
}

void AmfWriter::declaredMembers(ScriptObject* object, uint32_t classNumber) {
    // The class is looked up by number in each round, because writing a value can add to classes_.
    // AMF3 has the names in the class description, while AMF0 puts each in front of its value.
    for (size_t i = 0; i < classes_[classNumber].members.size(); ++i) {
        String* const name = classes_[classNumber].members[i];
        if (!isAmf3_) amf0Name(name);
        writeValue(declaredMember(object, name));
    }
}

void AmfWriter::dynamicMembers(ScriptObject* object) {
    const auto* const encoding =
        static_cast<const ObjectEncodingClass*>(top_.playerClass(ObjectEncodingNatives::kClass));
    // A script can supply an object that chooses the dynamic members. The output it gets is tied
    // to this writer just for the call, since the script may keep it longer.
    if (ScriptObject* const chooser = encoding->dynamicPropertyWriter) {
        auto* const output = top_.make<DynamicPropertyOutputObject>(DynamicPropertyOutputNatives::kClass);
        output->writer = this;
        const Finally ended([&] { output->writer = nullptr; });
        top_.callMethod(chooser->atom(), top_.vm().name<"writeDynamicProperties">(), object, output);
        return;
    }
    withMembers(
        object, [this](const NamedValue& member) { return !isLeftOut(member.value); },
        [this](std::span<const NamedValue> members) {
            for (const auto& [name, value] : members) writeDynamicProperty(top_.core().string(name), value);
        });
}

// In AMF3 an empty name ends the list, so no member can have it.
void AmfWriter::writeDynamicProperty(String* name, Atom value) {
    if (isAmf3_ && name->empty()) return;
    writeName(name);
    writeValue(value);
}

// --- AMF0

void AmfWriter::amf0(Atom value) {
    using enum Amf0Marker;
    // Replaced before a marker is written, so that nothing has to be taken back.
    if (outlivesErrors && isRefused(value)) value = tellRefused();
    if (value.isNullOrUndefined()) {
        stream.writeMarker(value.isUndefined() ? kUndefined : kNull);
    } else if (value.isBoolean()) {
        stream.writeMarker(kBoolean);
        stream.writeU8(value.boolValue());
    } else if (value.isNumber()) {
        // AMF0 has no integers: 5 goes out as the double 5.0.
        stream.writeMarker(kNumber);
        DataIO::write(*this, value.numberValue());
    } else if (value.isString()) {
        stream.writeStringValue(utf8(value.string()));
    } else if (value.isObject()) {
        amf0Object(value.object());
    } else {
        stream.writeMarker(kUnsupported);
    }
}

void AmfWriter::amf0Name(const String* name) {
    const std::string_view text = utf8(name);
    // AMF0 names have a length of 16 bits and no longer form.
    if (text.size() > kAmfLongestShortString) top_.throwRangeError(ErrorId::kIndexOutOfBounds);
    stream.writeString(text);
}

// One whose number is too large for a reference is written again, but not inside itself.
void AmfWriter::amf0Object(ScriptObject* object) {
    guardWalk(top_);
    const Kind kind = kindOf(object);
    if (kind == Kind::kLeftOut) return stream.writeMarker(Amf0Marker::kUndefined);
    // The number that the first date has, or would have, marks the point from which counting with
    // and without dates differs.
    if (kind == Kind::kDate && !firstDate_) firstDate_ = objectCount_;
    // Unless dates are numbered, a date is written in full each time and does not pass through
    // enter().
    if (kind == Kind::kDate && dates != AmfDates::kNumbered)
        return amf0Date(static_cast<DateObject*>(object)->value);
    // needsAmf3_ records that AMF0 was not enough. Without a second writer the object is still
    // written below, as far as AMF0 can.
    if (isOnlyInAmf3(object, kind)) {
        needsAmf3_ = true;
        if (inAmf3) return switchToAmf3(object);
    }
    const uint32_t number = objectCount_;
    if (const std::optional<uint32_t> known = enter(object)) {
        // A reference has 16 bits. An object with a larger number is forgotten once it is written,
        // so to find it here means that it is inside itself.
        if (*known > UINT16_MAX) return stream.writeMarker(Amf0Marker::kUndefined);
        // With object, date, object the last has the number 1 here, but 2 for a reader that counts
        // the date. So a reference to it is unclear.
        hasUnclearReferences_ |= firstDate_ && *known >= *firstDate_;
        stream.writeMarker(Amf0Marker::kReference);
        return stream.writeU16(uint16_t(*known));
    }
    amf0Content(object);
    // Once forgotten, the object is written in full where it occurs next, under a new number.
    if (number > UINT16_MAX || mayRepeat(number)) objects_->remove(object->atom());
}

bool AmfWriter::isOnlyInAmf3(const ScriptObject* object, Kind kind) {
    // AMF0 has no form of its own for XML, byte arrays, dictionaries, vectors and objects that
    // write themselves.
    switch (kind) {
        case Kind::kArray:
        case Kind::kDate:
        case Kind::kXmlDocument:
            return false;
        case Kind::kObject:
            return object->traits() != top_.core().traits.object &&
                   classes_[classNumber(object->traits())].isExternalizable;
        default:
            return true;
    }
}

void AmfWriter::switchToAmf3(ScriptObject* object) {
    // The second writer keeps its stream between calls, because its table of texts points into it.
    // So just the bytes behind `start` are new.
    const size_t start = inAmf3->stream.bytes.size();
    inAmf3->amf3(object->atom());
    // Comes after the value is made, so an error in it leaves no lone marker here.
    stream.writeMarker(Amf0Marker::kSwitchToAmf3);
    stream.writeBytes(std::span(inAmf3->stream.bytes).subspan(start));
}

// Objects that hold others twice, which do so too, would take endless room.
bool AmfWriter::mayRepeat(uint32_t number) {
    constexpr size_t kMostBytes = 1 << 20;
    // Concerns objects numbered from the first date on, while it is unknown how dates count.
    // Writing them again avoids an unclear reference.
    if (dates != AmfDates::kUnknown || !firstDate_ || number < *firstDate_) return false;
    // The allowance is 1 MiB of stream, counted from the end of the first such object; after that,
    // references are used again. Ten levels that each hold the next one twice would already make
    // 1024 copies of the last.
    if (!firstRepeat_) firstRepeat_ = stream.bytes.size();
    return stream.bytes.size() - firstRepeat_ <= kMostBytes;
}

void AmfWriter::amf0Date(const DateTime& time) {
    stream.writeMarker(Amf0Marker::kDate);
    DataIO::write(*this, time.time());
    // The offset in minutes is kept modulo 65536, so -120 becomes 65416. AmfReader reads past it.
    DataIO::write(*this, uint16_t(doubleToInt32(time.getTimezoneOffset())));
}

void AmfWriter::amf0Content(ScriptObject* object) {
    using enum Amf0Marker;
    switch (kindOf(object)) {
        case Kind::kXmlDocument:
            stream.writeMarker(kXmlDocument);
            return stream.writeLongString(utf8(top_.core().string(object->atom())));
        case Kind::kXml:  // else all of it would be lost
            // This is the marker of an XMLDocument, so that is what a reader makes of it.
            stream.writeMarker(kXmlDocument);
            return xml(static_cast<XMLObject*>(object));
        case Kind::kDate:
            // Reached when dates are numbered; enter() has given this one its number by then.
            return amf0Date(static_cast<DateObject*>(object)->value);
        case Kind::kArray: {
            auto* const array = static_cast<ArrayObject*>(object);
            if (isWrittenStrictly(array)) return strictArray(array);
            stream.writeMarker(kEcmaArray);
            // The length goes first and the elements follow by name, like other members, so holes
            // take no room.
            DataIO::write(*this, array->length());
            dynamicMembers(array);
            return stream.endObject();
        }
        default: {
            // Byte arrays, dictionaries and vectors come here too if there is no AMF3 writer, and
            // are reduced to their members.
            const bool hasAlias = classes_[classNumber(object->traits())].hasAlias;
            stream.writeMarker(hasAlias ? kTypedObject : kObject);
            if (hasAlias) amf0Name(top_.getAliasForTraits(object->traits()));
            return amf0Members(object);
        }
    }
}

void AmfWriter::amf0Members(ScriptObject* object) {
    const uint32_t number = classNumber(object->traits());
    declaredMembers(object, number);
    if (classes_[number].isDynamic) dynamicMembers(object);
    stream.endObject();
}

// Each hole would cost a byte.
bool AmfWriter::isWrittenStrictly(ArrayObject* array) const {
    constexpr uint32_t kMostHoles = 1000000;
    // An array of length 2000000 with one dense element counts as having 1999999 holes, so it is
    // written by names.
    if (arrays_ == Arrays::kNamed || array->length() - array->denseSize() > kMostHoles) return false;
    if (!array->isDynamic() || !array->getTable().count()) return true;
    bool isStrict = true;
    const auto hasOtherName = [&](const NamedValue& member) {
        // Elements do not speak against the strict form, nor do functions, which would be dropped
        // anyway. A name of digits such as 7 passes for an index; one such as total would be lost
        // in a strict array.
        if (member.name.isInt() || isLeftOut(member.value)) return false;
        const Text name = top_.core().string(member.name)->view();
        return name.find_first_not_of(u"0123456789") != Text::npos;
    };
    withMembers(array, hasOtherName, [&](std::span<const NamedValue> others) { isStrict = others.empty(); });
    return isStrict;
}

void AmfWriter::strictArray(ArrayObject* array) {
    // Taken once, because as many values must follow as are promised here, even if a getter
    // changes the array.
    const uint32_t length = array->length();
    stream.writeMarker(Amf0Marker::kStrictArray);
    DataIO::write(*this, length);
    for (uint32_t i = 0; i < length; ++i) amf0(array->getUintProperty(i));
}

// --- AMF3

void AmfWriter::u29(uint64_t value) {
    // Callers shift lengths and numbers in 64 bits, so one that is too large arrives whole and
    // throws: 0x10000000 << 1 is 0x20000000, one above the limit.
    constexpr uint64_t kMost = 0x1FFFFFFF;
    if (value < 0x80) return stream.writeU8(uint8_t(value));
    if (value > kMost) top_.throwRangeError(ErrorId::kIndexOutOfBounds);
    stream.writeU29(uint32_t(value));
}

void AmfWriter::amf3(Atom value) {
    using enum Amf3Marker;
    if (outlivesErrors && isRefused(value)) value = tellRefused();
    if (value.isNullOrUndefined()) {
        amf3Marker(value.isUndefined() ? kUndefined : kNull);
    } else if (value.isBoolean()) {
        amf3Marker(value.boolValue() ? kTrue : kFalse);
    } else if (value.isInt()) {
        amf3Marker(kInteger);
        // Keeps the low 29 bits: -1 becomes 0x1FFFFFFF, and AmfReader::amf3() extends the sign
        // again.
        u29(uint32_t(value.intValue()) & 0x1FFFFFFF);
    } else if (value.isDouble()) {
        amf3Marker(kDouble);
        DataIO::write(*this, value.doubleValue());
    } else if (value.isString()) {
        amf3Marker(kString);
        amf3String(value.string());
    } else if (value.isObject()) {
        amf3Object(value.object());
    } else {
        // A namespace throws here unless it was replaced above; amf0() has a marker for it.
        top_.throwArgumentError(ErrorId::kInvalidParameter);
    }
}

// The texts that were written lie in the stream, so the table needs no copies of them.
void AmfWriter::amf3String(const String* string) {
    const std::string_view text = utf8(string);
    // An empty text gets no number, as AmfReader::amf3String() expects.
    if (text.empty()) return count(0);
    // An open hash table, at most half full, so that a search meets a free slot. The masks need a
    // power of two as its size: 64 slots, then 256 when 32 texts are in. A slot holds the number
    // of a text plus one, as 0 marks a free slot.
    if (texts_.size() * 2 >= textTable_.size()) {
        textTable_.assign(std::max<size_t>(textTable_.size() * 4, 64), 0);
        for (uint32_t number = 0; number < texts_.size(); ++number) {
            size_t slot = texts_[number].hash & (textTable_.size() - 1);
            while (textTable_[slot]) slot = (slot + 1) & (textTable_.size() - 1);
            textTable_[slot] = number + 1;
        }
    }
    const auto hash = uint32_t(std::hash<std::string_view>()(text));
    size_t slot = hash & (textTable_.size() - 1);
    for (; textTable_[slot]; slot = (slot + 1) & (textTable_.size() - 1)) {
        const uint32_t number = textTable_[slot] - 1;
        const WrittenText& known = texts_[number];
        // Compares with the bytes in the stream, which therefore must stay where they are for as
        // long as the writer is used.
        if (known.hash == hash && asText({stream.bytes.data() + known.position, known.length}) == text)
            return u29(uint64_t{number} << 1);
    }
    count(text.size());
    // The length is written by now, so the position is that of the first byte of the text. `slot`
    // is the free one at which the search stopped.
    texts_.push_back({hash, uint32_t(text.size()), stream.bytes.size()});
    textTable_[slot] = uint32_t(texts_.size());
    stream.writeBytes(asBytes(text));
}

void AmfWriter::amf3Object(ScriptObject* value) {
    using enum Amf3Marker;
    static constexpr Amf3Marker kMarkers[] = {kObject,      kUndefined,  kArray,        kDate,
                                              kXmlDocument, kXml,        kByteArray,    kDictionary,
                                              kIntVector,   kUintVector, kDoubleVector, kObjectVector};
    guardWalk(top_);
    Kind kind = kindOf(value);
    // AmfReader refuses the dictionary marker in such a movie unless readsAllVersions is set.
    if (kind == Kind::kDictionary && !top_.core().runsVersion10()) kind = Kind::kObject;
    amf3Marker(kMarkers[int(kind)]);
    // Returns before enter(), so that it takes no number: a reader gives none to undefined.
    if (kind == Kind::kLeftOut) return;
    // The lowest bit of a reference is 0, so object 5 is written as 10. The marker of its kind
    // stands in front all the same.
    if (const std::optional<uint32_t> known = enter(value)) return u29(uint64_t{*known} << 1);
    switch (kind) {
        case Kind::kXmlDocument:
            return longText(top_.core().string(value->atom()));
        case Kind::kXml:
            return xml(static_cast<XMLObject*>(value));
        case Kind::kDate:
            count(0);
            return DataIO::write(*this, static_cast<DateObject*>(value)->value.time());
        case Kind::kArray:
            return array(static_cast<ArrayObject*>(value));
        case Kind::kByteArray: {
            const auto* const bytes = static_cast<ByteArrayObject*>(value);
            count(bytes->length());
            return stream.writeBytes(bytes->bytes());
        }
        case Kind::kDictionary:
            return dictionary(static_cast<DictionaryObject*>(value));
        case Kind::kIntVector:
            return numbers(static_cast<IntVectorObject*>(value));
        case Kind::kUintVector:
            return numbers(static_cast<UIntVectorObject*>(value));
        case Kind::kDoubleVector:
            return numbers(static_cast<DoubleVectorObject*>(value));
        case Kind::kObjectVector:
            return vector(static_cast<ObjectVectorObject*>(value));
        default:
            return object(value);
    }
}

// As it is. A new line at its start that means something must not look like one of a text that was laid out.
void AmfWriter::xml(XMLObject* value) {
    // The setting is shared by the XML class, so it is switched off just for this text and then
    // put back.
    bool& isPretty = XMLClass::of(top_).settings.prettyPrinting;
    const Finally restored([&isPretty, before = isPretty] { isPretty = before; });
    isPretty = false;
    const std::string_view written = utf8(value->toXMLString()), blanks = firstBlanks(written);
    // A copy, because the view lies in utf8_ and the text is changed below.
    Unwound<std::string> text(written);
    const size_t start = blanks.empty() ? 0 : size_t(blanks.data() - written.data());
    // Runs from the back, so that a replacement, which is longer, does not move what is still to
    // be looked at. AmfReader::xml() then finds no new line among the first blanks and keeps them.
    for (size_t i = start + blanks.size(); i-- > start;) {
        if ((*text)[i] == '\n') text->replace(i, 1, "&#xA;");
    }
    isAmf3_ ? count(text->size()) : stream.writeU32(uint32_t(text->size()));
    stream.writeBytes(asBytes(*text));
}

void AmfWriter::longText(const String* string) {
    // The text gets no number in the table of strings, and AmfReader reads it with text(), which
    // gives it none either.
    const std::string_view text = utf8(string);
    count(text.size());
    stream.writeBytes(asBytes(text));
}

// The elements from a function on travel as named members.
void AmfWriter::array(ArrayObject* array) {
    // In [1, f, 3] with a function f the loop stops after one element. So 1 is dense, f is dropped
    // and 3 goes out as a member named 2.
    const uint32_t present = array->denseSize();
    uint32_t denseCount = 0;
    while (denseCount < present && !isLeftOut(array->_getUintProperty(denseCount))) ++denseCount;
    const auto isNamed = [&](const NamedValue& member) {
        return !isLeftOut(member.value) &&
               !(member.name.isInt() && uint32_t(member.name.intValue()) < denseCount);
    };
    count(denseCount);
    // The members need no search if no function cut the dense part short and nothing is stored by
    // name.
    if (denseCount < present || (array->isDynamic() && array->getTable().count())) {
        withMembers(array, isNamed, [this](std::span<const NamedValue> members) {
            for (const auto& [name, value] : members) writeDynamicProperty(top_.core().string(name), value);
        });
    }
    count(0);
    for (uint32_t i = 0; i < denseCount; ++i) amf3(array->_getUintProperty(i));
}

void AmfWriter::object(ScriptObject* object) {
    Traits* const type = object->traits();
    // Asked first, because classNumber() adds the class.
    const bool isKnown = classNumbers_.contains(type);
    const uint32_t number = classNumber(type);
    const bool isDynamic = classes_[number].isDynamic, isExternalizable = classes_[number].isExternalizable;
    if (isKnown) {
        // The low bits 01 mean a new object of a known class. Class 3 gives 3 << 2 | 1 = 13.
        u29(uint64_t{number} << 2 | 1);
    } else {
        // Bits 0 and 1 say that object and class are new, bit 2 that the object writes itself, bit
        // 3 that it is dynamic, and the number of names lies above. A dynamic class with two
        // members gives 32 + 8 + 3 = 43.
        u29(uint64_t{classes_[number].members.size()} << 4 | (isDynamic ? 8 : 0) |
            (isExternalizable ? 7 : 3));
        amf3String(top_.getAliasForTraits(type));
        for (const String* name : classes_[number].members) amf3String(name);
    }
    if (isExternalizable) return writeExternal(object);
    declaredMembers(object, number);
    if (!isDynamic) return;
    dynamicMembers(object);
    // The empty name ends the dynamic members, so it is needed even if there were none.
    count(0);
}

void AmfWriter::writeExternal(ScriptObject* object) {
    auto* const output = top_.make<ObjectOutputObject>(ObjectOutputNatives::kClass);
    output->writer = this;
    // A script can keep the output object after this call, so its link to the writer is cut.
    const Finally ended([&] { output->writer = nullptr; });
    top_.callMethod(object->atom(), top_.vm().name<"writeExternal">(), output);
}

template <class Vector>
void AmfWriter::numbers(const Vector* vector) {
    count(vector->length());
    stream.writeU8(vector->fixed);
    for (const auto element : vector->elements.view()) DataIO::write(*this, element);
}

void AmfWriter::vector(ObjectVectorObject* vector) {
    const uint32_t length = vector->length();
    count(length);
    stream.writeU8(vector->fixed);
    amf3String(elementTypeName(top_, vector->type ? vector->type->instanceTraits() : nullptr));
    // The length is promised already. If a getter shortens the vector meanwhile, nulls fill the
    // rest, and elements added to it are not written.
    for (uint32_t i = 0; i < length; ++i) amf3(i < vector->length() ? vector->get(i) : Atom::null());
}

// Without the keys that AMF cannot tell, for a reader refuses those, and without the ones that have died.
void AmfWriter::dictionary(DictionaryObject* dictionary) {
    // kindOf() also rules out movie clips as keys. As values, functions and movie clips stay and
    // become undefined.
    const auto hasKey = [this](const NamedValue& member) {
        return !member.name.isNullOrUndefined() &&
               !(member.name.isObject() && kindOf(member.name.object()) == Kind::kLeftOut);
    };
    withMembers(dictionary, hasKey, [&](std::span<const NamedValue> members) {
        // The count stands in front of the entries, so it must be that of the keys that passed.
        count(members.size());
        stream.writeU8(dictionary->hasWeakKeys());
        for (const auto& [name, value] : members) {
            // AmfReader::dictionary() takes strings and objects as keys but no integers, so 7 goes
            // out as a string.
            amf3(name.isInt() ? top_.core().string(name)->atom() : name);
            amf3(value);
        }
    });
}

}  // namespace ork2
