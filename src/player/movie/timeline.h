#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>

#include "memory/member.h"
#include "player/movie/clip_actions.h"
#include "player/movie/movie_bytes.h"
#include "player/movie/tag_reader.h"
#include "vm1/object/ork1_atom.h"

struct ActionEntry;
class ActionQueue;
struct Character;
class DisplayList;
class DisplayObject;
class Movie;
class Ork1Object;
class Player;

// What a subsystem keeps with a timeline: its stream sound, a microphone it hears, a print reference.
struct TimelineAttachment {
    virtual ~TimelineAttachment() = default;
};

// A timeline that plays: the frames of a sprite, or of a movie (Movie), and where it is in them.
// Buttons, texts and videos have one too, without frames, because scripts see them as clips.
//
// Collected. Its display object holds it, and it holds the display object; the display list's `timelines`
// names it weakly. Frames count from 0, positions from the movie's first byte. Running a frame may run
// scripts that move this same playhead or remove the clip: whoever removes it calls dispose(), never delete.
class Timeline : public GCFinalizable {
  public:
    enum State : uint32_t {
        kLoop = 1,
        kPlaying = 2,
        kLoadSent = 8,  // the load event
        kEndSeen = 16,
        kAwaitsScript = 0x20,  // of its frame, in the second machine: it stays there until that has run
        kUnloadSent = 0x200,
        kSeesItselfGo = 0x400,  // its handlers run, and its name means it until they have made the next one
    };

    explicit Timeline(Player* player);
    ~Timeline() override;
    void dispose();

    // --- timeline.cpp
    // The frames: tags from `firstTag` on, up to `end`.
    void setFrames(std::shared_ptr<MovieBytes> bytes, uint32_t firstTag, uint32_t end, int32_t frameCount);

    TagReader firstTag() const { return {frames_.data, firstTag_, frames_.end}; }

    void step();  // one frame further, if it plays
    void play();
    void stop();
    void gotoFrame(int32_t frame);  // and stop there
    // Runs what leads to the frame, placements only, then the frame itself. 0, or -1 for damaged data. A
    // frame that has arrived, but waits for an import, is gone to when that has finished.
    int seekFrame(int32_t frame);
    virtual int32_t framesLoaded() const { return frameCount; }
    virtual int32_t framesArrived() const { return frameCount; }  // with those that wait for imports

    int32_t findFrameLabel(const char* label, int32_t firstFrame, bool caseSensitive);  // -1: none
    const char* currentFrameLabel(int32_t frame);                                       // null: none
    bool findTags(int32_t frame, TagReader* out);  // at the frame's first tag; false: there is no such frame
    Character* findExportedCharacter(const char* name) const;

    // Where the timeline is. Whoever goes back there cares for what it has placed meanwhile.
    struct Playhead {
        uint32_t position, moves;
        int32_t frame, awaitedFrame;
        bool isInFrame;
    };
    Playhead playhead() const { return {frames_.position, moves_, currentFrame, awaitedFrame_, inFrame_}; }
    void returnTo(const Playhead& playhead);
    // Tags before that position have run at least once.
    uint32_t furthestPosition() const { return std::max(furthest_, frames_.position); }

    // --- clip_events.cpp
    // Queues the handlers and clip actions for an event; true when there are some. They go to `queue`, or
    // without one where the event belongs; `defer`: clip actions run before the frame scripts that are queued
    // already.
    bool dispatchClipEvent(ClipEvent event, uint8_t keyCode = 0, bool defer = false,
                           ActionQueue* queue = nullptr);
    uint32_t classEventFlags() const { return clipActions ? clipActions->eventFlags() : 0; }
    void runConstructEvent();  // at once

    // --- script_object.cpp: what scripts see of the clip
    void ensureScriptObject(Movie* movie, bool create);
    void attachScriptObject(DisplayList* list, bool create, bool registerTimeline);
    void applyInitObject();

    Player* player;
    DisplayList* displayList = nullptr;
    Member<Movie> movie;  // for a movie itself
    Member<DisplayObject> displayObject;
    Member<Ork1Object> scriptObject;
    Member<Ork1Object> pendingInitObject;  // its members go to the script object once the clip is set up
    Member<ClipActions> clipActions;       // null for a timeline that was placed without any
    Member<ActionEntry> queuedActions;     // its code that waits to run; linked by the display list

    std::shared_ptr<MovieBytes> bytes;  // null without frames
    int32_t currentFrame = -1;
    int32_t frameCount = 0;
    uint32_t state = kLoop | kPlaying;
    int32_t depth = 0;   // of the display object
    int16_t status = 0;  // not 0 after damaged data: no further tag runs

    std::unique_ptr<TimelineAttachment> attachment;

  protected:
    void limitFrames(uint32_t end) { frames_.end = std::min(frames_.end, end); }  // the data end there

  private:
    class Running;

    enum Outcome { kDone, kNoFrame, kMoved, kDamaged };
    Outcome runFrame(int32_t frame, bool isPassed = false);
    Outcome runRestOfFrame(bool isPassed);
    void advanceTo(int32_t frame);
    void rewind();
    void seekBack(int32_t frame);
    void reportDamage();

    TagReader frames_;  // at the first tag that has not run
    uint32_t firstTag_ = 0;
    uint32_t furthest_ = 0;  // that the playhead has gone back from
    uint32_t moves_ = 0;   // counts moves of the playhead: a frame that runs sees that it is no longer wanted
    int32_t running_ = 0;  // frames of this timeline that are on the stack
    bool inFrame_ = false;       // frames_ is not at a frame's start
    int32_t awaitedFrame_ = -1;  // to go to when it has been loaded; until then the playhead rests
};
