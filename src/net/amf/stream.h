#pragma once

#include <optional>

#include "foundation/big_endian.h"

// The bytes under every AMF encoding: markers, counted texts, and the records of stored files. Texts pass as
// they are; their encoding is the caller's matter. No script value is known here.

enum class Amf0Marker : uint8_t {
    kNumber = 0,
    kBoolean = 1,
    kString = 2,
    kObject = 3,
    kMovieClip = 4,
    kNull = 5,
    kUndefined = 6,
    kReference = 7,
    kEcmaArray = 8,
    kObjectEnd = 9,
    kStrictArray = 10,
    kDate = 11,
    kLongString = 12,
    kUnsupported = 13,
    kRecordSet = 14,
    kXmlDocument = 15,
    kTypedObject = 16,
    kSwitchToAmf3 = 17,
};

constexpr uint8_t kAmf3ByteArray = 12;
constexpr size_t kAmfLongestShortString = 0xFFFF;

// References of AMF0 are the numbers of objects. The second script machine gives dates numbers, too; the
// first does not. What servers expect of the second one is unknown: for them it writes an object behind a
// date again and refers to it only within itself.
enum class AmfDates : uint8_t { kNumbered, kWithoutNumbers, kUnknown };

// What the data of a stored object begin with: behind a date it tells who has written the references.
enum class AmfDataForm : uint32_t {
    kAmf0 = 0,  // without such references, or by an older player
    kAmf0OfFirstMachine = 1,
    kAmf0OfSecondMachine = 2,
    kAmf3 = 3,  // and above
};

// A record begins with 10 bits of code and 6 of length; this length says that 32 bits of it follow.
constexpr uint32_t kAmfLongRecord = 63;

class AmfDataReader : public BigEndianReader {
  public:
    using BigEndianReader::BigEndianReader;

    Amf0Marker readMarker() { return Amf0Marker(readU8()); }
    std::string_view readString() { return asText(readBytes(readU16())); }
    std::string_view readLongString() { return asText(readBytes(readU32())); }

    uint32_t readU29() {  // AMF3's integer: seven bits a byte, but eight in a fourth
        uint32_t value = 0;
        for (int i = 0; i < 3; ++i) {
            const uint8_t byte = readU8();
            value = value << 7 | (byte & 0x7F);
            if (!(byte & 0x80)) return value;
        }
        return value << 8 | readU8();
    }

    struct RecordHeader {
        uint16_t code;
        uint32_t length;  // of what follows the header
    };
    std::optional<RecordHeader> readRecordHeader() {
        const uint16_t word = readU16();
        if (failed()) return std::nullopt;
        const uint32_t length = word & kAmfLongRecord;
        return RecordHeader{uint16_t(word >> 6), length == kAmfLongRecord ? readU32() : length};
    }
};

class AmfDataWriter : public BigEndianWriter {
  public:
    void writeMarker(Amf0Marker marker) { writeU8(uint8_t(marker)); }
    void writeString(std::string_view text) {  // what the length cannot count is left out
        text = text.substr(0, kAmfLongestShortString);
        writeU16(uint16_t(text.size()));
        writeBytes(asBytes(text));
    }
    void writeLongString(std::string_view text) {
        writeU32(uint32_t(text.size()));
        writeBytes(asBytes(text));
    }
    void writeU29(uint32_t value) {
        const int lastBits = value >> 21 ? 8 : 7;
        for (int shift = lastBits + 14; shift >= lastBits; shift -= 7) {
            if (value >> shift || lastBits == 8) writeU8(uint8_t(value >> shift | 0x80));
        }
        writeU8(uint8_t(value & ((1u << lastBits) - 1)));
    }

    // With their markers.
    void writeNumberValue(double value) {
        writeMarker(Amf0Marker::kNumber);
        writeDouble(value);
    }
    void writeStringValue(std::string_view text) {
        const bool isLong = text.size() > kAmfLongestShortString;
        writeMarker(isLong ? Amf0Marker::kLongString : Amf0Marker::kString);
        isLong ? writeLongString(text) : writeString(text);
    }
    void endObject() {
        writeString("");
        writeMarker(Amf0Marker::kObjectEnd);
    }

    // Records do not nest. The short form is for content of less than kAmfLongRecord bytes.
    enum class RecordForm { kShort, kLong };
    void beginRecord(uint16_t code, RecordForm form) {
        recordForm_ = form;
        writeU16(uint16_t(code << 6 | (form == RecordForm::kLong ? kAmfLongRecord : 0)));
        if (form == RecordForm::kLong) writeU32(0);
        recordContent_ = bytes.size();
    }
    void endRecord() {
        const size_t length = bytes.size() - recordContent_;
        if (recordForm_ == RecordForm::kLong) {
            replaceNumber(recordContent_ - 4, length, 4);
        } else {
            bytes[recordContent_ - 1] |= uint8_t(length);
        }
    }

  private:
    RecordForm recordForm_ = RecordForm::kShort;
    size_t recordContent_ = 0;
};
