/*
 * The channel's thread opens the control stream to the server, queues the connect command and
 * stays in the loop until the end. Outgoing messages go through pump and sendWaiting to the flows
 * of their stream, which flowsFor makes on demand. Incoming flows are bound to a stream first, and
 * their messages then go to the channel, a subscriber's handler or the synchronisation of the
 * stream. When flows close, forget and checkFinished lead to dropStream. The script thread meets
 * the loop through peersLock_, the atomics and posted calls.
 */
#include "peer/glue/peer_connection.h"

#include <netdb.h>

#include <algorithm>
#include <thread>
#include <utility>

#include "foundation/host_name.h"
#include "peer/glue/flow_message.h"
#include "peer/session/session.h"
#include "platform/host/net.h"
#include "player/core/capabilities.h"

using namespace std::chrono_literals;
using peer::StreamFlows;

namespace {

constexpr peer::Milliseconds kTick = 500, kFarewellTick = 10;
constexpr uint32_t kControl = 0;  // the stream of the connection itself

std::vector<peer::PeerAddress> takeAddresses(const HostLookup& lookup) {
    constexpr size_t kMostOfAFamily = 6;
    std::vector<peer::PeerAddress> addresses;
    for (const addrinfo* each = lookup.first(); each; each = each->ai_next) {
        const auto address = peer::PeerAddress::fromSocketAddress(*each->ai_addr);
        // The limit is per family, so that a long list of one does not crowd out the other: eight
        // IPv4 and two IPv6 addresses leave six and two.
        const auto known = std::ranges::count(addresses, address.family(), &peer::PeerAddress::family);
        if (size_t(known) < kMostOfAFamily) addresses.push_back(address);
    }
    return addresses;
}

bool isReachable(const IpAddress& address) {
    return !address.isLoopback() && !address.isLinkLocal();
}

}  // namespace

// --- Beginning and end

std::shared_ptr<PeerConnection> PeerConnection::connect(Request request, const Settings& settings) {
    auto connection = std::make_shared<PeerConnection>(std::move(request), settings);
    connection->start();
    return connection;
}

PeerConnection::PeerConnection(Request request, const Settings& settings)
    : RtmpChannel(std::move(request)),
      crypto_(peer::CryptoAdapter::create({.handshakeKey = settings.handshakeKey})),
      loop_(crypto_ ? peer::NetworkIoThread::create(*this, *crypto_) : nullptr),
      relayHost_(settings.relayHost) {
    if (!loop_) return;
    ipv4Port_ = loop_->localPort(peer::NetworkIoThread::kIpv4);
    ipv6Port_ = loop_->localPort(peer::NetworkIoThread::kIpv6);
}

void PeerConnection::run() {
    // A failure to open falls through to end(), so the channel is told in either case.
    if (loop_ && openControlFlow()) {
        submitConnectCommand();
        pump();
        loop_->run();
    }
    end();
}

void PeerConnection::wakeWriter() {
    if (loop_) loop_->wake();
}

void PeerConnection::hangUp() {
    if (loop_) loop_->detach();
}

// The instance goes after this, and flows are of no use without it.
void PeerConnection::onClosing() {
    // Code that can still run afterwards tests the timers and looks streams up again, so it finds
    // nothing to work on.
    tick_.reset();
    addressTimer_.reset();
    streams_.clear();
    subscribers_.clear();
    callers_.clear();
}

bool PeerConnection::openControlFlow() {
    constexpr int32_t kRelayPort = 3478;
    // Limits in milliseconds for the time until the server is reached. onSendFlowReady puts longer
    // ones on the server's session.
    constexpr peer::SessionLimits kWhileConnecting{.retransmitLimit = 45'000, .keepaliveInterval = 20'000};
    const ConnectionUri& uri = request().uri;
    // Nobody waits for this lookup; onTick picks up its result. The server's own is polled below
    // every 5 ms, so that closing the channel cuts the wait short.
    if (!relayHost_.empty()) relayLookup_ = HostLookup::start(relayHost_, kRelayPort);
    const auto lookup = HostLookup::start(uri.host, uri.port);
    while (!lookup->hasEnded() && isOpen()) std::this_thread::sleep_for(5ms);
    if (!isOpen()) return false;
    const std::vector<peer::PeerAddress> addresses = takeAddresses(*lookup);
    if (addresses.empty()) return false;

    peer::PeerInstance& instance = loop_->instance();
    instance.settings.sessionDefaults = kWhileConnecting;
    tick_.emplace(instance.timers(), [this] { onTick(); });
    tick_->schedule(0, kTick);
    addressTimer_.emplace(instance.timers(), [this] { hasNewAddresses_ = true; });
    // The function is kept by the stream and may run after this method has returned, hence the
    // copies of the addresses and the text.
    addFlows(kControl, [this, addresses, text = uri.text](const peer::FlowSettings& settings) {
        return loop_->instance().openFlowToPeer({.ancillary = text}, addresses, settings);
    });
    return true;
}

