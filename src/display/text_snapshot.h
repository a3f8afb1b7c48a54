#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "foundation/geometry/matrix.h"
#include "foundation/geometry/point.h"
#include "memory/member.h"
#include "memory/root_region.h"

class DisplayObject;
class GCWeakRef;
class Player;

// The static texts of a clip as one string, for scripts that read and select them.
//
// The string is a copy. Everything else is asked of the texts as they are now: those that have gone do not
// answer any more. Ranges include their last character and are limited to the string.
class TextSnapshot final : public GCRootRegion {
  public:
    static std::unique_ptr<TextSnapshot> build(DisplayObject& clip);  // null: it lies too deep
    ~TextSnapshot() override;                                         // ends the selection

    int32_t charCount() const { return static_cast<int32_t>(text_.size()); }
    int32_t findText(int32_t start, const std::u16string& pattern, bool caseSensitive) const;  // -1: nowhere
    std::u16string getText(int32_t start, int32_t end, bool withLineEnds) const;
    std::u16string getSelectedText(bool withLineEnds) const;
    bool getSelected(int32_t start, int32_t end) const;  // any of them
    void setSelected(int32_t start, int32_t end, bool select);
    void setSelectColor(uint32_t argb);

    // The character at the point or, within the distance, the nearest one; pixels of the clip. -1: none.
    int32_t hitTestTextNearPos(double x, double y, double maxDistance) const;

    struct RunInfo {  // of one character; pixels of the clip
        std::string font;
        uint32_t color;
        int32_t indexInRun;
        double height;
        Matrix matrix;  // of a font whose em is one unit; the translation is in `origin`
        FloatPoint origin;
        bool selected;
        bool hasCorners = false;
        FloatPoint corners[4];

        void forEachNumber(
            const std::function<void(const char* name, double value)>& use) const;  // as scripts see them
    };
    std::vector<RunInfo> getTextRunInfo(int32_t start, int32_t end) const;

  private:
    // Where a child is: how many others at its depth come before it.
    struct Place {
        int32_t depth;
        int32_t number;
    };
    struct Run {
        Place place;
        int32_t tabIndex;
        int32_t start, length;  // in the string
    };

    explicit TextSnapshot(DisplayObject& top);
    static Place placeOf(const DisplayObject& child);
    static DisplayObject* childAt(DisplayObject& parent, const Place& place);
    template <class Use>
    void forRange(int32_t start, int32_t end, Use use) const;
    template <class Take>
    std::u16string collect(int32_t start, int32_t end, bool withLineEnds, Take take) const;

    Player& player_;
    const Member<GCWeakRef> top_;  // the stage, or what the clip lies in without being on it
    std::vector<Place> path_;      // of the clip, from there down
    std::vector<Run> runs_;
    std::u16string text_;
};
