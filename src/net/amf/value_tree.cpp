/*
 * Turns AMF0 or AMF3 bytes into a graph of AmfValue nodes, and such a graph back into bytes,
 * without running any script. Both directions recurse through one counted entry, nested() or
 * writeValue(), and a failure stops them. A reference becomes a second pointer to the same node,
 * so the graph may contain cycles. Objects are numbered in the order they begin, before their
 * contents; reader and writer must keep to the same order, or references name the wrong objects.
 */
#include "net/amf/value_tree.h"

#include <algorithm>
#include <cmath>

#include "net/amf/ork2_markers.h"

using ork2::Amf3Marker;

namespace {

constexpr uint32_t kDeepest = 1000;  // each level takes some stack

}  // namespace

// --- Reading

const AmfValue& AmfTreeReader::fail() {
    // Static, because callers store the address of what they get as an element or member even
    // after a failure.
    static constexpr AmfValue kNothing;
    hasFailed_ = true;
    return kNothing;
}

// Each level of values passes through here. With 1000 levels open the next one fails before it
// reads a byte. The reference that `read` returns is handed on, so it has to name a node that
// outlives the call.
template <class Read>
const AmfValue& AmfTreeReader::nested(Read read) {
    if (failed() || depth_ == kDeepest) return fail();
    ++depth_;
    const AmfValue& value = read();
    --depth_;
    return value;
}

const AmfValue& AmfTreeReader::readValue() {
    // AMF0 takes its marker as an argument, since amf0Object() has to see a member's marker before
    // it knows whether there is a value at all. amf3() reads its own.
    return nested([this]() -> const AmfValue& { return isAmf3() ? amf3() : amf0(stream.readMarker()); });
}

const AmfValue& AmfTreeReader::known(uint32_t number) {
    // Objects enter the table before their contents are read, so a member may refer to the object
    // around it. A number that has not been given yet is a failure.
    return number < objects_.size() ? *objects_[number] : fail();
}

void AmfTreeReader::readElements(AmfValue& value, uint64_t count) {
    // The count comes from the data. Nothing is reserved for it, and the loop ends at the first
    // failure however many elements were promised.
    for (uint64_t i = 0; i < count && !failed(); ++i) value.elements.push_back(&readValue());
}

const AmfValue& AmfTreeReader::amf0(Amf0Marker marker) {
    using enum Amf0Marker;
    switch (marker) {
        case kNumber: {
            AmfValue& value = make(Kind::kNumber);
            value.number = stream.readDouble();
            return value;
        }
        case kBoolean: {
            AmfValue& value = make(Kind::kBoolean);
            value.isOn = stream.readU8();
            return value;
        }
        case kString:
        case kMovieClip:
        case kLongString: {
            AmfValue& value = make(Kind::kString);
            value.text = marker == kLongString ? stream.readLongString() : stream.readString();
            return value;
        }
        case kNull:
            return make(Kind::kNull);
        case kReference: {
            const uint16_t number = stream.readU16();
            // Once a date has come in data of unknown origin, the numbers from there on are
            // ambiguous. With two objects before the date, firstDate_ is 2: reference 1 is
            // resolved, reference 2 fails. Without such a date the limit is above every 16-bit
            // number.
            return number < firstDate_.value_or(UINT32_MAX) ? known(number) : fail();
        }
        case kDate: {
            AmfValue& value = make(Kind::kDate);
            value.number = stream.readDouble();
            stream.skip(2);  // the writer's time zone
            // Three cases: plain kAmf0 doesn't tell whether dates were counted, so only the place
            // of the first one is kept; the second machine gave the date a number, so it takes one
            // here; the first machine gave none, and nothing is to be done.
            if (form_ == AmfDataForm::kAmf0 && !firstDate_) firstDate_ = uint32_t(objects_.size());
            if (form_ == AmfDataForm::kAmf0OfSecondMachine) objects_.push_back(&value);
            return value;
        }
        case kXmlDocument: {
            AmfValue& value = make(Kind::kXmlDocument);
            objects_.push_back(&value);
            value.text = stream.readLongString();
            return value;
        }
        case kObject:
            return amf0Object({});
        case kTypedObject:
            return amf0Object(stream.readString());
        case kEcmaArray:
        case kStrictArray:
            return amf0Array(marker == kStrictArray);
        case kSwitchToAmf3:
            // AMF3 within AMF0 makes the whole reading fail; the encoding cannot change in the
            // middle of a tree.
            return fail();
        default:
            return make(Kind::kUndefined);
    }
}

