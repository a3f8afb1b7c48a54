#pragma once

#include <cstdint>
#include <span>

// A road for the bytes of a connection. The calls of one thread block until another closes it.
class Transport {
  public:
    virtual ~Transport() = default;

    virtual bool send(std::span<const uint8_t> bytes) = 0;  // all of them; false: the road has ended
    virtual size_t receive(std::span<uint8_t> buffer) = 0;  // at least one byte; 0: the road has ended
    // On any thread, while it stands: the rest need not wait for the line any more.
    virtual void handOver() {}
    // After the last send(): all of it arrives if receive() goes on until the other side ends, too.
    virtual void endSending() = 0;
    virtual void close() = 0;  // at any time; wakes those that wait
};
