/*
 * Lets scripts drive the player's print state, of which the player holds one at a time. The native
 * _begin claims it for the calling object; the other calls first ask jobOf() whether it still
 * belongs to that object, so one object cannot steer another's job. Paper details come from the
 * session and have neutral answers while there is none.
 */
#include <cmath>
#include <optional>

#include "api/display/objects.h"
#include "api/geom/values.h"
#include "api/integration/toplevel.h"
#include "api/printing/print_job.natives.h"
#include "player/core/player.h"
#include "player/core/printing.h"

namespace ork2 {
namespace {

using Paper = PrintSession::Paper;

Player& playerOf(EventDispatcherObject* self) {
    return PlayerToplevel::of(self).player();
}

// Null when the job has ended, or never began.
PrintState* jobOf(EventDispatcherObject* self) {
    PrintState* const job = playerOf(self).print;
    return job && job->isOf(self) ? job : nullptr;
}

// The pointer to member picks the side, so both getters share these tests; 0 means that no job or
// session is there.
int32_t points(EventDispatcherObject* self, int32_t Paper::*side) {
    const PrintState* const job = jobOf(self);
    if (!job || !job->session) return 0;
    const Paper& paper = job->session->paper();
    return paper.points(paper.*side);
}

}  // namespace

void PrintJobNatives::_begin(NativeCall&, EventDispatcherObject* self) {
    constexpr bool kOutlastsRun = true;
    if (!print_jobs::begin(playerOf(self), *self, kOutlastsRun))
        PlayerToplevel::of(self).throwIllegalOperationError(ErrorId::kPrintJobInUse);
}

int32_t PrintJobNatives::get_paperHeight(NativeCall&, EventDispatcherObject* self) {
    return points(self, &Paper::height);
}

int32_t PrintJobNatives::get_paperWidth(NativeCall&, EventDispatcherObject* self) {
    return points(self, &Paper::width);
}

String* PrintJobNatives::get_orientation(NativeCall&, EventDispatcherObject* self) {
    const PrintState* const job = jobOf(self);
    if (!job || !job->session) return nullptr;
    return PlayerToplevel::of(self).core().newString(job->session->paper().isPortrait ? "portrait"
                                                                                      : "landscape");
}

bool PrintJobNatives::start(NativeCall&, EventDispatcherObject* self) {
    return jobOf(self) &&
           print_jobs::start(playerOf(self), PlayerToplevel::of(self).currentSecurityContext());
}

void PrintJobNatives::send(NativeCall&, EventDispatcherObject* self) {
    // A call on an object without a job does nothing.
    if (jobOf(self)) print_jobs::end(playerOf(self));
}

void PrintJobNatives::_addPage(NativeCall&, EventDispatcherObject* self, SpriteObject* sprite,
                               ScriptObject* printArea, bool asBitmap, int32_t frameNum) {
    DisplayObject* const object = sprite ? sprite->nativeObject.get() : nullptr;
    std::optional<Rect> area;
    if (printArea) {
        const auto [x, y, width, height] = readRectangle(printArea);
        auto twips = [](double pixels) { return pixelsToTwips(std::trunc(pixels)); };
        // The edges are cut to whole pixels, not the size: x 10.7 with width 5.6 gives 10 and 16,
        // which is 200 and 320 twips. A negative width or height leaves the area unset.
        if (width >= 0 && height >= 0) area = {twips(x), twips(x + width), twips(y), twips(y + height)};
    }
    // Nothing to print ends the job, so the second jobOf() below gives null and *object is not
    // reached.
    if (jobOf(self) && !object) print_jobs::end(playerOf(self));
    // Scripts count frames from 1: 3 becomes 2, while 0 and less become -1.
    const bool isAdded = jobOf(self) && print_jobs::addPage(playerOf(self), *object, area ? &*area : nullptr,
                                                            asBitmap, frameNum > 0 ? frameNum - 1 : -1);
    if (!isAdded) PlayerToplevel::of(self).throwError(ErrorId::kPrintAddPageFailed);
}

}  // namespace ork2