// --- The flows of streams

StreamFlows* PeerConnection::findFlows(uint32_t id) {
    const auto found = streams_.find(id);
    return found == streams_.end() ? nullptr : &found->second;
}

StreamFlows& PeerConnection::addFlows(uint32_t id, StreamFlows::OpenFlow openFlow) {
    // The first id is the map's key, the second goes to the StreamFlows. If the number is taken,
    // the entry there stays and openFlow is not used.
    return streams_.try_emplace(id, id, lastEvent_, std::move(openFlow)).first->second;
}

// Null: there is no such stream any more.
StreamFlows* PeerConnection::flowsFor(uint32_t id) {
    if (StreamFlows* const flows = findFlows(id)) return flows;
    // A server's stream is opened as an answer to the control stream. One of this side's own needs
    // an entry in players_, so a publisher's number, or that of a player already removed, gives
    // null here.
    if (id < kFirstOwnStream) {
        return &addFlows(id, [this](const peer::FlowSettings& settings) {
            const StreamFlows* const control = findFlows(kControl);
            return control ? openAnswer(*control, settings) : nullptr;
        });
    }
    const std::lock_guard guard(peersLock_);
    const auto player = players_.find(id);
    if (player == players_.end()) return nullptr;
    return &addFlows(id, [this, id, peerId = player->second](const peer::FlowSettings& settings) {
        auto flow = openToPeer(peerId, settings);
        // With no flow opened, none will close later either. This check is then what ends the
        // stream and reports kClosed.
        if (!flow) checkFinished(id);
        return flow;
    });
}

// The server passes our hello on to the peer.
std::shared_ptr<peer::SendFlow> PeerConnection::openToPeer(const std::string& id,
                                                           const peer::FlowSettings& settings) {
    const StreamFlows* const control = findFlows(kControl);
    peer::PeerSession* const server = control ? control->session() : nullptr;
    const std::optional<peer::Bytes> fingerprint = peer::fromHex(id);
    // The id is the peer's fingerprint in hex, so text of another length or with other characters
    // cannot name a peer.
    if (!server || !fingerprint || fingerprint->size() != Digest::kSize) return nullptr;
    return loop_->instance().openFlowToPeer({.fingerprint = fingerprint}, {&server->path().address, 1},
                                            settings);
}

// In the session of what has come, so that the far end knows to which stream it belongs.
std::shared_ptr<peer::SendFlow> PeerConnection::openAnswer(const StreamFlows& flows,
                                                           const peer::FlowSettings& settings) {
    const peer::RecvFlow* const answered = flows.answer();
    if (!answered || !answered->session()) return nullptr;
    auto flow = loop_->instance().openFlowInSession(*answered->session(), settings);
    if (flow) flow->setReturnFlow(*answered);
    return flow;
}

void PeerConnection::onIncomingFlow(peer::RecvFlow& flow) {
    const std::optional<uint32_t> farId = flow.metadata().streamId;
    if (!farId) return;
    // A return flow means that the far end answers one of our send flows. If that belongs to the
    // control stream, the far id names a server's stream, which may be new. Otherwise our own flow
    // decides which stream it is, and the far id is not used.
    if (const peer::SendFlow* const asked = flow.returnFlow()) {
        const std::optional<uint32_t> own = StreamFlows::streamOf(*asked);
        const bool isServers = own == kControl;
        // The server must not reach the numbers that this side gives out itself.
        if (isServers && *farId >= kFirstOwnStream) return;
        StreamFlows* const flows = !own ? nullptr : isServers ? flowsFor(*farId) : findFlows(*own);
        if (flows) flows->accept(flow);
        return publishFigures();
    }
    constexpr size_t kMostCallers = 256, kCallerBuffer = 16 << 10;
    // Without a return flow it is a peer that wants to play. Its messages are held back, in a
    // buffer of 16384 bytes, until the caller is admitted. The count is tested first, so a 257th
    // caller is not accepted at all.
    if (callers_.size() >= kMostCallers || !flow.accept(kCallerBuffer, peer::DeliveryMode::kHeld)) return;
    StreamFlows::bind(flow, std::nullopt);
    callers_.push_back(flow.shared_from_this());
    // The script thread reads this copy of the size, as callers_ itself belongs to the loop's
    // thread.
    callerCount_ = uint32_t(callers_.size());
}

