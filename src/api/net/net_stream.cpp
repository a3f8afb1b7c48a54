/*
 * Joins the script's stream object to the record that does the streaming. The constructor native
 * makes that record once and ties it to the connection's record. Natives then reach it through
 * record(), which throws as long as there is none, or through connectedRecord(), which also wants
 * a connection that is still usable. Reports take the way back: the record's overrides hand
 * status, server values and client calls to the object, which dispatches them. Commands turn
 * strings into UTF-8 and arguments into AMF bytes first, while properties mostly read and write
 * fields of the record, with just the client and the object encoding kept in the object.
 */
#include "api/net/net_stream.h"

#include "api/integration/enter.h"
#include "api/media/camera.h"
#include "api/media/microphone.h"
#include "api/media/sound_transform.h"
#include "api/net/net_stream.natives.h"
#include "media/sound/mixer/media_state.h"
#include "net/amf/stream.h"

namespace ork2 {

namespace {

class Ork2NetStream final : public NetStream {
  public:
    // Movie and rights are those of the code that has made the stream, taken once here. Code that
    // calls play() later does not change them.
    Ork2NetStream(NetStreamObject& object, NetConnection& connection, std::string peer)
        : NetStream(connection, object.codeContext->movie, object.codeContext->securityContext,
                    {.amf3Data = true}, std::move(peer)) {
        object_ = &object;
    }
    NetStreamObject& object() const { return *object_; }

  private:
    const void* scriptObject() const override { return object_; }
    void onStatus(const NetStatus& status) override { object_->dispatchNetStatus(status); }
    void onServerStatus(std::span<const uint8_t> values) override { object_->dispatchServerStatus(values); }
    CallResult callClient(const ClientCall& call) override { return object_->callClient(call); }

    Member<NetStreamObject> object_;
};

}  // namespace

// The cast is not checked, so the stream has to be an Ork2NetStream. Another kind of NetStream
// must not come here.
NetStreamObject& objectOf(NetStream& stream) {
    return static_cast<Ork2NetStream&>(stream).object();
}

// There is no record until the constructor native has run. A subclass that reads `time` before it
// calls super() ends up here, and gets a script error instead of a null dereference.
NetStream& NetStreamObject::record() const {
    if (!stream) toplevel().throwArgumentError(ErrorId::kInvalidNetStream);
    return *stream;
}

// Asks record() first, so a missing record and an ended connection give scripts the same error.
// The connection is looked at anew in each call, because it can end between two commands.
NetStream& NetStreamObject::connectedRecord() const {
    if (!record().connection->isUsable()) toplevel().throwArgumentError(ErrorId::kInvalidNetStream);
    return *stream;
}

// --- Commands

void NetStreamNatives::constructor(NativeCall& call, NetStreamObject* self, NetConnectionObject* connection,
                                   String* peer) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(connection, "connection");
    // A connection that is not usable has an error of its own here, other than the one
    // connectedRecord() throws for later commands.
    if (!connection->record->isUsable()) top.throwArgumentError(ErrorId::kConnectionNotConnected);
    self->objectEncoding = connection->objectEncoding;
    // When the constructor runs a second time the first record stays, with its connection and
    // peer. The encoding has been taken from the new connection by then.
    if (self->stream) return;
    self->stream =
        gcNew<Ork2NetStream>(top.core().gc, 0, *self, *connection->record, peer ? peer->toUTF8() : "");
}

void NetStreamNatives::_play(NativeCall& call, NetStreamObject* self, String* name, double start,
                             double length) {
    // These two values leave their part of the range unset. play("a", -2, -1) sets neither, and
    // play("a", 5, 10) sets start 5 and length 10. Each counts in its own place only: a start of
    // -1 is passed on as the number -1.
    constexpr double kLiveOrRecorded = -2, kAll = -1;
    SecurityContext& context = *self->codeContext->securityContext;
    Unwound<std::string> url(name->toUTF8());
    // For a connection that plays files the name becomes absolute against the movie's URL, and the
    // access check and the error text below then use that form. For a server the name stays as the
    // script gave it.
    if (self->connectedRecord().connection->playsFiles()) {  // which lie beside the movie, as with requests
        Unwound<Url> absolute;
        absolute->set(url->c_str(), &context.url());
        *url = absolute->text.text();
    }
    NetStream::Range range;
    if (start != kLiveOrRecorded) range.start = start;
    if (length != kAll) range.length = length;
    const AccessStatus access = self->connectedRecord().play(url->c_str(), range);
    // A refused stream is closed before the error is thrown, as the throw leaves this function.
    // record() is enough here: closing does not need a usable connection.
    if (access != AccessStatus::kAllowed && access != AccessStatus::kNone) self->record().close();
    PlayerToplevel::of(call).throwSecurityError(access, "NetStream.play", urlOf(context), url->c_str());
}

