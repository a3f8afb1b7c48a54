/*
 * Cuts the incoming byte stream into binary frames and text tags. Bytes are appended by add() and
 * taken out by next(), which gives nothing until a whole message is there. An overlong message or
 * backlog breaks the reader for good.
 */
#include "debug/session/frame_reader.h"

#include <algorithm>
#include <cstring>

void FrameReader::add(std::span<const uint8_t> bytes) {
    if (bytes_.size() - at_ > 2 * kLongestFrame) isBroken_ = true;  // it sends without waiting for answers
    if (!isBroken_) bytes_.insert(bytes_.end(), bytes.begin(), bytes.end());
}

void FrameReader::take(size_t count) {
    at_ += count;
    // Used bytes stay in front until all are read or enough have gathered, which saves moving the
    // rest each time.
    if (at_ < bytes_.size() && at_ < kLongestTag) return;
    bytes_.erase(bytes_.begin(), bytes_.begin() + ptrdiff_t(at_));
    at_ = 0;
}

std::optional<FrameReader::Frame> FrameReader::next() {
    constexpr size_t kLength = 4, kHeader = 8;
    const size_t count = bytes_.size() - at_;
    if (isBroken_ || count < kLength) return {};
    const uint8_t* const start = &bytes_[at_];
    // A frame of 60 bytes also begins with '<', but the fourth byte of its little-endian length is
    // 0, so it is not taken for a tag.
    if (start[0] == '<' && start[kLength - 1] >= ' ') return readTag();
    if (count < kHeader) return {};
    uint32_t header[2];
    std::memcpy(header, start, sizeof header);
    const auto [length, kind] = header;
    isBroken_ = length > kLongestFrame;
    if (isBroken_ || count - kHeader < length) return {};
    Frame frame{.kind = kind, .body = {start + kHeader, start + kHeader + length}, .tag = {}};
    take(kHeader + length);
    return frame;
}

std::optional<FrameReader::Frame> FrameReader::readTag() {
    const auto first = bytes_.begin() + ptrdiff_t(at_);
    const auto last = std::find(first, bytes_.end(), '>');
    isBroken_ = size_t(last - first) > kLongestTag;
    if (isBroken_ || last == bytes_.end()) return {};
    Frame frame{.kind = 0, .body = {}, .tag = {first, last + 1}};
    size_t length = frame.tag.size();
    if (last + 1 != bytes_.end() && !last[1]) ++length;  // a text's own end
    take(length);
    return frame;
}
