/*
 * Puts the calls of the public class on top of the decoder core. Bytes go in through `decode`,
 * which has the core cut them into NAL units and decode each one; `collect` then turns the core's
 * events into status bits and takes at most one finished picture. That picture is held in
 * `current`, where the accessors read it, until the next call that feeds, drains, flushes or
 * resets gives it back to the core. Feeding, draining, flushing, tagging and restoring run inside
 * `startOverWithoutMemory`, which answers a failed allocation by emptying the decoder.
 */
#include "media/h264/h264.h"

#include <algorithm>
#include <new>
#include <utility>

#include "media/h264/core/decoder_core.h"
#include "media/h264/output.h"
#include "media/video/common/host.h"

using Core = H264DecoderCore;

namespace {

constexpr unsigned kMaxThreads = 8;
constexpr size_t kMaxTag = 256;

}  // namespace

struct H264Decoder::State {
    void releasePicture() {
        // The pointer is cleared as the store goes back, so a second call does nothing.
        if (current) core.release(std::exchange(current, nullptr));
    }
    void applySettings();
    bool collect();
    size_t feed(std::span<const uint8_t> data);
    void endUnit();
    bool isFitToShow() const;
    void transfer(H264StateStream& stream, bool& isSound) {
        // The same calls measure, write and read, so their order is the layout of the saved bytes.
        stream.plain(threading, threadCount, status);
        isSound = core.transfer(stream, current);
    }

    Core core;
    H264FrameStore* current = nullptr;  // held
    H264FormatInfo format{};
    H264PictureInfo info{};
    Threading threading = Threading::kAutomatic;
    unsigned threadCount = std::min(codecCpuCount(), kMaxThreads);
    // Bits gather here until `takeStatus` hands them over or starting over drops them.
    uint32_t status = 0;
};

// --- The stream

void H264Decoder::State::applySettings() {
    // An explicit choice wins whatever the count is; automatic means picture threads from a count
    // of 2 up, and none with 0 or 1.
    const auto wanted = threading != Threading::kAutomatic ? threading
                        : threadCount >= 2                 ? Threading::kPictures
                                                           : Threading::kNone;
    Core::Settings& settings = core.settings;
    // Each change of settings also ends the mode of `openForSetsOnly`, so that call has to come
    // after this one to last.
    settings.decodeSlices = true;
    settings.threads = wanted == Threading::kPictures ? Core::Threads::kPictures
                       : wanted == Threading::kSlices ? Core::Threads::kSlices
                                                      : Core::Threads::kNone;
    settings.threadCount = threadCount;
}

// Takes over what happened in the core; true when the caller should look before more data is fed.
bool H264Decoder::State::collect() {
    const uint32_t events = core.statusAndClear();
    const bool decodes = core.settings.decodeSlices;
    if (events & Core::kUnitDone) status |= kUnit;
    if (events & Core::kSliceTaken) status |= kSliceData;
    if (events & Core::kSequenceSetParsed) status |= kSequenceSet;
    if (events & Core::kPictureSetParsed) status |= kPictureSet;

    const bool isNewSequence = events & Core::kSequenceSetParsed;
    // While only sets are taken in, a ready picture counts only together with a new sequence set.
    const bool isReady = events & Core::kPictureReady && (decodes || isNewSequence);
    // `current` is tested first, because a store taken while another is held would overwrite the
    // only pointer to that one.
    if (isReady && !current && (current = core.popOutput())) {
        // kPictureTaken is 0x300801 and so already contains kPictureReady (0x100000); with both
        // set bits the status gains 0x300901.
        status |= kPictureTaken | kSequenceSet | kPictureSet;
        if (current->damaged) status |= kDamaged;
        if (!current->skipped) status |= kDecoded;
        if (events & Core::kPayloadsReady) status |= kPayloads;
    }
    // A new sequence set stops the feeding even when no picture came out with it.
    return isNewSequence || isReady;
}

size_t H264Decoder::State::feed(std::span<const uint8_t> data) {
    size_t position = 0;
    while (position < data.size()) {
        size_t consumed;
        const bool isComplete = core.assembleNalUnit(&data[position], data.size() - position, consumed);
        position += consumed;
        if (!isComplete) continue;
        core.decodeNalUnit();
        // The bytes behind this unit stay with the caller, who goes on from the returned position.
        if (collect()) break;
    }
    return position;
}

void H264Decoder::State::endUnit() {
    static constexpr uint8_t kStartCode[3] = {0, 0, 1};
    size_t consumed;
    // A unit ends where the next start code begins, so a bare start code completes the one still
    // open, which is then decoded like any other.
    if (core.assembleNalUnit(kStartCode, sizeof kStartCode, consumed)) core.decodeNalUnit();
}