const AmfValue& AmfTreeReader::amf0Object(std::string_view className) {
    AmfValue& object = make(Kind::kObject);
    object.text = className;
    // Before the members, which may refer to this object and whose own numbers follow its number.
    objects_.push_back(&object);
    while (!failed()) {
        const std::string_view name = stream.readString();
        const Amf0Marker marker = stream.readMarker();
        // Only the marker ends the object. The name in front of it is read and dropped, and an
        // empty name before another marker is an ordinary member.
        if (marker == Amf0Marker::kObjectEnd) break;
        // The marker has been consumed, so readValue() cannot be used here; nested() still counts
        // the level.
        object.members.emplace_back(name, &nested([&]() -> const AmfValue& { return amf0(marker); }));
    }
    return object;
}

// Elements that follow one another from the start on stand apart from the other members.
const AmfValue& AmfTreeReader::amf0Array(bool isStrict) {
    // In a strict array this says how many values follow. In the other kind it is merely kept as
    // the length, and the members run up to the end marker.
    const uint32_t length = stream.readU32();
    if (isStrict) {
        AmfValue& array = make(Kind::kArray);
        objects_.push_back(&array);
        readElements(array, length);
        array.length = length;
        return array;
    }
    // Read as an object without a class, which has already given it its number; only its kind
    // changes. The cast is allowed because make() created the node as a mutable one.
    auto& array = const_cast<AmfValue&>(amf0Object({}));
    array.kind = Kind::kArray;
    array.length = length;
    // The number of elements found so far is the next name to expect. Of the members "0", "1",
    // "x", "3" the first two become elements, while "x" and "3" stay members, as "2" never came. A
    // name such as "01" stays, too, because the texts are compared.
    std::erase_if(array.members, [&](const auto& member) {
        const bool isNext = member.first == std::to_string(array.elements.size());
        if (isNext) array.elements.push_back(member.second);
        return isNext;
    });
    return array;
}

// Reads the header that AMF3 puts before everything that can be referred to. A lowest bit of 0
// means a reference: 6 is object 3. Otherwise the other bits go to `read` as a length, a count or
// class flags: 7 hands it 3. The node is numbered first, so that its contents can refer to it.
template <class Read>
const AmfValue& AmfTreeReader::referable(Kind kind, Read read) {
    const uint32_t header = stream.readU29();
    if (!(header & 1)) return known(header >> 1);
    AmfValue& value = make(kind);
    objects_.push_back(&value);
    read(value, header >> 1);
    return value;
}

const AmfValue& AmfTreeReader::amf3() {
    using enum Amf3Marker;
    const auto marker = Amf3Marker(stream.readU8());
    const auto text = [&](AmfValue& value, uint32_t length) {
        value.text = asText(stream.readBytes(length));
    };
    // The numbers stay big-endian bytes, and the marker is kept to tell later what they are. The
    // count has at most 28 bits, so even 8 bytes for each number fit into 32 bits.
    const auto numbers = [&](AmfValue& value, uint32_t count) {
        const uint32_t size = marker == kDoubleVector ? sizeof(double) : sizeof(int32_t);
        value.marker = uint8_t(marker);
        value.isOn = stream.readU8();
        value.length = count;
        value.text = asText(stream.readBytes(count * size));
    };
    switch (marker) {
        case kUndefined:
            return make(Kind::kUndefined);
        case kNull:
            return make(Kind::kNull);
        case kFalse:
        case kTrue: {
            AmfValue& value = make(Kind::kBoolean);
            value.isOn = marker == kTrue;
            return value;
        }
        case kInteger:
        case kDouble: {
            AmfValue& value = make(Kind::kNumber);
            // Moves the sign from bit 28 to bit 31 and back down: 0x1FFFFFFF becomes 0xFFFFFFF8,
            // then -1, while 0x0FFFFFFF stays 268435455.
            value.number = marker == kDouble ? stream.readDouble() : int32_t(stream.readU29() << 3) >> 3;
            return value;
        }
        case kString: {
            AmfValue& value = make(Kind::kString);
            value.text = amf3String();
            return value;
        }
        case kXmlDocument:
            return referable(Kind::kXmlDocument, text);
        case kXml:
            return referable(Kind::kXml, text);
        case kByteArray:
            return referable(Kind::kBytes, text);
        case kDate:
            return referable(Kind::kDate,
                             [&](AmfValue& date, uint32_t) { date.number = stream.readDouble(); });
        case kArray:
            return referable(Kind::kArray, [&](AmfValue& array, uint32_t length) {
                // The named members come before the elements, although the count of elements came
                // first.
                amf3Members(array);
                readElements(array, length);
                array.length = length;
            });
        case kObject:
            return referable(Kind::kObject,
                             [&](AmfValue& object, uint32_t header) { amf3Object(object, header); });
        case kIntVector:
        case kUintVector:
        case kDoubleVector:
            return referable(Kind::kNumberVector, numbers);
        case kObjectVector:
            return referable(Kind::kObjectVector, [&](AmfValue& vector, uint32_t length) {
                vector.isOn = stream.readU8();
                vector.text = amf3String();
                readElements(vector, length);
            });
        case kDictionary:
            return referable(Kind::kDictionary, [&](AmfValue& dictionary, uint32_t pairs) {
                dictionary.isOn = stream.readU8();
                // Keys and values alternate in `elements`: two pairs give four, with the keys at 0
                // and 2.
                readElements(dictionary, uint64_t{pairs} * 2);
            });
    }
    // A marker that is not known fails here, whereas amf0() takes one for undefined.
    return fail();
}

