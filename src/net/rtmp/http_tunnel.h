#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <string>
#include <vector>

#include "net/rtmp/transport.h"

// Carries a connection in HTTP requests, one at a time. Each brings what waits to be sent, or asks for news;
// the reply has one byte that means nothing, and then the server's. The thread that receives makes all
// requests.
//
// What a request carries can no longer be left out, so a slow line gets little at a time.
class HttpTunnel final : public Transport {
  public:
    explicit HttpTunnel(std::string server) : server_(std::move(server)) {}  // "http://host:port"

    bool open();
    bool send(std::span<const uint8_t> bytes) override;  // waits while too much is unsent
    size_t receive(std::span<uint8_t> buffer) override;
    void endSending() override { close(); }  // which takes its time for what is unsent
    void close() override;

  private:
    using Clock = std::chrono::steady_clock;
    static constexpr size_t kLeastRoom = 4 << 10, kFirstRoom = 16 << 10, kMostRoom = 64 << 10;

    bool request(const std::string& path, const std::vector<uint8_t>& body);  // the reply: in `reply_`
    bool exchange();
    void sayGoodbye();
    std::string numbered(const char* action);

    const std::string server_;
    std::string id_;
    uint32_t requests_ = 0;
    std::vector<uint8_t> reply_;
    size_t taken_ = 0;  // of the reply
    int pauseMs_ = 0;
    Clock::duration deliveryTime_ = {};  // of the last request's body

    std::mutex lock_;  // for all below
    std::condition_variable changed_;
    std::vector<uint8_t> unsent_;
    size_t room_ = kFirstRoom;  // for it
    bool isClosed_ = false;
};
