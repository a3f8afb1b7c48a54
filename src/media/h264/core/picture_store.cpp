/*
 * Keeps the decoded pictures of a stream: it hands out frame stores, derives order counts, marks
 * references and decides when a picture is shown. A new picture takes a free store, gets its
 * counts from computeOrderCounts() and, once passed to storePicture(), is marked and enters
 * buffer_. When buffer_ is full, pictures leave it through bumpPicture(), lowest order count
 * first, into output. A store is free when its users count is zero, so buffer_, output, the open
 * field pair and the grey picture each hold their own use. The order state in order_ ties the
 * calls together, which must follow decoding order.
 */
#include "media/h264/core/picture_store.h"

#include <algorithm>
#include <utility>

namespace {

// Bytes of decoded pictures that a level allows.
uint32_t maxBufferBytes(uint32_t level) {
    // Level 31 gives 13500 * 512 = 6912000 bytes, which is five frames of 1280 x 720. The two
    // largest limits are returned separately because their half kilobytes do not fit 16 bits. An
    // unknown level yields 0, and sizePictureStore() then falls back on the other limits.
    static constexpr struct {
        uint8_t level;
        uint16_t halfKilobytes;
    } kLimits[] = {{9, 297},   {10, 297},  {11, 675},   {12, 1782},  {13, 1782},  {20, 1782},  {21, 3564},
                   {22, 6075}, {30, 6075}, {31, 13500}, {32, 15360}, {40, 24576}, {41, 24576}, {42, 26112}};
    for (auto& limit : kLimits) {
        if (limit.level == level) return limit.halfKilobytes * 512u;
    }
    return level == 50 ? 42393600 : level == 51 || level == 52 ? 70778880 : 0;
}

constexpr uint64_t kMaxSampleBytes = uint64_t(1) << 30;

// Bit 0 is the top field and bit 1 the bottom field, so a frame is 3. decodedFields,
// referenceFields and longTermFields use the same bits.
uint8_t fieldsOf(const H264SliceHeader& header) {
    return header.field ? (header.bottomField ? 2 : 1) : 3;
}

}  // namespace

H264PictureStore::~H264PictureStore() {
    // Only these stores own sample buffers; those in nonExistingStores_ are never given any.
    for (auto& store : stores_) h264FreeBuffers(*store);
}

H264MemoryPool H264PictureStore::takeMemory() {
    // The pointer is cleared as the block moves to the pool, so the destructor does not free it a
    // second time. Nobody may still be showing these planes.
    for (auto& store : stores_) pool_.put(std::exchange(store->samples, nullptr), store->bufferBytes);
    spares_.moveTo(pool_);
    return std::move(pool_);
}

bool H264PictureStore::sizePictureStore(const H264SeqParamSet& sps, int extraStores) {
    // A macroblock counts 384 bytes: 256 luma and twice 64 chroma samples of one byte. Width and
    // height must not be zero, because the level's limit is divided by this.
    uint64_t frameBytes = uint64_t(sps.widthInMbs) * sps.heightInMbs() * 384;
    uint64_t frames = std::min<uint64_t>(maxBufferBytes(sps.levelIdc) / frameBytes, 16);
    // A limit stated in the stream replaces the one derived from the level, even if it is larger.
    // The next line still makes room for the references.
    if (sps.vuiPresent && sps.vui.bitstreamRestriction) frames = std::max(sps.vui.maxDecFrameBuffering, 1u);
    frames = std::max<uint64_t>({frames, sps.maxNumRefFrames, 1});
    int records = int(frames) + 2 + extraStores;
    // A few bytes of a damaged or hostile stream must not take all memory: 16 references of 8192 x 4320 still
    // fit.
    if (records > kMaxStores || (frames + 2) * frameBytes > kMaxSampleBytes) return false;
    capacity_ = size_t(frames);
    // This only grows, as stores already made are not removed, whereas capacity_ follows the new
    // sequence in both directions.
    usableStores_ = std::max(usableStores_, records);
    return true;
}

