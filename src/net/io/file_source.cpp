#include <algorithm>
#include <optional>
#include <utility>

#include "net/io/url_sources.h"
#include "player/core/lifetime.h"
#include "player/core/player.h"
#include "player/movie/movie_thread.h"

// Targets see the bytes in pieces of this size, and scripts see that in their progress events.
static constexpr uint32_t kPiece = 1024;

class UrlStream::FileSource::Standstill {
  public:
    explicit Standstill(Lifetime& lifetime) : lifetime_(lifetime) { ++lifetime_.awaitedFiles; }
    ~Standstill() { --lifetime_.awaitedFiles; }
    Standstill(const Standstill&) = delete;
    Standstill& operator=(const Standstill&) = delete;

    bool isLong() const {
        constexpr int kLongest = 5000;  // a disk that has slept turns by then
        return millisecondsSince(start_) > kLongest;
    }

  private:
    Lifetime& lifetime_;
    const Moment start_ = Moment::now();
};

UrlStream::FileSource::FileSource(UrlStream& stream, FileJob::Open open)
    : Source(stream), file_(FileJob::load(std::move(open), 64 * kPiece)) {}

UrlStream::FileSource::~FileSource() = default;

void UrlStream::FileSource::begin() {
    constexpr int kAtOnce = 250;  // milliseconds, for all files of a frame
    Lifetime& lifetime = stream_.owner->lifetime;
    const double spent = lifetime.inPlayStep ? readMicroseconds() / 1000.0 - lifetime.stepStart : 0;
    const int patience = lifetime.awaitedFiles ? 0 : int(std::clamp(kAtOnce - spent, 0.0, double{kAtOnce}));
    standstill_ = std::make_unique<Standstill>(lifetime);
    take(patience, patience);
}

// A main movie needs all of its file. Others go on without what does not come.
void UrlStream::FileSource::poll() {
    constexpr int kWhileStill = 30, kWhilePlaying = 2;  // milliseconds
    const LoadTarget& target = stream_.target();
    if (!target.isWanted()) return stream_.stop();
    const bool isMain = target.movie && target.movie->isRoot();
    if (standstill_ && standstill_->isLong() && !isMain) standstill_.reset();
    take(standstill_ ? kWhileStill : kWhilePlaying, 0);
}

// Works no longer than that, and waits no longer for the first piece.
void UrlStream::FileSource::take(int longestMs, int patienceMs) {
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
    if (file_->state() == FileJob::kFailed) return stream_.fail();
    if (stream_.deliver(nullptr, 0)) stream_.finish(true);
}

std::string UrlStream::FileSource::problem() const {
    return file_->total() >= 0 ? ": the disk does not give all of it" : "";
}
