#include "media/h264/core/decoder_core.h"

#include <algorithm>
#include <utility>

namespace {

constexpr size_t kMaxSlices = 128;
constexpr unsigned kMaxWorkers = 8;
constexpr uint32_t kMaxSizeInMbs = 1024;

enum NalUnitType {
    SliceUnit = 1,
    IdrSliceUnit = 5,
    SeiUnit = 6,
    SeqSetUnit = 7,
    PicSetUnit = 8,
    SubsetSeqSetUnit = 15
};

bool isSupported(const H264ParsedSlice& slice) {
    const H264SeqParamSet& sps = *slice.sps;
    bool predicted = slice.header.type == H264SliceP || slice.header.type == H264SliceB;
    bool deep = sps.bitDepthLuma > 8 || sps.bitDepthChroma > 8;
    return (predicted ? !deep : slice.header.type == H264SliceI) && sps.chromaFormatIdc <= 2 &&
           !slice.header.redundantPicCnt && sps.widthInMbs <= kMaxSizeInMbs &&
           sps.heightInMbs() <= kMaxSizeInMbs;
}

}  // namespace

void H264DecoderCore::close() {
    workers.reset();  // they finish their pictures
    inFlight.clear();
    ownContext.reset();
    pictures.reset();
    forgetStream();
}

void H264DecoderCore::restart() {
    while (!inFlight.empty()) retireOldest();
    if (pictures) pictures = std::make_unique<H264PictureStore>(pictures->takeMemory());
    forgetStream();
}

void H264DecoderCore::forgetStream() {
    current = {};
    currentStore = nullptr;
    for (auto& set : seqSets) set.reset();
    for (auto& set : picSets) set.reset();
    scales.reset();
    scaledSps.reset();
    scaledPps.reset();
    sps.reset();
    sei = {};
    assembler.reset();
    for (auto& tag : tags) tag.clear();
    sequenceStarted = false;
    skipLevel = 0;
    eventBits = 0;
}

void H264DecoderCore::attachTag(const uint8_t* bytes, size_t size) {
    std::vector<uint8_t>& slot = tags[tags[0].empty() ? 0 : 1];
    slot.assign(bytes, bytes + size);
}

void H264DecoderCore::decodeNalUnit() {
    takeUnit(assembler.takeUnit());
    if (!tags[1].empty()) tags[0] = std::exchange(tags[1], {});
}

void H264DecoderCore::takeUnit(std::vector<uint8_t> unit) {
    if (unit.empty()) return;
    H264BitReader bits(unit.data(), h264PayloadBits(unit.data(), unit.size()));
    bits.skip(8);
    switch (unit[0] & 31) {
        case SliceUnit:
        case IdrSliceUnit:
            if (settings.decodeSlices) decodeSlice(std::move(unit));
            break;
        case SeiUnit:
            h264ParseSei(bits, seqSets, sps.get(), sei);
            if (sei.bufferingSpsId >= 0) {
                if (auto& named = seqSets[sei.bufferingSpsId]) sps = named;
                sei.bufferingSpsId = -1;
            }
            eventBits |= UnitDone;
            break;
        case SeqSetUnit:
        case SubsetSeqSetUnit:
            eventBits |= UnitDone;
            if (const H264SeqParamSet* set = h264ParseSeqParamSet(bits, seqSets)) {
                eventBits |= SequenceSetParsed;
                if (!sequenceStarted) sps = seqSets[set->id];
            }
            break;
        case PicSetUnit:
            eventBits |= UnitDone;
            if (h264ParsePicParamSet(bits, picSets)) eventBits |= PictureSetParsed;
            break;
        default:
            eventBits |= UnitDone;
    }
}

bool H264DecoderCore::startsPicture(const H264SliceHeader& header) const {
    const H264SliceHeader& last = previous;
    return !current.job || header.picParamSetId != last.picParamSetId || header.frameNum != last.frameNum ||
           header.field != last.field || header.bottomField != last.bottomField || header.idr != last.idr ||
           !header.nalRefIdc != !last.nalRefIdc || (header.idr && header.idrPicId != last.idrPicId) ||
           header.picOrderCntLsb != last.picOrderCntLsb ||
           header.deltaPicOrderCntBottom != last.deltaPicOrderCntBottom ||
           !std::equal(header.deltaPicOrderCnt, header.deltaPicOrderCnt + 2, last.deltaPicOrderCnt);
}

