/*
 * Saves or restores a whole decoder, with the same routines for both directions.
 * `H264DecoderCore::transfer` first empties the queue of pictures in flight, then passes the
 * parameter sets, the frame stores and last the picture being assembled. Pointers to frame stores
 * travel as indices, so the stores must come before anything that refers to them. A failure is
 * kept in the stream's `failed`, which stops the loops and becomes the result.
 */
#include "media/h264/core/state.h"

#include "media/h264/core/decoder_core.h"
#include "media/h264/core/frame_buffers.h"

namespace {

// The bytes carry no field names, so a change to the fields or their order below needs a new
// number.
constexpr uint32_t kVersion = 3;

// Reading makes a new copy on each call: holders that shared one set when it was written have
// separate, equal sets afterwards, so comparing their pointers tells nothing.
void transferSet(H264StateStream& state, std::shared_ptr<const H264SeqParamSet>& set) {
    state.shared(set, [&](H264SeqParamSet& sps) { state.plain(sps); });
}

// Field by field, because the vector `sliceGroupId` rules out a plain copy of the whole. A field
// left out here would come back with its default value.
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

// The description goes first, since reading needs the parameter set to allocate buffers before
// samples and motion can be copied in. The macroblock dimensions and `sampleBytes` are not
// transferred, so reading takes them as the allocation leaves them. Non-existing frames end early,
// without samples.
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

// Null becomes index -1. The flag goes along because the two lists are numbered separately; an
// index beyond its list fails the stream. This needs `index` to be the store's place in its list.
void H264PictureStore::transfer(H264StateStream& state, H264FrameStore*& store) {
    int32_t index = store ? store->index : -1;
    bool nonExisting = store && store->nonExisting;
    state.plain(index, nonExisting);
    if (!state.reading) return;
    auto& from = nonExisting ? nonExistingStores_ : stores_;
    store = index >= 0 && size_t(index) < from.size() ? from[size_t(index)].get() : nullptr;
    if (index >= 0 && !store) state.failed = true;
}

void H264PictureStore::transfer(H264StateStream& state) {
    state.plain(usableStores_, capacity_, order_);
    for (auto* list : {&stores_, &nonExistingStores_}) {
        size_t size = state.count(list->size());
        for (size_t i = 0; i < size && !state.failed; i++) {
            // Reading needs both lists to start empty, so that entry i is the store just added.
            if (state.reading) addStore(*list);
            transferFrame(state, *(*list)[i], pool_);
            // Only now is `nonExisting` known, as `transferFrame` has just read it.
            if (state.reading && (*list)[i]->nonExisting) linkNonExisting(*(*list)[i]);
        }
    }
    size_t buffered = state.count(buffer_.size()), waiting = state.count(output.size());
    if (state.reading) {
        buffer_.resize(buffered);
        output.resize(waiting);
    }
    for (H264FrameStore*& store : buffer_) transfer(state, store);
    for (H264FrameStore*& store : output) transfer(state, store);
    transfer(state, openFieldPair_);
    transfer(state, grey_);
}

// The header comes first because its `activeRefs` bounds the loops. A reference's picture pointer
// is split into store and structure, then rebuilt from the store's `pictures`. When writing, each
// active reference must have a picture.
void H264DecoderCore::transferSlice(H264StateStream& state, H264SliceRecord& slice) {
    state.plain(slice.header, slice.orderCount, slice.fieldOrderCounts, slice.dataBit, slice.payloadBits);
    state.list(slice.payload);
    for (int list = 0; list < 2; list++) {
        for (uint32_t i = 0; i < slice.header.activeRefs[list] && !state.failed; i++) {
            H264Reference& reference = slice.references[list][i];
            state.plain(reference.orderCount, reference.fieldOrderCounts, reference.longTerm);
            H264FrameStore* store = state.reading ? nullptr : reference.picture->store;
            H264Structure structure = state.reading ? kH264Frame : reference.picture->structure;
            pictures_->transfer(state, store);
            state.plain(structure);
            if (state.reading && store) reference.picture = &store->pictures[structure];
        }
    }
}

void H264DecoderCore::transferCurrent(H264StateStream& state) {
    bool present = current_.job != nullptr;
    state.plain(present);
    if (!present) return;
    if (state.reading) current_.job = std::make_unique<H264PictureJob>();
    H264PictureJob& job = *current_.job;
    transferSet(state, job.sps);
    transferSet(state, job.pps);
    H264Structure structure = state.reading ? kH264Frame : job.picture->structure;
    state.plain(job.mbaff, job.eightBitOutput, structure);
    pictures_->transfer(state, current_.store);
    size_t references = state.count(current_.references.size()), slices = state.count(job.slices.size());
    if (state.reading) current_.references.resize(references);
    for (H264FrameStore*& store : current_.references) pictures_->transfer(state, store);
    for (size_t i = 0; i < slices && !state.failed; i++) {
        if (state.reading) job.slices.push_back(std::make_unique<H264SliceRecord>());
        transferSlice(state, *job.slices[i]);
    }
    // What follows rebuilds pointers that were not written: the picture from store and structure,
    // the scale tables from the two parameter sets. Without any of these the job could not be
    // decoded, so that counts as failure.
    if (!state.reading || state.failed) return;
    if (!job.sps || !job.pps || !current_.store) {
        state.failed = true;
        return;
    }
    job.picture = &current_.store->pictures[structure];
    job.scales = scaleTables(job.sps, job.pps);
}

// Retiring the pictures in flight comes first because `transferFrame` copies sample memory that
// their jobs may still be filling. `callersPicture` is a pointer the caller holds; on reading it
// is replaced by the matching store of the new `pictures_`.
bool H264DecoderCore::transfer(H264StateStream& state, H264FrameStore*& callersPicture) {
    while (!inFlight_.empty()) retireOldest();
    uint32_t version = kVersion;
    state.plain(version, settings);
    if (version != kVersion) return false;
    assembler_.transfer(state);
    for (auto& set : seqSets_) transferSet(state, set);
    for (auto& set : picSets_) transferSet(state, set);
    transferSet(state, sps_);
    state.plain(sei_.picStruct, sei_.picStructValid, sei_.bufferingSpsId, eventBits_, sequenceStarted_,
                previous_, skipLevel_);
    state.list(sei_.payloads);
    for (auto& tag : tags_) state.list(tag);
    bool hasPictures = pictures_ != nullptr;
    state.plain(hasPictures);
    if (!hasPictures) return !state.failed;
    if (state.reading) pictures_ = std::make_unique<H264PictureStore>();
    pictures_->transfer(state);
    pictures_->transfer(state, currentStore_);
    pictures_->transfer(state, callersPicture);
    if (!state.failed) transferCurrent(state);
    return !state.failed;
}
