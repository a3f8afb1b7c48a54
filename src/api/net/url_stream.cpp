/*
 * Loads an address into a buffer that a script can read while the bytes arrive.
 * URLStreamNatives::load() ends the earlier load, has the request built and checked, and gives it
 * a StreamTarget, whose callbacks fill the buffer and dispatch the events. close() raises the
 * stream's generation, and a target whose own number no longer matches leaves the stream alone.
 * With a digest the bytes gather in the target instead, and reach the buffer only once the whole
 * message has been verified at the end.
 */
#include "api/net/url_stream.h"

#include "api/events/raise.h"
#include "api/integration/toplevel.h"
#include "api/net/url_request.h"
#include "api/net/url_stream.natives.h"
#include "api/utils/byte_array.h"
#include "net/io/loaded_text.h"
#include "net/io/request_headers.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "security/asset_cache.h"
#include "security/signed_message.h"
#include "vm2/exec/exception.h"

namespace ork2 {
namespace {

// 1,073,741,824 bytes; exactly that many are still accepted.
constexpr size_t kMaxUnread = 1 << 30;

// Two digits make one byte: the pair "a0" becomes 0xa0. The text must have passed
// URLRequestNatives::set_digest(), because std::stoi throws on a pair that does not start with a
// digit.
Digest digestFrom(const String& text) {  // 64 hexadecimal digits
    Digest digest;
    for (uint32_t i = 0; i < Digest::kSize; ++i) {
        const std::string pair{char(text.getCharAt(i * 2)), char(text.getCharAt(i * 2 + 1))};
        digest.bytes[i] = char(std::stoi(pair, nullptr, 16));
    }
    return digest;
}

// Serves a single load. An event may run a script that closes the stream or starts another load,
// so isWanted() is asked again before the stream is used after one.
class StreamTarget final : public LoadTarget {
  public:
    // With a digest the load is a signed message, and only its content can be read.
    StreamTarget(URLStreamObject& stream, PlayerCodeContext& caller, const char* address,
                 std::optional<Digest> digest)
        : LoadTarget(stream.gc(), NavigationKind::kData, true),
          stream_(stream),
          caller_(*caller.securityContext),
          address_(address),
          digest_(digest),
          generation_(stream.generation) {
        movie = caller.movie;
    }

    void onRefused(Refusal refusal) override {
        if (!isWanted()) return;
        // Closing comes before the event, so that a listener can start a new load that stays open.
        stream_.close();
        const ErrorId why = refusal == kOfHeaders ? ErrorId::kSandboxHeaders : ErrorId::kSandboxLoadData;
        dispatchSecurityErrorEvent(stream_, why, urlOf(caller_), address_.c_str());
    }
    bool onOpen() override { return isWanted(); }
    void onContentLength(int64_t length) override { total_ = length; }

    bool onProgress(const uint8_t* data, uint32_t count) override {
        // A call without bytes can still announce the load, but sends no progress.
        if (!announce() || !count) return isWanted();
        if (digest_) {
            message_.insert(message_.end(), data, data + count);
        } else if (!stream_.unread.append({data, count})) {
            fail();
            return false;
        }
        // Only one of the two grows during a load. In a plain load the script's reads shrink the
        // buffer, so a script that keeps reading can take in more than the limit in all.
        if (stream_.unread.size() + message_.size() > kMaxUnread) {
            fail();
            return false;
        }
        loaded_ += count;
        dispatchProgressEvent(stream_, core().name<"progress">(), loaded_, total_);
        return isWanted();
    }

    void onEnd(bool success) override {
        // A status makes a failed load announce itself too: a 404 that counts as a failure gives
        // "open", the HTTP status and then the error. A failure without a status gives the error
        // alone.
        if (!(success || statusCode ? announce() : isWanted())) return;
        if (!success) {
            dispatchIOErrorEvent(stream_, ErrorId::kStreamFailed, address_.c_str());
        } else if (digest_ && !openMessage()) {
            dispatchIOErrorEvent(stream_, ErrorId::kInvalidSignature, address_.c_str());
        } else {
            dispatchEventOfType(stream_, core().name<"complete">());
        }
    }

  private:
    PlayerVmCore& core() const { return PlayerVmCore::of(stream_.core()); }
    bool isWanted() const override { return stream_.generation == generation_; }

