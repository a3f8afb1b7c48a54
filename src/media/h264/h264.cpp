#include "media/h264/h264.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <new>
#include <utility>

#include "media/h264/core/decoder_core.h"
#include "media/h264/output.h"
#include "media/video/common/host.h"

struct H264DecoderContext {
    enum Option : uint32_t { QuietParameterSets = 0x10, CountsFields = 0x40, ImmediateOutput = 0x80 };
    static constexpr uint32_t kMaxThreads = 8;
    static constexpr uint32_t kMaxTag = 256;

    H264DecoderCore core;
    H264FrameStore* currentPicture = nullptr;  // held
    H264FormatInfo formatInfo{};
    H264PictureInfo pictureInfo{};
    H264PayloadList payloads{};
    H264SeqParamSet spsCopy{};
    int32_t threadingMode = -1;  // chosen by the number of threads
    uint32_t threadCount = std::min(codecCpuCount(), kMaxThreads);
    int32_t deblockingMode = 1;
    uint32_t status = 0;
    uint32_t options = 0;

    void releasePicture() {
        if (currentPicture) core.release(std::exchange(currentPicture, nullptr));
    }
    void open(bool decodeSlices) {
        releasePicture();
        core.close();
        core.settings.decodeSlices = decodeSlices;
        status = 0;
    }
    void applySettings();
    bool collect();
    bool decodeUnit() {
        core.decodeNalUnit();
        return collect();
    }
    int32_t feed(const uint8_t* data, int32_t size);
    void endUnit();
    int32_t drain();
    int32_t nextPicture();
    void flush();

    const H264SeqParamSet* formatSource() const;
    int32_t format(void* pointer, bool full);
    int32_t picture(void* pointer, bool full);
    int32_t planes(void* pointer, bool always);
    bool usableInPlace() const;
    int32_t copySequenceSet(void* pointer);
    void transfer(H264StateStream&, bool& sound);
    int32_t save(H264StateBuffer*);
    int32_t restore(const H264StateBuffer*);
    int32_t control(int32_t argument, uint32_t code, void* pointer, uint32_t size);
};

void H264DecoderContext::applySettings() {
    using Core = H264DecoderCore;
    Core::Settings& settings = core.settings;
    settings.decodeSlices = true;
    settings.threads = threadingMode == 0   ? Core::Threads::None
                       : threadingMode == 1 ? Core::Threads::Slices
                       : threadingMode == 2 ? Core::Threads::Pictures
                       : threadCount >= 2   ? Core::Threads::Pictures
                                            : Core::Threads::None;
    settings.threadCount = threadCount;
    settings.deblock = deblockingMode == 0   ? Core::Deblock::None
                       : deblockingMode == 2 ? Core::Deblock::References
                                             : Core::Deblock::All;
    settings.eightBitOutput = true;
    settings.immediateOutput = options & ImmediateOutput;
    settings.directOutput = true;
}

// Takes over what happened in the core; true when the caller should look before more data is fed.
bool H264DecoderContext::collect() {
    using Core = H264DecoderCore;
    uint32_t events = core.statusAndClear();
    bool decodes = core.settings.decodeSlices;
    bool quiet = decodes && options & QuietParameterSets;
    if (events & Core::UnitDone) status |= H264StatusUnit;
    if (events & Core::SliceTaken) status |= H264StatusSliceData;
    if (!quiet && events & Core::SequenceSetParsed) status |= H264StatusSequenceSet;
    if (!quiet && events & Core::PictureSetParsed) status |= H264StatusPictureSet;

    bool newSequence = !quiet && events & Core::SequenceSetParsed;
    bool ready = events & Core::PictureReady && (decodes || newSequence);
    if (ready && !currentPicture && (currentPicture = core.popOutput())) {
        status |= H264StatusPictureTaken | H264StatusSequenceSet | H264StatusPictureSet;
        if (currentPicture->damaged) status |= H264StatusDamaged;
        if (!currentPicture->skipped) status |= H264StatusDecoded;
        if (events & Core::PayloadsReady) status |= H264StatusPayloads;
    }
    return newSequence || ready;
}

int32_t H264DecoderContext::feed(const uint8_t* data, int32_t size) {
    int32_t position = 0;
    while (position < size) {
        size_t consumed;
        bool complete = core.assembleNalUnit(data + position, size_t(size - position), consumed);
        position += int32_t(consumed);
        if (complete && decodeUnit()) break;
    }
    return position;
}

void H264DecoderContext::endUnit() {
    static constexpr uint8_t kStartCode[3] = {0, 0, 1};
    size_t consumed;
    if (core.assembleNalUnit(kStartCode, sizeof kStartCode, consumed)) core.decodeNalUnit();
}

int32_t H264DecoderContext::drain() {
    endUnit();
    core.drain();
    collect();
    return status != 0;
}