void NetStreamNatives::_publish(NativeCall&, NetStreamObject* self, String* name, String* type) {
    Unwound<std::string> nameText(name->toUTF8()), typeText(type->toUTF8());
    self->connectedRecord().publish(nameText->c_str(), typeText->c_str());
}

void NetStreamNatives::_call(NativeCall& call, NetStreamObject* self, String* name, ScriptObject* responder,
                             Rest arguments) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(name, "name");
    // The connection is checked before the arguments are written, so when it has ended the error
    // comes before any getter of them runs.
    NetStream& stream = self->connectedRecord();
    Unwound<std::string> text(name->toUTF8());
    Unwound<std::vector<uint8_t>> values(writeMessageValues(top, self->objectEncoding, arguments));
    stream.call(*text, makeResponder(top, responder), std::move(*values));
}

// The handler's name is the first of the values.
void NetStreamNatives::send(NativeCall& call, NetStreamObject* self, String* name, Rest arguments) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(name, "name");
    NetStream& stream = self->connectedRecord();
    Unwound<AmfDataWriter> data;
    // Name and values simply follow each other: send("onCue", 5) gives the name and behind it the
    // encoded 5. The object encoding concerns the values alone.
    data->writeStringValue(name->toUTF8());
    data->writeBytes(
        *Unwound<std::vector<uint8_t>>(writeMessageValues(top, self->objectEncoding, arguments)));
    stream.send(std::move(data->bytes));
}

// Works also while the connection is not usable, since it asks for record() only. A null
// microphone is no error; it goes on as null.
void NetStreamNatives::attachAudio(NativeCall& call, NetStreamObject* self, MicrophoneObject* microphone) {
    MediaState::of(PlayerToplevel::of(call).player())
        .microphones.attachStream(self->record().publisher, microphone ? microphone->microphone : nullptr);
}

void NetStreamNatives::attachCamera(NativeCall& call, NetStreamObject* self, CameraObject* camera,
                                    int32_t snapshotMs) {
    // A negative interval means that none was given. 0 is a value of its own and is passed on, so
    // the two must not be merged.
    MediaState::of(PlayerToplevel::of(call).player())
        .cameras.attachStream(self->record().publisher, camera ? camera->camera : nullptr,
                              snapshotMs >= 0 ? std::optional(snapshotMs) : std::nullopt);
}

void NetStreamNatives::pause(NativeCall& call, NetStreamObject* self, Atom flag) {
    NetStream& stream = self->connectedRecord();
    // Without an argument the call toggles, going by the state at this moment. Just undefined does
    // that: null converts to false, and so resumes.
    stream.pause(flag.isUndefined() ? !stream.playback.isPaused() : call.toplevel().core().boolean(flag));
}

void NetStreamNatives::seek(NativeCall&, NetStreamObject* self, double time) {
    self->connectedRecord().seek(time);
}

void NetStreamNatives::close(NativeCall&, NetStreamObject* self) {
    // Asks for record() and not connectedRecord(), so a script can still close a stream after its
    // connection has ended.
    self->record().close();
}

// --- Properties

double NetStreamNatives::get_time(NativeCall&, NetStreamObject* self) {
    return self->record().time();
}

double NetStreamNatives::get_currentFps(NativeCall&, NetStreamObject* self) {
    return self->record().currentFps();
}

double NetStreamNatives::get_bufferTime(NativeCall&, NetStreamObject* self) {
    return self->record().bufferTime();
}

