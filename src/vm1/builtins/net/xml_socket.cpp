/*
 * Gives scripts a socket for texts that end with a zero byte. The native connect checks port and
 * address, then finds or makes the XmlSocket behind the script object and starts the connection;
 * how that ends is heard later through "onConnect". Arriving bytes gather in received_ until a
 * zero byte completes a message, which goes to "onData". The object's kind tells the natives
 * whether a socket is behind it, so kind and native object have to be set together.
 */
#include <algorithm>
#include <string>

#include "foundation/host_name.h"
#include "foundation/strings/utf.h"
#include "net/io/loaded_text.h"
#include "net/io/script_socket.h"
#include "player/core/messages.h"
#include "player/core/script_run.h"
#include "security/navigation.h"
#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"
#include "vm1/requester.h"

// XMLSocket: texts to and from a server, each ended by a zero byte.
namespace {

constexpr int32_t kLastPort = 65535;

// Goes with its script object.
class XmlSocket final : public GCFinalizable, public ScriptSocket, public MadeOnRequest {
  public:
    XmlSocket(Ork1Object& object, Movie* maker)
        : ScriptSocket(object.player(), maker), MadeOnRequest(object.player()) {
        object_ = object.weakClipHandle();
    }

    // A connection that is asked for while another is on the way has only the time that is left of that.
    void connect(SecurityContext& asker, SecurityContext& listener, const std::string& host, int32_t port,
                 uint32_t timeout) {
        // Read before the base class starts anew. With 3000 left of an attempt under way, a new
        // request for 20000 gets 3000; on a closed or connected socket it gets its own timeout.
        const int32_t left = std::max(timeLeft(), 0);
        const bool waits = isOpen() && !isConnected();
        // The rest of an earlier connection must not become the start of a new message.
        received_.clear();
        ScriptSocket::connect(asker, listener, host, port, waits ? left : usableTimeout(timeout));
    }

  private:
    // Does nothing once the script object is gone. Scripts that the handler has queued run before
    // this returns.
    void tell(const char* handler, std::initializer_list<Ork1Atom> arguments = {}) {
        Ork1Object* const object = object_->resolve(true);
        if (!object) return;
        Player& player = object->player();
        player.ork1->callHandler(object, handler, arguments);
        player.runQueuedScripts();
    }
    const void* scriptObject() const override { return object_->resolve(true); }
    void onConnected() override { tell("onConnect", {Ork1Atom::boolean(true)}); }
    void onFailed(bool) override { tell("onConnect", {Ork1Atom::boolean(false)}); }
    void onClosed() override { tell("onClose"); }

    // Messages need not match the pieces that arrive: "ab", zero, "cd" delivers "ab" and keeps
    // "cd"; a following "e", zero delivers "cde". Two zero bytes in a row deliver an empty
    // message.
    void onData(std::span<const uint8_t> bytes) override {
        constexpr size_t kLongestMessage = 64 << 20;
        const uint32_t attempt = this->attempt();
        // A handler may close the socket or connect again; when the attempt is another one, the
        // remaining bytes belong to the past and are dropped.
        while (!bytes.empty() && attempt == this->attempt()) {
            const auto end = std::ranges::find(bytes, 0);
            received_.append(bytes.begin(), end);
            if (end == bytes.end()) break;
            bytes = bytes.subspan(size_t(end - bytes.begin()) + 1);
            // received_ is emptied before the script runs, so a handler that starts a new
            // connection finds nothing left in it.
            deliver(std::exchange(received_, {}));
        }
        // This measures the unfinished rest: up to 67108864 bytes may wait for their zero byte.
        if (received_.size() <= kLongestMessage) return;
        close();  // this is no message
        received_ = {};
        // Called by hand, so that the script hears "onClose" for this end too.
        onClosed();
    }

    void deliver(std::string message) {
        Ork1Object* const object = object_->resolve(true);
        if (!object) return;
        Ork1Machine& machine = *object->player().ork1;
        const int32_t version = versionOf(*object);
        // Below version 6 the bytes are passed on without decoding, and an empty message arrives
        // as undefined; from 6 on it is an empty string.
        if (version >= 6) message = decodeLoadedText(message, machine.player.scriptRun.useCodepage);
        tell("onData", {message.empty() && version < 6 ? Ork1Atom::undefined()
                                                       : machine.text(message.c_str(), version)});
    }

