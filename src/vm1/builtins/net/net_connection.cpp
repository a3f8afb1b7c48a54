/*
 * Ties script objects to native NetConnection objects and carries script calls to them. bind() has
 * to come first: it makes the native object and sets the kind by which netConnectionOf() knows it,
 * and the other methods have no effect on an object without it. Events, calls from the server and
 * remoting answers take the way back through the overrides of Ork1NetConnection. The getters for
 * proxy, protocol and peer figures all ask the channel of the open connection.
 */
#include <algorithm>

#include "peer/glue/peer_connection.h"
#include "vm1/builtins/net/streams.h"
#include "vm1/ork1_machine.h"
#include "vm1/requester.h"

// NetConnection: where streams get their media from.
namespace {

// The script's member is a copy and not a getter, so it goes stale unless this is called after the
// state may have changed.
void showState(Ork1Object& object, const NetConnection& connection) {
    object.setBooleanMemberByName("isConnected", connection.isConnected());
}

// Stands between the native connection and the one script object it was bound to; each override
// passes its event on to object_.
class Ork1NetConnection final : public NetConnection, public MadeOnRequest {
  public:
    Ork1NetConnection(Ork1Object& object, Movie* maker)
        : NetConnection(object.player(), maker), MadeOnRequest(object.player()) {
        object_ = &object;
    }

  private:
    void onStatus(const NetStatus& status) override {
        // Before the event, so that a handler that reads isConnected finds the new state.
        showState(*object_, *this);
        // Id 0 stands for the connection itself. With another id the stream's script object goes
        // along, or null if no stream with that id is found.
        NetStream* const stream = status.streamId ? findStream(status.streamId) : nullptr;
        sendStatusEvent(*object_, status, stream ? objectOf(*stream) : nullptr);
    }
    void onServerStatus(std::span<const uint8_t> values) override {
        showState(*object_, *this);
        sendServerStatus(*object_, values);
    }
    CallResult callClient(const ClientCall& call) override { return callMethodFromOutside(*object_, call); }
    Taken takeRemoting(const RemotingCall& call) override { return takeRemotingCall(*object_, call); }
    // Read from the script object each time the base asks, so a later change by the script counts.
    // A missing member gives 0. The clamp keeps the cast in range: -5 becomes 0, and 5e9 becomes
    // 4294967295.
    uint32_t mostPeers() override {
        Ork1Machine& machine = *player.ork1;
        Ork1Atom value;
        const bool isSet = machine.getMemberByName(object_, "maxPeerConnections", &value);
        return isSet ? uint32_t(std::clamp(machine.toNumber(value), 0.0, double(UINT32_MAX))) : 0;
    }