// The store comes back with users still at 0 and its old contents. The caller has to run
// startStore() before anything else looks for a free one.
H264FrameStore* H264PictureStore::takeFree(std::vector<std::unique_ptr<H264FrameStore>>& from, int most) {
    for (auto& store : from) {
        if (!store->users) return store.get();
    }
    if (int(from.size()) >= most) return nullptr;
    return addStore(from);
}

H264FrameStore* H264PictureStore::addStore(std::vector<std::unique_ptr<H264FrameStore>>& to) {
    to.push_back(std::make_unique<H264FrameStore>());
    // The index equals the position in the list, which holds because stores are never removed. As
    // the list owns them by pointer, their addresses survive its growth.
    to.back()->index = int(to.size()) - 1;
    return to.back().get();
}

void H264PictureStore::linkNonExisting(H264FrameStore& store) {
    // Stores without buffers do not pass through h264AllocateBuffers(), so their sizes and back
    // links are set here.
    store.widthInMbs = int(store.sps->widthInMbs);
    store.heightInMbs = int(store.sps->heightInMbs());
    for (int structure = 0; structure < 3; structure++) {
        store.pictures[structure].store = &store;
        store.pictures[structure].structure = H264Structure(structure);
    }
}

// Tells whether acquirePicture() would find a store; allocating its buffers can still fail.
bool H264PictureStore::hasFree() const {
    return int(stores_.size()) < storeLimit() ||
           std::any_of(stores_.begin(), stores_.end(), [](auto& store) { return !store->users; });
}

static void startStore(H264FrameStore& store, const std::shared_ptr<const H264SeqParamSet>& sps) {
    // This one use belongs to whoever acquired the store and has to be given back with release().
    store.users = 1;
    store.decodedFields = store.referenceFields = store.longTermFields = 0;
    store.nonExisting = store.waitsForOutput = store.skipped = store.damaged = false;
    store.codedAsFields = store.mbaff = false;
    store.longTermFrameIdx = 0;
    store.tag.clear();
    store.payloads.clear();
    store.sps = sps;
}

H264FrameStore* H264PictureStore::takeWithBuffers(const std::shared_ptr<const H264SeqParamSet>& sps,
                                                  int most) {
    H264FrameStore* store = takeFree(stores_, most);
    if (!store) return nullptr;
    // Planes that the caller may still show are swapped out before the store is written again.
    // This must precede the allocation, which would otherwise keep the old buffer because it fits.
    if (std::exchange(store->planesHandedOut, false)) spares_.exchange(*store, size_t(usableStores_));
    // On failure users is still 0, so the store stays free for a later attempt.
    if (!h264AllocateBuffers(*store, *sps, pool_)) return nullptr;
    startStore(*store, sps);
    return store;
}

H264FrameStore* H264PictureStore::acquirePicture(const std::shared_ptr<const H264SeqParamSet>& sps) {
    return takeWithBuffers(sps, storeLimit());
}

H264FrameStore* H264PictureStore::acquireNonExisting(const std::shared_ptr<const H264SeqParamSet>& sps) {
    H264FrameStore* store = takeFree(nonExistingStores_, kMaxStores);
    if (!store) return nullptr;
    startStore(*store, sps);
    // Has to follow startStore(), which clears the flag.
    store->nonExisting = true;
    linkNonExisting(*store);
    return store;
}

const H264PictureRecord* H264PictureStore::greyPicture(const H264FrameStore& like, H264Structure structure) {
    // The grey picture is kept between calls and holds one use of its store. It is given up only
    // when the format changes.
    if (grey_ && !grey_->hasFormatOf(*like.sps)) release(std::exchange(grey_, nullptr));
    if (!grey_) {
        // One store more than usableStores_ is allowed, so that the grey picture does not depend
        // on the decoded ones leaving a store free.
        grey_ = takeWithBuffers(like.sps, usableStores_ + 1);
        if (!grey_) return nullptr;
        grey_->damaged = true;
        h264FillGrey(*grey_);
    }
    return &grey_->pictures[structure];
}

