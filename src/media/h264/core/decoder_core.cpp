/*
 * Turns assembled NAL units into pictures in output order. Parameter sets and SEI update the
 * stream's state, while slices gather in current_ until one arrives that belongs to another
 * picture. finishPicture then passes the job to run, which decodes it at once or submits it to the
 * workers, and enters the picture in the picture store. inFlight_ keeps the jobs in decoding
 * order; retireOldest waits for the first, judges its damage and gives back its stores. Stores are
 * shared by hold and release, which must stay in balance.
 */
#include "media/h264/core/decoder_core.h"

#include <algorithm>
#include <utility>

namespace {

constexpr size_t kMaxSlices = 128;
constexpr unsigned kMaxWorkers = 8;
constexpr uint32_t kMaxSizeInMbs = 1024;

enum NalUnitType {
    kSliceUnit = 1,
    kIdrSliceUnit = 5,
    kSeiUnit = 6,
    kSeqSetUnit = 7,
    kPicSetUnit = 8,
    kSubsetSeqSetUnit = 15
};

bool isSupported(const H264ParsedSlice& slice) {
    const H264SeqParamSet& sps = *slice.sps;
    bool predicted = slice.header.type == kH264SliceP || slice.header.type == kH264SliceB;
    bool deep = sps.bitDepthLuma > 8 || sps.bitDepthChroma > 8;
    return (predicted ? !deep : slice.header.type == kH264SliceI) && sps.chromaFormatIdc <= 2 &&
           !slice.header.redundantPicCnt && sps.widthInMbs <= kMaxSizeInMbs &&
           sps.heightInMbs() <= kMaxSizeInMbs;
}

}  // namespace

void H264DecoderCore::close() {
    workers_.reset();  // they finish their pictures
    // The stores held by these entries need no release, since pictures_ goes as well.
    inFlight_.clear();
    ownContext_.reset();
    pictures_.reset();
    forgetStream();
}

void H264DecoderCore::restart() {
    while (!inFlight_.empty()) retireOldest();
    // The jobs had to retire first, because the workers write to the memory that moves on here.
    if (pictures_) pictures_ = std::make_unique<H264PictureStore>(pictures_->takeMemory());
    forgetStream();
}

// Drops currentStore_ without a release: both callers have by then destroyed or replaced the
// picture store it came from.
void H264DecoderCore::forgetStream() {
    current_ = {};
    currentStore_ = nullptr;
    for (auto& set : seqSets_) set.reset();
    for (auto& set : picSets_) set.reset();
    scales_.reset();
    scaledSps_.reset();
    scaledPps_.reset();
    sps_.reset();
    sei_ = {};
    assembler_.reset();
    for (auto& tag : tags_) tag.clear();
    sequenceStarted_ = false;
    skipLevel_ = 0;
    eventBits_ = 0;
}

// With both slots filled, a further tag replaces the second.
void H264DecoderCore::attachTag(const uint8_t* bytes, size_t size) {
    std::vector<uint8_t>& slot = tags_[tags_[0].empty() ? 0 : 1];
    slot.assign(bytes, bytes + size);
}

void H264DecoderCore::decodeNalUnit() {
    takeUnit(assembler_.takeUnit());
    // The second tag moves up even if this unit started no frame; it then replaces the first.
    if (!tags_[1].empty()) tags_[0] = std::exchange(tags_[1], {});
}

void H264DecoderCore::takeUnit(std::vector<uint8_t> unit) {
    if (unit.empty()) return;
    H264BitReader bits(unit.data(), h264PayloadBits(unit.data(), unit.size()));
    bits.skip(8);
    // The low five bits are the type: 0x65 gives 5, an IDR slice. Its next two bits, 0x65 >> 5 & 3
    // = 3, are the reference value that decodeSlice passes on.
    switch (unit[0] & 31) {
        case kSliceUnit:
        case kIdrSliceUnit:
            if (settings.decodeSlices) decodeSlice(std::move(unit));
            break;
        case kSeiUnit:
            h264ParseSei(bits, seqSets_, sps_.get(), sei_);
            if (sei_.bufferingSpsId >= 0) {
                // The id is cleared afterwards, so that one message selects a sequence set only
                // once.
                if (auto& named = seqSets_[sei_.bufferingSpsId]) sps_ = named;
                sei_.bufferingSpsId = -1;
            }
            eventBits_ |= kUnitDone;
            break;
        case kSeqSetUnit:
        case kSubsetSeqSetUnit:
            eventBits_ |= kUnitDone;
            if (const H264SeqParamSet* set = h264ParseSeqParamSet(bits, seqSets_)) {
                eventBits_ |= kSequenceSetParsed;
                // Once slices have come, a new set waits until a slice or an SEI message selects
                // it.
                if (!sequenceStarted_) sps_ = seqSets_[set->id];
            }
            break;
        case kPicSetUnit:
            eventBits_ |= kUnitDone;
            if (h264ParsePicParamSet(bits, picSets_)) eventBits_ |= kPictureSetParsed;
            break;
        default:
            eventBits_ |= kUnitDone;
    }
}

