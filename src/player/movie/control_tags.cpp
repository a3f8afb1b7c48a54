/*
 * Carries out the tags of a frame through a table that is indexed by the tag's code. runControlTag
 * looks up the entry, checks whether it may run on this timeline and on a silent pass, and hands
 * the body to its function. Script code is not run here but queued, as a pointer into the movie's
 * bytes. A function that reads past the end of its body need not report that: the reader remembers
 * it, and runControlTag reports it afterwards.
 */
#include "player/movie/control_tags.h"

#include "display/action_queue.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "player/calls/sound.h"
#include "player/core/player.h"
#include "player/movie/damage.h"
#include "player/movie/movie.h"
#include "player/movie/placement_tags.h"
#include "player/movie/sound_information.h"
#include "player/movie/tags.h"
#include "vm1/object/ork1_object.h"

namespace {

// Queues what is left of the body from the reader's position on, so whatever stands before the
// code must have been read by then.
void queueCode(Timeline& timeline, Ork1Actions::Queue queue, const TagReader& code) {
    DisplayList& list = *timeline.displayList;
    list.queueActions(list.actions.actionQueues[queue], code.here(), code.position, &timeline, -1,
                      timeline.movie->securityContext, nullptr, code.remaining());
}

void doAction(Timeline& timeline, int, TagReader& body) {
    if (!timeline.movie->usesOrk2()) queueCode(timeline, Ork1Actions::kMainQueue, body);
}

// Once for each sprite, whichever road leads through the frame: the code defines the class that the sprite
// needs.
void doInitAction(Timeline& timeline, int, TagReader& body) {
    auto* sprite = timeline.movie->dictionary.findAs<SpriteCharacter>(body.readU16());
    if (!sprite || sprite->initActionsQueued || timeline.movie->usesOrk2()) return;
    // Set before queueing and not cleared here, so a timeline that loops back over the frame does
    // not queue the code again.
    sprite->initActionsQueued = true;
    queueCode(timeline, Ork1Actions::kInitQueue, body);
}

void setBackgroundColor(Timeline& timeline, int, TagReader& body) {
    uint32_t color = body.readRgba(false);
    if (!body.truncated) timeline.displayList->setBackgroundColor(color, 1);
}

void setTabIndex(Timeline& timeline, int, TagReader& body) {
    int32_t depth = body.readU16();
    int32_t index = body.readU16();
    // Both numbers are read before the test, so half a tag changes nothing.
    if (body.truncated || !timeline.displayObject) return;
    for (DisplayObject* child = timeline.displayObject->firstChild; child; child = child->nextSibling) {
        if (child->depth == depth) return child->setTabIndex(index);
    }
}

void startSound(Timeline& timeline, Character* character, TagReader& body) {
    SoundInformation how;
    // Read even when there is no such sound, so that a body cut short is still noticed.
    how.read(body);
    auto* sound = character ? character->as<SoundCharacter>() : nullptr;
    if (sound) sound_calls::start(timeline, *sound, how);
}

void startSoundById(Timeline& timeline, int, TagReader& body) {
    // The id is read before startSound begins, which then finds the sound information next in the
    // same reader.
    startSound(timeline, timeline.movie->dictionary.find(body.readU16()), body);
}

void startSoundByClass(Timeline& timeline, int, TagReader& body) {
    startSound(timeline, timeline.movie->characterOfClass(body.readString()), body);
}

void soundStreamHead(Timeline& timeline, int, TagReader& body) {
    SoundStreamHead head;
    head.read(body);
    sound_calls::streamHead(timeline, head);
}

void soundStreamBlock(Timeline& timeline, int, TagReader& body) {
    sound_calls::streamBlock(timeline, {body.here(), body.remaining()});
}

// An entry without a function stands for a tag that does nothing here.
struct ControlTag {
    void (*run)(Timeline& timeline, int code, TagReader& body) = nullptr;
    bool alsoSilent = false;
    bool mainTimelineOnly = false;
};

struct ControlTags {
    ControlTag byCode[kTagCodeCount];

    constexpr ControlTags() {
        byCode[kTagPlace1] = byCode[kTagPlace2] = byCode[kTagPlace3] = {placeObject, true};
        byCode[kTagRemove1] = byCode[kTagRemove2] = {removeObject, true};
        byCode[kTagTabIndex] = {setTabIndex, true};
        byCode[kTagSetBackgroundColor] = {setBackgroundColor, true, true};
        byCode[kTagDoInitAction] = {doInitAction, true, true};
        byCode[kTagDoAction] = {doAction, false};
        byCode[kTagSoundStreamHead1] = {soundStreamHead, true};
        byCode[kTagSoundStreamHead2] = {soundStreamHead, true};
        // The stream's head also counts on a silent pass, its blocks do not: frames that are
        // skipped make no sound.
        byCode[kTagSoundStreamBlock] = {soundStreamBlock, false};
        byCode[kTagStartSound1] = {startSoundById, false};
        byCode[kTagStartSound2] = {startSoundByClass, false};
    }
};
constexpr ControlTags controlTags;

}  // namespace

void runControlTag(Timeline& timeline, int code, TagReader& body, bool silent) {
    if (code >= kTagCodeCount) return;
    const ControlTag& tag = controlTags.byCode[code];
    if (!tag.run || (silent && !tag.alsoSilent)) return;
    // A movie is the timeline of its own main frames, so this keeps the tag from running inside a
    // sprite.
    if (tag.mainTimelineOnly && &timeline != timeline.movie) return;
    // Kept because running the tag moves the position, and the report names where the body began.
    const uint32_t start = body.position;
    tag.run(timeline, code, body);
    if (body.truncated) reportDamagedTag(*timeline.movie, code, start);
}
