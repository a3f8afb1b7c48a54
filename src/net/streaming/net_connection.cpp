/*
 * Connects a script to a server, to a web gateway or to no address at all, and carries calls and
 * messages both ways. connect() closes what was there and picks the state; with a server,
 * service() then drains the channel, and route() hands messages to their streams or posts them for
 * delivery after the service. A call that wants an answer gets a number from awaitAnswer(), under
 * which the answer later finds its responder. Both close() and endSession() go through letGo(),
 * which leaves the channel to StreamingState until its threads have stopped.
 */
#include "net/streaming/net_connection.h"

#include <algorithm>
#include <cassert>

#include "foundation/clock.h"
#include "foundation/player_globals.h"
#include "foundation/strings/byte_text.h"
#include "memory/script_thread.h"
#include "net/amf/stream.h"
#include "net/rtmp/rtmp_channel.h"
#include "net/streaming/net_stream.h"
#include "net/streaming/remoting_http_channel.h"
#include "net/streaming/server_status.h"
#include "net/streaming/shared_object_link.h"
#include "peer/glue/peer_connection.h"
#include "player/core/player.h"
#include "security/navigation.h"

static constexpr const char* kFailed = "NetConnection.Connect.Failed";
static constexpr const char* kClosed = "NetConnection.Connect.Closed";

NetConnection::NetConnection(Player& player, Movie* maker)
    : NetEndpoint(player, maker), calls_(player.gc), streams_(player.gc) {}

NetConnection::~NetConnection() = default;

template <class Work>
void NetConnection::forEachStream(const Work& work) {
    for (uint32_t i = 0; i < streams_.size(); ++i) {
        if (auto* stream = static_cast<NetStream*>(streams_[i]->get())) work(*stream);
    }
}

// --- Beginning and end

AccessStatus NetConnection::connect(const char* uri, SecurityContext* caller, Options options) {
    assert(script_thread::isCurrent());
    close();
    if (!uri) {
        state_ = State::kLocal;
        isConnected_ = true;
        post(NetStatus{"NetConnection.Connect.Success"});
        return AccessStatus::kAllowed;
    }
    const AccessStatus access = open(uri, caller, options);
    // For encrypted RTMP open() posts the failure itself and returns kAllowed, so it is not
    // reported twice.
    if (access != AccessStatus::kAllowed) post(NetStatus{kFailed});
    return access;
}

AccessStatus NetConnection::open(const char* uri, SecurityContext* caller, Options& options) {
    const bool isWeb = matchPrefixNoCase(uri, "http://") || matchPrefixNoCase(uri, "https://");
    std::optional<ConnectionUri> server;
    // Read against the caller's URL, or the player's when there is no caller. What cannot be
    // parsed ends as kNone before any permission is checked.
    if (!isWeb) server = parseConnectionUri(uri, (caller ? caller->url() : player.url).text.text());
    if (!isWeb && !server) return AccessStatus::kNone;
    const AccessStatus access = caller ? checkUrlNavigation(isWeb ? uri : server->text.c_str(), *caller,
                                                            player, NavigationKind::kData)
                                       : AccessStatus::kAllowed;
    if (access != AccessStatus::kAllowed) return access;
    if (isWeb) {
        state_ = State::kRemoting;
        context_ = caller;
        gateway_ = std::make_unique<RemotingHttpChannel>(uri);
    } else if (server->isEncrypted()) {
        post(NetStatus{kFailed, "Encrypted RTMP is not supported; use rtmps"});
    } else {
        state_ = State::kServer;
        connectStart_ = Moment::now();
        // Must be found out before the request is built, as that moves `server` away.
        const bool isPeer = server->scheme == PeerConnection::kScheme;
        RtmpChannel::Request request{.uri = std::move(*server),
                                     .proxyType = std::move(options.proxyType),
                                     .objectEncoding = objectEncoding(),
                                     .arguments = std::move(options.arguments),
                                     .argumentsBehindTwo = std::move(options.argumentsBehindTwo)};
        const Configuration& config = player.globals->config;
        if (isPeer) {
            channel_ =
                PeerConnection::connect(std::move(request), {config.peerHandshakeKey, config.rtmfpTurnProxy});
        } else {
            channel_ = RtmpChannel::connect(std::move(request));
        }
        keepServed();
    }
    // Number 1 belongs to the connect command, so the first call to a server gets 2 and the first
    // to a gateway 1. While calls of a closed gateway are still pending, counting goes on instead,
    // so that no two share a number.
    if (calls_.empty()) lastCall_ = isWeb ? 0 : 1;
    return access;
}