    static int32_t versionOf(const Ork1Object& object) {
        const SecurityContext* const context = object.securityContext;
        return context ? context->version : object.player().movieVersion();
    }

    Member<ClipHandle> object_;
    std::string received_;  // of a message that is not whole
};

// The kind has to be checked before the cast, as other kinds may keep another type of native
// object.
XmlSocket* socketOf(Ork1Object* object) {
    const bool isOne = object && object->kind == kXmlSocketObject;
    return isOne ? static_cast<XmlSocket*>(object->behind().nativeObject.get()) : nullptr;
}

// Null for an object that already is something else or has a native object: that one must not be
// replaced.
XmlSocket* makeSocket(Ork1Object& object, Movie* maker) {
    if (object.kind != kPlainObject || object.behind().nativeObject) return nullptr;
    auto* const socket = gcNew<XmlSocket>(object.player().gc, 0, object, maker);
    object.ensureExtension().nativeObject = socket;
    object.kind = kXmlSocketObject;
    return socket;
}

// A member of -1 becomes 0xFFFFFFFF and so means the same as no member.
uint32_t timeoutOf(Ork1Machine& machine, Ork1Object& object) {
    constexpr uint32_t kNone = 0xFFFFFFFF;
    Ork1Atom value;
    return machine.getMemberByName(&object, "timeout", &value) ? uint32_t(machine.toInt32(value)) : kNone;
}

void connect(Ork1NativeCall& call) {
    Ork1Object* const object = call.openThis();
    if (!object || call.argumentCount != 2) return;
    Ork1Machine& machine = call.machine();
    // From here on each early return reports false; with a wrong number of arguments the result is
    // not set at all.
    call.result = Ork1Atom::boolean(false);
    const int32_t port = machine.toInt32(call.arguments[1]);
    // 65535 still passes, 65536 is logged and refused.
    if (port > kLastPort)
        return call.player.logMessage(Player::kError, Message::kUnusablePort, std::to_string(port).c_str());
    SecurityContext* const context = call.asker();
    if (!context) return;

    const Ork1Atom given = call.arguments[0].plain();
    const OwnedText text = given.isNull() || given.isUndefined() ? nullptr : machine.toCString(given);
    std::string host = text ? text.get() : "";
    // Null, undefined and an empty text all mean the host of the asking movie.
    if (host.empty()) host = ScriptSocket::hostOfMovie(*context);
    if (checkUrlNavigation(("http://" + host).c_str(), *context, call.player, NavigationKind::kData) !=
        AccessStatus::kAllowed) {
        return;
    }
    const uint32_t timeout = timeoutOf(machine, *object);
    // Looked up after the conversions above, since these can run scripts that change the object.
    XmlSocket* const known = socketOf(object);
    XmlSocket* const socket = known ? known : makeSocket(*object, Requester(call.player, call.clip).movie());
    if (!socket) return;
    socket->connect(*context, *object->securityContext, host, port, timeout);
    // True says that the attempt was begun, not that there is a connection.
    call.result = Ork1Atom::boolean(true);
}

// Joins its arguments without separators into one message: "a" and "b" go out as three bytes, the
// last one zero. An argument that gives no text ends the joining, and what was joined before it is
// still sent.
void send(Ork1NativeCall& call) {
    constexpr uint8_t kEnd = 0;
    XmlSocket* const socket = socketOf(call.thisObject());
    if (!socket) return;
    Ork1Machine& machine = call.machine();
    std::string message;
    for (const Ork1Atom& argument : std::span(call.arguments, call.argumentCount)) {
        OwnedText text = machine.toCString(argument);
        if (text && machine.version() > 5 && call.player.scriptRun.useCodepage)
            text = convertFromUtf8(text.get(), kEncodingSystemScript);
        if (!text) break;
        message += text.get();
    }
    message += char(kEnd);
    socket->send({reinterpret_cast<const uint8_t*>(message.data()), message.size()});
}

void close(Ork1NativeCall& call) {
    XmlSocket* const socket = socketOf(call.thisObject());
    if (!socket) return;
    // An attempt still on the way is given up instead of closed.
    if (socket->isConnected()) {
        socket->close();
    } else {
        socket->giveUp();
    }
}

constexpr Ork1NativeMethod kMethods[] = {{0, connect}, {1, send}, {2, close}};

}  // namespace

const Ork1NativeClass xmlSocketClass{400, kMethods};
