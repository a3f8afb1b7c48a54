/*
 * Carries a byte stream both ways in HTTP POST requests. open() has to succeed first, since it
 * gets the id that later paths contain. send() queues bytes and may block; receive() posts what is
 * queued, or an idle request, and hands out the reply. The queue, its limit and the closed flag
 * are shared under the lock, while the reply, the id and the counter belong to the thread that
 * makes requests.
 */
#include "net/rtmp/http_tunnel.h"

#include <algorithm>
#include <chrono>
#include <memory>
#include <thread>
#include <utility>

#include "platform/host/http.h"

using namespace std::chrono_literals;

static const std::vector<uint8_t> kNothing = {0};  // a request must have a body

// False: it has failed, or took too long after the tunnel was closed.
bool HttpTunnel::request(const std::string& path, const std::vector<uint8_t>& body) {
    const auto longestFarewell = id_.empty() ? 0s : 2s;  // to a server that has not answered yet: none
    constexpr size_t kLongestReply = 16 << 20;
    constexpr int kSuccess = 200;
    reply_.clear();
    taken_ = 0;
    const std::unique_ptr<host::HttpTransfer, void (*)(host::HttpTransfer*)> transfer(
        host::startHttp({.url = server_ + path,
                         .headers = {"Content-Type: application/octet-stream"},
                         .post = true,
                         .body = {body.begin(), body.end()}}),
        host::closeHttp);
    // The maximum means not closed yet. The first pass that sees the flag sets the moment and
    // later ones keep it, so each request, the farewell too, has its own time limit after closing.
    auto closedSince = Clock::time_point::max();
    const Clock::time_point start = Clock::now();
    bool isDelivered = false;
    for (auto state = host::HttpState::kRunning; transfer && state == host::HttpState::kRunning;) {
        state = host::pollHttp(transfer.get());
        uint8_t piece[16384];
        bool hasMoved = false;
        while (const int count = host::readHttp(transfer.get(), piece, sizeof piece)) {
            reply_.insert(reply_.end(), piece, piece + count);
            hasMoved = true;
        }
        if (state == host::HttpState::kFailed || reply_.size() > kLongestReply) return false;
        const Clock::time_point now = Clock::now();
        // Updated up to and including the pass that finds the whole body delivered; exchange()
        // judges the speed of the line by it.
        if (!isDelivered) deliveryTime_ = now - start;
        isDelivered = isDelivered || host::httpBytesDelivered(transfer.get()) >= int64_t(body.size());
        std::unique_lock guard(lock_);
        if (isClosed_) closedSince = std::min(closedSince, now);
        if (isClosed_ && now - closedSince > longestFarewell) return false;
        if (!hasMoved && state == host::HttpState::kRunning) changed_.wait_for(guard, 1ms);
    }
    return transfer && host::httpStatus(transfer.get()) == kSuccess && !reply_.empty();
}

std::string HttpTunnel::numbered(const char* action) {
    return "/" + std::string(action) + "/" + id_ + "/" + std::to_string(requests_++);
}

bool HttpTunnel::open() {
    constexpr size_t kLongestId = 64;
    if (!request("/open/1", kNothing) || reply_.back() != '\n') return false;
    id_.assign(reply_.begin(), reply_.end() - 1);
    // Emptied so that receive() finds nothing left and makes a request, instead of handing out the
    // id as data.
    reply_.clear();
    return !id_.empty() && id_.size() <= kLongestId && std::ranges::all_of(id_, [](char c) {
        return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '-' ||
               c == '_';
    });
}

bool HttpTunnel::send(std::span<const uint8_t> bytes) {
    std::unique_lock guard(lock_);
    // Some room is enough: the bytes are then queued whole, so one call can take the queue beyond
    // `room_`.
    changed_.wait(guard, [this] { return isClosed_ || unsent_.size() < room_; });
    unsent_.insert(unsent_.end(), bytes.begin(), bytes.end());
    changed_.notify_all();
    return !isClosed_;
}

// One request. False: the tunnel has broken.
bool HttpTunnel::exchange() {
    std::unique_lock guard(lock_);
    // Taking the queue makes room for a waiting send(). The lock has to be free before request(),
    // which takes it itself.
    const std::vector<uint8_t> body = std::exchange(unsent_, {});
    guard.unlock();
    changed_.notify_all();
    const bool isDone = request(numbered(body.empty() ? "idle" : "send"), body.empty() ? kNothing : body);
    taken_ = 1;
    constexpr auto kQuick = 1000ms, kSlow = 2000ms;  // distant lines take some time for little, too
    guard.lock();
    // A body of 40000 bytes that took more than two seconds lowers the limit to 20000, while an
    // empty one lowers it to the least, 4096. A quick body that filled the limit doubles it, up to
    // 65536.
    if (deliveryTime_ > kSlow) room_ = std::clamp(body.size() / 2, kLeastRoom, kMostRoom);
    if (deliveryTime_ < kQuick && body.size() >= room_) room_ = std::min(room_ * 2, kMostRoom);
    return isDone;
}

size_t HttpTunnel::receive(std::span<uint8_t> buffer) {
    constexpr int kFirstPauseMs = 10, kLongestPauseMs = 200;
    while (taken_ >= reply_.size()) {
        std::unique_lock guard(lock_);
        changed_.wait_for(guard, std::chrono::milliseconds(pauseMs_),
                          [this] { return isClosed_ || !unsent_.empty(); });
        const bool isClosed = isClosed_;
        guard.unlock();
        if (isClosed) {
            sayGoodbye();
            return 0;
        }
        if (!exchange()) return 0;
        // While replies bring no data the pause grows from 0 to 10, 20, 40, 80, 160 and then 200
        // ms; data sets it back to 0.
        pauseMs_ = reply_.size() > taken_ ? 0 : std::clamp(pauseMs_ * 2, kFirstPauseMs, kLongestPauseMs);
    }
    const size_t count = std::min(buffer.size(), reply_.size() - taken_);
    std::copy_n(reply_.begin() + long(taken_), count, buffer.begin());
    taken_ += count;
    return count;
}

void HttpTunnel::sayGoodbye() {
    if (id_.empty()) return;
    std::unique_lock guard(lock_);
    const bool hasMore = !unsent_.empty();
    guard.unlock();
    if (!hasMore || exchange()) request(numbered("close"), kNothing);
    // Without an id, a further receive() after the end says no second goodbye.
    id_.clear();
}

void HttpTunnel::close() {
    const std::lock_guard guard(lock_);
    isClosed_ = true;
    changed_.notify_all();
}
