/*
 * Turns the menu object that a script gave to an interactive object into the ScriptMenu the player
 * shows, and backs the script properties of menus and their items. ork2Menu first sends
 * menuSelect, so listeners can still change the menu, and then reads switches, custom items, edit
 * commands and the link. The custom items go along as an Ork2CustomMenu, through which a later
 * choice finds its way back to the script's item as menuItemSelect.
 */
#include "api/ui/context_menu.h"

#include "api/display/objects.h"
#include "api/events/raise.h"
#include "api/ui/context_menu.natives.h"
#include "player/calls/menu.h"
#include "player/core/player.h"

namespace ork2 {
namespace {

constexpr int kFirstWithClipboard = 10;  // movie version

// Only the Boolean true switches an item on; nothing is converted, so the number 1 leaves it off.
bool isOn(const ScriptObject& switches, String* name) {
    return PlayerToplevel::of(&switches).getPublicProperty(switches.atom(), name) == Atom::fromBool(true);
}

// Goes by the version of the code that is running, not of the object that shows the menu: 10
// passes, 9 does not.
bool knowsClipboard(NativeCall& call) {
    return PlayerToplevel::of(call).currentSecurityContext().version >= kFirstWithClipboard;
}

// Keeps the script items in step with the plain entries the player shows: the same index means the
// same item in both lists, and choose depends on it.
class Ork2CustomMenu final : public CustomMenu {
  public:
    Ork2CustomMenu(InteractiveObjectObject& owner, InteractiveObjectObject* target)
        : CustomMenu(GC::of(&owner)), owner_(&owner), target_(target) {}

    void add(ContextMenuItemObject* item) {
        // Must come before push_back, while the size is still the index of the new entry: with two
        // entries present, the third goes to index 2.
        objects_[items.size()] = item;
        items.push_back({item->caption->toUTF8(), item->separatorBefore, item->enabled});
    }

    void choose(size_t index) override {
        PlayerVmCore& core = PlayerVmCore::of(owner_->core());
        // The index counts only entries that were added. With A, a hidden B and C, choosing C
        // arrives as 1.
        dispatchContextMenuEvent(*objects_[index], core.name<"menuItemSelect">(), owner_, target_);
    }

  private:
    InteractiveObjectObject *const owner_, *const target_;
    ContextMenuItemObject* objects_[kMaxItems] = {};
};

void readCustomItems(ArrayObject& list, CaptionCheck isAllowed, Ork2CustomMenu* out) {
    const PlayerToplevel& top = PlayerToplevel::of(&list);
    size_t found = 0;
    for (uint32_t i = 0; i < list.length() && found < CustomMenu::kMaxItems; ++i) {
        auto* item = top.as<ContextMenuItemObject>(list.getUintProperty(i), ContextMenuItemNatives::kClass);
        // Entries of another type, without a caption, or with one that isAllowed refuses are
        // passed over and take no place.
        if (!item || !item->caption || item->caption->empty() || !isAllowed(item->caption->toUTF8()))
            continue;
        // Counted before the visibility test, so hidden items use up places too. This also keeps
        // add within the kMaxItems slots of objects_.
        ++found;
        if (item->visible) out->add(item);
    }
}

void readBuiltInItems(PlayerVmCore& core, const ContextMenuObject& menu, BuiltInItems* out) {
    out->zoom = menu.isBuiltInItemEnabled(core.name<"zoom">());
    out->quality = menu.isBuiltInItemEnabled(core.name<"quality">());
    out->play = menu.isBuiltInItemEnabled(core.name<"play">());
    out->loop = menu.isBuiltInItemEnabled(core.name<"loop">());
    out->rewind = menu.isBuiltInItemEnabled(core.name<"rewind">());
    out->print = menu.isBuiltInItemEnabled(core.name<"print">());
}

uint32_t editCommands(PlayerVmCore& core, const ContextMenuObject& menu) {
    String* const names[] = {core.name<"cut">(), core.name<"copy">(), core.name<"paste">(),
                             core.name<"clear">(), core.name<"selectAll">()};
    uint32_t commands = 0;
    for (size_t i = 0; i < std::size(names); ++i) {
        // The bits follow the order of the names, from cut = 2 and copy = 4 up to selectAll = 32,
        // with the lowest bit left clear. Cut and paste together give 2 + 8 = 10. Reordering the
        // names would change the commands.
        if (menu.isClipboardItemEnabled(names[i])) commands |= 2u << i;
    }
    return commands;
}

}  // namespace

bool ContextMenuObject::isBuiltInItemEnabled(String* name) const {
    return !builtInItems || isOn(*builtInItems, name);
}

bool ContextMenuObject::isClipboardItemEnabled(String* name) const {
    return clipboardItems && isOn(*clipboardItems, name);
}

// --- Natives

#define FIELD(Class, Type, name)                                                    \
    Type Class##Natives::get_##name(NativeCall&, Class##Object* self) {             \
        return self->name;                                                          \
    }                                                                               \
    void Class##Natives::set_##name(NativeCall&, Class##Object* self, Type value) { \
        self->name = value;                                                         \
    }