// Compares the header with that of the last slice. Of nalRefIdc only zero or not zero counts: 3
// after 2 continues the picture, 0 after 2 starts another. Without a current job any slice starts
// one.
bool H264DecoderCore::startsPicture(const H264SliceHeader& header) const {
    const H264SliceHeader& last = previous_;
    return !current_.job || header.picParamSetId != last.picParamSetId || header.frameNum != last.frameNum ||
           header.field != last.field || header.bottomField != last.bottomField || header.idr != last.idr ||
           !header.nalRefIdc != !last.nalRefIdc || (header.idr && header.idrPicId != last.idrPicId) ||
           header.picOrderCntLsb != last.picOrderCntLsb ||
           header.deltaPicOrderCntBottom != last.deltaPicOrderCntBottom ||
           !std::equal(header.deltaPicOrderCnt, header.deltaPicOrderCnt + 2, last.deltaPicOrderCnt);
}

const std::shared_ptr<const H264ScaleTables>& H264DecoderCore::scaleTables(
    const std::shared_ptr<const H264SeqParamSet>& seqSet,
    const std::shared_ptr<const H264PicParamSet>& picSet) {
    // Comparing pointers is enough: the sets are held here, so a new one cannot appear at the
    // address of an old one. The tables are built in a new object because jobs in flight may still
    // read the old ones.
    if (scaledSps_ != seqSet || scaledPps_ != picSet) {
        auto tables = std::make_shared<H264ScaleTables>();
        h264BuildScaleTables(*seqSet, *picSet, *tables);
        scales_ = std::move(tables);
        scaledSps_ = seqSet;
        scaledPps_ = picSet;
    }
    return scales_;
}

void H264DecoderCore::decodeSlice(std::vector<uint8_t> unit) {
    size_t payloadBits = h264PayloadBits(unit.data(), unit.size());
    H264BitReader bits(unit.data(), payloadBits);
    bits.skip(8);
    H264ParsedSlice slice;
    if (!h264ParseSliceHeader(bits, unit[0] >> 5 & 3, unit[0] & 31, seqSets_, picSets_, slice)) {
        eventBits_ |= kUnitDone;
        return;
    }
    if (!isSupported(slice)) return;
    bool newPicture = startsPicture(slice.header);
    if (newPicture) {
        finishPicture();
        bool started = startPicture(slice);
        // Set only now, because finishPicture stores the old picture by its own header and
        // startPicture compares with that header to recognise a second field.
        previous_ = slice.header;
        sequenceStarted_ = true;
        if (!started) return;
    }
    H264PictureJob& job = *current_.job;
    // Slices past the 128th, or of another format than the store, are dropped; the macroblocks
    // that are then missing make retireOldest mark the picture as damaged.
    if (job.slices.size() >= kMaxSlices || !current_.store->hasFormatOf(*slice.sps)) return;
    auto record = std::make_unique<H264SliceRecord>();
    record->header = slice.header;
    // Built on this thread before any later picture can change which stores serve as references.
    if (!pictures_->buildReferenceLists(*job.picture, *slice.sps, *record)) return;
    for (int list = 0; list < 2; list++) {
        for (uint32_t i = 0; i < slice.header.activeRefs[list]; i++) {
            H264FrameStore* store = record->references[list][i].picture->store;
            if (std::find(current_.references.begin(), current_.references.end(), store) !=
                current_.references.end()) {
                continue;
            }
            // One hold for each store, however many list entries and slices name it, since
            // retireOldest releases it once.
            H264PictureStore::hold(store);
            current_.references.push_back(store);
        }
    }
    record->payload = std::move(unit);
    record->dataBit = bits.bitPosition();
    record->payloadBits = payloadBits;
    job.slices.push_back(std::move(record));
    eventBits_ |= kSliceTaken | kUnitDone;
}

// Tries a free store, then retires jobs for the stores they hold, and gives up waiting output only
// when nothing is in flight. Each further round shortens one of the two queues, so the loop ends.
H264FrameStore* H264DecoderCore::acquireStore() {
    while (true) {
        if (H264FrameStore* store = pictures_->acquirePicture(sps_)) return store;
        if (!inFlight_.empty()) {
            retireOldest();
        } else if (!pictures_->output.empty()) {  // the caller does not collect them
            release(pictures_->output.front());
            pictures_->output.pop_front();
        } else {
            return nullptr;
        }
    }
}