void PeerConnection::onFlowMessage(peer::RecvFlow& flow, peer::ByteView arrived) {
    const std::optional<uint32_t> id = StreamFlows::streamOf(flow);
    StreamFlows* const flows = id ? findFlows(*id) : nullptr;
    std::optional<MediaMessage> message = peer::fromFlowMessage(arrived);
    if (!flows || !message) return;
    // Sync events stop here and do not reach the script or a subscriber's handler.
    if (const auto event = peer::SyncEvent::read(*message))
        return flows->receiveEvent(flow, event->number, event->flowCount);
    message->streamId = *id;
    if (message->type == MediaMessage::kAudio) flows->noteSound(flow);
    if (const auto subscriber = subscribers_.find(*id); subscriber != subscribers_.end())
        return obeySubscriber(*id, subscriber->second, *message);
    // A peer has no say in other streams than its own.
    if (message->type == MediaMessage::kStreamEvent && *id >= kFirstOwnStream) {
        // The event is rebuilt from its 16-bit kind and our own stream number, 6 bytes in all.
        // Whatever number the peer wrote is dropped, along with anything behind it.
        BigEndianWriter event;
        event.writeU16(BigEndianReader(message->payload).readU16());
        event.writeU32(*id);
        message->payload = std::move(event.bytes);
    }
    if (!isOverfull()) receiveMessage(std::move(*message));  // the loop cannot wait for the script
}

void PeerConnection::onRecvFlowClosed(peer::RecvFlow& flow, Ending) {
    // For a flow that is no caller this erases nothing. A caller still waiting is bound to no
    // stream, so forget does nothing for it.
    std::erase(callers_, flow.shared_from_this());
    callerCount_ = uint32_t(callers_.size());
    forget(flow);
}

void PeerConnection::onSendFlowClosed(peer::SendFlow& flow, uint64_t) {
    // The whole connection hangs on the flows of stream 0: losing one of those for sending ends
    // it, while another flow concerns just its own stream.
    StreamFlows::streamOf(flow) == kControl ? end() : forget(flow);
}

void PeerConnection::forget(const peer::Flow& flow) {
    const std::optional<uint32_t> id = StreamFlows::streamOf(flow);
    StreamFlows* const flows = id ? findFlows(*id) : nullptr;
    if (!flows) return;
    flows->forget(flow);
    checkFinished(*id);
}

// Those who call this may still be at work on the stream.
void PeerConnection::checkFinished(uint32_t id) {
    if (id == kControl) return;
    loop_->instance().post([this, id] {
        // Looked up again, because by now the stream may have been dropped or may have got new
        // flows.
        const StreamFlows* const left = findFlows(id);
        if (!left || left->hasFlows()) return;
        {
            const std::lock_guard guard(peersLock_);
            // The event is sent just when the player was still listed, so one that the script has
            // removed itself is not reported. The inner scope lets go of the lock before
            // dropStream, which can post an event too.
            if (players_.erase(id)) events_.push_back({Event::kClosed, id});
        }
        dropStream(id);
    });
}

void PeerConnection::dropStream(uint32_t id) {
    if (const auto found = subscribers_.find(id); found != subscribers_.end()) {
        // A subscriber that has not played anything yet has publisher 0, and nobody needs to hear
        // of its end.
        if (found->second.publisher) postEvent({Event::kClosed, found->second.publisher});
        subscribers_.erase(found);
    }
    if (StreamFlows* const flows = findFlows(id)) flows->close();
    streams_.erase(id);
}

// --- Sending

