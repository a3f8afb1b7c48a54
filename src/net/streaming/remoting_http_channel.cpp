/*
 * Gathers calls and headers into one binary packet, posts it, and takes the reply apart. addCall()
 * appends finished bodies to calls_; flush() puts the version and the headers before them and
 * submits a request whose RemotingReply collects the answer. Once that has ended well, a
 * ReplyReader hands first the headers and then the bodies to the connection, which tells how many
 * bytes a value took, so that the next one can be found. A call's number links both directions: it
 * goes out as "/5" and comes back in the target, as in "/5/onResult".
 */
#include "net/streaming/remoting_http_channel.h"

#include <algorithm>
#include <charconv>

#include "foundation/strings/byte_text.h"
#include "net/amf/stream.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/core/url_request.h"

namespace {

// Of one request. The answers come also when the connection has closed meanwhile.
class RemotingReply final : public LoadTarget {
  public:
    RemotingReply(NetConnection& connection, SecurityContext* context, std::string url)
        : LoadTarget(connection.player.gc, NavigationKind::kData, true), url_(std::move(url)) {
        connection_ = &connection;
        context_ = context;
    }

    // Nothing is reported for content below version 7, or when there is no context.
    void onRefused(Refusal) override {
        constexpr int32_t kFirstVersionThatIsTold = 7;
        if (context_ && context_->version >= kFirstVersionThatIsTold) {
            connection_->reportRemoting(
                {.code = "NetConnection.Call.Prohibited", .rule = NetStatus::Level::kError});
        }
    }
    bool onProgress(const uint8_t* data, uint32_t count) override {
        constexpr size_t kLongestReply = 256 << 20;
        reply_.insert(reply_.end(), data, data + count);
        // A reply of exactly 268435456 bytes still passes. One byte more is reported as a failed
        // call at once, and the return value is then false.
        if (reply_.size() > kLongestReply) onEnd(false);
        return reply_.size() <= kLongestReply;
    }
    void onEnd(bool success) override {
        if (success) return readRemotingReply(*connection_, reply_);
        // A status of 404 gives "HTTP: Status 404"; a status of 0 gives "HTTP: Failed".
        const std::string reason = statusCode ? "Status " + std::to_string(statusCode) : "Failed";
        connection_->reportRemoting({"NetConnection.Call.Failed", "HTTP: " + reason, url_});
    }

  private:
    Member<NetConnection> connection_;
    Member<SecurityContext> context_;
    const std::string url_;
    std::vector<uint8_t> reply_;
};

// Ids of calls whose bodies have come; their responders go after the packet.
class ReplyReader {
  public:
    ReplyReader(NetConnection& connection, std::span<const uint8_t> reply)
        : connection_(connection), in_(reply) {}

    void read() {
        constexpr size_t kShortest = 7;
        // Replies of fewer than 7 bytes are dropped without a report.
        if (in_.remaining() < kShortest || connection_.player.playback.badContent) return;
        if (in_.readU16() > connection_.objectEncoding()) {
            return connection_.reportRemoting(
                {.code = "NetConnection.Call.BadVersion", .rule = NetStatus::Level::kError});
        }
        // A count that is higher than what the data holds ends with the data. When a header fails,
        // no body is read.
        for (uint16_t left = in_.readU16(); left && in_.remaining(); --left) {
            if (!readHeader()) return;
        }
        for (uint16_t left = in_.readU16(); left && in_.remaining() && readBody(); --left) continue;
        // The responders stay until the last body is done, so two bodies for the same call both
        // find theirs.
        for (const uint32_t number : answered_) connection_.takeResponder(number);
    }

  private:
    bool readHeader() {
        const std::string_view name = in_.readString();
        const bool mustBeUnderstood = in_.readU8();
        in_.skip(4);  // the value tells its own length
        if (in_.failed()) return false;
        // The value is read through a copy of the reader. in_ itself stays in front of it until
        // byteCount tells how far to skip; 0 ends the reading, as the next header could not be
        // found.
        const NetConnection::Taken taken =
            connection_.takeRemoting({.path = "", .method = name, .values = AmfDataReader(in_).readRest()});
        if (!taken.byteCount) return false;
        in_.skip(uint32_t(taken.byteCount));
        if (taken.isHandled || !mustBeUnderstood) return true;
        connection_.reportRemoting({.code = "Client.Header.MustUnderstand",
                                    .description = std::string(name),
                                    .rule = NetStatus::Level::kError});
        return false;
    }

