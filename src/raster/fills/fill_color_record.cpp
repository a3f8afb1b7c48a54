/*
 * Keeps the paint of a fill and hands the work that depends on its kind to the FillKind found in
 * fillKinds. setKind() makes the data, chooseSpanProcs() prepares the fill for the owner's target,
 * and releaseCache() undoes that so that the next choice starts afresh. Memory of deleted records
 * goes to a list of the deleting thread, from which later records are made.
 */
#include "raster/fills/fill_color_record.h"

#include <new>
#include <utility>

#include "raster/raster.h"

const FillKind noFill = {};

// Indexed by FillKindNumber, so the order must follow that enum.
const FillKind* const fillKinds[kFillKindCount] = {&solidFill, &bitmapFill, &gradientFill,    &lcdGlyphFill,
                                                   &glyphFill, &noFill,     &perspectiveFill, &shaderFill};

namespace {

class SpareRecords {
  public:
    ~SpareRecords() {
        while (void* record = take()) ::operator delete(record);
    }
    void* take() {  // or null
        if (!first_) return nullptr;
        --count_;
        return std::exchange(first_, first_->next);
    }
    bool keep(void* record) {
        if (count_ == kMost) return false;
        ++count_;
        // The link lives inside the dead record's own memory, so the list needs no storage
        // besides.
        first_ = new (record) Spare{first_};
        return true;
    }

  private:
    struct Spare {
        Spare* next;
    };
    static constexpr int kMost = (8 << 20) / sizeof(FillColorRecord);

    Spare* first_ = nullptr;
    int count_ = 0;
};
thread_local SpareRecords spareRecords;

}  // namespace

void* FillColorRecord::operator new(size_t size) {
    void* const spare = spareRecords.take();
    return spare ? spare : ::operator new(size);
}

void FillColorRecord::operator delete(void* record) {
    if (!spareRecords.keep(record)) ::operator delete(record);
}

FillColorRecord::~FillColorRecord() {
    // Must come before the data is deleted, because the kind's releaseCache may still use it.
    releaseCache();
    if (ownsData_) delete kindData;
}

void FillColorRecord::setKind(FillKindNumber newKind) {
    if (newKind == kind) return;
    if (ownsData_) delete kindData;
    kindData = nullptr;
    ownsData_ = true;
    bounds_.reset();
    kind = newKind;
    if (fillKinds[kind]->newData) kindData = fillKinds[kind]->newData(*owner).release();
}

void FillColorRecord::setSolidColor(const ColorTransform& transform, uint8_t red, uint8_t green, uint8_t blue,
                                    uint8_t alpha) {
    color = {blue, green, red, alpha};
    transform.applyToColors(&color, 1);
    blendMode = kBlendOpaque;
    if (color.alpha >= 255) return;
    blendMode = kBlendNormal;
    // Multiplies by alpha + 1 so that a shift can divide: alpha 127 turns 255 into 255 * 128 >> 8
    // = 127.
    const unsigned factor = color.alpha + 1u;
    color.blue = color.blue * factor >> 8;
    color.green = color.green * factor >> 8;
    color.red = color.red * factor >> 8;
}

void FillColorRecord::copyPaint(const FillColorRecord& other) {
    setKind(other.kind);
    color = other.color;
    blendMode = other.blendMode;
    if (!other.kindData) return;
    // If clone() gives null, the data that setKind() left stays.
    if (auto data = other.kindData->clone()) {
        delete kindData;
        kindData = data.release();
    }
}

void FillColorRecord::chooseSpanProcs() {
    if (procsChosen) return;
    if (!owner->target()) {
        spanProc = nullptr;
        colorRunProc = nullptr;
        return;
    }
    const FillKind& k = *fillKinds[kind];
    // procsChosen stays false here, so the next call prepares again.
    if (k.prepare && !k.prepare(*this)) return;
    procsChosen = true;
    pixelKey = kNoPixel;
}

void FillColorRecord::releaseCache() {
    if (procsChosen && fillKinds[kind]->releaseCache) fillKinds[kind]->releaseCache(*this);
    procsChosen = false;
    blendStack.reset();
}

std::unique_ptr<FillColorRecord> FillColorRecord::copyForWorker() const {
    auto copy = std::make_unique<FillColorRecord>(owner);
    copy->color = color;
    copy->layerKey = layerKey;
    copy->kind = kind;
    copy->blendMode = blendMode;
    copy->spanProc = spanProc;
    copy->colorRunProc = colorRunProc;
    copy->blendStack = blendStack;
    const auto copyData = fillKinds[kind]->copyForWorker;
    // Without copyForWorker the copy borrows the original's data and must not outlive it. Its
    // procsChosen stays false, so its destructor does not release what the original prepared.
    copy->ownsData_ = copyData != nullptr;
    copy->kindData = copyData ? copyData(*this, *copy).release() : kindData;
    return copy;
}

Rect* FillColorRecord::clipBounds() {
    // The pointer is good until setKind() drops the rectangles.
    if (!bounds_) bounds_ = std::make_unique<Rect[]>(2);
    return bounds_.get();
}
