/*
 * Runs whole MP4, MOV and ZMS files, built in memory or taken from the media folder, through the
 * container code and compares what comes out as text. Reader feeds the bytes to a source, opens a
 * container on it and pulls messages. describe() turns each message into a short word, with
 * describeValue() unpacking the AMF values. The expected results are therefore plain strings of
 * such words. Other tests look beneath this at the parsed sample list, or beside it at the opening
 * result, the metadata and the outcome of a seek. A seek acts on the same container that read()
 * pulls from, so the order of reads, seeks and appended bytes is part of each case.
 */
#include "media/pipeline/container/container.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "media/pipeline/container/mp4_parser.h"
#include "media/pipeline/container/mp4_samples.h"
#include "tests/media/pipeline/container/mp4_files.h"

namespace {

using Opening = Container::Opening;
using Reading = Container::Reading;
using Seeking = Container::Seeking;

// Takes exactly one value off the reader and calls itself for the elements of arrays and objects,
// so values that follow each other can be read by calling it again.
std::string describeValue(AmfDataReader& in) {
    std::ostringstream out;
    switch (const Amf0Marker marker = in.readMarker()) {
        case Amf0Marker::kNumber:
            out.precision(12);
            out << in.readDouble();
            break;
        case Amf0Marker::kString:
            out << "'" << in.readString() << "'";
            break;
        // Just the length is shown, which also lets a test see that the long form was chosen.
        case Amf0Marker::kLongString:
            out << "long " << in.readLongString().size();
            break;
        // The skipped byte is the AMF3 marker. The length byte after it holds the length doubled
        // plus 1, so 7 stands for 3 bytes. Reading a single byte for it covers arrays of up to 63
        // bytes.
        case Amf0Marker::kSwitchToAmf3:
            in.skip(1);
            out << "<" << asText(in.readBytes(in.readU8() / 2)) << ">";
            break;
        case Amf0Marker::kStrictArray:
            out << "[";
            for (uint32_t count = in.readU32(); count; --count)
                out << describeValue(in) << (count > 1 ? " " : "");
            out << "]";
            break;
        default:
            // An ECMA array has a 4-byte count before its keys; past that it reads like an object.
            // Any other marker without a case of its own is taken for an object too.
            if (marker == Amf0Marker::kEcmaArray) in.skip(4);
            out << "{";
            // An empty key ends the object. The separator starts out empty and becomes a space
            // after the first pair.
            for (std::string_view key, blank; !(key = in.readString()).empty(); blank = " ")
                out << blank << key << ":" << describeValue(in);
            // The end marker follows the empty key and has to be consumed here, or the next value
            // would start in the wrong place.
            out << (in.readMarker() == Amf0Marker::kObjectEnd ? "}" : " without an end");
    }
    return out.str();
}

// Media as "v40:2701", data as "d0:'name'{key:value}".
std::string describe(const MediaMessage& message) {
    const std::string time = std::to_string(message.timestamp) + ":";
    if (!message.isData())
        return (message.type == MediaMessage::kVideo ? "v" : "a") + time + toHex(message.payload);
    AmfDataReader in(message.payload);
    // An AMF3 data message has one byte in front of values that are otherwise written like those
    // of an AMF0 message.
    if (message.type == MediaMessage::kAmf3Data) in.skip(1);
    std::string text = "d" + time;
    while (in.remaining()) text += describeValue(in);
    return text;
}

// Keeps source, container and last result together. With isWhole false the source stays
// unfinished, so a test can append more bytes and call read() again.
struct Reader {
    explicit Reader(const std::string& file, Container::Options options = {}, bool isWhole = true)
        : options(options) {
        source.append(asBytes(file));
        // Finishing tells the container that no more will come, which turns waiting for data into
        // an end or a broken file.
        if (isWhole) source.finish();
        container = Container::open(source, options, opening);
    }

    // As far as it goes now. Metadata are only named.
    std::string read(size_t most = SIZE_MAX) {
        // A container that could not be opened for lack of bytes is tried again here, so callers
        // may append and read without opening anything themselves.
        if (opening == Opening::kNeedsData) container = Container::open(source, options, opening);
        std::string all;
        // The count is checked before next() is called, so read(1) takes one message and leaves
        // the second in the container. The reading that ended the loop is kept for the tests; it
        // stays as it was when the count ran out or there is no container.
        for (MediaMessage message;
             container && most-- && (reading = container->next(message)) == Reading::kMessage;) {
            const std::string text = describe(message);
            // The prefix d0:'onMetaData' is 15 characters long, so what is kept begins with the
            // brace of the object. The text returned has just "meta" in its place, and cases about
            // messages need not repeat the metadata.
            if (text.starts_with("d0:'onMetaData'")) metaData = text.substr(15);
            all += (text.starts_with("d0:'onMetaData'") ? "meta" : text) + " ";
        }
        return all;
    }

