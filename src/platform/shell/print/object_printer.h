#pragma once

#include "display/drawing/draw_context.h"
#include "foundation/geometry/rect.h"

class BlendedParts;
class DisplayObject;
class MaskOutline;
class Player;
class PostScript;
class SoftwareSurface;
struct FillColorRecord;
struct Scale9Grid;

// Writes the display list's print target as paths. Its objects draw their outlines as for the screen, with
// curves left whole; what is not of one colour is painted into a picture and shows through its outline. Where
// objects show what lies below them, the page gets a picture of everything (BlendedParts).
class ObjectPrinter {
  public:
    // `page` in dots.
    ObjectPrinter(PostScript& out, BlendedParts& blended, const Rect& page)
        : out_(out), blended_(blended), page_(page) {}

    // Of the target's parent at first: what stands beside the target is passed over.
    void printChildren(DisplayObject& object, const DrawContext& context, const Scale9Grid* grid = nullptr);

  private:
    void print(DisplayObject& object, const DrawContext& parentContext, const Scale9Grid* grid = nullptr);
    static Rect reachOf(DisplayObject& object);  // with all that is in it; dots
    DisplayObject* printMasked(DisplayObject& mask, const DrawContext& context);
    void printContent(DisplayObject& object, const DrawContext& context, const Scale9Grid* grid);
    void printFrame(DisplayObject& object, DrawContext* context);
    static MaskOutline outlineOf(DisplayObject& mask, const DrawContext& context);
    void paint(Player& player, const FillColorRecord& fill, const Rect& area, int lineWidth);
    void printPicture(Player& player, const FillColorRecord& fill, const Rect& area);
    static void paintPicture(Player& player, const FillColorRecord& fill, Point corner,
                             SoftwareSurface& pixels);

    PostScript& out_;
    BlendedParts& blended_;
    const Rect page_;
};
