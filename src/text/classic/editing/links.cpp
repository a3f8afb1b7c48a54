/*
 * Finds the link at a point of a field and follows it. hitTestLink() asks the image there first
 * and then the text, and returns a copy of the link's data along with its writer. activateLink()
 * sorts that link by its prefix: it raises an event, calls a function in the field's clip, or
 * builds a request for a page and submits it. For a function call the writer matters twice, since
 * it sets the rights in force during the call and decides whether mayCallFromVariable() is asked.
 */
#include "text/classic/editing/links.h"

#include "foundation/strings/byte_text.h"
#include "player/calls/api_text.h"
#include "player/core/player.h"
#include "player/core/url_request.h"
#include "player/movie/movie.h"
#include "security/as_closed.h"
#include "security/security_manager.h"
#include "text/classic/bound_variables.h"
#include "text/classic/field_scope.h"
#include "text/classic/link_writers.h"
#include "text/classic/text_field.h"
#include "text/classic/text_hit_test.h"
#include "vm1/load_targets.h"
#include "vm1/ork1_machine.h"

namespace {

constexpr const char *kEvent = "event:", *kFunction = "odfunction:";

// Scripts of other sites, which the field's movie lets in, can write links, too. They must not call by them
// what they could not call themselves. Who has written what a variable holds is not known: its links call
// functions of the field's own movie, and those that whoever can write it could call. Built-in functions
// belong to what they are called for.
bool mayCallFromVariable(TextField& field, Ork1Object& function, Ork1Object* calledFor) {
    const SecurityContext* const maker = function.securityContext;
    // For a function whose security context is a clone, the context of the object it is called for
    // counts, if there is one.
    const Ork1Object& used = maker && maker->isClone && calledFor ? *calledFor : function;
    if (!field.player.securityManager->areSitesMixed() || field.player.ork1->needsNoAccessCheck(&used))
        return true;
    // If either side has no security context, the call is refused.
    const SecurityContext *owner = ownerOfVariable(field), *its = used.securityContext;
    return owner && its && isAsClosedAs(*owner, *its);
}

void callLinkedFunction(TextField& field, const std::string& call, uint32_t writer) {
    const FieldScope scope(field);
    if (!scope.clip) return;
    Ork1Machine& machine = *field.player.ork1;
    // Stays in force to the end of the function, so looking up the name and making the call both
    // happen under these rights.
    const ExactRights ofWriter(field.player, rightsOfLink(field, writer));
    const size_t comma = call.find(',');
    // Only the first comma divides. "menu.open,1,2" gives the path "menu.open", the name "open"
    // and the argument "1,2". A path without a separator is its own name, because npos + 1 is 0.
    const std::string path = call.substr(0, comma), name = path.substr(path.find_last_of(".:/") + 1);
    Ork1Atom function, owner;
    // The lookup starts at the field's clip and also yields the owner, which becomes the object
    // the function is called for.
    machine.getVariable(scope.clip, machine.makeName(path.c_str()), &function, &owner);
    if (!function.isObject() || !function.object()->isFunction()) return;
    Ork1Object* const calledFor = machine.toObject(&owner);
    if (writer == LinkWriters::kUnknown && !mayCallFromVariable(field, *function.object(), calledFor)) return;
    const bool hasArgument = comma != call.npos;
    const Ork1Atom argument = machine.text(hasArgument ? call.c_str() + comma + 1 : "");
    // hasArgument doubles as the number of arguments: "open" passes none, while "open," passes one
    // empty text.
    machine.callObject(function.object(), calledFor, &argument, hasArgument, machine.makeName(name.c_str()));
}

}  // namespace

int32_t linkedCharacterAt(TextField& field, FloatPoint point) {
    const std::optional<TextPosition> at =
        isInText(field, point) ? characterPositionAt(field, point) : std::nullopt;
    if (!at) return -1;
    const TextLine& line = field.line(at->line);
    // A point past the last cell does not count as the link, unless the line ends with a break.
    if (at->offset >= line.cellCount() && !line.endsWithBreak()) return -1;  // behind it
    const int32_t index = field.charIndexAt(at->line, at->offset);
    const TextCell* cell = field.cellAt(index);
    return cell && !field.formats[cell->format].url.empty() ? index : -1;
}

std::optional<TextLink> hitTestLink(TextField& field, FloatPoint point) {
    const bool showsHtml = field.hasFlag(TextField::kHtml) || field.styleSheet;
    if (!showsHtml || !isInText(field, point)) return {};
    const TextImage* image = imageAtPoint(field, point);
    // An image's own link goes before that of the text it stands in.
    if (image && !image->linkUrl.empty())
        return TextLink{image->linkUrl, image->linkTarget, image->linkWriter, true};
    // Without a linked character the index is -1, for which there is no cell.
    const TextCell* cell = field.cellAt(linkedCharacterAt(field, point));
    if (!cell) return {};
    const TextFormatRecord& format = field.formats[cell->format];
    // An image without its own link passes on the text's link but is still marked as an image,
    // which lets onMouseRelease() follow it however far the mouse has moved since the press.
    return TextLink{format.url, format.target, format.linkWriter, image != nullptr};
}

bool leadsToPage(const TextLink& link) {
    return !matchPrefixNoCase(link.url.c_str(), kEvent) && !matchPrefixNoCase(link.url.c_str(), kFunction) &&
           !isCommandTarget(link.url.c_str());
}

// The field must have its display object, as it is used here unchecked; activateLink() makes sure
// of that first.
std::unique_ptr<UrlRequest> requestOf(const TextField& field, const TextLink& link) {
    auto request = std::make_unique<UrlRequest>(field.player, rightsOfField(field));
    request->url.assign(link.url.c_str());
    request->target.assign(link.target.empty() ? "_self" : link.target.c_str());
    request->clip = field.displayObject->scopeTimeline();
    return request;
}

void activateLink(TextField& field, const TextLink& link) {
    if (!field.displayObject) return;
    // The match is the text behind the prefix: "event:open" hands over "open". In a field of the
    // first script machine the prefix has no such meaning, and the steps below apply.
    if (const char* text = field.ork2Field() ? matchPrefixNoCase(link.url.c_str(), kEvent) : nullptr)
        return api_calls::linkActivated(*field.displayObject, text);
    if (const char* call = matchPrefixNoCase(link.url.c_str(), kFunction))
        return callLinkedFunction(field, call, link.writer);
    const FieldScope scope(field);
    std::unique_ptr<UrlRequest> request = requestOf(field, link);
    // submitRequest() takes over the request. If aimRequest() says no, the request is deleted on
    // return.
    if (aimRequest(field.player, *request, field.displayObject))
        field.player.submitRequest(request.release());
}