void NetConnection::close() {
    assert(script_thread::isCurrent());
    if (state_ == State::kClosed) return;
    if (gateway_) {
        // Collected calls must go out before letGo() destroys the gateway.
        gateway_->flush(*this, context_);
        post(NetStatus{.hasAllMembers = true});
    }
    const bool wasConnected = isConnected_;
    // Comes before letGo(), since a stream has to end its role at the server before leaveServer()
    // cuts it off.
    forEachStream([](NetStream& stream) { stream.close(); });
    letGo();
    // Messages that no handler has seen are discarded, while statuses stay queued. An attempt that
    // never succeeded ends without a Closed status, hence the flag read before letGo() clears it.
    dropMessages();
    if (wasConnected) post(NetStatus{kClosed});
}

void NetConnection::letGo() {
    state_ = State::kClosed;
    isConnected_ = false;
    // A stream that plays a file compares this with the number it started under, and closes itself
    // when they differ.
    ++session_;
    gateway_.reset();
    // Without a channel the pending calls stay listed, so findResponder() still knows those of a
    // closed gateway.
    if (!channel_) return;
    forEachStream([](NetStream& stream) { stream.leaveServer(); });
    streams_.clear();
    calls_.clear();
    SharedObjectLink::detach(*this);
    channel_->close();
    // Its threads may still run. finishChannels() drops it once they have stopped, so nothing
    // waits here.
    StreamingState::of(player).closing.push_back(std::move(channel_));
    channel_.reset();
}

bool NetConnection::isBusy() const {
    // Decides how long StreamingState keeps serving this: with a server as long as there is a
    // channel, with a gateway only while it has calls, and without an address only until the
    // events are delivered.
    return channel_ || (gateway_ && gateway_->hasCalls());
}

void NetConnection::sendCalls() {
    if (gateway_) gateway_->flush(*this, context_);
}

// --- What comes

void NetConnection::service() {
    assert(script_thread::isCurrent());
    constexpr uint32_t kLongestWait = 30000;
    if (!channel_) return;
    channel_->statistics.advance(Moment::now());
    // The fixed level keeps NetStatus::isError() from judging by the code, so even one that ends
    // in "Failed" reaches scripts as a status.
    for (std::string& code : channel_->takeStatuses())
        post(NetStatus{.code = std::move(code), .rule = NetStatus::Level::kStatus});
    PeerConnection* const peers = dynamic_cast<PeerConnection*>(channel_.get());  // has a limit of its own
    const bool isLate = !peers && millisecondsSince(connectStart_) > kLongestWait;
    // Taken before the queue is drained: messages that came ahead of the end are still routed, and
    // the session ends only when none is left. An unanswered attempt is over after 30000 ms,
    // except with peers.
    const bool isOver = !channel_->isOpen() || (isLate && !channel_->isAnswered());
    if (peers) servePeers(*peers);
    SharedObjectLink::service(*this);
    sharedObjectMessages_ = 0;
    // Stops when a stream holds up the server, which leaves the rest in the channel, or after 16
    // shared object messages. In the latter case isBehind() is true, and StreamingState::service()
    // delivers those 16 before it calls this again, if the frame has time left.
    while (!isHeldUp() && sharedObjectMessages_ < kMostSharedObjectMessages) {
        std::optional<MediaMessage> message = channel_->takeMessage();
        if (!message) {
            if (isOver) endSession();
            return;
        }
        route(std::move(*message));
    }
}

bool NetConnection::isBehind() const {
    return channel_ && sharedObjectMessages_ >= kMostSharedObjectMessages;
}

void NetConnection::endSession() {
    // Read before letGo() resets the flag: an established session that ends is Closed, one that
    // never came about is Failed.
    const char* const code = isConnected_ ? kClosed : kFailed;
    letGo();
    post(NetStatus{code});
}

