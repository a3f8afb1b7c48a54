/*
 * Reads and writes files on detached threads that share a Work with their FileJob, so either side
 * can go first. A reader queues pieces and sleeps when too many lie ahead; takePiece() removes
 * them and wakes it. The last thing a thread does with the Work is end(), which sets the final
 * state and wakes whoever waits. Loads reuse idle threads, while a save starts its own.
 */
#include "net/io/file_job.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <utility>

#include "foundation/file_system.h"
#include "foundation/platform_thread.h"
#include "memory/plain_account.h"
#include "net/io/save_file.h"

using std::chrono::milliseconds;

namespace {

// Those that have read a file wait a moment for another one: thousands of small files need only a few.
class Readers {
  public:
    bool run(std::function<void()> work) {  // false: the system gives no more threads
        {
            const std::lock_guard guard(lock_);
            // Queued work counts against the idle threads, since idle_ falls only when one of them
            // has woken up. With two idle and one piece of work queued, 1 < 2 lets another in; the
            // next finds 2 < 2 false and gets a new thread.
            if (waiting_.size() < idle_) {
                waiting_.push_back(std::move(work));
                news_.notify_one();
                return true;
            }
        }
        std::thread thread = tryThread([this, work = std::move(work)]() mutable { go(std::move(work)); });
        if (!thread.joinable()) return false;
        thread.detach();
        return true;
    }

  private:
    void go(std::function<void()> work) {
        constexpr milliseconds kLongest{1000};
        for (;;) {
            // The function is destroyed as soon as it has run, and its share of the Work with it.
            // Otherwise an idle thread would hold on to both for up to a second.
            std::exchange(work, nullptr)();
            std::unique_lock guard(lock_);
            ++idle_;
            // The queue is looked at once more under the lock when the time is up, and idle_ falls
            // before the lock is free again. Work queued at the last moment is therefore still
            // taken.
            const bool hasMore = news_.wait_for(guard, kLongest, [this] { return !waiting_.empty(); });
            --idle_;
            if (!hasMore) return;
            work = std::move(waiting_.front());
            waiting_.pop_front();
        }
    }

    std::mutex lock_;
    std::condition_variable news_;
    std::deque<std::function<void()>> waiting_;  // for an idle one, which is there for each
    size_t idle_ = 0;
};

Readers& readers() {
    static Readers& all = *new Readers;  // they outlive the program's end
    return all;
}

}  // namespace

struct FileJob::Work {
    std::atomic<State> state = kRunning;
    std::atomic<int64_t> total = -1, done = 0;
    std::atomic<bool> ends = false;
    size_t mostAhead = 4 << 20;  // bytes, and one piece
    std::mutex lock;
    std::condition_variable taken, news;
    std::deque<std::vector<uint8_t>> pieces;
    size_t ahead = 0;  // bytes in them
    const std::chrono::steady_clock::time_point start = std::chrono::steady_clock::now();

    State read(const Open& open, uint32_t pieceSize);
    State write(FileSystem& files, const std::string& path, const std::vector<uint8_t>& bytes,
                const std::string& origin);
    void end(State how) {
        // Without the lock, a waiter that has just seen kRunning but does not sleep yet would miss
        // the notification.
        const std::lock_guard guard(lock);
        state = how;
        news.notify_all();
    }
    template <class Time>
    bool awaitEnd(Time latest) {
        std::unique_lock guard(lock);
        return news.wait_until(guard, latest, [this] { return state != kRunning; });
    }
};

FileJob::FileJob(bool load) : isLoad(load), work_(std::make_shared<Work>()) {}

std::unique_ptr<FileJob> FileJob::load(Open open, uint32_t pieceSize) {
    std::unique_ptr<FileJob> job(new FileJob(true));
    const auto run = [work = job->work_, open = std::move(open), pieceSize] {
        work->end(work->read(open, pieceSize));
    };
    if (!readers().run(PlainAccount::sharing(run))) {
        // With no thread to be had, the file is read right here. Nobody can take pieces until
        // load() returns, so a limit would make read() wait forever.
        job->work_->mostAhead = SIZE_MAX;
        run();
    }
    return job;
}

