/*
 * Puts ID3 tags together byte by byte and checks the texts that come out. number(), frame() and
 * tag() nest to form a tag, and read() turns the reader's answer into one string, so a case is
 * just bytes and the expected string. Further tests damage those same cases at random, feed a file
 * to the collector in single bytes, and read the fixed block of 128 bytes at the end of a file.
 * Literals with zeros in them need the s suffix, or they would end at the first zero.
 */
#include <gtest/gtest.h>
#include <zlib.h>

#include <random>

#include "media/sound/id3_reader.h"

namespace {

using namespace std::string_literals;

std::string number(size_t value) {  // below 128: the same with 7 or 8 bits in a byte
    return "\0\0\0"s + char(value);
}

// The size counts only the data, not the ten bytes of id, size and flags before it. Of the two
// flag bytes only the second, format, can be chosen.
std::string frame(const std::string& id, const std::string& data, char format = 0) {
    return id + number(data.size()) + '\0' + format + data;
}

std::string tag(char version, const std::string& frames, char flags = 0) {
    return "ID3"s + version + '\0' + flags + number(frames.size()) + frames;
}

std::string deflated(const std::string& text) {
    Bytef packed[100];
    // Goes in as the room there is and comes back as the length used, so the texts have to be
    // short.
    uLongf size = sizeof packed;
    compress(packed, &size, reinterpret_cast<const Bytef*>(text.data()), text.size());
    return {packed, packed + size};
}

std::string read(const std::string& text, int movieVersion = 9) {
    const std::vector<uint8_t> bytes(text.begin(), text.end());
    Id3Reader reader;
    const int64_t length = reader.parseHeader(bytes);
    // A length that is not positive is put into the result: -1 for a tag that is refused, 0 for
    // one that is not all there.
    std::string all = length > 0 ? "" : std::to_string(length);
    for (Id3Reader::Frame each; reader.readFrame(&each, movieVersion);)
        all += each.id + "=" + each.text + " ";
    return all;
}

// Placed after another frame, it shows whether reading went on past that frame. It must stay above
// kCases, which copies it while being initialized.
const std::string kNext = frame("TPE1", "\0next"s);

// The first byte of a text selects its encoding: 0 Latin-1, 1 UTF-16 with a byte order mark, 2
// UTF-16 with the high byte first, 3 UTF-8. A compressed frame states its unpacked length, so
// "\0zip" needs 4, and with 5 reading stops even before kNext.
const std::pair<std::string, const char*> kCases[] = {
    {tag(5, kNext), "-1"},
    {tag(3, kNext, 0x20), "-1"},
    {tag(3, kNext).substr(0, 15), "0"},
    {tag(2, kNext), ""},
    {tag(3, frame("TIT2", "\0caf\xE9\0more"s) + "\0\0\0\0"s + kNext), "TIT2=café "},
    {tag(3, frame("TIT2", "\1\xFF\xFEh\0\x3D\xD8\x00\xDE"s) + frame("TALB", "\1\xFE\xFF\0h"s)),
     "TIT2=h😀 TALB=h "},
    {tag(4, frame("TIT2", "\2\xD8\x3D\0x\0y"s) + frame("TALB", "\3é")), "TIT2=y TALB=é "},
    {tag(3, frame("COMM", "\0engabout\0text"s) + frame("TXXX", "\0key\0value"s)), "COMM=text TXXX=value "},
    {tag(3, frame("WCOM", "http://a") + frame("WXXX", "\2\0d\0\0http://b"s)), "WXXX=http://b "},
    {tag(3, frame("APIC", "\0x"s) + frame("TIT2", "k\0x"s, 0x40) + frame("TIT2", "\0x"s, 0x01) + kNext),
     "TPE1=next "},
    {tag(3, frame("TIT2", "g\0x"s, 0x20) + frame("TALB", "")), "TIT2=x "},
    {tag(3, frame("TIT2", number(4) + deflated("\0zip"s), char(0x80)) + kNext), "TIT2=zip TPE1=next "},
    {tag(4, frame("TIT2", number(4) + deflated("\0zip"s), 0x09) + kNext), "TIT2=zip TPE1=next "},
    {tag(3, frame("TIT2", number(5) + deflated("\0zip"s), char(0x80)) + kNext), ""},
    {tag(3, frame("TIT2", "\xFF\xFF\xFF\xFFx", char(0x80)) + frame("TIT2", "x", char(0x80))), ""},
    {tag(3, "TIT2"s + number(3) + "\0\0\0\xFF\0x"s + kNext, char(0x80)), "TIT2=ÿx TPE1=next "},
    {tag(4, frame("TIT2", "\0\xFF\0x"s, 0x02) + kNext), "TIT2=ÿx TPE1=next "},
    {tag(3, number(2) + "ab" + kNext, 0x40), "TPE1=next "},
    {tag(4, number(6) + "ab" + kNext, 0x40), "TPE1=next "},
    {tag(3, "TIT2\xFF\xFF\xFF\xFF\0\0\0x"s), ""},
};

TEST(Id3, ReadsTheTextsOfATag) {
    for (const auto& [bytes, texts] : kCases) EXPECT_EQ(read(bytes), texts) << testing::PrintToString(bytes);
    const std::string withEmpty = tag(3, kNext + frame("TALB", "\0"s));
    // read() uses one Frame for all, so for a movie of version 8 an empty text leaves the previous
    // one standing. From version 9 on it is emptied.
    EXPECT_EQ(read(withEmpty, 8), "TPE1=next TALB=next ");
    EXPECT_EQ(read(withEmpty, 9), "TPE1=next TALB= ");
}

TEST(Id3, DamageNeverGivesMoreThanIsThere) {
    std::minstd_rand random(5);
    for (int round = 0; round < 20000; ++round) {
        std::string bytes = kCases[round % std::size(kCases)].first;
        // The letters ID3 are spared, since otherwise the damage would often end at the first
        // check.
        for (int i = 0; i < 2; ++i) bytes[3 + random() % (bytes.size() - 3)] = char(random());
        // A Latin-1 byte takes at most two bytes in UTF-8, and the few characters that read() adds
        // to a frame are fewer than its header has.
        ASSERT_LE(read(bytes).size(), 2 * bytes.size());
    }
}

TEST(Id3, TagsAreCollectedFromPieces) {
    std::string trailer = "TAGSong \t";
    // The letters TAG, three fields of 30 and a year of 4 make 97 bytes. The comment's 28, a zero,
    // the track and the genre fill up the 128.
    trailer.resize(97);
    trailer += std::string(28, 'c') + "\0\7\x11"s;
    const std::string first = tag(3, kNext), file = first + std::string(200, 'x') + trailer;
    Id3Collector collector;
    for (size_t i = 0; i < file.size(); ++i) {
        // Only the byte that completes the tag at the start gives true. Nothing after it does, not
        // even the trailer.
        EXPECT_EQ(collector.take({reinterpret_cast<const uint8_t*>(&file[i]), 1}), i + 1 == first.size());
    }
    ASSERT_TRUE(collector.finish());
    EXPECT_EQ(std::string(collector.tag().begin(), collector.tag().end()), first);
    std::string members;
    for (const auto& [name, text] : readId3Trailer(collector.trailer())) members += name + "=" + text + " ";
    EXPECT_EQ(members,
              "songname=Song artist= album= year= comment=" + std::string(28, 'c') + " track=7 genre=17 ");
}

TEST(Id3, ATrailersLettersAreThoseOfTheSystemOrUtf8) {
    const std::string full(28, 'x');
    // The title has 30 bytes, and the third and fifth cases fill it entirely. Both end in a byte
    // that could begin a UTF-8 character. In the third nothing else is UTF-8, so the byte is a
    // letter of its own, while the é at the start of the fifth marks the text as UTF-8, and the
    // half character is dropped.
    const std::pair<std::string, std::string> cases[] = {
        {"Bj\xF6rk", "Björk"},
        {"Björk", "Björk"},
        {full + "x\xE9", full + "xé"},
        {"\x93quoted\x94", "“quoted”"},
        {"é" + full.substr(1) + "\xC3", "é" + full.substr(1)},  // half of a character that was cut
    };
    for (const auto& [stored, text] : cases) {
        std::string trailer = "TAG" + stored;
        trailer.resize(128);
        const std::span bytes(reinterpret_cast<const uint8_t*>(trailer.data()), trailer.size());
        EXPECT_EQ(readId3Trailer(bytes)[0].text, text);
    }
}

}  // namespace
