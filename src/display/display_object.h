#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>

#include "foundation/geometry/matrix.h"
#include "foundation/geometry/rect.h"
#include "foundation/strings/byte_text.h"
#include "memory/member.h"
#include "raster/color_transform.h"
#include "raster/scan/blend_groups.h"
#include "vm1/object/ork1_atom.h"

class BitmapCache;
struct Character;
class DisplayList;
class DisplayObject;
struct DrawContext;
struct FillColorRecord;
class Graphics;
class Matrix4;
class Movie;
class PerspectiveSettings;
struct PlacementRecord;
class Player;
class Raster;
struct RasterEdge;
class RenderContext;
class RenderPass;
struct Scale9Grid;
class ShaderProgram;
class TextRenderSettings;
struct TextSelection;
class Timeline;
class VideoView;

// Which scroll rectangles count: those of the last picture, by which scripts know the size of an object, or
// those of the next one.
enum class ScrollFrames : uint8_t { kAsDrawn, kNow };

// What most display objects never change. One block with the defaults serves all of them.
struct DisplayObjectExtension {
    ~DisplayObjectExtension();

#define PROPERTY(copy, jump, type, name, ...) type name{__VA_ARGS__};
#include "display/properties.def"
};

// One placed object of the display tree.
//
// Collected. Links go through barriers; siblings are ordered by ascending depth. Rarely set properties are
// read through `ext` and written only by the setters: the first write gives the object a block of its own. A
// change of anything visible ends with invalidate(). The decomposition of the matrix (rotation to yScale)
// follows the matrix through setMatrix() and decomposeMatrix().
//
// Scripts and frames on the stack may still use an object that leaves the stage. Whoever takes it out for
// good calls dispose(), never delete: the collector frees it. `parent` is null from then on.
class DisplayObject : public GCFinalizable {
  public:
    enum Flag : uint32_t {
        kChanged = 0x1,  // must be drawn again
        kDescendantChanged = 0x2,
        kScriptControlled = 0x4,  // placement tags no longer move it
        kDrawn = 0x8,             // drawnBounds is valid
        kVisible = 0x10,
        kInitialized = 0x20,   // its class set-up is done or queued
        kBeingRemoved = 0x40,  // by depth; also while its class constructor runs
        kLevelRoot = 0x80,     // target paths stop here
        kDragByCentre = 0x100,
        kIsMask = 0x200,  // of the object in maskLink
        kPlacedByScript = 0x400,
        kChildrenChanged = 0x800,  // childIndex must be rebuilt before it is read
        kScrollsAsMap = 0x1000,    // kept pictures in it are painted as parts of one
        kButtonStateShift = 13,    // bits 13 to 15: what a button shows
        kReorderMark = 0x10000,
        kRepaintCacheArea = 0x40000,
        kGeneratedName = 0x80000,  // "instance" and a number
        kMoved = 0x100000,
        kOwnsCharacter = 0x200000,
        kLoadedMovieRoot = 0x400000,
        kTransientCache = 0x1000000,  // built for a hit test
        kBeingBuilt = 0x2000000,      // its first frame or first button state is on the stack
        kPixelsChanged = 0x8000000,   // of a bitmap, in part; or what is drawn or written, perhaps as it was
        kRemovalByScript = 0x10000000,
        kAwaitsOrk2Object = 0x40000000,
    };

    // Depth of everything the second script machine adds: list order counts there.
    static constexpr int32_t kScriptListDepth = -61440;

    DisplayObject();
    ~DisplayObject() override;

    // Bounds of the object's own content: in its own space, and mapped to the device. Text lines replace
    // them.
    virtual void getCharacterBounds(bool withStrokes, Rect* out) const;
    virtual void ownBounds(Rect* out) const { (void)out; }
    virtual void boundsThroughMatrix(const Matrix& matrix, Rect* out);
    void boxThroughMatrix(const Matrix& matrix, Rect* out);  // without letters that stand out of a field
    // Adds the object's own content to the pass, then its children. `context`: from inside the object.
    virtual void renderContent(RenderPass& pass, DrawContext& context, FillColorRecord* clip,
                               const Scale9Grid* grid);

