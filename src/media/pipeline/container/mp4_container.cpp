/*
 * Turns the sample list of a parsed MP4 file into a stream of messages. After open, next hands out
 * the metadata event, the XMP event as soon as its packet is found, the queue of repeats and then
 * the samples from next_ on. A sample whose bytes have not come leaves queue and place as they
 * were, so the same call can be made again. A seek moves next_ and fills the queue with what must
 * be sent again at the new place.
 */
#include "media/pipeline/container/mp4_container.h"

#include <algorithm>
#include <map>
#include <utility>

#include "media/pipeline/container/mp4_parser.h"
#include "media/video/video_format.h"

namespace {

using enum Mp4SampleKind;

// The message's type, and what stands before the sample's bytes.
MediaMessage wrapperOf(const Mp4Sample& sample) {
    constexpr uint8_t kMp3Format = 0x2F, kAacFormat = 0xAF;
    auto format = [&](VideoCodec codec) {
        return VideoFormat::of(sample.isKey ? VideoFormat::kKeyFrame : VideoFormat::kInterFrame, codec).word;
    };
    auto vp6 = [&](VideoCodec codec) {
        return MediaMessage{.type = MediaMessage::kVideo, .payload = {format(codec), sample.vp6Crop}};
    };
    auto avc = [&](Mpeg4Packet packet) {
        BigEndianWriter start;
        start.writeU8(format(VideoCodec::kAvc));
        start.writeU8(uint8_t(packet));
        // A negative offset goes out as the low three bytes of its two's complement: -40 becomes
        // FFFFD8.
        start.writeU24(uint32_t(sample.compositionOffsetMs));
        return MediaMessage{.type = MediaMessage::kVideo, .payload = std::move(start.bytes)};
    };
    switch (sample.kind) {
        case kVp6Video:
            return vp6(VideoCodec::kVp6);
        case kVp6AlphaVideo:
            return vp6(VideoCodec::kVp6Alpha);
        case kAvcVideo:
            return avc(Mpeg4Packet::kFrame);
        case kAvcConfig:
            return avc(Mpeg4Packet::kConfiguration);
        case kAvcEndOfSequence:
            return avc(Mpeg4Packet::kEndOfSequence);
        case kMp3Audio:
            return {.type = MediaMessage::kAudio, .payload = {kMp3Format}};
        case kAacConfig:
            return {.type = MediaMessage::kAudio,
                    .payload = {kAacFormat, uint8_t(Mpeg4Packet::kConfiguration)}};
        case kAacAudio:
            return {.type = MediaMessage::kAudio, .payload = {kAacFormat, uint8_t(Mpeg4Packet::kFrame)}};
        case kAmf3Data:
            return {.type = MediaMessage::kAmf3Data, .payload = {}};
        // Text and images come here too and get no prefix, because read turns their bare bytes
        // into an event.
        default:
            return {.type = MediaMessage::kData, .payload = {}};
    }
}

}  // namespace

std::unique_ptr<Container> Mp4Container::open(MediaDataSource& source, Options options, Opening& opening) {
    Mp4Movie movie;
    // Each attempt parses into a new movie, so nothing half read is carried over to the next one.
    const Mp4Parser::Result result = Mp4Parser::parse(source, movie);
    if (result != Mp4Parser::Result::kComplete) {
        opening = result == Mp4Parser::Result::kBroken ? Opening::kBroken : Opening::kNeedsData;
        return nullptr;
    }
    auto container = std::make_unique<Mp4Container>(source, options, std::move(movie));
    // seek and validSeekTime take the first or last sample without asking, so a container without
    // samples is not handed out.
    opening = container->samples_.empty() ? Opening::kNothingToPlay : Opening::kOpen;
    return opening == Opening::kOpen ? std::move(container) : nullptr;
}

