/*
 * Turns the tables of the tracks that play into one list of samples, merged by time. For each
 * track a TrackCursor steps through the tables side by side and yields one MediaSample after
 * another. TrackLister keeps these in media_, cuts them into pieces by the track's edits, and
 * converts ticks to milliseconds while it adds configurations and marks. listSamples merges the
 * lists and shares one limit among the tracks. Cursor and lister hold references and pointers into
 * the Mp4Movie, which must stay unchanged while they work.
 */
#include "media/pipeline/container/mp4_samples.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

using enum Mp4SampleKind;

constexpr size_t kLongestList = 8 * 1024 * 1024;  // a day and a half of pictures and sound
constexpr size_t kMostRepeats = 8;                // edits may play a piece again, but not fill the memory
constexpr size_t kMostReordered = 16;

// Walks a table that gives runs of samples the same number.
class RunCursor {
  public:
    // Runs of {2 samples, 100} and {1, 50} give 100, 100, 50 and then nothing. A run of no samples
    // is skipped.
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

// A sample as it lies in its media. Times are ticks of the track.
struct MediaSample {
    // `shown` stays as the tables give it, while readMedia may move `decoded` to an earlier time.
    int64_t decoded, shown;
    int32_t step;  // to the next one
    uint32_t size;
    uint64_t offset;
    const Mp4SampleDescription* description;
    bool isKey;
};

// Chunks, sizes, times, offsets and key frames are separate tables that agree only by position, so
// each call of next() must advance all of them by exactly one sample.
class TrackCursor {
  public:
    explicit TrackCursor(const Mp4Track& track) : track_(track) {}
    std::optional<MediaSample> next();  // nothing: the track has ended, or its tables disagree

  private:
    void beginChunk();
    bool takeKey();

    const Mp4Track& track_;
    int64_t ticks_ = 0;
    uint64_t offset_ = 0;
    size_t chunk_ = 0, nextChunkRun_ = 0, nextSync_ = 0;
    // Both sample counters start from 0; sampleInChunk_ is 0 exactly when a chunk has yet to be
    // begun.
    uint32_t sample_ = 0, sampleInChunk_ = 0, samplesPerChunk_ = 0;
    RunCursor times_, offsets_;
    const Mp4SampleDescription* description_ = nullptr;
};

void TrackCursor::beginChunk() {
    offset_ = track_.chunkOffsets[chunk_];
    const std::vector<Mp4Track::ChunkRun>& runs = track_.chunkRuns;
    const auto* const before = description_;
    // A run holds until the next one starts: with runs at chunk 0 of 3 samples and at chunk 2 of
    // 1, chunks 0 and 1 have 3 and the rest have 1. Of several runs for one chunk the last counts.
    // Chunks must be begun in order, without gaps, or a run would be missed and block those behind
    // it.
    for (; nextChunkRun_ < runs.size() && runs[nextChunkRun_].firstChunk == chunk_; ++nextChunkRun_) {
        samplesPerChunk_ = runs[nextChunkRun_].samplesPerChunk;
        // An index of 0 wraps to a huge number, so it fails the test below like one that is too
        // large, and the description from before this chunk stays in force.
        const uint32_t described = runs[nextChunkRun_].descriptionIndex - 1;
        description_ = described < track_.descriptions.size() ? &track_.descriptions[described] : before;
    }
}

bool TrackCursor::takeKey() {
    // Only the next entry is compared, which takes a table in rising order and one call for each
    // sample.
    const bool isKey = nextSync_ < track_.syncSamples.size() && track_.syncSamples[nextSync_] == sample_ + 1;
    nextSync_ += isKey;
    return isKey;
}

std::optional<MediaSample> TrackCursor::next() {
    // Passes over chunks that hold no samples, including those ahead of the first run.
    while (!sampleInChunk_) {
        if (chunk_ == track_.chunkOffsets.size()) return std::nullopt;
        beginChunk();
        if (samplesPerChunk_) break;
        ++chunk_;
    }
    // A single run serves however many samples there are.
    const auto step = track_.timeRuns.size() == 1 ? track_.timeRuns[0].ticks : times_.next(track_.timeRuns);
    // Both are optionals, so the test below asks whether there is a number at all; a step or delay
    // of 0 is valid.
    const auto delay = track_.offsetRuns.empty() ? 0 : offsets_.next(track_.offsetRuns);
    // Has to come before sizes is indexed.
    if (!step || !delay || sample_ >= track_.sampleCount) return std::nullopt;

    const uint32_t size = track_.commonSize ? track_.commonSize : track_.sizes[sample_];
    // takeKey() looks at sample_, so it must run before the counter goes up.
    const MediaSample sample{ticks_, ticks_ + *delay, *step, size, offset_, description_, takeKey()};
    offset_ += size;
    ticks_ += *step;
    ++sample_;
    if (++sampleInChunk_ == samplesPerChunk_) {
        sampleInChunk_ = 0;
        ++chunk_;
    }
    return sample;
}

// Lists what a track plays: the pieces of its media that its edits name, each at its time.
class TrackLister {
  public:
    // The track must be one that plays(): its timescale is then not 0, and timeOf divides by it.
    TrackLister(const Mp4Movie& movie, uint8_t index, uint64_t fileLength)
        : movie_(movie), track_(movie.tracks[index]), index_(index), fileLength_(fileLength) {}

