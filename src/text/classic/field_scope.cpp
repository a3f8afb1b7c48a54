#include "text/classic/field_scope.h"

#include "display/action_queue.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "player/core/lifetime.h"
#include "player/core/rights.h"
#include "player/movie/movie_thread.h"
#include "text/classic/text_field.h"
#include "vm1/object/ork1_object.h"

SecurityContext* rightsOfField(const TextField& field) {
    if (!field.movie()) return field.player.rights.securityContext;
    SecurityContext* const ofMovie = field.movie()->securityContext;
    const TimelineThread* own = field.displayObject->timeline;
    const bool inImage = ofMovie && ofMovie->dataOnly && own && own->scriptObject;
    return inImage ? own->scriptObject->securityContext.get() : ofMovie;
}

FieldScope::FieldScope(TextField& field)
    : player_(field.player), rights_(player_, rightsOfField(field)), movieBefore_(player_.currentMovie) {
    TimelineThread* around = field.movie() ? field.displayObject->scopeTimeline() : nullptr;
    if (!around || !player_.ork1 || player_.lifetime.closing || around->movie->usesOrk2()) return;
    context_ = gcNew<Ork1ActionContext>(player_.gc, 0, &player_);
    if (!context_) return;
    context_->version = static_cast<uint8_t>(field.movieVersion());
    context_->legacyRules = field.movieVersion() < 5;
    player_.displayList.actions.pushActionContext(context_);
    player_.currentMovie = field.movie();
    clip = around;
}

FieldScope::~FieldScope() {
    if (!context_) return;
    if (player_.displayList.actions.currentContext == context_) player_.displayList.popActionContext();
    player_.currentMovie = movieBefore_;
}
