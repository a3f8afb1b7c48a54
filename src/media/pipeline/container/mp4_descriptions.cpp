/*
 * Reads the entries of a track's description box into its list: the kind of codec, where the
 * decoder's configuration lies in the file, and the picture size, sound format or text style. Each
 * entry is first given a kind by its type, and the kind picks the reader for the rest. On the way
 * the tracks to play are chosen. Flags in movie_, shared by all tracks, let a first track of AVC,
 * sound or script data keep later ones of its sort out.
 */
#include <algorithm>
#include <cstdlib>
#include <utility>

#include "media/pipeline/container/mp4_parser.h"

// The sample descriptions of a track: which codec, and what its decoder must know.
namespace {

using enum Mp4SampleKind;

Mp4SampleKind kindOfEntry(FourCc type) {
    static constexpr std::pair<FourCc, Mp4SampleKind> kKinds[] = {
        {fourCc("amf0"), kAmf0Data},  {fourCc("amf3"), kAmf3Data},      {fourCc("VP6F"), kVp6Video},
        {fourCc("VP60"), kVp6Video},  {fourCc("VP61"), kVp6Video},      {fourCc("VP62"), kVp6Video},
        {fourCc("avc1"), kAvcVideo},  {fourCc("VP6A"), kVp6AlphaVideo}, {fourCc("h264"), kAvcVideo},
        {fourCc("H264"), kAvcVideo},  {fourCc(".mp3"), kMp3Audio},      {fourCc("mp4a"), kAacAudio},
        {fourCc("text"), kTimedText}, {fourCc("tx3g"), kTimedText},     {fourCc("jpeg"), kImage},
        {fourCc("png "), kImage},     {fourCc("gif "), kImage},
    };
    const auto found = std::ranges::find(kKinds, type, &std::pair<FourCc, Mp4SampleKind>::first);
    // An unknown type still gets a description, for samples name theirs by its place in the list.
    return found == std::end(kKinds) ? kNone : found->second;
}

// Makers wrap the decoder's box in others of their own, so it is looked for at every place.
std::optional<Mp4Box> findBox(std::span<const uint8_t> bytes, std::string_view type) {
    constexpr size_t kSizeField = 4;
    // Starts behind the first four bytes, so there is always room for the size field before the
    // type. A type found at 20 gives a box that begins at 16.
    const size_t place = asText(bytes).find(type, kSizeField);
    if (place == std::string_view::npos) return std::nullopt;
    BigEndianReader from(bytes.subspan(place - kSizeField));
    return readBox(from);
}

uint32_t readDescriptorLength(BigEndianReader& in) {
    uint32_t length = 0;
    // Seven bits to a byte, the high bit saying that another follows: 81 05 is 1 * 128 + 5 = 133,
    // and the padded form 80 80 80 22 is 34.
    for (uint8_t byte = 0x80; byte & 0x80;) {
        byte = in.readU8();
        length = length << 7 | (byte & 0x7F);
    }
    return length;
}

void readTextEntry(Mp4SampleDescription& description, BigEndianReader& entry) {
    description.displayFlags = entry.readU32();
    description.horizontalJustification = entry.readU8();
    description.verticalJustification = entry.readU8();
    description.backgroundColor = entry.readU32();
    description.textBox = Mp4TextBox::read(entry);
    description.style = Mp4TextStyle::read(entry);
    entry.skip(8);  // the header of the fonts' box
    // The count is only an upper limit; the fonts end with the bytes as well.
    for (uint16_t count = entry.readU16(); count && entry.remaining(); --count) {
        // Values in braces are evaluated from left to right, so the number is read before the
        // name. As arguments in parentheses they could be read in either order.
        description.fonts.push_back({entry.readU16(), decodeMp4Text(entry.readUpTo(entry.readU8()))});
    }
}

}  // namespace