void NetStreamNatives::set_bufferTime(NativeCall&, NetStreamObject* self, double value) {
    self->record().setBufferTime(value);
}

double NetStreamNatives::get_bufferLength(NativeCall&, NetStreamObject* self) {
    return self->record().bufferLength();
}

double NetStreamNatives::get_liveDelay(NativeCall&, NetStreamObject* self) {
    return self->record().liveDelay();
}

double NetStreamNatives::get_bytesLoaded(NativeCall&, NetStreamObject* self) {
    return self->record().bytesLoaded();
}

double NetStreamNatives::get_bytesTotal(NativeCall&, NetStreamObject* self) {
    return self->record().bytesTotal();
}

double NetStreamNatives::get_totalFrames(NativeCall&, NetStreamObject* self) {
    return self->record().playback.video.statistics.shownFrames;
}

// Writes the very statistic that the getter reads, so a script's value takes the place of the
// player's count. The two codec properties below work in the same way.
void NetStreamNatives::set_totalFrames(NativeCall&, NetStreamObject* self, double value) {
    self->record().playback.video.statistics.shownFrames = value;
}

double NetStreamNatives::get_videoCodecID(NativeCall&, NetStreamObject* self) {
    return self->record().playback.video.statistics.codecId;
}

void NetStreamNatives::set_videoCodecID(NativeCall&, NetStreamObject* self, double value) {
    self->record().playback.video.statistics.codecId = value;
}

double NetStreamNatives::get_audioCodecID(NativeCall&, NetStreamObject* self) {
    return self->record().playback.sound.codecId;
}

void NetStreamNatives::set_audioCodecID(NativeCall&, NetStreamObject* self, double value) {
    self->record().playback.sound.codecId = value;
}

double NetStreamNatives::get_maxPauseBufferTime(NativeCall&, NetStreamObject* self) {
    return self->record().maxPauseBufferTime;
}

void NetStreamNatives::set_maxPauseBufferTime(NativeCall&, NetStreamObject* self, double value) {
    self->record().maxPauseBufferTime = value;
}

Atom NetStreamNatives::get_info(NativeCall& call, NetStreamObject* self) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    // Each read builds a new object from the figures of that moment. Scripts that want later
    // figures must read the property again, and what they store in the object does not reach the
    // stream.
    ScriptObject* const info = top.newObject();
    for (const auto& [name, value] : self->record().info()) {
        info->setAtomProperty(top.core().internStringUTF8(name)->atom(), top.toAtom(value));
    }
    return info->atom();
}

// Only streams of peers have these.
String* NetStreamNatives::get_farID(NativeCall& call, NetStreamObject* self) {
    return call.core.newString(self->record().peerFigures().farId);
}

String* NetStreamNatives::get_nearNonce(NativeCall& call, NetStreamObject* self) {
    return call.core.newString(self->record().peerFigures().nearNonce);
}

String* NetStreamNatives::get_farNonce(NativeCall& call, NetStreamObject* self) {
    return call.core.newString(self->record().peerFigures().farNonce);
}

SoundTransformObject* NetStreamNatives::get_soundTransform(NativeCall& call, NetStreamObject* self) {
    return SoundTransformObject::make(PlayerToplevel::of(call), self->record().transform);
}

void NetStreamNatives::set_soundTransform(NativeCall& call, NetStreamObject* self,
                                          SoundTransformObject* value) {
    // Null throws here, so it is no way to reset the sound.
    PlayerToplevel::of(call).checkNullArgument(value, "soundTransform");
    self->record().transform = value->record();
}

Atom NetStreamNatives::get_client(NativeCall&, NetStreamObject* self) {
    // Kept in the object, so unlike the properties of the record it can be read before the
    // constructor has run.
    return self->client;
}

void NetStreamNatives::set_client(NativeCall&, NetStreamObject* self, Atom value) {
    self->setClient(value);
}

uint32_t NetStreamNatives::get_objectEncoding(NativeCall&, NetStreamObject* self) {
    // The constructor has copied this number from the connection. A later change there does not
    // reach this stream.
    return self->objectEncoding;
}

}  // namespace ork2