const std::shared_ptr<const H264ScaleTables>& H264DecoderCore::scaleTables(
    const std::shared_ptr<const H264SeqParamSet>& seqSet,
    const std::shared_ptr<const H264PicParamSet>& picSet) {
    if (scaledSps != seqSet || scaledPps != picSet) {
        auto tables = std::make_shared<H264ScaleTables>();
        h264BuildScaleTables(*seqSet, *picSet, *tables);
        scales = std::move(tables);
        scaledSps = seqSet;
        scaledPps = picSet;
    }
    return scales;
}

void H264DecoderCore::decodeSlice(std::vector<uint8_t> unit) {
    size_t payloadBits = h264PayloadBits(unit.data(), unit.size());
    H264BitReader bits(unit.data(), payloadBits);
    bits.skip(8);
    H264ParsedSlice slice;
    if (!h264ParseSliceHeader(bits, unit[0] >> 5 & 3, unit[0] & 31, seqSets, picSets, slice)) {
        eventBits |= UnitDone;
        return;
    }
    if (!isSupported(slice)) return;
    bool newPicture = startsPicture(slice.header);
    if (newPicture) {
        finishPicture();
        bool started = startPicture(slice);
        previous = slice.header;
        sequenceStarted = true;
        if (!started) return;
    }
    H264PictureJob& job = *current.job;
    if (job.slices.size() >= kMaxSlices || !current.store->hasFormatOf(*slice.sps)) return;
    auto record = std::make_unique<H264SliceRecord>();
    record->header = slice.header;
    if (!pictures->buildReferenceLists(*job.picture, *slice.sps, *record)) return;
    for (int list = 0; list < 2; list++) {
        for (uint32_t i = 0; i < slice.header.activeRefs[list]; i++) {
            H264FrameStore* store = record->references[list][i].picture->store;
            if (std::find(current.references.begin(), current.references.end(), store) !=
                current.references.end()) {
                continue;
            }
            H264PictureStore::hold(store);
            current.references.push_back(store);
        }
    }
    record->payload = std::move(unit);
    record->dataBit = bits.bitPosition();
    record->payloadBits = payloadBits;
    job.slices.push_back(std::move(record));
    eventBits |= SliceTaken | UnitDone;
}

H264FrameStore* H264DecoderCore::acquireStore() {
    while (true) {
        if (H264FrameStore* store = pictures->acquirePicture(sps)) return store;
        if (!inFlight.empty()) {
            retireOldest();
        } else if (!pictures->output.empty()) {  // the caller does not collect them
            release(pictures->output.front());
            pictures->output.pop_front();
        } else {
            return nullptr;
        }
    }
}

bool H264DecoderCore::startPicture(const H264ParsedSlice& slice) {
    const H264SliceHeader& header = slice.header;
    sps = slice.sps;
    if (!pictures) pictures = std::make_unique<H264PictureStore>();
    unsigned threads =
        settings.threads == Threads::Pictures ? std::clamp(settings.threadCount, 1u, kMaxWorkers) : 0;
    if (!pictures->sizePictureStore(*sps, int(2 * threads))) return false;

    int field = header.bottomField;
    bool secondField = currentStore && sequenceStarted && header.field && previous.field &&
                       currentStore->codedAsFields && currentStore->decodedFields != 3 &&
                       header.frameNum == previous.frameNum && !header.idr && currentStore->hasFormatOf(*sps);
    if (secondField && currentStore->decodedFields >> field & 1) return false;
    if (!secondField) {
        if (currentStore) release(std::exchange(currentStore, nullptr));
        if (sequenceStarted) pictures->fillFrameNumGap(header, sps);
        currentStore = acquireStore();
        if (!currentStore) return false;
        H264FrameStore& store = *currentStore;
        store.codedAsFields = header.field;
        store.mbaff = !header.field && sps->mbAdaptiveFrameField;
        store.frameNum = int32_t(header.frameNum);
        store.firstSliceType = header.type;
        store.picStruct = sei.picStructValid ? sei.picStruct : header.field ? header.bottomField + 1u : 0;
        store.tag = std::exchange(tags[0], {});
        // The level rises at once and falls at an I picture only, where nothing skipped is missed.
        if (settings.skipLevel > skipLevel || header.type == H264SliceI) skipLevel = settings.skipLevel;
        store.skipped = skipLevel >= 3 || (skipLevel == 2 && header.type != H264SliceI) ||
                        (skipLevel == 1 && header.type == H264SliceB);
    }
    int32_t counts[2];
    pictures->computeOrderCounts(header, *sps, counts);
    if (header.field) {
        currentStore->orderCounts[field] = counts[field];
        if (!field) currentStore->firstSliceType = header.type;
        if (secondField) {
            currentStore->picStruct = currentStore->orderCounts[1] >= currentStore->orderCounts[0] ? 3 : 4;
        }
    } else {
        std::copy_n(counts, 2, currentStore->orderCounts);
    }
    for (H264SeiPayload& payload : sei.payloads) {
        if (payload.length && currentStore->payloads.size() < H264SeiState::kMaxPayloads) {
            currentStore->payloads.push_back(payload);
        }
    }
    sei.payloads.clear();

    current.job = std::make_unique<H264PictureJob>();
    current.store = currentStore;
    H264PictureStore::hold(currentStore);
    H264PictureJob& job = *current.job;
    job.sps = sps;
    job.pps = slice.pps;
    job.scales = scaleTables(slice.sps, slice.pps);
    job.picture = &currentStore->pictures[header.field ? 1 + field : 0];
    job.mbaff = currentStore->mbaff;
    job.deblock =
        settings.deblock == Deblock::All || (settings.deblock == Deblock::References && header.nalRefIdc);
    job.eightBitOutput = settings.eightBitOutput && (sps->bitDepthLuma > 8 || sps->bitDepthChroma > 8);
    return true;
}