// Members are initialised in the order the class declares them, which matters here: samples_ is
// listed from movie_, and picturesEnd_ is searched in samples_. The search runs backwards, and
// base() is the place behind what it finds: with pictures at 0 and 3 of five samples it gives 4,
// without any 0.
Mp4Container::Mp4Container(MediaDataSource& source, Options options, Mp4Movie movie)
    : source_(source),
      encoding_(options.amf3Data ? DataEncoding::kAmf3 : DataEncoding::kAmf0),
      movie_(std::move(movie)),
      samples_(listSamples(movie_, source.totalLength())),
      picturesEnd_(
          size_t(std::ranges::find_if(samples_.rbegin(), samples_.rend(), &Mp4Sample::isPicture).base() -
                 samples_.begin())) {}

Container::Reading Mp4Container::read(const Mp4Sample& sample, MediaMessage& message) {
    if (!source_.holds(sample.offset, sample.size))
        return source_.willHold(sample.offset, sample.size) ? Reading::kNeedsData : Reading::kEnded;
    if (sample.kind == kHidePictures || sample.kind == kShowPictures) {
        const bool hides = sample.kind == kHidePictures;
        message = pictureCommand(hides ? PictureCommand::kHide : PictureCommand::kShow, sample.timeMs);
        return Reading::kMessage;
    }
    message = wrapperOf(sample);
    if (!source_.readOnto(sample.offset, sample.size, message.payload)) return Reading::kEnded;
    // The event is complete before it replaces the payload it is built from. It replaces the whole
    // message, so the timestamp is set only afterwards.
    if (sample.kind == kTimedText)
        message = buildOnTextData(movie_, sample.trackIndex, message.payload, encoding_);
    if (sample.kind == kImage) message = buildOnImageData(sample.trackIndex, message.payload, encoding_);
    message.timestamp = sample.timeMs;
    return Reading::kMessage;
}

Container::Reading Mp4Container::next(MediaMessage& message) {
    if (std::exchange(owesMetaData_, false)) {
        message = buildOnMetaData(movie_, samples_, encoding_);
        return Reading::kMessage;
    }
    // The packet may lie in bytes that come late, so the scanner gets a turn at each call and the
    // event may go out between samples. The order of the next test matters: the debt is cleared
    // only once there is a packet.
    xmp_.parse(source_);
    if (xmp_.packet && std::exchange(owesXmp_, false)) {
        message = buildOnXmpData(*xmp_.packet, encoding_);
        return Reading::kMessage;
    }
    if (!repeats_.empty()) {
        const Reading result = read(repeats_.front(), message);
        if (result == Reading::kMessage) repeats_.pop_front();
        return result;
    }
    const Reading result = next_ < samples_.size() ? read(samples_[next_], message) : Reading::kEnded;
    // Adds 1 for a message and 0 otherwise, so a sample that waits for its bytes is asked for
    // again.
    next_ += result == Reading::kMessage;
    return result;
}

// The last picture up to there that needs no other.
size_t Mp4Container::keyFrameFor(size_t sample) const {
    // A track with no list of sync samples has only pictures that can be decoded alone.
    auto canStart = [&](const Mp4Sample& each) {
        return each.isPicture() && (each.isKey || movie_.tracks[each.trackIndex].syncSamples.empty());
    };
    while (sample && !canStart(samples_[sample])) --sample;
    // A command to hide right before the key frame goes with it; starting behind it would show
    // what should stay hidden.
    return sample && samples_[sample - 1].kind == kHidePictures ? sample - 1 : sample;
}

// The last sample that is not later; where pictures have not ended, the key frame for it.
size_t Mp4Container::startFor(int32_t timeMs) const {
    // The list must be in order of time. With samples at 0, 40, 40 and 80, a time of 50 finds
    // `later` at 3 and so `last` at 2.
    const auto later = std::ranges::upper_bound(samples_, timeMs, {}, &Mp4Sample::timeMs);
    const size_t last = later == samples_.begin() ? 0 : size_t(later - samples_.begin()) - 1;
    // A place counts as behind the pictures only if its time is later too; a sound at the time of
    // the last picture still starts from a key frame.
    const bool isBehind =
        !picturesEnd_ || (last >= picturesEnd_ && samples_[last].timeMs > samples_[picturesEnd_ - 1].timeMs);
    // The loop below takes in whatever else has the time of `last`: in the example a start at 2
    // moves to 1. A key frame of an earlier time stays where it is.
    size_t start = isBehind ? last : keyFrameFor(last);
    while (start && samples_[start - 1].timeMs == samples_[last].timeMs) --start;
    return start;
}

