/*
 * Builds temporary display objects from a button's hit area records and offers them one at a time
 * to a callback. For each such record a StillObject makes the root and, if that is a clip, fills
 * it recursively from the placement tags before its first ShowFrame. The objects borrow the
 * button's timeline and render context and are taken apart before the next record is read.
 */
#include "display/button_areas.h"

#include "display/button_records.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/drawing/render_context.h"
#include "player/calls/text.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "player/movie/placement_tags.h"
#include "player/movie/tags.h"

namespace {

// Owns one such tree for as long as it is in scope. It cannot be copied, as two owners would
// dispose of the same root.
class StillObject {
  public:
    StillObject(DisplayObject& button, const PlacementRecord& record) : button_(button) {
        root_ = make(record);
        if (root_) addFirstFrame(*root_);
    }
    ~StillObject() {
        if (!root_) return;
        // Children go first, while the root that holds them is still intact.
        root_->destroyChildren();
        root_->dispose();
    }
    StillObject(const StillObject&) = delete;
    StillObject& operator=(const StillObject&) = delete;

    DisplayObject* get() const { return root_; }

  private:
    // Null when the limit is reached or no object can be made. The record must have a character,
    // which is used unchecked. Its colors, filters and blend mode are not taken over.
    DisplayObject* make(const PlacementRecord& record) {
        constexpr int kMost = 4096;  // clips in clips can multiply
        auto* object = ++count_ <= kMost ? gcNew<DisplayObject>(button_.player().gc, 0) : nullptr;
        if (!object) return nullptr;
        object->character = record.character;
        object->matrix = record.matrix;
        object->depth = record.depth;
        object->flags = DisplayObject::kVisible;
        object->timeline = button_.timeline;
        object->setRenderContext(button_.cacheOwner());
        object->setRatio(record.ratio);
        object->setClipDepth(record.clipDepth);
        if (record.character->kind == kEditTextKind) {
            text_calls::createField(*object);
            text_calls::layOut(*object);
        }
        return object;
    }

    void addFirstFrame(DisplayObject& clip) {
        const auto* sprite = clip.character->as<SpriteCharacter>();
        if (!sprite || button_.player().stackExhausted()) return;
        TagReader tags(sprite->data, 0, sprite->dataLength);
        // ShowFrame and the End tag have the lowest codes, so either one ends the loop. The step
        // to `tagEnd` also runs on `continue`, however much of the tag was read.
        for (int code; (code = tags.readTagHeader(tags.end)) > kTagShowFrame; tags.position = tags.tagEnd) {
            if (code != kTagPlace1 && code != kTagPlace2 && code != kTagPlace3) continue;
            PlacementTag tag;
            TagReader body = tags.tagBody();
            tag.read(*sprite->movie, code, body);
            // Only tags that bring a new character count; one that changes an object already there
            // is skipped.
            if (body.truncated || (tag.record.flags & PlacementRecord::kMove) || !tag.record.character)
                continue;
            DisplayObject* child = make(tag.record);
            // The count is shared by the whole tree, so once it is used up the clips further out
            // stop at their next placement, too.
            if (!child) return;
            button_.player().displayList.insertChild(&clip, child);
            addFirstFrame(*child);
        }
    }

    DisplayObject& button_;
    DisplayObject* root_;
    int count_ = 0;
};

}  // namespace

bool anyHitArea(DisplayObject& button, const std::function<bool(DisplayObject&)>& use) {
    ButtonRecordReader records(*button.character->as<ButtonCharacter>());
    while (records.next()) {
        if (!(records.uses & ButtonRecordReader::kHitArea) || !records.placement.character) continue;
        // Lives for one pass of the loop, also when that returns, so `use` must not keep the
        // object.
        const StillObject area(button, records.placement);
        if (area.get() && use(*area.get())) return true;
    }
    return false;
}
