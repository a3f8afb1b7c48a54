#include "media/h264/core/state.h"

#include "media/h264/core/decoder_core.h"
#include "media/h264/core/frame_buffers.h"

namespace {

constexpr uint32_t kVersion = 3;

void transferSet(H264StateStream& state, std::shared_ptr<const H264SeqParamSet>& set) {
    state.shared(set, [&](H264SeqParamSet& sps) { state.plain(sps); });
}

void transferSet(H264StateStream& state, std::shared_ptr<const H264PicParamSet>& set) {
    state.shared(set, [&](H264PicParamSet& pps) {
        state.plain(pps.id, pps.seqParamSetId, pps.entropyCodingMode, pps.bottomFieldPicOrderPresent,
                    pps.sliceGroups, pps.sliceGroupMapType, pps.sliceGroupChangeDirection,
                    pps.sliceGroupChangeRate, pps.runLengthMinus1, pps.topLeft, pps.bottomRight,
                    pps.defaultActiveRefs, pps.weightedPred, pps.weightedBipredIdc, pps.picInitQp,
                    pps.chromaQpIndexOffset, pps.deblockingControlPresent, pps.constrainedIntraPred,
                    pps.redundantPicCntPresent, pps.transform8x8Mode, pps.scalingMatrixPresent, pps.scaling);
        state.list(pps.sliceGroupId);
    });
}

void transferFrame(H264StateStream& state, H264FrameStore& store, H264MemoryPool& pool) {
    state.plain(store.codedAsFields, store.mbaff, store.users, store.decodedFields, store.referenceFields,
                store.longTermFields, store.nonExisting, store.waitsForOutput, store.skipped, store.damaged,
                store.frameNum, store.frameNumWrap, store.longTermFrameIdx, store.orderCounts,
                store.firstSliceType, store.picStruct);
    transferSet(state, store.sps);
    state.list(store.tag);
    state.list(store.payloads);
    if (store.nonExisting || !store.sps) return;
    if (state.reading && !h264AllocateBuffers(store, *store.sps, pool)) {
        state.failed = true;
        return;
    }
    size_t macroblocks = size_t(store.widthInMbs) * size_t(store.heightInMbs);
    state.raw(store.samples, store.sampleBytes);
    state.raw(store.motion, macroblocks * sizeof *store.motion);
}

}  // namespace

void H264PictureStore::transfer(H264StateStream& state, H264FrameStore*& store) {
    int32_t index = store ? store->index : -1;
    bool nonExisting = store && store->nonExisting;
    state.plain(index, nonExisting);
    if (!state.reading) return;
    auto& from = nonExisting ? nonExistingStores : stores;
    store = index >= 0 && size_t(index) < from.size() ? from[size_t(index)].get() : nullptr;
    if (index >= 0 && !store) state.failed = true;
}

void H264PictureStore::transfer(H264StateStream& state) {
    state.plain(usableStores, capacity, order);
    for (auto* list : {&stores, &nonExistingStores}) {
        size_t size = state.count(list->size());
        for (size_t i = 0; i < size && !state.failed; i++) {
            if (state.reading) addStore(*list);
            transferFrame(state, *(*list)[i], pool);
            if (state.reading && (*list)[i]->nonExisting) linkNonExisting(*(*list)[i]);
        }
    }
    size_t buffered = state.count(buffer.size()), waiting = state.count(output.size());
    if (state.reading) {
        buffer.resize(buffered);
        output.resize(waiting);
    }
    for (H264FrameStore*& store : buffer) transfer(state, store);
    for (H264FrameStore*& store : output) transfer(state, store);
    transfer(state, openFieldPair);
    transfer(state, grey);
}

void H264DecoderCore::transferSlice(H264StateStream& state, H264SliceRecord& slice) {
    state.plain(slice.header, slice.orderCount, slice.fieldOrderCounts, slice.dataBit, slice.payloadBits);
    state.list(slice.payload);
    for (int list = 0; list < 2; list++) {
        for (uint32_t i = 0; i < slice.header.activeRefs[list] && !state.failed; i++) {
            H264Reference& reference = slice.references[list][i];
            state.plain(reference.orderCount, reference.fieldOrderCounts, reference.longTerm);
            H264FrameStore* store = state.reading ? nullptr : reference.picture->store;
            H264Structure structure = state.reading ? H264Frame : reference.picture->structure;
            pictures->transfer(state, store);
            state.plain(structure);
            if (state.reading && store) reference.picture = &store->pictures[structure];
        }
    }
}

void H264DecoderCore::transferCurrent(H264StateStream& state) {
    bool present = current.job != nullptr;
    state.plain(present);
    if (!present) return;
    if (state.reading) current.job = std::make_unique<H264PictureJob>();
    H264PictureJob& job = *current.job;
    transferSet(state, job.sps);
    transferSet(state, job.pps);
    H264Structure structure = state.reading ? H264Frame : job.picture->structure;
    state.plain(job.mbaff, job.deblock, job.eightBitOutput, structure);
    pictures->transfer(state, current.store);
    size_t references = state.count(current.references.size()), slices = state.count(job.slices.size());
    if (state.reading) current.references.resize(references);
    for (H264FrameStore*& store : current.references) pictures->transfer(state, store);
    for (size_t i = 0; i < slices && !state.failed; i++) {
        if (state.reading) job.slices.push_back(std::make_unique<H264SliceRecord>());
        transferSlice(state, *job.slices[i]);
    }
    if (!state.reading || state.failed) return;
    if (!job.sps || !job.pps || !current.store) {
        state.failed = true;
        return;
    }
    job.picture = &current.store->pictures[structure];
    job.scales = scaleTables(job.sps, job.pps);
}

bool H264DecoderCore::transfer(H264StateStream& state, H264FrameStore*& callersPicture) {
    while (!inFlight.empty()) retireOldest();
    uint32_t version = kVersion;
    state.plain(version, settings);
    if (version != kVersion) return false;
    assembler.transfer(state);
    for (auto& set : seqSets) transferSet(state, set);
    for (auto& set : picSets) transferSet(state, set);
    transferSet(state, sps);
    state.plain(sei.picStruct, sei.picStructValid, sei.bufferingSpsId, eventBits, sequenceStarted, previous,
                skipLevel);
    state.list(sei.payloads);
    for (auto& tag : tags) state.list(tag);
    bool hasPictures = pictures != nullptr;
    state.plain(hasPictures);
    if (!hasPictures) return !state.failed;
    if (state.reading) pictures = std::make_unique<H264PictureStore>();
    pictures->transfer(state);
    pictures->transfer(state, currentStore);
    pictures->transfer(state, callersPicture);
    if (!state.failed) transferCurrent(state);
    return !state.failed;
}