int32_t H264DecoderContext::nextPicture() {
    releasePicture();
    endUnit();
    core.bringForward();
    collect();
    return currentPicture ? 0 : -1;
}

void H264DecoderContext::flush() {
    releasePicture();
    core.drain();
    while (H264FrameStore* store = core.popOutput()) core.release(store);
    status = 0;
}

const H264SeqParamSet* H264DecoderContext::formatSource() const {
    if (core.settings.decodeSlices) return currentPicture ? currentPicture->sps.get() : nullptr;
    return core.activeSps();
}

int32_t H264DecoderContext::format(void* pointer, bool full) {
    const H264SeqParamSet* sps = formatSource();
    if (!sps || !pointer) return -1;
    H264FormatInfo all;
    h264FillFormat(*sps, options & CountsFields, all);
    if (full) {
        formatInfo = all;
    } else {
        memcpy(&formatInfo, &all, offsetof(H264FormatInfo, aspectWidth));
    }
    *static_cast<H264FormatInfo**>(pointer) = &formatInfo;
    return 0;
}

int32_t H264DecoderContext::picture(void* pointer, bool full) {
    if (!currentPicture || !core.activeSps() || !pointer) return -1;
    H264PictureInfo& info = pictureInfo;
    uint32_t count = uint32_t(currentPicture->orderCount());
    info.orderCount = options & CountsFields ? count : count >> 1;
    static constexpr uint8_t kCodingTypes[5] = {2, 3, 1, 2, 1};  // by H264SliceType
    info.codingType[0] = info.codingType[1] = kCodingTypes[currentPicture->firstSliceType];
    if (full) {
        struct Display {
            uint8_t structure, progressive;
        };
        static constexpr Display kDisplay[9] = {{0, 1}, {1, 0}, {2, 0}, {0, 0}, {0, 0},
                                                {0, 0}, {0, 0}, {0, 1}, {0, 1}};
        if (currentPicture->picStruct < 9) {
            const Display& display = kDisplay[currentPicture->picStruct];
            info.structure = display.structure;
            info.progressive = display.progressive;
        }
    }
    *static_cast<H264PictureInfo**>(pointer) = &info;
    return 0;
}

// Whether the planes can be shown as they are: 8-bit 4:2:0 frames with square samples that start at the
// origin.
bool H264DecoderContext::usableInPlace() const {
    const H264SeqParamSet* sps = core.activeSps();
    return core.settings.directOutput && sps && sps->bitDepthLuma == 8 && sps->bitDepthChroma == 8 &&
           sps->frameMbsOnly && !(sps->vuiPresent && sps->vui.aspectRatioIdc >= 2) &&
           !(sps->frameCropping && (sps->cropLeft || sps->cropRight || sps->cropTop)) &&
           sps->chromaFormatIdc == 1;
}

int32_t H264DecoderContext::planes(void* pointer, bool always) {
    if (!currentPicture || !pointer) return -1;
    bool usable = usableInPlace();
    if (!usable && !always) return -1;
    auto& set = *static_cast<H264PlaneSet*>(pointer);
    const H264PictureRecord& frame = currentPicture->pictures[H264Frame];
    for (int plane = 0; plane < 3; plane++) {
        set.planes[plane] = frame.planes[plane];
        set.strides[plane] = int32_t(frame.strides[plane]);
    }
    currentPicture->planesHandedOut = true;
    const H264SeqParamSet& sps = *currentPicture->sps;
    const H264DisplaySize size = h264DisplaySize(sps);
    set.visible = {size.cropLeft, size.cropTop, size.width, size.height, sps.chromaFormatIdc == 2};
    return usable ? 0 : -1;
}

int32_t H264DecoderContext::copySequenceSet(void* pointer) {
    const H264SeqParamSet* sps = currentPicture ? currentPicture->sps.get() : core.activeSps();
    if (!sps || !pointer) return -1;
    spsCopy = *sps;
    if (!sps->vuiPresent) return -1;
    *static_cast<const H264SeqParamSet**>(pointer) = &spsCopy;
    return 0;
}

void H264DecoderContext::transfer(H264StateStream& state, bool& sound) {
    state.plain(threadingMode, threadCount, deblockingMode, status, options);
    sound = core.transfer(state, currentPicture);
}

int32_t H264DecoderContext::save(H264StateBuffer* buffer) {
    if (!buffer) return -1;
    bool sound;
    H264StateStream measure = H264StateStream::writer(nullptr);
    transfer(measure, sound);
    if (buffer->bytes && buffer->size < measure.position()) return -1;
    buffer->size = measure.position();
    if (!buffer->bytes) return 0;
    H264StateStream state = H264StateStream::writer(buffer->bytes);
    transfer(state, sound);
    return 0;
}