    Member<Ork1Object> object_;
};

void bind(Ork1NativeCall& call) {
    Ork1Object* const object = call.openObject(call.argument(0));
    // Only a plain object without a native part is taken, so a second bind() of the same object
    // changes nothing and keeps its connection.
    if (!object || object->kind != kPlainObject || object->behind().nativeObject) return;
    object->ensureExtension().nativeObject =
        gcNew<Ork1NetConnection>(call.player.gc, 0, *object, Requester(call.player, call.clip).movie());
    object->kind = kNetConnectionObject;
    // netConnectionOf() wants both the kind and the native object, so this can only come after
    // both are set.
    if (const NetConnection* connection = netConnectionOf(call.arguments[0])) showState(*object, *connection);
}

void connect(Ork1NativeCall& call) {
    NetConnection* const connection = netConnectionOf(call.thisValue);
    if (!connection) return;
    // Asked of the argument itself, not of its text: null and undefined mean that there is no
    // address, and the base then gets a null pointer, while the script's uri member still shows
    // the text.
    const bool hasUri = !call.argument(0).isNull() && !call.argument(0).isUndefined();
    const OwnedText uri = call.machine().toCString(call.argument(0));
    if (!uri) return;
    call.thisValue.object()->setStringMemberByName("uri", uri.get());
    NetConnection::Options options{.arguments = writeArgumentsBehind(1, call, 1),
                                   .argumentsBehindTwo = writeArgumentsBehind(2, call, 1)};
    Ork1Atom proxyType;
    // The proxy type is an ordinary member that the script sets before it connects. If it is
    // missing or gives no text, the default in the options stays.
    if (call.machine().getMemberByName(call.thisValue.object(), "proxyType", &proxyType)) {
        if (const OwnedText text = call.machine().toCString(proxyType)) options.proxyType = text.get();
    }
    const AccessStatus access =
        connection->connect(hasUri ? uri.get() : nullptr, call.asker(), std::move(options));
    showState(*call.thisValue.object(), *connection);
    // True says only that access was allowed. Whether the connection stands is told by isConnected
    // and by the status events.
    call.result = Ork1Atom::boolean(access == AccessStatus::kAllowed);
}

void close(Ork1NativeCall& call) {
    NetConnection* const connection = netConnectionOf(call.thisValue);
    if (!connection) return;
    connection->close();
    showState(*call.thisValue.object(), *connection);
}

// The method's name, who gets the answer, the arguments.
void callServer(Ork1NativeCall& call) {
    NetConnection* const connection = netConnectionOf(call.thisValue);
    const OwnedText name = call.machine().toCString(call.argument(0));
    if (!connection || !name || !call.argumentCount) return;
    // Index 2 skips the name and the receiver of the answer. Remoting takes the arguments as one
    // array, other connections take them one after another.
    const std::vector<uint8_t> arguments =
        connection->isRemoting() ? writeArgumentsAsArray(call, 2) : writeArguments(call, 2);
    connection->call(name.get(), makeResponder(call), arguments);
}

// Its name, whether the server must understand it, its value.
void addHeader(Ork1NativeCall& call) {
    NetConnection* const connection = netConnectionOf(call.thisValue);
    const OwnedText name = call.machine().toCString(call.argument(0));
    if (!connection || !name || !call.argumentCount) return;
    const bool mustUnderstand = call.machine().toBoolean(call.argument(1));
    // writeArguments() goes on to the last argument, so the count is cut to name, flag and value:
    // with five arguments, those at 3 and 4 are not written.
    call.argumentCount = std::min(call.argumentCount, 3u);
    // An undefined value is sent as no bytes at all, not as an encoded undefined.
    const bool hasValue = !call.argument(2).isUndefined();
    connection->addHeader(name.get(), mustUnderstand,
                          hasValue ? writeArguments(call, 2) : std::vector<uint8_t>());
}

// --- Of a connection to a server; undefined without one

RtmpChannel* channelOf(Ork1NativeCall& call) {
    // The pointer is borrowed from the connection. The getters use it within one call and do not
    // keep it.
    const NetConnection* const connection = netConnectionOf(call.thisValue);
    return connection && connection->isConnected() ? connection->channel().get() : nullptr;
}

void getConnectedProxyType(Ork1NativeCall& call) {
    if (const RtmpChannel* channel = channelOf(call))
        call.result = call.machine().text(channel->connectedProxyType());
}

void getUsingTls(Ork1NativeCall& call) {
    if (const RtmpChannel* channel = channelOf(call)) call.result = Ork1Atom::boolean(channel->usingTls());
}

void getProtocol(Ork1NativeCall& call) {
    if (const RtmpChannel* channel = channelOf(call)) {
        call.result = call.machine().text(channel->request().uri.scheme.c_str());
    }
}

// Peers have ids and nonces; the texts of other connections are empty.
void getNearId(Ork1NativeCall& call) {
    RtmpChannel* const channel = channelOf(call);
    const auto* const peers = dynamic_cast<PeerConnection*>(channel);
    // The cast of a null channel is null as well, so the channel is tested apart: none leaves the
    // result undefined, one that is no PeerConnection gives an empty text.
    if (channel) call.result = call.machine().text(peers ? peers->nearId().c_str() : "");
}

// The member pointer is fixed at compile time, so far id, near nonce and far nonce share this body
// and each still has the plain signature that the table needs.
template <std::string PeerFigures::*figure>
void getFigure(Ork1NativeCall& call) {
    RtmpChannel* const channel = channelOf(call);
    const auto* const peers = dynamic_cast<PeerConnection*>(channel);
    if (channel) call.result = call.machine().text(peers ? (peers->figures().*figure).c_str() : "");
}

constexpr Ork1NativeMethod kMethods[] = {{0, connect},
                                         {1, close},
                                         {2, callServer},
                                         {3, addHeader},
                                         {4, getConnectedProxyType},
                                         {5, getUsingTls},
                                         {6, getProtocol},
                                         {7, getNearId},
                                         {8, getFigure<&PeerFigures::farId>},
                                         {9, getFigure<&PeerFigures::nearNonce>},
                                         {10, getFigure<&PeerFigures::farNonce>},
                                         {200, bind}};

}  // namespace

// Takes any value, also one straight from a script, and gives null for what is no bound
// connection. The kind is tested before the native object is looked at.
NetConnection* netConnectionOf(Ork1Atom value) {
    const bool isOne = value.isObject() && value.object()->kind == kNetConnectionObject;
    return isOne ? dynamic_cast<NetConnection*>(value.object()->behind().nativeObject.get()) : nullptr;
}

const Ork1NativeClass netConnectionClass{2100, kMethods};
