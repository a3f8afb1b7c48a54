#include "net/amf/ork2_reader.h"

#include "api/utils/byte_array.h"
#include "api/xml/xml_document.natives.h"
#include "vm2/classes/dates/date.h"
#include "vm2/classes/xml/e4x_node.h"
#include "vm2/exec/exception.h"

namespace ork2 {

using enum Amf0Marker;

Amf0Reader::Amf0Reader(PlayerToplevel& toplevel, std::span<const uint8_t> bytes)
    : top_(toplevel), stream_(bytes), objectTable_(ArrayObject::make(toplevel)) {}

template <class T>
T Amf0Reader::checked(T value) const {
    if (stream_.failed()) top_.throwEOFError();
    return value;
}

template <class T>
T* Amf0Reader::remember(T* object) {
    objectTable_->setUintProperty(objectTable_->length(), object->atom());
    return object;
}

ArrayObject* Amf0Reader::newArray(uint32_t length) {
    ArrayObject* const array = remember(ArrayObject::make(top_));
    array->setLength(length);
    return array;
}

Amf0Marker Amf0Reader::readMarker() {
    return checked(stream_.readMarker());
}

Atom Amf0Reader::readAtom(Amf0Marker marker) {
    guardWalk(top_);
    switch (marker) {
        case kNumber:
            return top_.toAtom(checked(stream_.readDouble()));
        case kBoolean:
            return Atom::fromBool(checked(stream_.readU8()));
        case kString:
            return top_.toAtom(checked(stream_.readString()));
        case kLongString:
            return top_.toAtom(checked(stream_.readLongString()));
        case kXmlDocument:
            return remember(top_.construct(XMLDocumentNatives::kClass, checked(stream_.readLongString())))
                ->atom();
        case kNull:
            return Atom::null();
        case kObject:
            return readMembers(remember(top_.newObject()));
        case kTypedObject: {
            String* const alias = top_.core().internStringUTF8(checked(stream_.readString()));
            return readMembers(remember(top_.construct(top_.getClassForAlias(alias))));
        }
        case kEcmaArray:
            return readMembers(newArray(checked(stream_.readU32())));
        case kStrictArray:
            return readStrictArray();
        case kReference: {
            const uint16_t index = checked(stream_.readU16());
            if (index >= objectTable_->length()) top_.throwRangeError(ErrorId::kIndexOutOfBounds);
            return objectTable_->getUintProperty(index);
        }
        case kDate: {
            const DateTime time(stream_.readDouble());
            checked(stream_.readU16());  // the writer's time zone
            return remember(DateObject::make(top_, time))->atom();
        }
        case kSwitchToAmf3:
            return readAmf3Value();
        default:
            return Atom::undefined();
    }
}

// A member that the object does not take is left out.
Atom Amf0Reader::readMembers(ScriptObject* object) {
    for (;;) {
        const std::string_view name = stream_.readString();
        const Amf0Marker marker = readMarker();
        if (marker == kObjectEnd) return object->atom();
        const Atom value = readAtom(marker);
        OrkCore& core = top_.core();
        tryScript(core, Catch::kSwallow,
                  [&] { top_.setPublicProperty(object->atom(), core.internStringUTF8(name), value); });
    }
}

Atom Amf0Reader::readStrictArray() {
    const uint32_t length = checked(stream_.readU32());
    ArrayObject* const array = newArray(0);
    for (uint32_t i = 0; i < length; ++i) array->setUintProperty(i, readAtom());
    return array->atom();
}

Atom Amf0Reader::readAmf3Value() {
    const uint8_t marker = stream_.readU8();
    const uint32_t header = checked(stream_.readU29());
    const bool isInline = header & 1;
    if (marker != kAmf3ByteArray || !isInline) top_.throwRangeError(ErrorId::kIndexOutOfBounds);
    return ByteArrayObject::make(top_, checked(stream_.readBytes(header >> 1)))->atom();
}

}  // namespace ork2