void H264PictureStore::fillFrameNumGap(const H264SliceHeader& header,
                                       const std::shared_ptr<const H264SeqParamSet>& sps) {
    int32_t mask = (1 << sps->log2MaxFrameNum) - 1, frameNum = int32_t(header.frameNum);
    // An equal number has to end here: the difference below would wrap to a gap of almost a whole
    // cycle. For a reference picture this must run before computeOrderCounts(), which overwrites
    // prevRefFrameNum.
    if (!sps->gapsInFrameNumAllowed || header.idr || frameNum == order_.prevRefFrameNum) return;
    // Only the last frames of a long gap can still be in the buffer when it ends.
    int32_t missing = (frameNum - order_.prevRefFrameNum - 1) & mask;
    // With 4-bit numbers, 14 followed by 2 misses three frames. The loop runs from -1 to 1, and
    // the mask turns that into 15, 0 and 1.
    int32_t first = frameNum - std::min(missing, 16);
    for (int32_t number = first; number < frameNum; number++) {
        H264FrameStore* store = acquireNonExisting(sps);
        if (!store) return;
        store->frameNum = number & mask;
        store->orderCounts[0] = store->orderCounts[1] = order_.prevMsb + order_.prevLsb;
        H264SliceHeader unused{};
        // Being a reference without marking operations, the frame goes through the sliding window
        // and pushes out older references as a received one would.
        unused.nalRefIdc = 1;
        unused.frameNum = uint32_t(store->frameNum);
        storePicture(store, unused);
        // buffer_ holds the store by now, so the use from acquiring it can go.
        release(store);
    }
}

void H264PictureStore::computeOrderCounts(const H264SliceHeader& header, const H264SeqParamSet& sps,
                                          int32_t counts[2]) {
    int32_t frameNum = int32_t(header.frameNum);
    if (header.idr) order_ = {};
    int32_t frameNumOffset = order_.prevFrameNumOffset;
    // A smaller number than before means that frame_num wrapped: with 4 bits, 0 after 15 adds 16.
    if (order_.prevFrameNum > frameNum) frameNumOffset += 1 << sps.log2MaxFrameNum;

    if (sps.picOrderCntType == 0) {
        int32_t lsb = int32_t(header.picOrderCntLsb), half = 1 << (sps.log2MaxPicOrderCntLsb - 1);
        int32_t msb = order_.prevMsb;
        // The upper part is chosen so that the count moves by about half a cycle at most. With 4
        // bits and prevMsb 0, an lsb of 2 after 14 gives 16 + 2 = 18. Going back, 15 after a count
        // of 17 gives 15.
        if (lsb < order_.prevLsb && order_.prevLsb - lsb >= half) {
            msb += 2 * half;
        } else if (lsb > order_.prevLsb && lsb - order_.prevLsb > half) {
            msb -= 2 * half;
        }
        counts[0] = counts[1] = msb + lsb;
        if (!header.field) counts[1] += header.deltaPicOrderCntBottom;
        // Only reference pictures move the base, so losing any other picture does not disturb
        // later counts.
        if (header.nalRefIdc) {
            order_.prevMsb = msb;
            order_.prevLsb = lsb;
        }
    } else if (sps.picOrderCntType == 1) {
        int32_t cycle = int32_t(sps.refFramesInPicOrderCntCycle);
        // A cycle of 0 leaves this at 0, which also avoids the division below.
        int32_t absolute = cycle ? frameNumOffset + frameNum : 0;
        if (!header.nalRefIdc && absolute > 0) absolute--;
        int32_t expected = 0;
        if (absolute > 0) {
            int32_t perCycle = 0;
            for (int32_t i = 0; i < cycle; i++) perCycle += sps.offsetForRefFrame[i];
            // With offsets 2 and 4 and absolute 5, two full cycles give 12 and the started third
            // adds 2, so 14 is expected.
            expected = (absolute - 1) / cycle * perCycle;
            for (int32_t i = 0; i <= (absolute - 1) % cycle; i++) expected += sps.offsetForRefFrame[i];
        }
        if (!header.nalRefIdc) expected += sps.offsetForNonRefPic;
        counts[0] = expected + header.deltaPicOrderCnt[0];
        counts[1] = counts[0] + sps.offsetForTopToBottomField + header.deltaPicOrderCnt[1];
    } else {
        // Output follows decoding order here. A reference with number 3 counts 6, and a
        // non-reference picture with number 4 counts 7, leaving 8 for a reference with that
        // number.
        counts[0] = counts[1] = header.idr ? 0 : 2 * (frameNumOffset + frameNum) - !header.nalRefIdc;
    }
    order_.prevFrameNumOffset = frameNumOffset;
    order_.prevFrameNum = frameNum;
    if (header.nalRefIdc) order_.prevRefFrameNum = frameNum;
}

