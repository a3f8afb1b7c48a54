// Numbers and texts as bytes: what ByteArray, sockets and streams share.
//
// A class supplies bytes as a DataInput or takes them as a DataOutput, and gets the scripts' whole family of
// methods from DATA_INPUT_NATIVES and DATA_OUTPUT_NATIVES. A read that finds too few bytes throws EOFError.
// Of a number or a run of bytes it has then taken none; of what has a length in front, or parts, it has taken
// what was there.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <span>

#include "api/integration/toplevel.h"

namespace ork2 {

class AmfReader;
class AmfWriter;
class ByteArrayObject;

struct DataFormat {
    static constexpr uint32_t kAmf0 = 0, kAmf3 = 3;

    String* endian(PlayerToplevel& top) const;
    // Both throw ArgumentError 2008 for other values.
    void setEndian(PlayerToplevel& top, const String* name);
    void setObjectEncoding(PlayerToplevel& top, uint32_t encoding);

    std::endian order = std::endian::big;
    uint32_t objectEncoding = kAmf3;
};

class DataInput {
  public:
    virtual DataFormat& dataFormat() = 0;
    virtual uint32_t bytesAvailable() const = 0;
    virtual void read(std::span<uint8_t> out) = 0;  // no more than are available
    [[noreturn]] virtual void throwTooFew(PlayerToplevel& top) const { top.throwEOFError(); }

    // For who reads much: the next bytes as far as they lie together, until a script runs, and then how many
    // of them it has used.
    virtual std::span<const uint8_t> window() const { return {}; }
    virtual void skip(uint32_t) {}

  protected:
    ~DataInput() = default;
};

class DataOutput {
  public:
    virtual DataFormat& dataFormat() = 0;
    virtual void write(std::span<const uint8_t> bytes) = 0;

