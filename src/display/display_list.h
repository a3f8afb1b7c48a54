#pragma once

#include <cstdint>
#include <memory>

#include "display/drawing/dirty_region.h"
#include "display/safe_list.h"
#include "display/stage_mode.h"
#include "foundation/geometry/matrix.h"
#include "foundation/geometry/rect.h"
#include "memory/collected_list.h"
#include "memory/member.h"
#include "memory/root_region.h"
#include "raster/color_transform.h"

class ActionQueue;
struct ButtonCharacter;
struct Character;
class DisplayObject;
class Movie;
struct Ork1Actions;
class PageView;
struct PlacementRecord;
class Player;
class Raster;
class RasterTarget;
class RenderContext;
class RenderPass;
class SecurityContext;
class Timeline;

enum ButtonState {
    kButtonUnset = 0,  // shows nothing yet
    kButtonUp = 1,
    kButtonOver = 2,
    kButtonDown = 3,
    kButtonDownOutside = 4,  // the mouse has left it since it was pressed
};

// The button that the mouse, or the keyboard focus, is on.
ButtonState shownButtonState(const DisplayObject& button);

struct TrackedButton {
    Member<GCWeakRef> object;  // null: none
    int32_t state = kButtonUp;
    // These recognise the button when a timeline has placed it anew.
    HiddenRef<DisplayObject> parent;
    const Character* character = nullptr;
    uint16_t depth = 0;  // low 16 bits
    uint16_t ratio = 0;

    void clear() { *this = TrackedButton(); }
};

// The hub of everything shown on one player's stage: the root of the display tree, the way from stage to
// window, the areas to paint, the timelines that play, and the first script machine's waiting code.
//
// Each player has one. A root region, which keeps the tree and the queues alive. Usable after init(),
// setPlayer() and the first setSurface(). Script thread only.
class DisplayList : public GCRootRegion {
    const std::unique_ptr<Ork1Actions> actions_;

  public:
    // --- display_list.cpp: life, surface, background, picking
    explicit DisplayList(GC* gc);
    void init(GC* gc);  // `stageCharacter` must be set
    void setPlayer(Player* player);
    void reset(GC* gc);  // as new, but for the surface; no clip is left
    void createStageRoot(GC* gc);
    ~DisplayList() override;

    void setSurface(RasterTarget* surface);  // null detaches
    void resetSurfaceBounds();
    // Taken when `priority` is above that of the last colour taken; -1: always, and the priority stays.
    void setBackgroundColor(uint32_t argb, int32_t priority);

    void invalidateRect(const Rect& subpixels);
    void invalidateAll();
    void invalidateFocusRect(DisplayObject* object);       // null: that of the button under the mouse
    bool hideFocusIn(const DisplayObject& leaving);        // false: the focus is elsewhere
    int32_t dirtyRects(Rect out[DirtyRegion::kMaxRects]);  // in window pixels, for presentation
    void freeDirtyRects() { updateRegion.count = 0; }      // once they are presented

    void pixelMatrix(Matrix* out) const;  // stage to window pixels
    void pixelScale(double* x, double* y) const;
    DisplayObject* objectUnderPoint(Point pixels, SecurityContext* asker = nullptr);  // as HitTest has it
    DisplayObject* mouseTargetAt(Point pixels, bool anyClip);                         // see HitTest
    void forgetTrackedObject(DisplayObject* object);

    // --- action_queue.cpp: code that waits to run
    // Appends an entry to `queue`. Without a security context that of the timeline's script object counts;
    // without either, and for events of movies up to version 5, nothing is queued.
    void queueActions(ActionQueue* queue, const uint8_t* code, uint32_t fileOffset, Timeline* timeline,
                      int32_t event, SecurityContext* securityContext, Movie* codeMovie,
                      uint32_t lengthLimit);
    SecurityContext* rightsOfCode(SecurityContext* own, const Timeline* timeline) const;  // null: none
    void popActionContext();
    void forgetTimeline(Timeline* timeline);  // by the timeline's destructor

    // --- placement.cpp
    DisplayObject* placeCharacter(DisplayObject* parent, const PlacementRecord& record);
    DisplayObject* modifyPlacedObject(DisplayObject* parent, const PlacementRecord& record);
    void showMovieIn(DisplayObject& clip, Movie& movie);  // in the place of its content
    void initPlacedObject(DisplayObject* object);
    void assignInstanceName(DisplayObject* object);

    // --- removal.cpp
    // False: it waits for its handlers, and for processDeferredRemovals().
    enum class Leaving { kForward, kInJumpBack };
    bool unlinkChild(Member<DisplayObject>* link, Leaving how = Leaving::kForward);
    void removeNow(Member<DisplayObject>* link, Leaving how = Leaving::kForward);
    bool queueUnload(DisplayObject* clip);
    void processDeferredRemovals();  // when the first script machine has finished a run

    // --- child_list.cpp
    // The link to the first child whose depth is not below `depth`. Quick for depths in ascending order.
    Member<DisplayObject>* findDepth(DisplayObject* parent, int32_t depth);
    Member<DisplayObject>* findChild(DisplayObject* parent, const DisplayObject* child);  // holds null: none
    void insertChild(DisplayObject* parent, DisplayObject* child);                        // at its depth
    // Exchanges two children, or moves the first to a free depth.
    void swapDepths(DisplayObject* parentA, int32_t depthA, DisplayObject* parentB, int32_t depthB);