    // Empties both buffers first, so a listener finds nothing of the broken load to read.
    void fail() {
        stream_.unread = {};
        message_.clear();
        onEnd(false);
    }

    bool openMessage() {
        Player& player = core().player;
        const auto content = verifySignedMessage(*player.globals, message_, *digest_);
        AssetCache& cache = AssetCache::of(player);
        // The whole message is stored, not just its content, because a copy read from the cache
        // passes through this same verification. One that fails it is forgotten.
        content ? cache.store(*digest_, message_, address_) : cache.forget(*digest_);
        return content && stream_.unread.append(*content);
    }

    // "open" waits for the first sign of the file: one that is not there sends none.
    bool announce() {
        // The flag is set before the event, which keeps "open" and the status to one each per
        // load; the listener of "open" may close the stream, hence the second test.
        if (isWanted() && !std::exchange(announced_, true)) {
            dispatchEventOfType(stream_, core().name<"open">());
            if (isWanted() && statusCode) dispatchHTTPStatusEvent(stream_, statusCode);
        }
        return isWanted();
    }

    URLStreamObject& stream_;
    SecurityContext& caller_;
    const std::string address_;  // as asked for: where a redirect leads is not the movie's to know
    const std::optional<Digest> digest_;
    std::vector<uint8_t> message_;
    const uint32_t generation_;
    int64_t loaded_ = 0, total_ = 0;
    bool announced_ = false;
};

// What is known already is read as the player's own file.
void readFromCache(Player& player, UrlRequest& request, const Digest& digest) {
    const std::string path = AssetCache::of(player).lookup(digest, request.url.text());
    if (path.empty()) return;
    request.url = fileUrl(path.c_str());
    request.asker = nullptr;
}

}  // namespace

URLStreamObject& URLStreamObject::opened() {
    if (!isOpen) PlayerToplevel::of(this).throwIOError(ErrorId::kStreamNotOpen);
    return *this;
}

// The running transfer is not stopped here; its target learns from the generation that it is
// unwanted and then answers false.
void URLStreamObject::close() {
    ++generation;
    isOpen = false;
    unread = {};
}

// --- Natives

// False: it cannot be asked for.
static bool start(URLStreamObject& stream, PlayerCodeContext& caller, std::unique_ptr<UrlRequest> request,
                  const String* signedDigest) {
    Player& player = caller.toplevel().player();
    std::optional<Digest> digest;
    if (signedDigest) digest = digestFrom(*signedDigest);
    // Made before readFromCache() may put a file's address into the request: error texts and the
    // cache entry keep the address that was asked for.
    request->loadTarget = std::make_unique<StreamTarget>(stream, caller, request->url.text(), digest);
    if (digest) readFromCache(player, *request, *digest);
    return player.submitRequest(request.release());
}

void URLStreamNatives::load(NativeCall& call, URLStreamObject* self, URLRequestObject* request) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(request, "request");
    PlayerCodeContext& caller = top.codeContext();
    self->close();
    Unwound<std::unique_ptr<UrlRequest>> sent(
        request->makeRequest(NavigationKind::kData, "URLStream.load", &askerOf(call)));
    self->close();  // the request's data may have run a script
    // Follows the last close(), since the target made in start() takes the generation that holds
    // now.
    self->isOpen = true;
    if (start(*self, caller, std::move(*sent), request->digest)) return;
    self->close();
    top.throwIOError(ErrorId::kStreamFailed);
}

void URLStreamNatives::close(NativeCall&, URLStreamObject* self) {
    self->opened().close();
}

String* URLStreamNatives::readText(NativeCall& call, URLStreamObject* self) {
    // Takes all that is unread at this moment and removes it from the buffer; with nothing there
    // the text is empty.
    Unwound<std::string> text(size_t(self->opened().bytesAvailable()), '\0');
    self->read({reinterpret_cast<uint8_t*>(text->data()), text->size()});
    *text = decodeLoadedText(*text, PlayerToplevel::of(call).player().scriptRun.useCodepage);
    return call.core.newString(*text);
}

DATA_FORMAT_NATIVES(URLStreamNatives, URLStreamObject, self->format)
DATA_INPUT_NATIVES(URLStreamNatives, URLStreamObject, self->opened())

}  // namespace ork2