// ---- marking

void H264PictureStore::numberReferencePictures(const H264SliceHeader& header, const H264SeqParamSet& sps) {
    for (H264FrameStore* store : buffer_) {
        store->frameNumWrap = store->frameNum;
        // A number above the current one dates from before the wrap. With 4 bits and current
        // number 2, 14 becomes -2 and so sorts as older than 1.
        if (store->frameNum > int32_t(header.frameNum)) store->frameNumWrap -= 1 << sps.log2MaxFrameNum;
    }
}

// A field's number in a list of fields: twice the frame's, one more for the current parity.
static int32_t fieldNumber(int32_t frameNumber, int field, bool bottomField) {
    return 2 * frameNumber + (field == int(bottomField));
}

// Makes room for the current frame by dropping the short-term frame with the lowest frameNumWrap,
// which numberReferencePictures() must have set. Long-term frames count towards the limit but are
// not dropped themselves; if there are no others, nothing happens.
void H264PictureStore::slidingWindow(const H264SeqParamSet& sps, const H264FrameStore* current) {
    size_t references = 0;
    H264FrameStore* oldest = nullptr;
    for (H264FrameStore* store : buffer_) {
        if (store == current || !store->referenceFields) continue;
        references++;
        bool shortTerm = store->referenceFields & ~store->longTermFields;
        if (shortTerm && (!oldest || store->frameNumWrap < oldest->frameNumWrap)) oldest = store;
    }
    if (references >= std::max(sps.maxNumRefFrames, 1u) && oldest)
        oldest->referenceFields = oldest->longTermFields = 0;
}

void H264PictureStore::forgetLongTermIndex(int32_t index, const H264FrameStore* except) {
    for (H264FrameStore* store : buffer_) {
        if (store == except || !store->longTermFields || store->longTermFrameIdx != index) continue;
        // Only the long-term fields lose their marking; a short-term field of the same frame
        // remains a reference.
        store->referenceFields &= ~store->longTermFields;
        store->longTermFields = 0;
    }
}