std::string_view AmfTreeReader::amf3String() {
    const uint32_t header = stream.readU29(), index = header >> 1;
    if (header & 1) {
        const std::string_view text = asText(stream.readBytes(index));
        // Strings have a table of their own, apart from objects. The empty one gets no number;
        // counting it would shift all later references.
        if (index) strings_.push_back(text);
        return text;
    }
    if (index < strings_.size()) return strings_[index];
    // The empty text returned here also ends the loop in amf3Members().
    fail();
    return {};
}

void AmfTreeReader::amf3Members(AmfValue& object) {
    for (std::string_view name = amf3String(); !name.empty() && !failed(); name = amf3String())
        object.members.emplace_back(name, &readValue());
}

// referable() has already removed the lowest bit. Of what is left, bit 0 says that the class is
// described here, bit 1 that it writes itself, bit 2 that it is dynamic, and the rest counts its
// members. A first byte of 0x23 arrives as 0b10001: a new class, not dynamic, with two members. If
// bit 0 is clear, the rest is the number of an earlier class.
void AmfTreeReader::amf3Object(AmfValue& object, uint32_t header) {
    uint32_t index = header >> 1;
    if (header & 1) {
        const bool writesItself = header & 2;
        ClassInfo info{.name = amf3String(), .members = {}, .isDynamic = bool(header & 4)};
        for (uint32_t i = 0; i < header >> 3 && !failed(); ++i) info.members.push_back(amf3String());
        // Only the class itself knows the format of such content, so there is no telling where it
        // ends.
        if (writesItself) return void(fail());
        index = uint32_t(classes_.size());
        classes_.push_back(std::move(info));
    }
    if (index >= classes_.size()) return void(fail());
    object.text = classes_[index].name;
    // Values may be objects that describe further classes and make classes_ grow. So the class is
    // looked up by its index each time, and the name is copied before the value is read.
    for (size_t i = 0; i < classes_[index].members.size() && !failed(); ++i) {
        const std::string name(classes_[index].members[i]);
        object.members.emplace_back(name, &readValue());
    }
    if (classes_[index].isDynamic) amf3Members(object);
}

// --- Writing

void AmfTreeWriter::writeValue(const AmfValue& original) {
    // The failure is kept: every later call returns at once, and what has been written up to then
    // is incomplete.
    hasFailed_ |= depth_ == kDeepest;
    if (hasFailed_) return;
    const auto standIn = standIns ? standIns->find(&original) : AmfStandIns::const_iterator();
    const AmfValue& value = standIns && standIn != standIns->end() ? *standIn->second : original;
    ++depth_;
    form_ == Form::kAmf0 ? amf0(value) : amf3(value);
    --depth_;
}

