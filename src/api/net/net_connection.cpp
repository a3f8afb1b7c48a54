#include "api/net/net_connection.h"

#include "api/events/raise.h"
#include "api/net/net_connection.natives.h"

namespace ork2 {

namespace {

class Ork2NetConnection final : public NetConnection {
  public:
    explicit Ork2NetConnection(NetConnectionObject& object)
        : NetConnection(PlayerToplevel::of(&object).player()) {
        object_ = &object;
    }

  private:
    void onStatus(const NetStatus& status) override { object_->dispatchNetStatus(status); }

    Member<NetConnectionObject> object_;
};

}  // namespace

NetEndpointObject::NetEndpointObject(VTable* vtable, ScriptObject* prototype)
    : EventDispatcherObject(vtable, prototype) {
    client = atom();
    codeContext = &PlayerToplevel::of(this).codeContext();
}

void NetEndpointObject::setClient(Atom value) {
    if (value.isNullOrUndefined()) toplevel().throwArgumentError(ErrorId::kInvalidParameter);
    client = value;
}

void NetEndpointObject::dispatchNetStatus(const NetStatus& status) {
    PlayerToplevel& top = PlayerToplevel::of(this);
    isInStatusEvent = true;
    enterScripts(top.vm(), "[netStatus]", codeContext, [&] {
        ScriptObject* const info = top.newObject();
        auto add = [&](const char* name, std::string_view text) {
            if (!text.empty()) info->setAtomProperty(core().internStringUTF8(name)->atom(), top.toAtom(text));
        };
        add("code", status.code);
        add("level", status.level());
        add("description", status.description);
        add("details", status.details);
        dispatchNetStatusEvent(*this, info);
    });
    isInStatusEvent = false;
}

NetConnectionObject::NetConnectionObject(VTable* vtable, ScriptObject* prototype)
    : NetEndpointObject(vtable, prototype) {
    record = gcNew<Ork2NetConnection>(core().gc, 0, *this);
    if (!record) PlayerToplevel::of(this).throwMemoryError();
}

bool NetConnectionNatives::connect(NativeCall& call, NetConnectionObject* self, String* uri, Rest) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    if (self->isInStatusEvent) top.throwArgumentError(ErrorId::kConnectInStatusHandler);
    SecurityContext& caller = top.currentSecurityContext();
    Unwound<std::string> text(uri ? uri->toUTF8() : "");
    self->uri = uri ? uri : top.core().newString("null");
    const AccessStatus access = self->record->connect(uri ? text->c_str() : nullptr, &caller);
    top.throwSecurityError(access, "NetConnection.connect", urlOf(caller), text->c_str());
    return access == AccessStatus::kAllowed;
}

void NetConnectionNatives::close(NativeCall&, NetConnectionObject* self) {
    self->record->close();
}

bool NetConnectionNatives::get_isConnected(NativeCall&, NetConnectionObject* self) {
    return self->record->isConnected();
}

String* NetConnectionNatives::get_uri(NativeCall&, NetConnectionObject* self) {
    return self->uri;
}

Atom NetConnectionNatives::get_client(NativeCall&, NetConnectionObject* self) {
    return self->client;
}

void NetConnectionNatives::set_client(NativeCall&, NetConnectionObject* self, Atom value) {
    self->setClient(value);
}

uint32_t NetConnectionNatives::get_objectEncoding(NativeCall&, NetConnectionObject* self) {
    return self->objectEncoding;
}

void NetConnectionNatives::set_objectEncoding(NativeCall& call, NetConnectionObject* self, uint32_t value) {
    if (value != 0 && value != 3)
        call.toplevel().throwArgumentError(ErrorId::kNotAcceptedValue, "objectEncoding");
    self->objectEncoding = value;
}

}  // namespace ork2
