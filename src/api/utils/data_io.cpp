/*
 * Turns numbers, texts, byte runs and AMF values into bytes and back, for whatever class supplies
 * a DataInput or DataOutput. Arguments and available bytes are checked before a run is taken, so
 * most bad calls fail with the source untouched. Texts pass through UTF-8 on their way to or from
 * other character sets. AMF values have two ways in and out: a fresh reader or writer for a
 * separate value, or the one already at work for a nested value.
 */
#include "api/utils/data_io.h"

#include <string>
#include <string_view>

#include "api/utils/byte_array.h"
#include "foundation/strings/byte_text.h"
#include "foundation/strings/utf.h"
#include "net/amf/ork2_reader.h"
#include "net/amf/ork2_writer.h"
#include "vm2/classes/heap_scratch.h"
#include "vm2/exec/call_stack.h"
#include "vm2/exec/exception.h"

namespace ork2 {

namespace {

constexpr Choice<std::endian> kEndians[] = {{"bigEndian", std::endian::big},
                                            {"littleEndian", std::endian::little}};

// Reads `length` bytes for decode(text); a zero follows them.
template <class Decode>
String* readText(PlayerToplevel& top, DataInput& in, uint32_t length, Decode decode) {
    // Checked before the allocation, so that an absurd length ends as a read error and does not
    // ask for memory.
    DataIO::checkAvailable(top, in, length);
    const HeapScratch<uint8_t> bytes(top.gc(), length + 1);
    // Even a length of 0 asks for one byte, so an empty scratch means that the allocation failed.
    if (bytes.empty()) top.throwMemoryError();
    in.read(bytes.first(length));
    return decode(std::string_view(reinterpret_cast<const char*>(bytes.data()), length));
}

void writeText(DataOutput& out, std::string_view text) {
    out.write({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
}

// An unknown name is the system's own character set.
int encodingOf(PlayerToplevel& top, const String* charSet) {
    // These code pages have encoding constants of their own; other known pages are passed on by
    // number.
    constexpr std::pair<int, int> kUnicodePages[] = {
        {1200, kEncodingUtf16Little}, {1201, kEncodingUtf16Big}, {65001, kEncodingUtf8}};
    top.checkNullArgument(charSet, "charSet");
    const int codePage = codePageOfCharset(charSet->toUTF8().c_str());
    for (const auto& [page, encoding] : kUnicodePages)
        if (codePage == page) return encoding;
    return codePage < 0 ? kEncodingSystemScript : codePage;
}

void writeUtf16(DataOutput& out, const std::string& utf8, bool isBigEndian) {
    // One unit for each byte is enough: a UTF-8 sequence of one to three bytes gives one unit, and
    // one of four bytes gives two.
    Unwound<std::u16string> units(utf8.size(), u'\0');
    units->resize(utf8ToUtf16(utf8.data(), utf8.size(), units->data(), units->size()));
    // The swap counts on a little-endian machine, where 0x0041 lies as 41 00; swapped to 0x4100 it
    // lies as 00 41.
    for (char16_t& unit : *units)
        if (isBigEndian) unit = char16_t(unit << 8 | unit >> 8);
    out.write({reinterpret_cast<const uint8_t*>(units->data()), units->size() * sizeof(char16_t)});
}

}  // namespace

String* DataFormat::endian(PlayerToplevel& top) const {
    return top.enumName(kEndians, "type", order);
}

void DataFormat::setEndian(PlayerToplevel& top, const String* name) {
    top.checkNullArgument(name, "endian");
    // A wrong name throws before the assignment, so the old order remains.
    order = top.enumValue(kEndians, "type", name);
}

void DataFormat::setObjectEncoding(PlayerToplevel& top, uint32_t encoding) {
    if (encoding != kAmf0 && encoding != kAmf3)
        top.throwArgumentError(ErrorId::kNotAcceptedValue, "objectEncoding");
    objectEncoding = encoding;
}

String* DataIO::readUTF(PlayerToplevel& top, DataInput& in) {
    // The length is an unsigned 16-bit number in the byte order of the input.
    return readUTFBytes(top, in, read<uint16_t>(top, in));
}

String* DataIO::readUTFBytes(PlayerToplevel& top, DataInput& in, uint32_t length) {
    constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
    return readText(top, in, length, [&](std::string_view text) {
        // The cut shortens the string, not the read: four bytes "AB", zero, "C" give "AB", yet the
        // input moves on by four. Without a zero the whole text stays.
        text = text.substr(0, text.find('\0'));
        return top.core().newString(
            text.substr(text.starts_with(kByteOrderMark) ? kByteOrderMark.size() : 0));
    });
}

// What the character set cannot decode is read as UTF-8.
String* DataIO::readMultiByte(PlayerToplevel& top, DataInput& in, uint32_t length, String* charSet) {
    // Looked up before any byte is taken, so a null character set leaves the input where it was.
    const int encoding = encodingOf(top, charSet);
    return readText(top, in, length, [&](std::string_view text) {
        Unwound<OwnedText> utf8(convertToUtf8(text.data(), encoding, text.size()));
        // The fallback passes a bare pointer, so it depends on the zero that readText puts behind
        // the text, and ends at an earlier zero if there is one.
        return top.core().newString(*utf8 ? utf8->get() : text.data());
    });
}

void DataIO::readBytes(PlayerToplevel& top, DataInput& in, ByteArrayObject* bytes, uint32_t offset,
                       uint32_t length) {
    top.checkNullArgument(bytes, "bytes");
    // The count is fixed here, before the target grows: when an array reads into itself, growing
    // would change what is available.
    const uint32_t count = length ? length : in.bytesAvailable();
    checkAvailable(top, in, count);
    // The sum must fit in 32 bits: offset 4294967290 and count 10 would wrap to 4 and slip past
    // the next test.
    if (count > UINT32_MAX - offset) top.throwRangeError(ErrorId::kIndexOutOfBounds);
    // With nothing to read, an offset behind the end still lengthens the target to that offset.
    if (offset + count > bytes->length()) bytes->setLength(offset + count);
    // The span is taken after setLength, which may have moved the bytes.
    in.read(bytes->bytes().subspan(offset, count));
}

void DataIO::writeUTF(PlayerToplevel& top, DataOutput& out, String* value) {
    top.checkNullArgument(value, "value");
    Unwound<std::string> text(value->toUTF8());
    // The limit is on UTF-8 bytes, not characters: 30000 characters of three bytes each make 90000
    // and throw. Nothing has been written by then.
    if (text->size() > UINT16_MAX) top.throwRangeError(ErrorId::kIndexOutOfBounds);
    write(out, uint16_t(text->size()));
    writeText(out, *text);
}

void DataIO::writeUTFBytes(PlayerToplevel& top, DataOutput& out, String* value) {
    top.checkNullArgument(value, "value");
    Unwound<std::string> text(value->toUTF8());
    writeText(out, *text);
}

// The first million bytes or so of a text. An accent stays with its letter: some sets have one code for both.
static std::string_view firstPiece(std::string_view utf8) {
    constexpr size_t kMost = 1 << 20;
    if (utf8.size() <= kMost) return utf8;
    const auto continues = [](char byte) {
        // Bytes 10xxxxxx continue a character; 0xCC and 0xCD begin those from U+0300 to U+037F,
        // where the combining accents are. If "e" is the last byte within the limit and CC 81
        // follows, the size grows by two and the accent goes along.
        const auto lead = uint8_t(byte);
        return (lead & 0xC0) == 0x80 || lead == 0xCC || lead == 0xCD;
    };
    size_t size = kMost;
    while (size < utf8.size() && continues(utf8[size])) ++size;
    return utf8.substr(0, size);
}

// In a character set that the platform lacks, the text is written as UTF-8. What a text may hold takes a
// while.
void DataIO::writeMultiByte(PlayerToplevel& top, DataOutput& out, String* value, String* charSet) {
    top.checkNullArgument(value, "value");
    const int encoding = encodingOf(top, charSet);
    Unwound<std::string> utf8(value->toUTF8());
    // Going through c_str() ends the text at its first zero. Interrupts are looked for after each
    // piece, so a long text cannot hold up the script's time limit until its end.
    for (std::string_view left = utf8->c_str(); !left.empty(); top.core().checkInterrupt()) {
        const std::string_view first = firstPiece(left);
        // A copy, because convertFromUtf8 gets no length and so needs a zero behind the piece.
        Unwound<std::string> piece(first);
        left.remove_prefix(first.size());
        // UTF-16 goes its own way because its bytes contain zeros: as a zero-terminated text, "A"
        // in little-endian order would end after one byte.
        if (encoding == kEncodingUtf16Big || encoding == kEncodingUtf16Little) {
            writeUtf16(out, *piece, encoding == kEncodingUtf16Big);
            continue;
        }
        Unwound<OwnedText> encoded(convertFromUtf8(piece->c_str(), encoding));
        writeText(out, *encoded ? encoded->get() : piece->c_str());
    }
}

void DataIO::writeBytes(PlayerToplevel& top, DataOutput& out, ByteArrayObject* bytes, uint32_t offset,
                        uint32_t length) {
    top.checkNullArgument(bytes, "bytes");
    // An offset behind the end counts as the end. With 10 bytes and offset 12, length 0 writes
    // nothing and length 1 throws.
    const std::span<const uint8_t> rest = bytes->bytes().subspan(std::min(offset, bytes->length()));
    if (length > rest.size()) top.throwRangeError(ErrorId::kIndexOutOfBounds);
    // The span may point into the sink itself; ByteArrayObject::write allows for that.
    if (!rest.empty()) out.write(length ? rest.first(length) : rest);
}

void DataIO::writeBytes(PlayerToplevel& top, AmfWriter& writer, ByteArrayObject* bytes, uint32_t offset,
                        uint32_t length) {
    // A null array is let through here, for the null check of the other overload.
    if (bytes && offset > bytes->length()) top.throwRangeError(ErrorId::kIndexOutOfBounds);
    // The cast picks the overload for DataOutput; without it the function would call itself.
    writeBytes(top, static_cast<DataOutput&>(writer), bytes, offset, length);
}

// With the classes that the reading movie has registered: the bytes may be its host's, who has registered
// others.
Atom DataIO::readObject(PlayerToplevel& top, DataInput& in) {
    // Null when no code context is current; then the classes of top are used.
    const auto* const reading = static_cast<PlayerCodeContext*>(currentCodeContext(top.core()));
    return Unwound<AmfReader>(reading ? reading->toplevel() : top, in)
        ->readValue(in.dataFormat().objectEncoding);
}

Atom DataIO::readObject(PlayerToplevel&, AmfReader& reader) {
    // Uses the reader at work, so the encoding set on the input plays no part here.
    return reader.readAmf3();
}

void DataIO::writeObject(PlayerToplevel& top, DataOutput& out, Atom value) {
    // The value is built in the writer's own stream and handed over in one go, so an error halfway
    // leaves no partial value in the output.
    Unwound<AmfWriter> writer(top, out.dataFormat().objectEncoding);
    writer->dates = AmfDates::kNumbered;
    writer->writeValue(value);
    out.write(writer->stream.bytes);
}

void DataIO::writeObject(PlayerToplevel&, AmfWriter& writer, Atom value) {
    writer.writeValue(value);
}

}  // namespace ork2