// These accessors pass values through unchanged. Null captions or foreign entries among the custom
// items are sorted out only when the menu is built.
FIELD(ContextMenu, ScriptObject*, builtInItems)
FIELD(ContextMenu, ArrayObject*, customItems)
FIELD(ContextMenu, URLRequestObject*, link)
FIELD(ContextMenu, ScriptObject*, clipboardItems)
FIELD(ContextMenu, bool, clipboardMenu)
FIELD(ContextMenuItem, String*, caption)
FIELD(ContextMenuItem, bool, separatorBefore)
FIELD(ContextMenuItem, bool, enabled)
FIELD(ContextMenuItem, bool, visible)

void ContextMenuNatives::initLinkAndClipboardProperties(NativeCall& call, ContextMenuObject* self) {
    // For older movies clipboardItems stays as it was; while it is null, each clipboard item
    // counts as disabled.
    if (!knowsClipboard(call)) return;
    self->clipboardItems =
        PlayerToplevel::of(call).make<ScriptObject>(ContextMenuClipboardItemsNatives::kClass);
}

void ContextMenuNatives::cloneLinkAndClipboardProperties(NativeCall& call, ContextMenuObject* self,
                                                         ContextMenuObject* copy) {
    if (!knowsClipboard(call)) return;
    PlayerToplevel& top = PlayerToplevel::of(call);
    copy->clipboardMenu = self->clipboardMenu;
    // Both menus share the one link object, whereas the clipboard switches are cloned through
    // their script method.
    copy->link = self->link;
    copy->clipboardItems =
        self->clipboardItems ? top.callMethod(self->clipboardItems->atom(), top.vm().name<"clone">()).object()
                             : nullptr;
}

}  // namespace ork2

using namespace ork2;

std::optional<menu_calls::ScriptMenu> menu_calls::ork2Menu(DisplayObject& object, DisplayObject& mouseTarget,
                                                           CaptionCheck isAllowed) {
    InteractiveObjectObject* const owner = InteractiveObjectObject::of(&object);
    auto* const menu = owner ? static_cast<ContextMenuObject*>(owner->contextMenu.get()) : nullptr;
    // No script object or no menu on it means no result, and no event is sent either.
    if (!menu) return {};
    PlayerVmCore& core = PlayerVmCore::of(owner->core());
    InteractiveObjectObject* const target = InteractiveObjectObject::of(&mouseTarget);
    // A listener may take the object away.
    const Timeline* const around = object.scopeTimeline();
    // Null when no timeline surrounds the object or its movie has no code context; enterScripts
    // then gets null.
    PlayerCodeContext* const context = around ? PlayerCodeContext::ifMade(*around->movie) : nullptr;
    // Sent before anything is read, so items that a listener adds or changes show up in this very
    // menu. Without a script object under the mouse there is no target and no event.
    if (target) dispatchContextMenuEvent(*menu, core.name<"menuSelect">(), owner, target);

    ScriptMenu result;
    auto custom = std::make_unique<Ork2CustomMenu>(*owner, target);
    // Reading switches and items goes through script properties, so it is done inside
    // enterScripts, with the context found before the event.
    enterScripts(core, nullptr, context, [&] {
        readBuiltInItems(core, *menu, &result.builtIn);
        if (menu->customItems) readCustomItems(*menu->customItems, isAllowed, custom.get());
        // With clipboardMenu off, the clipboard switches are not even read.
        if (menu->clipboardMenu) result.editCommands = editCommands(core, *menu);
        if (menu->link && menu->link->url) {
            result.link = menu->link->makeLink();
            // Replaces whatever target the link had, so it opens in a new window.
            result.link->target.assign("_blank");
        }
    });
    result.custom = std::move(custom);
    return result;
}
