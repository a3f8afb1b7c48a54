/*
 * Gives a line the rectangles in which it shows content with event mirrors, and passes the line's
 * events on to those mirrors. RegionBuilder walks the block's content, clips it to the line's text
 * and makes regions from graphics and from runs of touching atoms, for the element and for the
 * mirrored groups around it. Regions of one element are chained within a line and back to the
 * previous one. routeToMirrors later tests events against the regions and derives mouseOut and
 * mouseOver from each region's pointerOver flag, which is why addMirrorRegions makes the line
 * listen for mouse movement.
 */
#include "api/text/engine/mirror_regions.h"

#include <algorithm>
#include <cmath>

#include "api/events/broadcasts.h"
#include "api/events/input_events.natives.h"
#include "api/events/raise.h"
#include "api/geom/values.h"
#include "api/text/engine/text_line.natives.h"
#include "display/stage_space.h"

namespace ork2 {
namespace {

using Region = TextLineMirrorRegionObject;
using Regions = CollectedList<Member<Region>>;
using Bounds = TextLineObject::Bounds;

// --- Building

class RegionBuilder {
  public:
    // The range is half open and ends where the trailing part of the line starts, so trailing text
    // gets no region.
    explicit RegionBuilder(TextLineObject& line)
        : line_(line),
          from_(line.textBlockBeginIndex),
          to_(int32_t(line.context->paragraph.run().boundary(line.line.trailingStart).index)) {}

    // A link in the chain of mirrored groups, from the inside out. It lives in the stack frame of
    // walk() and is valid only while that group's children are visited. `last` is the group's
    // latest region on this line, to which the next one is chained.
    struct MirroredGroup {
        GroupElementObject* group;
        MirroredGroup* outer;
        Region* last = nullptr;
    };

    // `begin`: of the element in the block's text. `around`: the groups with mirrors that hold it, or null.
    void walk(ContentElementObject& element, int32_t begin, MirroredGroup* around) {
        const int32_t end = begin + int32_t(element.rawLength());
        // On a line covering 10 to 20, an element from 5 to 10 is skipped, and so is one that
        // begins at 20.
        if (begin >= to_ || end <= from_) return;
        if (auto* const group = dynamic_cast<GroupElementObject*>(&element)) {
            MirroredGroup own{group, around};
            for (uint32_t i = 0; i < group->count(); ++i) {
                if (!group->at(i)) continue;
                // A group without a mirror is left out of the chain; its children see the groups
                // further out directly.
                walk(*group->at(i), begin, group->eventMirror ? &own : around);
                // Advances also past children that walk() skipped, or the positions of later
                // siblings would be wrong.
                begin += int32_t(group->at(i)->rawLength());
            }
        } else if (element.eventMirror || around) {
            if (auto* const graphic = dynamic_cast<GraphicElementObject*>(&element)) {
                if (graphic->graphic) add(element, placeOf(*graphic), around);
            } else {
                // An element from 5 to 15 on a line covering 10 to 20 is cut to 10 to 15.
                addText(element, std::max(begin, from_), std::min(end, to_), around);
            }
        }
    }

  private:
    // Where the line has put it.
    static Bounds placeOf(const GraphicElementObject& graphic) {
        const Rect size{0, truncToInt(graphic.width * kTwipsPerPixel), 0,
                        truncToInt(graphic.height * kTwipsPerPixel)};
        Rect place;
        // The holder's matrix is the one placeLine has set, so the result is in the line's
        // coordinates and the graphics must be placed first.
        graphic.holder->nativeObject->matrix.transformRect(size, &place);
        return {twipsToPixels(place.xmin), twipsToPixels(place.ymin), twipsToPixels(place.xmax),
                twipsToPixels(place.ymax)};
    }

    // Compares opposite edges only, in pixels: a right edge at 10.04 touches a left edge at 10.
    // Top and bottom are compared as well, for lines that run vertically.
    static bool touch(const Bounds& a, const Bounds& b) {
        constexpr double kGap = 0.1;
        const auto near = [](double p, double q) { return std::abs(p - q) < kGap; };
        return near(a.left, b.right) || near(a.right, b.left) || near(a.top, b.bottom) ||
               near(a.bottom, b.top);
    }

