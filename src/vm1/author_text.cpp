#include "vm1/author_text.h"

#include <utility>

#include "foundation/strings/utf.h"
#include "player/core/player.h"
#include "vm1/ork1_machine.h"

OwnedText authorText(Ork1Machine& machine, Ork1Atom value) {
    constexpr int kFirstWithUnicode = 6;
    const bool isUtf8 = value.isText() ? !value.text()->isLegacy() : machine.version() >= kFirstWithUnicode;
    OwnedText text = machine.toCString(value);
    return isUtf8 || !text ? std::move(text) : OwnedText(convertToUtf8(text.get(), kEncodingSystemScript));
}

void trace(Ork1Machine& machine, Ork1Atom value) {
    if (value.isUndefined()) return machine.player.trace("undefined");
    const OwnedText text = authorText(machine, value);
    if (text) machine.player.trace(text.get());
}
