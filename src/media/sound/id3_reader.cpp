/*
 * Pulls texts out of two kinds of ID3 tag: the framed one at the head of a file and the 128-byte
 * trailer at its end. parseHeader() must come first: it finds the tag's bounds and leaves the
 * unread bytes in rest_, which readFrame() uses up until it answers false. Numbers and frames go
 * through readByte(), which gives 0 behind the end. The collector gathers pieces until a fresh
 * reader can judge the head, and keeps a sliding tail for the trailer.
 */
#include "media/sound/id3_reader.h"

#include <zlib.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "foundation/strings/byte_text.h"
#include "foundation/strings/utf.h"

namespace {

constexpr size_t kHeaderSize = 10, kTrailerSize = 128;

using Bytes = std::span<const uint8_t>;
enum Encoding { kLatin1, kUtf16WithMark, kUtf16Big, kUtf8 };

// The count is clamped, so one past the end gives an empty span, where subspan() alone would be
// undefined.
Bytes after(Bytes bytes, size_t count) {
    return bytes.subspan(std::min(count, bytes.size()));
}

// Takes a text and the zero that ends it off the front. Half a surrogate pair is dropped with what follows
// it.
std::string takeText(Bytes& bytes, int encoding) {
    const size_t width = encoding == kUtf16WithMark || encoding == kUtf16Big ? 2 : 1;
    bool littleEndian = false;
    if (encoding == kUtf16WithMark && bytes.size() >= 2 && std::min(bytes[0], bytes[1]) == 0xFE &&
        std::max(bytes[0], bytes[1]) == 0xFF) {
        // FF FE puts the low byte first, so 41 00 is U+0041. Without a mark the units are read as
        // big-endian.
        littleEndian = bytes[0] == 0xFF;
        bytes = bytes.subspan(2);
    }
    std::string text;
    for (char16_t high = 0; bytes.size() >= width;) {
        const char16_t unit =
            width == 1 ? bytes[0] : char16_t(bytes[littleEndian] << 8 | bytes[!littleEndian]);
        bytes = bytes.subspan(width);
        // The zero has been taken off already, so the caller's span stands at the next text.
        // readFrame() needs this to get past a description.
        if (!unit) break;
        char utf8[4];
        if (encoding == kUtf8) {
            text += char(unit);
        } else if (const char16_t first = std::exchange(high, 0)) {
            // Shifting by 10 compares the top six bits: DC00 to DFFF is a second half.
            if (unit >> 10 == 0xDC00 >> 10)
                text.append(utf8, size_t(utf16CharToUtf8(first, unit, utf8, utf8 + 4)));
        } else if (unit >> 10 == 0xD800 >> 10) {
            high = unit;
        } else {
            text.append(utf8, size_t(utf16CharToUtf8(unit, 0, utf8, utf8 + 4)));
        }
    }
    return text;
}

// A trailer does not name its encoding: it has the system's letters, unless the text reads as UTF-8, whose
// last character may have lost its end to the field's.
std::string takeTrailerText(Bytes field) {
    constexpr char16_t kNone = 0xFFFD;
    const std::string text = takeText(field, kUtf8);
    bool isUtf8 = false;
    for (size_t at = 0; at < text.size();) {
        char16_t first, second;
        const int length = utf8CharToUtf16(&text[at], text.size() - at, &first, &second);
        const size_t next = at + size_t(length);
        if (first == kNone) {
            // Plain ASCII says nothing about the encoding, so a broken last character counts as
            // cut only if a longer one has read well before it. Otherwise the whole text is
            // converted.
            const bool isCut = next == text.size() && length < utf8SequenceLength(uint8_t(text[at]));
            if (isUtf8 && isCut) return text.substr(0, at);
            const OwnedText converted = convertToUtf8(text.c_str(), kEncodingSystemScript);
            return converted ? converted.get() : text;
        }
        isUtf8 |= length > 1;
        at = next;
    }
    return text;
}

bool inflateFrame(std::vector<uint8_t>& bytes, uint32_t declared) {
    constexpr uint32_t kLongestText = 1 << 20;
    // The size comes from the file, so it is capped at 1048576 bytes before memory is taken for
    // it.
    if (declared > kLongestText) return false;
    std::vector<uint8_t> plain(declared);
    uLongf length = declared;
    // The result must have exactly the declared length. On failure `bytes` keeps its old content.
    if (uncompress(plain.data(), &length, bytes.data(), bytes.size()) != Z_OK || length != declared)
        return false;
    bytes = std::move(plain);
    return true;
}

}  // namespace

