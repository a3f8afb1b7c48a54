/*
 * Runs a script's socket from the permission check to its end. connect() starts an attempt, ask()
 * has a Permission checked first for the asker and then for the listener, and open() makes the
 * Connection, whose events come back to the socket. Both reach the socket through a shared handle
 * that close() empties, so late answers find nothing. A refusal is not told at once: the state
 * stays as it is until reportTimeout() is called after the time is up. The end is reported after
 * close(), under a copy of hold_.
 */
#include "net/io/script_socket.h"

#include <algorithm>
#include <utility>

#include "foundation/clock.h"
#include "foundation/player_globals.h"
#include "foundation/strings/byte_text.h"
#include "net/io/network_state.h"
#include "net/io/socket_base.h"
#include "player/core/player.h"
#include "security/load_request.h"

namespace {

bool isForbiddenByAdministrator(const Configuration& config, const std::string& host) {
    return config.disableSockets && std::ranges::none_of(config.enableSocketsTo, [&](const auto& allowed) {
               return equalsNoCase(allowed.c_str(), host.c_str());
           });
}

}  // namespace

class ScriptSocket::Permission final : public LoadRequest {
  public:
    Permission(ScriptSocket& socket, const char* url)
        : LoadRequest(socket.player_, *socket.context_, url), handle_(socket.handle_) {
        constexpr int32_t kLastSystemPort = 1023;
        if (socket.port_ <= kLastSystemPort) domainMode = kExactDomain;
    }

    void onResolved(bool allowed) override {
        ScriptSocket* const socket = *handle_;
        if (!socket || !allowed) return;
        // context_ is the side being asked for. When asker and listener are the same, one check is
        // enough; otherwise the listener's follows.
        if (socket->context_ == socket->listener_) return socket->open(*this);
        socket->context_ = socket->listener_;
        socket->ask(looksUpAgain);
    }

  private:
    const Handle handle_;
};

class ScriptSocket::Connection final : public SocketBase {
  public:
    Connection(ScriptSocket& socket, bool mayBeElsewhere)
        : SocketBase(socket.player_), handle_(socket.handle_), mayBeElsewhere_(mayBeElsewhere) {}

  private:
    void onConnect(bool failed) override {
        ScriptSocket* const socket = *handle_;
        if (!socket) return;
        // The known address may be stale, so the name is looked up again before the failure
        // counts.
        if (failed && mayBeElsewhere_) {
            socket->ask(true);
        } else if (failed) {
            socket->fail();
        } else {
            socket->state_ = ScriptSocket::kConnected;
            socket->onConnected();
        }
    }
    void onData(std::span<const uint8_t> bytes) override {
        if (ScriptSocket* const socket = *handle_) socket->onData(bytes);
    }
    bool hasRoom() const override { return !*handle_ || (*handle_)->hasRoom(); }
    void onClose() override {
        ScriptSocket* const socket = *handle_;
        if (!socket) return;
        // close() lets go of hold_; this copy keeps the script's object until the callback has
        // returned.
        const auto hold = socket->hold_;
        socket->close();
        socket->onClosed();
    }

    const Handle handle_;
    const bool mayBeElsewhere_;  // the address is from an earlier look-up
};

int32_t ScriptSocket::usableTimeout(uint32_t asked) {
    constexpr uint32_t kShortest = 250, kLongest = 600000, kUsual = 20000;
    // 100 becomes 250 and 5000 stays, but 700000 becomes 20000 and not the longest.
    return int32_t(asked > kLongest ? kUsual : std::max(asked, kShortest));
}

std::string ScriptSocket::hostOfMovie(const SecurityContext& context) {
    UrlParts parts;
    if (!splitUrl(context.url().text.text(), parts)) return "";
    return parts.host.substr(0, parts.host.find_last_not_of('.') + 1);
}

int32_t ScriptSocket::timeLeft() const {
    // Negative once the time is over. The lower bound keeps a very long delay from wrapping in the
    // cast.
    return int32_t(std::max<int64_t>(timeout_ - millisecondsSince(start_), INT32_MIN));
}