  protected:
    ~DataOutput() = default;
};

namespace DataIO {

// Templates in the source and the sink, so that those of a final class cost no call.
template <class Input>
void checkAvailable(PlayerToplevel& top, const Input& in, uint32_t count) {
    if (count > in.bytesAvailable()) [[unlikely]]
        in.throwTooFew(top);
}

template <class Number, class Input>
Number read(PlayerToplevel& top, Input& in) {
    std::array<uint8_t, sizeof(Number)> bytes;
    checkAvailable(top, in, bytes.size());
    in.read(bytes);
    if (in.dataFormat().order != std::endian::native) std::ranges::reverse(bytes);
    const auto value = std::bit_cast<Number>(bytes);
    if constexpr (std::is_floating_point_v<Number>) {
        if (value != value) return Number(makeNaN());  // one with chosen bits could pass for a pointer
    }
    return value;
}

template <class Number, class Output>
void write(Output& out, Number value) {
    auto bytes = std::bit_cast<std::array<uint8_t, sizeof(Number)>>(value);
    if (out.dataFormat().order != std::endian::native) std::ranges::reverse(bytes);
    out.write(bytes);
}

// A text that is read ends at its first zero byte.
String* readUTF(PlayerToplevel& top, DataInput& in);  // behind its length in 16 bits
String* readUTFBytes(PlayerToplevel& top, DataInput& in, uint32_t length);
String* readMultiByte(PlayerToplevel& top, DataInput& in, uint32_t length, String* charSet);
void readBytes(PlayerToplevel& top, DataInput& in, ByteArrayObject* bytes, uint32_t offset,
               uint32_t length);  // 0: all

// One value, in the input's object encoding, that refers to no earlier one. Inside readExternal it belongs to
// the value that is being read.
Atom readObject(PlayerToplevel& top, DataInput& in);
Atom readObject(PlayerToplevel& top, AmfReader& reader);

void writeUTF(PlayerToplevel& top, DataOutput& out, String* value);
void writeUTFBytes(PlayerToplevel& top, DataOutput& out, String* value);
void writeMultiByte(PlayerToplevel& top, DataOutput& out, String* value, String* charSet);
void writeBytes(PlayerToplevel& top, DataOutput& out, ByteArrayObject* bytes, uint32_t offset,
                uint32_t length);  // 0: the rest
// Here there must be a rest: an offset behind the end is an error.
void writeBytes(PlayerToplevel& top, AmfWriter& writer, ByteArrayObject* bytes, uint32_t offset,
                uint32_t length);
void writeObject(PlayerToplevel& top, DataOutput& out, Atom value);  // nothing when it fails
void writeObject(PlayerToplevel& top, AmfWriter& writer, Atom value);

}  // namespace DataIO

// `source` and `sink` are expressions in `self` for a DataInput& and a DataOutput&; they may throw.

#define DATA_FORMAT_NATIVES(Natives, Object, format)                                   \
    String* Natives::get_endian(NativeCall& call, Object* self) {                      \
        return (format).endian(PlayerToplevel::of(call));                              \
    }                                                                                  \
    void Natives::set_endian(NativeCall& call, Object* self, String* value) {          \
        (format).setEndian(PlayerToplevel::of(call), value);                           \
    }                                                                                  \
    uint32_t Natives::get_objectEncoding(NativeCall&, Object* self) {                  \
        return (format).objectEncoding;                                                \
    }                                                                                  \
    void Natives::set_objectEncoding(NativeCall& call, Object* self, uint32_t value) { \
        (format).setObjectEncoding(PlayerToplevel::of(call), value);                   \
    }

#define DATA_READ_NATIVE(Natives, Object, source, Result, name, Number) \
    Result Natives::name(NativeCall& call, Object* self) {              \
        return DataIO::read<Number>(PlayerToplevel::of(call), source);  \
    }

#define DATA_INPUT_NATIVES(Natives, Object, source)                                                    \
    uint32_t Natives::get_bytesAvailable(NativeCall&, Object* self) {                                  \
        return (source).bytesAvailable();                                                              \
    }                                                                                                  \
    DATA_READ_NATIVE(Natives, Object, source, bool, readBoolean, uint8_t)                              \
    DATA_READ_NATIVE(Natives, Object, source, int32_t, readByte, int8_t)                               \
    DATA_READ_NATIVE(Natives, Object, source, uint32_t, readUnsignedByte, uint8_t)                     \
    DATA_READ_NATIVE(Natives, Object, source, int32_t, readShort, int16_t)                             \
    DATA_READ_NATIVE(Natives, Object, source, uint32_t, readUnsignedShort, uint16_t)                   \
    DATA_READ_NATIVE(Natives, Object, source, int32_t, readInt, int32_t)                               \
    DATA_READ_NATIVE(Natives, Object, source, uint32_t, readUnsignedInt, uint32_t)                     \
    DATA_READ_NATIVE(Natives, Object, source, double, readFloat, float)                                \
    DATA_READ_NATIVE(Natives, Object, source, double, readDouble, double)                              \
    String* Natives::readUTF(NativeCall& call, Object* self) {                                         \
        return DataIO::readUTF(PlayerToplevel::of(call), source);                                      \
    }                                                                                                  \
    String* Natives::readUTFBytes(NativeCall& call, Object* self, uint32_t length) {                   \
        return DataIO::readUTFBytes(PlayerToplevel::of(call), source, length);                         \
    }                                                                                                  \
    String* Natives::readMultiByte(NativeCall& call, Object* self, uint32_t length, String* charSet) { \
        return DataIO::readMultiByte(PlayerToplevel::of(call), source, length, charSet);               \
    }                                                                                                  \
    void Natives::readBytes(NativeCall& call, Object* self, ByteArrayObject* bytes, uint32_t offset,   \
                            uint32_t length) {                                                         \
        DataIO::readBytes(PlayerToplevel::of(call), source, bytes, offset, length);                    \
    }                                                                                                  \
    Atom Natives::readObject(NativeCall& call, Object* self) {                                         \
        return DataIO::readObject(PlayerToplevel::of(call), source);                                   \
    }

#define DATA_WRITE_NATIVE(Natives, Object, sink, Parameter, name, Number) \
    void Natives::name(NativeCall&, Object* self, Parameter value) {      \
        DataIO::write(sink, Number(value));                               \
    }

#define DATA_OUTPUT_NATIVES(Natives, Object, sink)                                                    \
    DATA_WRITE_NATIVE(Natives, Object, sink, bool, writeBoolean, uint8_t)                             \
    DATA_WRITE_NATIVE(Natives, Object, sink, int32_t, writeByte, uint8_t)                             \
    DATA_WRITE_NATIVE(Natives, Object, sink, int32_t, writeShort, uint16_t)                           \
    DATA_WRITE_NATIVE(Natives, Object, sink, int32_t, writeInt, int32_t)                              \
    DATA_WRITE_NATIVE(Natives, Object, sink, uint32_t, writeUnsignedInt, uint32_t)                    \
    DATA_WRITE_NATIVE(Natives, Object, sink, double, writeFloat, float)                               \
    DATA_WRITE_NATIVE(Natives, Object, sink, double, writeDouble, double)                             \
    void Natives::writeUTF(NativeCall& call, Object* self, String* value) {                           \
        DataIO::writeUTF(PlayerToplevel::of(call), sink, value);                                      \
    }                                                                                                 \
    void Natives::writeUTFBytes(NativeCall& call, Object* self, String* value) {                      \
        DataIO::writeUTFBytes(PlayerToplevel::of(call), sink, value);                                 \
    }                                                                                                 \
    void Natives::writeMultiByte(NativeCall& call, Object* self, String* value, String* charSet) {    \
        DataIO::writeMultiByte(PlayerToplevel::of(call), sink, value, charSet);                       \
    }                                                                                                 \
    void Natives::writeBytes(NativeCall& call, Object* self, ByteArrayObject* bytes, uint32_t offset, \
                             uint32_t length) {                                                       \
        DataIO::writeBytes(PlayerToplevel::of(call), sink, bytes, offset, length);                    \
    }                                                                                                 \
    void Natives::writeObject(NativeCall& call, Object* self, Atom value) {                           \
        DataIO::writeObject(PlayerToplevel::of(call), sink, value);                                   \
    }

}  // namespace ork2