bool H264DecoderCore::startPicture(const H264ParsedSlice& slice) {
    const H264SliceHeader& header = slice.header;
    sps_ = slice.sps;
    if (!pictures_) pictures_ = std::make_unique<H264PictureStore>();
    // Only decoding pictures in parallel asks for more than 0 here: a threadCount of 20 is cut to
    // 8 and passes 16.
    unsigned threads =
        settings.threads == Threads::kPictures ? std::clamp(settings.threadCount, 1u, kMaxWorkers) : 0;
    if (!pictures_->sizePictureStore(*sps_, int(2 * threads))) return false;

    int field = header.bottomField;
    // A second field joins the store of the first if both have the same frame number and format
    // and the frame still lacks a field.
    bool secondField = currentStore_ && sequenceStarted_ && header.field && previous_.field &&
                       currentStore_->codedAsFields && currentStore_->decodedFields != 3 &&
                       header.frameNum == previous_.frameNum && !header.idr &&
                       currentStore_->hasFormatOf(*sps_);
    // Bit 0 stands for the top field, bit 1 for the bottom one. With decodedFields at 1, a bottom
    // field gives 1 >> 1 & 1 = 0 and goes on, while another top field gives 1 and is refused.
    if (secondField && currentStore_->decodedFields >> field & 1) return false;
    if (!secondField) {
        // The old hold goes first, so that this store may become free for acquireStore.
        if (currentStore_) release(std::exchange(currentStore_, nullptr));
        if (sequenceStarted_) pictures_->fillFrameNumGap(header, sps_);
        currentStore_ = acquireStore();
        if (!currentStore_) return false;
        H264FrameStore& store = *currentStore_;
        store.codedAsFields = header.field;
        store.mbaff = !header.field && sps_->mbAdaptiveFrameField;
        store.frameNum = int32_t(header.frameNum);
        store.firstSliceType = header.type;
        // Without a value from SEI, a frame gets 0, a top field 1 and a bottom field 2. A second
        // field later turns this into 3 for top first or 4 for bottom first.
        store.picStruct = sei_.picStructValid ? sei_.picStruct : header.field ? header.bottomField + 1u : 0;
        store.tag = std::exchange(tags_[0], {});
        // The level rises at once and falls at an I picture only, where nothing skipped is missed.
        if (settings.skipLevel > skipLevel_ || header.type == kH264SliceI) skipLevel_ = settings.skipLevel;
        // Decided once for each store, by the type of its first slice, so a second field shares
        // the fate of the first.
        store.skipped = skipLevel_ >= 3 || (skipLevel_ == 2 && header.type != kH264SliceI) ||
                        (skipLevel_ == 1 && header.type == kH264SliceB);
    }
    int32_t counts[2];
    pictures_->computeOrderCounts(header, *sps_, counts);
    if (header.field) {
        currentStore_->orderCounts[field] = counts[field];
        if (!field) currentStore_->firstSliceType = header.type;
        if (secondField) {
            currentStore_->picStruct = currentStore_->orderCounts[1] >= currentStore_->orderCounts[0] ? 3 : 4;
        }
    } else {
        std::copy_n(counts, 2, currentStore_->orderCounts);
    }
    // Empty payloads and those beyond kMaxPayloads are dropped. Clearing the list keeps a payload
    // from reaching two pictures.
    for (H264SeiPayload& payload : sei_.payloads) {
        if (payload.length && currentStore_->payloads.size() < H264SeiState::kMaxPayloads) {
            currentStore_->payloads.push_back(payload);
        }
    }
    sei_.payloads.clear();

    current_.job = std::make_unique<H264PictureJob>();
    current_.store = currentStore_;
    // A hold for the job, besides that of currentStore_: the job's ends when it retires, the other
    // when the next frame starts or the stream is drained.
    H264PictureStore::hold(currentStore_);
    H264PictureJob& job = *current_.job;
    job.sps = sps_;
    job.pps = slice.pps;
    job.scales = scaleTables(slice.sps, slice.pps);
    // Entry 0 is the frame, 1 the top field, 2 the bottom field.
    job.picture = &currentStore_->pictures[header.field ? 1 + field : 0];
    job.mbaff = currentStore_->mbaff;
    job.eightBitOutput = sps_->bitDepthLuma > 8 || sps_->bitDepthChroma > 8;
    return true;
}

