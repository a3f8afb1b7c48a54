/*
 * Takes a profile stream apart in the constructor and checks it with gtest expectations on the
 * way, so a test gets both a verdict and readable lines. The stream is a row of chunks, and the
 * records in a chunk are read one after another through a shared cursor that every read moves on.
 * Names and the latest times outlive a chunk, since a later record may refer to a name defined
 * before. Afterwards tests ask for the lines, or compare the times at the same index.
 */
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <map>
#include <string>
#include <vector>

// Reads a profile as a tool of another maker would. Each record becomes a line: its name and its fields, but
// for times, which only have to rise.
class ProfileReader {
  public:
    explicit ProfileReader(const std::string& stream) {
        for (size_t at = 0; at < stream.size();) {
            bytes_ = stream.substr(at);
            at_ = 0;
            // A chunk starts with 8 bytes, its length without these 8 and its tag, so a length of
            // 10 leads to the next chunk 18 bytes further on.
            const uint32_t length = number(4), tag = number(4);
            EXPECT_EQ(tag, 27u);
            if (length > bytes_.size() - at_) {
                ADD_FAILURE() << "a chunk is cut off";
                return;
            }
            bytes_ = stream.substr(at + 8, length);
            at += 8 + length;
            // A failure ends the reading: behind a record of unknown length the cursor no longer
            // stands at the start of one.
            for (at_ = 0; at_ < bytes_.size() && !testing::Test::HasFailure();) record();
        }
    }

    // Those lines that hold one of the words; all without any.
    std::string text(const std::vector<std::string>& words = {}) const {
        std::string found;
        for (const std::string& line : lines) {
            bool wanted = words.empty();
            for (const std::string& word : words) wanted |= line.find(word) != line.npos;
            if (wanted) found += line + "\n";
        }
        return found;
    }

    std::vector<std::string> lines;
    std::vector<uint64_t> times;  // the last one up to each

  private:
    // Fills the low bytes first on a little-endian host, so 34 12 gives 0x1234. Past the end it
    // gives 0 but still moves on, which the last check of record() then reports.
    uint32_t number(int size) {
        uint32_t value = 0;
        if (at_ + size <= bytes_.size()) std::memcpy(&value, &bytes_[at_], size);
        at_ += size;
        return value;
    }
    // Frames and phases have a latest time of their own, so they are not compared with calls and
    // lines.
    void time(bool sinceStart = false) {
        uint64_t now = 0;
        if (at_ + sizeof now <= bytes_.size()) std::memcpy(&now, &bytes_[at_], sizeof now);
        at_ += sizeof now;
        EXPECT_GE(now, last_[sinceStart]);
        last_[sinceStart] = now;
    }
    std::string name(uint32_t id) {
        EXPECT_TRUE(names_.contains(id)) << "name " << id << " is used before it is defined";
        return names_[id];
    }
    // An id packed like UTF-8: the leading ones of the first byte tell how many bytes follow, with
    // six bits in each. C3 A9 has one following, so 3 << 6 | 0x29 gives 233.
    std::string character() {
        const uint8_t first = uint8_t(number(1));
        if (first < 0x80) return name(first);
        int following = 0;
        while (first << (following + 1) & 0x80) ++following;
        uint32_t value = first & 0x3F >> following;
        for (int i = 0; i < following; ++i) value = value << 6 | (number(1) & 0x3F);
        return name(value);
    }
    void record() {
        const uint32_t tag = number(1);
        // Four tags in a row are one kind of record, with a number of 1 to 4 bytes: 0x33 has one
        // byte, 0x36 has four.
        auto in = [tag](uint32_t first) { return tag >= first && tag < first + 4; };
        auto add = [this](const std::string& line) {
            lines.push_back(line);
            times.push_back(last_[false]);
        };
        if (tag >= 0x27 && tag <= 0x2A) {
            static constexpr const char* kNames[] = {"frame", "frame end", "phase", "phase end"};
            time(true);
            add(kNames[tag - 0x27]);
        } else if (tag == 0x2E) {
            const uint32_t flags = number(4);
            EXPECT_EQ(flags & ~1u, 0x08000000u);
            add(flags & 1 ? "header, scripts control" : "header");
        } else if (tag == 0x31 || tag == 0x50) {
            time();
            // Read in a statement of its own, because the operands of + have no fixed order and
            // the type comes first in the stream.
            const std::string type = character();
            add((tag == 0x31 ? "> " : "catch ") + type + " " + character());
        } else if (tag == 0x32) {
            time();
            add("<");
        } else if (in(0x33)) {
            add("file " + name(number(tag - 0x32)));
        } else if (in(0x37)) {
            time();
            add("line " + std::to_string(number(tag - 0x36)));
        } else if (tag == 0x3B || tag == 0x3C) {
            time();
            add(tag == 0x3B ? "on" : "off");
        } else if (in(0x3D)) {
            const uint32_t id = number(tag - 0x3C);
            names_[id] = bytes_.c_str() + at_;
            at_ += names_[id].size() + 1;
        } else if (in(0x41)) {
            const std::string url = name(number(tag - 0x40));
            const uint32_t size = number(4);
            add("movie " + url + " " + bytes_.substr(at_, 3));
            at_ += size;
        } else if (in(0x45)) {
            add("code " + name(number(tag - 0x44)));
        } else if (tag == 0x4B || tag == 0x4C) {
            time();
            add(tag == 0x4B ? "render" : "render end");
        } else {
            ADD_FAILURE() << "unknown record " << tag << " behind " << (lines.empty() ? "" : lines.back());
        }
        EXPECT_LE(at_, bytes_.size());
    }

    std::string bytes_;
    size_t at_ = 0;
    uint64_t last_[2] = {};
    std::map<uint32_t, std::string> names_;
};