    std::vector<Mp4Sample> list(size_t most);

  private:
    struct Piece {
        double startMs;    // in the movie
        int64_t from, to;  // ticks of the media

        int32_t timeOf(int64_t ticks, const Mp4Track& track) const {
            // Counts from the piece's start, so rounding errors do not add up: with startMs 500,
            // from 3000 and 90000 ticks a second, tick 6000 is at 533. Ticks past the piece's end
            // count as its end; those before its start give a time below startMs.
            const double ms = double(std::min(ticks, to) - from) / track.timescale * 1000;
            return int32_t(std::clamp(std::rint(startMs + ms), double(INT32_MIN), double(INT32_MAX)));
        }
    };
    using Range = std::span<const MediaSample>;

    void readMedia(size_t most);
    void addEdits();
    bool addPiece(const Piece& piece);  // false: there is no more room
    Range samplesOf(const Piece& piece) const;
    size_t keyFrameFor(int64_t ticks) const;
    void addMark(Mp4SampleKind kind, int32_t timeMs);
    void addSample(const MediaSample& sample, const Piece& piece);

    const Mp4Movie& movie_;
    const Mp4Track& track_;
    const uint8_t index_;
    const uint64_t fileLength_;
    std::vector<Mp4Sample> list_;
    std::vector<MediaSample> media_;
    // How many more samples the pieces may list. Marks and configurations do not count.
    size_t room_ = 0;
    // The description of the sample listed last, by which addSample sees that the decoder needs
    // another configuration.
    const Mp4SampleDescription* configured_ = nullptr;
    int32_t endMs_ = 0;
};

// A file may tell that pictures are shown before they are decoded. Then all are decoded earlier.
void TrackLister::readMedia(size_t most) {
    int64_t lead = 0;
    TrackCursor cursor(track_);
    media_.reserve(std::min<size_t>(track_.sampleCount, most));
    while (media_.size() < most) {
        const std::optional<MediaSample> sample = cursor.next();
        if (!sample) break;
        media_.push_back(*sample);
        lead = std::max(lead, sample->decoded - sample->shown);
    }
    // A sample decoded at 100 and shown at 60 makes the lead 40, and all samples are then decoded
    // 40 earlier. One shift for all keeps their distances and their order.
    for (MediaSample& sample : media_) sample.decoded -= lead;
}

std::vector<Mp4Sample> TrackLister::list(size_t most) {
    constexpr size_t kMarks = 8;
    readMedia(most);
    list_.reserve(media_.size() + kMarks);
    // 1,000 samples allow 8,000 in all pieces together, unless `most` is less.
    room_ = std::min(media_.size() * kMostRepeats, most);
    if (movie_.timescale) addEdits();
    // Without edits, or if they list nothing, the whole media plays from time 0.
    if (list_.empty()) addPiece({0, 0, INT64_MAX});
    if (configured_ && configured_->kind == kAvcVideo) addMark(kAvcEndOfSequence, endMs_);
    // Moves the member out, so a lister serves for one call.
    return std::move(list_);
}

void TrackLister::addEdits() {
    constexpr double kEndless = 0x1p62;
    double startMs = 0;
    for (const Mp4Track::Edit& edit : track_.edits) {
        const double seconds = double(edit.length) / movie_.timescale;
        // The length is in ticks of the movie, the start in those of the track: with scales of
        // 1000 and 48000, a length of 2000 is 2 seconds or 96000 ticks, and a start of 1024 gives
        // the piece 1024 to 97024.
        const double ticks = edit.length ? std::rint(seconds * track_.timescale) : kEndless;
        const int64_t from = edit.start.value_or(0), to = from + int64_t(std::min(ticks, kEndless));
        if (edit.start && !addPiece({startMs, from, to})) return;
        // An edit without a start adds no samples but still moves the time on, which delays what
        // follows.
        startMs += seconds * 1000;
    }
}

// The nearest before that time from which pictures can be decoded.
size_t TrackLister::keyFrameFor(int64_t ticks) const {
    const auto later = std::ranges::upper_bound(media_, ticks, {}, &MediaSample::decoded);
    // One past the last sample decoded by that time, so the loop looks at that sample first. It
    // stops at index 0 even if nothing on the way can start.
    size_t key = size_t(later - media_.begin());
    auto canStart = [&](const MediaSample& sample) {
        // Without a table of key frames any picture may be the start, though its isKey is false.
        return sample.shown <= ticks && (sample.isKey || track_.syncSamples.empty());
    };
    while (key && !canStart(media_[--key])) continue;
    return key;
}

// Of sound also what ends where the piece begins: the first packet only fills the decoder.
TrackLister::Range TrackLister::samplesOf(const Piece& piece) const {
    const auto end = std::ranges::lower_bound(media_, piece.to, {}, &MediaSample::decoded);
    size_t last = size_t(end - media_.begin());
    if (track_.isVideo) {
        // Drops pictures at the end that are decoded within the piece but shown after it. With an
        // end of 400 and last pictures shown at 300, 500 and 400, two go. The first one shown in
        // time stops this, so late pictures ahead of it stay.
        for (size_t i = 0; i < kMostReordered && last && media_[last - 1].shown >= piece.to; ++i) --last;
    }
    // Steps are never negative, so these ends rise along with the samples and can be searched. For
    // a piece from 1024, a packet from 0 to 1024 is the first whose end is not before it.
    const auto endOf = [](const MediaSample& sample) { return sample.decoded + sample.step; };
    const size_t first =
        track_.isVideo ? keyFrameFor(piece.from)
                       : size_t(std::ranges::lower_bound(media_, piece.from, {}, endOf) - media_.begin());
    return first < last ? Range(media_).subspan(first, last - first) : Range();
}

// Of pictures, those before the one that shows at that time.
size_t countHidden(std::span<const MediaSample> samples, int64_t ticks) {
    size_t shown = 0;
    for (size_t i = 1; i < samples.size(); ++i) {
        // Pictures lie in decoding order, so all are searched for the latest one shown by then.
        // Its index is also the number of pictures ahead of it: shown at 0, 40 and 80, tick 50
        // gives 1.
        if (samples[i].shown <= ticks && samples[i].shown > samples[shown].shown) shown = i;
    }
    return shown;
}

int64_t endOf(std::span<const MediaSample> samples) {
    int64_t end = 0;
    // With reordered pictures the last one decoded need not be the last one shown.
    for (const MediaSample& sample : samples) end = std::max(end, sample.shown + sample.step);
    return end;
}

bool TrackLister::addPiece(const Piece& piece) {
    const Range samples = samplesOf(piece);
    // A piece that does not fit is left out whole, and addEdits then stops.
    if (samples.size() > room_) return false;
    room_ -= samples.size();
    const size_t hidden = track_.isVideo ? countHidden(samples, piece.from) : 0;
    if (hidden) addMark(kHidePictures, piece.timeOf(piece.from, track_));
    for (const MediaSample& sample : samples) {
        // `hidden` serves as an index here: the picture it names is the first to be seen. Both
        // marks carry the time of the piece's start.
        if (hidden && &sample == &samples[hidden]) addMark(kShowPictures, piece.timeOf(piece.from, track_));
        if (sample.description && sample.description->kind != kNone) addSample(sample, piece);
    }
    if (!samples.empty()) endMs_ = piece.timeOf(endOf(samples), track_);
    return true;
}

// Behind the configuration that it needs, if that is another one.
void TrackLister::addSample(const MediaSample& sample, const Piece& piece) {
    const Mp4SampleDescription& description = *sample.description;
    // What is decoded ahead of the piece gets the time of its start, so the run-up from a key
    // frame takes no time in the movie.
    const int32_t timeMs = piece.timeOf(std::max(sample.decoded, piece.from), track_);
    auto add = [&](Mp4Sample added) {
        added.size = uint32_t(std::min<uint64_t>(added.size, fileLength_));
        added.timeMs = timeMs;
        added.trackIndex = index_;
        list_.push_back(added);
    };
    const bool isAvc = description.kind == kAvcVideo, isAac = description.kind == kAacAudio;
    // The exchange must stand first, so that it also happens for kinds without a configuration:
    // after a sample of another description, going back to AAC sends its configuration again.
    if (std::exchange(configured_, &description) != &description && (isAvc || isAac)) {
        add({.offset = description.configOffset,
             .size = description.configLength,
             .kind = isAvc ? kAvcConfig : kAacConfig,
             .isKey = true});
    }
    add({.offset = sample.offset,
         .size = sample.size,
         .compositionOffsetMs = piece.timeOf(sample.shown, track_) - timeMs,
         .kind = description.kind,
         .vp6Crop = description.vp6Crop,
         .isKey = sample.isKey});
}

void TrackLister::addMark(Mp4SampleKind kind, int32_t timeMs) {
    list_.push_back({.timeMs = timeMs, .kind = kind, .trackIndex = index_, .isKey = true});
}

}  // namespace

