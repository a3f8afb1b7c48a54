/*
 * Moves bytes between a script and a network connection through two buffers, one for what has
 * arrived and is still unread, one for what is written and not yet sent. Writes gather in the
 * second until flush() hands them to send(); arriving bytes go into the first through onData(),
 * and an event then tells the script. The native connect makes all its checks before connectTo()
 * ends the old connection, so a call that throws there leaves that one as it was. Losing the
 * connection drops what is unsent but keeps what is unread.
 */
#include "api/net/socket.h"

#include "api/events/raise.h"
#include "api/integration/toplevel.h"
#include "api/net/socket.natives.h"
#include "foundation/host_name.h"
#include "player/core/player.h"
#include "security/navigation.h"
#include "vm2/exec/exception.h"

namespace ork2 {
namespace {

constexpr int32_t kLastPort = 65535;

}  // namespace

SocketObject::SocketObject(VTable* vtable, ScriptObject* prototype)
    : EventDispatcherObject(vtable, prototype),
      ScriptSocket(PlayerToplevel::of(this).player(), &PlayerToplevel::of(this).currentMovie()) {
    captureCreationStack();
}

void SocketObject::requireConnection() const {
    if (!isConnected()) PlayerToplevel::of(this).throwIOError(ErrorId::kInvalidSocket);
}

// What has arrived before the end can still be read.
void SocketObject::throwTooFew(PlayerToplevel& top) const {
    // With 3 bytes left, a read of 4 gives the end-of-file error whether or not the connection
    // still stands; only an empty buffer lets the missing connection be named.
    if (!unread_.size()) requireConnection();
    top.throwEOFError();
}

void SocketObject::write(std::span<const uint8_t> bytes) {
    requireConnection();
    if (!unsent_.append(bytes)) PlayerToplevel::of(this).throwMemoryError();
}

void SocketObject::flush() {
    requireConnection();
    // The ring may wrap round its end, so its content comes in two spans, and sending them in this
    // order keeps the bytes in the order they were written.
    const auto [first, second] = unsent_.readableSpans();
    send(first);
    send(second);
    unsent_ = {};
}

void SocketObject::connectTo(SecurityContext& context, const std::string& host, int32_t port) {
    // The unread bytes go too, unlike in a plain disconnect(), so bytes of two connections never
    // mix. The asker and the target are set before connect() because onFailed() needs both for its
    // error text.
    disconnect();
    unread_ = {};
    asker_ = &context;
    target_ = host + ':' + std::to_string(port);
    connect(context, context, host, port, usableTimeout(uint32_t(timeout)));
}

void SocketObject::disconnect() {
    close();
    unsent_ = {};
}

// --- Events. The object stays alive meanwhile: it is on the stack.

void SocketObject::onConnected() {
    dispatchEventOfType(*this, PlayerVmCore::of(core()).name<"connect">());
}

void SocketObject::onFailed(bool refused) {
    // Cleared before the event goes out: a listener may connect again at once, and a later
    // disconnect() would close its new connection. onClosed() keeps the same order.
    disconnect();
    if (refused) {
        dispatchSecurityErrorEvent(*this, ErrorId::kSandboxLoadData, urlOf(*asker_), target_.c_str());
    } else {
        dispatchIOErrorEvent(*this, ErrorId::kSocketFailed);
    }
}

void SocketObject::onData(std::span<const uint8_t> bytes) {
    // A stream with a gap in it is of no use to the script, so bytes that cannot be stored end the
    // connection.
    if (!unread_.append(bytes)) {
        disconnect();
        return dispatchIOErrorEvent(*this, ErrorId::kSocketFailed);
    }
    dispatchProgressEvent(*this, PlayerVmCore::of(core()).name<"socketData">(), int64_t(bytes.size()), 0);
}

bool SocketObject::hasRoom() const {
    // 268,435,456 bytes. onData() does not test this, so a delivery that begins below the limit
    // may end above it.
    constexpr size_t kMostUnread = 256 << 20;
    return unread_.size() < kMostUnread;
}

void SocketObject::onClosed() {
    disconnect();
    dispatchEventOfType(*this, PlayerVmCore::of(core()).name<"close">());
}

// --- Natives

void SocketNatives::connect(NativeCall& call, SocketObject* self, String* host, int32_t port) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    if (port < 1 || port > kLastPort) top.throwRangeError(ErrorId::kInvalidPort);
    SecurityContext& context = askerOf(call);
    if (context.sandboxType() == DomainRecord::kLocalWithFile) top.throwSecurityError(ErrorId::kLocalSocket);
    // A null or empty host stands for the host of the movie that asks.
    Unwound<std::string> name(host && host->length() ? host->toUTF8() : ScriptSocket::hostOfMovie(context));
    if (name->empty()) top.throwIOError(ErrorId::kSocketConnectFailed);
    // Built for the access check and its error text; the connection itself gets the bare name and
    // the port.
    Unwound<std::string> url("http://" + *name);
    const AccessStatus status =
        checkUrlNavigation(url->c_str(), context, top.player(), NavigationKind::kData);
    top.throwSecurityError(status, "Socket.connect", urlOf(context), url->c_str());
    self->connectTo(context, *name, port);
}

void SocketNatives::flush(NativeCall&, SocketObject* self) {
    self->flush();
}

void SocketNatives::close(NativeCall& call, SocketObject* self) {
    if (!self->isOpen()) PlayerToplevel::of(call).throwIOError(ErrorId::kInvalidSocket);
    self->disconnect();
}

bool SocketNatives::get_connected(NativeCall&, SocketObject* self) {
    return self->isConnected();
}

uint32_t SocketNatives::get_timeout(NativeCall&, SocketObject* self) {
    return self->timeout;
}

void SocketNatives::set_timeout(NativeCall&, SocketObject* self, uint32_t value) {
    self->timeout = value;
}

DATA_FORMAT_NATIVES(SocketNatives, SocketObject, self->format)
DATA_INPUT_NATIVES(SocketNatives, SocketObject, *self)
DATA_OUTPUT_NATIVES(SocketNatives, SocketObject, *self)

}  // namespace ork2
