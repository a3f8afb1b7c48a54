/*
 * Builds small MP4 files in memory as byte strings. Each box is made from a finished body, because
 * its length goes in front, so a file grows from the inside out: tables and sample entries, then a
 * track, then the movie. Chunk offsets count from the start of the file, so the default track
 * depends on the layout that mp4File gives.
 */
#pragma once

#include "tests/media/pipeline/media_files.h"

// MP4 files that no tool writes. Media data stand first, from offset kData on.

constexpr uint32_t kData = 16;

inline std::string box(const std::string& type, const std::string& body = "") {
    // The length counts its own four bytes and the four of the type: an empty box states 8.
    return number(body.size() + 8) + type + body;
}

inline std::string words(std::initializer_list<uint32_t> values) {
    std::string bytes;
    for (const uint32_t value : values) bytes += number(value);
    return bytes;
}

inline std::string table(const std::string& type, size_t entrySize, std::initializer_list<uint32_t> values) {
    // The leading 0 is version and flags. The count is in entries, not values: {3, 40} with an
    // entry size of 2 states one entry.
    return box(type, words({0, uint32_t(values.size() / entrySize)}) + words(values));
}

inline std::string zeros(size_t count) {
    return std::string(count, 0);
}

inline std::string entry(const std::string& type, const std::string& body = "") {
    return box(type, zeros(8) + body);
}

inline std::string videoEntry(const std::string& type, int width, int height, const std::string& boxes = "") {
    return entry(type, zeros(16) + number(width, 2) + number(height, 2) + zeros(12) + number(1, 2) +
                           zeros(34) + "\xFF\xFF" + boxes);
}

inline std::string audioEntry(const std::string& type, const std::string& config = "", uint8_t codec = 0x40) {
    // Only the last length follows `config`. The 0x11 before it is 1 + 12 + 2 bytes and a config
    // of two; 80 19 spells 25 in groups of seven bits.
    const std::string descriptors = fromHex("00000000 038019 000100 0411") + number(codec, 1) + zeros(12) +
                                    "\5" + number(config.size(), 1);
    // Two channels of 16 bits; the rate is 16.16 fixed point, so 0x5622 is 22050 Hz.
    return entry(type, zeros(8) + fromHex("0002 0010 00000000 56220000") + box("esds", descriptors + config));
}

// Unless it is told otherwise: three samples of one byte, 40 ms apart, in one chunk.
struct Track {
    std::string bytes() const {
        std::string all = words({0, uint32_t(entries.size())});
        for (const std::string& each : entries) all += each;
        return box("trak",
                   header + box("mdia", media + box("minf", box("stbl", box("stsd", all) + times + sizes +
                                                                            runs + chunks + more))));
    }

    std::vector<std::string> entries;
    std::string header = "";
    // 1000 units a second make the times below milliseconds, and 120 is their sum, 3 * 40.
    std::string media = box("mdhd", words({0, 0, 0, 1000, 120, 0}));
    std::string times = table("stts", 2, {3, 40});
    std::string sizes = box("stsz", words({0, 1, 3}));
    std::string runs = table("stsc", 3, {1, 3, 1});
    std::string chunks = table("stco", 1, {kData});
    std::string more = "";
};

inline std::string mp4File(const std::string& inMovie, const std::string& data = "abcdef") {
    // The empty "ftyp" takes 8 bytes and the header of "mdat" 8 more, which makes kData 16. With
    // the movie last, its size cannot shift the data. Its 72 units at 600 a second are the track's
    // 120 ms.
    return box("ftyp") + box("mdat", data) + box("moov", box("mvhd", words({0, 0, 0, 600, 72})) + inMovie);
}
