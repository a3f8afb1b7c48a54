#pragma once

#include <memory>

#include "bitmap/data/bitmap_data.h"
#include "vm2/core/object.h"

class WorkerPool;

namespace ork2 {

// Scripts may dispose of the pixels whenever they run: a native converts its arguments first, and asks for
// them last.
class BitmapDataObject final : public ScriptObject {
  public:
    using ScriptObject::ScriptObject;

    // An object of the base class around those pixels; null for none.
    static BitmapDataObject* wrap(Toplevel& toplevel, const std::shared_ptr<BitmapData>& bitmap);

    bool isValid() const { return bitmap && bitmap->isValid(); }
    BitmapData& valid() const {  // else ArgumentError 2015
        if (!isValid()) [[unlikely]]
            throwInvalid();
        return *bitmap;
    }
    RasterTarget& target() const { return *valid().target(); }
    Rect clipped(const ScriptObject* rectangle) const;  // its pixels inside the bitmap; empty without any
    WorkerPool* workers() const;

    uint64_t size() const override;

    std::shared_ptr<BitmapData> bitmap;  // null where no constructor has run

  private:
    [[noreturn]] void throwInvalid() const;
};

}  // namespace ork2