void H264PictureStore::applyMarkingOperation(const H264MarkingOperation& operation, H264FrameStore* current,
                                             const H264SliceHeader& header) {
    int32_t currentNumber = header.field ? 2 * int32_t(header.frameNum) + 1 : int32_t(header.frameNum);
    // In frame 10 a first of 2 names frame 7. In a field of frame 10 the current number is 21, so
    // a first of 0 names 20, the opposite field of the same frame.
    int32_t shortNumber = currentNumber - int32_t(operation.first + 1);
    // Calls act(store, fields) for the picture that a number names.
    auto find = [&](bool longTerm, int32_t number, auto act) {
        for (H264FrameStore* store : buffer_) {
            int marked = longTerm ? store->longTermFields : store->referenceFields & ~store->longTermFields;
            int32_t frameNumber = longTerm ? store->longTermFrameIdx : store->frameNumWrap;
            if (!header.field) {
                // A frame can only be named while both its fields carry the same kind of marking.
                // If no picture matches, the operation has no effect.
                if (marked == 3 && frameNumber == number) return act(store, 3);
                continue;
            }
            for (int field = 0; field < 2; field++) {
                if (marked >> field & 1 && fieldNumber(frameNumber, field, header.bottomField) == number) {
                    return act(store, 1 << field);
                }
            }
        }
    };
    auto unmark = [](H264FrameStore* store, int fields) {
        store->referenceFields &= ~fields;
        store->longTermFields &= ~fields;
    };
    switch (operation.operation) {
        case 1:
            return find(false, shortNumber, unmark);
        case 2:
            return find(true, int32_t(operation.second), unmark);
        case 3:
            return find(false, shortNumber, [&](H264FrameStore* store, int fields) {
                int32_t index = int32_t(operation.second);
                // The index may already name the other field of this frame, and only that one.
                bool sharesIndex = store->longTermFields && store->longTermFrameIdx == index;
                forgetLongTermIndex(index, sharesIndex ? store : nullptr);
                store->longTermFields |= fields;
                store->longTermFrameIdx = index;
            });
        case 4:
            for (H264FrameStore* store : buffer_) {
                // The operand is one more than the highest index kept: 2 keeps indexes 0 and 1,
                // and 0 drops every long-term picture.
                if (store->longTermFields && store->longTermFrameIdx >= int32_t(operation.second)) {
                    unmark(store, store->longTermFields);
                }
            }
            return;
        case 5:
            for (H264FrameStore* store : buffer_) {
                // The current picture is spared here; mark() renumbers it once all operations are
                // through.
                if (store != current) store->referenceFields = store->longTermFields = 0;
            }
            return;
        case 6: {
            // The first field may have taken this index already. Without the exception it would
            // lose its marking to its own second field.
            bool sharesIndex =
                current->longTermFields && current->longTermFrameIdx == int32_t(operation.second);
            forgetLongTermIndex(int32_t(operation.second), sharesIndex ? current : nullptr);
            current->longTermFields |= fieldsOf(header);
            current->longTermFrameIdx = int32_t(operation.second);
            return;
        }
    }
}

void H264PictureStore::mark(H264FrameStore* current, const H264SliceHeader& header) {
    uint8_t fields = fieldsOf(header);
    if (header.idr) {
        if (header.longTermReference) current->longTermFields |= fields;
    } else {
        numberReferencePictures(header, *current->sps);
        // The second field shares the frame its first field already made room for, so the window
        // must not slide again.
        bool secondOfReference = current->referenceFields != 0;
        if (!header.adaptiveMarking) {
            if (!secondOfReference) slidingWindow(*current->sps, current);
        }
        bool startsOver = false;
        for (uint32_t i = 0; i < header.markingCount; i++) {
            applyMarkingOperation(header.marking[i], current, header);
            startsOver |= header.marking[i].operation == 5;
        }
        if (startsOver) {  // later pictures see this one as the first after an IDR picture
            // Earlier pictures leave first, because the renumbered counts can no longer be
            // compared with theirs. With a base of 20, counts 20 and 21 become 0 and 1.
            outputAllBut(current);
            int32_t base = header.field ? current->orderCounts[header.bottomField] : current->orderCount();
            for (int field = 0; field < 2; field++) {
                if (fields >> field & 1) current->orderCounts[field] -= base;
            }
            current->frameNum = 0;
            order_ = {};
            // The next picture derives its count from this one's new top field count; after a
            // bottom field it starts from 0.
            if (!header.bottomField) order_.prevLsb = current->orderCounts[0];
        }
    }
    // Comes last, so that the operations above still see whether the first field was a reference.
    current->referenceFields |= fields;
}

// ---- output

void H264PictureStore::makeOutput(H264FrameStore* store) {
    store->waitsForOutput = false;
    if (store->nonExisting) return;
    // Output takes its own use, since buffer_ may drop the store before the picture has been
    // shown.
    hold(store);
    output.push_back(store);
}

