#include "security/scoped_context.h"
#include "vm1/builtins/native_call.h"
#include "vm1/builtins/net/streams.h"
#include "vm1/ork1_machine.h"

// NetConnection: where streams get their media from.
namespace {

class Ork1NetConnection final : public NetConnection {
  public:
    explicit Ork1NetConnection(Ork1Object& object) : NetConnection(object.player()) { object_ = &object; }

  private:
    void onStatus(const NetStatus& status) override { sendStatusEvent(*object_, status); }

    Member<Ork1Object> object_;
};

void showState(Ork1Atom object) {
    object.object()->setBooleanMemberByName("isConnected", netConnectionOf(object)->isConnected());
}

void bind(Ork1NativeCall& call) {
    Ork1Object* const object = call.argument(0).isObject() ? call.arguments[0].object() : nullptr;
    if (!object || object->kind != kPlainObject || object->ext->nativeObject) return;
    object->ensureExtension().nativeObject = gcNew<Ork1NetConnection>(call.player.gc, 0, *object);
    object->kind = kNetConnectionObject;
    if (object->ext->nativeObject) showState(call.arguments[0]);
}

void connect(Ork1NativeCall& call) {
    NetConnection* const connection = netConnectionOf(call.thisValue);
    if (!connection) return;
    const bool hasUri = !call.argument(0).isNull() && !call.argument(0).isUndefined();
    const OwnedText uri = call.machine().toCString(call.argument(0));
    if (!uri) return;
    call.thisValue.object()->setStringMemberByName("uri", uri.get());
    const AccessStatus access =
        connection->connect(hasUri ? uri.get() : nullptr, call.player.currentGlobalContext());
    showState(call.thisValue);
    call.result = Ork1Atom::boolean(access == AccessStatus::kAllowed);
}

void close(Ork1NativeCall& call) {
    NetConnection* const connection = netConnectionOf(call.thisValue);
    if (!connection) return;
    connection->close();
    showState(call.thisValue);
}

constexpr Ork1NativeMethod kMethods[] = {{0, connect}, {1, close}, {200, bind}};

}  // namespace

Ork1Object* findSystemObject(Ork1Machine& machine) {
    Ork1Object* const global = machine.getGlobalObject(true);
    Ork1Atom system;
    return global && machine.getMemberByName(global, "System", &system) && system.isObject() ? system.object()
                                                                                             : global;
}

NetConnection* netConnectionOf(Ork1Atom value) {
    const bool isOne = value.isObject() && value.object()->kind == kNetConnectionObject;
    return isOne ? dynamic_cast<NetConnection*>(value.object()->ext->nativeObject.get()) : nullptr;
}

void sendStatusEvent(Ork1Object& object, const NetStatus& status) {
    Player& player = object.player();
    Ork1Machine& machine = *player.ork1;
    {
        const SecurityContextScope rights(player, object.effectiveContext());
        Ork1Object* const info = machine.newPlainObject();
        if (!info) return;
        info->setStringMemberByName("code", status.code.c_str());
        info->setStringMemberByName("level", status.level());
        if (!status.description.empty())
            info->setStringMemberByName("description", status.description.c_str());
        if (!status.details.empty()) info->setStringMemberByName("details", status.details.c_str());

        Ork1Atom handler;
        const bool isHeard = machine.getMemberByName(&object, "onStatus", &handler) && handler.isObject();
        Ork1Object* const listener = isHeard            ? &object
                                     : status.isError() ? findSystemObject(machine)
                                                        : nullptr;
        if (listener) machine.callHandler(listener, "onStatus", {Ork1Atom::rawObject(info)});
    }
    player.runQueuedScripts();
}

extern const Ork1NativeClass netConnectionClass;
const Ork1NativeClass netConnectionClass{2100, kMethods};
