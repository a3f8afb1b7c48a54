/*
 * Sends a stream's commands to a server or a peer and sorts what comes back. joinServer() ties the
 * stream to the connection's channel and gets it an id; until takeServerId() brings that,
 * whenKnown() keeps the work in waiting_, in order. Playing and seeking set awaitedStatus_, and
 * receive() then drops media and data until noteStatus() sees that status or an error. Between
 * peers the id comes at once, and publishing needs no server's word. playFromServer() needs a
 * successful joinServer() before it, as it reads channel_.
 */
#include <algorithm>
#include <utility>

#include "foundation/clock.h"
#include "net/amf/stream.h"
#include "net/rtmp/rtmp_channel.h"
#include "net/streaming/net_stream.h"
#include "net/streaming/server_status.h"
#include "peer/glue/peer_connection.h"
#include "player/core/player.h"
#include "security/security_manager.h"

// A stream at a server. The server gives it an id, with which all its messages travel.

static constexpr const char* kPlayStart = "NetStream.Play.Start";
// awaitedStatus_ is compared with kPlayStart by address, so it has to be set from these constants
// and not from a literal of the same text.
static constexpr const char* kSeekNotify = "NetStream.Seek.Notify";

namespace {

class IdResponder final : public CallResponder {
  public:
    explicit IdResponder(NetStream& stream) { stream_ = &stream; }
    void onAnswer(bool isError, std::span<const uint8_t> values) override {
        // The clamp keeps the conversion defined: -1 becomes 0, and too large a number 4294967295.
        // After an error no id comes, and work for it goes on waiting until the stream closes or
        // leaves.
        if (!isError)
            stream_->takeServerId(uint32_t(std::clamp(readNumberResult(values), 0.0, 0xFFFFFFFFp0)));
    }

  private:
    Member<NetStream> stream_;
};

}  // namespace

// --- The id

bool NetStream::joinServer() {
    if (!connection->channel()) return false;
    // A new channel needs a new id, and so does a stream that has left its peer, even on the same
    // channel.
    if (channel_ == connection->channel() && !hasLeftPeer_) return true;
    // Has to come before peers(), which looks at channel_.
    channel_ = connection->channel();
    connection->addStream(*this);
    hasLeftPeer_ = isPeerConnected_ = false;
    if (PeerConnection* const own = peers()) {
        takeServerId(peer_ == kToPeers ? own->addPublisher() : own->addPlayer(peer_));
    } else {
        // The answer comes later, so a true result does not mean that serverId_ is set.
        connection->call("createStream", gcNew<IdResponder>(player.gc, 0, *this), {});
    }
    return true;
}

void NetStream::takeServerId(uint32_t id) {
    serverId_ = id;
    // The id is set first because the work reads it. The list is taken out before the loop, so
    // work that is added meanwhile can't disturb it.
    for (const Waiting& each : std::exchange(waiting_, {})) each.work();
}

// Work of both purposes falls away, calls included. With channel_ empty, the next joinServer()
// asks for a new id.
void NetStream::leaveServer() {
    if (role_ != Role::kNone) clear();
    waiting_.clear();
    channel_.reset();
    serverId_ = 0;
}

void NetStream::sayGoodbye() {
    if (PeerConnection* const own = peers()) return own->removeStream(serverId_);
    AmfDataWriter command;
    command.writeStringValue("deleteStream");
    // Number 0: no answer is wanted.
    command.writeNumberValue(0);
    command.writeMarker(Amf0Marker::kNull);
    command.writeNumberValue(serverId_);
    channel_->sendMessage(MediaMessage::kCommand, std::move(command.bytes));
    // The channel can be a PeerConnection although the stream is the server's, as its peer_ is
    // empty. The stream is then removed there too, once the command has been sent.
    if (auto* const flows = dynamic_cast<PeerConnection*>(channel_.get())) flows->removeStream(serverId_);
}

void NetStream::whenKnown(Purpose purpose, std::function<void()> work) {
    serverId_ ? work() : waiting_.push_back({purpose, std::move(work)});
}

// --- Commands

void NetStream::sendCommand(const char* name, std::vector<uint8_t> arguments) {
    // The name is kept as a bare pointer while it waits, so it must be a literal or live as long;
    // call() copies its name instead.
    whenKnown(Purpose::kRole, [this, name, arguments = std::move(arguments)] {
        connection->sendCall(name, 0, arguments, serverId_);
    });
}

