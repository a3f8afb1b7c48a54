/*
 * Reads and writes the colour transform of a clip through a script object that merely names the
 * clip. The name is resolved again at each call, so no pointer to the clip is kept between calls.
 * Both setters copy the current transform, alter the copy and pass it to change, which alone
 * writes to the clip. Multipliers are whole 256ths, so 256 means unchanged, and offsets are colour
 * units.
 */
#include "display/display_object.h"
#include "display/looks.h"
#include "foundation/numbers.h"
#include "player/core/player.h"
#include "player/movie/timeline.h"
#include "security/context.h"
#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"

// Color: the colour transform of the clip that its member "target" names.
namespace {

// No movie may tint the player's own panels, or fade them away.
bool isPlayersOwn(const DisplayObject& clip, const SecurityContext* caller) {
    // A panel is recognised by the security context of its script object. Code that runs in that
    // same context may still tint it.
    const Ork1Object* object = clip.timeline->scriptObject;
    const SecurityContext* owner = object ? object->securityContext.get() : nullptr;
    return owner && owner->isTrusted() && caller && caller != owner;
}

// Null means that there is no such clip or that the caller may not tint it. The methods treat both
// alike and return without effect or result.
DisplayObject* target(Ork1NativeCall& call) {
    Ork1Object* object = call.thisValue.isObject() ? call.thisValue.plain().object() : nullptr;
    Ork1Property* record = object ? object->findPropertyByCString("target") : nullptr;
    const Ork1Atom value = record ? record->value.get().plain() : Ork1Atom::undefined();
    DisplayObject* const clip = value.isUndefined() ? nullptr : call.clipNamedBy(value);
    return clip && !isPlayersOwn(*clip, call.asker()) ? clip : nullptr;
}

void change(DisplayObject& clip, ColorTransform transform) {
    transform.updateFlags();
    // The old looks must be taken before the transform is stored, or markChanges would have
    // nothing to compare with. The flag is set even if the new transform equals the old one.
    const Looks before(clip);
    clip.setColorTransform(transform);
    clip.flags |= DisplayObject::kScriptControlled;
    before.markChanges(clip);
}

void setRGB(Ork1NativeCall& call) {
    if (!call.argumentCount) return;
    const int32_t rgb = call.machine().toInt32(call.arguments[0]);
    DisplayObject* const clip = target(call);
    if (!clip) return;
    ColorTransform transform = clip->ext->colorTransform;
    // With multipliers of 0 the clip's own colours vanish and the offsets alone remain: 0xFF8000
    // gives 255, 128 and 0. Alpha keeps its multiplier and offset, so a faded clip stays faded.
    transform.redMultiplier = transform.greenMultiplier = transform.blueMultiplier = 0;
    transform.redOffset = rgb >> 16 & 0xFF;
    transform.greenOffset = rgb >> 8 & 0xFF;
    transform.blueOffset = rgb & 0xFF;
    change(*clip, transform);
}

void getRGB(Ork1NativeCall& call) {
    const DisplayObject* clip = target(call);
    if (!clip) return;
    // The multipliers play no part. Offsets 255, 128 and 0 give 16744448, which is 0xFF8000; a
    // blue offset of -1 sets all bits and makes the whole answer -1.
    const ColorTransform& transform = clip->ext->colorTransform;
    // Offsets below 0 fill what lies above them.
    call.result = call.machine().integer(transform.redOffset * 65536 | transform.greenOffset * 256 |
                                         transform.blueOffset);
}

// The members that stand for the pairs, in percent and in colour units.
constexpr struct {
    const char *multiplierName, *offsetName;
    int16_t ColorTransform::*multiplier;
    int16_t ColorTransform::*offset;
} kChannels[] = {
    {"ra", "rb", &ColorTransform::redMultiplier, &ColorTransform::redOffset},
    {"ga", "gb", &ColorTransform::greenMultiplier, &ColorTransform::greenOffset},
    {"ba", "bb", &ColorTransform::blueMultiplier, &ColorTransform::blueOffset},
    {"aa", "ab", &ColorTransform::alphaMultiplier, &ColorTransform::alphaOffset},
};

void setTransform(Ork1NativeCall& call) {
    Ork1Machine& machine = call.machine();
    Ork1Atom value = call.argument(0);
    Ork1Object* const object = machine.toObject(&value);
    DisplayObject* clip = target(call);
    if (!object || !clip) return;
    // Starting from the current values lets a script pass only some members; those it leaves out
    // stay as they are.
    ColorTransform transform = clip->ext->colorTransform;
    for (const auto& channel : kChannels) {
        Ork1Atom member;
        if (machine.getMemberByName(object, channel.multiplierName, &member)) {
            // Percent become 256ths, cut to a whole number: 50 gives 128, and 33 gives 84.48,
            // stored as 84. getTransform then answers 32.8125 and not 33.
            transform.*channel.multiplier = int16_t(truncToInt(machine.toNumber(member) * 256 / 100));
        }
        if (machine.getMemberByName(object, channel.offsetName, &member)) {
            transform.*channel.offset = int16_t(machine.toInt32(member));
        }
    }
    clip = target(call);  // the conversions may have removed it
    if (clip) change(*clip, transform);
}

void getTransform(Ork1NativeCall& call) {
    const DisplayObject* clip = target(call);
    Ork1Object* object = clip ? call.machine().newPlainObject(8) : nullptr;
    if (!object) return;
    call.result = Ork1Atom::rawObject(object);
    const ColorTransform transform = clip->ext->colorTransform;
    for (const auto& channel : kChannels) {
        // The divisor is a floating-point number so that fractions of a percent survive.
        object->setNumberMemberByName(channel.multiplierName, transform.*channel.multiplier * 100 / 256.0);
        object->setNumberMemberByName(channel.offsetName, transform.*channel.offset);
    }
}

constexpr Ork1NativeMethod kMethods[] = {{0, setRGB}, {1, setTransform}, {2, getRGB}, {3, getTransform}};

}  // namespace

const Ork1NativeClass colorClass{700, kMethods};
