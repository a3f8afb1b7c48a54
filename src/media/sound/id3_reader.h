#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

// Reads the texts of an ID3 tag of version 2.3 or 2.4. One of 2.2 is recognised and has none.
class Id3Reader {
  public:
    struct Frame {
        const char* oldName() const;  // by which the older kind of tag knows it, or null

        std::string id;    // four characters
        std::string text;  // UTF-8
    };

    // The tag's length; 0 when the data end before it does; -1 when they begin with no usable tag.
    int64_t parseHeader(std::span<const uint8_t> data);
    // After either of the first two answers: the length of a tag that may hold texts. Else 0.
    size_t usefulLength() const { return majorVersion_ > 2 ? tagEnd_ : 0; }

    // The next text frame, link or comment; false behind the last, or at damage. Up to movie version 8 a
    // frame without text leaves the text of `frame` as it is.
    bool readFrame(Frame* frame, int movieVersion);

  private:
    struct FrameHeader;

    uint8_t readByte(bool unsynchronised);
    uint32_t readNumber(int bitsInByte, bool unsynchronised);
    bool readFrameHeader(FrameHeader* header);

    std::span<const uint8_t> rest_;  // of the tag
    size_t tagEnd_ = 0;
    int majorVersion_ = 0;
    bool unsynchronised_ = false;
    uint8_t lastByte_ = 0;
};

// The members that a trailer of version 1 has, if the data end with one.
std::vector<Id3Reader::Frame> readId3Trailer(std::span<const uint8_t> data);

// Keeps the tags of a file that goes by in pieces.
class Id3Collector {
  public:
    bool take(std::span<const uint8_t> piece);  // true: it has completed a tag of version 2
    bool finish();                              // true: the file has ended with a trailer

    // Empty until they are complete.
    std::span<const uint8_t> tag() const { return hasTag_ ? head_ : std::span<const uint8_t>(); }
    std::span<const uint8_t> trailer() const { return hasTrailer_ ? tail_ : std::span<const uint8_t>(); }

  private:
    std::vector<uint8_t> head_, tail_;
    bool headSettled_ = false, hasTag_ = false, hasTrailer_ = false;
};