SocketBase* ScriptSocket::connection() const {
    RegisteredStream* const found = player_.globals->streams.find(connectionId_);
    return found ? found->asSocket() : nullptr;
}

// What belongs to the attempt before this one no longer finds the socket.
void ScriptSocket::begin() {
    close();
    handle_ = std::make_shared<ScriptSocket*>(this);
    hold_.reset(new HeldObject(player_.gc, scriptObject()));  // a region has its own way of being made
    NetworkState::of(player_).sockets.push_back(handle_);
}

void ScriptSocket::connect(SecurityContext& asker, SecurityContext& listener, const std::string& host,
                           int32_t port, int32_t timeout) {
    begin();
    context_ = &asker;
    listener_ = &listener;
    IpAddress address;
    // An address gets one fixed spelling, so that open() can tell by place != host_ whether a name
    // was looked up.
    host_ = address.parse(host, host.starts_with('[')) ? address.toString() : host;
    port_ = port;
    start_ = Moment::now();
    timeout_ = timeout;
    ask(false);
}

// A server that has let the movie in and no longer answers may have moved. That is looked into for a time
// that does not depend on what is found, and is then a failure, not a refusal.
void ScriptSocket::ask(bool looksUpAgain) {
    constexpr int32_t kLongestSearch = 5000;  // milliseconds
    state_ = looksUpAgain ? kSearching : kAsking;
    // With 20000 asked and 3000 gone, 17000 are left: 12000 come off and 5000 remain. A shorter
    // rest stays as it is.
    if (looksUpAgain && hearsFailureAtOnce()) timeout_ -= std::max(timeLeft() - kLongestSearch, 0);
    // Nothing is reported here; in a first check the state stays kAsking, so reportTimeout() calls
    // it a refusal.
    if (isForbiddenByAdministrator(player_.globals->config, host_)) return;
    const std::string url = "xmlsocket://" + host_ + ':' + std::to_string(port_);
    auto permission = std::make_unique<Permission>(*this, url.c_str());
    permission->looksUpAgain = looksUpAgain;
    checkLoadRequest(std::move(permission));
}

// To the very machine that has let the movie in.
void ScriptSocket::open(const Permission& permission) {
    state_ = kConnecting;
    const IpAddress& address = permission.targetAddress;
    const std::string place = address.kind == IpAddress::kNone ? host_ : address.toString();
    auto* const connection = new Connection(*this, permission.usesKnownAddress && place != host_);
    // Kept as an id, not a pointer: connection() finds null once the stream is no longer
    // registered.
    connectionId_ = connection->id;
    connection->connect(place, port_);
}

void ScriptSocket::fail() {
    state_ = kFailed;
    // Otherwise the failure waits for reportTimeout().
    if (!hearsFailureAtOnce()) return;
    const auto hold = hold_;
    close();
    onFailed(false);
}

void ScriptSocket::reportTimeout() {
    if (state_ == kConnected || timeLeft() >= 0) return;
    // Read before close() changes it to kFailed. In kAsking the permission has not come.
    const bool refused = state_ == kAsking;
    const auto hold = hold_;
    close();
    onFailed(refused);
}

void ScriptSocket::send(std::span<const uint8_t> bytes) {
    if (SocketBase* const socket = connection()) socket->send(bytes);
}

void ScriptSocket::giveUp() {
    // Cuts the attempt off without a callback. start_ and timeout_ stay, so reportTimeout() can
    // still tell the failure later.
    if (isOpen() && state_ != kConnected) begin();
}

void ScriptSocket::close() {
    if (!handle_) return;
    ++attempt_;
    *std::exchange(handle_, nullptr) = nullptr;
    hold_ = nullptr;
    state_ = kFailed;
    // The handle is already empty, so what the connection reports while closing does not come back
    // here.
    if (SocketBase* const socket = connection()) socket->close(true);
    connectionId_ = 0;
}
