/*
 * Plays a container without a table of contents by walking its tags. The index grows in readTag()
 * alone: a tag read at `indexEnd_` is noted, one read again after a search is not. next() hands
 * out messages from `position_`, which never lies beyond `indexEnd_`. seek() looks into the index
 * first, then reads on from `indexEnd_` until it finds a place, reaches its limit or runs out of
 * tags. It leaves its result in `position_`, `soundFrom_` and `awaitsKeyFrame_`, which next()
 * obeys.
 */
#include "media/pipeline/container/zms_container.h"

#include <algorithm>
#include <functional>
#include <ranges>
#include <utility>

#include "media/pipeline/container/track_distance.h"
#include "media/video/video_format.h"

namespace {

constexpr uint32_t kTrailerSize = 4;

bool isKeyFrame(const MediaMessage& message) {
    return message.type == MediaMessage::kVideo && !message.payload.empty() &&
           VideoFormat{message.payload[0]}.frameType() == VideoFormat::kKeyFrame;
}

// An H.264 picture keeps the time at which it is shown: by that the decoder's pictures are ordered.
void sendLater(MediaMessage& picture, int32_t timeMs) {
    constexpr size_t kDelay = 2, kDelayEnd = 5;
    // What the timestamp gains, the delay loses. A picture at 1000 with a delay of 80 is shown at
    // 1080; sent at 1500, its delay becomes -420 and it still belongs to 1080.
    const int32_t lateness = timeMs - std::exchange(picture.timestamp, timeMs);
    if (picture.payload.size() < kDelayEnd || VideoFormat{picture.payload[0]}.codec() != VideoCodec::kAvc)
        return;
    const std::span bytes = std::span(picture.payload).subspan(kDelay, kDelayEnd - kDelay);
    BigEndianWriter delay;
    delay.writeU24(BigEndianReader(bytes).readU24() - uint32_t(lateness));
    std::ranges::copy(delay.bytes, bytes.begin());
}

}  // namespace

std::unique_ptr<Container> ZmsContainer::open(MediaDataSource& source, Options options, Opening& opening) {
    constexpr uint32_t kFlags = 4;
    constexpr uint8_t kHasPictures = 1;
    uint8_t header[5];  // the flags, and how long it is
    if (!source.read(kFlags, header)) {
        const bool isToCome = source.willHold(kFlags, sizeof header);
        opening = isToCome ? Opening::kNeedsData : Opening::kUnknownFormat;
        return nullptr;
    }
    opening = Opening::kOpen;
    BigEndianReader fields(header);
    const bool hasPictures = fields.readU8() & kHasPictures;
    const uint64_t headerSize = fields.readU32();
    // The first tag follows the header and one size field: a header of 9 bytes puts it at 13.
    return std::make_unique<ZmsContainer>(source, options, hasPictures, headerSize + kTrailerSize);
}

ZmsContainer::ZmsContainer(MediaDataSource& source, Options options, bool hasPictures, uint64_t firstTag)
    : source_(source),
      options_(options),
      hasPictures_(hasPictures),
      indexEnd_(firstTag),
      position_(firstTag) {}

// Only whole tags count. Moves `position` behind this one.
Container::Reading ZmsContainer::readTag(uint64_t& position, MediaMessage& message, uint32_t mostPayload) {
    auto lacks = [&](uint64_t count) { return !source_.holds(position, count); };
    auto later = [&](uint64_t count) {
        // Bytes that can still come are waited for; where they cannot, the film ends, even in the
        // middle of a tag.
        return source_.willHold(position, count) ? Reading::kNeedsData : Reading::kEnded;
    };
    uint8_t bytes[MediaMessage::kHeaderSize];
    if (lacks(sizeof bytes)) return later(sizeof bytes);
    if (!source_.read(position, bytes)) return Reading::kEnded;
    BigEndianReader header(bytes);
    const uint32_t size = message.readHeader(header);
    if (lacks(sizeof bytes + size)) return later(sizeof bytes + size);
    message.payload.clear();
    if (!source_.readOnto(position + sizeof bytes, std::min(size, mostPayload), message.payload))
        return Reading::kEnded;

    const uint64_t next = position + sizeof bytes + size + kTrailerSize;
    if (position == indexEnd_) {
        indexEnd_ = next;
        // The end of the pictures moves `indexEnd_` but is not noted, so no search lands on it and
        // its time does not count as the film's.
        if (!TrackDistance::isEndOfPictures(message)) {
            index_.push_back({position, message.timestamp, isKeyFrame(message),
                              TrackDistance::isPictureConfiguration(message)});
            if (message.type == MediaMessage::kVideo) picturesEnd_ = index_.size();
        }
    }
    position = next;
    return Reading::kMessage;
}

