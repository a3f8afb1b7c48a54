/*
 * Gives scripts the properties of display objects that take part in input: tab order, focus,
 * mouse, context menu and accessibility. Some are kept in the script object, while the tab index
 * and the focus rectangle live in its native half, which may be missing, so those methods check
 * for it. A change of the tab settings sends a bubbling event after the new value is stored; the
 * other setters send none.
 */
#include "api/display/interactive_object.natives.h"

#include "api/display/objects.h"
#include "api/events/raise.h"
#include "api/integration/toplevel.h"
#include "api/ui/context_menu.h"
#include "player/core/player.h"

namespace ork2 {

// Null if the display object has no script object yet, or one of another class.
InteractiveObjectObject* InteractiveObjectObject::of(const DisplayObject* object) {
    DisplayObjectObject* any = DisplayObjectObject::of(object);
    return any ? PlayerToplevel::of(any).as<InteractiveObjectObject>(any->atom(),
                                                                     InteractiveObjectNatives::kClass)
               : nullptr;
}

// Looks up a setting by its name, with exact case, in a table of pointers to members. A name that
// is not in the table gives a default Preference, so a new setting needs its entry here.
Preference InteractiveObjectObject::preference(std::string_view name) const {
    static constexpr std::pair<std::string_view, Preference InteractiveObjectObject::*> kPreferences[] = {
        {"tabEnabled", &InteractiveObjectObject::tabEnabled},
        {"tabChildren", &InteractiveObjectObject::tabChildren},
        {"useHandCursor", &InteractiveObjectObject::useHandCursor},
        {"enabled", &InteractiveObjectObject::enabled},
        {"trackAsMenu", &InteractiveObjectObject::trackAsMenu}};
    for (const auto& [known, field] : kPreferences) {
        if (known == name) return this->*field;
    }
    return {};
}

// Asks the player whether the object is a tab stop now. This can differ from the stored
// preference, and is false without a native half.
bool InteractiveObjectNatives::get_tabEnabled(NativeCall&, InteractiveObjectObject* self) {
    return self->nativeObject && self->nativeObject->player().isTabStop(*self->nativeObject);
}

void InteractiveObjectNatives::set_tabEnabled(NativeCall& call, InteractiveObjectObject* self, bool value) {
    // Must be asked before the value is stored, as the answer may depend on it. The value is
    // stored even if nothing changes: it then becomes an explicit preference, but no event is
    // sent.
    const bool changes = value != get_tabEnabled(call, self);
    self->tabEnabled = value;
    if (changes)
        dispatchEventOfType(*self, PlayerVmCore::of(call.core).name<"tabEnabledChange">(), Flow::kBubbles);
}

int32_t InteractiveObjectNatives::get_tabIndex(NativeCall&, InteractiveObjectObject* self) {
    return self->nativeObject ? self->nativeObject->ext->tabIndex : 0;
}

void InteractiveObjectNatives::set_tabIndex(NativeCall& call, InteractiveObjectObject* self, int32_t value) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    // -1 is the one negative value that is let through. The check comes first, so a bad index
    // throws even without a native half.
    if (value != -1) top.checkNonNegative(value, "tabIndex");
    // Setting the same index again sends no event.
    if (!self->nativeObject || value == self->nativeObject->ext->tabIndex) return;
    self->nativeObject->setTabIndex(value);
    dispatchEventOfType(*self, top.vm().name<"tabIndexChange">(), Flow::kBubbles);
}

Atom InteractiveObjectNatives::get_focusRect(NativeCall&, InteractiveObjectObject* self) {
    // Three states in one number: negative is null for scripts, 0 is false and 1 is true.
    const int8_t own = self->nativeObject ? self->nativeObject->ext->focusRect : -1;
    return own < 0 ? Atom::null() : Atom::fromBool(own);
}

void InteractiveObjectNatives::set_focusRect(NativeCall&, InteractiveObjectObject* self, Atom value) {
    // Null and undefined take the object's own choice back, and get_focusRect returns null again.
    // Of all other values only true itself gives 1; the rest give 0.
    if (self->nativeObject)
        self->nativeObject->setFocusRect(value.isNullOrUndefined() ? -1 : value == Atom::fromBool(true));
}

bool InteractiveObjectNatives::get_mouseEnabled(NativeCall&, InteractiveObjectObject* self) {
    return self->mouseEnabled;
}

void InteractiveObjectNatives::set_mouseEnabled(NativeCall&, InteractiveObjectObject* self, bool value) {
    self->mouseEnabled = value;
}

bool InteractiveObjectNatives::get_doubleClickEnabled(NativeCall&, InteractiveObjectObject* self) {
    return self->doubleClickEnabled;
}

void InteractiveObjectNatives::set_doubleClickEnabled(NativeCall&, InteractiveObjectObject* self,
                                                      bool value) {
    self->doubleClickEnabled = value;
}

ContextMenuObject* InteractiveObjectNatives::get_contextMenu(NativeCall&, InteractiveObjectObject* self) {
    // The cast is unchecked and relies on the setter below, which takes nothing but a
    // ContextMenuObject or null.
    return static_cast<ContextMenuObject*>(self->contextMenu.get());
}

void InteractiveObjectNatives::set_contextMenu(NativeCall&, InteractiveObjectObject* self,
                                               ContextMenuObject* value) {
    self->contextMenu = value;
}

ScriptObject* InteractiveObjectNatives::get_accessibilityImplementation(NativeCall&,
                                                                        InteractiveObjectObject* self) {
    return self->accessibilityImplementation;
}

void InteractiveObjectNatives::set_accessibilityImplementation(NativeCall&, InteractiveObjectObject* self,
                                                               ScriptObject* value) {
    self->accessibilityImplementation = value;
}

}  // namespace ork2