std::unique_ptr<FileJob> FileJob::save(FileSystem& files, const std::string& path, std::vector<uint8_t> bytes,
                                       const std::string& origin) {
    std::unique_ptr<FileJob> job(new FileJob(false));
    job->work_->total = int64_t(bytes.size());
    std::thread thread =
        tryThread(PlainAccount::sharing([work = job->work_, &files, path, bytes = std::move(bytes), origin] {
            work->end(work->write(files, path, bytes, origin));
        }));
    if (thread.joinable()) {
        thread.detach();
    } else {
        // No thread shares the Work in this case, so the state needs no lock.
        job->work_->state = kFailed;
    }
    return job;
}

// A disk at work has ended by then, also one that many files are read from: the time counts from the start.
FileJob::~FileJob() {
    constexpr milliseconds kForReading{200}, kForWriting{2000};
    {
        // Set under the lock so that a reader about to sleep on `taken` cannot miss it.
        const std::lock_guard guard(work_->lock);
        work_->ends = true;
    }
    work_->taken.notify_all();
    // A load that began more than 200 ms ago is not waited for; a save gets two seconds from now.
    work_->awaitEnd(isLoad ? work_->start + kForReading : std::chrono::steady_clock::now() + kForWriting);
}

// Unlike the destructor it leaves `ends` alone, so a save goes on to its commit.
void FileJob::finish() {
    constexpr milliseconds kLongest{5000};
    work_->awaitEnd(std::chrono::steady_clock::now() + kLongest);
}

FileJob::State FileJob::state() const {
    return work_->state;
}
int64_t FileJob::total() const {
    return work_->total;
}
int64_t FileJob::done() const {
    return work_->done;
}

std::optional<std::vector<uint8_t>> FileJob::takePiece() {
    const std::lock_guard guard(work_->lock);
    // Says only that no piece is here now. Whether more will come is for state() to tell.
    if (work_->pieces.empty()) return std::nullopt;
    std::vector<uint8_t> piece = std::move(work_->pieces.front());
    work_->pieces.pop_front();
    work_->ahead -= piece.size();
    work_->taken.notify_all();
    return piece;
}

// In short naps: a machine that stands still for a while does so for the thread, too.
bool FileJob::awaitNews(int ms) {
    std::unique_lock guard(work_->lock);
    // Each nap uses up one of `ms`, even if it is cut short. With 20 there are at most 20 naps;
    // with 0 it only looks.
    const auto hasNews = [this] { return work_->state != kRunning || !work_->pieces.empty(); };
    while (!hasNews() && ms-- > 0) work_->news.wait_for(guard, milliseconds(1));
    return hasNews();
}

// Exactly as many bytes as there were at the start: a file that grows meanwhile would never end.
FileJob::State FileJob::Work::read(const Open& open, uint32_t pieceSize) {
    const std::unique_ptr<PlatformFileStream> file = open();
    int64_t left;
    if (!file || !file->getSize(left)) return kFailed;
    // Known before the first piece is queued. An empty file, or a piece size of 0, ends right
    // after this with kDone.
    total = left;
    while (left && pieceSize && !ends) {
        std::vector<uint8_t> piece(size_t(std::min<int64_t>(left, pieceSize)));
        uint32_t count;
        // No bytes although some are left: the file has become shorter, which counts as a failure.
        // A short read is fine, as the loop fetches the rest.
        if (!file->read(piece.data(), uint32_t(piece.size()), count) || !count) return kFailed;
        piece.resize(count);
        left -= count;
        std::unique_lock guard(lock);
        // Checked before adding, so the limit can be passed by less than one piece. With pieces of
        // 512 KiB the eighth makes 4 MiB and the ninth waits.
        taken.wait(guard, [this] { return ahead < mostAhead || ends; });
        ahead += piece.size();
        pieces.push_back(std::move(piece));
        news.notify_all();
    }
    return kDone;
}

FileJob::State FileJob::Work::write(FileSystem& files, const std::string& path,
                                    const std::vector<uint8_t>& bytes, const std::string& origin) {
    constexpr size_t kPiece = 512 * 1024;
    SaveFile file(files, path);
    // Between pieces `done` moves on and `ends` is heeded. 1,200,000 bytes go out as 524,288,
    // 524,288 and 151,424.
    for (size_t at = 0; at < bytes.size() && !ends;) {
        const size_t count = std::min(bytes.size() - at, kPiece);
        if (!file.write(&bytes[at], uint32_t(count))) return kFailed;
        at += count;
        done = int64_t(at);
    }
    // A save that was told to end is not committed, even if its bytes are written.
    return !ends && file.commit("", origin) ? kDone : kFailed;
}
