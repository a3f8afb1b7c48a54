#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "media/pipeline/container/container.h"
#include "media/pipeline/container/track_distance.h"

class FileSystem;
class PlatformFileStream;

// Plays one media file, MP4 or ZMS, into a stream. A thread of its own reads the container a little ahead,
// into a ring of messages, and sleeps while that is full or the bytes have not arrived; so no frame of the
// movie waits for the disk. A disk may hang, as a share whose server has gone does: then the thread keeps the
// player's memory after its owner has let go. All calls come from the script thread.
class MediaFilePlayer : public std::enable_shared_from_this<MediaFilePlayer> {
  public:
    class Stream {
      public:
        virtual bool wantsMessages() const = 0;
        virtual void onMediaMessage(MediaMessage message) = 0;
        virtual bool takeSoundEarly(const MediaMessage&) { return false; }  // before the message is wanted
        virtual void noteDistance(int32_t ms) = 0;  // of sound and pictures, in what comes next
        virtual bool isEmpty() const = 0;           // all that it has got is played
        virtual void flushBuffer() = 0;             // nothing more comes
        virtual void sendStatus(const char* code, std::string details = {}) = 0;

      protected:
        ~Stream() = default;
    };

    using Open = std::function<std::unique_ptr<PlatformFileStream>()>;

    static std::shared_ptr<MediaFilePlayer> make(Container::Options options);

    // --- Where the bytes come from: a file, or a download
    void openFile(Open open);  // runs on the thread. Null: there is no such file
    void beginDownload(FileSystem& files, bool preferTempFile, uint64_t declaredLength);
    bool addDownloaded(std::span<const uint8_t> data);  // false: there is no room for more
    void endDownload();                                 // without a beginning: it was not found
    uint64_t bytesLoaded() const;
    uint64_t bytesTotal() const;  // 0: unknown

    void seek(int32_t timeMs);       // what has been read ahead is dropped
    void deliverTo(Stream& stream);  // the messages that it wants, and what has happened

    bool hasFinished() const { return hasFinished_; }  // the stream has heard of the end, or of a failure
    bool isReading() const;                            // the thread has something to do

  private:
    // In the order in which they are sent.
    enum Status {
        kStart,
        kNotFound,
        kFailed,
        kInvalidTime,
        kSeekNotify,
        kStop,
        kBroken,
        kNoTrack,
        kStatusCount
    };

    explicit MediaFilePlayer(Container::Options options);
    void end();
    void startThread(Open open);
    void report(Status status) { statuses_ |= 1 << status; }
    void fail(Status status);
    void noteArrival();

    // --- The thread. Its steps are called with the lock, and give it up while they work.
    using Lock = std::unique_lock<std::mutex>;
    void threadMain(const Open& open);
    void openSource(Lock& lock, const Open& open);
    bool hasWork() const;
    bool openContainer(Lock& lock);  // false: it lacks bytes
    bool performSeek(Lock& lock);
    bool produce(Lock& lock);

    const Container::Options options_;
    bool hasFinished_ = false;
    std::unique_ptr<Container> container_;  // the thread's

    mutable std::mutex lock_;              // for all below; the source is set once
    std::condition_variable wake_, news_;  // for the thread, and from it
    std::unique_ptr<MediaDataSource> source_;
    std::deque<MediaMessage> ring_;
    size_t ringBytes_ = 0;
    TrackDistance tracks_;      // of all that has been read since the start or the last seek
    bool isAtNewPlace_ = true;  // the ring has still to show how far apart these are
    // Until then, or until the thread has read all that has arrived, only data leave the ring.
    bool isHeldBack_ = true;
    std::optional<int32_t> seekTime_;
    uint32_t seeks_ = 0, changes_ = 0;  // counted, so that the thread sees what has happened during a step
    uint32_t statuses_ = 0;
    int32_t validSeekTime_ = 0;
    bool lacksBytes_ = false, hasEnded_ = false, hasFailed_ = false, shutDown_ = false;
    bool hasThread_ = false, isOpening_ = false;
};
