#include <functional>
#include <string_view>

#include "net/amf/ork1_reader.h"
#include "security/scoped_context.h"
#include "vm1/builtins/native_call.h"
#include "vm1/builtins/net/streams.h"
#include "vm1/ork1_machine.h"

// NetStream: plays video and sound from a file. Video objects and clips attach to it.
namespace {

class Ork1NetStream final : public NetStream {
  public:
    Ork1NetStream(Ork1Object& object, NetConnection& connection)
        : NetStream(connection, object.player().currentGlobalContext(),
                    {.waitsAtTheEnd = object.player().ork1->version() <= 7}) {
        object_ = &object;
    }

  private:
    void onStatus(const NetStatus& status) override { sendStatusEvent(*object_, status); }

    void onData(std::span<const uint8_t> values) override {
        callHandler(values);
        player.runQueuedScripts();
    }

    void callHandler(std::span<const uint8_t> values) {
        constexpr uint32_t kMostArguments = 64;
        Ork1Machine& machine = *player.ork1;
        const SecurityContextScope rights(player, object_->effectiveContext());
        Ork1AmfReader reader(machine, values);
        const Ork1Atom name = reader.readValue();
        if (!name.isText() || !mayCallFromOutside(name.text()->toLowerCase()->utf8())) return;
        Ork1Atom arguments[kMostArguments];
        uint32_t count = 0;
        while (reader.stream.remaining() && count < kMostArguments) arguments[count++] = reader.readValue();
        Ork1Atom handler;
        if (machine.getMemberOrVariable(object_, machine.toName(name), &handler) && handler.isObject()) {
            machine.callObject(handler.object(), object_, arguments, count);
        }
    }

    Member<Ork1Object> object_;
};

template <void (*method)(Ork1NativeCall& call, NetStream& stream)>
void onStream(Ork1NativeCall& call) {
    if (NetStream* stream = netStreamOf(call.thisValue)) method(call, *stream);
}

// Answers whether a server must give the stream an id.
void bind(Ork1NativeCall& call) {
    Ork1Object* const object = call.argument(0).isObject() ? call.arguments[0].object() : nullptr;
    NetConnection* const connection = netConnectionOf(call.argument(1));
    call.result = Ork1Atom::boolean(false);
    if (!object || !connection || object->kind != kPlainObject || object->ext->nativeObject) return;
    object->ensureExtension().nativeObject = gcNew<Ork1NetStream>(call.player.gc, 0, *object, *connection);
    object->kind = kNetStreamObject;
}

void close(Ork1NativeCall&, NetStream& stream) {
    stream.close();
}

// A command's name, who gets the answer, its arguments.
void command(Ork1NativeCall& call, NetStream& stream) {
    Ork1Machine& machine = call.machine();
    const std::string_view name = call.argument(0).isText() ? call.arguments[0].text()->utf8() : "";
    const Ork1Atom argument = call.argument(2).plain();
    if ((name == "play" || name == "publish") && argument == Ork1Atom::boolean(false)) {
        stream.close();
    } else if (name == "play" || name == "play2") {
        if (const OwnedText url = machine.toCString(argument)) stream.play(url.get());
    } else if (name == "publish") {
        stream.publish();
    } else if (name == "pause") {
        stream.pause(argument.isUndefined() ? !stream.playback.isPaused() : machine.toBoolean(argument));
    } else if (name == "seek") {
        stream.seek(machine.toNumber(argument));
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

template <auto field>
void set(Ork1NativeCall& call) {
    if (NetStream* stream = netStreamOf(call.thisValue))
        field(*stream) = call.machine().toNumber(call.argument(0));
}

int currentFps(NetStream& stream) {
    return stream.playback.video.currentFps();
}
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

void getInfo(Ork1NativeCall& call, NetStream& stream) {
    Ork1Object* const info = call.machine().newPlainObject();
    if (!info) return;
    for (const auto& [name, value] : stream.info()) info->setNumberMemberByName(name, value);
    call.result = Ork1Atom::rawObject(info);
}

constexpr Ork1NativeMethod kMethods[] = {
    {0, onStream<close>},
    {4, onStream<setBufferTime>},
    {200, bind},
    {202, onStream<command>},
    {300, get<&NetStream::time>},
    {301, get<currentFps>},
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
    {343, onStream<getInfo>},
    {400, get<maxPauseBufferTime>},
    {401, set<maxPauseBufferTime>},
};

}  // namespace

NetStream* netStreamOf(Ork1Atom value) {
    const bool isOne = value.isObject() && value.object()->kind == kNetStreamObject;
    return isOne ? dynamic_cast<NetStream*>(value.object()->ext->nativeObject.get()) : nullptr;
}

extern const Ork1NativeClass netStreamClass;
const Ork1NativeClass netStreamClass{2101, kMethods};
