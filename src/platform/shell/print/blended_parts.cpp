/*
 * Collects the areas of a page that must be printed as pictures, and prints them as late as
 * possible. add merges whatever overlaps, so no dot is waiting twice; printBelow releases the
 * parts under an object about to be written, and printRest releases what is left at the end.
 */
#include "platform/shell/print/blended_parts.h"

#include <algorithm>
#include <utility>

void BlendedParts::add(Rect dots) {
    if (dots.isEmpty()) return;
    dots.outset(1);  // borders are smooth
    dots.intersect(page_, &dots);
    if (dots.width() <= 0 || dots.height() <= 0) return;
    const auto overlaps = [&dots](const Rect& other) { return other.intersects(dots); };
    // The search starts anew after each union, as the grown area may now touch parts passed
    // before. With 0 to 10 and 20 to 30 waiting, an area from 9 to 21 ends as one from 0 to 30.
    for (auto other = waiting_.begin();
         (other = std::ranges::find_if(waiting_, overlaps)) != waiting_.end();) {
        dots.unionWith(*other, &dots);
        waiting_.erase(other);
    }
    waiting_.push_back(dots);
}

bool BlendedParts::printBelow(DisplayObject& object, const Rect& dots) {
    const auto below =
        std::ranges::partition(waiting_, [&](const Rect& part) { return !part.intersects(dots); });
    const std::vector<Rect> parts(below.begin(), below.end());
    waiting_.erase(below.begin(), below.end());
    for (const Rect& part : parts) printPicture_(part, &object);
    return !parts.empty();
}

void BlendedParts::printRest() {
    for (const Rect& part : std::exchange(waiting_, {})) printPicture_(part, nullptr);
}
