/*
 * Turns the two GetURL actions into a UrlRequest and hands it to the player. GetURL takes address
 * and target from its operands, GetURL2 from the stack with a flag byte behind the action. In
 * both, the request is created first, its target and address are then rewritten in place, and
 * submit comes last because it gives the request away. Each step before it may drop the request by
 * returning early. GetURL2 also sends variables along and settles in whose name a reply of
 * variables is asked for. The two Ork1Machine methods check an address and turn a load target into
 * a path or level.
 */
#include <cstring>
#include <memory>

#include "display/display_object.h"
#include "foundation/strings/byte_text.h"
#include "foundation/strings/char_buffer.h"
#include "foundation/strings/url_text.h"
#include "player/core/messages.h"
#include "player/core/player.h"
#include "player/core/rights.h"
#include "player/core/url_request.h"
#include "player/movie/movie.h"
#include "player/movie/tag_reader.h"
#include "security/scoped_context.h"
#include "vm1/code_place.h"
#include "vm1/guest_movies.h"
#include "vm1/interp/action_frame.h"
#include "vm1/load_targets.h"

namespace {

using Request = std::unique_ptr<UrlRequest>;

// GetURL2's, above those of its method. The reply goes to a clip or a level, not to a browser; it holds
// variables.
enum Flag : uint8_t { kIntoPlayer = 0x40, kVariables = 0x80 };
enum Method { kGet = 1, kPost = 2 };

// The asker is taken from the rights in force at this moment; GetURL2 may replace it before the
// request is submitted.
Request makeRequest(ActionFrame& frame, const char* url, const char* target) {
    auto request = std::make_unique<UrlRequest>(frame.player, frame.player.rights.asker);
    request->url.assign(url);
    request->target.assign(target);
    request->clip = frame.target;
    return request;
}

// An empty path means the frame's own target, which may be null, so callers test the result.
Timeline* clipAt(ActionFrame& frame, const char* path) {
    return *path ? frame.machine.findTarget(frame.target, path) : frame.target;
}

// What is printed is a clip.
void resolvePrintTarget(ActionFrame& frame, UrlRequest& request) {
    // The target text becomes the slash path of the clip. If no clip is found, the text stays as
    // it was given.
    if (!asksToPrint(request.url.text())) return;
    Timeline* clip = clipAt(frame, request.target.text());
    if (clip) frame.machine.getTargetPath(clip, '/', &request.target);
}

// Takes the request over. When aimRequest refuses, it is destroyed on return; otherwise release()
// passes the ownership on to the player.
void submit(ActionFrame& frame, Request request, WantedReply wanted = {}) {
    DisplayObject* const place = CodePlace(frame.machine, frame.target).clip.displayObject;
    if (aimRequest(frame.player, *request, place, wanted)) frame.player.submitRequest(request.release());
}

// --- Movies that may read the files of this computer must not tell the network what they have read

bool mayOnlyReadFiles(const ActionFrame& frame) {
    // Without a security context the answer is false, and the address keeps its query.
    const SecurityContext* context = frame.player.rights.asker;
    return context && context->sandboxType() == DomainRecord::kLocalWithFile;
}

// Takes away what an address could carry it in. False: nothing is left to ask for.
bool dropQuery(CharBuffer* url) {
    // "a.html?x=1#y" is cut to "a.html". "?x=1" has nothing before the mark, so the answer is
    // false and the caller drops the request. An empty address stays empty and passes. Print
    // requests are left whole.
    if (asksToPrint(url->text())) return true;
    const size_t path = std::strcspn(url->text(), "?#");
    if (path == 0 && !url->isEmpty()) return false;
    url->truncate(uint32_t(path));
    return true;
}

// --- Loads into the player

bool closesOff(const Timeline& clip) {
    // True for the root of a level if its own movie, or the movie its parent belongs to, is of
    // version 8 or later.
    const DisplayObject* object = clip.displayObject;
    if (!object || !object->hasFlag(DisplayObject::kLevelRoot)) return false;
    const DisplayObject* parent = object->parent;
    return getMovieVersion(clip.movie) >= 8 ||
           (parent && parent->timeline && getMovieVersion(parent->timeline->movie) >= 8);
}

// The variables of the clip go along, in the address or behind it.
void addVariables(ActionFrame& frame, UrlRequest& request, int method) {
    // For a method other than kGet and kPost nothing is added.
    Timeline* clip = frame.target;
    if (!clip || !clip->scriptObject || mayOnlyReadFiles(frame) || request.url.isEmpty()) return;
    const SavedRights together(frame.player);  // others have chosen what the clip holds
    askAlso(frame.player, clip->scriptObject->securityContext);
    const int32_t version = getMovieVersion(clip->movie);
    if (method == kGet) {
        // The line end has to go first, or the variables would be appended behind it.
        request.url.truncate(uint32_t(withoutLineEnd(request.url.text()).size()));
        const char* host = std::strstr(request.url.text(), "://");
        if (host && !host[3 + std::strcspn(host + 3, "/?#")]) request.url.append("/");
        frame.machine.appendUrlVariables(clip->scriptObject, version, true, &request.url);
    } else if (method == kPost) {
        CharBuffer body;
        frame.machine.appendUrlVariables(clip->scriptObject, version, false, &body);
        request.setPostData(std::string_view(body.text(), body.length()));
    }
}

// Then it is asked for in the name of the clip's movie, too. Other texts are for the running code to give.
bool isFromSiteOf(const Ork1Object& clip, const char* url) {
    // The address is resolved first, so a relative one is compared in its full form. A clip
    // without a security context never matches.
    const SecurityContext* const owner = clip.securityContext;
    return owner && owner->exactRecord->matchesUrl(clip.player().resolveMovieUrl(url));
}

// Leading blanks and control characters are skipped before the scheme is compared; the test for
// above zero also stops the loop at the end of the text.
bool isMail(const char* url) {
    while (*url > 0 && *url <= ' ') ++url;
    return matchPrefixNoCase(url, "mailto:");
}

}  // namespace

