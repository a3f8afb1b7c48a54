#pragma once

#include <optional>
#include <string>
#include <vector>

#include "foundation/big_endian.h"
#include "net/streaming/net_connection.h"

// Calls of a server behind an HTTP gateway. Those of one frame travel in one packet; headers go with each
// until they are removed. Request and reply have the same form:
//
//     version (2), count (2), headers    name (2 + n), whether it must be understood (1), length (4), value
//     count (2), bodies                  target (2 + n), response (2 + n), length (4), value
class RemotingHttpChannel {
  public:
    explicit RemotingHttpChannel(std::string url) : url_(std::move(url)) {}

    // An empty value removes the header.
    void addHeader(std::string_view name, bool mustUnderstand, std::span<const uint8_t> value);
    void addCall(std::string_view target, uint32_t number,
                 std::span<const uint8_t> arguments);  // 0: no answer
    bool hasCalls() const { return callCount_ != 0; }
    bool isFull() const { return callCount_ == UINT16_MAX; }
    void flush(NetConnection& connection, SecurityContext* context);

  private:
    struct Header {
        std::string name;
        std::vector<uint8_t> content;  // all that follows the name
    };

    const std::string url_;
    std::vector<Header> headers_;
    BigEndianWriter calls_;
    uint16_t callCount_ = 0;
};

// Takes a gateway's reply apart. What is in it reaches the connection's script at once, which may do
// anything.
void readRemotingReply(NetConnection& connection, std::span<const uint8_t> reply);
