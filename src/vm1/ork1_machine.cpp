/*
 * Sets up the script machine of a player and takes it down again. The constructor first enters
 * itself in player.ork1, then makes the shared empty string and extension, and then interns the
 * names that the machine looks for, so that what is made later finds the earlier things in place.
 * The destructor withdraws the pointer.
 */
#include "vm1/ork1_machine.h"

#include <cassert>
#include <string>

#include "memory/script_thread.h"
#include "player/core/player.h"
#include "vm1/guest_listeners.h"
#include "vm1/load_targets.h"
#include "vm1/object/intern_table.h"
#include "vm1/object/ork1_hashtable.h"

// The members in this list are built before player.ork1 is set, so their constructors cannot reach
// this machine through the player.
Ork1Machine::Ork1Machine(Player& player)
    : GCRootRegion(player.gc),
      player(player),
      operandStack(player.gc),
      thrownValues(player.gc),
      registerStack(player.gc),
      guestListeners(std::make_unique<GuestListeners>(player)),
      clipLoads(std::make_unique<ClipLoads>(player.gc)),
      internTable_(std::make_unique<Ork1InternTable>(player)) {
    player.ork1 = this;  // what is made from here on asks for it
    // Not made by fromUtf16(), which answers the player's empty string for an empty text: that is
    // this very member, still null.
    emptyString = Ork1String::copyOf(player.gc, u"", 0, false);
    defaultExtension = gcNew<Ork1Extension>(player.gc, 0);

    // Each row holds a reference, so the loop fills `names` itself, and a name added there needs a
    // row here. Case counts: "movieclip" is an answer of typeOf(), "MovieClip" names the class.
    const struct {
        AtomMember1& name;
        const char16_t* text;
    } known[] = {{names.proto, u"__proto__"},
                 {names.constructor, u"constructor"},
                 {names.hiddenConstructor, u"__constructor__"},
                 {names.prototype, u"prototype"},
                 {names.resolve, u"__resolve"},
                 {names.length, u"length"},
                 {names.thisName, u"this"},
                 {names.super, u"super"},
                 {names.arguments, u"arguments"},
                 {names.callee, u"callee"},
                 {names.caller, u"caller"},
                 {names.valueOf, u"valueOf"},
                 {names.toString, u"toString"},
                 {names.global, u"_global"},
                 {names.root, u"_root"},
                 {names.parent, u"_parent"},
                 {names.listeners, u"_listeners"},
                 {names.broadcastMessage, u"broadcastMessage"},
                 {names.number, u"number"},
                 {names.string, u"string"},
                 {names.boolean, u"boolean"},
                 {names.object, u"object"},
                 {names.function, u"function"},
                 {names.movieClip, u"movieclip"},
                 {names.undefined, u"undefined"},
                 {names.null, u"null"},
                 {names.objectClass, u"Object"},
                 {names.functionClass, u"Function"},
                 {names.arrayClass, u"Array"},
                 {names.movieClipClass, u"MovieClip"},
                 {names.numberClass, u"Number"},
                 {names.stringClass, u"String"},
                 {names.booleanClass, u"Boolean"}};
    for (const auto& [name, text] : known) {
        const auto length = uint32_t(std::char_traits<char16_t>::length(text));
        name = Ork1Atom::name(internTable_->intern(text, length, false));
        // Works out the facts now and keeps them with the string. isKnownAsPlain() only reads them
        // and says false until then.
        name.get().text()->nameInfo(player);
    }

    // Every collection marks the built-in classes, which must not happen for every few new numbers.
    constexpr uint32_t kStartPages = 768;
    // This only ever raises the threshold: 200 becomes 768, 1000 stays.
    player.gc->startThreshold = std::max(player.gc->startThreshold, kStartPages);
}

Ork1Machine::~Ork1Machine() {
    assert(script_thread::isCurrent());
    // The members are destroyed after this body, so while they go the player already has no
    // machine.
    player.ork1 = nullptr;
}
