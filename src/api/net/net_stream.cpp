#include "api/net/net_stream.h"

#include "api/events/raise.h"
#include "api/media/sound_transform.h"
#include "api/net/net_stream.natives.h"
#include "net/amf/ork2_reader.h"

namespace ork2 {

namespace {

class Ork2NetStream final : public NetStream {
  public:
    Ork2NetStream(NetStreamObject& object, NetConnection& connection)
        : NetStream(connection, object.codeContext->securityContext, {.amf3Data = true}) {
        object_ = &object;
    }

  private:
    void onStatus(const NetStatus& status) override { object_->dispatchNetStatus(status); }
    void onData(std::span<const uint8_t> values) override { object_->callClient(values); }

    Member<NetStreamObject> object_;
};

}  // namespace

NetStream& NetStreamObject::record() const {
    if (!stream) toplevel().throwArgumentError(ErrorId::kInvalidNetStream);
    return *stream;
}

NetStream& NetStreamObject::connectedRecord() const {
    if (!record().connection->playsFiles()) toplevel().throwArgumentError(ErrorId::kInvalidNetStream);
    return *stream;
}

// Data that cannot be read, or that the client has no method for, are dropped.
void NetStreamObject::callClient(std::span<const uint8_t> values) {
    constexpr int32_t kMostArguments = 64;
    PlayerToplevel& top = PlayerToplevel::of(this);
    enterScripts(top.vm(), "[netData]", codeContext, [&] {
        Atom name, method = Atom::undefined(), argv[1 + kMostArguments] = {client};
        int32_t argc = 0;
        const Exception* const unreadable = tryScript(core(), Catch::kSwallow, [&] {
            Unwound<AmfReader> reader(top, values);
            name = reader->readAmf0();
            if (!name.isString() || !mayCallFromOutside(name.string()->toLowerCase()->toUTF8())) return;
            method = top.getPublicProperty(argv[0], core().intern(name));
            while (reader->bytesAvailable() && argc < kMostArguments) argv[++argc] = reader->readAmf0();
        });
        if (unreadable || !method.isObject()) return;
        if (Exception* error = tryScript(core(), Catch::kSwallow, [&] { top.op_call(method, argc, argv); })) {
            dispatchAsyncErrorEvent(*this, *Unwound<std::string>(name.string()->toUTF8()), error->atom);
        }
    });
}

// --- Commands

void NetStreamNatives::constructor(NativeCall& call, NetStreamObject* self, NetConnectionObject* connection,
                                   String*) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(connection, "connection");
    if (!connection->record->playsFiles()) top.throwArgumentError(ErrorId::kConnectionNotConnected);
    self->objectEncoding = connection->objectEncoding;
    if (!self->stream) self->stream = gcNew<Ork2NetStream>(top.core().gc, 0, *self, *connection->record);
}

void NetStreamNatives::_play(NativeCall& call, NetStreamObject* self, String* name) {
    Unwound<std::string> url(name->toUTF8());
    const AccessStatus access = self->connectedRecord().play(url->c_str());
    if (access != AccessStatus::kAllowed && access != AccessStatus::kNone) self->record().close();
    PlayerToplevel::of(call).throwSecurityError(access, "NetStream.play",
                                                urlOf(*self->codeContext->securityContext), url->c_str());
}

void NetStreamNatives::_publish(NativeCall&, NetStreamObject* self) {
    self->connectedRecord().publish();
}

void NetStreamNatives::pause(NativeCall& call, NetStreamObject* self, Atom flag) {
    NetStream& stream = self->connectedRecord();
    stream.pause(flag.isUndefined() ? !stream.playback.isPaused() : call.toplevel().core().boolean(flag));
}

void NetStreamNatives::seek(NativeCall&, NetStreamObject* self, double time) {
    self->connectedRecord().seek(time);
}

void NetStreamNatives::close(NativeCall&, NetStreamObject* self) {
    self->record().close();
}

// --- Properties

double NetStreamNatives::get_time(NativeCall&, NetStreamObject* self) {
    return self->record().time();
}

double NetStreamNatives::get_currentFps(NativeCall&, NetStreamObject* self) {
    return self->record().playback.video.currentFps();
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
    ScriptObject* const info = top.newObject();
    for (const auto& [name, value] : self->record().info()) {
        info->setAtomProperty(top.core().internStringUTF8(name)->atom(), top.toAtom(value));
    }
    return info->atom();
}

SoundTransformObject* NetStreamNatives::get_soundTransform(NativeCall& call, NetStreamObject* self) {
    return SoundTransformObject::make(PlayerToplevel::of(call), self->record().transform);
}

void NetStreamNatives::set_soundTransform(NativeCall& call, NetStreamObject* self,
                                          SoundTransformObject* value) {
    PlayerToplevel::of(call).checkNullArgument(value, "soundTransform");
    self->record().transform = value->record();
}

Atom NetStreamNatives::get_client(NativeCall&, NetStreamObject* self) {
    return self->client;
}

void NetStreamNatives::set_client(NativeCall&, NetStreamObject* self, Atom value) {
    self->setClient(value);
}

uint32_t NetStreamNatives::get_objectEncoding(NativeCall&, NetStreamObject* self) {
    return self->objectEncoding;
}

}  // namespace ork2
