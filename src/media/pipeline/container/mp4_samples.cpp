#include "media/pipeline/container/mp4_samples.h"

#include <algorithm>
#include <cmath>

namespace {

using enum Mp4SampleKind;

constexpr size_t kLongestList = 8 * 1024 * 1024;  // a day and a half of pictures and sound

// Walks a table that gives runs of samples the same number.
class RunCursor {
  public:
    std::optional<int32_t> next(const std::vector<Mp4Track::Run>& runs) {
        for (; index_ < runs.size(); ++index_, used_ = 0) {
            if (used_++ < runs[index_].sampleCount) return runs[index_].ticks;
        }
        return std::nullopt;
    }

  private:
    size_t index_ = 0;
    uint32_t used_ = 0;
};

class TrackCursor {
  public:
    TrackCursor(const Mp4Movie& movie, uint8_t index)
        : track_(movie.tracks[index]), index_(index), ticks_(startOf(movie, track_)) {}

    bool hasSamples() const { return chunk_ < track_.chunkOffsets.size(); }
    double seconds() const { return seconds_; }
    std::optional<Mp4Sample> next();  // nothing: the tables disagree, and the track ends here
    std::optional<Mp4Sample> endOfSequence();

  private:
    static int64_t startOf(const Mp4Movie& movie, const Mp4Track& track);
    int32_t toMs(int64_t ticks) const {  // 0 for what lies before the movie
        return int32_t(
            std::clamp(std::rint(double(ticks) / track_.timescale * 1000), 0.0, double(INT32_MAX)));
    }
    Mp4Sample sampleOf(Mp4SampleKind kind) const {
        return {.timeMs = toMs(ticks_), .kind = kind, .trackIndex = index_, .isKey = true};
    }
    std::optional<Mp4Sample> beginChunk();
    bool takeKey();

    const Mp4Track& track_;
    uint8_t index_;
    int64_t ticks_;
    double seconds_ = double(ticks_) / track_.timescale;
    uint64_t offset_ = 0;
    size_t chunk_ = 0, nextChunkRun_ = 0, nextSync_ = 0;
    uint32_t sample_ = 0, sampleInChunk_ = 0, samplesPerChunk_ = 0;
    RunCursor times_, offsets_;
    const Mp4SampleDescription* description_ = nullptr;
    bool hasEnded_ = false;
};

// When the first sample is decoded. Sound is not cut at its start: its decoder drops that by itself.
int64_t TrackCursor::startOf(const Mp4Movie& movie, const Mp4Track& track) {
    const double wait = movie.timescale ? double(track.emptyTime) / movie.timescale * track.timescale : 0;
    return int64_t(std::min(wait, double(INT64_MAX / 4))) - (track.isVideo ? int64_t(track.firstTick) : 0);
}

// Answers the configuration that its samples need first. A second call for the chunk changes nothing.
std::optional<Mp4Sample> TrackCursor::beginChunk() {
    offset_ = track_.chunkOffsets[chunk_];
    const auto* const before = description_;
    const std::vector<Mp4Track::ChunkRun>& runs = track_.chunkRuns;
    for (; nextChunkRun_ < runs.size() && runs[nextChunkRun_].firstChunk == chunk_; ++nextChunkRun_) {
        samplesPerChunk_ = runs[nextChunkRun_].samplesPerChunk;
        const uint32_t described = runs[nextChunkRun_].descriptionIndex - 1;
        description_ = described < track_.descriptions.size() ? &track_.descriptions[described] : before;
    }
    if (description_ == before || (description_->kind != kAvcVideo && description_->kind != kAacAudio))
        return std::nullopt;
    Mp4Sample config = sampleOf(description_->kind == kAvcVideo ? kAvcConfig : kAacConfig);
    config.offset = description_->configOffset;
    config.size = description_->configLength;
    return config;
}

bool TrackCursor::takeKey() {
    const bool isKey = nextSync_ < track_.syncSamples.size() && track_.syncSamples[nextSync_] == sample_ + 1;
    nextSync_ += isKey;
    return isKey;
}

std::optional<Mp4Sample> TrackCursor::next() {
    if (!sampleInChunk_) {
        if (std::optional<Mp4Sample> config = beginChunk()) return config;
    }
    if (!samplesPerChunk_) {
        ++chunk_;
        return Mp4Sample();
    }
    // A single run serves however many samples there are.
    const auto step = track_.timeRuns.size() == 1 ? track_.timeRuns[0].ticks : times_.next(track_.timeRuns);
    const auto delay = track_.offsetRuns.empty() ? 0 : offsets_.next(track_.offsetRuns);
    if (!step || !delay || sample_ >= track_.sampleCount) {
        chunk_ = track_.chunkOffsets.size();
        return std::nullopt;
    }

    Mp4Sample sample = sampleOf(description_ ? description_->kind : kNone);
    sample.offset = offset_;
    sample.size = track_.commonSize ? track_.commonSize : track_.sizes[sample_];
    sample.compositionOffsetMs = *delay ? toMs(ticks_ + *delay) - sample.timeMs : 0;
    sample.vp6Crop = description_ ? description_->vp6Crop : 0;
    sample.isKey = takeKey();

    offset_ += sample.size;
    ticks_ += *step;
    seconds_ = double(ticks_) / track_.timescale;
    ++sample_;
    if (++sampleInChunk_ == samplesPerChunk_) {
        sampleInChunk_ = 0;
        ++chunk_;
    }
    return sample;
}

std::optional<Mp4Sample> TrackCursor::endOfSequence() {
    if (!track_.isVideo || hasSamples() || hasEnded_) return std::nullopt;
    hasEnded_ = true;
    return sampleOf(kAvcEndOfSequence);
}

std::optional<Mp4Sample> nextSample(std::vector<TrackCursor>& tracks, bool hasAvc) {
    TrackCursor* earliest = nullptr;
    for (TrackCursor& track : tracks) {
        if (track.hasSamples() && (!earliest || track.seconds() < earliest->seconds())) earliest = &track;
    }
    std::optional<Mp4Sample> sample = earliest ? earliest->next() : std::nullopt;
    for (size_t i = 0; !sample && hasAvc && i < tracks.size(); ++i) sample = tracks[i].endOfSequence();
    return sample;
}

}  // namespace

std::vector<Mp4Sample> listSamples(const Mp4Movie& movie, uint64_t fileLength) {
    std::vector<TrackCursor> tracks;
    for (size_t i = 0; i < movie.tracks.size(); ++i) {
        if (movie.tracks[i].plays()) tracks.emplace_back(movie, uint8_t(i));
    }
    std::vector<Mp4Sample> samples;
    for (size_t steps = 0; steps < kLongestList; ++steps) {
        std::optional<Mp4Sample> sample = nextSample(tracks, movie.avcSelected);
        if (!sample) break;
        sample->size = uint32_t(std::min<uint64_t>(sample->size, fileLength));
        if (sample->kind != kNone) samples.push_back(*sample);
    }
    return samples;
}
