#include "platform/linux/packed_body.h"

namespace host {

PackedBody::PackedBody() {
    constexpr int kEitherHeader = 32;
    inflateInit2(&stream_, MAX_WBITS + kEitherHeader);
}

PackedBody::~PackedBody() {
    inflateEnd(&stream_);
}

// Several packed pieces may follow each other.
bool PackedBody::unpack(std::string_view packed, std::string& body) {
    stream_.next_in = reinterpret_cast<const Bytef*>(packed.data());
    stream_.avail_in = uInt(packed.size());
    do {
        if (isWhole_ && inflateReset(&stream_) != Z_OK) return false;
        Bytef piece[16384];
        stream_.next_out = piece;
        stream_.avail_out = sizeof piece;
        const int status = inflate(&stream_, Z_NO_FLUSH);
        if (status != Z_OK && status != Z_STREAM_END && status != Z_BUF_ERROR) return false;
        isWhole_ = status == Z_STREAM_END;
        body.append(reinterpret_cast<const char*>(piece), sizeof piece - stream_.avail_out);
    } while (stream_.avail_in || (!stream_.avail_out && !isWhole_));
    return true;
}

}  // namespace host
