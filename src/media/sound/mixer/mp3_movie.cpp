#include "media/sound/mixer/mp3_movie.h"

#include <algorithm>

#include "media/sound/sound_format.h"
#include "player/movie/movie_writer.h"
#include "player/movie/tags.h"

namespace {

// The length stays open.
void writeHeader(MovieWriter& movie, int version, uint32_t side, int frameRate, uint32_t frameCount) {
    movie.bytes = {'V', 'M', 'Z', uint8_t(version == 7 || version == 8 ? version : 6)};
    movie.put(0, 4);
    movie.rect(side, side, 15);
    movie.put(uint32_t(frameRate & 0xFF) << 8, 2);
    movie.put(frameCount, 2);
}

void writeBlock(MovieWriter& movie, uint32_t samples, std::span<const uint8_t> data) {
    movie.tag(kTagSoundStreamBlock, uint32_t(4 + data.size()));
    movie.put(samples, 2);
    movie.put(samples, 2);
    movie.bytes.insert(movie.bytes.end(), data.begin(), data.end());
}

void writeEnd(MovieWriter& movie) {
    movie.put(kTagShowFrame << 6, 2);
    movie.put(kTagEnd, 2);
}

}  // namespace

std::vector<uint8_t> Mp3MovieBuilder::take(std::span<const uint8_t> piece, bool isLast) {
    pending_.insert(pending_.end(), piece.begin(), piece.end());
    MovieWriter movie;
    std::span<const uint8_t> rest = pending_, frame;
    while (!(frame = finder_.next(rest, !isLast)).empty()) writeFrame(movie, frame);
    pending_.erase(pending_.begin(), pending_.end() - long(rest.size()));
    if (isLast && frames_) writeEnd(movie);
    return std::move(movie.bytes);
}

void Mp3MovieBuilder::writeStart(MovieWriter& movie, uint32_t samples) const {
    constexpr uint32_t kStereo44k = 0x2F;
    writeHeader(movie, movieVersion_, 200, int(1000 / finder_.header().durationMs()), 1000);
    movie.tag(kTagSoundStreamHead1, 6);
    movie.put(kStereo44k, 1);
    movie.put(kStereo44k, 1);
    movie.put(samples, 2);
    movie.put(0, 2);
}

void Mp3MovieBuilder::writeFrame(MovieWriter& movie, std::span<const uint8_t> frame) {
    const Mp3FrameHeader& header = finder_.header();
    const int32_t scaled = header.samples * 44100 + sampleRemainder_;
    const auto samples = uint32_t(scaled / header.sampleRate);
    sampleRemainder_ = scaled % header.sampleRate;
    if (!frames_) writeStart(movie, samples);
    movie.put(kTagShowFrame << 6, 2);
    if (!frames_) writeBlock(movie, samples, std::vector<uint8_t>(frame.size()));
    writeBlock(movie, samples, frame);
    ++frames_;
    durationMs_ += header.durationMs();
}

std::vector<uint8_t> buildEventSoundMovie(std::span<const uint8_t> file, int movieVersion) {
    Mp3FrameFinder finder;
    std::span rest = file;
    if (finder.next(rest).empty()) return {};
    SoundFormat format{uint8_t(finder.header().channels == 2 ? 0x23 : 0x22)};
    while (format.rate() < std::min(finder.header().sampleRate, 44100)) format.word += 4;

    MovieWriter movie;
    writeHeader(movie, movieVersion, 0, 12, 1);
    movie.tag(kTagSound, uint32_t(9 + file.size()));
    movie.put(kLoadedSoundId, 2);
    movie.put(format.word, 1);
    movie.put(INT32_MAX, 4);  // samples: as many as there are
    movie.put(0, 2);
    movie.bytes.insert(movie.bytes.end(), file.begin(), file.end());
    writeEnd(movie);
    return std::move(movie.bytes);
}