Container::Reading ZmsContainer::next(MediaMessage& message) {
    for (;;) {
        if (soundFrom_ && position_ >= soundFrom_->offset) soundFrom_.reset();
        const bool hides = soundFrom_ && position_ < index_[picturesEnd_ - 1].offset;
        if (std::exchange(hidesPictures_, hides) != hides) {
            // The last picture stands before the sound, so `soundFrom_` is still set when the
            // pictures are to show again.
            message =
                pictureCommand(hides ? PictureCommand::kHide : PictureCommand::kShow, soundFrom_->timeMs);
            return Reading::kMessage;
        }
        const Reading result = readTag(position_, message, UINT32_MAX);
        if (result != Reading::kMessage) return result;
        // On the way to the sound only pictures go out, all with the sound's time, so that the
        // decoder can build the last one without time passing.
        if (soundFrom_ && message.type != MediaMessage::kVideo) continue;
        if (soundFrom_) sendLater(message, soundFrom_->timeMs);
        if (isKeyFrame(message)) awaitsKeyFrame_ = false;
        if (!awaitsKeyFrame_ || message.type != MediaMessage::kVideo) return result;
    }
}

// The last that is not later.
std::vector<ZmsContainer::Tag>::const_iterator ZmsContainer::tagFor(int32_t timeMs) const {
    // Behind the last tag noted, the right one may not have been read yet. The end makes seek()
    // read on.
    if (index_.empty() || index_.back().timeMs < timeMs) return index_.end();
    // With tags at 0, 40, 40 and 80, a time of 50 gives the second one at 40, and without
    // `waitsAtTheEnd` the first of the two.
    auto tag = std::ranges::upper_bound(index_, timeMs, {}, &Tag::timeMs);
    if (tag != index_.begin()) --tag;
    while (!options_.waitsAtTheEnd && tag != index_.begin() && tag[-1].timeMs == tag->timeMs) --tag;
    return tag;
}

std::vector<ZmsContainer::Tag>::const_iterator ZmsContainer::keyFrom(
    std::vector<Tag>::const_iterator tag) const {
    return std::find_if(tag, index_.end(), std::mem_fn(&Tag::isKey));
}

ZmsContainer::Match ZmsContainer::keyAt(int32_t timeMs) const {
    // Starts a little early, so that a key frame just before the time counts too. Without a key
    // frame the distance is INT32_MAX, which loses against a real match.
    const auto key = keyFrom(std::ranges::lower_bound(index_, timeMs - kRoundingMs, {}, &Tag::timeMs));
    return {key, key != index_.end() ? std::abs(key->timeMs - timeMs) : INT32_MAX};
}

// 0 also where they are late by whole pictures: each then stands at the time that is counted for another.
int32_t ZmsContainer::pictureDelay() const {
    const auto first =
        std::ranges::find_if(index_, [](const Tag& tag) { return tag.isKey && !tag.isConfiguration; });
    if (first == index_.end() || first->timeMs > kLongestDelayMs) return 0;
    // With the first key frame at 80, another at 160 means whole pictures, which gives 0; without
    // it the delay is 80.
    return keyAt(2 * first->timeMs).distanceMs <= kRoundingMs ? 0 : first->timeMs;
}

