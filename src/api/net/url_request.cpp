/*
 * Turns the properties that a script has set into a request ready to be submitted. makeLink()
 * reads the body, then the headers, then the address, and resolves the address; makeRequest()
 * builds on it and asks whether the caller may go there. Reading the body and the headers can run
 * scripts, which may change this very object, so the order of the steps matters. The setters store
 * what they get, apart from the method and the digest, which are checked at once; headers are
 * checked only when a request is made.
 */
#include "api/net/url_request.h"

#include "api/integration/toplevel.h"
#include "api/net/url_request.natives.h"
#include "api/utils/byte_array.h"
#include "foundation/strings/url_text.h"
#include "net/io/request_headers.h"
#include "player/core/player.h"
#include "vm2/exec/exception.h"

namespace ork2 {
namespace {

// Names and values count together and must stay below this: a sum of 8191 passes, 8192 throws.
constexpr size_t kMaxHeaderBytes = 8192;
constexpr uint32_t kDigestLength = 64;

void collectHeaders(PlayerToplevel& top, ArrayObject& list, std::vector<CustomHeader>& out) {
    size_t bytes = 0;
    // The length is read anew each round, since fetching a name or value may run a script that
    // alters the list.
    for (uint32_t i = 0; i < list.length(); ++i) {
        const Atom header = list.getUintProperty(i);
        if (!top.vm().isA(header, URLRequestHeaderNatives::kClass))
            top.throwArgumentError(ErrorId::kRequestHeadersInvalid);
        String* name = top.core().coerce_s(top.getPublicProperty(header, top.vm().name<"name">()));
        String* value = top.core().coerce_s(top.getPublicProperty(header, top.vm().name<"value">()));
        // An entry without a name or without a value is left out and is no error.
        if (!name || name->empty() || !value || value->empty()) continue;
        out.emplace_back(name->toUTF8(), value->toUTF8());
        if (!isAllowedRequestHeader(out.back().first))
            top.throwArgumentError(ErrorId::kForbiddenHeader, name);
        if (!isAllowedHeaderValue(out.back().second))
            top.throwArgumentError(ErrorId::kForbiddenHeader, value);
        bytes += out.back().first.size() + out.back().second.size();
        if (bytes >= kMaxHeaderBytes) top.throwArgumentError(ErrorId::kHeadersTooLong);
    }
}

// The query goes before a fragment: "/a?x=1#top" with "y=2" becomes "/a?x=1&y=2#top". A question
// mark inside the fragment does not count, so "/a#b?c" becomes "/a?y=2#b?c".
std::string withQuery(const std::string& address, const std::string& query) {
    if (query.empty()) return address;
    std::string url(withoutLineEnd(address));
    const size_t end = std::min(url.find('#'), url.size());
    // Without a '#' the end is the length of the text. An address that is empty or starts with '#'
    // has nothing to ask, so it gets no query.
    return end == 0 ? url : url.insert(end, (url.find('?') < end ? "&" : "?") + query);
}

}  // namespace

void URLRequestObject::refuseDigest() const {
    if (digest) PlayerToplevel::of(this).throwIOError(ErrorId::kDigestUnsupported);
}

std::unique_ptr<UrlRequest> URLRequestObject::makeRequest(NavigationKind kind, const char* operation,
                                                          SecurityContext* asker) const {
    PlayerToplevel& top = PlayerToplevel::of(this);
    Unwound<std::unique_ptr<UrlRequest>> made(makeLink());
    // Changes only whose rights are checked and carried along: makeLink() has already resolved a
    // relative address against the running movie.
    if (asker) (*made)->asker = asker;
    const char* const address = (*made)->url.text();
    SecurityContext& caller = *(*made)->asker;
    const AccessStatus status = checkUrlNavigation(address, caller, top.player(), kind);
    top.throwSecurityError(status, operation, urlOf(caller), address);
    return std::move(*made);
}

std::unique_ptr<UrlRequest> URLRequestObject::makeLink() const {
    PlayerToplevel& top = PlayerToplevel::of(this);
    SecurityContext& caller = top.currentSecurityContext();
    Unwound<std::string> body;
    // A byte array gives its bytes unchanged, other values their text in UTF-8, null and undefined
    // an empty body.
    if (const auto* bytes = top.as<ByteArrayObject>(data, ByteArrayObject::classId())) {
        body->assign(bytes->bytes().begin(), bytes->bytes().end());
    } else if (!data.get().isNullOrUndefined()) {
        *body = top.stringOf(data)->toUTF8();
    }
    Unwound<std::vector<CustomHeader>> headers;
    if (requestHeaders) collectHeaders(top, *requestHeaders, *headers);
    // Checked only now, as the conversions above may have run a script that set the url to null.
    top.checkNullArgument(url, "url");

    Unwound<std::unique_ptr<UrlRequest>> made(std::make_unique<UrlRequest>(top.player(), &caller));
    UrlRequest& request = **made;
    // A GET carries its body as the query; a POST leaves the address alone and sends the body
    // below.
    request.url.assign((posts ? url->toUTF8() : withQuery(url->toUTF8(), *body)).c_str());
    if (!isCommandTarget(request.url.text())) {  // relative ones start at the movie that asks
        Unwound<Url> absolute;
        absolute->set(request.url.text(), &caller.url());
        request.url = absolute->text;
    }

    // Content type and custom headers travel only with a POST, though a forbidden header has
    // already thrown for a GET as well.
    if (posts) {
        request.setPostData(*body);
        request.headers.assign(
            buildVariablesRequest(contentType ? contentType->toUTF8() : "", *headers).c_str());
    }
    return std::move(*made);
}

// --- Natives

String* URLRequestNatives::get_url(NativeCall&, URLRequestObject* self) {
    return self->url;
}

void URLRequestNatives::set_url(NativeCall&, URLRequestObject* self, String* value) {
    self->url = value;
}

String* URLRequestNatives::get_method(NativeCall& call, URLRequestObject* self) {
    PlayerVmCore& core = PlayerVmCore::of(call.core);
    return self->posts ? core.name<"POST">() : core.name<"GET">();
}

void URLRequestNatives::set_method(NativeCall& call, URLRequestObject* self, String* value) {
    // Only these spellings have an entry; "Post" has none.
    static constexpr Choice<bool> kPosts[] = {{"GET", false}, {"get", false}, {"POST", true}, {"post", true}};
    self->posts = PlayerToplevel::of(call).enumValue(kPosts, "method", value);
}

Atom URLRequestNatives::get_data(NativeCall&, URLRequestObject* self) {
    return self->data;
}

void URLRequestNatives::set_data(NativeCall&, URLRequestObject* self, Atom value) {
    self->data = value;
}

String* URLRequestNatives::get_contentType(NativeCall&, URLRequestObject* self) {
    return self->contentType;
}

void URLRequestNatives::set_contentType(NativeCall&, URLRequestObject* self, String* value) {
    self->contentType = value;
}

ArrayObject* URLRequestNatives::get_requestHeaders(NativeCall&, URLRequestObject* self) {
    return self->requestHeaders;
}

void URLRequestNatives::set_requestHeaders(NativeCall&, URLRequestObject* self, ArrayObject* value) {
    self->requestHeaders = value;
}

String* URLRequestNatives::get_digest(NativeCall&, URLRequestObject* self) {
    return self->digest;
}

void URLRequestNatives::set_digest(NativeCall& call, URLRequestObject* self, String* value) {
    // digestFrom() in url_stream.cpp reads 64 hexadecimal digits without checking them, so it
    // depends on this test. Null takes the digest away.
    if (value && (value->length() != kDigestLength ||
                  value->view().find_first_not_of(u"0123456789abcdefABCDEF") != Text::npos)) {
        call.toplevel().throwArgumentError(ErrorId::kInvalidDigest);
    }
    self->digest = value;
}

}  // namespace ork2
