/*
 * Puts new links in front of a scope chain, and asks the clips of a chain, innermost first, for
 * the movie around them.
 */
#include "vm1/object/ork1_scope.h"

#include "player/movie/movie.h"

Ork1ScopeNode* Ork1ScopeNode::create(Ork1Object* object, Ork1ScopeNode* next, const uint8_t* rangeStart,
                                     const uint8_t* rangeEnd) {
    if (next && next->length_ >= kMaxLength) return next;
    auto* node = gcNew<Ork1ScopeNode>(GC::of(object), 0, object, next);
    if (!node) return next;
    if (object->getDisplayObject()) {
        node->clip_ = object->clipHandle();
        // The link must not hold the clip's object beside the handle, and plainObject() has to
        // answer null for a clip.
        node->object_ = nullptr;
    }
    node->rangeStart_ = rangeStart;
    node->rangeEnd_ = rangeEnd;
    return node;
}

Movie* Ork1ScopeNode::movieAround(const Ork1ScopeNode* chain) {
    for (; chain; chain = chain->next_) {
        if (Movie* const movie = chain->clip_ ? chain->clip_->movieAround() : nullptr) return movie;
    }
    return nullptr;
}