bool Mp4Parser::readDescriptions(Mp4Box& box) {
    constexpr uint32_t kMostDescriptions = 155344;
    uint32_t count = box.body.readU32();
    // A track has one such box; a second would add to descriptions that are already there.
    if (!count || count > kMostDescriptions || !track().descriptions.empty()) return false;
    // Fewer entries than announced are accepted.
    for (std::optional<Mp4Box> entry; count && (entry = readBox(box.body)); --count) {
        Mp4SampleDescription& description = track().descriptions.emplace_back();
        description.type = entry->type;
        description.kind = kindOfEntry(entry->type);
        entry->body.skip(8);  // which file has the data
        if (!readDescription(description, entry->body)) return false;
    }
    return true;
}

// False gives up the whole box. Only an AVC configuration that is too short or of an unknown
// version leads to it; entries that are merely not playable answer true and leave the track
// unselected.
bool Mp4Parser::readDescription(Mp4SampleDescription& description, BigEndianReader& entry) {
    switch (description.kind) {
        case kVp6Video:
        case kVp6AlphaVideo:
        case kAvcVideo:
            return readVideoEntry(description, entry);
        case kMp3Audio:
        case kAacAudio:
            readAudioEntry(description, entry);
            break;
        case kTimedText:
            track().isText = track().isSelected = true;
            // The other text type is laid out differently, so its style fields are left alone.
            if (description.type == fourCc("tx3g")) readTextEntry(description, entry);
            break;
        case kAmf0Data:
        case kAmf3Data:
            // The exchange answers false only the first time, which selects the first data track.
            // With |= a further entry of that track cannot take the choice back.
            track().isSelected |= !std::exchange(movie_.dataSelected, true);
            break;
        case kImage:
            track().isSelected = true;
            break;
        default:
            break;
    }
    return true;
}

// --- Video

bool Mp4Parser::readVideoEntry(Mp4SampleDescription& description, BigEndianReader& entry) {
    track().isVideo = true;
    entry.skip(16);
    description.width = entry.readU16();
    description.height = entry.readU16();
    // How far each side falls short of a multiple of 16, width in the high four bits: 854 by 360
    // lacks 10 and 8 and gives A8.
    description.vp6Crop = uint8_t((-description.width & 15) << 4 | (-description.height & 15));

    entry.skip(8);  // resolution
    const uint32_t reserved = entry.readU32(), framesPerSample = entry.readU16();
    entry.skip(34);  // the encoder's name, depth
    const bool hasNoPalette = entry.readU16() == 0xFFFF;
    // Such an entry keeps its place in the list but does not select the track.
    if (reserved || framesPerSample != 1 || !hasNoPalette) return true;

    // These types need no configuration from here and do not look at avcSelected, so more than one
    // such track can be selected.
    if (description.type != fourCc("avc1")) {
        track().isSelected = true;
        return true;
    }
    std::optional<Mp4Box> config = findBox(entry.readRest(), "avcC");
    // An avc1 entry without a configuration is no error, but its track is not selected.
    return !config || readAvcConfig(description, config->body.readRest());
}

bool Mp4Parser::readAvcConfig(Mp4SampleDescription& description, std::span<const uint8_t> record) {
    // Four bytes are the least that the profile at 1 and the level at 3 need.
    if (record.size() < 4 || record[0] != 1) return false;
    description.configOffset = fileOffsetOf(record);
    description.configLength = uint32_t(record.size());
    movie_.avcProfile = record[1];
    movie_.avcLevel = record[3];
    track().isSelected |= !std::exchange(movie_.avcSelected, true);
    return true;
}

// --- Sound

void Mp4Parser::readAudioEntry(Mp4SampleDescription& description, BigEndianReader& entry) {
    track().isAudio = true;
    const uint16_t version = entry.readU16();
    entry.skip(6);
    description.channelCount = entry.readU16();
    entry.skip(6);  // bits of a sample, packing
    // A fixed-point number with 16 bits of fraction: AC440000 is 44100.
    description.sampleRate = entry.readU32() / 65536.0;
    if (version == 1) entry.skip(16);

    if (description.kind == kMp3Audio) {
        // MP3 can be chosen at once. An mp4a entry must first show by its descriptor what it
        // holds, and without one selects nothing.
        track().isSelected |= !std::exchange(movie_.audioSelected, true);
    } else if (const std::optional<Mp4Box> box = findBox(entry.readRest(), "esds")) {
        readStreamDescriptor(description, box->body);
    }
}

