#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "net/rtmp/connection_uri.h"
#include "net/rtmp/media_message.h"
#include "net/rtmp/message_statistics.h"
#include "net/rtmp/proxy_discovery.h"
#include "net/rtmp/transport.h"
#include "net/rtmp/wire/chunk_reader.h"
#include "net/rtmp/wire/chunk_writer.h"

class TlsSocket;

// A connection to a streaming server.
//
// One thread connects, shakes hands and reads, another writes; both end with the connection. Nothing but
// "connect" is sent until the server has answered that. The script thread calls all that is public, and never
// waits here. A channel of another kind overrides how its threads work.
class RtmpChannel : public std::enable_shared_from_this<RtmpChannel> {
  public:
    struct Request {
        ConnectionUri uri;
        std::string proxyType;
        uint32_t objectEncoding = 0;
        // Of "connect", as AMF0: they may refer to the one object that stands before them, or to two.
        std::vector<uint8_t> arguments = {}, argumentsBehindTwo = {};
    };
    static std::shared_ptr<RtmpChannel> connect(Request request);
    explicit RtmpChannel(Request request);
    virtual ~RtmpChannel() = default;

    bool isOpen() const { return isOpen_; }  // until it fails, is closed, or the server hangs up
    bool isAnswered() const { return isAnswered_; }
    bool threadsStopped() const { return !threads_; }
    void close();        // what is queued still goes out,
    void closeInTime();  // but only for a short while: call this now and then until the threads have stopped

    // --- What has come; the server waits while too much is left here
    std::optional<MediaMessage> takeMessage();
    std::vector<std::string> takeStatuses();  // codes of what has gone wrong on the way

    // --- What goes out. `startTime`: on the player's clock, of the message's stream
    void sendMessage(MediaMessage message, int32_t startTime);
    void sendMessage(MediaMessage::Type type, std::vector<uint8_t> payload, uint32_t streamId = 0);
    size_t unsentVideos(uint32_t streamId) const;

    const Request& request() const { return request_; }
    const char* connectedProxyType() const { return proxyType_; }
    bool usingTls() const { return isSecure_; }

    MessageStatistics statistics;

  protected:
    using Clock = std::chrono::steady_clock;
    struct Unsent {
        bool isStale() const;  // sound that nobody would want to hear so late

        MediaMessage message;
        Clock::time_point since;
    };

    void start() { startThread(&RtmpChannel::run); }
    virtual void run();                                    // to its end() on a thread of its own
    virtual void wakeWriter() { mayWrite_.notify_all(); }  // on any thread: there is something to send
    virtual void hangUp();                                 // on any thread: the channel has ended
    virtual void answer(MediaMessage::Type type, std::vector<uint8_t> payload);

    void submitConnectCommand();
    std::optional<MediaMessage> takeConnectCommand();
    std::deque<Unsent> takeUnsent();             // all; none until "connect" is answered
    void returnUnsent(std::deque<Unsent> left);  // to be sent before all others
    bool isLeaving() const;                      // close() has been called
    bool isOverfull() const;                     // too much is undelivered
    void receiveMessage(MediaMessage message);   // waits while it is
    void end();

  private:
    void startThread(void (RtmpChannel::*work)());
    void runWriter();

    // roads.cpp. False: it has failed, or is no longer wanted
    bool openRoad();
    bool openDirectly();
    bool openThroughProxy();
    bool openThroughDiscovered();
    bool openTunnel();
    bool secure(TlsSocket& socket);

    bool useRoad(std::shared_ptr<Transport> road);  // false: the channel has ended meanwhile
    bool shakeHands();
    bool receiveAll(std::span<uint8_t> buffer);
    void acknowledge(size_t count);
    bool obey(const MediaMessage& message);
    bool waitForBatch(std::vector<MediaMessage>& batch);
    void postStatus(const char* code);  // null: nothing

    const Request request_;
    const int32_t startTime_;
    std::atomic<bool> isOpen_ = true, isAnswered_ = false, isSecure_ = false;
    std::atomic<int> threads_ = 0;
    std::atomic<const char*> proxyType_ = "none";

    // Of the reading thread
    std::optional<ProxyDiscoveryReply> discovered_;
    ChunkReader chunks_;
    uint32_t window_ = 0, bytesReceived_ = 0, bytesAcknowledged_ = 0;

    mutable std::mutex lock_;  // for all below
    std::condition_variable mayRead_, mayWrite_;
    std::shared_ptr<Transport> road_;
    std::deque<MediaMessage> received_;
    size_t receivedWeight_ = 0;
    std::vector<std::string> statuses_;
    std::optional<MediaMessage> connectCommand_;
    std::map<MediaMessage::Type, MediaMessage> answers_;  // to the server; the last of each type is enough
    std::deque<Unsent> unsent_;
    std::optional<Clock::time_point> closesAt_;  // the latest
    bool hasEnded_ = false;
};

// Between two timestamps, which wrap; negative when `to` is the earlier one.
inline int32_t elapsedMilliseconds(int32_t from, int32_t to) {
    return int32_t(uint32_t(to) - uint32_t(from));
}

// What begins every command, behind the byte that may stand before its values.
struct CommandHead {
    std::string_view name;
    double number = 0;
    std::span<const uint8_t> values;  // the rest
};
std::optional<CommandHead> readCommandHead(const MediaMessage& message);
