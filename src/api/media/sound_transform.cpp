/*
 * Converts between the fractions that scripts use and the whole percents of the sound records, and
 * applies such transforms to the player, through buttons too, and to sprites. A script's object
 * holds its values as they were set, and record cuts them to percents each time a transform is
 * taken over. After a stored transform has changed, the sounds that depend on it must be updated,
 * or they go on with the old one.
 */
#include "api/media/sound_transform.h"

#include <cmath>

#include "api/display/objects.h"
#include "api/display/simple_button.natives.h"
#include "api/display/sprite.natives.h"
#include "api/media/sound_channel.h"
#include "api/media/sound_transform.natives.h"
#include "media/sound/mixer/media_state.h"
#include "media/sound/mixer/timeline_sound.h"

namespace ork2 {
namespace {

// Cut off, so that a fade by a factor ends; but a share of whole percents is that many, though 0.29 * 100 is
// a little less.
int32_t toPercent(double share) {
    // 0.29 * 100 gives 28.999999999999996, which the hair lifts over 29, while 0.299 still becomes
    // 29. It takes the sign of the share, so -0.29 gives -29.
    constexpr double kHair = 1e-6;
    const double percent = std::trunc(share * 100 + std::copysign(kHair, share));
    // NaN counts as 0, and infinities and other values too large for an integer end at INT32_MAX
    // or its negative.
    return std::isnan(share) ? 0 : int32_t(std::clamp<double>(percent, -INT32_MAX, INT32_MAX));
}

}  // namespace

SoundTransformObject* SoundTransformObject::make(PlayerToplevel& top, const SoundTransformRecord& record) {
    auto* const made = top.make<SoundTransformObject>(SoundTransformNatives::kClass);
    made->volume = record.volume / 100.0;
    made->setShares(record);
    return made;
}

SoundTransformRecord SoundTransformObject::record() const {
    return {.volume = toPercent(volume),
            .leftToLeft = toPercent(leftToLeft),
            .rightToLeft = toPercent(rightToLeft),
            .leftToRight = toPercent(leftToRight),
            .rightToRight = toPercent(rightToRight)};
}

void SoundTransformObject::setShares(const SoundTransformRecord& record) {
    leftToLeft = record.leftToLeft / 100.0;
    rightToLeft = record.rightToLeft / 100.0;
    leftToRight = record.leftToRight / 100.0;
    rightToRight = record.rightToRight / 100.0;
}

// Scripts read back exactly what they set: a volume of 0.555 stays so here, though record makes 55
// of it. No range is enforced.
#define FIELD_NATIVES(field)                                                                         \
    double SoundTransformNatives::get_##field(NativeCall&, SoundTransformObject* self) {             \
        return self->field;                                                                          \
    }                                                                                                \
    void SoundTransformNatives::set_##field(NativeCall&, SoundTransformObject* self, double value) { \
        self->field = value;                                                                         \
    }
FIELD_NATIVES(volume)
FIELD_NATIVES(leftToLeft)
FIELD_NATIVES(leftToRight)
FIELD_NATIVES(rightToLeft)
FIELD_NATIVES(rightToRight)
#undef FIELD_NATIVES

double SoundTransformNatives::get_pan(NativeCall&, SoundTransformObject* self) {
    return double(self->record().pan()) / 100;
}

// The pan is not stored but worked out from the four shares when it is read. Setting it replaces
// all four, and the volume stays.
void SoundTransformNatives::set_pan(NativeCall&, SoundTransformObject* self, double value) {
    self->setShares(self->record().withPan(toPercent(value)));
}

// --- Of the player, and of a clip

SoundTransformObject* playerSoundTransform(PlayerToplevel& top) {
    return SoundTransformObject::make(top, MediaState::of(top.player()).transform);
}

void setPlayerSoundTransform(PlayerToplevel& top, const SoundTransformObject* transform) {
    top.checkNullArgument(transform, "sndTransform");
    MediaState::of(top.player()).transform = transform->record();
    updateSoundTransforms(top.player());
    // Channels hold a transform already composed with the player's, so they have to compose it
    // anew.
    SoundChannelObject::updateAll(top.vm());
}

// A button has no transform of its own: its property reads and changes that of the whole player.
SoundTransformObject* SimpleButtonNatives::get_soundTransform(NativeCall& call, SimpleButtonObject*) {
    return playerSoundTransform(PlayerToplevel::of(call));
}

void SimpleButtonNatives::set_soundTransform(NativeCall& call, SimpleButtonObject*,
                                             SoundTransformObject* value) {
    setPlayerSoundTransform(PlayerToplevel::of(call), value);
}

SoundTransformObject* SpriteNatives::get_soundTransform(NativeCall& call, SpriteObject* self) {
    const TimelineSound* const sound = self->timeline() ? TimelineSound::find(*self->timeline()) : nullptr;
    return SoundTransformObject::make(PlayerToplevel::of(call),
                                      sound ? sound->transform : SoundTransformRecord());
}

void SpriteNatives::set_soundTransform(NativeCall& call, SpriteObject* self, SoundTransformObject* value) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(value, "soundTransform");
    // Null is an error even for a sprite without a timeline, but a valid transform has nowhere to
    // go there and is dropped.
    if (!self->timeline()) return;
    TimelineSound::of(*self->timeline()).transform = value->record();
    // Channels that scripts started need no update here, since they are composed from the player's
    // transform and their own, without any clip's.
    updateSoundTransforms(top.player());
}

}  // namespace ork2