// The end in seconds, counted in the movie. The track's timescale must not be 0.
double endOf(const Mp4Movie& movie, const Mp4Track& track) {
    // Reordered pictures are all shown later than they are decoded, by as much as the first.
    const double shown = double(track.duration) + (track.offsetRuns.empty() ? 0 : track.offsetRuns[0].ticks);
    double start = 0, end = 0;
    for (const Mp4Track::Edit& edit : track.edits) {
        if (!movie.timescale) break;
        const double length = double(edit.length) / movie.timescale;
        const double rest = (shown - double(edit.start.value_or(0))) / track.timescale;
        // The last edit that still has media decides. With both scales 1000, a duration of 10000
        // and a first offset of 80, an edit of length 10000 from 80 has (10080 - 80) / 1000 = 10
        // seconds left and ends at 10.
        if (edit.start && rest > 0) end = start + (edit.length ? std::min(length, rest) : rest);
        start += length;
    }
    return end ? end : double(track.duration) / track.timescale;
}

std::vector<Mp4Sample> listSamples(const Mp4Movie& movie, uint64_t fileLength) {
    std::vector<Mp4Sample> samples;
    for (size_t i = 0; i < movie.tracks.size(); ++i) {
        if (!movie.tracks[i].plays()) continue;
        // `before` has to be declared first, since the room for this track is what the earlier
        // ones left.
        const std::vector<Mp4Sample> before = std::move(samples),
                                     more = TrackLister(movie, uint8_t(i), fileLength)
                                                .list(kLongestList - before.size());
        samples.clear();
        samples.reserve(before.size() + more.size());
        // The merge takes lists that are in order of timeMs. At equal times it puts `before`
        // first, so the track with the lower index leads.
        std::ranges::merge(before, more, std::back_inserter(samples), {}, &Mp4Sample::timeMs,
                           &Mp4Sample::timeMs);
    }
    return samples;
}
