/*
 * Feeds chunk streams, written out as hex digits and cut into pieces, to a ChunkReader and
 * compares a text made of its messages; then lets the reader read back what a ChunkWriter has
 * written. One reader or writer has to live through a whole stream, since later headers leave out
 * what earlier ones on their lane have said and the chunk size changes on the way.
 */
#include <gtest/gtest.h>

#include "net/rtmp/wire/chunk_reader.h"
#include "net/rtmp/wire/chunk_writer.h"
#include "tests/media/pipeline/media_files.h"

namespace {

using Bytes = std::vector<uint8_t>;

// The digits stand in groups with spaces between them, which fromHex has to pass over.
Bytes bytesOf(const std::string& digits) {
    const std::string text = fromHex(digits);
    return {text.begin(), text.end()};
}

// "type/time/stream/first bytes" of each message, then "!" when the reader refuses to go on.
std::string read(const Bytes& bytes, size_t pieceSize) {
    ChunkReader reader;
    std::string seen;
    for (size_t at = 0; at < bytes.size(); at += pieceSize) {
        const std::span piece = std::span(bytes).subspan(at, std::min(pieceSize, bytes.size() - at));
        const bool isSound = reader.read(piece, [&](const MediaMessage& message) {
            // The cast prints times from 0x80000000 on as positive numbers: 0xFFFFFFFF becomes
            // 4294967295, not -1.
            seen += std::to_string(message.type) + "/" + std::to_string(uint32_t(message.timestamp)) + "/" +
                    std::to_string(message.streamId) + "/";
            for (size_t i = 0; i < std::min<size_t>(message.payload.size(), 3); ++i)
                seen += char(message.payload[i]);
            seen += " ";
        });
        // Messages that came before the refusal stay in the text, in front of the mark.
        if (!isSound) return seen + "!";
    }
    return seen;
}

std::string repeat(const std::string& text, int count) {
    std::string all;
    while (count--) all += text;
    return all;
}

// The upper two bits of a header's first byte tell how much follows, the lower six name the lane:
// 43 is form 1 on lane 3, which has a time difference, a length and a type but no stream. So
// 000005 after time 10 gives 15.
TEST(ChunkReader, followsEveryFormOfHeader) {
    const std::string begin = "03 00000A 000001 08 01000000 61 ";  // time 10, one byte, sound, stream 1
    const struct {
        std::string bytes, messages;
    } cases[] = {
        {begin + "43 000005 000002 09 6263 83 000003 6465 C3 6667",
         "8/10/1/a 9/15/1/bc 9/18/1/de 9/21/1/fg "},
        // The last time field counts again, whatever it was.
        {begin + "C3 62", "8/10/1/a 8/20/1/b "},
        {"43 000007 000001 08 61", "8/7/0/a "},
        // Lanes of one, two and three bytes; two alternate.
        {"00 01 000000 000001 08 01000000 61 01 0203 000000 000001 08 02000000 62 C0 01 63 C1 0203 64",
         "8/0/1/a 8/0/2/b 8/0/1/c 8/0/2/d "},
        {"04 000001 000081 08 01000000 " + repeat("61", 128) + "05 000002 000082 09 01000000 " +
             repeat("62", 128) + "C4 61 C5 6262",
         "8/1/1/aaa 9/2/1/bbb "},
        // A long time stands behind each header of its lane, until a short one follows.
        {"03 FFFFFF 000081 08 01000000 01000000 " + repeat("61", 128) + "C3 01000000 61 83 000001 " +
             repeat("62", 128) + "C3 62",
         "8/16777216/1/aaa 8/16777217/1/bbb "},
        {"03 FFFFFF 000001 08 01000000 FFFFFFFF 61 83 000002 62", "8/4294967295/1/a 8/1/1/b "},
        // The chunk size changes between the pieces of a message.
        {"04 000000 000084 08 01000000 " + repeat("61", 128) +
             "02 000000 000004 01 00000000 00000003 C4 616161 C4 61",
         "1/0/0/" + std::string("\0\0\0", 3) + " 8/0/1/aaa "},
        {"04 000000 000084 08 01000000 " + repeat("61", 128) + "02 000000 000004 02 00000000 00000004 " +
             "04 000000 000001 08 01000000 62",
         "2/0/0/" + std::string("\0\0\0", 3) + " 8/0/1/b "},
        {"03 000000 000000 08 01000000 C3", "8/0/1/ 8/0/1/ "},
        // What no sound sender writes
        {"83 000000", "!"},
        {"C3", "!"},
        {"03 000000 000081 08 01000000 " + repeat("61", 128) + "43 000000 000001 08", "!"},
        {"02 000000 000004 01 00000000 00000000", "!"},
        {"02 000000 000004 01 00000000 01000000", "!"},
        {"02 000000 000003 05 00000000 000000", "!"},
        {"02 000000 000005 04 00000000 0006000000", "!"},
    };
    for (const auto& c : cases) {
        // Single bytes cut through each header field, pieces of seven cut at changing places, and
        // the last size takes a case whole.
        for (const size_t pieceSize : {size_t(1), size_t(7), size_t(1 << 20)}) {
            EXPECT_EQ(read(bytesOf(c.bytes), pieceSize), c.messages) << &c - cases;
        }
    }
}

// The chunk size becomes 8 MiB, then five lanes each announce 16777215 bytes and send 8388608 of
// them. No message is complete, so a reader that kept everything would hold 40 MiB.
TEST(ChunkReader, limitsWhatIsUnfinished) {
    Bytes open = bytesOf("02 000000 000004 01 00000000 00800000");
    for (const char* lane : {"03", "04", "05", "06", "07"}) {
        const Bytes header = bytesOf(std::string(lane) + " 000000 FFFFFF 08 01000000");
        open.insert(open.end(), header.begin(), header.end());
        open.resize(open.size() + 0x800000);
    }
    EXPECT_TRUE(read(open, 1 << 16).ends_with("!"));
}

TEST(ChunkWriter, writesWhatTheReaderReads) {
    ChunkWriter writer;
    Bytes bytes;
    const Bytes long1(1000, 'x');
    // Three bytes hold a time up to 0xFFFFFE, as 0xFFFFFF announces the long field, so the values
    // lie on both sides of that limit.
    for (const uint32_t time : {5u, 0xFFFFFEu, 0xFFFFFFu, 0xFFFFFFFFu}) {
        writer.write({MediaMessage::kVideo, int32_t(time), 70000, long1}, bytes);
        // This sets the size to 512. From the second round on 1000 bytes go out as 512 and 488,
        // where the starting size of 128 had needed eight chunks.
        writer.write({MediaMessage::kChunkSize, 0, 0, {0, 0, 2, 0}}, bytes);
        writer.write({MediaMessage::kAudio, int32_t(time), 1, {}}, bytes);
    }
    std::string expected;
    for (const char* time : {"5", "16777214", "16777215", "4294967295"}) {
        expected +=
            std::string("9/") + time + "/70000/xxx 1/0/0/" + std::string("\0\0\2", 3) + " 8/" + time + "/1/ ";
    }
    EXPECT_EQ(read(bytes, 11), expected);
    // One byte more than the three-byte length of a header can state.
    EXPECT_FALSE(writer.write({MediaMessage::kVideo, 0, 1, Bytes(0x1000000)}, bytes));
}

}  // namespace