    Container::Options options;
    MediaMemorySource source;
    // Has no initial value; Container::open() sets it in the constructor.
    Opening opening;
    Reading reading = Reading::kNeedsData;
    // Goes on reading from source after open(), so it is declared below it and destroyed first.
    std::unique_ptr<Container> container;
    std::string metaData;
};

// In the avcC bytes 4D is profile 77 and 1F is level 31, which the metadata test expects to find
// again.
const std::string kAvc = videoEntry("avc1", 64, 48, box("pasp") + box("avcC", fromHex("01 4D 00 1F")));
// The width of 100 is no multiple of 16: 112 - 100 = 12 gives the C, and the height of 48 needs
// nothing, hence the byte C0 in each VP6 message of these tracks.
const std::string kVp6 = videoEntry("VP6F", 100, 48), kMp3 = audioEntry(".mp3");
// 1210 splits into the bits 00010 0100 0010: object type 2, rate index 4 for 44100 Hz, 2 channels.
// The 1190 used further down differs in the rate index, 3 for 48000 Hz.
const std::string kAac = audioEntry("mp4a", fromHex("1210"));

// Edit rates are 16.16 fixed point, so 0x10000 is normal speed. A media time with all bits set
// marks an empty edit, a pause before the media.
constexpr uint32_t kSpeed = 0x10000, kNoMedia = 0xFFFFFFFF;

std::string edits(std::initializer_list<uint32_t> values) {
    return box("edts", box("elst", words({0, uint32_t(values.size() / 3)}) + words(values)));
}

TEST(DataSource, readsAcrossPagesAndOnlyWhatIsThere) {
    std::string bytes(300000, 0);
    // The period of 251 is prime, so bytes taken from a wrong page or offset differ from the
    // expected ones.
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = char(i % 251);
    MediaMemorySource source;
    ASSERT_TRUE(source.append(asBytes(bytes).first(1000)) && source.append(asBytes(bytes).subspan(1000)));
    std::vector<uint8_t> out;
    // The range from 262100 to 262200 crosses 262144, which is 256 KiB, a border for any
    // power-of-two page size up to that.
    ASSERT_TRUE(source.readOnto(262100, 100, out));
    EXPECT_EQ(asText(out), bytes.substr(262100, 100));
    // 299950 + 51 is one byte past the end of 300000; a read that cannot be met in full has to
    // fail.
    EXPECT_FALSE(source.readOnto(299950, 51, out));
    // Position plus length would wrap around to 1 here, so a bounds check by simple addition would
    // let it pass.
    EXPECT_FALSE(source.readOnto(UINT64_MAX, 2, out));
}

TEST(Mp4, listsThePacketsThatFfprobeFinds) {
    for (const std::string name : {"film.mp4", "tail.mov", "cut.mp4"}) {
        Reader reader(mediaFile(name));
        Mp4Movie movie;
        ASSERT_EQ(Mp4Parser::parse(reader.source, movie), Mp4Parser::Result::kComplete);
        std::vector<Mp4Sample> samples = listSamples(movie, reader.source.size());
        EXPECT_TRUE(std::ranges::is_sorted(samples, {}, &Mp4Sample::timeMs));
        // The packet lists hold pictures, MP3 and AAC, so samples of other kinds are dropped
        // before the two are counted against each other.
        std::erase_if(samples, [](const Mp4Sample& sample) {
            using enum Mp4SampleKind;
            return !sample.isPicture() && sample.kind != kMp3Audio && sample.kind != kAacAudio;
        });
        // The lists of packets are in file order, whereas listSamples() sorts by time.
        std::ranges::sort(samples, {}, &Mp4Sample::offset);

        std::istringstream packets(mediaFile(name + ".packets"));
        size_t count = 0;
        char comma;
        for (double shown, decoded, size, offset;
             packets >> shown >> comma >> decoded >> comma >> size >> comma >> offset;) {
            const Mp4Sample& sample = samples.at(count);
            // The count is not advanced here, so the same sample is compared with the next packet.
            if (sample.offset != offset && decoded < -0.03) continue;  // sound that has been cut off
            ++count;
            EXPECT_EQ(sample.offset, offset);
            EXPECT_EQ(sample.size, size);
            // Sample times are whole milliseconds, so rounding alone may differ by 0.5. Packets
            // that are decoded before zero are expected at zero.
            EXPECT_NEAR(sample.timeMs, std::max(decoded, 0.0) * 1000, 0.51);
            EXPECT_NEAR(sample.timeMs + sample.compositionOffsetMs, shown * 1000, 0.51);
        }
        // Catches samples that are left over after the last packet.
        EXPECT_EQ(count, samples.size());
    }
}

// Plain tracks here have the samples a, b and c (61, 62, 63) at 0, 40 and 80 ms. In the first case
// a is decoded at 0 and shown at 66 (hex 42) for 40 ms, which puts the closing message at 106. The
// other two pictures are shown 40 ms before their decoding time, so they move forward to 0 and 40
// with an offset of 0.
TEST(Mp4, wrapsSamplesAsAServerWould) {
    // The second chunk starts three bytes on, so its first sample is d (64) even where the first
    // chunk has used just two bytes.
    const std::string twoChunks = table("stco", 1, {kData, kData + 3});
    // A pause of 60 is 100 ms, then the media starts at 20. Sample b at 40 thus plays at 100 + 40
    // - 20 = 120, while a, which began before the cut, is moved up to 100.
    const std::string late = edits({60, kNoMedia, kSpeed, 72, 20, kSpeed});
    // The first piece plays 40 ms from media time 80, then come 100 ms of pause, then the rest
    // from 40, starting at 140. The key frame and the pictures up to a piece's start are sent
    // between 5000 and 5001 at the time of the piece, since later pictures depend on them.
    const std::string pieces = edits({24, 80, kSpeed, 60, kNoMedia, kSpeed, 0, 40, kSpeed});
    const struct {
        const char* what;
        std::string tracks;
        const char* messages;
    } cases[] = {
        {"H.264 between its configuration and its end",
         Track{.entries = {kAvc},
               .more = table("stss", 1, {1, 3}) + table("ctts", 2, {1, 66, 2, uint32_t(-40)})}
             .bytes(),
         "v0:1700000000014D001F v0:170100004261 v0:270100000062 v40:170100000063 v106:1702000000 "},
        {"the earlier track first; only the first AAC track",
         Track{{kVp6}}.bytes() + Track{.entries = {kAac}, .times = table("stts", 2, {1, 30})}.bytes() +
             Track{{kAac}}.bytes(),
         "v0:24C061 a0:AF001210 a0:AF0161 a30:AF0162 v40:24C062 a60:AF0163 v80:24C063 "},
        {"tracks that begin later, from within their media",
         Track{.entries = {kVp6}, .more = late}.bytes() + Track{.entries = {kMp3}, .more = late}.bytes(),
         "v100:24C061 a100:2F61 v120:24C062 a120:2F62 v160:24C063 a160:2F63 "},
        {"pieces; pictures before one are only decoded",
         Track{.entries = {kVp6}, .more = pieces + table("stss", 1, {1})}.bytes() +
             Track{.entries = {kMp3}, .more = pieces}.bytes(),
         "v0:5000 v0:14C061 v0:24C062 v0:5001 v0:24C063 a0:2F62 a0:2F63 "
         "v140:5000 v140:14C061 v140:5001 v140:24C062 a140:2F61 a140:2F62 v180:24C063 a180:2F63 "},
        {"MP3 that is described as AAC is", Track{{audioEntry("mp4a", "", 0x6B)}}.bytes(),
         "a0:2F61 a40:2F62 a80:2F63 "},
        {"edits that leave nothing do not count",
         Track{.entries = {kMp3}, .more = edits({600, 1000, kSpeed})}.bytes(), "a0:2F61 a40:2F62 a80:2F63 "},
        {"a configuration at each change of description",
         Track{.entries = {kAac, audioEntry("mp4a", fromHex("1190"))},
               .runs = table("stsc", 3, {1, 2, 1, 2, 1, 2}),
               .chunks = twoChunks}
             .bytes(),
         "a0:AF001210 a0:AF0161 a40:AF0162 a80:AF001190 a80:AF0164 "},
        {"of runs for one chunk the last; a run without a description keeps the kind",
         Track{.entries = {kMp3}, .runs = table("stsc", 3, {1, 3, 1, 1, 1, 1, 2, 2, 7}), .chunks = twoChunks}
             .bytes(),
         "a0:2F61 a40:2F64 a80:2F65 "},
        {"samples of an unknown type are passed over",
         Track{.entries = {entry("what"), videoEntry("VP6A", 16, 17)},
               .runs = table("stsc", 3, {1, 2, 1, 2, 1, 2}),
               .chunks = twoChunks}
             .bytes(),
         "v80:250F64 "},
        {"sizes of their own, times in runs, wide offsets",
         Track{.entries = {kMp3},
               .times = table("stts", 2, {1, 5, 1, 0x80000001, 1, 7}),
               .sizes = box("stsz", words({0, 0, 3, 2, 1, 3})),
               .chunks = table("co64", 2, {0, kData})}
             .bytes(),
         "a0:2F6162 a5:2F63 a5:2F646566 "},
        {"no more samples than have sizes",
         Track{.entries = {kMp3}, .runs = table("stsc", 3, {1, 16000000, 1})}.bytes(),
         "a0:2F61 a40:2F62 a80:2F63 "},
        {"a box of size 0 ends its list", Track{{kMp3}}.bytes() + zeros(8) + Track{{kVp6}}.bytes(),
         "a0:2F61 a40:2F62 a80:2F63 "},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Reader(mp4File(c.tracks)).read(), std::string("meta ") + c.messages) << c.what;
}

// An edit counts no further than its media reaches. In the late start 72 would be 120 ms, but from
// 20 just 100 of the 120 ms are left; with the pause of 100 ms that makes 0.2 s.
TEST(Mp4, isAsLongAsItPlays) {
    const struct {
        const char* what;
        std::string boxes, duration;
    } cases[] = {
        {"all of the media", "", "0.12"},
        {"a beginning alone", edits({30, 0, kSpeed}), "0.05"},
        {"a late start, from within the media", edits({60, kNoMedia, kSpeed, 72, 20, kSpeed}), "0.2"},
        {"pieces, the last without a length", edits({24, 80, kSpeed, 60, kNoMedia, kSpeed, 0, 40, kSpeed}),
         "0.22"},
        {"pictures that are shown later than decoded",
         edits({72, 40, kSpeed}) + table("ctts", 2, {1, 40, 2, 50}), "0.12"},
        {"edits that leave nothing", edits({600, 1000, kSpeed}), "0.12"},
    };
    for (const auto& [what, boxes, duration] : cases) {
        Reader reader(mp4File(Track{.entries = {kMp3}, .more = boxes}.bytes()));
        reader.read();
        // The space after the number matters: without it 0.22 would pass for 0.2.
        EXPECT_TRUE(reader.metaData.starts_with("{duration:" + duration + " ")) << what << reader.metaData;
        // The length of the track itself stays that of its media, whatever the edits say.
        EXPECT_NE(reader.metaData.find("{length:120 "), std::string::npos);
    }
}

TEST(Mp4, tellsWhyAFileDoesNotPlay) {
    auto with = [](const std::string& more) {
        return mp4File(Track{.entries = {kMp3}, .more = more}.bytes());
    };
    // Reader finishes the source, so this file without its last byte must come out as broken and
    // not as waiting for data.
    const std::string good = with("");
    std::string nested, manyTracks;
    // Each round puts the box of the round before into a new one, giving 2000 levels that the
    // parser must get through and still open the file.
    for (int i = 0; i < 2000; ++i) nested = box("udta", nested);
    for (int i = 0; i < 65; ++i) manyTracks += Track{{kMp3}}.bytes();
    // A size of 1 says that a 64-bit size follows the type. Such a header takes 16 bytes itself,
    // so a wide size of 16 is an empty box and 0 is impossible.
    const struct {
        const char* what;
        std::string file;
        Opening opening;
    } cases[] = {
        {"too short", "ZMS", Opening::kUnknownFormat},
        {"another format", "<html><body>", Opening::kUnknownFormat},
        {"no movie box", box("ftyp") + box("mdat", "abc"), Opening::kBroken},
        {"a cut movie box", good.substr(0, good.size() - 1), Opening::kBroken},
        {"a wide size of 0", box("ftyp") + number(1) + "free" + zeros(8) + good, Opening::kBroken},
        {"a wide size", box("ftyp") + number(1) + "free" + number(16, 8) + good, Opening::kOpen},
        {"boxes in boxes in boxes", with(nested), Opening::kOpen},
        {"a table outside of tracks", mp4File(table("stts", 2, {1, 1})), Opening::kBroken},
        {"a second movie header", mp4File(box("mvhd", zeros(20))), Opening::kBroken},
        {"a second table of offsets", with(table("co64", 2, {0, 0})), Opening::kBroken},
        {"an empty table", with(table("ctts", 2, {})), Opening::kBroken},
        {"an empty table of key frames", with(table("stss", 1, {})), Opening::kOpen},
        {"a table of a newer version", with(box("stts", words({1 << 24, 0}))), Opening::kOpen},
        {"a huge table", with(box("ctts", words({0, 1398102}))), Opening::kBroken},
        {"no download rates", with(box("pdin", zeros(4))), Opening::kBroken},
        {"half a download rate", with(box("pdin", zeros(16))), Opening::kOpen},
        {"a cut chapter", with(box("chpl", zeros(4) + "\1" + zeros(8) + "\5ab")), Opening::kBroken},
        {"65 tracks", mp4File(manyTracks), Opening::kBroken},
        {"H.264 of another version", mp4File(Track{{videoEntry("avc1", 1, 1, box("avcC", "\2abc"))}}.bytes()),
         Opening::kBroken},
        {"AAC of another type", mp4File(Track{{audioEntry("mp4a", fromHex("2210"))}}.bytes()),
         Opening::kNothingToPlay},
        {"a track without times", mp4File(Track{.entries = {kMp3}, .times = ""}.bytes()),
         Opening::kNothingToPlay},
    };
    for (const auto& c : cases) EXPECT_EQ(Reader(c.file).opening, c.opening) << c.what;
}

TEST(Mp4, describesItselfToScripts) {
    // The five words after 40 bytes belong to the matrix of the track header and describe a
    // quarter turn. Width and height are still expected as the sample entry has them, not swapped.
    const std::string turned =
        box("tkhd", zeros(40) + words({0, 0x10000, 0, uint32_t(-0x10000), 0}) + zeros(24));
    // Rate index 15 says that the rate itself follows in 24 bits: here 00AC44, which is 44100, and
    // then 1 channel.
    const std::string explicitRate = audioEntry("mp4a", fromHex("1780562208"));
    Reader reader(
        mp4File(Track{.entries = {kAvc}, .header = turned, .more = table("stss", 1, {1, 3})}.bytes() +
                Track{.entries = {explicitRate},
                      .media = box("mdhd", words({1 << 24, 0, 0, 0, 0, 1000, 1, 0}) + "\x15\xC7")}
                    .bytes() +
                box("pdin", words({0, 5, 6})) +
                box("udta", box("chpl", zeros(4) + "\1" + number(900, 8) + "\3One"))));
    reader.read();
    // The version 1 media header gives the second track a 64-bit length of 2^32 ms, hence the
    // duration of 4294967.296 s. 15C7 packs three letters of 5 bits each, 5, 14 and 7, into 'eng'.
    // The chapter at 900 lies at 1.5 s on the clock of 600 to the second.
    EXPECT_EQ(reader.metaData,
              "{duration:4294967.296 moovposition:30 width:64 height:48 videocodecid:'avc1' "
              "audiocodecid:'mp4a' "
              "avcprofile:77 avclevel:31 aacaot:2 videoframerate:25 seekpoints:[{time:0 offset:16} "
              "{time:0.08 offset:18}] "
              "audiosamplerate:44100 audiochannels:1 chapters:[{time:1.5 title:'One'}] "
              "progressivedownloadinfo:[{rate:5 initialdelay:6}] "
              "trackinfo:[{length:120 timescale:1000 sampledescription:[{sampletype:'avc1'}]} "
              "{length:4294967296 timescale:1000 language:'eng' sampledescription:[{sampletype:'mp4a'}]}]}");
}

TEST(Mp4, passesTagsOn) {
    auto data = [](uint32_t type, const std::string& value) { return box("data", words({type, 0}) + value); };
    // Type 21 is a signed number, so FFFFFFFE becomes -2. Data of type 0 appear as numbers or as
    // text, depending on the item. The item of type 2 is left out, as is the name box beside a
    // value.
    const std::string items =
        box("\xA9nam", box("name", "x") + data(1, "Title")) +
        box("trkn", data(0, fromHex("0000 0003 000C 0000"))) + box("tmpo", data(21, fromHex("FFFFFFFE"))) +
        box("many", data(0, fromHex("00000001 0102"))) + box("covr", data(13, "one") + data(13, "two")) +
        box("purl", data(0, "http")) + box("none", data(2, "?"));
    // The title has a language and is UTF-16 behind its byte order mark, with a surrogate pair for
    // the emoji. The author has language 0, so its key gets no suffix.
    const std::string file =
        mp4File(Track{{kMp3}}.bytes() +
                box("udta", box("titl", zeros(4) + fromHex("15C7 FEFF 0041 D83DDE00 0000")) +
                                box("auth", zeros(6) + "Me") + box("meta", zeros(4) + box("ilst", items))));
    for (const bool amf3 : {false, true}) {
        Reader reader(file, {.amf3Data = amf3});
        reader.read();
        // Byte arrays exist in AMF3 alone: with it the two covers form one list, without it each
        // leaves a 0 under its key.
        const std::string tags =
            std::string("tags:{titl-eng:'A😀' auth:'Me' ©nam:'Title' trkn:[3 12] tmpo:-2 many:[1 258] ") +
            (amf3 ? "covr:[<one> <two>]" : "covr:0 covr:0") + " purl:'http'}";
        EXPECT_NE(reader.metaData.find(tags), std::string::npos) << reader.metaData;
    }
}

TEST(Mp4, turnsTextsAndImagesIntoEvents) {
    // The same few bytes serve many boxes. As a text box, range twice gives top 1, left 2, bottom
    // 1, right 2.
    const std::string style = fromHex("0001 0002 0003 04 05 00000006"), range = fromHex("0001 0002");
    // The unknown box "what" is passed over. The last box gives a wide size of 0, which ends the
    // list, so its color of 0 does not replace the 7 from before.
    const std::string sample =
        counted("Hi") + box("styl", number(1, 2) + style) + box("hlit", range) + box("hclr", number(7)) +
        box("krok", number(500) + number(1, 2) + number(1500) + range) + box("dlay", number(250)) +
        box("what", "?") + box("href", range + "\1u\1a") + box("tbox", range + range) + box("blnk", range) +
        box("twrp", "\1") + box("drpo", range) + box("drpt", "\1") + number(1) + "hclr" + zeros(8);
    const std::string fonts = box("ftab", fromHex("0002 0001 01") + "A" + fromHex("0002 02") + "BC");
    const Track text{
        .entries = {entry("tx3g", fromHex("00000009 01 FF 0000000A") + range + range + style + fonts)},
        .sizes = box("stsz", words({0, uint32_t(sample.size()), 1}))};
    Reader reader(mp4File(text.bytes(), sample));
    const std::string styleText = "{startchar:1 endchar:2 fontid:3 facestyleflags:4 fontsize:5 textcolor:6}";
    EXPECT_EQ(reader.read(),
              "meta d0:'onTextData'{trackid:0 text:'Hi' style:[" + styleText +
                  "] highlight:{startchar:1 endchar:2} "
                  "highlightcolor:7 karaoke:{starttime:0.5 highlight:[{endtime:1.5 startchar:1 endchar:2}]} "
                  "scrolldelay:0.25 "
                  "hypertext:{startchar:1 endchar:2 url:'u' alt:'a'} textbox:{top:1 left:2 bottom:1 right:2} "
                  "blink:{startchar:1 endchar:2} wrapflag:1 dropshadowoffsetx:1 dropshadowoffsety:2 "
                  "dropshadowalpha:0} ");
    EXPECT_TRUE(reader.metaData.ends_with(
        "{sampletype:'tx3g' displayflags:9 horizontaljustification:1 verticaljustification:255 "
        "backgroundcolor:10 "
        "defaulttextbox:{top:1 left:2 bottom:1 right:2} defaultstyle:" +
        styleText + " fonttable:[{fontid:1 fontname:'A'} {fontid:2 fontname:'BC'}]}]}]}"))
        << reader.metaData;

    const std::string images = mp4File(Track{{entry("png ")}}.bytes());
    // Without AMF3 the event still comes but lacks the image bytes.
    EXPECT_EQ(Reader(images).read(2), "meta d0:'onImageData'{trackid:0} ");
    EXPECT_EQ(Reader(images, {.amf3Data = true}).read(2), "meta d0:'onImageData'{trackid:0 data:<a>} ");
}

TEST(Mp4, findsXmpBesideTheMovieBox) {
    auto xmp = [](const std::string& text) {
        return box("uuid", fromHex("BE7ACFCB97A942E89C71999491E3AFAC") + text);
    };
    // A uuid box with another identifier must not be taken for XMP.
    const std::string file = mp4File(Track{{kMp3}}.bytes()), other = box("uuid", zeros(16));
    EXPECT_EQ(Reader(file + other + xmp("<x/>")).read(3), "meta d0:'onXMPData'{data:'<x/>'} a0:2F61 ");
    // 65536 is one more than the 16-bit length of a short AMF0 string can tell, so the long form
    // is needed.
    EXPECT_EQ(Reader(box("ftyp") + xmp(std::string(65536, 'x')) + file).read(2),
              "meta d0:'onXMPData'{data:long 65536} ");
    // An mdat box between the movie box and the XMP keeps it from being reported.
    EXPECT_EQ(Reader(file + box("mdat") + xmp("<x/>")).read(2), "meta a0:2F61 ");
}

TEST(Mp4, seeksToKeyFramesAndRepeatsWhatStillHolds) {
    // Samples 1 and 2 are key frames at 0 and 40, and the picture at 80 depends on the second. A
    // seek to 80 therefore starts at 40.
    const Track keyed{.entries = {kVp6}, .more = table("stss", 1, {1, 2})};
    // Images last 1000 ms each, so the first still holds at 40 and has to be sent again there.
    const Track image{.entries = {entry("gif ")}, .times = table("stts", 2, {3, 1000})};
    const Track joined{.entries = {kAac, audioEntry("mp4a", fromHex("1190"))},
                       .runs = table("stsc", 3, {1, 1, 1, 2, 2, 2}),
                       .chunks = table("stco", 1, {kData, kData + 1})};
    const Track late{.entries = {kAac}, .more = edits({600, kNoMedia, kSpeed, 0, 0, kSpeed})};
    // 14 of 600 to the second is 23 ms. The pictures of rightBehind start after less than 2 ms,
    // and a seek to 0 must still begin at the very start with either track.
    const Track behindSound{.entries = {kVp6}, .more = edits({14, kNoMedia, kSpeed, 0, 0, kSpeed})};
    const Track rightBehind{.entries = {kVp6}, .more = edits({1, kNoMedia, kSpeed, 0, 0, kSpeed})};
    const struct {
        std::string tracks;
        int32_t time;
        const char* then;
    } cases[] = {
        {keyed.bytes(), 0, "meta v0:14C061 "},
        {keyed.bytes(), 37, "meta v0:14C061 "},
        {keyed.bytes(), 38, "v40:14C062 v80:24C063 "},  // it may be meant
        {keyed.bytes(), 80, "v40:14C062 v80:24C063 "},
        {Track{{kMp3}}.bytes() + keyed.bytes(), 40, "a40:2F62 v40:14C062 "},
        {Track{{kVp6}}.bytes(), 80, "v80:24C063 "},
        {keyed.bytes() + image.bytes(), 90, "d40:'onImageData'{trackid:1} v40:14C062 "},
        {joined.bytes(), 80, "a80:AF001190 a80:AF0163 "},
        {late.bytes(), 1040, "a1040:AF001210 a1040:AF0162 "},
        {Track{{kMp3}}.bytes() + behindSound.bytes(), 20, "v23:24C061 a40:2F62 "},
        {Track{{kMp3}}.bytes() + behindSound.bytes(), 0, "meta a0:2F61 "},
        {Track{{kMp3}}.bytes() + rightBehind.bytes(), 0, "meta a0:2F61 "},
    };
    for (const auto& c : cases) {
        Reader reader(mp4File(c.tracks));
        // Reading to the end first makes each seek go back, so the container has to send again
        // what it has already sent, such as configurations.
        reader.read();
        EXPECT_EQ(reader.container->seek(c.time), Seeking::kDone);
        EXPECT_EQ(reader.read(2), c.then);
    }
    // Sound that outlasts the pictures goes on from any place.
    Reader song(
        mp4File(Track{.entries = {kMp3}, .times = table("stts", 2, {3, 60000})}.bytes() + keyed.bytes()));
    song.read();
    EXPECT_EQ(song.container->seek(70000), Seeking::kDone);
    // The seek lands on the sound that is playing at 70000, the one from 60000. The last key frame
    // is sent again at that time, followed by the picture after it, so the last image stands while
    // the sound goes on.
    EXPECT_EQ(song.read(), "v60000:5000 v60000:14C062 v60000:5001 v60000:24C063 a60000:2F62 a120000:2F63 ");

    Reader reader(mp4File(keyed.bytes()));
    reader.read(1);
    // The last sample starts at 80, so 81 is refused although the movie plays until 120. Nothing
    // more is read afterwards, even though just the metadata had been taken before.
    EXPECT_EQ(reader.container->seek(81), Seeking::kInvalidTime);
    EXPECT_EQ(reader.read(), "");
}

// Pictures 100 ms apart; every third is a key frame.
std::string zmsPictures(int count) {
    std::string tags;
    // A sound follows each picture at the same time, so a read after a seek shows that the picture
    // comes first.
    for (int i = 0; i < count; ++i)
        tags += zmsTag(9, i * 100, i % 3 ? "\x22" : "\x12") + zmsTag(8, i * 100, "\x2F");
    return zmsFile(tags);
}

TEST(Zms, seeksForwardToAKeyFrame) {
    Reader reader(zmsPictures(6000));
    EXPECT_EQ(reader.read(3), "v0:12 a0:2F v100:22 ");
    // One reader takes all four seeks in turn, so they go forward, back and far ahead. Between the
    // key frames at 300 and 600, 400 goes on to 600 while 350 returns to 300.
    for (const auto& [time, then] :
         {std::pair{400, "v600:12 "}, {0, "v0:12 "}, {350, "v300:12 "}, {599650, "v599700:12 "}}) {
        // A long seek is done in parts: kUnfinished asks for the same call again with the same
        // time.
        Seeking result;
        while ((result = reader.container->seek(time)) == Seeking::kUnfinished) continue;
        EXPECT_EQ(result, Seeking::kDone);
        EXPECT_EQ(reader.read(1), then);
    }
    // 0x12345678 is 305419896 and needs all 32 bits of the time, more than the 24 that a tag keeps
    // together.
    EXPECT_EQ(Reader(zmsFile(zmsTag(8, 0x12345678, "\x2F"))).read(), "a305419896:2F ");
}

// Who steps by the length of a picture may ask a little too early or too late.
TEST(Zms, seeksToTheKeyFrameThatIsMeant) {
    const std::string first = zmsTag(9, 33, "\x12"), next = zmsTag(9, 67, "\x12"),
                      last = zmsTag(9, 100, "\x12");
    const std::string sound = zmsTag(8, 68, "\x2F");
    // The length is given since the string holds a zero byte, at which it would otherwise end.
    const std::string opening = zmsTag(9, 0, std::string("\x17\0", 2));  // no picture yet
    const auto keysAt = [](std::initializer_list<int32_t> times) {
        std::string tags;
        for (const int32_t time : times) tags += zmsTag(9, time, "\x12");
        return tags;
    };
    const std::string late = keysAt({23, 63, 103});
    const std::string lateByTwo = keysAt({80, 120, 160});
    const std::string lateByAlmostTwo = keysAt({64, 97, 131, 164, 197});
    // A key frame up to 2 ms away from the time is taken: 65 and 69 both find 67, but 64 and 70 do
    // not. Times may also be counted from the first picture: with pictures from 23 on, 40 means
    // 63, and with pictures from 64 on, 133 means 197. A key frame at the very time goes first, so
    // 131 stays 131.
    const struct {
        std::string tags;
        int32_t time;
        const char* then;
    } cases[] = {
        {first + next + last, 65, "v67:12 "},
        {first + next + sound + last, 69, "v67:12 "},
        {first + next + last, 64, "v33:12 "},
        {first + next + sound + last, 70, "v100:12 "},
        {opening + first + next, 17, "v33:12 "},
        {opening + first + next, 0, "v0:1700 "},
        {opening + zmsTag(9, 0, "\x17") + next, 17, "v0:1700 "},
        {opening + late, 40, "v63:12 "},
        {opening + late, 80, "v103:12 "},
        {lateByTwo, 40, "v80:12 "},
        {lateByTwo, 80, "v80:12 "},
        {lateByAlmostTwo, 133, "v197:12 "},
        {lateByAlmostTwo, 131, "v131:12 "},
        {zmsTag(8, 0, "\x2F") + zmsTag(9, 500, "\x12") + zmsTag(9, 600, "\x12"), 100, "v500:12 "},
    };
    for (const auto& c : cases) {
        Reader reader(zmsFile(c.tags));
        reader.read();
        EXPECT_EQ(reader.container->seek(c.time), Seeking::kDone);
        EXPECT_EQ(reader.read(1), c.then) << c.time;
    }
    Reader beginning(zmsFile(keysAt({50, 90, 130, 170})));
    // Here a single message has been read, so the target still lies ahead. 80 counted from the
    // first picture at 50 gives 130, although 90 is nearer.
    beginning.read(1);
    EXPECT_EQ(beginning.container->seek(80), Seeking::kDone);
    EXPECT_EQ(beginning.read(1), "v130:12 ");
}

TEST(Zms, soundThatOutlastsThePicturesGoesOnFromAnyPlace) {
    std::string sounds;
    for (int i = 0; i < 90; ++i) sounds += zmsTag(8, i * 100, "\x2F");
    // Ends the H.264 stream at time 0 but stands behind all the sounds in the file.
    const std::string end = zmsTag(9, 0, std::string("\x17\2\0\0\0", 5));
    const std::string first = zmsTag(9, 0, fromHex("17 01 000028 61")),
                      second = zmsTag(9, 40, fromHex("27 01 000000 62"));
    Reader song(zmsFile(first + second + sounds + end));
    song.read(1);
    EXPECT_EQ(song.container->seek(5000), Seeking::kDone);
    // Both pictures are sent at 5000 but keep the time at which they are shown, 40: the 24-bit
    // offset FFECA0 is -4960, and 5000 - 4960 = 40. For the first that was 0 + 40 before, for the
    // second 40 + 0.
    EXPECT_EQ(song.read(5), "v5000:5000 v5000:1701FFECA061 v5000:5001 v5000:2701FFECA062 a5000:2F ");
}

TEST(Zms, seeksBeyondWhatHasArrivedByTheMoviesVersion) {
    // The shorter file is the beginning of the longer one, so cutting off its length leaves the
    // tags from 500 to 900.
    const std::string first = zmsPictures(5), rest = zmsPictures(10).substr(first.size());
    // Neither source is finished, so the two readers differ just in waitsAtTheEnd: one refuses a
    // time beyond the data, the other asks for more and is to seek again once it is there.
    Reader newer(first, {}, false), older(first, {.waitsAtTheEnd = true}, false);
    EXPECT_EQ(newer.container->seek(850), Seeking::kInvalidTime);
    // Pictures up to 400 have arrived, and the last key frame among them is at 300.
    EXPECT_EQ(newer.container->validSeekTime(), 300);
    EXPECT_EQ(older.container->seek(850), Seeking::kNeedsData);
    for (Reader* reader : {&newer, &older}) reader->source.append(asBytes(rest));
    EXPECT_EQ(newer.read(2), "v300:12 a300:2F ");  // it goes on where it could have gone
    EXPECT_EQ(older.container->seek(850), Seeking::kDoneQuietly);
    EXPECT_EQ(older.read(1), "v900:12 ");
}

TEST(Containers, giveTheSameHoweverAFileArrivesAndEndWhereItIsCut) {
    for (const std::string& file :
         {mediaFile("film.mp4"), mediaFile("tail.mov"), mediaFile("cut.mp4"), zmsPictures(20)}) {
        const std::string whole = Reader(file).read();
        // Starts with no bytes at all, so even the opening is repeated by read() until enough has
        // come.
        Reader trickled("", {}, false);
        std::string all;
        for (size_t at = 0; at < file.size(); at += 7) {
            trickled.source.append(asBytes(file.substr(at, 7)));
            all += trickled.read();
        }
        // The trickled source is never finished, so every message must be given out without
        // waiting for the end of the file.
        EXPECT_EQ(all, whole);

        // The step grows with the file, which keeps it to at most 150 cuts for each.
        for (size_t length = 0; length < file.size(); length += 1 + file.size() / 150) {
            Reader cut(file.substr(0, length));
            // A cut may shorten the output but not change it. The metadata count just as "meta"
            // here, so their contents may differ. This read also sets the reading and opening that
            // the next check looks at.
            EXPECT_TRUE(whole.starts_with(cut.read())) << length;
            EXPECT_TRUE(cut.container ? cut.reading == Reading::kEnded : cut.opening != Opening::kNeedsData)
                << length;
        }
    }
}

}  // namespace
