/*
 * Ties script objects to native NetStream objects that play or publish over a NetConnection.
 * bind() makes the stream for a given connection and marks the object, and netStreamOf() finds the
 * stream again from that mark. Methods are wrapped in onStream(), so a call on another object has
 * no effect. Playing, publishing, pausing, seeking and calls to the server share one entry,
 * command(), which chooses by name. Number properties go through get() and set(), and events
 * return to the script through the overrides of Ork1NetStream.
 */
#include <functional>

#include "media/sound/mixer/media_state.h"
#include "vm1/builtins/media/camera.h"
#include "vm1/builtins/media/devices.h"
#include "vm1/builtins/net/streams.h"
#include "vm1/ork1_machine.h"
#include "vm1/requester.h"

// NetStream: plays video and sound, or publishes them. Video objects and clips attach to it.
namespace {

class Ork1NetStream final : public NetStream, public MadeOnRequest {
  public:
    // Whether the stream waits at the end is settled here from the machine's version and handed to
    // the base: it does for version 7, not for version 8.
    Ork1NetStream(Ork1Object& object, Movie* maker, SecurityContext* asker, NetConnection& connection,
                  std::string peer)
        : NetStream(connection, maker, asker, {.waitsAtTheEnd = object.player().ork1->version() <= 7},
                    std::move(peer)),
          MadeOnRequest(object.player()) {
        object_ = &object;
    }
    Ork1Object* object() const { return object_; }

  private:
    const void* scriptObject() const override { return object_; }
    void onStatus(const NetStatus& status) override { sendStatusEvent(*object_, status); }

    void onServerStatus(std::span<const uint8_t> values) override { sendServerStatus(*object_, values); }
    CallResult callClient(const ClientCall& call) override { return callMethodFromOutside(*object_, call); }