int32_t H264DecoderContext::restore(const H264StateBuffer* buffer) {
    if (!buffer || !buffer->bytes) return -1;
    open(false);
    H264StateStream state = H264StateStream::reader(buffer->bytes, buffer->size);
    bool sound;
    transfer(state, sound);
    if (sound) return 0;
    currentPicture = nullptr;
    open(false);
    return -1;
}

int32_t H264DecoderContext::control(int32_t argument, uint32_t code, void* pointer, uint32_t size) {
    switch (code) {
        case H264Open:
            releasePicture();
            core.restart();
            status = 0;
            return 0;
        case H264OpenForSetsOnly:
            open(false);
            return 0;
        case H264NextPicture:
            return nextPicture();
        case H264ReleasePicture:
            releasePicture();
            status = 0;
            return 0;
        case H264Configure:
            core.settings.skipLevel = argument >= 1 && argument <= 3 ? unsigned(argument) : 0;
            applySettings();
            status = 0;
            return 0;
        case H264SetOptions:
            options = uint32_t(argument);
            return 0;
        case H264PeekStatus:
            return int32_t(status);
        case H264TakeStatus:
            return int32_t(std::exchange(status, 0));
        case H264BasicFormat:
            return format(pointer, false);
        case H264FullFormat:
            return format(pointer, true);
        case H264BasicPictureInfo:
            return picture(pointer, false);
        case H264FullPictureInfo:
            return picture(pointer, true);
        case H264CopyPicture:
            if (!currentPicture || !pointer) return -1;
            h264CopyPicture(*currentPicture, *static_cast<const H264PlaneSet*>(pointer));
            return 0;
        case H264SetTag:
            if (pointer) core.attachTag(static_cast<const uint8_t*>(pointer), std::min(size, kMaxTag));
            return -1;
        case H264GetTag:
            if (!currentPicture || currentPicture->tag.empty() || !pointer) return -1;
            *static_cast<const uint8_t**>(pointer) = currentPicture->tag.data();
            return 0;
        case H264GetPayloads:
            if (!currentPicture || !pointer) return -1;
            payloads = {currentPicture->payloads.data(), currentPicture->payloads.size()};
            *static_cast<const H264PayloadList**>(pointer) = &payloads;
            return 0;
        case H264Flush:
            flush();
            return -1;
        case H264PictureCount:
            if (size < sizeof(int32_t) || !pointer) return -1;
            *static_cast<int32_t*>(pointer) = core.storeCount();
            return 0;
        case H264DirectPlanes:
            return planes(pointer, false);
        case H264AnyPlanes:
            return planes(pointer, true);
        case H264SetThreadingMode:
            threadingMode = argument;
            applySettings();
            return -1;
        case H264SetThreadCount:
            threadCount = std::min(uint32_t(argument), kMaxThreads);
            applySettings();
            return -1;
        case H264SetDeblocking:
            deblockingMode = argument;
            applySettings();
            return -1;
        case H264SaveState:
            return save(static_cast<H264StateBuffer*>(pointer));
        case H264RestoreState:
            return restore(static_cast<const H264StateBuffer*>(pointer));
        case H264CopySequenceSet:
            return copySequenceSet(pointer);
    }
    return -1;
}

namespace {

// Without memory for its records the decoder starts over, as after H264Open; the data counts as consumed.
int32_t decode(H264DecoderInterface* decoder, const uint8_t* data, int32_t size) {
    H264DecoderContext* context = decoder->context;
    if (!context) return 0;
    context->releasePicture();
    try {
        if (context->collect()) return data ? 0 : context->status != 0;
        return data ? context->feed(data, size) : context->drain();
    } catch (const std::bad_alloc&) {
        context->open(context->core.settings.decodeSlices);
        return data ? size : 0;
    }
}

int32_t control(H264DecoderInterface* decoder, int32_t argument, uint32_t code, void* pointer,
                uint32_t size) {
    H264DecoderContext* context = decoder->context;
    if (!context) return 0;
    try {
        return context->control(argument, code, pointer, size);
    } catch (const std::bad_alloc&) {
        context->open(context->core.settings.decodeSlices);
        return -1;
    }
}

void reset(H264DecoderInterface* decoder, int32_t) {
    if (!decoder->context) return;
    decoder->context->releasePicture();
    decoder->context->core.close();
}

void destroy(H264DecoderInterface* decoder) {
    reset(decoder, 1);
    delete decoder->context;
    decoder->context = nullptr;
}

}  // namespace

H264DecoderInterface* createH264Decoder() {
    auto* decoder = new (std::nothrow) H264DecoderInterface{decode, control, reset, destroy, nullptr};
    if (!decoder) return nullptr;
    decoder->context = new (std::nothrow) H264DecoderContext;
    if (decoder->context) return decoder;
    delete decoder;
    return nullptr;
}

void releaseH264Decoder(H264DecoderInterface* decoder) {
    decoder->reset(decoder, 1);
    decoder->destroy(decoder);
    delete decoder;
}
