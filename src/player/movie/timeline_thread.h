#pragma once

#include <cstdint>
#include <memory>

#include "memory/member.h"
#include "player/movie/clip_actions.h"
#include "player/movie/tag_reader.h"
#include "vm1/ork1_atom.h"

class ActionQueue;
struct Character;
class DisplayList;
class DisplayObject;
class MovieThread;
class Ork1Object;
class Player;
struct SoundInformation;
struct StreamSoundState;

// What a later subsystem keeps with a timeline: its stream sound, a microphone it hears, a print reference.
struct TimelineAttachment {
    virtual ~TimelineAttachment() = default;
};

// A timeline that plays: the frames of a sprite, or of a movie (MovieThread), and where it is in them.
// Buttons, texts and videos have one too, without frames, because scripts see them as clips.
//
// Collected. Its display object holds it; it holds the object that shows it. The display list's `timelines`
// names it weakly. All positions count from the first byte of the movie. Whoever removes a clip calls
// dispose(), never delete: the timeline may be running the very frame whose script or tag removes it.
class TimelineThread : public GCFinalizable {
  public:
    enum State : uint32_t {
        kLoop = 1,
        kPlaying = 2,
        kLoadSent = 8,  // the load event
        kEndSeen = 16,
        kPositioned = 0x20,  // its first frame has run
        kUnloadSent = 0x200,
    };

    explicit TimelineThread(Player* player);
    ~TimelineThread() override;
    void dispose();

    // --- timeline_thread.cpp: the playhead. Frames count from 0.
    void setFrames(uint32_t firstTag, uint32_t end, int32_t frameCount);
    void step();  // one frame further, if it plays
    void play();
    void stop();
    void gotoFrame(int32_t frame);  // and stop there
    // Runs what leads to the frame, and the frame itself unless `silent`. -1 for damaged data, else 0.
    int seekFrame(int32_t frame, bool silent);
    virtual int32_t framesLoaded() const { return frameCount; }

    int32_t findFrameLabel(const char* label, int32_t firstFrame, bool caseSensitive);  // -1: none
    const char* currentFrameLabel(int32_t frame);

    Character* findExportedCharacter(const char* name);

    // --- clip_events.cpp
    // Queues the handlers and clip actions for an event; true when there are some. They go to `queue`, or
    // without one where the event belongs; `defer`: behind what is queued now, though before the next frame
    // scripts.
    bool dispatchClipEvent(ClipEvent event, uint8_t keyCode = 0, bool defer = false,
                           ActionQueue* queue = nullptr);
    uint32_t classEventFlags() const { return clipActions ? clipActions->eventFlags() : 0; }
    void runConstructEvent();

    // --- script_object.cpp: what scripts see of the clip
    void ensureScriptObject(MovieThread* movie, bool create);
    void initScriptObject(Player* player, bool create);
    void attachScriptObject(DisplayList* list, bool create, bool registerTimeline);
    void applyInitObject();

    Player* player;
    DisplayList* displayList = nullptr;
    Member<MovieThread> movie;  // for a movie itself
    Member<DisplayObject> displayObject;
    Member<Ork1Object> scriptObject;
    Member<Ork1Object> pendingInitObject;  // its members go to the script object once the clip is set up
    Member<MovieThread> contentRoot;       // the movie that loaded what this belongs to, or null
    Member<ClipActions> clipActions;       // null for a timeline that was placed without any

    int32_t currentFrame = -1;
    int32_t frameCount = 0;
    uint32_t state = kLoop | kPlaying;
    int32_t depth = 0;   // of the display object
    int16_t status = 0;  // not 0 after a failed seek

    AtomMember1 lastLookupName = Ork1Atom::undefined();
    std::unique_ptr<char[]> slashPath, dotPath;  // target paths, made on request
    uint8_t classState = 0;                      // of the set-up of the clip's registered class

    std::unique_ptr<StreamSoundState> streamSound;
    std::unique_ptr<TimelineAttachment> attachment;

  protected:
    TagReader frames_;  // at the first tag of the frame after the current one
    uint32_t firstTag_ = 0;
};