    void addText(ContentElementObject& element, int32_t begin, int32_t end, MirroredGroup* around) {
        const std::vector<TextLineObject::LineAtom>& atoms = line_.atoms();
        std::optional<Bounds> open;
        const auto close = [&] {
            if (open) add(element, *open, around);
            open.reset();
        };
        for (size_t i = 0; i < atoms.size(); ++i) {
            const auto at = int32_t(atoms[i]->textBegin);
            // An atom of other content ends the open rectangle, so an element interrupted on the
            // line gets several regions.
            if (at < begin || at >= end) {
                close();
                continue;
            }
            const Bounds bounds = line_.boundsOf(atoms[i]);
            // `open` is set only if the atom before was in range, so i - 1 exists here. Atoms
            // spanning 0 to 10 and 10 to 18 merge into 0 to 18; a gap or a break in sequence
            // starts a new region.
            if (open && (!atoms[i].follows(atoms[i - 1]) || !touch(*open, bounds))) close();
            open = !open ? bounds
                         : Bounds{std::min(open->left, bounds.left), std::min(open->top, bounds.top),
                                  std::max(open->right, bounds.right), std::max(open->bottom, bounds.bottom)};
        }
        close();
    }

    void add(ContentElementObject& element, const Bounds& b, MirroredGroup* around) {
        // One rectangle object is shared by the regions of the element and of its groups.
        ScriptObject* const bounds =
            newRectangle(PlayerToplevel::of(&line_), b.left, b.top, b.right - b.left, b.bottom - b.top);
        // Groups go in before the element, the outermost first. The order matters, since
        // routeToMirrors calls the mirrors in the order of the line's list.
        addForGroups(around, bounds);
        if (element.eventMirror) lastOwn_ = addRegion(element, lastOwn_, bounds);
    }

    void addForGroups(MirroredGroup* group, ScriptObject* bounds) {  // from the outside in
        if (!group) return;
        addForGroups(group->outer, bounds);
        group->last = addRegion(*group->group, group->last, bounds);
    }

    Region* addRegion(ContentElementObject& element, Region* last, ScriptObject* bounds) {
        PlayerToplevel& top = PlayerToplevel::of(&line_);
        auto* const region = top.constructInternal<Region>(TextLineMirrorRegionNatives::kClass);
        region->textLine = &line_;
        region->mirror = element.eventMirror;
        region->element = &element;
        region->bounds = bounds;
        // lastOwn_ may belong to a different element, hence the comparison. The element's first
        // region on this line is chained to its last one on the previous line, if there is one.
        region->previousRegion = last && last->element == &element ? last : lastOnPreviousLine(element);
        if (region->previousRegion) region->previousRegion->nextRegion = region;
        line_.mirrorRegions.add(region);
        return region;
    }

    Region* lastOnPreviousLine(const ContentElementObject& element) const {
        const TextLineObject* const previous = line_.previousLine;
        // Regions of a previous line that is no longer valid are not linked to.
        if (!previous || previous->validity != TextLineObject::Validity::kValid) return nullptr;
        // Counts down from the last region; testing before the decrement keeps the unsigned index
        // from wrapping at zero.
        for (uint32_t i = previous->mirrorRegions.size(); i-- > 0;)
            if (previous->mirrorRegions[i]->element == &element) return previous->mirrorRegions[i];
        return nullptr;
    }

