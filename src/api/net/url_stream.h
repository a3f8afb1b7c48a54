// The bytes of a load, to be read while they arrive.
#pragma once

#include "api/events/dispatcher.h"
#include "api/utils/data_io.h"
#include "net/io/byte_ring_buffer.h"

namespace ork2 {

class URLStreamObject final : public EventDispatcherObject, public DataInput {
  public:
    URLStreamObject(VTable* vtable, ScriptObject* prototype) : EventDispatcherObject(vtable, prototype) {
        captureCreationStack();
    }

    DataFormat& dataFormat() override { return format; }
    uint32_t bytesAvailable() const override { return uint32_t(unread.size()); }
    void read(std::span<uint8_t> out) override { unread.read(out); }
    std::span<const uint8_t> window() const override { return unread.readableSpans().first; }
    void skip(uint32_t count) override { unread.consume(count); }

    URLStreamObject& opened();  // itself; IOError 2029 unless it is open
    void close();

    DataFormat format;
    ByteRingBuffer unread;
    bool isOpen = false;      // also after the end of the load
    uint32_t generation = 0;  // a load of an earlier one is no longer wanted
};

}  // namespace ork2