// Most of these streams are AAC, but some files keep MP3 so.
void Mp4Parser::readStreamDescriptor(Mp4SampleDescription& description, BigEndianReader descriptors) {
    enum Tag : uint8_t { kStream = 3, kDecoder = 4, kDecoderSpecific = 5 };
    enum Codec : uint8_t { kMpeg2Audio = 0x69, kMpeg1Audio = 0x6B };
    constexpr uint32_t kLongestConfig = 0xFFFFF;
    if (descriptors.readU32() >> 24) return;  // a newer version
    // With a stream descriptor three bytes stand between its length and the decoder's tag; without
    // one, two follow the byte just read.
    if (descriptors.readU8() == kStream) {
        readDescriptorLength(descriptors);
        descriptors.skip(1);
    }
    descriptors.skip(2);
    if (descriptors.readU8() != kDecoder) return;
    readDescriptorLength(descriptors);
    const uint8_t codec = descriptors.readU8();
    if (codec == kMpeg1Audio || codec == kMpeg2Audio) {
        // The entry's type had made this AAC. The kind is corrected, so that its samples are
        // wrapped as MP3 and no AAC configuration is looked for.
        description.kind = kMp3Audio;
        track().isSelected |= !std::exchange(movie_.audioSelected, true);
        return;
    }
    descriptors.skip(12);  // kind of stream, buffer size, bit rates
    if (descriptors.readU8() != kDecoderSpecific) return;
    const uint32_t length = readDescriptorLength(descriptors);
    if (length > kLongestConfig) return;
    const std::span<const uint8_t> bytes = descriptors.readUpTo(length);
    description.configOffset = fileOffsetOf(bytes);
    // There may be fewer bytes than the length promised, so those at hand are counted.
    description.configLength = uint32_t(bytes.size());
    readAacConfig(description, bytes);
}

// Five bits of type, four of rate, for the last of these 24 more, four of channels.
void Mp4Parser::readAacConfig(Mp4SampleDescription& description, std::span<const uint8_t> bytes) {
    enum ObjectType : uint8_t { kMain = 1, kLowComplexity = 2, kHighEfficiency = 5 };
    constexpr uint32_t kRateFollows = 15;
    // Twelve rates for fifteen places: indexes 12 to 14 give 0.
    static constexpr uint32_t kRates[kRateFollows] = {96000, 88200, 64000, 48000, 44100, 32000,
                                                      24000, 22050, 16000, 12000, 11025, 8000};
    BigEndianReader config(bytes);
    // The bytes 12 10 are type 2, rate index 4, which is 44100, and 2 channels.
    uint64_t bits = config.readU16();
    const uint8_t type = movie_.aacObjectType = uint8_t(bits >> 11);
    if (type != kMain && type != kLowComplexity && type != kHighEfficiency) return;
    const uint32_t rateIndex = bits >> 7 & 15;
    // Without a rate of its own the record is 5 + 4 + 4 bits and 3 to spare, 16 in all; with one
    // it is 40. The channels therefore stand three bits above the end in both cases, and the same
    // shifts serve. 40 bits are why `bits` is 64 wide.
    if (rateIndex == kRateFollows) bits = bits << 24 | config.readU24();
    description.sampleRate = rateIndex == kRateFollows ? uint32_t(bits >> 7 & 0xFFFFFF) : kRates[rateIndex];
    description.channelCount = bits >> 3 & 15;
    // Asks only about other AAC tracks, so an MP3 track that came first does not keep this one
    // out. An MP3 track that comes later finds audioSelected set.
    track().isSelected |= !std::exchange(movie_.aacSelected, true);
    movie_.audioSelected = true;
}