    TextLineObject& line_;
    const int32_t from_, to_;
    Region* lastOwn_ = nullptr;
};

// --- Routing

void keep(Regions& list, Region& region, bool pointerOver) {
    // The flag changes while the lists are built, before a listener runs, so an event raised from
    // inside a listener already sees the new state.
    region.pointerOver = pointerOver;
    list.add(&region);
}

// For a region that the mouse comes to or leaves: the player knows only of the line.
void sendMouse(Regions& regions, TextLineObject& line, const char* type, PointValue at) {
    String* const name = line.core().internStringUTF8(type);
    for (Region* region : regions) {
        // Spares making an event that no one would hear.
        if (!region->mirror->hasListenersFor(name)) continue;
        EventObject* const event = constructMouseEvent(line, name, Flow::kAtTarget, at.x, at.y, &line);
        // Listeners see the line as the target, not the mirror they were added to.
        event->target = event->currentTarget = &line;
        region->mirror->invokeListeners(*event);
    }
}

PointValue placeOnLine(const TextLineObject& line, const MouseEventObject& event) {
    // Local coordinates belong to the event's target. If that is a child, such as an inline
    // graphic, the point goes through the stage into the line's space.
    if (event.target == &line) return {event.localX, event.localY};
    Point at{pixelsToTwips(event.localX), pixelsToTwips(event.localY)};
    localToStage(*static_cast<EventDispatcherObject&>(*event.target).nativeObject, &at);
    stageToLocal(*line.nativeObject, &at);
    return {twipsToPixels(at.x), twipsToPixels(at.y)};
}

bool isInside(const Region& region, PointValue at) {
    const RectangleValue b = readRectangle(region.bounds);
    // Right and bottom edges are outside, so a point on the border of two adjoining regions hits
    // just one. The rectangle is read at each test and is the same object that get_bounds hands
    // out, so a script's change to it counts.
    return at.x >= b.x && at.x < b.x + b.width && at.y >= b.y && at.y < b.y + b.height;
}

}  // namespace

void addMirrorRegions(TextLineObject& line) {
    RegionBuilder(line).walk(*line.textBlock->content, 0, nullptr);
    line.flushAtoms();
    if (line.mirrorRegions.empty()) return;
    // The line itself needs these, also where no script listens for them.
    PlayerVmCore& core = PlayerVmCore::of(line.core());
    // mouseMove shows when the pointer crosses a region's border; rollOut ends the hover when it
    // leaves the line altogether.
    startListening(line, core.name<"mouseMove">(), false);
    startListening(line, core.name<"rollOut">(), false);
}

// Listeners may do anything to the line, so the lists are complete before the first one runs.
void routeToMirrors(TextLineObject& line, EventObject& event) {
    if (line.mirrorRegions.empty() || line.validity != TextLineObject::Validity::kValid) return;
    Regions hearing(line.gc()), entered(line.gc()), left(line.gc());
    const auto* const mouse = dynamic_cast<const MouseEventObject*>(&event);
    const bool isMove = event.type->equalsLatin1("mouseMove"),
               isRollOut = event.type->equalsLatin1("rollOut");
    // These speak of the line as a whole. Mirrors get mouseOver and mouseOut per region instead,
    // made below.
    for (const std::string_view own : {"mouseOver", "mouseOut", "rollOver"})
        if (mouse && event.type->equalsLatin1(own)) return;
    // Leaving a child is not leaving the line.
    if (isRollOut && event.target != &line) return;
    const PointValue at = mouse ? placeOnLine(line, *mouse) : PointValue();
    for (Region* region : line.mirrorRegions) {
        // An event without a position reaches all regions. A rollOut hits none, so each region
        // still marked pointerOver ends up in `left`.
        const bool hit = !mouse || (!isRollOut && isInside(*region, at));
        if (hit) hearing.add(region);
        // Only a change is recorded, and only for mouseMove and rollOut: a click inside a region
        // is passed on but leaves the flag alone.
        if (!mouse || (!isMove && !isRollOut) || hit == region->pointerOver) continue;
        keep(hit ? entered : left, *region, hit);
    }
    for (Region* region : hearing) {
        region->mirror->EventDispatcherObject::invokeListeners(event);
        // Stops the remaining mirrors for this event; the mouseOut and mouseOver below are still
        // sent.
        if (event.immediatePropagationStopped) break;
    }
    if (!mouse) return;
    // Leaving comes before entering, so moving from one region to the next gives mouseOut and then
    // mouseOver.
    sendMouse(left, line, "mouseOut", at);
    sendMouse(entered, line, "mouseOver", at);
}

// --- Natives

TextLineMirrorRegionObject::TextLineMirrorRegionObject(VTable* vtable, ScriptObject* prototype)
    : ScriptObject(vtable, prototype) {
    // Regions come from addRegion through constructInternal; this check is what stands against
    // construction by a script.
    PlayerToplevel::of(this).requireInternalConstruction(traits());
}

TextLineObject* TextLineMirrorRegionNatives::get_textLine(NativeCall&, Region* self) {
    return self->textLine;
}

TextLineMirrorRegionObject* TextLineMirrorRegionNatives::get_nextRegion(NativeCall&, Region* self) {
    return self->nextRegion;
}

TextLineMirrorRegionObject* TextLineMirrorRegionNatives::get_previousRegion(NativeCall&, Region* self) {
    return self->previousRegion;
}

EventDispatcherObject* TextLineMirrorRegionNatives::get_mirror(NativeCall&, Region* self) {
    return self->mirror;
}

ScriptObject* TextLineMirrorRegionNatives::get_bounds(NativeCall&, Region* self) {
    return self->bounds;
}

ContentElementObject* TextLineMirrorRegionNatives::get_element(NativeCall& call, Region* self) {
    // Only this getter depends on the line's validity; the others answer for an invalid line too.
    if (self->textLine->validity != TextLineObject::Validity::kValid)
        PlayerToplevel::of(call).throwIllegalOperationError(ErrorId::kInvalidTextLine);
    return self->element;
}

}  // namespace ork2