    bool readBody() {
        const std::string_view target = in_.readString();
        in_.readString();  // whom to answer: nobody
        in_.skip(4);
        NetConnection::Taken taken;
        if (!in_.failed()) {
            const size_t slash = target.rfind('/');
            const bool hasPath = slash != target.npos;
            // "/5/onResult" gives the path "/5" and the method "onResult"; "/onResult" gives "/"
            // and "onResult"; "onResult" has an empty path.
            const std::string_view path = !hasPath ? "" : slash ? target.substr(0, slash) : "/";
            taken = connection_.takeRemoting({.path = path,
                                              .method = target.substr(hasPath ? slash + 1 : 0),
                                              .responder = findResponder(path),
                                              .values = AmfDataReader(in_).readRest(),
                                              .isBody = true});
        }
        // Also reached when the head of the body was cut off; the connection has not been asked
        // then.
        if (!taken.byteCount) {
            connection_.reportRemoting({.code = "Client.Data.UnderFlow", .rule = NetStatus::Level::kError});
            return false;
        }
        in_.skip(uint32_t(taken.byteCount));
        return true;
    }

    CallResponder* findResponder(std::string_view path) {
        const std::string_view last = path.substr(std::min(path.rfind('/') + 1, path.size()));
        uint32_t number = 0;
        std::from_chars(last.data(), last.data() + last.size(), number);
        // The path "/5" gives 5. With no digits, or a number too large for 32 bits, from_chars
        // leaves the 0, which means that nobody waits. "5" without its slash is no answer either.
        if (!path.starts_with('/') || !number) return nullptr;
        answered_.push_back(number);
        return connection_.findResponder(number);
    }

    NetConnection& connection_;
    AmfDataReader in_;
    std::vector<uint32_t> answered_;
};

}  // namespace

void readRemotingReply(NetConnection& connection, std::span<const uint8_t> reply) {
    ReplyReader(connection, reply).read();
}

void RemotingHttpChannel::addHeader(std::string_view name, bool mustUnderstand,
                                    std::span<const uint8_t> value) {
    // The name is cut before the search, so that an overlong name finds the entry that it made
    // earlier.
    const std::string text(name.substr(0, kAmfLongestShortString));
    const auto old = std::ranges::find_if(
        headers_, [&](const Header& header) { return equalsNoCase(header.name.c_str(), text.c_str()); });
    if (value.empty()) {
        if (old != headers_.end()) headers_.erase(old);
        return;
    }
    // Kept ready for the packet: a value of 3 bytes becomes 8, which are the flag, four bytes of
    // length and the value.
    BigEndianWriter content;
    content.writeU8(mustUnderstand);
    content.writeU32(uint32_t(value.size()));
    content.writeBytes(value);
    Header header{text, std::move(content.bytes)};
    // A name that differs just in case replaces the old entry in its place. New ones stop at
    // 65535, because the packet counts its headers in 16 bits.
    if (old != headers_.end()) {
        *old = std::move(header);
    } else if (headers_.size() < 0xFFFF) {
        headers_.push_back(std::move(header));
    }
}

// isFull() must be false before this: the count has 16 bits, and after 65535 it would return to 0,
// which flush() takes for no calls. Number 5 is written as the response "/5", number 0 as "/".
void RemotingHttpChannel::addCall(std::string_view target, uint32_t number,
                                  std::span<const uint8_t> arguments) {
    AmfDataWriter call;
    call.writeString(target);
    call.writeString("/" + (number ? std::to_string(number) : ""));
    call.writeU32(uint32_t(arguments.size()));
    call.writeBytes(arguments);
    calls_.writeBytes(call.bytes);
    ++callCount_;
}

void RemotingHttpChannel::flush(NetConnection& connection, SecurityContext* context) {
    // Headers alone send nothing; they wait for the first call.
    if (!callCount_) return;
    AmfDataWriter packet;
    packet.writeU16(uint16_t(connection.objectEncoding()));
    packet.writeU16(uint16_t(headers_.size()));
    for (const Header& header : headers_) {
        packet.writeString(header.name);
        packet.writeBytes(header.content);
    }
    // Count and bodies are emptied together, so the next packet starts afresh, while headers_
    // stays for it.
    packet.writeU16(std::exchange(callCount_, 0));
    packet.writeBytes(std::exchange(calls_.bytes, {}));

    auto request = std::make_unique<UrlRequest>(connection.player, context);
    request->url.assign(url_.c_str());
    request->sendsMessages = true;
    request->setPostData(packet.bytes);
    // The reply gets its own copy of the address and refers to nothing in this channel.
    request->loadTarget = std::make_unique<RemotingReply>(connection, context, url_);
    connection.player.submitRequest(request.release());
}