    DisplayObjectExtension* ext;  // never null
    Member<DisplayObject> parent, nextSibling, firstChild;
    AtomMember1 name;  // undefined until the object is named
    Character* character = nullptr;
    int32_t depth = 0;
    uint32_t flags = 0;
    Member<Timeline> timeline;               // that plays it; null for shapes, text, bitmaps
    RenderContext* renderContext = nullptr;  // whose surface it draws into; counted
    Matrix matrix;                           // into the parent's space
    RasterEdge* renderEdges = nullptr;       // the render cache: what the last draw produced
    FillColorRecord* fillRecords = nullptr;
    Rect drawnBounds;                          // sub-pixels
    double rotation = 0;                       // degrees
    double xScale = 0, yScale = 0;             // percent
    int32_t rotationAngle = 0, skewAngle = 0;  // 16.16 degrees: of the x axis, of the y axis
    Member<GCRefCounted> ork2Link;             // the second machine's object for it
    DisplayObject** childIndex = nullptr;  // collected array of the children in list order; null until needed
    uint32_t childCount = 0, childCapacity = 0;  // as of its last rebuild

    bool hasFlag(Flag flag) const { return flags & flag; }

    // --- object_extension.cpp. Setters do nothing when the value is the same, and invalidate nothing.
    void setMaskLink(DisplayObject* other);
    void setFontRenderingState(std::shared_ptr<TextRenderSettings> state);
    void setDropTargetPath(char* path);  // takes it over
    void setDropTargetObject(GCRefCounted* object);
    void setTextField(GCFinalizable* field);
    void setTextSelection(std::shared_ptr<TextSelection> selection);
    void setCacheState(BitmapCache* cache);
    void setPerspective(std::shared_ptr<PerspectiveSettings> perspective);
    void setMatrix3D(GCRefCounted* matrix);
    void setTabIndex(int32_t index);
    void setGraphics(std::shared_ptr<Graphics> graphics);
    void setColorTransform(const ColorTransform& transform);
    void setScale9Grid(const Rect& grid);
    void setVideo(std::shared_ptr<VideoView> video);
    void setClipDepth(uint16_t depth);
    void setBlendMode(uint8_t mode);
    void setFocusRect(int8_t value);
    void setRatio(uint16_t ratio);
    void setForceSmoothing(bool on);
    void setBlendShader(std::shared_ptr<const ShaderProgram> shader);
    template <class Field, class Value>
    void setProperty(Field DisplayObjectExtension::*field, Value&& value) {  // for these
        if (ext->*field != value) ownExtension().*field = std::forward<Value>(value);
    }

    bool setMask(DisplayObject* mask);  // null: none. False: an object cannot mask itself

    // --- property_copies.cpp: what an object has of another, as properties.def tells
    void placeAs(PlacementRecord* record) const;           // tells how a copy is placed
    void takeFromOriginal(const DisplayObject& original);  // by the copy, once it is placed
    void takeFromRebuilt(const DisplayObject& rebuilt);    // by what stays when its timeline goes back

    // --- display_object.cpp
    Player& player() const { return *GC::of(this)->player; }
    DisplayList* displayList() const;  // null for an object that was never on a stage
    Raster* targetRaster() const;
    int movieVersion() const;  // 10 without a timeline
    bool isClip() const;       // a sprite, or a movie loaded into one
    bool isTextField() const;
    bool isInMask() const;        // or is one
    bool hasOwnTimeline() const;  // it is a clip, or a button, text or video that scripts see as one
    bool isOrk2Content() const;   // its character, or it, belongs to a movie of the second script machine
    const Movie* contentMovie() const;  // that its content comes from; null: of none
    DisplayObject* childByName(const Ork1Atom& name);
    bool isSelfOrDescendantOf(const DisplayObject* other) const;
    // The next object of the tree below `root`, children before siblings; null behind the last one.
    DisplayObject* nextInTree(const DisplayObject* root, bool skipChildren = false) const;

    // An object is drawn through its cache when that has a use, unless it masks its siblings.
    bool isRenderedThroughCache() const;
    bool wasRenderedThroughCache() const;  // when it was last drawn
    bool has3DTransform() const;
    RenderContext* cacheOwner() const;  // what its children draw into
    void setRenderContext(RenderContext* context);

    // Marks where the object, and all that is in it, was last drawn.
    void invalidateDrawnArea();
    void invalidateDrawnTree();

    void releaseTimeline();
    void dispose();  // it is out of its parent's list already, and its children are gone

    GCRefCounted* ork2Object() const { return ork2Link; }  // of the second script machine; null: none
    void setOrk2Object(GCRefCounted* object) { ork2Link = object; }

