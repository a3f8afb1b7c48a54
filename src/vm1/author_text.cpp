/*
 * Turns script values into UTF-8 and hands them to the trace of the player.
 */
#include "vm1/author_text.h"

#include <utility>

#include "foundation/strings/utf.h"
#include "player/core/player.h"
#include "vm1/ork1_machine.h"

OwnedText authorText(Ork1Machine& machine, Ork1Atom value) {
    constexpr int kFirstWithUnicode = 6;
    if (value.isText() && !value.text()->isLegacy()) return copyString(value.text()->utf8());
    OwnedText text = machine.toCString(value);
    // Before version 6 the bytes are in the encoding of the system's script and need converting.
    // Null is passed on, and trace() then prints nothing.
    return machine.version() >= kFirstWithUnicode || !text
               ? std::move(text)
               : OwnedText(convertToUtf8(text.get(), kEncodingSystemScript));
}

void trace(Ork1Machine& machine, Ork1Atom value) {
    if (value.isUndefined()) return machine.player.trace("undefined");
    const OwnedText text = authorText(machine, value);
    if (text) machine.player.trace(text.get());
}
