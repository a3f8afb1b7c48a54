#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "foundation/stream_registry.h"
#include "foundation/strings/byte_text.h"
#include "player/core/url_request.h"

class PlatformFileStream;

// One load: fetches the URL of a request from a file or the network and feeds the request's LoadTarget.
//
// Loaders do not use it themselves: see player/core/load_target.h. A file is read before start() returns, or
// at least before the movie plays on: it stands still while a slow disk gives it. Not for ever: a share whose
// server has gone gives nothing. That and the network are served by poll(). The server must have permitted
// headers and files that a script sends. Each redirect is checked before it is followed, and no byte reaches
// the target before the movie's right to read it from the final URL is settled. That right is the site's to
// give, so it does not hold for what answers to its name in the user's own network (known_sites.h). The
// registry deletes the stream.
class UrlLoad final : public RegisteredStream {
  public:
    static void start(Player& player, std::unique_ptr<UrlRequest> request);

    UrlLoad* asUrlLoad() override { return this; }
    void poll() override;
    void shutdown() override;
    void abandon() override;

  private:
    class Working;
    class Check;
    class Source;
    class FileSource;
    class HttpSource;
    using Step = void (UrlLoad::*)();

    UrlLoad(Player& player, std::unique_ptr<UrlRequest> request);
    ~UrlLoad() override;

    LoadTarget& target() const { return *request_->loadTarget; }
    SecurityContext* asker() const { return request_->asker; }
    bool hasBody() const;
    bool sendsMoreThanForms() const;
    bool tellsServer() const;
    void askThen(std::unique_ptr<Check> check, Step allowed, Step refused);
    void askToSend();
    void refuse();
    void refuseHeaders();
    void stop();
    void fail() { finish(false); }
    void finish(bool success);
    bool deliver(const uint8_t* data, uint32_t count);

    void open();
    void readFile();
    bool takeFileSize(int64_t size);
    bool isBehindFile() const;
    std::string userHere() const;
    void send();
    bool importsFromAfar() const;
    std::function<bool(const IpAddress&)> reachable() const;
    std::function<bool(const std::string&)> addressCheck();
    void endAnswer(bool isWhole);
    void takeResponse(int status, HttpHeaderBlock headers);
    void redirect(int status, const std::string& location);
    void acceptResponse();

    std::unique_ptr<UrlRequest> request_;  // null once closed and at rest
    std::shared_ptr<Source> source_;       // null: not yet, or no more
    int working_ = 0;                      // its calls on the stack
    int redirects_ = 0;
    std::string user_;     // "name:password" that the address has held
    IpAddress permitted_;  // nearby, or none
    struct {
        int status = 0;
        HttpHeaderBlock headers;
    } response_;                // that waits for leave to be read
    bool hasResponse_ = false;  // the target
    bool opening_ = false, waiting_ = false, isElsewhere_ = false, hasAskedAgain_ = false;
};

// The address in UTF-8, as paths are: scripts before version 6 write that of a file in the system's script.
OwnedText addressInUtf8(const char* address, const SecurityContext* asker);

// For code that reads a file in its own time, and has made the checks: opens it, on any thread. Null: it is
// missing, or files may not be read.
std::function<std::unique_ptr<PlatformFileStream>()> localFileOpener(Player& player, const Url& url,
                                                                     SecurityContext* asker);
