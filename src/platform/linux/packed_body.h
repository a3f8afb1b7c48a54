#pragma once

#define ZLIB_CONST
#include <zlib.h>

#include <string>
#include <string_view>

namespace host {

// Unpacks the body of a reply that a server has sent as "gzip" or "deflate".
class PackedBody {
  public:
    PackedBody();
    PackedBody(const PackedBody&) = delete;
    ~PackedBody();

    bool isWhole() const { return isWhole_; }
    bool unpack(std::string_view packed, std::string& body);  // false: it is damaged

  private:
    z_stream stream_{};
    bool isWhole_ = true;  // so is one without a byte
};

}  // namespace host
