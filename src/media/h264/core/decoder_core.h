#pragma once

#include <deque>
#include <memory>

#include "media/h264/core/picture_store.h"
#include "media/h264/core/workers.h"
#include "media/h264/syntax/nal_assembler.h"
#include "media/h264/syntax/slice_header.h"

// From bytes to pictures. The calling thread reads headers, collects the slices of each picture, builds their
// reference lists and decides on marking and output; a complete picture is then decoded here or by workers.

class H264DecoderCore {
  public:
    enum Event : uint32_t {
        kUnitDone = 1,
        kSequenceSetParsed = 2,
        kPictureSetParsed = 4,
        kSliceTaken = 8,
        kPictureReady = 0x10,
        kPayloadsReady = 0x20,
    };
    enum class Threads { kNone, kSlices, kPictures };

    struct Settings {
        Threads threads = Threads::kNone;
        unsigned threadCount = 1;
        bool decodeSlices = false;  // otherwise only parameter sets and SEI are taken in
        unsigned skipLevel = 0;     // 1 skips B pictures, 2 P pictures too, 3 all
    } settings;

    ~H264DecoderCore() { close(); }

    void close();    // forgets everything but the settings
    void restart();  // so too, but keeps memory and threads for the stream that follows

    bool assembleNalUnit(const uint8_t* data, size_t size, size_t& consumed) {
        return assembler_.feed(data, size, consumed);
    }
    void decodeNalUnit();  // the unit that is complete
    void drain();          // end of the stream: every picture becomes output
    void bringForward();   // the next picture is ready now: none that has yet to come precedes it

    uint32_t statusAndClear();  // Event bits since the last call, and what is ready now

    // The next picture in output order, completely decoded and held for the caller; null without one.
    H264FrameStore* popOutput();
    void release(H264FrameStore* store) { H264PictureStore::release(store); }

    const H264SeqParamSet* activeSps() const { return sps_.get(); }
    int storeCount() const { return pictures_ ? pictures_->storeCount() : 0; }
    void attachTag(const uint8_t* bytes, size_t size);  // to the next frame that starts

    // Saves or restores everything between two units; false when the state cannot be read. `callersPicture`
    // is the one that the caller holds.
    bool transfer(H264StateStream&, H264FrameStore*& callersPicture);

  private:
    struct InFlight {
        std::unique_ptr<H264PictureJob> job;
        H264FrameStore* store;
        std::vector<H264FrameStore*> references;  // held, like the store
    };

    void forgetStream();
    void takeUnit(std::vector<uint8_t> unit);
    void decodeSlice(std::vector<uint8_t> unit);
    bool startsPicture(const H264SliceHeader&) const;
    bool startPicture(const H264ParsedSlice&);
    H264FrameStore* acquireStore();
    void finishPicture();
    void run(InFlight);
    void retireOldest();
    void retireFinished();
    void transferCurrent(H264StateStream&);
    void transferSlice(H264StateStream&, H264SliceRecord&);
    const std::shared_ptr<const H264ScaleTables>& scaleTables(const std::shared_ptr<const H264SeqParamSet>&,
                                                              const std::shared_ptr<const H264PicParamSet>&);

    H264NalAssembler assembler_;
    H264SeqParamSets seqSets_;
    H264PicParamSets picSets_;
    H264SeiState sei_;
    uint32_t eventBits_ = 0;

    std::shared_ptr<const H264SeqParamSet> sps_;  // active, or the one parsed last while none is
    bool sequenceStarted_ = false;                // a slice came since opening or draining
    bool isOutputAwaited_ = false;                // the caller has no more data for now
    H264SliceHeader previous_{};
    std::unique_ptr<H264PictureStore> pictures_;
    H264FrameStore* currentStore_ = nullptr;  // held
    InFlight current_{};                      // its job is set while slices of a picture arrive
    unsigned skipLevel_ = 0;
    std::vector<uint8_t> tags_[2];  // of the unit being assembled, and of the one behind it

    std::shared_ptr<const H264ScaleTables> scales_;
    std::shared_ptr<const H264SeqParamSet> scaledSps_;
    std::shared_ptr<const H264PicParamSet> scaledPps_;

    std::deque<InFlight> inFlight_;  // oldest first
    std::unique_ptr<H264Workers> workers_;
    std::unique_ptr<H264SliceContext> ownContext_;
};
