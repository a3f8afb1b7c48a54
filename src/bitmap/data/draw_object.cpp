#include "bitmap/data/draw_object.h"

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include "bitmap/cache/cache_3d_state.h"
#include "bitmap/cache/perspective_settings.h"
#include "bitmap/data/draw_surface.h"
#include "display/bitmap_cache.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/drawing/draw_context.h"
#include "display/drawing/render_pass.h"
#include "display/graphics.h"
#include "display/stage_space.h"
#include "media/pipeline/video_view.h"
#include "player/calls/bitmap.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/core/rendering.h"
#include "player/movie/movie.h"
#include "security/context.h"
#include "text/classic/lines/auto_size.h"
#include "text/classic/text_field.h"

namespace {

DisplayObject* maskOf(const DisplayObject& object) {
    return object.hasFlag(DisplayObject::kIsMask) ? nullptr : object.ext->maskLink.get();
}

// What a picture of the object shows: the object, then masks that stand elsewhere and may be masked
// themselves. One around the object does not count.
std::vector<DisplayObject*> treesShownBy(DisplayObject& root) {
    std::vector<DisplayObject*> trees{&root};
    for (size_t i = 0; i < trees.size(); ++i) {
        for (DisplayObject* object = trees[i]; object; object = object->nextInTree(trees[i])) {
            DisplayObject* const mask = maskOf(*object);
            if (mask && !root.isSelfOrDescendantOf(mask) && !mask->isSelfOrDescendantOf(&root) &&
                std::ranges::find(trees, mask) == trees.end())
                trees.push_back(mask);
        }
    }
    return trees;
}

// Lines that are broken anew move the images among them, which would lose that place after the picture.
void layOutTexts(const std::vector<DisplayObject*>& trees) {
    for (DisplayObject* const tree : trees) {
        for (DisplayObject* object = tree; object; object = object->nextInTree(tree))
            if (TextField* const field = TextField::of(*object)) validateSizeAndLayout(*field);
    }
}

// Objects remember where and into what they were last drawn. While this lives, those of the trees are as if
// they had never been drawn, and belong to another surface; their cached pictures wait for them untouched.
class LentTrees {
  public:
    LentTrees(const std::vector<DisplayObject*>& trees, RenderContext& borrower) {
        // All of them first: to change one marks others as changed.
        for (DisplayObject* const tree : trees) {
            for (DisplayObject* object = tree; object; object = object->nextInTree(tree)) save(*object);
            if (tree->parent) saveMarks(*tree->parent);
        }
        for (size_t i = 0; i < saved_.size(); ++i) saveMarksOfMasked(saved_[i].object);
        const DisplayObject* const root = trees.front();
        for (const Saved& saved : saved_) {
            lend(saved, borrower);
            if (&saved.object != root) keepInSpace(saved);
            // A mask around the root has the root's own outlines, and cannot be walked while that is away.
            DisplayObject* const mask = maskOf(saved.object);
            if (mask && mask != root && root->isSelfOrDescendantOf(mask)) saved.object.setMaskLink(nullptr);
        }
    }
    ~LentTrees() {
        for (const Saved& saved : saved_) takeBack(saved);
        for (const auto& [object, marks] : marks_) object->flags = (object->flags & ~kMarks) | marks;
    }

  private:
    struct Saved {
        DisplayObject& object;
        uint32_t flags;
        Rect drawnBounds, drawnInGrid;
        Matrix matrix;  // lost when a neighbour draws it into space
        DisplayObject* mask;
        RenderContext* context;  // both counted
        BitmapCache* cache;
        Graphics::LastPicture drawing;
        uint64_t shownText;
    };

    static constexpr uint32_t kMarks = DisplayObject::kDescendantChanged | DisplayObject::kMoved;

    // A change in a tree marks all that lies around it, and what is masked from there, wherever that lies.
    // The first one on no stage marks all that is masked from the same tree.
    void saveMarks(DisplayObject& object) {
        DisplayObject* top = &object;
        for (DisplayObject* around = &object; around; around = around->parent) {
            if (!marks_.try_emplace(around, around->flags & kMarks).second) return;
            saveMarksOfMasked(*around);
            top = around;
        }
        if (top == object.player().displayList.stageRoot || top->hasFlag(DisplayObject::kDescendantChanged))
            return;
        for (DisplayObject* inner = top; inner; inner = inner->nextInTree(top))
            if (inner->hasFlag(DisplayObject::kIsMask)) saveMarks(*inner);
    }
    void saveMarksOfMasked(const DisplayObject& mask) {
        if (mask.hasFlag(DisplayObject::kIsMask) && mask.ext->maskLink) saveMarks(*mask.ext->maskLink);
    }

    static void forgetDrawing(DisplayObject& object) {
        object.freeRenderCache();
        if (object.ext->maskLink) object.ext->maskLink->freeRenderCacheTree();  // it may stand elsewhere
    }

