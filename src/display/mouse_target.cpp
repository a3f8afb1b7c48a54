#include "display/button_areas.h"
#include "display/button_records.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/drawing/render_context.h"
#include "display/hit_test.h"
#include "display/mouse_rules.h"
#include "display/window_pixels.h"
#include "player/calls/ork1.h"
#include "player/calls/text.h"
#include "player/core/player.h"
#include "player/movie/character.h"

// Which of the objects at a point the mouse acts on. What is in an object comes before the object itself.

void HitTest::chooseTarget(DisplayObject& object, const Place& inside, Found* found) {
    const CharacterKind kind = object.character ? object.character->kind : kStageKind;
    if (kind == kEditTextKind) return chooseText(object, found);
    // A movie of the first machine in one of the second is no target for the mouse, but it has its own menu.
    const bool hasMenu = anyClip_ && !object.isOrk2Content();
    const bool scripted = object.ork2Object() && !hasMenu;
    // The Stage itself has no character: it is what the mouse is over where there is no target.
    const bool isMainTimeline = scripted && object.character && kind == kStageKind;
    const MouseRules rules = MouseRules::of(object);
    if (!rules.children) found->target = nullptr;
    if ((found->target && !found->targetYields) || !rules.enabled) return;

    bool hit = false;
    if (kind == kButtonKind) {
        hit = !inside.inMask &&
              (rules.hitArea ? isOnArea(object, *rules.hitArea, inside) : isOnButton(object, inside));
    } else if (kind == kTextLineKind) {
        hit = found->covered;
    } else if (object.isClip() || isMainTimeline) {
        DisplayObject* area = rules.hitArea;
        if (scripted) {
            if (!object.isOrk2Content() || object.isInsideButton()) return;
        } else if (object.hasButtonHandlers()) {
            area = ork1_calls::hitArea(*object.timeline);
        } else if (!anyClip_ || found->target) {
            if (object.ork2Object()) found->targetYields = false;
            return;
        }
        // What is not seen itself leaves the mouse to what is seen through it, unless it is a button.
        const bool reacts = !inside.inMask || object.hasButtonHandlers();
        hit = area ? isOnArea(object, *area, inside) : found->covered && reacts;
    }
    if (hit) found->takeTarget(object);
}

// Whether a button shows the text in a clip, as a part of its look. A form or link is there to be used if the
// button has a clip at rest, too, be it in other colours; one that came with the mouse would go again as it
// took the mouse.
static bool isCaption(const DisplayObject& text, bool isUsable) {
    const DisplayObject* part = &text;
    while (part && !part->isInsideButton()) part = part->parent;
    const Character* const around = part ? part->parent->character : nullptr;
    const auto* button = around ? around->as<ButtonCharacter>() : nullptr;
    if (!button || !isUsable) return button;
    ButtonRecordReader records(*button);
    while (records.next()) {
        const Character* const shown = records.placement.character;
        if ((records.uses & ButtonRecordReader::kUp) && shown && shown->kind == part->character->kind)
            return false;
    }
    return true;
}

void HitTest::chooseText(DisplayObject& text, Found* found) {
    if (text.isInsideButton() || !MouseRules::of(text).enabled) {
        found->target = nullptr;
        return;
    }
    if (!found->covered) return;
    const bool onLink = text_calls::isOverLink(text, toWindowPixels(list_, point_));
    // A picture in the text reacts by itself, unless it is just a part of a link.
    if (DisplayObject* picture = found->target) {
        const bool reacts = picture->hasButtonHandlers() || picture->character->kind == kButtonKind;
        if (reacts || !onLink) return;
    }
    found->takeTarget(text);
    // A label does not take the mouse from the button it is on.
    const bool isLabel = !onLink && !text_calls::isSelectable(text);
    found->targetYields =
        !text.ork2Object() && (isLabel || isCaption(text, onLink || text_calls::isInput(text)));
}

bool HitTest::isOnButton(DisplayObject& button, const Place& inside) {
    if (button.isOrk2Content()) return false;
    return anyHitArea(button, [&](DisplayObject& area) { return isOnArea(button, area, inside); });
}

// The area may be anywhere on the stage, or belong to its owner alone.
bool HitTest::isOnArea(DisplayObject& owner, DisplayObject& area, const Place& inside) {
    HitTest test(list_, point_);
    test.ignoreVisibility = true;
    if (area.parent) return test.findShape(area);
    area.setRenderContext(owner.cacheOwner());
    Place around = inside;
    around.drawnAt.reset();  // it is not seen there
    return test.search(area, around).shape;
}
