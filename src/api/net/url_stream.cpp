#include "api/net/url_stream.h"

#include "api/events/raise.h"
#include "api/net/url_request.h"
#include "api/net/url_stream.natives.h"
#include "api/utils/byte_array.h"
#include "net/io/loaded_text.h"
#include "net/io/request_headers.h"
#include "player/core/player.h"

namespace ork2 {
namespace {

using Natives = URLStreamNatives;

constexpr size_t kMaxUnread = 1 << 30;

class StreamTarget final : public LoadTarget {
  public:
    StreamTarget(URLStreamObject& stream, PlayerCodeContext& caller, const char* address)
        : LoadTarget(stream.gc(), NavigationKind::kData, true),
          stream_(stream),
          requester_(*caller.securityContext),
          address_(address),
          generation_(stream.generation) {
        movie = caller.movie;
    }

    void onRefused(Refusal) override {
        if (!isWanted()) return;
        stream_.close();
        dispatchSecurityErrorEvent(stream_, ErrorId::kSandboxLoadData, urlOf(requester_), address_.c_str());
    }
    bool onOpen() override { return isWanted(); }
    void onContentLength(int64_t length) override { total_ = length; }

    bool onProgress(const uint8_t* data, uint32_t count) override {
        if (!announce() || !count) return isWanted();
        if (stream_.unread.size() + count > kMaxUnread || !stream_.unread.append({data, count})) {
            onEnd(false);
            return false;
        }
        loaded_ += count;
        dispatchProgressEvent(stream_, core().name<"progress">(), loaded_, total_);
        return isWanted();
    }

    void onEnd(bool success) override {
        if (!(success || statusCode ? announce() : isWanted())) return;
        if (success) {
            dispatchEventOfType(stream_, core().name<"complete">());
        } else {
            dispatchIOErrorEvent(stream_, ErrorId::kStreamFailed, address_.c_str());
        }
    }

  private:
    PlayerVmCore& core() const { return PlayerVmCore::of(stream_.core()); }
    bool isWanted() const { return stream_.generation == generation_; }

    // "open" waits for the first sign of the file: one that is not there sends none.
    bool announce() {
        if (isWanted() && !std::exchange(announced_, true)) {
            dispatchEventOfType(stream_, core().name<"open">());
            if (isWanted() && statusCode) dispatchHTTPStatusEvent(stream_, statusCode);
        }
        return isWanted();
    }

    URLStreamObject& stream_;
    SecurityContext& requester_;
    const std::string address_;  // as asked for: where a redirect leads is not the movie's to know
    const uint32_t generation_;
    int64_t loaded_ = 0, total_ = 0;
    bool announced_ = false;
};

}  // namespace

void URLStreamObject::read(std::span<uint8_t> out) {
    const auto [first, second] = unread.readableSpans();
    const size_t head = std::min(out.size(), first.size());
    std::copy_n(first.begin(), head, out.begin());
    std::copy_n(second.begin(), out.size() - head, out.begin() + ptrdiff_t(head));
    unread.consume(out.size());
}

URLStreamObject& URLStreamObject::opened() {
    if (!isOpen) PlayerToplevel::of(this).throwIOError(ErrorId::kStreamNotOpen);
    return *this;
}

void URLStreamObject::close() {
    ++generation;
    isOpen = false;
    unread = {};
}

// --- Natives

void Natives::load(NativeCall& call, URLStreamObject* self, URLRequestObject* request) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(request, "request");
    request->refuseDigest();
    self->close();
    std::unique_ptr<UrlRequest> sent = request->makeRequest(NavigationKind::kData, "URLStream.load");
    self->close();  // the request's data may have run a script
    self->isOpen = true;
    sent->loadTarget = std::make_unique<StreamTarget>(*self, top.codeContext(), sent->url.text());
    if (top.player().submitRequest(sent.release())) return;
    self->close();
    top.throwIOError(ErrorId::kStreamFailed);
}

void Natives::close(NativeCall&, URLStreamObject* self) {
    self->opened().close();
}

String* Natives::readText(NativeCall& call, URLStreamObject* self) {
    Unwound<std::string> text(size_t(self->opened().bytesAvailable()), '\0');
    self->read({reinterpret_cast<uint8_t*>(text->data()), text->size()});
    *text = decodeLoadedText(*text, PlayerToplevel::of(call).player().useCodepage);
    return call.core.newString(*text);
}

DATA_FORMAT_NATIVES(Natives, URLStreamObject, self->format)
DATA_INPUT_NATIVES(Natives, URLStreamObject, self->opened())

}  // namespace ork2
