/*
 * Turns the boxes in which an MP4 file describes itself into the tags, chapters and download rates
 * of `movie_`. readItems() walks boxes nested in boxes and hands their values to readValue(),
 * which decodes them by the declared data type; the other readers expect fixed layouts. Limits on
 * counts and lengths bound what a file can make the parser store.
 */
#include "foundation/strings/utf.h"
#include "media/pipeline/container/mp4_parser.h"

// What a file tells about itself: titles, cover pictures, chapters.
namespace {

constexpr size_t kMostTags = 256, kMostIntegers = 64;
constexpr uint32_t kLongestText = 65535, kLargestPicture = 4194304;

// A pair lies behind two skipped bytes: 00 00 00 03 00 0C gives {3, 12}. Anything else is cut into
// numbers of four bytes, of which the last may be shorter: six bytes give one of four and one of
// two.
std::vector<int32_t> readIntegers(FourCc item, Mp4MetadataTag::DataType dataType, BigEndianReader& value) {
    const bool isPair = item == fourCc("trkn") || (item == fourCc("disk") && value.remaining() >= 6);
    if (isPair && dataType == Mp4MetadataTag::kImplicit) {
        value.skip(2);
        return {value.readU16(), value.readU16()};  // which one, of how many
    }
    std::vector<int32_t> integers;
    while (value.remaining() && integers.size() < kMostIntegers) {
        integers.push_back(int32_t(value.readNumber(uint32_t(std::min<size_t>(value.remaining(), 4)))));
    }
    return integers;
}

std::optional<Mp4MetadataTag> readValue(FourCc item, BigEndianReader& value) {
    Mp4MetadataTag tag{item, Mp4MetadataTag::DataType(value.readU32())};
    // These two are text, whatever type the file declares for them.
    if (item == fourCc("purl") || item == fourCc("egid")) tag.dataType = Mp4MetadataTag::kText;
    value.skip(4);  // locale
    if (!value.remaining()) return std::nullopt;
    switch (tag.dataType) {
        case Mp4MetadataTag::kText:
            tag.bytes = decodeMp4Text(value.readUpTo(kLongestText));
            return tag;
        case Mp4MetadataTag::kJpeg:
        case Mp4MetadataTag::kPng:
            tag.bytes = asText(value.readUpTo(kLargestPicture));
            return tag;
        case Mp4MetadataTag::kImplicit:
        case Mp4MetadataTag::kInteger:
            tag.integers = readIntegers(item, tag.dataType, value);
            return tag;
    }
    return std::nullopt;
}

}  // namespace

std::string decodeMp4Text(std::span<const uint8_t> bytes) {
    std::string text(asText(bytes));
    if (text.starts_with("\xFF\xFF")) return "";
    if (text.starts_with("\xFE\xFF")) {
        BigEndianReader in(bytes.subspan(2));
        std::u16string units;
        while (in.remaining() >= 2) units.push_back(in.readU16());
        // A UTF-16 unit takes at most three bytes in UTF-8, and a surrogate pair four for its two
        // units: 0041 00E9 reserves six bytes and keeps three.
        text.resize(3 * units.size());
        text.resize(utf16ToUtf8(units.data(), units.size(), text.data(), text.size()));
    }
    return text.substr(0, text.find('\0'));
}

bool Mp4Parser::readDownloadRates(Mp4Box& box) {
    constexpr size_t kEntrySize = 8, kMostRates = 2097151;
    BigEndianReader& in = box.body;
    if (!movie_.downloadRates.empty()) return false;
    // A size that is no multiple of an entry passes the box over with true, while an empty,
    // oversized or second box gives false.
    if (in.remaining() % kEntrySize) return true;
    if (!in.remaining() || in.remaining() / kEntrySize > kMostRates) return false;
    while (in.remaining()) movie_.downloadRates.push_back({in.readU32(), in.readU32()});
    return true;
}

bool Mp4Parser::readChapters(Mp4Box& box) {
    BigEndianReader& in = box.body;
    if (!movie_.chapters.empty()) return true;
    for (uint8_t count = in.readU8(); count; --count) {
        movie_.chapters.push_back({in.readU64(), decodeMp4Text(in.readBytes(in.readU8()))});
        // A failed read shows only once its entry is added, so this check ends the loop before a
        // large count adds more.
        if (in.failed() || movie_.chapters.back().startTime > INT64_MAX) return false;
    }
    return true;
}

bool Mp4Parser::readAssetString(Mp4Box& box) {
    if (movie_.tags.size() == kMostTags) return true;
    Mp4MetadataTag& tag = movie_.tags.emplace_back();
    tag.type = box.type;
    tag.language = box.body.readU16();
    tag.bytes = decodeMp4Text(box.body.readUpTo(kLongestText));
    return !box.body.failed();
}

bool Mp4Parser::readItems(Mp4Box& box) {
    BigEndianReader items(box.body.readRest());
    while (std::optional<Mp4Box> item = readBox(items)) {
        while (std::optional<Mp4Box> part = readBox(item->body)) {
            // Once the tags are full, the walk goes on but stores nothing. An item with several
            // such parts can give several tags.
            if (part->type != fourCc("data") || movie_.tags.size() == kMostTags) continue;
            if (auto tag = readValue(item->type, part->body)) movie_.tags.push_back(std::move(*tag));
        }
    }
    return true;
}
