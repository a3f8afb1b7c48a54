/*
 * Builds the object behind a sound's `id3` property from the tags in its MP3 data, which come from
 * the loaded sound if there is one and otherwise from the attached character. The trailer's texts
 * are stored first and the leading tag's frames after them, so the leading tag prevails where
 * names coincide. The tags are parsed again at each read.
 */
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "vm1/builtins/media/sound.h"
#include "vm1/ork1_machine.h"

// Sound.id3: a new object with the texts of the sound's tags.
namespace {

using Bytes = std::span<const uint8_t>;

Bytes mp3DataOf(const SoundCharacter* character) {
    // Data in another format yields an empty span, in which the callers find no tag.
    const bool isMp3 = character && SoundFormat{character->format}.codec() == SoundFormat::kMp3;
    return isMp3 ? Bytes(character->data, character->dataLength) : Bytes();
}

bool beginsWithTag(Bytes data, Id3Reader& reader) {
    // The parse stays in `reader`, which the callers then ask for the useful length and the
    // frames.
    return reader.parseHeader(data) > 0 && reader.usefulLength();
}

bool mayRead(const SoundCall& sound) {
    if (!sound.scope) return true;
    SecurityContext* const caller = sound.call.asker();
    SecurityContext* const owner = sound.scope->movie->securityContext;
    // An owner without a security context refuses everyone here, even the player itself, whereas
    // mayControl() in such a case permits.
    return owner && (!caller || caller == owner || caller->checkAccess(owner) == AccessStatus::kAllowed);
}

void addFrames(Ork1Machine& machine, Id3Reader& reader, Ork1Object& result) {
    Ork1Object* comments = nullptr;
    for (Id3Reader::Frame frame; reader.readFrame(&frame, machine.version());) {
        const Ork1Atom text = machine.text(frame.text.c_str(), std::max(machine.version(), 6));
        // A frame with an old name is stored under both that name and its id.
        if (const char* name = frame.oldName()) result.setMemberByName(name, text);
        if (frame.id != "COMM") {
            result.setMemberByName(frame.id.c_str(), text);
        } else if (comments || (comments = machine.newArray())) {
            // All comments share one array, made at the first COMM frame: two such frames give one
            // member with two entries.
            result.setMemberByName("COMM", Ork1Atom::rawObject(comments));
            comments->arrayPush(text);
        }
    }
}

}  // namespace

bool hasId3(const SoundCharacter& character) {
    Id3Reader reader;
    return beginsWithTag(mp3DataOf(&character), reader) || !readId3Trailer(mp3DataOf(&character)).empty();
}

void getSoundId3(const SoundCall& sound) {
    const LoadedSound* const loaded = sound.state.loaded;
    const Bytes attached = mp3DataOf(sound.state.character());
    const std::vector<Id3Reader::Frame> trailer = readId3Trailer(loaded ? loaded->id3.trailer() : attached);
    Id3Reader reader;
    const bool hasTag = beginsWithTag(loaded ? loaded->id3.tag() : attached, reader);
    // Without tags or without the right to read them, the property is undefined and not an empty
    // object.
    if ((trailer.empty() && !hasTag) || !mayRead(sound)) return;

    Ork1Machine& machine = sound.call.machine();
    Ork1Object* const result = machine.newPlainObject(16);
    if (!result) return;
    sound.call.result = Ork1Atom::rawObject(result);
    // A setter that a script has put on Object.prototype could free the tag's bytes meanwhile.
    const Bytes tag = hasTag ? (loaded ? loaded->id3.tag() : attached).first(reader.usefulLength()) : Bytes();
    const std::vector<uint8_t> copy(tag.begin(), tag.end());
    for (const auto& [name, text] : trailer) result->setStringMemberByName(name.c_str(), text.c_str());
    // Parsing again makes the reader take its frames from the copy.
    if (beginsWithTag(copy, reader)) addFrames(machine, reader, *result);
}