    Member<Ork1Object> object_;
};

// Taking the method as a template argument gives each one the signature of the table, with the
// check for a bound stream done in this one place.
template <void (*method)(Ork1NativeCall& call, NetStream& stream)>
void onStream(Ork1NativeCall& call) {
    if (NetStream* stream = netStreamOf(call.thisValue)) method(call, *stream);
}

void bind(Ork1NativeCall& call) {
    Ork1Object* const object = call.openObject(call.argument(0));
    NetConnection* const connection = netConnectionOf(call.argument(1));
    // All checks come before the object is touched, so a refused call leaves it as it was. Unlike
    // a NetConnection, a stream cannot be bound without its connection.
    if (!object || !connection || object->kind != kPlainObject || object->behind().nativeObject) return;
    // Only a real text names a peer; anything else, also a missing argument, becomes an empty
    // string.
    const Ork1Atom peer = call.argument(2);
    object->ensureExtension().nativeObject = gcNew<Ork1NetStream>(
        call.player.gc, 0, *object, Requester(call.player, call.clip).movie(), call.asker(), *connection,
        std::string(peer.isText() ? peer.text()->utf8() : ""));
    object->kind = kNetStreamObject;
}

void close(Ork1NativeCall&, NetStream& stream) {
    stream.close();
}

// Keeps "not given" apart from 0, which a plain conversion would not do for play().
std::optional<double> givenNumber(Ork1NativeCall& call, uint32_t index) {
    if (call.argument(index).isUndefined()) return std::nullopt;
    return call.machine().toNumber(call.arguments[index]);
}

// A command's name, who gets the answer, its arguments. Some the stream itself obeys.
void command(Ork1NativeCall& call, NetStream& stream) {
    Ork1Machine& machine = call.machine();
    // A name that is no text becomes empty, and an empty name matches no branch below, so the
    // command is dropped.
    const std::string name = call.argument(0).isText() ? call.arguments[0].text()->utf8() : "";
    const Ork1Atom argument = call.argument(2).plain();
    // play(false) and publish(false) close the stream. This must be tested first, or false would
    // be turned into a text and used as a stream's name.
    if ((name == "play" || name == "publish") && argument == Ork1Atom::boolean(false)) {
        stream.close();
    } else if (name == "play" || name == "play2") {
        const NetStream::Range range{givenNumber(call, 3), givenNumber(call, 4)};
        if (const OwnedText url = machine.toCString(argument)) stream.play(url.get(), range);
    } else if (name == "publish") {
        // The type is optional: left undefined, or not to be had as text, it is "live".
        const OwnedText type =
            call.argument(3).isUndefined() ? nullptr : machine.toCString(call.arguments[3]);
        if (const OwnedText streamName = machine.toCString(argument)) {
            stream.publish(streamName.get(), type ? type.get() : "live");
        }
    } else if (name == "pause") {
        // Without an argument pause switches over: a paused stream goes on, a running one stops.
        // With one, the argument decides whatever the state is.
        stream.pause(argument.isUndefined() ? !stream.playback.isPaused() : machine.toBoolean(argument));
    } else if (name == "seek") {
        stream.seek(machine.toNumber(argument));
    } else if (!name.empty()) {
        // Names the stream does not know go to the server, with the arguments from index 2 on.
        stream.call(name, makeResponder(call), writeArguments(call, 2));
    }
}

// A handler's name and its arguments, for all who play what it publishes.
void send(Ork1NativeCall& call, NetStream& stream) {
    // Index 0 is written, too, because the handler's name travels as the first value.
    if (call.argumentCount) stream.send(writeArguments(call, 0));
}

// Null detaches; what is no microphone changes nothing.
void attachAudio(Ork1NativeCall& call, NetStream& stream) {
    const Ork1Atom value = call.argument(0).plain();
    MicrophoneList& microphones = MediaState::of(call.player).microphones;
    Microphone* const microphone = Ork1Device<Microphone>::of(value);
    // Three cases: a microphone is attached; a value that is no object, such as null or undefined,
    // passes a null pointer and so detaches; any other object is ignored.
    if (microphone || !value.isObject()) microphones.attachStream(stream.publisher, microphone);
}

// A camera, or null to detach it. With a number of milliseconds it gives a single picture.
void attachVideo(Ork1NativeCall& call, NetStream& stream) {
    std::optional<int32_t> snapshotMs;
    if (!call.argument(1).isUndefined()) {
        // A negative time counts as not given, so -1 attaches the camera for good, while 0 still
        // asks for a single picture.
        if (const int32_t time = integerArgument(call, 1); time >= 0) snapshotMs = time;
    }
    Camera* const camera = cameraOf(call.argument(0));
    // The same three cases as in attachAudio(): camera, no object, some other object.
    if (camera || !call.argument(0).isObject()) {
        MediaState::of(call.player).cameras.attachStream(stream.publisher, camera, snapshotMs);
    }
}

void setBufferTime(Ork1NativeCall& call, NetStream& stream) {
    if (call.argumentCount) stream.setBufferTime(call.machine().toNumber(call.arguments[0]));
}

// --- Properties

template <auto read>
void get(Ork1NativeCall& call) {
    if (NetStream* stream = netStreamOf(call.thisValue))
        call.result = call.machine().number(std::invoke(read, *stream));
}

// The field must be a function that returns a reference, since the number is assigned through it.
template <auto field>
void set(Ork1NativeCall& call) {
    if (NetStream* stream = netStreamOf(call.thisValue))
        field(*stream) = call.machine().toNumber(call.argument(0));
}

// This and the next three return references so that one function serves both get() and set(). What
// a script writes lands in the very field that the stream's playback holds, not in a copy.
double& totalFrames(NetStream& stream) {
    return stream.playback.video.statistics.shownFrames;
}
double& videoCodecId(NetStream& stream) {
    return stream.playback.video.statistics.codecId;
}
double& audioCodecId(NetStream& stream) {
    return stream.playback.sound.codecId;
}
double& maxPauseBufferTime(NetStream& stream) {
    return stream.maxPauseBufferTime;
}

template <std::string PeerFigures::*figure>
void getFigure(Ork1NativeCall& call, NetStream& stream) {
    call.result = call.machine().text((stream.peerFigures().*figure).c_str());
}

// Each call makes a new object with the figures of that moment; one that a script has kept does
// not follow the stream.
void getInfo(Ork1NativeCall& call, NetStream& stream) {
    Ork1Object* const info = call.machine().newPlainObject();
    if (!info) return;
    for (const auto& [name, value] : stream.info()) info->setNumberMemberByName(name, value);
    call.result = Ork1Atom::rawObject(info);
}

constexpr Ork1NativeMethod kMethods[] = {
    {0, onStream<close>},
    {1, onStream<attachAudio>},
    {2, onStream<attachVideo>},
    {3, onStream<send>},
    {4, onStream<setBufferTime>},
    {200, bind},
    {202, onStream<command>},
    {300, get<&NetStream::time>},
    {301, get<&NetStream::currentFps>},
    {302, get<&NetStream::bufferTime>},
    {303, get<&NetStream::bufferLength>},
    {304, get<&NetStream::liveDelay>},
    {305, get<&NetStream::bytesLoaded>},
    {306, get<&NetStream::bytesTotal>},
    {307, get<totalFrames>},
    {308, set<totalFrames>},
    {311, get<videoCodecId>},
    {312, set<videoCodecId>},
    {313, get<audioCodecId>},
    {314, set<audioCodecId>},
    {340, onStream<getFigure<&PeerFigures::farId>>},
    {341, onStream<getFigure<&PeerFigures::nearNonce>>},
    {342, onStream<getFigure<&PeerFigures::farNonce>>},
    {343, onStream<getInfo>},
    {400, get<maxPauseBufferTime>},
    {401, set<maxPauseBufferTime>},
};

}  // namespace

// The counterpart of netConnectionOf(): null for all but a bound stream, so it can be given
// unchecked values.
NetStream* netStreamOf(Ork1Atom value) {
    const bool isOne = value.isObject() && value.object()->kind == kNetStreamObject;
    return isOne ? dynamic_cast<NetStream*>(value.object()->behind().nativeObject.get()) : nullptr;
}

// Nothing is checked here: the stream must be an Ork1NetStream. Streams bound above are, and
// Ork1NetConnection relies on it when it names the stream of an event.
Ork1Object* objectOf(NetStream& stream) {
    return static_cast<Ork1NetStream&>(stream).object();
}

const Ork1NativeClass netStreamClass{2101, kMethods};