    void save(DisplayObject& object) {
        BitmapCache* const cache = object.ext->bitmapCache;
        const TextField* const field = TextField::of(object);
        saved_.push_back({object, object.flags, object.drawnBounds, object.ext->drawnInGrid, object.matrix,
                          object.ext->maskLink, object.renderContext, cache,
                          object.ext->graphics ? object.ext->graphics->lastPicture : Graphics::LastPicture(),
                          field ? field->shownText : 0});
        if (object.renderContext) object.renderContext->retain();
        if (cache) cache->retain();
    }

    static void lend(const Saved& saved, RenderContext& borrower) {
        DisplayObject& object = saved.object;
        forgetDrawing(object);
        object.setRenderContext(&borrower);
        object.flags &= ~DisplayObject::kDrawn;
        const BitmapCache* const cache = saved.cache;
        if (!cache) return;
        object.setCacheState(bitmap_calls::createCache(cache->displayList, cache->player));
        object.ext->bitmapCache->setFilters(cache->filters());
        object.ext->bitmapCache->state = cache->state;
        object.ext->bitmapCache->state.setUse(BitmapCache::kInSpace, false);
    }

    static void keepInSpace(const Saved& saved) {
        if (!saved.cache || !saved.cache->place) return;
        make3D(saved.object);
        Cache3DState::of(saved.object).matrix = static_cast<const Cache3DState&>(*saved.cache->place).matrix;
    }

    static void takeBack(const Saved& saved) {
        DisplayObject& object = saved.object;
        object.setMaskLink(saved.mask);
        forgetDrawing(object);
        object.flags = saved.flags & ~DisplayObject::kTransientCache;
        object.drawnBounds = saved.drawnBounds;
        object.setProperty(&DisplayObjectExtension::drawnInGrid, saved.drawnInGrid);
        if (object.ext->graphics) object.ext->graphics->lastPicture = saved.drawing;
        if (TextField* const field = TextField::of(object)) field->shownText = saved.shownText;
        object.matrix = saved.matrix;
        object.setRenderContext(saved.context);
        object.setCacheState(saved.cache);
        if (saved.context) saved.context->release();
        if (saved.cache) saved.cache->release();
    }

    std::vector<Saved> saved_;
    std::map<DisplayObject*, uint32_t> marks_;  // outside the trees nothing has changed
};

// While this lives, the object has no siblings, and walks through the tree around it pass it by.
class TakenFromList {
  public:
    explicit TakenFromList(DisplayObject& object)
        : object_(object), next_(object.nextSibling), link_(linkTo(object)) {
        if (link_) *link_ = next_;
        object.nextSibling = nullptr;
    }
    ~TakenFromList() {
        object_.nextSibling = next_;
        if (link_) *link_ = &object_;
    }

  private:
    static Member<DisplayObject>* linkTo(DisplayObject& object) {
        if (!object.parent) return nullptr;
        Member<DisplayObject>* const link = object.player().displayList.findChild(object.parent, &object);
        return *link ? link : nullptr;  // a timeline may just be removing it
    }

    DisplayObject& object_;
    DisplayObject* const next_;
    Member<DisplayObject>* const link_;
};

// While this lives, the stage is another surface, seen through `view`. Masks and pictures find their places
// by way of the stage.
class StageElsewhere {
  public:
    StageElsewhere(DisplayList& list, RenderContext& surface, const Matrix& view)
        : list_(list),
          matrix_(std::exchange(list.stageMatrix, view)),
          context_(std::exchange(list.stageRoot->renderContext, &surface)) {
        list.renderContext->frozen = true;  // filters keep their size, whatever the view
    }
    ~StageElsewhere() {
        list_.renderContext->frozen = false;
        list_.stageRoot->renderContext = context_;
        list_.stageMatrix = matrix_;
    }

