/*
 * Lets scripts of the first machine exchange calls with other movies, on top of the
 * LocalConnection base. Script calls come in through the method table, fetch or make the native
 * object with connectionOf(), and leave a boolean or a text in call.result. Arguments travel as
 * AMF with the last one first, and call() turns them round before the handler gets them. What the
 * base reports comes back through the overrides of Ork1LocalConnection, which enter the script
 * under a HandlerScope.
 */
#include "net/local/local_connection.h"

#include "net/amf/ork1_reader.h"
#include "net/amf/ork1_writer.h"
#include "player/core/permissions.h"
#include "security/scoped_context.h"
#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"
#include "vm1/requester.h"

// LocalConnection: calls between the movies of all players on this machine.
namespace {

class Ork1LocalConnection final : public LocalConnection, public MadeOnRequest {
  public:
    Ork1LocalConnection(Ork1Object& object, Movie* maker)
        : LocalConnection(object.player(), maker, kWithSandbox), MadeOnRequest(object.player()) {
        object_ = &object;
    }

  private:
    Ork1Machine& machine() const { return *player.ork1; }
    SecurityContext& context() const override { return *object_->securityContext; }

    // The inner block closes the handler's scope first, so the queued scripts do not run inside
    // it. Without an info object no handler is called and the queue is left alone, too.
    void onStatus(bool isSent) override {
        {
            const HandlerScope scope(*object_);
            Ork1Object* const info = machine().newPlainObject();
            if (!info) return;
            info->setStringMemberByName("level", isSent ? "status" : "error");
            machine().callHandler(object_, "onStatus", {Ork1Atom::rawObject(info)});
        }
        player.runQueuedScripts();
    }

    // An empty answer means that the object has no such hook, or that the member is no object; a
    // hook that answers false gives false.
    std::optional<bool> askScript(const char* hook, const std::string& domain) override {
        const HandlerScope scope(*object_);
        Ork1Atom method;
        if (!machine().getMemberByName(object_, hook, &method) || !method.isObject()) return std::nullopt;
        const Ork1Atom argument = machine().text(domain.c_str());
        return machine().toBoolean(machine().callMethod(object_, hook, &argument, 1));
    }

    void call(const std::string& method, std::span<const uint8_t> bytes, AmfDates dates) override {
        {
            const HandlerScope scope(*object_);
            Ork1AmfReader reader(machine(), bytes);
            reader.areDatesCounted = dates == AmfDates::kNumbered;
            CollectedList<AtomMember1> arguments(player.gc);  // as they come: the last first
            // Ends when the bytes are used up, or earlier if the list takes no more. The list
            // stays in scope beside the plain vector until the call is done.
            while (reader.stream.remaining() && arguments.add(reader.readValue())) {
            }
            std::vector<Ork1Atom> inOrder(arguments.begin(), arguments.end());
            std::ranges::reverse(inOrder);
            machine().callByMessage(object_, method, inOrder);
        }
        player.runQueuedScripts();
    }

    Member<Ork1Object> object_;
};

// Asked by connect() and send() before they touch the connection; close() and domain() work
// without it.
bool isRefused(const Ork1NativeCall& call) {
    return call.player.permissions.allowNetworkingMode == Permissions::kNoNetworking;
}

// Made when it is first needed. Null: the object is something else already, or the caller may not speak for
// its movie.
LocalConnection* connectionOf(Ork1NativeCall& call) {
    Ork1Object* const object = call.openThis();
    const SecurityContext *const own = object ? object->securityContext : nullptr, *const asker =
                                                                                       call.asker();
    // Without an asker the trust test is left out; without a context of its own, or with one
    // shared by several, the object gets no connection.
    if (!own || own->isForSeveral() || (asker && !asker->isTrustedBy(*own))) return nullptr;
    if (!object->behind().nativeObject && object->kind == kPlainObject)
        object->ensureExtension().nativeObject =
            gcNew<Ork1LocalConnection>(call.player.gc, 0, *object, Requester(call.player, call.clip).movie());
    // The object's kind stays kPlainObject, so this cast alone tells a connection from other
    // native objects; it gives null for those.
    return dynamic_cast<LocalConnection*>(object->behind().nativeObject.get());
}

// The result is false from the start, so each early return reports a failure. An empty name fails
// as well, though the native object has been made by then.
void connect(Ork1NativeCall& call) {
    call.result = Ork1Atom::boolean(false);
    if (!call.argument(0).isText() || isRefused(call)) return;
    const OwnedText name = call.machine().toCString(call.argument(0));
    LocalConnection* const connection = connectionOf(call);
    if (name && name[0] && connection) call.result = Ork1Atom::boolean(connection->connect(name.get()));
}

void send(Ork1NativeCall& call) {
    call.result = Ork1Atom::boolean(false);
    if (!call.argument(0).isText() || !call.argument(1).isText() || isRefused(call)) return;
    Ork1Machine& machine = call.machine();
    const OwnedText target = machine.toCString(call.argument(0)),
                    method = machine.toCString(call.argument(1));
    LocalConnection* const connection = connectionOf(call);
    if (!target || !method || !connection) return;
    const ExactRights together(call.player, call.asker());
    Ork1AmfWriter writer(machine);
    // The protocol depends on the target and decides how dates are written, so it must be known
    // before the first value is.
    const int protocol = connection->protocolOf(target.get());
    writer.dates = connection->datesFor(protocol);
    // Runs from the last argument down to index 2, behind target and method. With four arguments
    // it writes 3, then 2; with two it writes nothing.
    for (uint32_t i = call.argumentCount; i-- > 2;) writer.writeValue(call.arguments[i]);
    call.result =
        Ork1Atom::boolean(connection->send(target.get(), protocol, method.get(), writer.stream.bytes));
}

void close(Ork1NativeCall& call) {
    LocalConnection* const connection = connectionOf(call);
    call.result = Ork1Atom::boolean(connection && connection->close());
}

// A missing asker is treated like one that uses the exact domain. Without a connection the result
// is not set.
void domain(Ork1NativeCall& call) {
    const SecurityContext* const asker = call.asker();
    LocalConnection* const connection = connectionOf(call);
    if (connection)
        call.result = call.machine().text(connection->domain(!asker || asker->usesExactDomain()).c_str());
}

constexpr Ork1NativeMethod kMethods[] = {{0, connect}, {1, send}, {2, close}, {3, domain}};

}  // namespace

const Ork1NativeClass localConnectionClass{2200, kMethods};
