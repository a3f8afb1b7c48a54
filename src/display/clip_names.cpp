#include "display/clip_names.h"

#include <bitset>

#include "display/display_object.h"
#include "vm1/object/ork1_string.h"

namespace {

constexpr uint32_t kAlignment = 16, kBits = 1 << 16;

// By the address of the name in lower case, which stays while an object has the name.
std::bitset<kBits> given;

uint32_t bitOf(Ork1Atom name) {
    return toWord(name.text()->lowerName()) / kAlignment % kBits;
}

}  // namespace

void setClipName(DisplayObject& object, Ork1Atom name) {
    object.name = name;
    if (name.plain().tag() == Ork1Atom::kName) given.set(bitOf(name));
}

bool mayNameClip(Ork1Atom name) {
    return given[bitOf(name)];
}