// With video, the key frame at that time, or the first from there on.
std::optional<uint64_t> ZmsContainer::findInIndex(int32_t timeMs) const {
    auto tag = tagFor(timeMs);
    if (picturesEnd_) {
        // With a delay of 80, a search for 10000 also tries 10080 and finds a key frame there at
        // distance 0. On a tie the time as told wins, for it stands first.
        const Match meant =
            std::ranges::min({keyAt(timeMs), keyAt(timeMs + pictureDelay())}, {}, &Match::distanceMs);
        const bool isMeant = meant.distanceMs <= kRoundingMs;
        tag = isMeant ? meant.key : keyFrom(tag);
        // The configuration stands at the film's start, though its first picture may come later.
        const bool isBefore = !isMeant && tag != index_.end() && tag->isConfiguration;
        const auto picture = isBefore ? keyFrom(tag + 1) : tag;
        // A picture with the configuration's own time leaves the search at the configuration, so
        // that it is read first. With no picture noted yet this is the end, and seek() reads on.
        if (picture == index_.end() || picture->timeMs > tag->timeMs) tag = picture;
    }
    return tag == index_.end() ? std::nullopt : std::optional(tag->offset);
}

// A sound that outlasts the pictures goes on from any place, and the last of them shows.
bool ZmsContainer::seekBehindPictures(int32_t timeMs) {
    const auto tag = tagFor(timeMs);
    if (tag == index_.end() || tag - index_.begin() < ptrdiff_t(picturesEnd_)) return false;
    // The last picture can only be built from a key frame on. With pictures up to tag 99, a key
    // frame at 90 and the sound at 130, next() sends the pictures from 90 to 99 and goes on at
    // 130.
    size_t key = picturesEnd_;
    while (key && !index_[--key].isKey) continue;
    position_ = index_[key].offset;
    soundFrom_ = *tag;
    return true;
}

Container::Seeking ZmsContainer::seek(int32_t timeMs) {
    // Bounds the work of one call. The index keeps what was read, so after kUnfinished another
    // call goes on from there.
    constexpr int kTagsAtOnce = 4096;
    soundFrom_.reset();
    hidesPictures_ = false;
    Reading reading = Reading::kMessage;
    std::optional<uint64_t> offset = findInIndex(timeMs);
    const int32_t latest = timeMs + pictureDelay();  // that may be meant
    MediaMessage message;
    for (int i = 0; !offset && i < kTagsAtOnce && reading == Reading::kMessage; ++i) {
        position_ = indexEnd_;
        // Two bytes of the payload are enough to tell key frames and configurations, which is all
        // that the index needs.
        reading = readTag(position_, message, 2);
        // Reads up to `latest`, not just to the time itself, since the key frame that is meant may
        // lie behind it by the delay.
        const bool isBehind = message.timestamp >= latest && (!picturesEnd_ || isKeyFrame(message));
        if (isBehind || reading != Reading::kMessage) offset = findInIndex(timeMs);
    }
    if (!offset && reading != Reading::kMessage && seekBehindPictures(timeMs)) offset = position_;
    // Many encoders put key frames ten seconds apart, and the end lies behind the last one.
    const bool isInEnd = !offset && reading == Reading::kEnded && tagFor(timeMs) != index_.end();
    if (const Tag* const start = isInEnd ? lastStart() : nullptr) offset = start->offset;
    // Where more is to come, the film goes on from the time that is told.
    const bool isTooEarly = !offset && reading == Reading::kNeedsData && !options_.waitsAtTheEnd;
    if (const Tag* const start = isTooEarly ? lastStart() : nullptr) {
        position_ = start->offset;
        return Seeking::kInvalidTime;
    }
    // Without a place, `position_` is where reading stopped, possibly among pictures that build on
    // others. next() then drops pictures up to a key frame.
    awaitsKeyFrame_ = !offset;
    if (offset) position_ = *offset;
    if (!offset && reading == Reading::kMessage) return Seeking::kUnfinished;
    if (!options_.waitsAtTheEnd) return offset ? Seeking::kDone : Seeking::kInvalidTime;
    return !offset && reading == Reading::kNeedsData ? Seeking::kNeedsData : Seeking::kDoneQuietly;
}

const ZmsContainer::Tag* ZmsContainer::lastStart() const {
    // Without pictures any tag will do, so the last one is taken. The pointer leads into `index_`
    // and holds only until another tag is noted.
    const auto last = std::find_if(index_.rbegin(), index_.rend(),
                                   [&](const Tag& tag) { return tag.isKey || !picturesEnd_; });
    return last == index_.rend() ? nullptr : &*last;
}

int32_t ZmsContainer::validSeekTime() const {
    const Tag* const last = lastStart();
    return last ? last->timeMs : 0;
}
