/*
 * Walks the boxes of a file that may still be arriving and keeps the XMP packet it finds. parse()
 * can be called again after each arrival: `position_` moves on only behind a box that is there as
 * a whole, so the next call takes up the same box again.
 */
#include "media/pipeline/container/mp4_xmp_scanner.h"

#include "media/pipeline/container/data_source.h"
#include "media/pipeline/container/mp4_parser.h"

static std::optional<std::string> readPacket(MediaDataSource& source, const Mp4FileBox& box) {
    constexpr std::string_view kXmp = "\xBE\x7A\xCF\xCB\x97\xA9\x42\xE8\x9C\x71\x99\x94\x91\xE3\xAF\xAC";
    constexpr uint64_t kTooLong = 64 * 1024 * 1024;
    uint8_t type[kXmp.size()];
    std::vector<uint8_t> bytes;
    // A body shorter than the type wraps round to a huge number, which the limit turns away: 10 -
    // 16 becomes 2^64 - 6.
    const uint64_t size = box.bodySize - sizeof type;
    const bool isRead = size < kTooLong && source.read(box.bodyOffset, type) && asText(type) == kXmp &&
                        source.readOnto(box.bodyOffset + sizeof type, size, bytes);
    return isRead ? std::optional(decodeMp4Text(bytes)) : std::nullopt;
}

void Mp4XmpScanner::parse(MediaDataSource& source) {
    while (!finished_ && !packet) {
        const Mp4FileBox box = Mp4FileBox::at(source, position_);
        if (box.state == Mp4FileBox::State::kNeedsData) return;
        const bool isMovie = box.type == fourCc("moov"), isUuid = box.type == fourCc("uuid");
        finished_ = box.state == Mp4FileBox::State::kNoMore || (behindMovie_ && !isMovie && !isUuid) ||
                    !source.willHold(box.bodyOffset, box.bodySize);
        if (finished_ || !source.holds(box.bodyOffset, box.bodySize)) return;
        if (isUuid) packet = readPacket(source, box);
        behindMovie_ |= isMovie;
        position_ = box.end();
    }
}