bool PeerConnection::onSendFlowReady(peer::SendFlow& flow) {
    constexpr peer::Milliseconds kKeepalive = 90'000, kRetransmitLimit = 120'000;
    if (StreamFlows::streamOf(flow) == kControl) {
        // Replaces the 45 and 20 seconds from connecting with 120 and 90. Later notices on this
        // stream set the same values again.
        peer::SessionLimits limits = flow.session()->limits();
        limits.keepaliveInterval = kKeepalive;
        limits.retransmitLimit = kRetransmitLimit;
        flow.session()->setLimits(limits);
    }
    loop_->instance().post([this] { pump(); });  // not from in here: it may ask for this notice again
    return false;
}

void PeerConnection::answer(MediaMessage::Type type, std::vector<uint8_t> payload) {
    if (type == MediaMessage::kStreamEvent)
        sendMessage(type, std::move(payload));  // the rest is about chunks
}

void PeerConnection::pump() {
    // After onClosing there is no control stream, and a late wake or posted pump ends here.
    if (!findFlows(kControl)) return;
    if (auto command = takeConnectCommand()) first_.push_back({std::move(*command), Clock::now()});
    sendWaiting(first_);
    std::deque<Unsent> waiting = takeUnsent();
    // Messages of publishers leave the queue at this point as copies for the subscribers; what
    // stays is for the server or for peers that we play.
    std::erase_if(waiting, [this](const Unsent& each) { return copyForSubscribers(each); });
    sendWaiting(waiting);
    // Has to be asked before the queue is moved back to the channel.
    bool hasMore = !waiting.empty();
    returnUnsent(std::move(waiting));
    for (auto& [id, subscriber] : subscribers_) {
        sendWaiting(subscriber.waiting);
        hasMore |= !subscriber.waiting.empty();
    }
    if (isLeaving()) checkFarewell(hasMore);
}

// Each message goes as soon as its flow has room. Within a stream none passes another that it must follow.
void PeerConnection::sendWaiting(std::deque<Unsent>& waiting) {
    std::map<uint32_t, uint8_t> heldKinds;  // of a stream, as bits
    std::erase_if(waiting, [&](const Unsent& each) {
        constexpr uint8_t kAll = 0xFF, kDataBit = 1 << StreamFlows::kData;
        const StreamFlows::Kind kind = StreamFlows::kindOf(each.message);
        uint8_t& held = heldKinds[each.message.streamId];
        // Data waits for anything held in its stream; other kinds wait for their own kind and for
        // data. If one sound message is held, video still passes but data does not. Once that data
        // is held as well, all that follows in the stream waits.
        const uint8_t before = kind == StreamFlows::kData ? kAll : uint8_t(1 << kind | kDataBit);
        if (each.isStale()) return true;
        StreamFlows* const flows = flowsFor(each.message.streamId);
        // The stream is gone, so the message is dropped rather than kept in the queue for good.
        if (!flows) return true;
        if (!(held & before) && flows->send(each.message)) {
            statistics.countMessage(MessageStatistics::kSent, each.message);
            return true;
        }
        // Set for a message that had to wait as well as for one that found no room, so those
        // behind it keep their order.
        held |= uint8_t(1 << kind);
        return false;
    });
}

void PeerConnection::checkFarewell(bool hasMore) {
    const bool isDone = std::ranges::all_of(streams_, [](const auto& each) { return each.second.isIdle(); });
    if (!hasMore && isDone) return end();
    // Until everything has gone out, onTick comes every 10 ms instead of every 500 and calls pump,
    // which leads back here.
    if (tick_) tick_->schedule(kFarewellTick, kFarewellTick);
}

// --- Now and then

void PeerConnection::onTick() {
    if (relayLookup_ && relayLookup_->hasEnded()) {
        loop_->useRelay(takeAddresses(*relayLookup_), std::string("Vorel Zindo Player; ") + kPlayerVersion);
        // With the lookup gone, the relay is handed to the loop just once.
        relayLookup_.reset();
    }
    publishFigures();
    closeIdleSubscribers();
    if (isLeaving()) pump();
}

// The figures are gathered without the lock and then put in place under it, so the script thread
// has little to wait for. Streams of subscribers are left out.
void PeerConnection::publishFigures() {
    std::map<uint32_t, PeerFigures> all;
    for (const auto& [id, flows] : streams_) {
        if (!subscribers_.contains(id)) all.emplace(id, flows.figures());
    }
    const std::lock_guard guard(peersLock_);
    figures_ = std::move(all);
}