H264Decoder::H264Decoder() : state_(std::make_unique<State>()) {}

H264Decoder::~H264Decoder() {
    reset();
}

// The mode is written after `reset`, so that it holds whatever closing the core does to its
// settings.
void H264Decoder::startOver(bool decodesSlices) {
    reset();
    state_->core.settings.decodeSlices = decodesSlices;
    state_->status = 0;
}

// Runs `act` and passes on its result. When an allocation fails inside, the decoder is emptied in
// its present mode and `answer` is returned, chosen so that the caller's loop moves on: `decode`
// claims all bytes, `drain` and `nextPicture` say false. Other exceptions pass through.
template <class Act>
auto H264Decoder::startOverWithoutMemory(Act act, decltype(act()) answer) {
    try {
        return act();
    } catch (const std::bad_alloc&) {
        startOver(state_->core.settings.decodeSlices);
        return answer;
    }
}

void H264Decoder::open() {
    state_->releasePicture();
    state_->core.restart();
    state_->status = 0;
}

void H264Decoder::openForSetsOnly() {
    startOver(false);
}

void H264Decoder::configure(unsigned skipping) {
    state_->core.settings.skipLevel = skipping;
    state_->applySettings();
    state_->status = 0;
}

size_t H264Decoder::decode(std::span<const uint8_t> data) {
    State& state = *state_;
    state.releasePicture();
    // Events left from the previous call are collected first. If they give the caller something to
    // look at, 0 is returned and the same data has to be fed again. The old picture must be
    // released before, as `collect` takes none while one is held.
    return startOverWithoutMemory([&] { return state.collect() ? 0 : state.feed(data); }, data.size());
}

bool H264Decoder::drain() {
    State& state = *state_;
    state.releasePicture();
    return startOverWithoutMemory(
        [&] {
            // What is already waiting goes out first; the last unit is closed and the core drained
            // only when there is nothing of the kind.
            if (!state.collect()) {
                state.endUnit();
                state.core.drain();
                state.collect();
            }
            // The bits stay until `takeStatus`, so a loop over `drain` has to take them each time
            // or it never sees false.
            return state.status != 0;
        },
        false);
}

bool H264Decoder::nextPicture() {
    State& state = *state_;
    state.releasePicture();
    return startOverWithoutMemory(
        [&] {
            // This closes whatever unit is open, which is why the call belongs between two units.
            state.endUnit();
            state.core.bringForward();
            state.collect();
            // The status would not do as the answer, since `collect` may have found only a
            // parameter set.
            return state.current != nullptr;
        },
        false);
}

void H264Decoder::flush() {
    State& state = *state_;
    state.releasePicture();
    startOverWithoutMemory(
        [&] {
            // Draining pushes out the delayed pictures, and the loop below returns them unseen.
            // The lambda returns a value only because the helper needs a type for its answer.
            state.core.drain();
            return true;
        },
        false);
    while (H264FrameStore* store = state.core.popOutput()) state.core.release(store);
    state.status = 0;
}

void H264Decoder::reset() {
    // The held store goes back while the core is still open to take it.
    state_->releasePicture();
    state_->core.close();
}

void H264Decoder::setTag(std::span<const uint8_t> tag) {
    startOverWithoutMemory(
        [&] {
            // A longer tag is cut: of 300 bytes the first 256 remain.
            state_->core.attachTag(tag.data(), std::min(tag.size(), kMaxTag));
            return true;
        },
        false);
}

uint32_t H264Decoder::takeStatus() {
    return std::exchange(state_->status, 0);
}

void H264Decoder::setThreading(Threading threading) {
    state_->threading = threading;
    state_->applySettings();
}

void H264Decoder::setThreadCount(unsigned count) {
    // Only the upper end is limited: 12 becomes 8, while 0 stays and makes the automatic choice go
    // without threads.
    state_->threadCount = std::min(count, kMaxThreads);
    state_->applySettings();
}

// --- The current picture

const H264FormatInfo* H264Decoder::format() {
    State& state = *state_;
    // Pictures come out late, so the active set may already belong to later ones; while decoding,
    // the format is therefore read from the set that the held picture keeps.
    const H264SeqParamSet* sps = !state.core.settings.decodeSlices ? state.core.activeSps()
                                 : state.current                   ? state.current->sps.get()
                                                                   : nullptr;
    if (!sps) return nullptr;
    // The answer lives in the state, and the next call overwrites it.
    h264FillFormat(*sps, state.format);
    return &state.format;
}