struct Id3Reader::FrameHeader {
    std::string id;
    uint32_t size = 0;  // of what follows the header and its additions
    uint32_t declaredSize = 0;
    bool accepted = false, compressed = false, unsynchronised = false;
};

// Unsynchronised bytes have a 0 after each 0xFF that is not part of them.
uint8_t Id3Reader::readByte(bool unsynchronised) {
    // The extra 0 is dropped by the next read, not together with its 0xFF, so the pair may lie
    // across two calls: FF 00 E0 reads as FF, E0.
    if (unsynchronised && lastByte_ == 0xFF && !rest_.empty() && !rest_[0]) rest_ = rest_.subspan(1);
    const uint8_t byte = rest_.empty() ? 0 : rest_[0];
    rest_ = after(rest_, 1);
    lastByte_ = unsynchronised ? byte : 0;
    return byte;
}

uint32_t Id3Reader::readNumber(int bitsInByte, bool unsynchronised) {
    uint32_t number = 0;
    // With 7 bits, 00 00 02 01 is 2 * 128 + 1 = 257; with 8 bits it is 513.
    for (int i = 0; i < 4; ++i) number = number << bitsInByte | readByte(unsynchronised);
    return number;
}

const char* Id3Reader::Frame::oldName() const {
    constexpr std::pair<const char*, const char*> kOldNames[] = {
        {"TALB", "album"}, {"TCON", "genre"}, {"TPE1", "artist"}, {"TIT2", "songname"},
        {"TYER", "year"},  {"TRCK", "track"}, {"COMM", "comment"}};
    for (const auto& [frame, name] : kOldNames) {
        if (id == frame) return name;
    }
    return nullptr;
}

int64_t Id3Reader::parseHeader(Bytes data) {
    *this = Id3Reader();
    if (data.size() < kHeaderSize || std::memcmp(data.data(), "ID3", 3)) return -1;
    const uint8_t flags = data[5];
    if (data[3] < 2 || data[3] > 4 || flags & 0x2F) return -1;
    majorVersion_ = data[3];
    rest_ = data.subspan(6, 4);
    // The stored size leaves out the ten header bytes: 257 means a tag of 267.
    tagEnd_ = kHeaderSize + readNumber(7, false);
    // The version and tagEnd_ are set by now, so usefulLength() can tell the collector that
    // waiting for more is worthwhile.
    if (tagEnd_ > data.size()) return 0;
    rest_ = data.first(tagEnd_).subspan(kHeaderSize);
    unsynchronised_ = flags & 0x80;
    if (flags & 0x40) {  // an extended header
        const bool isNew = majorVersion_ == 4;
        // In 2.4 the size counts its own four bytes, in 2.3 it does not. max() keeps a number
        // below 4 from wrapping around.
        uint32_t size = isNew ? std::max(readNumber(7, false), 4u) - 4 : readNumber(8, unsynchronised_);
        for (; size && !rest_.empty(); --size) readByte(unsynchronised_ && !isNew);
    }
    return int64_t(tagEnd_);
}

bool Id3Reader::readFrameHeader(FrameHeader* header) {
    const bool isNew = majorVersion_ == 4, escaped = unsynchronised_ && !isNew;
    for (int i = 0; i < 4; ++i) header->id += char(readByte(escaped));
    header->declaredSize = header->size = readNumber(isNew ? 7 : 8, escaped);
    const int status = readByte(escaped), format = readByte(escaped);
    // A zero where the name should begin is the padding behind the last frame.
    if (!header->id[0] || header->size > rest_.size()) return false;

    const bool encrypted = format & (isNew ? 0x04 : 0x40), grouped = format & (isNew ? 0x40 : 0x20);
    const bool declaresSize = format & (isNew ? 0x01 : 0x80);
    // A frame that is encrypted or has an unknown flag is only marked, since its size still serves
    // to step over it.
    header->accepted = !encrypted && !((status << 8 | format) & (isNew ? 0x8FB0 : 0x1F1F));
    header->compressed = format & (isNew ? 0x08 : 0x80);
    header->unsynchronised = unsynchronised_ || (isNew && format & 0x02);
    // One byte each for encryption and group, four for the length: a size of 30 with a group and a
    // length leaves 25.
    const uint32_t additions = encrypted + grouped + 4 * declaresSize;
    if (additions > header->size) return false;
    header->size -= additions;
    // 2.3 puts the length before the single bytes, 2.4 behind them, hence the two places.
    if (declaresSize && !isNew) header->declaredSize = readNumber(8, escaped);
    for (int i = 0; i < encrypted + grouped; ++i) readByte(escaped);
    if (declaresSize && isNew) header->declaredSize = readNumber(7, false);
    return true;
}