void PeerConnection::noteAddressChange() {
    constexpr peer::Milliseconds kUntilSettled = 5000;
    if (!addressTimer_) return;
    // The flag for the script is raised after 5 seconds. Both callers outside check that the timer
    // is not running, so repeated changes do not put the notice off.
    addressTimer_->schedule(kUntilSettled);
    loop_->instance().pingOpenSessions();
}

void PeerConnection::onRelayAllocated(const peer::PeerAddress& relayed) {
    {
        const std::lock_guard guard(peersLock_);
        relayed_ = relayed;
    }
    if (addressTimer_ && !addressTimer_->isRunning()) noteAddressChange();
}

// Once the server has answered, a relay that never was there is not worth the trouble.
bool PeerConnection::onRelayFailed() {
    const std::lock_guard guard(peersLock_);
    return relayed_ || !isAnswered();
}

// --- The script thread

uint32_t PeerConnection::addPlayer(std::string_view peerId) {
    // No flow is opened yet: the first message sent to this number makes flowsFor do it. Numbers
    // count up from 0x800000.
    const uint32_t id = nextStream_++;
    const std::lock_guard guard(peersLock_);
    players_.emplace(id, peerId);
    return id;
}

uint32_t PeerConnection::addPublisher() {
    const uint32_t id = nextStream_++;
    const std::lock_guard guard(peersLock_);
    // An empty name marks a publisher that does not publish yet.
    publishers_.emplace(id, "");
    return id;
}

void PeerConnection::removeStream(uint32_t id) {
    {
        const std::lock_guard guard(peersLock_);
        publishers_.erase(id);
        // The figures go at once, but the player's entry stays until the loop gets to it: flowsFor
        // needs it to send what was queued before.
        if (players_.contains(id)) figures_.erase(id);
    }
    if (!loop_) return;
    loop_->post([this, id] {  // what was sent before has gone out by then
        {
            const std::lock_guard guard(peersLock_);
            players_.erase(id);
        }
        dropStream(id);
    });
}

std::vector<PeerConnection::Event> PeerConnection::takeEvents() {
    const std::lock_guard guard(peersLock_);
    return std::exchange(events_, {});
}

PeerFigures PeerConnection::figures(uint32_t stream) const {
    const std::lock_guard guard(peersLock_);
    const auto found = figures_.find(stream);
    return found == figures_.end() ? PeerFigures() : found->second;
}

bool PeerConnection::hasNewAddresses() {
    if (loop_ && monitor_.hasChanged()) {
        // The relay and the timer belong to the loop's thread, so the work is posted there. The
        // answer to the script therefore comes from a later call, once the timer has run out.
        loop_->post([this] {
            loop_->restartRelay();
            if (addressTimer_ && !addressTimer_->isRunning()) noteAddressChange();
        });
    }
    // Taking the flag also clears it, so one notice is reported once.
    return hasNewAddresses_.exchange(false);
}

// With their ports, for other peers to try.
std::vector<std::string> PeerConnection::addresses() const {
    std::vector<std::string> texts;
    auto add = [&](const std::string& host, uint16_t port) {
        IpAddress address;
        // Skips text that is no address, and addresses that mean nothing on another machine. Local
        // and relayed ones pass through the same test.
        if (!address.parse(host, host.starts_with('[')) || !isReachable(address)) return;
        // The array has room for IPv6; an IPv4 address uses its first 4 bytes.
        const size_t size = address.kind == IpAddress::kV4 ? 4 : 16;
        const auto bytes = std::span<const uint8_t>(address.bytes).first(size);
        texts.push_back(peer::PeerAddress(asText(bytes), port).toText());
    };
    for (const auto& [family, port] : {std::pair(AF_INET, ipv4Port_), std::pair(AF_INET6, ipv6Port_)}) {
        // This family has no socket, so its addresses could not be reached.
        if (!port) continue;
        for (const std::string& host : host::localAddresses(family)) add(host, port);
    }
    // Taken this late because relayed_ alone needs it; listing the local addresses does not hold
    // up the loop.
    const std::lock_guard guard(peersLock_);
    if (relayed_) add(relayed_->toText(peer::PeerAddress::Port::kWithout), relayed_->port());
    return texts;
}
