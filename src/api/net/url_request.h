// What a script wants to send, and where.
#pragma once

#include <memory>

#include "player/core/url_request.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/core/string.h"

namespace ork2 {

class URLRequestObject final : public ScriptObject {
  public:
    URLRequestObject(VTable* vtable, ScriptObject* prototype) : ScriptObject(vtable, prototype) {}

    void refuseDigest() const;  // IOError 2045 when it has one

    // With its address resolved, its body and headers, and the rights of the running movie or of `asker`; the
    // caller adds the target and submits it. Throws what the sandbox or the headers forbid, and may run
    // scripts. Hold the result in an Unwound where more can be thrown.
    std::unique_ptr<UrlRequest> makeRequest(NavigationKind kind, const char* operation,
                                            SecurityContext* asker = nullptr) const;

    // A request for a page that the browser shows: the right is asked for only when it is submitted.
    std::unique_ptr<UrlRequest> makeLink() const;

    Member<String> url, contentType, digest;
    AtomField data = Atom::null();
    Member<ArrayObject> requestHeaders;
    bool posts = false;
};

}  // namespace ork2
