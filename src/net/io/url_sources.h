#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "foundation/clock.h"
#include "net/io/file_job.h"
#include "net/io/url_load.h"

namespace host {
struct HttpRequest;
struct HttpTransfer;
}  // namespace host

// Where the bytes of a load come from. While the target wants them it hands them to its stream: first by
// takeFileSize() or takeResponse(), else the load fails, each piece by deliver(), the end by endAnswer(). Any
// of these may end the load or send it elsewhere. Then the stream has dropped the source, and deliver()
// answers false: a poll() that is under way leaves the stream alone from there on.
class UrlLoad::Source {
  public:
    explicit Source(UrlLoad& stream) : stream_(stream) {}
    virtual ~Source() = default;
    Source(const Source&) = delete;
    Source& operator=(const Source&) = delete;

    virtual void poll() = 0;                  // hands on what has come
    virtual std::string problem() const = 0;  // the end of the sentence that tells of a failure; may be empty
    // Nobody waits for the answer any more. True: it goes on alone until a server has the request.
    virtual bool goOnAlone() { return false; }

  protected:
    UrlLoad& stream_;
};

// A file, which is read beside the movie. That stands still while a slow disk gives it, but not for ever: a
// share whose server has gone gives nothing.
class UrlLoad::FileSource final : public Source {
  public:
    FileSource(UrlLoad& stream, FileJob::Open open);
    ~FileSource() override;

    void begin();  // once, before the first poll(): a quick disk gives all of it at once
    void poll() override;
    std::string problem() const override;

  private:
    class Standstill;

    void readSoon();
    void take(int longestMs, int patienceMs);
    bool isGivenUp() const;

    FileJob::Open open_;
    std::unique_ptr<FileJob> file_;  // null: others are read first
    Moment readingStart_;
    std::unique_ptr<Standstill> standstill_;  // null: the movie goes on without it
    std::vector<uint8_t> piece_;
    size_t taken_ = 0;  // of the piece
};

// A request to a server, and its answer.
class UrlLoad::HttpSource final : public Source {
  public:
    HttpSource(UrlLoad& stream, const host::HttpRequest& request);

    bool isSent() const { return transfer_ != nullptr; }  // false: it cannot be asked for
    void poll() override;
    std::string problem() const override;
    bool goOnAlone() override;

  private:
    struct Close {
        void operator()(host::HttpTransfer* transfer) const;
    };

    void finishSending();

    std::unique_ptr<host::HttpTransfer, Close> transfer_;
    bool hasNews_ = true;  // else poll() has nothing to do
    uint32_t naps_;        // calls of poll() without news; they wake up one after the other
    Moment farewellStart_;
};
