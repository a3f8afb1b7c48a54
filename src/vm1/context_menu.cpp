/*
 * Builds the context menu that a script has defined for a clip. ork1Menu finds the menu object,
 * lets its "onSelect" handler run, and then reads the switches of the built-in items and the list
 * of custom ones. The custom items go into an Ork1CustomMenu, which keeps the script object of
 * each, so that choose can call the handler of the right one later.
 */
#include "display/display_object.h"
#include "player/calls/menu.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "security/scoped_context.h"
#include "vm1/ork1_machine.h"

// The ContextMenu that a script has stored as the member "menu" of a clip, button or text field.

namespace {

constexpr char kOnSelect[] = "onSelect";

// Reads an object's members; what is missing is undefined.
class Members {
  public:
    Members(Ork1Machine& machine, Ork1Object* object) : machine_(machine), object_(object) {}

    Ork1Atom operator[](const char* name) const {
        Ork1Atom value;
        machine_.getMemberByName(object_, name, &value);
        return value;
    }
    // Anything that is not an object, a missing member too, gives null.
    Ork1Object* object(const char* name) const {
        const Ork1Atom value = (*this)[name];
        return value.isObject() ? value.object() : nullptr;
    }
    // A missing member counts as false.
    bool flag(const char* name) const { return machine_.toBoolean((*this)[name]); }

  private:
    Ork1Machine& machine_;
    Ork1Object* const object_;
};

class Ork1CustomMenu final : public CustomMenu {
  public:
    Ork1CustomMenu(Ork1Machine& machine, Ork1Object* owner)
        : CustomMenu(machine.player.gc), machine_(machine), owner_(owner) {}

    void add(Ork1Object* item, Item shown) {
        // Stored before the push, while items.size() is still the index of the new item. Both
        // lists thus share their indices, on which choose relies. The caller must not add more
        // than kMaxItems.
        objects_[items.size()] = item;
        items.push_back(std::move(shown));
    }

    void choose(size_t index) override {
        Ork1Object* const item = objects_[index];
        // The handler gets the owner of the menu and the chosen item. What it has queued is run at
        // once.
        machine_.callHandler(item, kOnSelect, {machine_.objectAtom(owner_), machine_.objectAtom(item)});
        machine_.player.runQueuedScripts();
    }

  private:
    Ork1Machine& machine_;
    Ork1Object* const owner_;
    Ork1Object* objects_[kMaxItems] = {};
};

// Games have things of their own that they call their menu.
bool isContextMenu(const Members& menu) {
    // One of the two members is enough, and it must be an object.
    return menu.object("builtInItems") || menu.object("customItems");
}

void readBuiltInItems(const Members& flags, BuiltInItems* out) {
    out->zoom = flags.flag("zoom");
    out->quality = flags.flag("quality");
    out->play = flags.flag("play");
    out->loop = flags.flag("loop");
    out->rewind = flags.flag("rewind");
    out->print = flags.flag("print");
}

void readCustomItems(Ork1Machine& machine, Ork1Object* list, CaptionCheck isAllowed, Ork1CustomMenu* out) {
    // The length comes from the script and may be huge or wrong, so the loop also ends at
    // kMaxItems and when the time for scripts is up.
    const int32_t count = machine.toInt32(Members(machine, list)["length"]);
    size_t found = 0;
    for (int32_t i = 0; i < count && found < CustomMenu::kMaxItems && !machine.isOutOfTime(); ++i) {
        Ork1Atom value;
        machine.getMemberOrVariable(list, machine.indexName(i), &value);
        if (!value.isObject()) continue;
        const Members item(machine, value.object());
        const Ork1Atom caption = item["caption"];
        // Tested before the conversion to text, which would otherwise turn a missing caption into
        // a word.
        if (caption.isUndefined() || caption.isNull()) continue;
        const std::string text = machine.toString(caption)->utf8();
        if (text.empty() || !isAllowed(text)) continue;
        // Hidden items count towards the limit as well: if kMaxItems items with allowed captions
        // are hidden, a visible one after them is not reached.
        ++found;
        const bool separator = item.flag("separatorBefore"), enabled = item.flag("enabled");
        // An object with nothing but a caption is not shown, since its missing "visible" reads as
        // false.
        if (item.flag("visible")) out->add(value.object(), {text, separator, enabled});
    }
}

}  // namespace

std::optional<menu_calls::ScriptMenu> menu_calls::ork1Menu(DisplayObject& owner, DisplayObject&,
                                                           CaptionCheck isAllowed) {
    Player& player = owner.player();
    Ork1Object* const object = owner.timeline ? owner.timeline->scriptObject.get() : nullptr;
    if (!object || !player.ork1) return {};
    Ork1Machine& machine = *player.ork1;
    // Set before the first member is read, so that reading and the handlers run with the rights of
    // the clip's own context.
    const CalleeRights rights(player, object->securityContext);
    Ork1Object* const menu = Members(machine, object).object("menu");
    if (!menu) return {};
    const Members members(machine, menu);
    // Checked before the handler is called, or a game's own "menu" object would get an "onSelect"
    // call.
    if (!isContextMenu(members)) return {};

    // Runs before the items are read, so that the handler can still change them for this very
    // menu.
    machine.callHandler(menu, kOnSelect, {machine.objectAtom(object), machine.objectAtom(menu)});
    player.runQueuedScripts();
    ScriptMenu result;
    if (Ork1Object* flags = members.object("builtInItems"))
        readBuiltInItems(Members(machine, flags), &result.builtIn);
    // Made even without a list of custom items; the menu then has none.
    auto custom = std::make_unique<Ork1CustomMenu>(machine, object);
    if (Ork1Object* list = members.object("customItems"))
        readCustomItems(machine, list, isAllowed, custom.get());
    result.custom = std::move(custom);
    return result;
}
