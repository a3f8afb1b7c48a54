#include <iterator>
#include <utility>

#include "display/action_queue.h"
#include "display/button_records.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/page_view.h"
#include "player/calls/api.h"
#include "player/calls/sound.h"
#include "player/core/devices.h"
#include "player/core/input.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/damage.h"
#include "player/movie/movie.h"
#include "player/movie/sound_information.h"
#include "player/movie/tags.h"

// Buttons follow the mouse and the keyboard focus from state to state. Each step shows other objects, runs
// code and plays a sound. Clips with mouse handlers take the same steps.

namespace {

constexpr uint32_t kStateBits = 7 << DisplayObject::kButtonStateShift;

enum Transition {
    kRollOver = 0,
    kRollOut = 1,
    kPress = 2,
    kRelease = 3,
    kDragOut = 4,
    kDragOver = 5,
    kReleaseOutside = 6,
    kMenuDragOver = 7,  // while the mouse button is down, as in an open menu
    kMenuDragOut = 8,
    kTransitionCount
};

struct TransitionInfo {
    ButtonState state;  // afterwards
    ClipEvent event;
    const char* frameLabel;  // where a clip in button mode goes
    int sound;               // of the four that a button may have; -1: none
};
constexpr TransitionInfo kTransitions[kTransitionCount] = {
    {kButtonOver, kRollOverEvent, "_over", 1},
    {kButtonUp, kRollOutEvent, "_up", 0},
    {kButtonDown, kPressEvent, "_down", 2},
    {kButtonOver, kReleaseEvent, "_over", 3},
    {kButtonDownOutside, kDragOutEvent, "_over", -1},
    {kButtonDown, kDragOverEvent, "_down", -1},
    {kButtonUp, kReleaseOutsideEvent, "_up", 0},
    {kButtonDown, kDragOverEvent, "_down", 1},
    {kButtonUp, kDragOutEvent, "_up", 0},
};

// Which records a state shows: a button that the mouse has left while it is down looks as if it were over it.
uint8_t recordsOf(int state) {
    constexpr uint8_t kUses[] = {0, ButtonRecordReader::kUp, ButtonRecordReader::kOver,
                                 ButtonRecordReader::kDown, ButtonRecordReader::kOver};
    return static_cast<size_t>(state) < std::size(kUses) ? kUses[state] : 0;
}

DisplayObject* objectOf(const TrackedButton& tracked) {
    return tracked.object ? static_cast<DisplayObject*>(tracked.object->get()) : nullptr;
}

// What lies behind everything that reacts: the ground of a movie of the second machine, or its Loader that
// shows one of the first.
bool isGround(const DisplayObject& object) {
    if (!object.isOrk2Content() || object.hasButtonHandlers()) return false;
    const bool showsOldMovie = object.firstChild && !object.firstChild->isOrk2Content();
    if (showsOldMovie || !object.character) return showsOldMovie;
    return object.character->kind == kStageKind || object.character->kind == kLoadedMovieKind;
}

// In movies up to version 8 one button at a time is over or down, in newer ones one for each.
bool sharesMouseWithKeys(const DisplayObject& button) {
    constexpr int kLast = 8;
    const bool isPlain = !button.timeline && button.character;
    return (isPlain ? getMovieVersion(button.character->movie) : button.movieVersion()) <= kLast;
}

}  // namespace

// --- Following the mouse and the focus

bool DisplayList::trackButton(DisplayObject* target, bool mouseDown, bool keyboard) {
    if (target && target->isOrk2Content() && !target->isSelfOrDescendantOf(stageRoot)) return false;
    const bool focusIsLost = keyboard && !target;
    // By the button's own movie, whichever code moves the focus: what the keys have entered they must also
    // leave.
    if (keyboard && (target ? sharesMouseWithKeys(*target) : keysHaveMouseButton)) {
        if (objectOf(keyButton)) trackFocus(nullptr, false);  // that of a newer movie
        // What the mouse holds down is the mouse's until it lets go, also when it takes the focus.
        const bool isHeld = mouseButton.state == kButtonDown || mouseButton.state == kButtonDownOutside;
        if (!keysHaveMouseButton && isHeld && objectOf(mouseButton)) return false;
        // The keys move the mouse's button; one that they press they must have come to.
        if (mouseDown && !keysHaveMouseButton) trackFocus(target, false);
        keyboard = false;
        keysHaveMouseButton = true;
    } else {
        if (keyboard && keysHaveMouseButton)  // that of an older movie: the mouse has it back
            trackMouse(player->input.mouseTarget.get(), player->devices.mouseIsDown);
        keysHaveMouseButton = false;
    }
    TrackedButton& tracked = keyboard ? keyButton : mouseButton;
    // Having left one button, the mouse can come to another one in the same step. The keys leave theirs for
    // good: nothing would let go of one that they have pressed.
    bool moved = false;
    for (int pass = 0; pass < 2; ++pass) {
        player->input.trackedTarget.set(target);
        const bool movedNow = followTarget(tracked, target, mouseDown, keyboard);
        const bool stillThere = target && player->input.trackedTarget.get() == target;
        player->input.trackedTarget = HiddenRef<DisplayObject>();
        moved |= movedNow;
        if (movedNow && focusIsLost) continue;
        if (!movedNow || objectOf(tracked) || !stillThere || !target->boolMember("enabled", true)) break;
    }
    return moved;
}

