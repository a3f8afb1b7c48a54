#pragma once

#include <cstdint>

#include "foundation/geometry/point.h"
#include "foundation/geometry/rect.h"
#include "platform/host/closing.h"
#include "platform/host/print.h"

class DisplayObject;

// A document for the printer that the user has chosen. It goes to the printer when it is sent, or not at all.
class PrintSession {
  public:
    struct Paper {
        int32_t width = 0, height = 0;  // dots of the printer
        bool isPortrait = true;
        double dotsPerInch = 72;

        // Scripts measure the paper in points.
        int32_t points(int32_t dots) const {
            return int32_t(dots * host::kPointsPerInch / dotsPerInch + 0.5);
        }
    };

    virtual ~PrintSession() = default;

    virtual const Paper& paper() const = 0;
    virtual bool wantsPage(int32_t page) const = 0;  // counted from 1: the user may leave some out
    // One more page: an object on the stage as it shows now, with all that is in it. It lies flat, as does
    // what it stands in. `area`, in twips of its parent, is made as large as fits into `size` dots. False:
    // the document cannot go on.
    virtual bool addPage(DisplayObject& object, const Rect& area, Point size, bool asBitmap) = 0;
    virtual void send() = 0;  // tells the user if it fails

    host::CloseWaits closeWaits;
};

// Pages of a movie, counted from 1.
struct PageRange {
    int32_t first = 1, last = 1;
    bool isForUser = false;  // who has asked for them himself
};