bool Ork1Machine::isLoadableUrl(const char* url) {
    if (!matchPrefixNoCase(url, "odfunction:")) return true;
    player.logMessage(Player::kError, Message::kRefusedScheme, url);
    return false;
}

// Rewrites the target in place and answers false if it leads nowhere. A text that already names a
// level is kept as it is.
bool Ork1Machine::resolveLoadTarget(Timeline* base, CharBuffer* target) {
    if (player.levelNumber(target->text(), true) >= 0) return true;
    Timeline* clip = target->isEmpty() ? base : findTargetOutward(base, target->text());
    const Timeline& place = CodePlace(*this, base).clip;
    // To a loaded movie that closes off what is around it, "/" means itself; to others, the level.
    const bool toLevel = target->equals("/") && !closesOff(place);
    // "/" meant as the level needs no clip; other targets do.
    if (!clip && !toLevel) return false;
    // True if the clip is the root of a movie loaded above level 0. For it "/" keeps the path
    // found below instead of turning into "_level0".
    const bool inHigherLevel = clip && clip == clip->movie && clip->movie->levelNumber > 0;
    // Overwrites the text, so whether "/" was asked for had to be settled before.
    if (clip) getTargetPath(clip, '/', target);
    const bool inGuest = oldGuestAround(place.displayObject);
    if (((toLevel && !inHigherLevel) || target->equals("/")) && !inGuest) target->assign("_level0");
    return true;
}

namespace actions {

void GetURL(ActionFrame& frame) {
    TagReader operands = frame.operandReader();
    const char* url = operands.readString();
    const char* target = operands.readString();
    if (!url || !target) return frame.damaged();
    Request request = makeRequest(frame, url, target);
    resolvePrintTarget(frame, *request);
    // The query is cut after the print target is resolved and before anything is submitted.
    if (mayOnlyReadFiles(frame) && !dropQuery(&request->url)) return;
    submit(frame, std::move(request));
}

// The target lies on top of the stack, the address beneath it. In flags 0xC1 both flag bits are
// set and the method is 0xC1 & 0x3F = 1, kGet.
void GetURL2(ActionFrame& frame) {
    constexpr uint8_t kMethodBits = 0x3F;
    OwnedText target = frame.machine.toCString(frame.stack.pop());
    OwnedText url = frame.machine.toCString(frame.stack.pop());
    TagReader operands = frame.operandReader();
    const uint8_t flags = operands.readU8();
    if (operands.truncated) return frame.damaged();
    Request request = makeRequest(frame, url.get(), target.get());
    resolvePrintTarget(frame, *request);
    const bool intoPlayer = flags & kIntoPlayer, isVariables = flags & kVariables;
    if (intoPlayer && !frame.machine.resolveLoadTarget(frame.target, &request->target)) return;
    addVariables(frame, *request, flags & kMethodBits);
    if (!intoPlayer && mayOnlyReadFiles(frame) && !dropQuery(&request->url)) return;
    if (isMail(request->url.text())) {
        // Mail goes without a body, so both fields are cleared together; variables that kGet put
        // into the address remain.
        request->postData.reset();
        request->postLength = 0;
    }
    if (isVariables && !request->target.isEmpty()) {
        const Timeline* clip = clipAt(frame, request->target.text());
        // The object that will receive the variables. If the running code may not use it, no
        // request is made.
        if (Ork1Object* const taker = clip ? clip->scriptObject.get() : nullptr) {
            if (!frame.machine.canAccessObject(taker, Access::kUse)) return;
            if (isFromSiteOf(*taker, request->url.text())) {
                const ExactRights together(frame.player, request->asker);
                askAlso(frame.player, taker->securityContext);
                // The request carries the joined asker from here on, in place of the one it was
                // created with.
                request->asker = frame.player.rights.asker;
            }
        }
    }
    submit(frame, std::move(request), {.toClip = intoPlayer, .isVariables = isVariables});
}

}  // namespace actions