void H264PictureStore::outputAllBut(const H264FrameStore* current) {
    std::vector<H264FrameStore*> waiting;
    for (H264FrameStore* store : buffer_) {
        if (store != current && store->waitsForOutput) waiting.push_back(store);
    }
    std::stable_sort(waiting.begin(), waiting.end(),
                     [](auto* a, auto* b) { return a->orderCount() < b->orderCount(); });
    for (H264FrameStore* store : waiting) makeOutput(store);
}

// Removes a picture that is of no more use, or sends the next one out; false when neither can be done.
bool H264PictureStore::bumpPicture() {
    H264FrameStore* next = nullptr;
    for (size_t i = 0; i < buffer_.size(); i++) {
        H264FrameStore* store = buffer_[i];
        // Removal goes before output, and one call does only one of them. A picture sent out stays
        // in buffer_ until a later call finds it unused.
        if (!store->waitsForOutput && !store->referenceFields) {
            buffer_.erase(buffer_.begin() + ptrdiff_t(i));
            release(store);
            return true;
        }
        if (store->waitsForOutput && (!next || store->orderCount() < next->orderCount())) next = store;
    }
    if (next) makeOutput(next);
    return next != nullptr;
}

// Brings out a picture before the buffer is full, for a caller that cannot wait; stops with output
// still empty if none is left to show.
void H264PictureStore::bringForward() {
    closeFieldPair();
    while (output.empty() && bumpPicture()) continue;
}

void H264PictureStore::enterBuffer(H264FrameStore* store) {
    while (buffer_.size() >= capacity_) {
        // A non-reference picture that would be shown next never needs a place. With counts 8 and
        // 12 waiting, 4 goes straight out, while 10 first sends out 8. A picture that can simply
        // be removed also rules out the shortcut.
        if (!store->referenceFields && !store->nonExisting) {
            bool first = std::none_of(buffer_.begin(), buffer_.end(), [&](H264FrameStore* other) {
                return (!other->waitsForOutput && !other->referenceFields) ||
                       (other->waitsForOutput && other->orderCount() < store->orderCount());
            });
            if (first) return makeOutput(store);
        }
        if (bumpPicture()) continue;
        // Every picture is a reference and was shown: no valid stream does that. The oldest one gives way.
        buffer_.front()->referenceFields = buffer_.front()->longTermFields = 0;
    }
    hold(store);
    buffer_.push_back(store);
}

void H264PictureStore::closeFieldPair() {
    if (!openFieldPair_) return;
    // The member is cleared first, and its use is released only after enterBuffer() has taken one
    // of its own.
    H264FrameStore* store = std::exchange(openFieldPair_, nullptr);
    enterBuffer(store);
    release(store);
}

void H264PictureStore::storePicture(H264FrameStore* store, const H264SliceHeader& header) {
    // Has to be read before decodedFields is updated below, as it alone tells a second field from
    // a new picture.
    bool secondField = store->decodedFields != 0;
    if (!secondField) closeFieldPair();
    if (header.idr && !secondField) flushPictures();
    if (!secondField) store->waitsForOutput = !store->nonExisting;
    store->decodedFields |= fieldsOf(header);
    // Marking precedes entering, so references dropped by this picture can make room for it.
    if (header.nalRefIdc) mark(store, header);
    // The second field of a reference frame finds its store already buffered, because the first
    // entered at once.
    bool stored = std::find(buffer_.begin(), buffer_.end(), store) != buffer_.end();
    if (stored) return;
    if (header.field && !secondField && !header.nalRefIdc) {  // leaves together with its second field
        hold(store);
        openFieldPair_ = store;
    } else if (store == openFieldPair_) {
        closeFieldPair();
    } else {
        enterBuffer(store);
    }
}

void H264PictureStore::flushPictures() {
    closeFieldPair();
    // Without references each bumpPicture() either shows or removes a picture, so the loop ends
    // with an empty buffer and everything shown in order.
    for (H264FrameStore* store : buffer_) store->referenceFields = store->longTermFields = 0;
    while (bumpPicture()) {
    }
}