// The text and the image that each track shows at the new place, and the configuration in force there if it
// may be another one than came at the start.
void Mp4Container::repeatWhatStillHolds() {
    std::map<uint8_t, Mp4Sample> lastOfTrack;
    for (const Mp4Sample& sample : std::span(samples_).first(next_)) {
        const bool isConfig = sample.kind == kAvcConfig || sample.kind == kAacConfig;
        const bool holds =
            sample.kind == kTimedText || sample.kind == kImage ||
            (isConfig && (sample.timeMs > 0 || movie_.tracks[sample.trackIndex].descriptions.size() > 1));
        // A later sample replaces the earlier one of its track, so at most one for each track is
        // left.
        if (holds) lastOfTrack[sample.trackIndex] = sample;
    }
    for (auto& [track, sample] : lastOfTrack) {
        // They take the time of the sample that follows them, so the stream does not step back.
        // next_ must lie inside the list.
        sample.timeMs = samples_[next_].timeMs;
        repeats_.push_back(sample);
    }
}

// A sound that outlasts the pictures goes on from any place, and the last of them shows.
void Mp4Container::repeatLastPicture() {
    const int32_t timeMs = samples_[next_].timeMs;
    // The decoder needs every picture from the key frame on to build the last one. They are sent
    // hidden, and the command to show comes just before the last, so only that one is seen.
    repeats_.push_back({.timeMs = timeMs, .kind = kHidePictures});
    for (size_t i = keyFrameFor(picturesEnd_ - 1); i < picturesEnd_; ++i) {
        if (i == picturesEnd_ - 1) repeats_.push_back({.timeMs = timeMs, .kind = kShowPictures});
        if (!samples_[i].isPicture()) continue;
        Mp4Sample& picture = repeats_.emplace_back(samples_[i]);
        const int32_t shownAt = picture.timeMs + picture.compositionOffsetMs;
        picture.timeMs = timeMs;
        // All get the same time, so the offset must keep their order of display. A picture at 4960
        // with offset 80 is shown at 5040; sent at 9000 it gets -3960. The limit of 0 lets none
        // appear later than the new place.
        picture.compositionOffsetMs = std::min(shownAt - timeMs, 0);
    }
}

Container::Seeking Mp4Container::seek(int32_t timeMs) {
    repeats_.clear();
    if (timeMs > samples_.back().timeMs) {
        next_ = samples_.size();
        return Seeking::kInvalidTime;
    }
    // Who steps from the film's start by the length of a picture may get no further than to its sound.
    const auto first = std::ranges::find_if(samples_, &Mp4Sample::isPicture);
    const bool isLate = first != samples_.end() && first->timeMs <= kLongestDelayMs;
    // A time within the rounding still means the very start, so sound that comes before the first
    // picture can be reached.
    if (isLate && timeMs > kRoundingMs) timeMs = std::max(timeMs, first->timeMs);
    next_ = timeMs > samples_.front().timeMs ? startFor(timeMs + kRoundingMs) : 0;
    // The start owes both events again. Anywhere else metadata not yet sent is dropped, while an
    // XMP event still owed stays owed.
    owesMetaData_ = !next_;
    owesXmp_ |= !next_;
    repeatWhatStillHolds();
    if (picturesEnd_ && next_ >= picturesEnd_) repeatLastPicture();
    return Seeking::kDone;
}

// That of the last key frame.
int32_t Mp4Container::validSeekTime() const {
    return samples_[picturesEnd_ ? keyFrameFor(picturesEnd_ - 1) : startFor(samples_.back().timeMs)].timeMs;
}