// All slices of the current picture have arrived.
void H264DecoderCore::finishPicture() {
    if (!current_.job) return;
    InFlight picture = std::exchange(current_, {});
    H264FrameStore* store = picture.store;
    // run may retire the picture at once and drop the job's hold, while storePicture still needs
    // the store.
    H264PictureStore::hold(store);
    H264SliceHeader header = previous_;
    run(std::move(picture));
    // Workers may still be decoding the picture, so being stored does not mean being finished;
    // popOutput waits for that.
    pictures_->storePicture(store, header);
    release(store);
}

void H264DecoderCore::run(InFlight picture) {
    H264PictureJob& job = *picture.job;
    // A skipped picture takes the same path with no slices, which keeps order and holds as usual.
    if (picture.store->skipped) job.slices.clear();
    // Must precede the submission, as the store may still show the progress of the picture it had
    // before.
    picture.store->progress[job.picture->structure].reset();
    if (settings.threads == Threads::kNone) {
        if (!ownContext_) ownContext_ = std::make_unique<H264SliceContext>();
        h264DecodePicture(job, *ownContext_);
        job.finished = true;
        inFlight_.push_back(std::move(picture));
        return retireOldest();
    }
    unsigned threads = std::clamp(settings.threadCount, 1u, kMaxWorkers);
    // Workers are replaced only while no job is in flight, so a new thread count may take effect
    // later.
    if (inFlight_.empty() && (!workers_ || workers_->count() != threads)) {
        workers_ = std::make_unique<H264Workers>(threads);
    }
    inFlight_.push_back(std::move(picture));
    workers_->submit(&job);
    // With 4 threads on pictures, the fifth job in flight makes this thread wait for the oldest.
    // With threads on slices the limit is 0, and each picture is awaited here.
    size_t most = settings.threads == Threads::kPictures ? threads : 0;
    while (inFlight_.size() > most) retireOldest();
}

void H264DecoderCore::retireOldest() {
    InFlight& oldest = inFlight_.front();
    const H264PictureJob& job = *oldest.job;
    if (workers_) workers_->wait(&job);
    H264FrameStore& store = *oldest.store;
    bool complete = job.decodedMacroblocks == job.picture->widthInMbs * job.picture->heightInMbs;
    // Damage spreads along references. Jobs retire in decoding order, so the flags of the
    // references are settled by now. A skipped reference counts as damage, but a skipped picture
    // is not itself marked as damaged.
    bool soundReferences =
        std::none_of(oldest.references.begin(), oldest.references.end(),
                     [](auto* reference) { return reference->damaged || reference->skipped; });
    if (!store.skipped && !(complete && soundReferences)) store.damaged = true;
    for (H264FrameStore* reference : oldest.references) release(reference);
    release(&store);
    // Comes last, because oldest, job and store are all reached through this entry.
    inFlight_.pop_front();
}

// Never waits: it stops at the first unfinished job, even when later ones are done.
void H264DecoderCore::retireFinished() {
    while (!inFlight_.empty() && workers_ && workers_->finished(inFlight_.front().job.get())) retireOldest();
}

// The last picture has to be finished and all jobs retired before the flush turns what remains
// into output.
void H264DecoderCore::drain() {
    finishPicture();
    while (!inFlight_.empty()) retireOldest();
    if (currentStore_) release(std::exchange(currentStore_, nullptr));
    if (pictures_) pictures_->flushPictures();
    // The next slice thus starts without a gap to fill or a first field to join.
    sequenceStarted_ = false;
}

void H264DecoderCore::bringForward() {
    finishPicture();
    if (pictures_) pictures_->bringForward();
    // Holds for the next statusAndClear only, which takes it back.
    isOutputAwaited_ = true;
}

uint32_t H264DecoderCore::statusAndClear() {
    uint32_t events = std::exchange(eventBits_, 0);
    const bool isAwaited = std::exchange(isOutputAwaited_, false);
    if (!pictures_ || pictures_->output.empty()) return events;
    // Comes before hasFree is asked, since retiring gives back stores.
    retireFinished();
    // Pictures wait as long as there is room, so that threads are kept busy.
    if (sequenceStarted_ && !isAwaited && pictures_->hasFree()) return events;
    if (!pictures_->output.front()->payloads.empty()) events |= kPayloadsReady;
    return events | kPictureReady;
}

H264FrameStore* H264DecoderCore::popOutput() {
    if (!pictures_ || pictures_->output.empty()) return nullptr;
    H264FrameStore* store = pictures_->output.front();
    pictures_->output.pop_front();
    // Two jobs may use one store, one for each field, so jobs retire until none does. The output
    // queue's hold passes to the caller, who must release it.
    auto uses = [&](const InFlight& picture) { return picture.store == store; };
    while (std::any_of(inFlight_.begin(), inFlight_.end(), uses)) retireOldest();
    return store;
}