// All slices of the current picture have arrived.
void H264DecoderCore::finishPicture() {
    if (!current.job) return;
    InFlight picture = std::exchange(current, {});
    H264FrameStore* store = picture.store;
    H264PictureStore::hold(store);
    H264SliceHeader header = previous;
    run(std::move(picture));
    pictures->storePicture(store, header);
    release(store);
}

void H264DecoderCore::run(InFlight picture) {
    H264PictureJob& job = *picture.job;
    if (picture.store->skipped) job.slices.clear();
    picture.store->progress[job.picture->structure].reset();
    if (settings.threads == Threads::None) {
        if (!ownContext) ownContext = std::make_unique<H264SliceContext>();
        h264DecodePicture(job, *ownContext);
        job.finished = true;
        inFlight.push_back(std::move(picture));
        return retireOldest();
    }
    unsigned threads = std::clamp(settings.threadCount, 1u, kMaxWorkers);
    if (inFlight.empty() && (!workers || workers->count() != threads)) {
        workers = std::make_unique<H264Workers>(threads);
    }
    inFlight.push_back(std::move(picture));
    workers->submit(&job);
    size_t most = settings.threads == Threads::Pictures ? threads : 0;
    while (inFlight.size() > most) retireOldest();
}

void H264DecoderCore::retireOldest() {
    InFlight& oldest = inFlight.front();
    const H264PictureJob& job = *oldest.job;
    if (workers) workers->wait(&job);
    H264FrameStore& store = *oldest.store;
    bool complete = job.decodedMacroblocks == job.picture->widthInMbs * job.picture->heightInMbs;
    bool soundReferences =
        std::none_of(oldest.references.begin(), oldest.references.end(),
                     [](auto* reference) { return reference->damaged || reference->skipped; });
    if (!store.skipped && !(complete && soundReferences)) store.damaged = true;
    for (H264FrameStore* reference : oldest.references) release(reference);
    release(&store);
    inFlight.pop_front();
}

void H264DecoderCore::retireFinished() {
    while (!inFlight.empty() && workers && workers->finished(inFlight.front().job.get())) retireOldest();
}

void H264DecoderCore::drain() {
    finishPicture();
    while (!inFlight.empty()) retireOldest();
    if (currentStore) release(std::exchange(currentStore, nullptr));
    if (pictures) pictures->flushPictures();
    sequenceStarted = false;
}

void H264DecoderCore::bringForward() {
    finishPicture();
    if (pictures) pictures->bringForward();
    isOutputAwaited = true;
}

uint32_t H264DecoderCore::statusAndClear() {
    uint32_t events = std::exchange(eventBits, 0);
    const bool isAwaited = std::exchange(isOutputAwaited, false) || settings.immediateOutput;
    if (!pictures || pictures->output.empty()) return events;
    retireFinished();
    // Pictures wait as long as there is room, so that threads are kept busy.
    if (sequenceStarted && !isAwaited && pictures->hasFree()) return events;
    if (!pictures->output.front()->payloads.empty()) events |= PayloadsReady;
    return events | PictureReady;
}

H264FrameStore* H264DecoderCore::popOutput() {
    if (!pictures || pictures->output.empty()) return nullptr;
    H264FrameStore* store = pictures->output.front();
    pictures->output.pop_front();
    auto uses = [&](const InFlight& picture) { return picture.store == store; };
    while (std::any_of(inFlight.begin(), inFlight.end(), uses)) retireOldest();
    return store;
}
