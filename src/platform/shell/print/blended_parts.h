#pragma once

#include <functional>
#include <vector>

#include "foundation/geometry/rect.h"

class DisplayObject;

// Where something lets shine through what lies below it, is blended with that, or filtered. Paths cannot say
// so: there the page gets a picture of all that shows, and what comes later is written over it. Pictures wait
// until then, as there may be more for them.
class BlendedParts {
  public:
    // Of what is drawn before `end`, or of everything. What the display list has drawn is gone afterwards.
    using PrintPicture = std::function<void(const Rect& dots, DisplayObject* end)>;

    BlendedParts(const Rect& page, PrintPicture printPicture)
        : page_(page), printPicture_(std::move(printPicture)) {}

    void add(Rect dots);
    bool printBelow(DisplayObject& object, const Rect& dots);  // true: there was something to print
    void printRest();

  private:
    const Rect page_;
    const PrintPicture printPicture_;
    std::vector<Rect> waiting_;  // none overlap
};