  private:
    DisplayList& list_;
    const Matrix matrix_;
    RenderContext* const context_;
};

// A mask that stands elsewhere on the stage, as the next picture of that would find it. Nothing is painted
// around it.
void updateMask(DisplayObject& mask) {
    if (!mask.parent || !mask.isSelfOrDescendantOf(mask.player().displayList.stageRoot)) return;
    DrawContext around;
    mask.parentTransformToStage(&around);
    const Point scrolled = pendingScroll(mask);
    around.matrix.tx += scrolled.x;
    around.matrix.ty += scrolled.y;
    RenderContext& picture = *mask.parent->cacheOwner();
    const bool wasFrozen = std::exchange(picture.frozen, true);
    mask.updateWalk(around, DisplayObject::kChanged);
    picture.frozen = wasFrozen;
}

// Cached masks cover what is drawn as they do on the stage, wherever that is.
void updateMasks(const std::vector<DisplayObject*>& trees) {
    DisplayObject& root = *trees.front();
    if (trees.size() == 1) return;
    Matrix& stage = root.player().displayList.stageMatrix;
    const Matrix view = stage;
    Matrix seen;
    if (!root.has3DTransform() && flatMatrixToStage(root).invert(&seen)) seen.concat(stage, &stage);
    for (size_t i = trees.size(); --i > 0;) updateMask(*trees[i]);  // first those that mask others
    stage = view;
}

// While this lives, the object stands plainly on the stage. What it masks, or is masked by, may still lie in
// the tree that it comes from, and is walked there without it.
class AloneOnStage {
  public:
    explicit AloneOnStage(DisplayObject& object)
        : object_(object),
          taken_(object),
          parent_(object.parent),
          matrix_(std::exchange(object.matrix, Matrix())),
          colors_(object.ext->colorTransform),
          blendMode_(object.ext->blendMode) {
        if (parent_) object.parent = object.player().displayList.stageRoot.get();
        object.setColorTransform({});
        object.setBlendMode(kBlendNormal);
    }
    ~AloneOnStage() {
        object_.setBlendMode(blendMode_);
        object_.setColorTransform(colors_);
        object_.matrix = matrix_;
        object_.parent = parent_;
    }

  private:
    DisplayObject& object_;
    const TakenFromList taken_;
    DisplayObject* const parent_;
    const Matrix matrix_;
    const ColorTransform colors_;
    const uint8_t blendMode_;
};

// While this lives, the object has the perspective that it is seen in. One that is on no stage is seen from
// before the middle of `clip`.
class OwnPerspective {
  public:
    OwnPerspective(DisplayObject& object, const Rect& clip) : object_(object) {
        const DisplayObject* holder = findPerspectiveProjection(object);
        own_ = object.ext->perspective;
        const Rect twips{0, wholePixelsToTwips(clip.width()), 0, wholePixelsToTwips(clip.height())};
        object.setPerspective(holder ? holder->ext->perspective
                                     : std::make_shared<PerspectiveSettings>(twips));
    }
    ~OwnPerspective() { object_.setPerspective(own_); }

  private:
    DisplayObject& object_;
    std::shared_ptr<PerspectiveSettings> own_;
};

}  // namespace

void scaleToSubpixels(const Player& player, Matrix* m) {
    const int scale = player.displayList.raster->scale();
    const double factor = scale / double(kTwipsPerPixel);
    m->set(m->getA() * factor, m->getB() * factor, m->getC() * factor, m->getD() * factor,
           double(int64_t{m->tx} * scale / kTwipsPerPixel), double(int64_t{m->ty} * scale / kTwipsPerPixel),
           true);
}

SecurityContext* checkDrawAccess(SecurityContext* reader, DisplayObject& root) {
    if (!reader) return nullptr;
    SecurityContext* allowed = reader;
    for (DisplayObject* const tree : treesShownBy(root)) {
        for (DisplayObject* object = tree; object; object = object->nextInTree(tree)) {
            const Movie* const movie = object->contentMovie();
            const VideoView* video = object->ext->video.get();
            for (SecurityContext* owner :
                 {movie ? movie->securityContext.get() : nullptr, video ? video->pictureOwner() : nullptr}) {
                if (!owner || owner == allowed || owner == reader) continue;
                if (reader->checkAccess(owner) != AccessStatus::kAllowed) return owner;
                allowed = owner;
            }
        }
    }
    return nullptr;
}

Rect drawObjectToTarget(RasterTarget& target, DisplayObject& object, const DrawContext& context,
                        const Rect& clip) {
    Player& player = object.player();
    RenderContext surface(&player.displayList, &player);
    surface.retain();  // by the stack
    surface.surface = &target;
    surface.surfaceNotOwned = surface.trackingEnabled = true;
    surface.pixelFormat = target.pixelFormat();
    beginOffscreenPass(player, surface.raster, target, clip);
    surface.resetBounds();

    const OwnPerspective perspective(object, clip);
    const std::vector<DisplayObject*> trees = treesShownBy(object);
    layOutTexts(trees);
    const LentTrees lent(trees, surface);
    const StageElsewhere stage(player.displayList, surface, context.matrix);
    ++player.rendering.updateWalks;
    updateMasks(trees);
    const AloneOnStage alone(object);
    object.flags |= DisplayObject::kVisible;
    object.updateWalk(context, DisplayObject::kChanged);
    RenderPass pass(surface.raster);
    pass.render(object, context);
    player.playback.badContent ? surface.raster.reset() : surface.raster.flush();

    Rect changed = surface.dirtyBounds;
    if (!changed.isEmpty()) surface.raster.scaleRectToPixels(&changed);
    changed.intersect(clip, &changed);
    return changed;
}