    // --- removal.cpp, for containers
    // False when there is nothing at that depth, or it stays until its handlers have run.
    bool removeChildAtDepth(int32_t depth, Timeline* onlyWithTimeline = nullptr);
    void destroyChildren();
    bool removeAllChildren();  // with their unload handlers; true when some are queued

    // --- child_list.cpp, for containers
    void rebuildChildIndex();
    std::optional<uint32_t> indexOfChild(const DisplayObject* child);  // brings childIndex up to date
    // By the second script machine, which has checked what it may do. The child lives on.
    void removeChild(DisplayObject* child, bool dispatchEvents);
    void addChildAt(DisplayObject* child, uint32_t index);

    // --- transform.cpp
    enum TransformProperty { kXScale = 2, kYScale = 3, kWidth = 8, kHeight = 9, kRotation = 10 };
    void setMatrix(const Matrix& matrix);
    void decomposeMatrix();
    void setTransformProperty(TransformProperty property, double value);
    // From the parent's space to sub-pixels of the surface that the object was last drawn into.
    void parentTransformToStage(DrawContext* out);
    void stageWalk(DrawContext* context);  // the same from the object's own space
    // The last step of both: from the parent's space into the object's, and into its picture if it has one.
    void enterPicture(DrawContext* context) const;
    // From the parent's space of a script's mask to the surface that the masked object is drawn into.
    void maskTransform(const DisplayObject& mask, DrawContext* out) const;
    // From the parent's space to the surface that the object is drawn into.
    void concatenatedTransform(DrawContext* out) const;
    void concatenatedColorTransform(ColorTransform* out);
    void concatenatedMatrix(Matrix* out,
                            bool relativeToRoot);  // twips to twips of the window, or of the root
    Point cacheOffsetToAncestor() const;
    void stagePointToObjectPixels(Point* point);

    // --- bounds.cpp
    void getShownBounds(bool withStrokes, Rect* out) const;  // as getCharacterBounds(), a morph at its ratio
    void contentBounds(bool withStrokes, Rect* out) const;   // the same, a text line as scripts measure it
    // Of the object with all that is in it. `outer` maps from the parent; with `ownSpace` the result is in
    // the object's own space instead.
    void computeBounds(const Matrix& outer, Rect* out, bool ownSpace, bool excludeStrokes,
                       ScrollFrames frames = ScrollFrames::kAsDrawn);
    void boundsInParent(Rect* out, bool onStage, bool excludeStrokes);
    void pixelBounds(Rect* out);

    // --- invalidation.cpp
    void invalidate(uint32_t changeFlags = kChanged);
    // The siblings that it covers: they show elsewhere too when it comes or goes.
    void invalidateMasked(uint32_t changeFlags = kChanged);
    bool hasOutlines(const DrawContext& context) const;  // as a mask; perhaps
    void markAncestorsChanged();
    void updateWalk(const DrawContext& parentContext, uint32_t walkFlags);

    // --- object_properties.cpp
    bool hasButtonHandlers() const;  // a clip that acts as a button
    bool isInsideButton() const;     // directly
    bool hasButtonModeAncestor() const;
    // Of the first machine's object, as scripts set it: "enabled", "tabEnabled", "useHandCursor" and so on.
    bool boolMember(const char* name, bool defaultValue);
    bool trackAsMenu();
    Timeline* scopeTimeline() const;  // whose variables its texts and code mean; null: none
    void focusBounds(Rect* out);      // what a focus rectangle surrounds; twips of the stage

    // --- render_cache.cpp and drawing
    void draw(const DrawContext& context, const Scale9Grid* grid, bool transient, bool clipOnly);
    void freeRenderCache();
    void freeRenderCacheTree();

  private:
    // Of updateWalk(), beside the flags that tell what has changed above
    enum WalkFlag : uint32_t { kWalkHidden = 0x20000, kWalkInMask = 0x4000000 };
    bool markChangedPixels(const Matrix& toDevice);
    bool updatePicture(const DrawContext& parentContext, RenderContext& target, DrawContext* context,
                       uint32_t* walkFlags);
    void moveMasked();
    Matrix matrixToWindow();  // to its sub-pixels, whatever pictures lie between
    void composeMatrix();
    void setSize(TransformProperty side, double value);
    DisplayObjectExtension& ownExtension();  // made when the object still shares the default block
    bool appendToChildIndex(DisplayObject* child);
    bool unlinkByIndex(DisplayObject* child);
    void releaseMemory();
};
