#include <algorithm>
#include <optional>
#include <utility>

#include "net/io/url_sources.h"
#include "player/core/lifetime.h"
#include "player/core/player.h"
#include "player/movie/movie.h"

// Targets see the bytes in pieces of this size, and scripts see that in their progress events.
static constexpr uint32_t kPiece = 1024;

// One of the files that the player's movie waits for.
class UrlLoad::FileSource::Standstill {
  public:
    Standstill(AwaitedFiles& all, int32_t stream) : all_(all), stream_(stream) { all.add(stream); }
    ~Standstill() { all_.remove(stream_); }
    Standstill(const Standstill&) = delete;
    Standstill& operator=(const Standstill&) = delete;

    int countBefore() const { return all_.countBefore(stream_); }
    bool isLong() const {
        constexpr int kLongest = 5000;  // a disk that has slept turns by then
        return millisecondsSince(start_) > kLongest;
    }

  private:
    AwaitedFiles& all_;
    const int32_t stream_;
    const Moment start_ = Moment::now();
};

UrlLoad::FileSource::FileSource(UrlLoad& stream, FileJob::Open open)
    : Source(stream),
      open_(std::move(open)),
      standstill_(std::make_unique<Standstill>(stream.owner->lifetime.awaitedFiles, stream.id)) {}

UrlLoad::FileSource::~FileSource() = default;

void UrlLoad::FileSource::begin() {
    constexpr int kAtOnce = 250;  // milliseconds, for all files of a frame
    const Lifetime& lifetime = stream_.owner->lifetime;
    const double spent = lifetime.inPlayStep ? readMicroseconds() / 1000.0 - lifetime.stepStart : 0;
    const int patience = int(std::clamp(kAtOnce - spent, 0.0, double{kAtOnce}));
    readSoon();
    if (!standstill_->countBefore()) take(patience, patience);
}

// Before its turn, so that a distant disk is asked for several at a time.
void UrlLoad::FileSource::readSoon() {
    constexpr int kMostAtOnce = 8;
    if (file_ || (standstill_->countBefore() >= kMostAtOnce && !standstill_->isLong())) return;
    file_ = FileJob::load(std::exchange(open_, nullptr), 64 * kPiece);
    readingStart_ = Moment::now();
}

void UrlLoad::FileSource::poll() {
    constexpr int kWhileStill = 30, kWhilePlaying = 2;  // milliseconds
    if (!stream_.target().isWanted()) return stream_.stop();
    if (!standstill_) return take(kWhilePlaying, 0);
    readSoon();
    if (standstill_->countBefore()) return;
    take(kWhileStill, 0);
    if (stream_.source_.get() == this && isGivenUp()) standstill_.reset();
}

// A main movie needs all of its file. Others go on without what does not come.
bool UrlLoad::FileSource::isGivenUp() const {
    constexpr int kShortest = 250;  // milliseconds; a quick disk has given it by then
    const LoadTarget& target = stream_.target();
    const bool isMainMovie = target.kind == NavigationKind::kMovie && target.movie && target.movie->isRoot();
    const bool isDry = taken_ >= piece_.size() && !file_->awaitNews(0);
    return isDry && !isMainMovie && standstill_->isLong() && millisecondsSince(readingStart_) > kShortest;
}

// Works no longer than that, and waits no longer for the first piece.
void UrlLoad::FileSource::take(int longestMs, int patienceMs) {
    constexpr int kNap = 1;  // a disk at work has the next one by then
    const Moment end = Moment::now() + longestMs;
    for (;;) {
        for (; taken_ < piece_.size(); taken_ += kPiece) {
            if (taken_ && Moment::now() > end) return;
            const size_t count = std::min<size_t>(kPiece, piece_.size() - taken_);
            if (!stream_.deliver(&piece_[taken_], uint32_t(count))) return;
        }
        const bool hasNews = file_->awaitNews(int(std::clamp<int64_t>(end - Moment::now(), 0, patienceMs)));
        if (file_->total() >= 0 && !stream_.takeFileSize(file_->total())) return;
        if (!hasNews) return;
        std::optional<std::vector<uint8_t>> piece = file_->takePiece();
        if (!piece) break;
        piece_ = std::move(*piece);
        patienceMs = std::max(patienceMs, kNap);
        taken_ = 0;
    }
    const bool isWhole = file_->state() != FileJob::kFailed;
    if (!isWhole || stream_.deliver(nullptr, 0)) stream_.endAnswer(isWhole);
}

std::string UrlLoad::FileSource::problem() const {
    return file_->total() >= 0 ? ": the disk does not give all of it" : "";
}