void NetConnection::route(MediaMessage message) {
    uint32_t streamId = message.streamId;
    if (message.type == MediaMessage::kStreamEvent) {
        // Stream events name their stream in the payload, behind two bytes of event type.
        BigEndianReader event(message.payload);
        event.skip(2);
        streamId = event.readU32();
    }
    if (streamId) {
        if (NetStream* const stream = findStream(streamId)) stream->receive(std::move(message));
        return;
    }
    if (message.isSharedObject()) {
        ++sharedObjectMessages_;
        post(std::move(message));
    }
    if (!message.isCommand()) return;
    const std::optional<CommandHead> head = readCommandHead(message);
    if (!head) return;
    const bool isError = head->name == "_error";
    // The state changes here, ahead of the script's handler, which gets the posted message only in
    // deliverEvents(). A refusal closes the channel, so a later service() finds it no longer open
    // and ends the session as Failed.
    if (head->number == 1 && (isError || head->name == "_result")) {
        isConnected_ = !isError;
        commandLevel_ = readServerStatus(head->values).objectEncoding;
        if (isError) channel_->close();
        auto* const peers = dynamic_cast<PeerConnection*>(channel_.get());
        if (peers && !isError) sendPeerInfo(*peers);
    }
    post(std::move(message));
}

// Of two streams with one id the newer is served.
NetStream* NetConnection::findStream(uint32_t id) {
    NetStream* found = nullptr;
    // Backwards, because newer streams stand at the end and removing an entry then leaves the
    // indexes still to come unchanged. The walk goes on after a match to clear out collected
    // streams: with the id at 2 and a dead entry at 0, it returns 2 and removes 0.
    for (uint32_t i = streams_.size(); i--;) {
        auto* const stream = static_cast<NetStream*>(streams_[i]->get());
        if (!stream) {
            streams_.removeAt(i);
        } else if (!found && stream->serverId() == id) {
            found = stream;
        }
    }
    return found;
}

bool NetConnection::isHeldUp() {
    return std::ranges::any_of(streams_, [](const Member<GCWeakRef>& each) {
        const auto* stream = static_cast<const NetStream*>(each->get());
        return stream && stream->holdsUpServer();
    });
}

void NetConnection::onSharedObject(const MediaMessage& message) {
    SharedObjectLink::apply(*this, message);
}

void NetConnection::onAnswer(double number, bool isError, std::span<const uint8_t> values) {
    if (number == 1) return onServerStatus(values);
    // Taking the responder out of the list makes a second answer with the same number find nobody.
    if (CallResponder* const responder = takeResponder(number)) responder->onAnswer(isError, values);
}

CallResponder* NetConnection::findResponder(double number) {
    const auto found = std::ranges::find(calls_, number, &PendingCall::number);
    return found == calls_.end() ? nullptr : found->responder.get();
}

CallResponder* NetConnection::takeResponder(double number) {
    CallResponder* const responder = findResponder(number);
    for (uint32_t i = calls_.size(); i--;) {
        if (calls_[i].number == number) calls_.removeAt(i);
    }
    return responder;
}

// --- What goes out

void NetConnection::addStream(NetStream& stream) {
    const bool isKnown =
        std::ranges::any_of(streams_, [&](const Member<GCWeakRef>& each) { return each->get() == &stream; });
    if (!isKnown) streams_.add(GC::getWeakRef(&stream));
}

uint32_t NetConnection::awaitAnswer(CallResponder* responder) {
    assert(script_thread::isCurrent());
    if (!responder) return 0;
    // Raised before use, so that 0 stays free to mean that nobody waits.
    calls_.add(PendingCall{responder, ++lastCall_});
    return lastCall_;
}

bool NetConnection::call(std::string_view name, CallResponder* responder, std::span<const uint8_t> arguments,
                         uint32_t streamId) {
    // Checked before a number is given out, so that a call to nobody leaves no responder waiting.
    if (!channel_ && !gateway_) return false;
    const uint32_t number = awaitAnswer(responder);
    if (channel_) {
        sendCall(name, number, arguments, streamId);
        return true;
    }
    // A channel sends at once, but a gateway collects calls until sendCalls() or close() flushes
    // them. A full one is flushed here to make room.
    if (gateway_->isFull()) gateway_->flush(*this, context_);
    gateway_->addCall(name, number, arguments);
    keepServed();
    return true;
}

