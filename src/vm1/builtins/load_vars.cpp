/*
 * Loads variables into script objects and sends them out. The three natives that use the network
 * start with makeRequest, which checks the address; the two that send then let addContent put
 * `this` into the address or the body. The load target chosen before submission decides what
 * becomes of the reply. decode works without a request, straight from its argument.
 */
#include <memory>
#include <string>
#include <vector>

#include "foundation/strings/byte_text.h"
#include "foundation/strings/url_text.h"
#include "foundation/strings/utf.h"
#include "net/io/content_request.h"
#include "net/io/request_headers.h"
#include "player/core/script_run.h"
#include "player/core/url_request.h"
#include "security/scoped_context.h"
#include "vm1/builtins/native_call.h"
#include "vm1/code_place.h"
#include "vm1/load_targets.h"
#include "vm1/ork1_machine.h"

// How LoadVars, XML and style sheets load and send. The methods work on any object.
namespace {

using Request = std::unique_ptr<UrlRequest>;

// Null: there is no such argument, or it may not be loaded.
Request makeRequest(Ork1NativeCall& call, SecurityContext* asker) {
    // False stands until a caller sets true, so the early returns here and in the callers need no
    // answer of their own.
    call.result = Ork1Atom::boolean(false);
    if (!call.argumentCount) return nullptr;
    const std::string url = bytesOf(call.machine(), call.arguments[0]);
    if (!call.machine().isLoadableUrl(url.c_str())) return nullptr;
    auto request = std::make_unique<UrlRequest>(call.player, asker);
    request->url.assign(url.c_str());
    return request;
}

std::string headerText(Ork1Machine& machine, Ork1Object* object) {
    constexpr int32_t kMostElements = 2048;  // an array may claim any length
    Ork1Atom type, list;
    const bool hasType = machine.getMemberByName(object, "contentType", &type) && type.isText();
    const std::string contentType = hasType ? bytesOf(machine, type) : "";
    std::vector<CustomHeader> headers;
    if (machine.getMemberByName(object, "_customHeaders", &list) && list.plain().isObject()) {
        Ork1Object* array = list.plain().object();
        // Names and values alternate, and a last name without a value is left out: a length of 5
        // gives the pairs 0-1 and 2-3. The cap allows 1024 pairs at most.
        for (int32_t i = 0, count = std::min(array->getLength(), kMostElements); i + 1 < count; i += 2) {
            Ork1Atom name, value;
            // A pair counts only if both halves are texts; a bad one is skipped and the later ones
            // are still read.
            if (array->getElement(i, &name) && array->getElement(i + 1, &value) && name.isText() &&
                value.isText()) {
                headers.emplace_back(bytesOf(machine, name), bytesOf(machine, value));
            }
        }
    }
    return buildVariablesRequest(contentType, headers);
}

// `this` as a text goes along, in the body or in the address. False: it cannot.
bool addContent(Ork1NativeCall& call, UrlRequest& request) {
    Ork1Machine& machine = call.machine();
    // Only "GET", in any case, selects the address; a missing or different third argument means
    // the body.
    const bool byGet =
        call.argumentCount > 2 && equalsNoCase(bytesOf(machine, call.arguments[2]).c_str(), "GET");
    std::string content = bytesOf(machine, call.thisValue);
    // From version 6 on, a movie that uses the codepage sends its text in the system's encoding.
    // If the conversion fails, the text goes out unconverted.
    if (machine.version() > 5 && call.player.scriptRun.useCodepage) {
        const OwnedText converted = convertFromUtf8(content.c_str(), kEncodingSystemScript);
        if (converted) content = converted.get();
    }
    if (byGet) {
        // A line end after the address would otherwise stand between it and the "?". An empty
        // address stays empty.
        request.url.truncate(uint32_t(withoutLineEnd(request.url.text()).size()));
        if (!request.url.isEmpty()) request.url.appendFormat("?%s", content.c_str());
        return true;
    }
    // Only the body needs an object, because its headers are read from members of `this`; by GET a
    // plain value can be sent too.
    if (!call.thisValue.plain().isObject()) return false;
    request.setPostData(content);
    // Holds the asker's rights while headerText reads the script's members, until this function
    // returns.
    const ExactRights together(call.player, call.asker());
    request.headers.assign(headerText(machine, call.thisValue.plain().object()).c_str());
    return true;
}

// For what is only sent.
class UnreadTarget final : public LoadTarget {
  public:
    // Keeps no bytes and does nothing at the end, so no script hears of the reply.
    explicit UnreadTarget(Player& player) : LoadTarget(player.gc, NavigationKind::kData, false) {}
    bool onProgress(const uint8_t*, uint32_t) override { return false; }
    void onEnd(bool) override {}
};

void loadInto(Ork1NativeCall& call, Request request, Ork1Object* object) {
    // The target must be in place before release() gives the request away; after that it is not
    // touched here. `object` is null when load was called on something that is no object.
    request->loadTarget = std::make_unique<ObjectTextTarget>(call.player, object);
    call.player.submitRequest(request.release());
    call.result = Ork1Atom::boolean(true);
}

void load(Ork1NativeCall& call) {
    const Ork1Atom object = call.thisValue.plain();
    if (Request request = makeRequest(call, call.asker()))
        loadInto(call, std::move(request), object.isObject() ? object.object() : nullptr);
}

void send(Ork1NativeCall& call) {
    Request request = makeRequest(call, call.asker());
    if (!request || !addContent(call, *request)) return;
    const Ork1Atom window = call.argument(1).plain();
    call.result = Ork1Atom::boolean(true);
    // With a window, the reply is aimed at it. Without one it goes unread, except that a command
    // address gets no load target.
    if (!window.isUndefined() && !window.isNull()) {
        call.machine().assignText(window, &request->target);
        // If the request cannot be aimed, it is destroyed on return and never submitted, while the
        // script still gets true.
        if (!aimRequest(call.player, *request, CodePlace(call.machine(), call.clip).clip.displayObject))
            return;
    } else if (!isCommandTarget(request->url.text())) {
        request->loadTarget = std::make_unique<UnreadTarget>(call.player);
    }
    submitPageRequest(call.player, std::move(request));
}

void sendAndLoad(Ork1NativeCall& call) {
    call.result = Ork1Atom::boolean(false);
    // Checked before the request is made, because the asker is worked out from the target object
    // as well as from the call.
    const Ork1Atom target = call.argument(1).plain();
    if (!target.isObject()) return;
    Request request = makeRequest(call, call.asker(target.object()));
    if (request && addContent(call, *request)) loadInto(call, std::move(request), target.object());
}

void decode(Ork1NativeCall& call) {
    // Only a call without arguments sets a result; otherwise the variables go into `this` and the
    // result is left alone.
    if (!call.argumentCount) {
        call.result = Ork1Atom::boolean(false);
    } else if (Ork1Object* object = call.thisObject()) {
        Ork1Machine& machine = call.machine();
        machine.decodeVariables(object, bytesOf(machine, call.arguments[0]).c_str(), machine.version());
    }
}

constexpr Ork1NativeMethod kMethods[] = {{0, load}, {1, send}, {2, sendAndLoad}, {3, decode}};

}  // namespace

const Ork1NativeClass loadVarsClass{301, kMethods};