void AmfTreeWriter::amf0(const AmfValue& value) {
    using enum Amf0Marker;
    switch (value.kind) {
        case AmfValue::Kind::kUndefined:
            return stream_.writeMarker(kUndefined);
        case AmfValue::Kind::kNull:
            return stream_.writeMarker(kNull);
        case AmfValue::Kind::kBoolean:
            stream_.writeMarker(kBoolean);
            return stream_.writeU8(value.isOn);
        case AmfValue::Kind::kNumber:
            return stream_.writeNumberValue(value.number);
        case AmfValue::Kind::kString:
            return stream_.writeStringValue(value.text);
        case AmfValue::Kind::kDate:
            // Dates get no number here, but other readers may count them. If two objects came
            // before the first date, the next object is number 2 here and 3 for a reader that
            // counts the date; a reference to it sets hasUnclearReferences_, one to object 1
            // doesn't.
            if (!firstDate_) firstDate_ = uint32_t(written_.size());
            stream_.writeMarker(kDate);
            stream_.writeDouble(value.number);
            return stream_.writeU16(0);
        case AmfValue::Kind::kHolder:  // whichever it was read from
            stream_.writeMarker(kReference);
            return stream_.writeU16(0);
        default:
            break;
    }
    const auto known = objects_.find(&value);
    if (known != objects_.end()) {
        const auto [number, isOpen] = known->second;
        // A reference holds 16 bits. An object with a higher number is written out again, unless
        // it is still being written: then it contains itself, repeating it would not end, and
        // undefined takes its place.
        if (number <= UINT16_MAX) {
            hasUnclearReferences_ |= number >= firstDate_.value_or(UINT32_MAX);
            stream_.writeMarker(kReference);
            return stream_.writeU16(uint16_t(number));
        }
        if (isOpen) return stream_.writeMarker(kUndefined);
    }
    enter(value, true);
    amf0Content(value);
    // Looked up afresh, since the contents have entered objects of their own in the meantime.
    objects_[&value].isOpen = false;
}

void AmfTreeWriter::amf0Content(const AmfValue& value) {
    using enum Amf0Marker;
    switch (value.kind) {
        case AmfValue::Kind::kXmlDocument:
        case AmfValue::Kind::kXml:
            stream_.writeMarker(kXmlDocument);
            return stream_.writeLongString(value.text);
        case AmfValue::Kind::kNumberVector: {
            AmfDataReader numbers(asBytes(value.text));
            stream_.writeMarker(kStrictArray);
            stream_.writeU32(value.length);
            for (uint32_t i = 0; i < value.length; ++i) {
                // The same bytes mean different numbers: FF FF FF FF is -1 in a vector of int and
                // 4294967295 in one of uint. Each is written as a double with its own marker.
                const auto marker = Amf3Marker(value.marker);
                stream_.writeNumberValue(marker == Amf3Marker::kDoubleVector ? numbers.readDouble()
                                         : marker == Amf3Marker::kIntVector
                                             ? double(int32_t(numbers.readU32()))
                                             : double(numbers.readU32()));
            }
            return;
        }
        case AmfValue::Kind::kObjectVector:
            stream_.writeMarker(kStrictArray);
            stream_.writeU32(uint32_t(value.elements.size()));
            for (const AmfValue* each : value.elements) writeValue(*each);
            return;
        case AmfValue::Kind::kArray:
            stream_.writeMarker(kEcmaArray);
            stream_.writeU32(value.length);
            // Elements become members named "0", "1" and so on, ahead of the others; amf0Array()
            // gathers them again by these names. The closing marker comes from amf0Members().
            for (size_t i = 0; i < value.elements.size(); ++i) {
                stream_.writeString(std::to_string(i));
                writeValue(*value.elements[i]);
            }
            return amf0Members(value);
        case AmfValue::Kind::kDictionary:
            stream_.writeMarker(kObject);
            for (size_t i = 0; i + 1 < value.elements.size(); i += 2) {
                // Names in AMF0 are texts, so a pair with any other key is left out along with its
                // value.
                if (value.elements[i]->kind != AmfValue::Kind::kString) continue;
                stream_.writeString(value.elements[i]->text);
                writeValue(*value.elements[i + 1]);
            }
            return amf0Members(value);
        case AmfValue::Kind::kBytes:  // it has no word for them
            // The empty object still takes up the number that amf0() gave it, which keeps later
            // references right.
            stream_.writeMarker(kObject);
            return stream_.endObject();
        default:
            stream_.writeMarker(value.text.empty() ? kObject : kTypedObject);
            if (!value.text.empty()) stream_.writeString(value.text);
            return amf0Members(value);
    }
}

void AmfTreeWriter::amf0Members(const AmfValue& value) {
    for (const auto& [name, member] : value.members) {
        stream_.writeString(name);
        writeValue(*member);
    }
    stream_.endObject();
}