void NetConnection::sendCall(std::string_view name, uint32_t number, std::span<const uint8_t> arguments,
                             uint32_t streamId) {
    AmfDataWriter command;
    command.writeStringValue(name);
    command.writeNumberValue(number);
    // Fills the place before the arguments, where deliverCommand() expects a null in what it
    // receives.
    command.writeMarker(Amf0Marker::kNull);
    command.writeBytes(arguments);
    sendValues(MediaMessage::kCommand, std::move(command.bytes), streamId);
}

void NetConnection::addHeader(std::string_view name, bool mustUnderstand, std::span<const uint8_t> value) {
    if (gateway_) gateway_->addHeader(name, mustUnderstand, value);
}

// A gateway's replies are read outside of scripts, so this need not wait.
void NetConnection::reportRemoting(NetStatus status) {
    status.hasAllMembers = true;
    onStatus(status);
}

void NetConnection::sendAnswer(double number, const CallResult& result, uint32_t streamId) {
    assert(script_thread::isCurrent());
    AmfDataWriter command;
    command.writeStringValue(result ? "_result" : "_error");
    command.writeNumberValue(number);
    command.writeMarker(Amf0Marker::kNull);
    if (result) {
        command.writeBytes(*result);
    } else {
        command.writeMarker(Amf0Marker::kObject);
        command.writeString("level");
        command.writeStringValue("error");
        command.writeString("code");
        command.writeStringValue("NetConnection.Call.Failed");
        command.endObject();
    }
    sendValues(MediaMessage::kCommand, std::move(command.bytes), streamId);
}

MediaMessage NetConnection::messageOf(MediaMessage::Type plain, std::vector<uint8_t> values) const {
    const bool mayHoldAmf3 = objectEncoding() && commandLevel_ > 2;
    // The types for AMF3 put a 0 byte before the values: 02 00 01 61 is sent as 00 02 00 01 61.
    // This needs both sides: an encoding here that is not 0, and one above 2 in the server's
    // answer to the connect command.
    if (mayHoldAmf3) values.insert(values.begin(), 0);
    return {.type = mayHoldAmf3 ? MediaMessage::withAmf3(plain) : plain,
            .timestamp = Moment::now().timestamp(),
            .payload = std::move(values)};
}

void NetConnection::sendValues(MediaMessage::Type plain, std::vector<uint8_t> values, uint32_t streamId) {
    if (!channel_) return;
    MediaMessage message = messageOf(plain, std::move(values));
    channel_->sendMessage(message.type, std::move(message.payload), streamId);
}

// --- Peers

void NetConnection::servePeers(PeerConnection& peers) {
    // mostPeers() asks the script's object, so it is called only when somebody is waiting.
    if (peers.hasCallers()) peers.admitCallers(mostPeers());
    // Addresses found before the server has accepted are not sent here; route() sends them when
    // its answer comes.
    if (peers.hasNewAddresses() && isConnected_) sendPeerInfo(peers);
    for (const PeerConnection::Event& event : peers.takeEvents()) {
        NetStream* const stream = findStream(event.stream);
        const bool isOver = event.kind == PeerConnection::Event::kClosed;
        // The status below is posted even when no stream has this id any more.
        if (stream && isOver) stream->notePeerGone();
        reportPeer(isOver ? "NetStream.Connect.Closed" : "NetStream.Connect.Success", event.stream);
    }
}

void NetConnection::reportPeer(const char* code, uint32_t streamId) {
    post(NetStatus{.code = code, .streamId = streamId});
}

// Where other peers may find this one.
void NetConnection::sendPeerInfo(PeerConnection& peers) {
    AmfDataWriter arguments;
    for (const std::string& address : peers.addresses()) arguments.writeStringValue(address);
    sendCall("setPeerInfo", 0, arguments.bytes, 0);
}