    // --- seek_rebuild.cpp: a timeline goes back; the objects that stay keep their state
    void beginSeekRebuild(DisplayObject* clip);
    DisplayObject* finishSeekRebuild();  // the first of those that go; no script has run
    void leaveAfterSeek(DisplayObject& clip, DisplayObject* first);  // tells them, and begins what is new

    // --- buttons.cpp
    // The mouse, or the focus, is on that object now, or on none; the mouse button, or a key that presses, is
    // down or not. True: a button, or a clip that acts as one, has changed its state.
    bool trackMouse(DisplayObject* target, bool isDown) { return trackButton(target, isDown, false); }
    bool trackFocus(DisplayObject* target, bool isDown) { return trackButton(target, isDown, true); }
    // The object with the focus has left the stage: its button is up when it comes back.
    void dropKeyButton();
    void showButtonState(DisplayObject* button, int state, bool force = false);  // a ButtonState
    // Queues the button's code blocks whose conditions, as far as the mask goes, are these: a bit for each
    // change of its state, and from bit 9 on a key.
    void queueButtonCode(DisplayObject& button, uint16_t mask, uint16_t conditions);

    // --- stage_layout.cpp
    void layoutStage(const Rect& frame, const Rect& window, int antialiasShift, StageMode mode);
    // `frame`, in twips of the object's parent, is made as large as fits into a page of `size` dots.
    void layoutForPrint(DisplayObject* object, const Rect& frame, Point size, int antialiasShift);

    // --- screen_update.cpp
    void updateScreen();                   // paints what is marked
    void renderFrame(const Rect& pixels);  // one part of the window
    void flushTreeChanges();               // marks what has changed in the tree
    // In a pass over the picture that the focused button is drawn into; else nothing.
    void addFocusRect(RenderPass* pass, const RenderContext* target);
    void freeAllRenderCaches();
    bool isBesidePrinted(const DisplayObject& object) const;  // among the same children

    Player* player = nullptr;
    Matrix stageMatrix;  // stage twips to sub-pixels
    ColorTransform stageColorTransform;
    Member<DisplayObject> stageRoot;
    Character* stageCharacter = nullptr;  // made by the player, freed here
    uint32_t backgroundColor = 0xFFFFFFFF;
    int32_t backgroundPriority = 0;

    RenderContext* renderContext = nullptr;  // one reference is held
    Raster* raster = nullptr;                // the render context's
    DirtyRegion updateRegion;                // painted, not yet presented; window pixels
    uint32_t redrawOutlineColor = 0xFFFF0000;
    bool layoutLocked = false;  // layouts at the current antialias scale change nothing
    bool bitmapSmoothingOff = false, bestBitmapSmoothing = false;
    bool cacheFeaturesUsed = false;
    bool treeChanged = false;
    // Objects are drawn as outlines with whole curves, not for pixels: those on a page that is written as
    // paths, and masks that lie in another plane than what they mask.
    bool vectorOutput = false;
    // What is printed, as paths or as a picture. Only what is in it shows: objects around it just place it.
    // Null: this is for the window.
    DisplayObject* printTarget = nullptr;
    double printScale = 1;  // from twips around it to sub-pixels

    SafeList<Timeline> timelines;  // playing: the play step steps them
    SafeList<Timeline> soundStreamTimelines;
    SafeList<Movie> loadingMovies;  // in the order in which they were asked for

    CollectedList<Member<DisplayObject>> fieldsWithNewImages;  // which need room in the text

    TrackedButton mouseButton, keyButton;
    bool keysHaveMouseButton = false;  // in movies up to version 8, until the mouse does something
    Rect focusRect;                    // sub-pixels; empty: none is shown
    bool focusRectEnabled = true;
    int32_t instanceCounter = 0;

    HiddenRef<DisplayObject> lastFound;       // by findDepth(): its search goes on from there
    Member<DisplayObject> seekTarget;         // the clip that is being rebuilt, or null
    Member<DisplayObject> seekSavedChildren;  // its old child list during the replay
    bool seekRelayoutText = false;
    PageView* page = nullptr;  // while one is shown, frames run without scripts and sounds
    bool removalsPending = false;
    bool inRemovalPass = false;
    Member<Timeline> destroyedTimeline;  // its object is being destroyed: nothing may be placed in it
    Ork1Actions& actions;                // display/action_queue.h

  private:
    void applyLayout(Matrix matrix, int antialiasScale);
    void fillNewObject(DisplayObject& object, const PlacementRecord& record);
    void buildContent(DisplayObject& object, const PlacementRecord& record);
    void buildClip(DisplayObject& object, const PlacementRecord& record);
    int takeOverTracking(DisplayObject& button);
    bool trackButton(DisplayObject* target, bool mouseDown, bool keyboard);
    bool followTarget(TrackedButton& tracked, DisplayObject* target, bool mouseDown, bool keyboard);
    void buttonTransition(DisplayObject* object, int transition, bool keyboard);
    void changeButtonRecords(DisplayObject& button, const ButtonCharacter& definition, uint8_t oldUses,
                             uint8_t newUses);
    void doButtonAction(DisplayObject* object, int transition);
    bool staysInPlaceOf(DisplayObject& old, DisplayObject& rebuilt);
    void initNewObjects(DisplayObject* clip);
};