void AmfTreeWriter::amf3(const AmfValue& value) {
    using enum Amf3Marker;
    // The largest integer of 29 bits with a sign. The bound is the same for both signs, so
    // -268435456 is written as a double. So are NaN and the infinities, which fail the test below,
    // and negative zero, whose sign an integer would lose.
    constexpr double kMost = 0x0FFFFFFF;
    const auto mark = [this](Amf3Marker marker) { stream_.writeU8(uint8_t(marker)); };
    switch (value.kind) {
        case AmfValue::Kind::kUndefined:
            return mark(kUndefined);
        case AmfValue::Kind::kHolder:  // only AMF0 can refer to it
            return form_ == Form::kComparable ? stream_.writeU8(UINT8_MAX) : mark(kUndefined);
        case AmfValue::Kind::kNull:
            return mark(kNull);
        case AmfValue::Kind::kBoolean:
            return mark(value.isOn ? kTrue : kFalse);
        case AmfValue::Kind::kNumber:
            if (std::abs(value.number) <= kMost && value.number == std::trunc(value.number) &&
                !(value.number == 0 && std::signbit(value.number))) {
                mark(kInteger);
                // Keeps the lower 29 bits: -1 becomes 0x1FFFFFFF, which the reader extends to -1
                // again.
                return stream_.writeU29(uint32_t(int32_t(value.number)) & 0x1FFFFFFF);
            }
            mark(kDouble);
            return stream_.writeDouble(value.number);
        case AmfValue::Kind::kString:
            mark(kString);
            return amf3String(value.text);
        default:
            break;
    }
    // Indexed by the distance from kDate, so the order has to follow that of AmfValue::Kind.
    // kUndefined only fills the place of number vectors, whose marker is in the node.
    static constexpr Amf3Marker kMarkers[] = {kDate,  kXmlDocument, kXml,          kByteArray, kUndefined,
                                              kArray, kObject,      kObjectVector, kDictionary};
    const size_t kind = size_t(value.kind) - size_t(AmfValue::Kind::kDate);
    value.kind == AmfValue::Kind::kNumberVector ? stream_.writeU8(value.marker) : mark(kMarkers[kind]);
    const auto known = objects_.find(&value);
    // The marker stands before a reference, too, because the reader chooses by it before it sees
    // the header. Object 3 is written as 6.
    if (known != objects_.end()) return stream_.writeU29(known->second.number << 1);
    enter(value, false);
    amf3Content(value);
}

void AmfTreeWriter::amf3Content(const AmfValue& value) {
    switch (value.kind) {
        case AmfValue::Kind::kDate:
            count(0);
            return stream_.writeDouble(value.number);
        case AmfValue::Kind::kArray:
            count(value.elements.size());
            amf3Members(value);
            break;
        case AmfValue::Kind::kNumberVector:
            count(value.length);
            stream_.writeU8(value.isOn);
            return stream_.writeBytes(asBytes(value.text));
        case AmfValue::Kind::kObjectVector:
            count(value.elements.size());
            stream_.writeU8(value.isOn);
            amf3String(value.text);
            break;
        case AmfValue::Kind::kDictionary:
            count(value.elements.size() / 2);
            stream_.writeU8(value.isOn);
            break;
        case AmfValue::Kind::kObject: {
            // From the lowest bit: the object is here, its class is here, it doesn't write itself,
            // it is dynamic. The class is described anew for each object, so no class numbers have
            // to be kept, and formerly declared members are written as dynamic ones. Below 128 a
            // U29 is a single byte, hence writeU8.
            constexpr uint32_t kNewDynamicClass = 0b1011;  // that declares no members
            stream_.writeU8(kNewDynamicClass);
            amf3String(value.text);
            return amf3Members(value);
        }
        default:
            count(value.text.size());
            return stream_.writeBytes(asBytes(value.text));
    }
    // Arrays, object vectors and dictionaries arrive here, each with its own header written; their
    // elements come last.
    for (const AmfValue* each : value.elements) writeValue(*each);
}

void AmfTreeWriter::amf3String(std::string_view text) {
    if (text.empty()) return count(0);
    // The number is the size of the table before the insertion: after "a" and "b", a second "b" is
    // written as 2, a reference to number 1. The empty text stays out, as in the reader's table.
    const auto [known, isNew] = strings_.try_emplace(std::string(text), uint32_t(strings_.size()));
    if (!isNew) return stream_.writeU29(known->second << 1);
    count(text.size());
    stream_.writeBytes(asBytes(text));
}

void AmfTreeWriter::amf3Members(const AmfValue& value) {
    const Members* members = &value.members;
    Members sorted;
    if (form_ == Form::kComparable) {
        sorted = value.members;
        // Objects that differ only in the order of their members then give the same bytes. Sorting
        // has to come before writing, since strings and objects are numbered in the order they are
        // written.
        std::ranges::stable_sort(sorted, {}, &Members::value_type::first);
        members = &sorted;
    }
    for (const auto& [name, member] : *members) {
        if (name.empty()) continue;  // it would end them
        amf3String(name);
        writeValue(*member);
    }
    // An empty name, at which the reader's amf3Members() stops.
    count(0);
}
