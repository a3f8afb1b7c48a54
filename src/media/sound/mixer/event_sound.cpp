/*
 * Turns a movie's sound character into a definition that channels share, and starts channels on
 * it. The definition is built once and hangs on the character; each channel holds it too, so the
 * samples outlive the character. When the character's attachment goes, the definition is marked
 * withdrawn, which its channels can see.
 */
#include "media/sound/mixer/event_sound.h"

#include "media/sound/mixer/mixer.h"
#include "media/sound/mixer/voice_rate.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"

namespace {

struct SoundAttachment final : CharacterAttachment {
    // The flag is atomic because channels that still share the definition are played on another
    // thread.
    ~SoundAttachment() override { definition->withdrawn = true; }

    const std::shared_ptr<SoundDefinition> definition = std::make_shared<SoundDefinition>();
};

}  // namespace

const std::shared_ptr<SoundDefinition>& soundDefinition(SoundCharacter& character) {
    if (!character.attachment) {
        auto attachment = std::make_unique<SoundAttachment>();
        SoundDefinition& definition = *attachment->definition;
        definition.sound = {.format = mixedFormat({character.format}),
                            .sampleCount = character.sampleCount,
                            .data = {character.data, character.dataLength},
                            .seekSamples = character.seekSamples,
                            .isLast = true};
        // The declared count is first lowered to what the data holds, then converted to frames of
        // the mixed format. The other order would compare converted frames with unconverted data.
        definition.sound.computeSampleCount();
        definition.sound.sampleCount = mixedFrames(definition.sound.format, definition.sound.sampleCount);
        definition.bytes = character.movie->bytes;
        character.attachment = std::move(attachment);
    }
    // The cast relies on a sound character never getting another kind of attachment.
    const auto& definition = static_cast<SoundAttachment&>(*character.attachment).definition;
    const auto names = character.movie->exportNamesOf(character);  // may come frames later
    definition->exportNames.assign(names.begin(), names.end());
    return definition;
}

void startEventSound(Timeline& timeline, SoundCharacter& character, const SoundInformation& how,
                     int32_t plays, int movieVersion, const SoundListener& listener) {
    const auto channel = std::make_shared<SoundChannel>();
    channel->origin = std::make_unique<SoundOrigin>(timeline, listener.object);
    if (listener.target) channel->origin->clip = listener.target;
    channel->definition = soundDefinition(character);
    // This copies the span, not the samples. channel->definition keeps the bytes behind it alive.
    channel->sound = channel->definition->sound;
    channel->how = how;
    channel->loopsLeft = plays;
    channel->reportedPosition = listener.position;
    channel->movieVersion = movieVersion;
    // This comes last, since the fields belong to the holder of the sound lock once the mixer has
    // the channel.
    SoundMixer::of(*timeline.player->globals).startChannel(channel);
}
