// A script's connection for bytes of any kind.
#pragma once

#include "api/events/dispatcher.h"
#include "api/utils/data_io.h"
#include "net/io/byte_ring_buffer.h"
#include "net/io/script_socket.h"

namespace ork2 {

// Joins events, the typed reads and writes of DataInput and DataOutput, and the connection of
// ScriptSocket. Reads and writes touch only the two buffers; the private overrides are the
// callbacks that fill them or report a change.
class SocketObject final : public EventDispatcherObject,
                           public DataInput,
                           public DataOutput,
                           public ScriptSocket {
  public:
    SocketObject(VTable* vtable, ScriptObject* prototype);

    DataFormat& dataFormat() override { return format; }
    uint32_t bytesAvailable() const override { return uint32_t(unread_.size()); }
    // Does not check the length: more than bytesAvailable() must lead to throwTooFew() instead.
    void read(std::span<uint8_t> out) override { unread_.read(out); }
    [[noreturn]] void throwTooFew(PlayerToplevel& top) const override;
    void write(std::span<const uint8_t> bytes) override;

    void connectTo(SecurityContext& context, const std::string& host, int32_t port);
    void flush();
    void disconnect();
    void requireConnection() const;  // IOError 2002 without one

    DataFormat format;
    uint32_t timeout = 20000;  // milliseconds

  private:
    const void* scriptObject() const override { return this; }
    void onConnected() override;
    bool hearsFailureAtOnce() const override { return true; }
    void onFailed(bool refused) override;
    void onData(std::span<const uint8_t> bytes) override;
    bool hasRoom() const override;
    void onClosed() override;

    // Reading or connectTo() empties unread_; flush() and disconnect() empty unsent_.
    ByteRingBuffer unread_, unsent_;
    std::string target_;  // as the script has named it
    // Set by connectTo(), read when a refusal is reported.
    Member<SecurityContext> asker_;
};

}  // namespace ork2
