/*
 * Lets the first script machine work as if code of a field's movie had called it. The constructor
 * picks the clip, switches rights and current movie, and pushes an action context with the movie's
 * version; the destructor takes that context away again.
 */
#include "text/classic/field_scope.h"

#include "display/action_queue.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "player/core/lifetime.h"
#include "player/core/rights.h"
#include "player/movie/movie.h"
#include "text/classic/text_field.h"
#include "vm1/object/ork1_object.h"

SecurityContext* rightsOfField(const TextField& field) {
    if (!field.movie()) return field.player.rights.asker;
    SecurityContext* const ofMovie = field.movie()->securityContext;
    const Timeline* own = field.displayObject->timeline;
    const bool inImage = ofMovie && ofMovie->dataOnly && own && own->scriptObject;
    return inImage ? own->scriptObject->securityContext.get() : ofMovie;
}

// Null: it has no scripts of the first machine.
static Timeline* clipAround(const TextField& field) {
    Timeline* const clip = field.movie() ? field.displayObject->scopeTimeline() : nullptr;
    const bool isScripted = clip && field.player.ork1 && !field.player.lifetime.closing;
    return isScripted && !clip->movie->usesOrk2() ? clip : nullptr;
}

FieldScope::FieldScope(TextField& field)
    : clip(clipAround(field)),
      player_(field.player),
      rights_(player_, rightsOfField(field)),
      movie_(player_, clip ? field.movie() : nullptr) {
    // The rights are switched even without a clip; the rest is not needed then.
    if (!clip) return;
    context_ = gcNew<Ork1ActionContext>(player_.gc, 0, &player_);
    if (!context_) {
        // Callers see the same null as for a field without such scripts.
        clip = nullptr;
        return;
    }
    context_->version = static_cast<uint8_t>(field.movieVersion());
    context_->legacyRules = field.movieVersion() < 5;
    player_.displayList.actions.pushActionContext(context_);
}

FieldScope::~FieldScope() {
    // Another context on top is not ours to pop.
    if (context_ && player_.displayList.actions.currentContext == context_)
        player_.displayList.popActionContext();
}