void NetStream::call(std::string_view name, CallResponder* responder, std::vector<uint8_t> arguments) {
    if (!joinServer()) return;
    // The responder is registered at once and the waiting work keeps just its number, because that
    // work may not hold a collected object.
    const uint32_t number = connection->awaitAnswer(responder);
    whenKnown(Purpose::kCall, [this, name = std::string(name), number, arguments = std::move(arguments)] {
        connection->sendCall(name, number, arguments, serverId_);
    });
}

void NetStream::send(std::vector<uint8_t> values) {
    // While nothing is being published the values are dropped silently.
    if (publisher->isPublishing())
        publisher->queueOutgoing(connection->messageOf(MediaMessage::kData, std::move(values)));
}

void NetStream::sendAnswer(double number, const CallResult& result) {
    connection->sendAnswer(number, result, serverId_);
}

void NetStream::playFromServer(const char* name, Range range) {
    if (peers() && peer_ == kToPeers) return sendStatus("NetStream.Play.StreamNotFound");
    role_ = Role::kPlayer;
    // From here on, what still arrives from an earlier film is dropped until the server confirms
    // this one.
    awaitedStatus_ = kPlayStart;
    // Taken for live until the server's kRecorded event says otherwise.
    playback.setLive(true);
    Url url;
    url.set((channel_->request().uri.text + "/" + name).c_str());
    fileContext_ = player.securityManager->contextForData(url);
    // Refused until the server's sample access message allows it.
    if (fileContext_) fileContext_->forcedAccess = AccessStatus::kPolicyRefuses;

    constexpr double kLiveOrRecorded = -2;
    AmfDataWriter arguments;
    arguments.writeStringValue(name);
    // The arguments go by position, so a length needs a start before it. A length of 10 seconds
    // alone sends -2000 and 10000.
    if (range.start || range.length) arguments.writeNumberValue(range.start.value_or(kLiveOrRecorded) * 1000);
    if (range.length) arguments.writeNumberValue(*range.length * 1000);
    // Comes before "play", and keeps that order while both wait for the id.
    sendBufferTime();
    sendCommand("play", std::move(arguments.bytes));
    keepServed();
}

void NetStream::publishToServer(const char* name, const char* type) {
    if (peers()) return publishToPeers(name);
    // The publisher itself begins when the server's "NetStream.Publish.Start" arrives in
    // noteStatus().
    role_ = Role::kPublisher;
    AmfDataWriter arguments;
    arguments.writeStringValue(name);
    arguments.writeStringValue(type);
    sendCommand("publish", std::move(arguments.bytes));
    keepServed();
}

void NetStream::pauseServer(bool paused) {
    AmfDataWriter arguments;
    arguments.writeMarker(Amf0Marker::kBoolean);
    arguments.writeU8(paused);
    arguments.writeNumberValue(playback.time());
    sendCommand("pause", std::move(arguments.bytes));
}

void NetStream::seekServer(int32_t milliseconds) {
    // Media from the old position may still be on its way; receive() drops it until this status.
    awaitedStatus_ = kSeekNotify;
    AmfDataWriter arguments;
    arguments.writeNumberValue(milliseconds);
    sendCommand("seek", std::move(arguments.bytes));
}

void NetStream::closeAtServer() {
    // A play or publish still waiting for the id is thus never sent; calls stay.
    std::erase_if(waiting_, [](const Waiting& each) { return each.purpose == Purpose::kRole; });
    PeerConnection* const own = peers();
    // A publisher to peers keeps its id for the next publication.
    if (own && role_ == Role::kPublisher) return own->unpublish(serverId_);
    // Servers that send one film at a time hear nothing else before this.
    if (serverId_) sendCommand("closeStream", {});
    if (!own && serverId_ && awaitedStatus_ == kPlayStart) {
        sayGoodbye();  // that film's beginning and end would be taken for those of the next
        return leaveServer();
    }
    // A player has its peer removed once. hasLeftPeer_ keeps a second close from doing it again
    // and makes the next joinServer() take a new number.
    if (!own || hasLeftPeer_) return;
    own->removeStream(serverId_);
    if (isPeerConnected_) connection->reportPeer("NetStream.Connect.Closed", serverId_);
    hasLeftPeer_ = true;
}

void NetStream::sendBufferTime() {
    if (peers()) return;  // they send as they record
    // Id and buffer time are read when the work runs, so a change made while waiting is still
    // sent.
    whenKnown(Purpose::kRole, [this] {
        BigEndianWriter event;
        event.writeU16(MediaMessage::kBufferTime);
        event.writeU32(serverId_);
        event.writeU32(uint32_t(playback.bufferTimeMs));
        channel_->sendMessage(MediaMessage::kStreamEvent, std::move(event.bytes));
    });
}

