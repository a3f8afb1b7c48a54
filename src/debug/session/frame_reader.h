#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

// Cuts what a debugger sends into commands. Older ones send some of theirs as XML tags, which no frame can
// begin with.
class FrameReader {
  public:
    struct Frame {
        uint32_t kind = 0;
        std::vector<uint8_t> body;
        std::string tag;  // instead of the others, when it is not empty
    };

    void add(std::span<const uint8_t> bytes);
    std::optional<Frame> next();                 // none: more has to arrive
    bool isBroken() const { return isBroken_; }  // the peer is no debugger

  private:
    static constexpr size_t kLongestFrame = 16 << 20, kLongestTag = 1 << 16;

    std::optional<Frame> readTag();
    void take(size_t count);

    std::vector<uint8_t> bytes_;
    size_t at_ = 0;  // of the first unread one
    bool isBroken_ = false;
};
