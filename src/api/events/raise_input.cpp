// The events of raise.h that tell what the user does.
#include "api/events/input_events.natives.h"
#include "api/events/raise.h"
#include "display/stage_space.h"
#include "player/core/devices.h"
#include "player/core/player.h"
#include "security/scoped_context.h"

namespace ork2 {
namespace {

// The keys as they are at the moment of construction. It is made while the event object is being
// built, so an event that nobody hears asks for no key.
struct Modifiers {
    explicit Modifiers(const Player& player)
        : shift(player.isKeyDown(KeyEvent::kShiftCode)),
          control(player.isKeyDown(KeyEvent::kControlCode)),
          alt(player.isKeyDown(KeyEvent::kAltCode)) {}

    // The event constructors take these in another order: control, alt, shift. All are bools, so a
    // mix-up would compile unnoticed.
    bool shift, control, alt;
};

// A second object that an event tells of, unless the listeners of `host` must not get hold of it.
class Mention {
  public:
    // Without `other` there is nothing to tell and nothing hidden. With `other` but no host, or
    // with access refused, `object` is null and isHidden_ true. `object` must stay declared before
    // isHidden_: members are initialised in order of declaration, and isHidden_ reads it.
    Mention(const EventDispatcherObject* host, EventDispatcherObject* other)
        : object(other && host && isShared(*host->creatorContext, *other->creatorContext) ? other : nullptr),
          isHidden_(other && !object) {}

    // Lets a listener tell "there is none" from "there is one that you may not have", as the
    // object is null in both cases. The property is set after construction because the
    // constructors are not given it.
    EventObject* flagIfHidden(EventObject* event, String* flag) const {
        if (isHidden_) event->toplevel().setPublicProperty(event->atom(), flag, Atom::fromBool(true));
        return event;
    }

    const ScriptObject* const object;

  private:
    // Access must be allowed both ways: if a may reach b but b may not reach a, the object stays
    // hidden.
    static bool isShared(SecurityContext& a, SecurityContext& b) {
        if (&a == &b) return true;
        // Being refused is an ordinary answer here, so the warnings are off until the function
        // returns.
        const ScopedSecurityWarnings quiet(*GC::of(&a)->player, false);
        return a.checkAccess(&b) == AccessStatus::kAllowed && b.checkAccess(&a) == AccessStatus::kAllowed;
    }

    const bool isHidden_;
};

}  // namespace

EventObject* constructMouseEvent(EventDispatcherObject& at, String* type, Flow flow, double localX,
                                 double localY, const ScriptObject* related, int32_t delta) {
    const Player& player = PlayerVmCore::of(at.core()).player;
    const Modifiers keys(player);
    return constructEvent(at, MouseEventNatives::kClass, type, flow, localX, localY, related, keys.control,
                          keys.alt, keys.shift, player.devices.mouseIsDown, delta);
}

void dispatchMouseEvent(EventDispatcherObject& at, String* type, Flow flow, EventDispatcherObject* related,
                        int32_t delta, AncestorChain::Path former) {
    const auto make = [&] {
        PlayerVmCore& core = PlayerVmCore::of(at.core());
        // Worked out inside make, so an unheard mouse event costs no conversion. The position goes
        // from device pixels to twips on the stage, then to the target's own space, and at last to
        // pixels: 200 twips are 10 pixels.
        Point local = core.player.stagePoint(core.player.devices.mousePixels);
        // A target without a native object keeps the stage's coordinates.
        if (at.nativeObject) stageToLocal(*at.nativeObject, &local);
        const Mention other(&at, related);
        EventObject* event = constructMouseEvent(at, type, flow, twipsToPixels(local.x),
                                                 twipsToPixels(local.y), other.object, delta);
        return other.flagIfHidden(event, core.name<"isRelatedObjectInaccessible">());
    };
    raiseEvent(at, type, "[mouseEvent]", make, former);
}

// Bubbles but cannot be cancelled, hence no answer to the caller.
void dispatchKeyboardEvent(EventDispatcherObject& at, String* type, int32_t charCode, int32_t keyCode,
                           int32_t keyLocation, SecurityContext* actedIn) {
    const auto make = [&] {
        const Modifiers keys(PlayerVmCore::of(at.core()).player);
        return constructEvent(at, KeyboardEventNatives::kClass, type, Flow::kBubbles, charCode, keyCode,
                              keyLocation, keys.control, keys.alt, keys.shift);
    };
    raiseEvent(at, type, "[keyboardEvent]", make, {}, actedIn);
}

bool dispatchFocusEvent(EventDispatcherObject& at, String* type, Flow flow, EventDispatcherObject* related,
                        int32_t keyCode, SecurityContext* actedIn) {
    const auto make = [&] {
        PlayerVmCore& core = PlayerVmCore::of(at.core());
        const Mention other(&at, related);
        // Of the modifier keys a focus event carries shift alone.
        EventObject* event = constructEvent(at, FocusEventNatives::kClass, type, flow, other.object,
                                            Modifiers(core.player).shift, keyCode);
        return other.flagIfHidden(event, core.name<"isRelatedObjectInaccessible">());
    };
    return raiseEvent(at, type, "[focusEvent]", make, {}, actedIn) == Raised::kPrevented;
}

void dispatchContextMenuEvent(EventDispatcherObject& at, String* type, EventDispatcherObject* owner,
                              EventDispatcherObject* mouseTarget) {
    raiseEvent(at, type, nullptr, [&] {
        // The host is `owner`, not the menu or item at which the event is raised. With a mouse
        // target but no owner, the target counts as hidden.
        const Mention target(owner, mouseTarget);
        EventObject* event =
            constructEvent(at, ContextMenuEventNatives::kClass, type, Flow::kAtTarget, target.object, owner);
        return target.flagIfHidden(event, PlayerVmCore::of(at.core()).name<"isMouseTargetInaccessible">());
    });
}

}  // namespace ork2