// --- Between peers

PeerConnection* NetStream::peers() const {
    // Also null before joinServer(), and on a channel without peers, where a stream with a peer_
    // is treated as the server's.
    return peer_.empty() ? nullptr : dynamic_cast<PeerConnection*>(channel_.get());
}

void NetStream::publishToPeers(const char* name) {
    // On failure the role stays as it was and the publisher does not begin.
    if (peer_ != kToPeers || !peers()->publish(serverId_, name))
        return sendStatus("NetStream.Publish.BadName");
    role_ = Role::kPublisher;
    publisher->begin(channel_, serverId_, Moment::now().timestamp());
    sendStatus("NetStream.Publish.Start");
}

// What has come of its stream is still played.
void NetStream::notePeerGone() {
    if (peer_ == kToPeers) return;
    hasLeftPeer_ = true;
    playback.flush();
}

PeerFigures NetStream::peerFigures() const {
    const PeerConnection* const own = peers();
    return own && peer_ != kToPeers ? own->figures(serverId_) : PeerFigures();
}

// --- What comes

void NetStream::receive(MediaMessage message) {
    if (message.isCommand()) {
        // The status is noted before the script hears of it, so whatever the script then does
        // meets the new state.
        if (noteStatus(message)) post(std::move(message));
        return;
    }
    if (message.type == MediaMessage::kStreamEvent) return obey(message);
    // Stream events have passed above even while a status is awaited; media and other data do not.
    if (role_ != Role::kPlayer || awaitedStatus_) return;
    if (peers() && playback.isOverfull()) return;  // no peer may keep the server's messages waiting
    if (message.isData() && noteSampleAccess(message)) return;
    playback.add(std::move(message), *this);
}

bool NetStream::noteStatus(const MediaMessage& command) {
    const std::optional<CommandHead> head = readCommandHead(command);
    if (!head || head->name != "onStatus") return true;
    const ServerStatus status = readServerStatus(head->values);
    const bool hasFilm = role_ == Role::kPlayer && awaitedStatus_ != kPlayStart;
    // A stop that comes between play() and its "NetStream.Play.Start" belongs to the film before
    // and is kept from the script. After the start the same status is passed on.
    if (!hasFilm && (status.code == "NetStream.Play.Stop" || status.code == "NetStream.Play.UnpublishNotify"))
        return false;
    // The first status from a peer shows that it is connected. The exchange comes last in the
    // condition, so the flag is set just when this is reported.
    if (peers() && awaitedStatus_ == kPlayStart && !std::exchange(isPeerConnected_, true))
        connection->reportPeer("NetStream.Connect.Success", serverId_);
    // An error ends the waiting too; otherwise a refused seek would keep the stream silent.
    if (awaitedStatus_ && (status.isError() || status.code == awaitedStatus_)) awaitedStatus_ = nullptr;
    if (role_ != Role::kPublisher) return true;
    if (status.code == "NetStream.Publish.Start")
        publisher->begin(channel_, serverId_, Moment::now().timestamp());
    if (status.isError()) publisher->end();
    return true;
}

void NetStream::obey(const MediaMessage& event) {
    if (role_ != Role::kPlayer) return;
    switch (BigEndianReader(event.payload).readU16()) {
        case MediaMessage::kBegin:
            return playback.endFlush();
        case MediaMessage::kEnd:
            return playback.flush();
        case MediaMessage::kRecorded:
            return playback.setLive(false);
        default:
            return;
    }
}

// Whether scripts may read its pixels and samples: true for both.
bool NetStream::noteSampleAccess(const MediaMessage& data) {
    AmfDataReader reader(data.values());
    if (reader.readMarker() != Amf0Marker::kString || reader.readString() != "|RtmpSampleAccess")
        return false;
    bool isAllowed = true;
    // Both values must be true: true and false together refuse access, as does a value that is no
    // boolean.
    for (int i = 0; i < 2; ++i) isAllowed &= reader.readMarker() == Amf0Marker::kBoolean && reader.readU8();
    if (fileContext_) {
        fileContext_->forcedAccess = isAllowed ? AccessStatus::kAllowed : AccessStatus::kPolicyRefuses;
    }
    // The message is used up even without a context, so it does not reach playback.
    return true;
}