// One step; false when there is none to take.
bool DisplayList::followTarget(TrackedButton& tracked, DisplayObject* target, bool mouseDown, bool keyboard) {
    DisplayObject* current = objectOf(tracked);
    // In the first machine a ground takes no press, so its menus open for a mouse that comes from there,
    // unless a movie of the second drags something with it.
    const DisplayObject* const dragged = player->input.drag.object.get();
    const bool comesFromGround = current && target && !target->isOrk2Content() && isGround(*current) &&
                                 !(dragged && dragged->isOrk2Content());
    if (!current || comesFromGround) tracked.clear();
    const bool onIt = current == target;
    auto take = [&](DisplayObject* object, Transition transition) {
        buttonTransition(object, transition, keyboard);
        return true;
    };
    switch (tracked.state) {
        case kButtonUp:
            if (!target) return false;
            if (!mouseDown) return take(target, kRollOver);
            return target->trackAsMenu() && take(target, kMenuDragOver);
        case kButtonOver:
            if (!onIt) return take(current, kRollOut);
            return mouseDown && take(current, kPress);
        case kButtonDown:
            if (!onIt) return take(current, current->trackAsMenu() ? kMenuDragOut : kDragOut);
            return !mouseDown && take(current, kRelease);
        case kButtonDownOutside:
            if (onIt) return take(current, kDragOver);
            return !mouseDown && take(current, kReleaseOutside);
        default:
            return false;
    }
}

void DisplayList::dropKeyButton() {
    TrackedButton& tracked = keysHaveMouseButton ? mouseButton : keyButton;
    DisplayObject* const button = objectOf(tracked);
    tracked.clear();
    keysHaveMouseButton = false;
    if (button) showButtonState(button, kButtonUp);
}

void DisplayList::buttonTransition(DisplayObject* object, int transition, bool keyboard) {
    const bool enabled = object->boolMember("enabled", true);
    TrackedButton& tracked = keyboard ? keyButton : mouseButton;
    const TrackedButton& other = keyboard ? mouseButton : keyButton;
    int state = enabled ? kTransitions[transition].state : kButtonUp;

    // Mouse and keyboard can be on the same button: then the one that holds it down, or else over, counts.
    bool hidden = false;
    if (enabled && object->movieVersion() >= 9 && objectOf(other) == object) {
        hidden = other.state == kButtonDown || transition == kRollOver || transition == kRollOut ||
                 transition == kReleaseOutside;
        if (!hidden && transition == kMenuDragOut) {
            transition = kRelease;
            state = kButtonOver;
        }
    }
    tracked.state = state;
    if (!hidden) showButtonState(object, state);
    if (enabled && !hidden) doButtonAction(object, transition);

    if (state == kButtonUp || !object->character) return tracked.clear();  // the object may be gone
    tracked.object = GC::getWeakRef(object);
    tracked.parent.set(object->parent);
    tracked.character = object->character;
    tracked.depth = static_cast<uint16_t>(object->depth);
    tracked.ratio = object->ext->ratio;
}

// --- What a button shows

ButtonState shownButtonState(const DisplayObject& button) {
    return ButtonState((button.flags & kStateBits) >> DisplayObject::kButtonStateShift);
}

void DisplayList::showButtonState(DisplayObject* button, int state, bool force) {
    const auto* definition = button->character ? button->character->as<ButtonCharacter>() : nullptr;
    if (!definition) return;
    const int old = shownButtonState(*button);
    if (old == state && !force) return;
    const bool scripted = button->ork2Object();
    // Its constructor shows the first state. For a page it has none.
    if (!scripted && button->isOrk2Content() && !PageView::isOnlyShown(*button)) return;
    button->flags = (button->flags & ~kStateBits) | state << DisplayObject::kButtonStateShift;
    if (scripted) {
        api_calls::showButtonState(*button);
    } else {
        changeButtonRecords(*button, *definition, recordsOf(old), recordsOf(state));
    }
}