const H264PictureInfo* H264Decoder::pictureInfo() {
    static constexpr uint8_t kCodingTypes[] = {2, 3, 1, 2, 1};  // by H264SliceType
    struct Display {
        uint8_t structure, progressive;
    };
    static constexpr Display kDisplay[] = {{0, 1}, {1, 0}, {2, 0}, {0, 0}, {0, 0},
                                           {0, 0}, {0, 0}, {0, 1}, {0, 1}};  // by pic_struct
    State& state = *state_;
    const H264FrameStore* const picture = state.current;
    if (!picture || !state.core.activeSps()) return nullptr;
    // The conversion comes before the shift: a count of 8 gives 4, and -2 gives 0x7FFFFFFF.
    state.info.orderCount = uint32_t(picture->orderCount()) >> 1;
    state.info.codingType[0] = state.info.codingType[1] = kCodingTypes[picture->firstSliceType];
    // Values past the table, from 9 up, leave both fields as they were.
    if (picture->picStruct < std::size(kDisplay)) {
        state.info.structure = kDisplay[picture->picStruct].structure;
        state.info.progressive = kDisplay[picture->picStruct].progressive;
    }
    return &state.info;
}

std::span<const uint8_t> H264Decoder::tag() const {
    if (!state_->current) return {};
    // The span points into the held store and ends with its release.
    return state_->current->tag;
}

std::span<const H264SeiPayload> H264Decoder::payloads() const {
    if (!state_->current) return {};
    return state_->current->payloads;
}

// 8-bit 4:2:0 frames with square samples that start at the origin.
bool H264Decoder::State::isFitToShow() const {
    const H264SeqParamSet* sps = core.activeSps();
    // Ratio 0 (unspecified) and 1 (square) pass. So does cropping at the bottom alone, which does
    // not move the origin, as with 1080 rows shown of 1088.
    return sps && sps->bitDepthLuma == 8 && sps->bitDepthChroma == 8 && sps->frameMbsOnly &&
           !(sps->vuiPresent && sps->vui.aspectRatioIdc >= 2) &&
           !(sps->frameCropping && (sps->cropLeft || sps->cropRight || sps->cropTop)) &&
           sps->chromaFormatIdc == 1;
}

bool H264Decoder::planesToShow(H264PlaneSet* out) {
    if (!state_->current || !state_->isFitToShow()) return false;
    planesAsCoded(out);
    return true;
}

void H264Decoder::planesAsCoded(H264PlaneSet* out) {
    H264FrameStore* const picture = state_->current;
    if (!picture) return;
    const H264PictureRecord& frame = picture->pictures[kH264Frame];
    for (int plane = 0; plane < 3; plane++) {
        out->planes[plane] = frame.planes[plane];
        out->strides[plane] = int32_t(frame.strides[plane]);
    }
    // The planes may be read long after `current` has moved on, so the store itself has to carry
    // the mark.
    picture->planesHandedOut = true;
    const H264SeqParamSet& sps = *picture->sps;
    const H264DisplaySize size = h264DisplaySize(sps);
    // Filled by position: left, top, width, height, tallChroma. The limits for copies are not
    // touched.
    out->visible = {size.cropLeft, size.cropTop, size.width, size.height, sps.chromaFormatIdc == 2};
}

bool H264Decoder::copyPicture(const H264PlaneSet& to) {
    if (!state_->current) return false;
    h264CopyPicture(*state_->current, to);
    return true;
}

int H264Decoder::pictureCount() const {
    return state_->core.storeCount();
}

// --- Everything that the decoder knows

std::vector<uint8_t> H264Decoder::saveState() {
    bool isSound;
    // The first pass has no destination and only counts the bytes; the second writes them. Both
    // must walk through the same state, or the buffer would not fit.
    H264StateStream measure = H264StateStream::writer(nullptr);
    state_->transfer(measure, isSound);
    std::vector<uint8_t> bytes(measure.position());
    H264StateStream stream = H264StateStream::writer(bytes.data());
    state_->transfer(stream, isSound);
    return bytes;
}

bool H264Decoder::restoreState(std::span<const uint8_t> bytes) {
    startOver(false);
    return startOverWithoutMemory(
        [&] {
            H264StateStream stream = H264StateStream::reader(bytes.data(), bytes.size());
            bool isSound;
            state_->transfer(stream, isSound);
            if (isSound) return true;
            // After a failed read this pointer cannot be relied on, and `startOver` would hand it
            // to the core for release, so it is dropped first.
            state_->current = nullptr;
            startOver(false);
            return false;
        },
        false);
}
