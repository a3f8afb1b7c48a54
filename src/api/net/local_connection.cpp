/*
 * Lets a script call methods of a client object in another connection by connection name. The
 * native methods check the player's networking permission or their arguments, then pass the work
 * to the object's record. An outgoing call has its arguments written last first; an incoming one
 * enters through `call`, and `callClient` reads them and puts them back in order. Calls run in
 * `clientContext`, while access questions use the context of the code that made the object, so the
 * two must stay apart once a client is set.
 */
#include "api/net/local_connection.h"

#include "api/events/raise.h"
#include "api/net/local_connection.natives.h"
#include "api/net/net_connection.h"
#include "net/amf/ork2_reader.h"
#include "net/amf/ork2_writer.h"
#include "player/core/permissions.h"
#include "player/core/player.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/classes/heap_scratch.h"

namespace ork2 {
namespace {

class Ork2LocalConnection final : public LocalConnection {
  public:
    explicit Ork2LocalConnection(LocalConnectionObject& object)
        : LocalConnection(PlayerToplevel::of(&object).player(), object.codeContext->movie, kNewest) {
        object_ = &object;
    }

  private:
    PlayerToplevel& top() const { return PlayerToplevel::of(object_); }
    SecurityContext& context() const override { return *object_->codeContext->securityContext; }

    void onStatus(bool isSent) override {
        dispatchStatusEvent(*object_, nullptr, isSent ? "status" : "error");
    }

    // An error in the method is a refusal.
    std::optional<bool> askScript(const char* hook, const std::string& domain) override {
        // Stays empty when the client has no member of this name, so the caller can tell "no hook"
        // from a refusal.
        std::optional<bool> answer;
        const bool worked = enterScripts(top().vm(), "[localConnection]", object_->clientContext, [&] {
            if (memberOfClient(top(), object_->client, hook).isNullOrUndefined()) return;
            const CallForTaker forClient(top().core(), contextForClient(object_->client));
            // Set before the hook runs: once a hook is found, the answer is never empty again,
            // even if the call does not finish.
            answer = false;
            String* const name = top().core().internStringUTF8(hook);
            answer = OrkCore::boolean(top().callMethod(object_->client, name, std::string_view(domain)));
        });
        return worked ? answer : std::optional(false);
    }

    void call(const std::string& method, std::span<const uint8_t> bytes, AmfDates dates) override {
        enterScripts(top().vm(), "[localConnection]", object_->clientContext, [&] {
            // The error is caught inside the script entry, because it is needed afterwards as the
            // content of the async error event, together with the method's name.
            Exception* const error =
                tryScript(top().core(), Catch::kSwallow, [&] { callClient(method, bytes, dates); });
            if (error) dispatchAsyncErrorEvent(*object_, method, error->atom);
        });
    }

    void callClient(const std::string& method, std::span<const uint8_t> bytes, AmfDates dates) {
        ArrayObject* const arguments = ArrayObject::make(top());  // as they come: the last first
        Unwound<AmfReader> reader(top(), bytes);
        // The sender chose how dates are written by the protocol in use, so the reader has to
        // follow the same choice.
        reader->areDatesCounted = dates == AmfDates::kNumbered;
        reader->readsAllVersions = true;
        while (reader->bytesAvailable()) arguments->push(reader->readAmf0());
        const uint32_t count = arguments->length();
        // One slot more than the arguments, since slot 0 holds the receiver.
        const HeapScratch<Atom> argv(top().gc(), count + 1);
        if (argv.empty()) top().throwMemoryError();
        argv[0] = object_->client;
        // Turns the order round. With count 3 the array holds c, b, a: i = 0 puts c into argv[3],
        // and i = 2 puts a into argv[1]. Slot 0 is never touched, as i stays below count.
        for (uint32_t i = 0; i < count; ++i) argv[count - i] = arguments->_getUintProperty(i);
        const CallForTaker forClient(top().core(), contextForClient(object_->client));
        // The count leaves out the receiver in slot 0.
        top().callPublicProperty(top().core().internStringUTF8(method), int32_t(count), argv.data());
    }

