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
        UnitDone = 1,
        SequenceSetParsed = 2,
        PictureSetParsed = 4,
        SliceTaken = 8,
        PictureReady = 0x10,
        PayloadsReady = 0x20,
    };
    enum class Threads { None, Slices, Pictures };
    enum class Deblock { All, References, None };

    struct Settings {
        Threads threads = Threads::None;
        unsigned threadCount = 1;
        bool decodeSlices = false;  // otherwise only parameter sets and SEI are taken in
        Deblock deblock = Deblock::All;
        unsigned skipLevel = 0;  // 1 skips B pictures, 2 P pictures too, 3 all
        bool eightBitOutput = false;
        bool immediateOutput = false;  // pictures are ready as soon as their turn has come
        bool directOutput = false;
    } settings;

    ~H264DecoderCore() { close(); }

    void close();    // forgets everything but the settings
    void restart();  // so too, but keeps memory and threads for the stream that follows

    bool assembleNalUnit(const uint8_t* data, size_t size, size_t& consumed) {
        return assembler.feed(data, size, consumed);
    }
    void decodeNalUnit();  // the unit that is complete
    void drain();          // end of the stream: every picture becomes output
    void bringForward();   // the next picture is ready now: none that has yet to come precedes it

    uint32_t statusAndClear();  // Event bits since the last call, and what is ready now

    // The next picture in output order, completely decoded and held for the caller; null without one.
    H264FrameStore* popOutput();
    void release(H264FrameStore* store) { H264PictureStore::release(store); }

    const H264SeqParamSet* activeSps() const { return sps.get(); }
    int storeCount() const { return pictures ? pictures->storeCount() : 0; }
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

    H264NalAssembler assembler;
    H264SeqParamSets seqSets;
    H264PicParamSets picSets;
    H264SeiState sei;
    uint32_t eventBits = 0;

    std::shared_ptr<const H264SeqParamSet> sps;  // active, or the one parsed last while none is
    bool sequenceStarted = false;                // a slice came since opening or draining
    bool isOutputAwaited = false;                // the caller has no more data for now
    H264SliceHeader previous{};
    std::unique_ptr<H264PictureStore> pictures;
    H264FrameStore* currentStore = nullptr;  // held
    InFlight current{};                      // its job is set while slices of a picture arrive
    unsigned skipLevel = 0;
    std::vector<uint8_t> tags[2];  // of the unit being assembled, and of the one behind it

    std::shared_ptr<const H264ScaleTables> scales;
    std::shared_ptr<const H264SeqParamSet> scaledSps;
    std::shared_ptr<const H264PicParamSet> scaledPps;

    std::deque<InFlight> inFlight;  // oldest first
    std::unique_ptr<H264Workers> workers;
    std::unique_ptr<H264SliceContext> ownContext;
};
