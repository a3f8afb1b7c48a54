// The world of the first script machine as the debugger follows it: its objects, clips and traces, and the
// controls of the player.
#include <cstring>

#include "debug/session/evaluation.h"
#include "display/display_object.h"
#include "memory/gc_object.h"
#include "memory/heap_walk.h"
#include "player/core/player.h"
#include "player/core/rendering.h"
#include "player/core/script_run.h"
#include "player/core/stage_view.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"

using debugger::Notice;

// --- Objects

void DebuggerSession::objectMade(Ork1Object& object) {
    // The flag makes sure that an object is announced once, even if it comes by here again.
    if (player_.scriptRun.installingClassLibrary || (object.flags & Ork1Object::kReported)) return;
    object.flags |= Ork1Object::kReported;
    Writer(*this, Notice::kObject)->writeInt32(idOf(&object));
}

void DebuggerSession::objectDestroyed(Ork1Object& object) {
    // Only the number is kept, since the object itself is about to go. It is taken straight from
    // the pointer, without idOf and its look at the security context.
    if (!squelch_) gone_.push_back(int32_t(toWord(&object)));
}

void DebuggerSession::listStarted(Timeline& clip) {
    const int32_t id = idOf(clip.scriptObject);
    // The exchange compares and remembers in one step, so several lists in a row for the same clip
    // send one notice. A clip without a script object is turned away first and leaves lastTarget_
    // as it was.
    if (id == debugger::kNoObject || std::exchange(lastTarget_, id) == id) return;
    Writer(*this, Notice::kTarget)->writeInt32(id);
}

// --- Clips

void DebuggerSession::announceClip(DisplayObject& object) {
    Timeline* clip = object.timeline;
    if (!clip || !clip->scriptObject || player_.rootMovie->usesOrk2()) return;
    const SecurityContext* rights = clip->scriptObject->securityContext;
    CharBuffer path;
    // Clips with trusted rights, and those for which no path can be made, are not announced.
    if ((rights && rights->isTrusted()) || !machine().getTargetPath(clip, '/', &path)) return;
    Ork1Object& script = *clip->scriptObject;
    // Marks the script object as known, so objectMade won't announce it again and clipRemoved
    // knows that there is something to take back.
    script.flags |= Ork1Object::kReported;
    {
        // The writer has a block of its own so that it is gone before the members are reported,
        // which open writers themselves.
        Writer out(*this, Notice::kClip);
        out->writeInt32(idOf(&script));
        out->writeCString(path.text());
    }
    reportMembers(script);
    reportAccessors(script);
}

void DebuggerSession::clipRemoved(DisplayObject& object) {
    Ork1Object* script = object.timeline ? object.timeline->scriptObject.get() : nullptr;
    if (!script || !(script->flags & Ork1Object::kReported)) return;
    // With the flag cleared, a second removal does nothing, and the object can be announced afresh
    // later.
    script->flags &= ~Ork1Object::kReported;
    objectDestroyed(*script);
}

void DebuggerSession::announceTree(DisplayObject& object) {
    const bool isClip =
        object.character && (object.character->kind == kSpriteKind || object.character->kind == kStageKind);
    if (isClip) announceClip(object);
    // Children are visited even below objects that are not clips, since clips may lie deeper. A
    // parent is announced before its children.
    for (DisplayObject* child = object.firstChild; child; child = child->nextSibling) announceTree(*child);
}

// --- Everything at once

void DebuggerSession::sendSnapshot() {
    if (player_.rootMovie->usesOrk2()) return;
    if (!squelch_) sendObjects();
    // The walk over the levels ends at the first one that has no display object.
    for (Movie* level = player_.rootMovie; level && level->displayObject; level = level->nextLevel)
        announceTree(*level->displayObject);
    Writer out(*this, Notice::kClip);
    out->writeInt32(debugger::kGlobalObject);
    out->writeCString("_global");
}

void DebuggerSession::sendObjects() {
    // Numbers are collected during the heap walk and looked up again afterwards, because sending
    // and reporting may change the heap. Objects that have gone by then are passed over.
    std::vector<int32_t> objects;
    heap_walk::eachObject(
        *player_.gc,
        [](ManagedObject& found, void* ids) {
            const auto* object = dynamic_cast<Ork1Object*>(&found);
            if (object) static_cast<std::vector<int32_t>*>(ids)->push_back(int32_t(toWord(object)));
        },
        &objects);
    for (int32_t id : objects) {
        Ork1Object* object = objectOf(id);
        if (!object) continue;
        object->flags |= Ork1Object::kReported;
        // Uses idOf and not the collected number, so that a global object is announced under its
        // fixed number.
        Writer(*this, Notice::kObject)->writeInt32(idOf(object));
    }
    // A second pass, so that the objects are announced before members refer to them.
    for (int32_t id : objects) {
        if (Ork1Object* object = objectOf(id)) reportMembers(*object);
    }
}