    Member<LocalConnectionObject> object_;
};

void checkNetworking(PlayerToplevel& top, const char* operation) {
    if (top.player().permissions.allowNetworkingMode == Permissions::kNoNetworking)
        top.throwSecurityError(AccessStatus::kNetworkingDisabled, operation,
                               urlOf(top.currentSecurityContext()), "");
}

// Null and empty text throw different errors, both naming the parameter; what returns is never
// empty.
std::string nameOf(PlayerToplevel& top, const String* value, const char* parameter) {
    top.checkNullArgument(value, parameter);
    if (value->empty()) top.throwArgumentError(ErrorId::kEmptyParameter, parameter);
    return value->toUTF8();
}

}  // namespace

LocalConnectionObject::LocalConnectionObject(VTable* vtable, ScriptObject* prototype)
    : EventDispatcherObject(vtable, prototype) {
    // Until a script sets another client, the connection object is its own client and its own
    // methods are the ones called.
    client = atom();
    codeContext = clientContext = &PlayerToplevel::of(this).contextForLater();
    // Must come after the contexts, because the record's constructor reads the movie from
    // `codeContext`.
    record = gcNew<Ork2LocalConnection>(core().gc, 0, *this);
    if (!record) PlayerToplevel::of(this).throwMemoryError();
}

void LocalConnectionNatives::connect(NativeCall& call, LocalConnectionObject* self, String* name) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    checkNetworking(top, "LocalConnection.connect");
    Unwound<std::string> text(nameOf(top, name, "connectionName"));
    // `send` makes no such check, so a target name may hold a colon although a name to connect
    // under may not.
    if (text->find(':') != text->npos) top.throwArgumentError(ErrorId::kInvalidParameter);
    if (!self->record->connect(*text)) top.throwArgumentError(ErrorId::kAlreadyConnected);
}

void LocalConnectionNatives::send(NativeCall& call, LocalConnectionObject* self, String* name, String* method,
                                  Rest arguments) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    checkNetworking(top, "LocalConnection.send");
    Unwound<std::string> target(nameOf(top, name, "connectionName"));
    Unwound<std::string> called(nameOf(top, method, "methodName"));
    if (LocalConnection::isReservedMethod(*called)) top.throwArgumentError(ErrorId::kInvalidParameter);
    // Asked before anything is written: the AMF version, the form of dates and the sending itself
    // all depend on this one answer.
    const int protocol = self->record->protocolOf(*target);
    Unwound<AmfWriter> writer(top, DataFormat::kAmf0), inAmf3(top, DataFormat::kAmf3);
    if (protocol >= LocalConnection::kNewest) writer->inAmf3 = &*inAmf3;  // else the first machine listens
    writer->dates = self->record->datesFor(protocol);
    // From the last to the first, as `callClient` expects. For three arguments i is 2, 1, 0; for
    // none the test sees 0 and the loop ends at once.
    for (size_t i = arguments.size(); i--;) writer->writeValue(arguments[i]);
    if (!self->record->send(*target, protocol, *called, writer->stream.bytes))
        top.throwArgumentError(ErrorId::kArgumentsTooLarge);
}

void LocalConnectionNatives::close(NativeCall& call, LocalConnectionObject* self) {
    if (!self->record->close()) call.toplevel().throwArgumentError(ErrorId::kCloseNotConnected);
}

String* LocalConnectionNatives::domain(NativeCall& call, LocalConnectionObject* self) {
    Unwound<std::string> text(self->record->domain(true));
    return call.core.newString(*text);
}

Atom LocalConnectionNatives::get_client(NativeCall&, LocalConnectionObject* self) {
    return self->client;
}

void LocalConnectionNatives::set_client(NativeCall& call, LocalConnectionObject* self, Atom value) {
    if (value.isNullOrUndefined()) call.toplevel().throwArgumentError(ErrorId::kInvalidParameter);
    self->client = value;
    // The client and its context change together; the null check above comes first, so a refused
    // value leaves both as they were.
    self->clientContext = &contextWithSetter(PlayerToplevel::of(call), *self->codeContext);
}

}  // namespace ork2
