/*
 * Takes the children out of a clip's list and holds them until they are put back; what is left in
 * the end is unlinked. The living objects form a stack, so of() finds the innermost for a clip.
 */
#include "display/kept_children.h"

#include <utility>

#include "display/display_list.h"
#include "display/display_object.h"
#include "player/core/player.h"

KeptChildren::KeptChildren(DisplayObject& clip) : clip_(clip), outer_(std::exchange(innermost_, this)) {}

KeptChildren::~KeptChildren() {
    while (first_) clip_.player().displayList.unlinkChild(&first_);
    innermost_ = outer_;
}

KeptChildren* KeptChildren::of(const DisplayObject* clip) {
    KeptChildren* kept = innermost_;
    while (kept && &kept->clip_ != clip) kept = kept->outer_;
    return kept;
}

void KeptChildren::take(Member<DisplayObject>* children) {
    first_ = *children;
    *children = nullptr;
}

void KeptChildren::putBack(Member<DisplayObject>* children) {
    while (DisplayObject* const child = first_) {
        // Both lists are sorted by depth, so one pass is enough: 1 and 5 put back among 3 and 5
        // give 1, 3, 5, 5, the kept 5 first.
        first_ = child->nextSibling;
        while (*children && (*children)->depth < child->depth) children = &(*children)->nextSibling;
        child->nextSibling = *children;
        *children = child;
        children = &child->nextSibling;
        child->invalidate();
    }
}