// --- The player's controls

void DebuggerSession::sendMenuState() {
    constexpr uint32_t kUsual = 0x107D, kZoomOut = 2, kFrames = 0x180, kForward = 0x400, kBack = 0xA00;
    constexpr uint32_t kUnscaled = 4, kUnzoomed = 8, kQuality = 16, kPlays = 128, kLoops = 256;
    const Movie& movie = *player_.rootMovie;
    uint32_t enabled = 0, state = 0;
    // Until the header has been read, or after a failure, both words stay 0.
    if (movie.headerRead() && !movie.hasFailed()) {
        const bool zoomed = !player_.stageView.zoomRectangle.isEmpty();
        // For example, a movie of 10 frames that stands at frame 0, not zoomed and with its end
        // not yet seen, gives 0x107D | 0x180 | 0x400 = 0x15FD.
        enabled = kUsual | (zoomed ? kZoomOut : 0) | (movie.frameCount > 1 ? kFrames : 0) |
                  (movie.state & Timeline::kEndSeen ? 0 : kForward) | (movie.currentFrame > 0 ? kBack : 0);
        state = player_.stageView.showsActualSize() ? kUnscaled : zoomed ? 0 : kUnzoomed;
        // Quality levels 0 to 2 become the bits 16, 32 and 64; a level of 3 would fall on kPlays.
        state |= kQuality << player_.rendering.quality;
        state |=
            (movie.state & Timeline::kPlaying ? kPlays : 0) | (movie.state & Timeline::kLoop ? kLoops : 0);
    }
    // Sent only when one of the two words has changed, so this can be called often.
    if (enabled == lastMenu_[0] && state == lastMenu_[1]) return;
    lastMenu_[0] = enabled;
    lastMenu_[1] = state;
    Writer out(*this, Notice::kMenu);
    out->writeU32(enabled);
    out->writeU32(state);
}

// --- The clip whose properties are watched

void DebuggerSession::setFocus(int32_t id) {
    focus_ = id;
    // Forgetting the old values makes the next call send each readable property that is not
    // undefined.
    for (Ork1Atom& value : focusProperties_) value = Ork1Atom::undefined();
    sendFocusProperties();
}

void DebuggerSession::sendFocusProperties() {
    Ork1Object* object = focus_ ? objectOf(focus_) : nullptr;
    Timeline* clip = object ? object->getDisplayObject() : nullptr;
    // The focus is kept as a number and looked up each time, so a clip that has gone simply ends
    // the reports.
    if (!clip || !clip->displayObject) return;
    const Evaluation evaluation(*this);
    for (uint32_t property = 0; property < kProperties; ++property) {
        Ork1Atom value;
        // Properties that can't be read are left out, as are those equal to the value last sent.
        if (!machine().getClipProperty(clip, property, &value) ||
            machine().strictEquals(value, focusProperties_[property]))
            continue;
        focusProperties_[property] = value;
        const std::string text = textOf(value);
        Writer out(*this, Notice::kProperty);
        out->writeInt32(focus_);
        out->writeU16(uint16_t(property));
        out->writeCString(text.c_str());
    }
}

void DebuggerSession::setFocusProperty(uint32_t property, const char* value, const char* type) {
    Ork1Object* object = focus_ ? objectOf(focus_) : nullptr;
    Timeline* clip = object ? object->getDisplayObject() : nullptr;
    // The index is unsigned, so one test against kProperties also turns away a negative number
    // that was converted.
    if (!clip || !clip->displayObject || property >= kProperties) return;
    {
        ExactRights rights(player_, player_.securityContextOfRoot());
        machine().setClipMemberByName(clip, int32_t(property), typedValue(value, type));
    }
    // Sends what the clip now really holds, which may differ from the value asked for and may
    // include other properties that changed with it.
    sendFocusProperties();
}

// --- Texts

void DebuggerSession::trace(const char* text) {
    Writer(*this, Notice::kTrace)->writeCString(text);
}

void DebuggerSession::logError(const char* text) {
    // A copy, so that line ends can be cut from the back: "Error\r\n" becomes "Error". A text of
    // nothing but line ends becomes empty.
    std::string line = text;
    while (!line.empty() && std::strchr("\r\n", line.back())) line.pop_back();
    options_.consoleErrors ? fault(debug_calls::Fault::kLogged, line.c_str()) : trace(line.c_str());
}