bool Id3Reader::readFrame(Frame* frame, int movieVersion) {
    for (FrameHeader header; majorVersion_ > 2 && readFrameHeader(&header); header = {}) {
        // A size of 2.4 counts the bytes as they are stored, one of 2.3 as they are meant.
        const size_t behind = after(rest_, header.size).size();
        // The frame is read whole before it is judged, so each `continue` below finds rest_ at the
        // next header.
        std::vector<uint8_t> data;
        while (majorVersion_ == 4 ? rest_.size() > behind : data.size() < header.size) {
            data.push_back(majorVersion_ == 4 ? readByte(false) : readByte(header.unsynchronised));
        }
        if (majorVersion_ == 4 && header.unsynchronised) {
            uint8_t last = 0;
            // `last` takes every stored byte, even a dropped one, so FF 00 00 becomes FF 00.
            std::erase_if(data, [&](uint8_t byte) { return std::exchange(last, byte) == 0xFF && !byte; });
        }

        const bool isComment = header.id == "COMM", isLink = header.id[0] == 'W';
        if (!header.accepted || !(isComment || isLink || header.id[0] == 'T')) continue;
        // Leaving the loop empties rest_, so later calls answer false too.
        if (header.compressed && !inflateFrame(data, header.declaredSize)) break;
        if (data.empty() || data[0] > kUtf8) continue;
        Bytes text = after(data, isComment ? 4 : 1);  // a comment names its language
        frame->id = header.id;
        if (text.empty() && movieVersion < 9) return true;
        // This moves `text` behind the first string. A link that follows a description is read as
        // Latin-1, whatever data[0] says.
        frame->text = takeText(text, data[0]);
        // What came first was only a description.
        if (isComment || header.id.ends_with("XXX"))
            frame->text = takeText(text, isLink ? +kLatin1 : data[0]);
        return true;
    }
    rest_ = {};
    return false;
}

std::vector<Id3Reader::Frame> readId3Trailer(Bytes data) {
    if (data.size() < kTrailerSize || std::memcmp(data.last(kTrailerSize).data(), "TAG", 3)) return {};
    data = data.last(kTrailerSize);
    auto field = [&](size_t offset, size_t length) {
        std::string text = takeTrailerText(data.subspan(offset, length));
        // In a field of blanks nothing is found: npos + 1 is 0, and the whole text is erased.
        return text.erase(text.find_last_not_of(" \t\r\n") + 1);
    };
    std::vector<Id3Reader::Frame> members = {{"songname", field(3, 30)},
                                             {"artist", field(33, 30)},
                                             {"album", field(63, 30)},
                                             {"year", field(93, 4)},
                                             {"comment", field(97, 30)}};
    // A zero at 125 ends the comment after at most 28 bytes, so byte 126 can hold the track
    // number.
    if (!data[125]) members.push_back({"track", std::to_string(data[126])});
    members.push_back({"genre", std::to_string(data[127])});
    return members;
}

bool Id3Collector::take(Bytes piece) {
    const Bytes end = piece.last(std::min(piece.size(), kTrailerSize));
    tail_.insert(tail_.end(), end.begin(), end.end());
    // Trimming after appending lets a trailer span pieces: 128 kept bytes and 10 new ones lose
    // their first 10.
    tail_.erase(tail_.begin(), tail_.end() - long(std::min(tail_.size(), kTrailerSize)));
    if (headSettled_) return false;

    head_.insert(head_.end(), piece.begin(), piece.end());
    Id3Reader reader;
    const int64_t length = reader.parseHeader(head_);
    // Waits for ten bytes, then for the end of a 2.3 or 2.4 tag. Anything else settles at once
    // with an empty head_.
    if (head_.size() < kHeaderSize || (!length && reader.usefulLength())) return false;
    // Cuts off what the last piece held behind the tag.
    head_.resize(reader.usefulLength());
    headSettled_ = true;
    return hasTag_ = !head_.empty();
}

// To be called after the last piece, as only then does tail_ hold the end of the file.
bool Id3Collector::finish() {
    return hasTrailer_ = !readId3Trailer(tail_).empty();
}