void DisplayList::changeButtonRecords(DisplayObject& button, const ButtonCharacter& definition,
                                      uint8_t oldUses, uint8_t newUses) {
    // First what goes: what comes may need its depth.
    for (const bool placing : {false, true}) {
        ButtonRecordReader records(definition);
        while (records.next() && button.character && !player->playback.badContent) {
            if (takesTooLong(*definition.movie)) return;
            const bool was = records.uses & oldUses, is = records.uses & newUses;
            if (was == is || is != placing) continue;
            PlacementRecord& record = records.placement;
            record.depth = saturateToInt32(int64_t{button.depth} + record.depth);
            if (!placing) {
                button.removeChildAtDepth(record.depth);
            } else if (record.character && record.character != &definition) {
                placeCharacter(&button, record);
            }
        }
        if (records.damaged()) return reportDamage(definition);
    }
}

// --- What it does

namespace {

void playSound(DisplayObject& button, const ButtonCharacter& definition, int number) {
    if (number < 0 || !button.timeline) return;
    TagReader reader(definition.sounds, 0, definition.soundsLength);
    uint16_t id = 0;
    SoundInformation information;
    for (int i = 0; i <= number; ++i) {
        id = reader.readU16();
        information = SoundInformation();
        if (id) information.read(reader);
    }
    if (!id || reader.truncated) return;
    auto* sound = definition.movie->dictionary.findAs<SoundCharacter>(id);
    if (sound) sound_calls::start(*button.timeline, *sound, information);
}

// Its code: one block after the other, each with the conditions under which it runs.
class ButtonCodeReader {
  public:
    explicit ButtonCodeReader(const ButtonCharacter& button)
        : reader_(button.data, 0, button.dataLength), listed_(button.tagCode == kTagButton2) {
        if (listed_) {
            next_ = reader_.readU16();
            return;
        }
        ButtonRecordReader records(button);
        while (records.next()) {
        }
        reader_ = records.rest();
    }

    bool next() {
        constexpr uint32_t kShortest = 3;  // of what lies between two blocks, or before the first
        if (!listed_) {                    // one block, for the release
            conditions = 1 << kRelease;
            return !std::exchange(ended_, true) && !reader_.atEnd();
        }
        if (next_ < kShortest) return false;
        block_ += next_;
        reader_.position = block_;
        next_ = reader_.readU16();
        conditions = reader_.readU16();
        return !reader_.truncated;
    }

    uint16_t conditions = 0;                           // a bit for each transition, above them a key
    const TagReader& code() const { return reader_; }  // from there on

  private:
    TagReader reader_;
    const bool listed_;
    bool ended_ = false;
    uint32_t block_ = 0, next_ = 0;  // where the block is, and how far it is to the next one
};

}  // namespace

void DisplayList::queueButtonCode(DisplayObject& button, uint16_t mask, uint16_t conditions) {
    const auto* definition = button.character ? button.character->as<ButtonCharacter>() : nullptr;
    if (!definition || definition->movie->usesOrk2() || !button.parent) return;
    ButtonCodeReader blocks(*definition);
    while (blocks.next()) {
        if ((blocks.conditions & mask) != conditions) continue;
        const TagReader& code = blocks.code();
        queueActions(actions.actionQueues[Ork1Actions::kMainQueue], code.here(),
                     definition->dataOffset + code.position, button.parent->timeline, -1,
                     definition->movie->securityContext, nullptr, code.remaining());
    }
}

void DisplayList::doButtonAction(DisplayObject* object, int transition) {
    const TransitionInfo& info = kTransitions[transition];
    const bool ork2 = object->isOrk2Content();
    const bool actsAsButton = object->hasButtonHandlers();
    if (object->isClip() || actsAsButton) {
        if (!object->hasOwnTimeline()) return;
        Timeline& timeline = *object->timeline;
        // First the frame, so that a handler may send the clip on from there.
        if (actsAsButton) {
            const int32_t frame = timeline.findFrameLabel(info.frameLabel, 0, false);
            if (frame >= 0) timeline.gotoFrame(frame);
        }
        if (!ork2) timeline.dispatchClipEvent(info.event);
        return;
    }
    const auto* definition = object->character ? object->character->as<ButtonCharacter>() : nullptr;
    if (!definition) return;
    if (!ork2) {
        queueButtonCode(*object, 1 << transition, 1 << transition);
        if (object->hasOwnTimeline()) object->timeline->dispatchClipEvent(info.event);
    }
    playSound(*object, *definition, info.sound);
}
