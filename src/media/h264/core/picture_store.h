#pragma once

#include <deque>
#include <memory>
#include <utility>
#include <vector>

#include "media/h264/core/frame_buffers.h"
#include "media/h264/core/state.h"

// The frame stores of a sequence: who holds them, which are references, and the order in which they leave.
// All of it belongs to the calling thread.

class H264PictureStore {
  public:
    static constexpr int kMaxStores = 50;

    explicit H264PictureStore(H264MemoryPool memory = {}) : pool_(std::move(memory)) {}
    ~H264PictureStore();

    H264MemoryPool takeMemory();  // of all its pictures, which are gone then

    // Capacity of the decoded picture buffer for this sequence, and `extraStores` for pictures in flight.
    // False when that is too much.
    bool sizePictureStore(const H264SeqParamSet&, int extraStores);

    // A free store with buffers for the sequence, held once for the caller; null when there is none.
    H264FrameStore* acquirePicture(const std::shared_ptr<const H264SeqParamSet>&);
    H264FrameStore* acquireNonExisting(const std::shared_ptr<const H264SeqParamSet>&);
    bool hasFree() const;
    static void hold(H264FrameStore* store) { store->users++; }
    static void release(H264FrameStore* store) { store->users--; }

    // Starts a picture: order counts of the current picture, and non-existing frames for a gap in frame_num.
    void fillFrameNumGap(const H264SliceHeader&, const std::shared_ptr<const H264SeqParamSet>&);
    void computeOrderCounts(const H264SliceHeader&, const H264SeqParamSet&, int32_t counts[2]);

    // Lists of a P or B slice of `current`, with the picture's and the references' order counts. A grey
    // picture stands for references that are missing; false when there is no memory for it.
    bool buildReferenceLists(const H264PictureRecord& current, const H264SeqParamSet&, H264SliceRecord&);

    // Marking and storage of a picture whose slices have all arrived. `header` is one of them.
    void storePicture(H264FrameStore*, const H264SliceHeader& header);
    void closeFieldPair();  // no second field will come for a first field that waits for it
    void flushPictures();   // every picture becomes output, none is a reference
    void bringForward();    // there is output, if any picture waits for it

    std::deque<H264FrameStore*> output;  // each held once

    int storeCount() const { return usableStores_; }

    // Saves or restores everything, and the name of one store.
    void transfer(H264StateStream&);
    void transfer(H264StateStream&, H264FrameStore*&);

  private:
    struct OrderState {
        int32_t prevMsb = 0, prevLsb = 0;
        int32_t prevFrameNumOffset = 0, prevFrameNum = 0;
        int32_t prevRefFrameNum = 0;
    };

    static H264FrameStore* addStore(std::vector<std::unique_ptr<H264FrameStore>>&);
    static void linkNonExisting(H264FrameStore&);
    H264FrameStore* takeFree(std::vector<std::unique_ptr<H264FrameStore>>&, int most);
    H264FrameStore* takeWithBuffers(const std::shared_ptr<const H264SeqParamSet>&, int most);
    void slidingWindow(const H264SeqParamSet&, const H264FrameStore* current);
    void mark(H264FrameStore*, const H264SliceHeader&);
    void applyMarkingOperation(const H264MarkingOperation&, H264FrameStore*, const H264SliceHeader&);
    void forgetLongTermIndex(int32_t index, const H264FrameStore* except);
    void numberReferencePictures(const H264SliceHeader&, const H264SeqParamSet&);
    void enterBuffer(H264FrameStore*);
    bool bumpPicture();
    void makeOutput(H264FrameStore*);
    void outputAllBut(const H264FrameStore* current);

    std::vector<std::unique_ptr<H264FrameStore>> stores_, nonExistingStores_;
    H264SpareBuffers spares_;
    H264MemoryPool pool_;
    int usableStores_ = 0;
    size_t capacity_ = 1;
    const H264PictureRecord* greyPicture(const H264FrameStore& like, H264Structure);

    // The grey picture takes no store away from the others.
    int storeLimit() const { return usableStores_ + (grey_ != nullptr); }
    H264FrameStore* grey_ = nullptr;  // held once

    std::vector<H264FrameStore*> buffer_;      // the DPB, oldest first; each held once
    H264FrameStore* openFieldPair_ = nullptr;  // a non-reference first field, not in the DPB yet
    OrderState order_;
};
