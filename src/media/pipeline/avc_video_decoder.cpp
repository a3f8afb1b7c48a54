/*
 * Turns messages of H.264 video into pictures sorted by timestamp. Configurations go through
 * configure and prime, frames through decodeUnits, which gives feed a start code in place of each
 * unit's length; collect then puts finished pictures into waiting_. From there takePicture moves
 * the first to taken_, and showDecoded moves it on to shown_. A picture's view may point into the
 * decoder's own buffers, so copyPicturesBefore has to run before the decoder is opened anew or
 * reset.
 */
#include "media/pipeline/avc_video_decoder.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {

constexpr uint8_t kStartCode[] = {0, 0, 0, 1};
constexpr uint32_t kWidestPicture = 8192;  // narrow samples can ask for any width

// By the standard's number for it. Streams that do not say are mostly of high definition.
YuvMatrix matrixOf(uint32_t coefficients) {
    switch (coefficients) {
        case 4:
            return YuvMatrix::kFcc;
        case 5:
        case 6:
            return YuvMatrix::kBt601;
        case 7:
            return YuvMatrix::kSmpte240m;
        default:
            return YuvMatrix::kBt709;
    }
}

// The target is const only because a view holds const pointers; callers pass planes that a Picture
// owns.
void copyPlane(const uint8_t* from, int32_t fromStride, const uint8_t* to, int32_t toStride, int width,
               int height) {
    for (int y = 0; y < height; ++y) {
        std::copy_n(from + ptrdiff_t(y) * fromStride, width,
                    const_cast<uint8_t*>(to) + ptrdiff_t(y) * toStride);
    }
}

}  // namespace

void AvcVideoDecoder::Picture::adopt(std::vector<uint8_t> buffer) {
    // Rounded up to a multiple of 32: a width of 100 gives a luma stride of 128 and a chroma
    // stride of 64, enough for its 50 chroma samples.
    view.lumaStride = (view.width + 31) & ~31;
    view.chromaStride = view.lumaStride / 2;
    const size_t lumaSize = size_t(view.lumaStride) * view.height;
    const size_t chromaSize = size_t(view.chromaStride) * ((view.height + 1) / 2);
    ownPlanes = std::move(buffer);
    ownPlanes.resize(lumaSize + 2 * chromaSize);
    // The pointers are taken after the resize, which may move the storage.
    view.planes = {ownPlanes.data(), &ownPlanes[lumaSize], &ownPlanes[lumaSize + chromaSize]};
}

bool AvcVideoDecoder::decodeMessage(const MediaMessage& message) {
    BigEndianReader in(message.payload);
    in.skip(sizeof(VideoFormat));
    const auto packet = Mpeg4Packet(in.readU8());
    // The offset is a signed 24-bit number; shifting it up and back extends its sign, so 0xFFFFD8
    // becomes -40.
    const int32_t compositionOffset = int32_t(in.readU24() << 8) >> 8;
    if (in.failed()) return false;
    if (packet == Mpeg4Packet::kConfiguration) {
        configure(in.readRest());
    } else if (packet == Mpeg4Packet::kEndOfSequence || (packet == Mpeg4Packet::kFrame && !in.remaining())) {
        drain();
    } else if (packet == Mpeg4Packet::kFrame && (isPrimed_ || prime())) {
        ++framesSincePicture_;
        keptBack_.push_back(message.timestamp + compositionOffset);
        // Set before decodeUnits, which clears it again if this first frame brings an IDR slice.
        if (isAtStart_) start_ = keptBack_.back();
        decodeUnits(in.readRest(), keptBack_.back());
        isAtStart_ = false;
    }
    // False even for a decoded frame: pictures are announced by nextPictureTime, as they may come
    // out later and in another order.
    return false;
}

// --- The configuration

void AvcVideoDecoder::configure(std::span<const uint8_t> record) {
    if (record.size() < 2) return;
    // Brings out the last pictures of the old configuration, which prime would lose by opening the
    // decoder anew.
    drain();
    record_.assign(record.begin(), record.end());
    startupDelay_.reset();
    if (!prime()) record_.clear();
}

// Opens the decoder with the stored record. It also runs for the first frame after a drain or a
// flush, as both clear isPrimed_.
bool AvcVideoDecoder::prime() {
    constexpr uint8_t kProfiles[] = {0, 66, 77, 88, 100, 110, 122, 144};
    BigEndianReader record(record_);
    const uint8_t version = record.readU8(), profile = record.readU8();
    if (version != 1 || !std::ranges::count(kProfiles, profile)) return false;
    record.skip(1);
    const uint8_t level = record.readU8();
    // The low two bits hold the size less one: 0xFF gives lengths of 4 bytes.
    lengthSize_ = (record.readU8() & 3) + 1;
    // A unit left half read by earlier messages is forgotten, and the status bits start afresh for
    // the check at the end.
    lengthBytesRead_ = unitLeft_ = seenStatus_ = 0;
    framesSincePicture_ = 0;
    isAtStart_ = true;

    copyPicturesBefore(INT64_MAX);
    decoder_.open();
    decoder_.configure();
    // The first count uses only the low five bits, so 0xE1 announces one set. The second list gets
    // a least level of 0, which leaves its bytes as they are.
    const bool isWhole = feedParameterSets(record, record.readU8() & 31, level) &&
                         feedParameterSets(record, record.readU8(), 0);
    feed(kStartCode);  // only the next one ends a unit
    isPrimed_ = isWhole && seenStatus_ & H264Decoder::kSequenceSet;
    return isPrimed_;
}

// Some encoders understate the level in the set itself, and with it the pictures that must be kept.
bool AvcVideoDecoder::feedParameterSets(BigEndianReader& record, int count, uint8_t leastLevel) {
    constexpr size_t kLevelByte = 3;
    for (; count; --count) {
        const std::span<const uint8_t> stored = record.readBytes(record.readU16());
        std::vector<uint8_t> set(stored.begin(), stored.end());
        // Only ever raised: 30 becomes 31 if the record says 31, while 40 stays.
        if (set.size() > kLevelByte) set[kLevelByte] = std::max(set[kLevelByte], leastLevel);
        feed(kStartCode);
        feed(set);
    }
    return !record.failed();
}

// --- Decoding

void AvcVideoDecoder::decodeUnits(std::span<const uint8_t> bytes, int32_t timestamp) {
    constexpr uint8_t kTypeBits = 31, kIdrSlice = 5;
    BigEndianReader in(bytes);
    while (in.remaining()) {
        // Once the length is whole, lengthBytesRead_ stays equal to lengthSize_ until the unit
        // ends. As this state lives in members, a message may end within a length or within a
        // unit.
        const bool isNewUnit = lengthBytesRead_ < lengthSize_;
        if (isNewUnit) {
            // Highest byte first: 0, 0, 1, 2 give 258. This relies on unitLeft_ being 0 when a
            // length begins.
            unitLeft_ = unitLeft_ << 8 | in.readU8();
            if (++lengthBytesRead_ < lengthSize_) continue;
            // The timestamp travels through the decoder as a tag, and collect reads it back for
            // the picture that comes out.
            decoder_.setTag({reinterpret_cast<const uint8_t*>(&timestamp), sizeof timestamp});
            feed(kStartCode);
        }
        const std::span<const uint8_t> piece = in.readUpTo(unitLeft_);
        // The unit type is in the low five bits: 0x65 gives 5. Without a start_, collect drops no
        // pictures for being too early.
        if (isAtStart_ && isNewUnit && !piece.empty() && (piece[0] & kTypeBits) == kIdrSlice) start_.reset();
        feed(piece);
        unitLeft_ -= uint32_t(piece.size());
        if (!unitLeft_) lengthBytesRead_ = 0;
    }
}

// The decoder may take only a part of the bytes. Its status is collected after each step, before
// the rest is offered.
void AvcVideoDecoder::feed(std::span<const uint8_t> bytes) {
    while (!bytes.empty()) {
        bytes = bytes.subspan(decoder_.decode(bytes));
        collect();
    }
}

void AvcVideoDecoder::drain() {
    // A second drain does nothing, and the next frame has to prime the decoder again.
    if (!std::exchange(isPrimed_, false)) return;
    while (decoder_.drain()) collect();
    keptBack_.clear();
}

// Gives up what waits, but keeps the taken and the shown picture by copying them out of the
// decoder.
void AvcVideoDecoder::flushPictures() {
    isPrimed_ = false;
    waiting_.clear();
    keptBack_.clear();
    copyPicturesBefore(INT64_MAX);
}

void AvcVideoDecoder::freeBuffers() {
    // Must come before the reset, which would leave the views pointing at buffers that are gone.
    copyPicturesBefore(INT64_MAX);
    decoder_.reset();
    spareBuffer_ = {};
}

// --- Pictures

void AvcVideoDecoder::collect() {
    const uint32_t status = decoder_.takeStatus();
    seenStatus_ |= status;
    if (!(status & H264Decoder::kPictureReady) || !(status & H264Decoder::kDecoded)) return;
    const H264FormatInfo* format = decoder_.format();
    const std::span<const uint8_t> tag = decoder_.tag();
    if (!format || !format->width || !format->height || tag.empty()) return;
    // If 3 frames go in before the first picture and 1 before each later one, the delay stays 3.
    startupDelay_ = std::max(startupDelay_.value_or(1), std::exchange(framesSincePicture_, 0));

    Picture picture;
    picture.number = ++picturesDecoded_;
    std::memcpy(&picture.timestamp, tag.data(), sizeof picture.timestamp);
    // Drops this time and all before it: of 40, 80 and 120, a picture at 80 leaves only 120.
    std::erase_if(keptBack_, [&](int32_t time) { return time - picture.timestamp <= 0; });
    if (start_ && picture.timestamp - *start_ < 0) return;
    // The starting picture itself leaves start_ set, so that earlier ones coming out behind it are
    // still dropped. The first later picture ends this.
    if (start_ != picture.timestamp) start_.reset();
    CodecHandle& view = picture.view;
    view.factors = yuvFactors(matrixOf(format->matrixCoefficients), format->fullRange);
    view.width = int32_t(std::min(format->width, kWidestPicture));
    view.height = int32_t(format->height);
    H264PlaneSet set{};
    // The decoder's planes are borrowed if it offers them; otherwise the picture gets its own, and
    // the decoder writes into those.
    if (decoder_.planesToShow(&set)) {
        view.planes = {set.planes[0], set.planes[1], set.planes[2]};
        view.lumaStride = set.strides[0];
        view.chromaStride = set.strides[1];
    } else {
        picture.adopt(std::move(spareBuffer_));
        auto writable = [&](const uint8_t* plane) { return const_cast<uint8_t*>(plane); };
        set = {.widthLimit = uint32_t(view.width),
               .heightLimit = uint32_t(view.height),
               .planes = {writable(view.planes.y), writable(view.planes.u), writable(view.planes.v)},
               .strides = {view.lumaStride, view.chromaStride, view.chromaStride},
               .visible = {}};
        decoder_.copyPicture(set);
    }
    // Inserting before the first later picture keeps waiting_ sorted, and puts equal times in the
    // order they came out.
    auto isLater = [&](const Picture& other) { return other.timestamp - picture.timestamp > 0; };
    const auto place = std::ranges::find_if(waiting_, isLater);
    waiting_.insert(place, std::move(picture));

    // Leaves the newest pictureCount() - 1 pictures borrowed: with 10 decoded and a count of 4,
    // those numbered below 8 are copied.
    copyPicturesBefore(picturesDecoded_ + 2 - decoder_.pictureCount());
}

void AvcVideoDecoder::copyPicturesBefore(int64_t number) {
    auto copy = [&](Picture& picture) {
        if (!picture.view.planes.y || !picture.ownPlanes.empty() || picture.number >= number) return;
        // Kept because adopt overwrites the planes and strides in the view.
        const CodecHandle from = picture.view;
        // The spare buffer serves one picture; any further one in this pass allocates its own.
        picture.adopt(std::exchange(spareBuffer_, {}));
        const CodecHandle& to = picture.view;
        copyPlane(from.planes.y, from.lumaStride, to.planes.y, to.lumaStride, to.width, to.height);
        for (const auto plane : {&YuvPlanes::u, &YuvPlanes::v}) {
            copyPlane(from.planes.*plane, from.chromaStride, to.planes.*plane, to.chromaStride,
                      (to.width + 1) / 2, (to.height + 1) / 2);
        }
    };
    std::ranges::for_each(waiting_, copy);
    copy(taken_);
    copy(shown_);
    // picture_ holds plane pointers too, so it must follow if shown_ has just been copied.
    picture_ = shown_.view;
}

std::optional<int32_t> AvcVideoDecoder::nextPictureTime() const {
    return waiting_.empty() ? std::nullopt : std::optional(waiting_.front().timestamp);
}

std::optional<int32_t> AvcVideoDecoder::keptBackTime() const {
    // Frames go in by decoding order, so the earliest time need not be the first.
    const auto earliest = std::ranges::min_element(keptBack_, [](int32_t a, int32_t b) { return a - b < 0; });
    return earliest == keptBack_.end() ? std::nullopt : std::optional(*earliest);
}

// What comes out so tells nothing of how many frames the decoder likes to have.
void AvcVideoDecoder::bringForward() {
    // collect may raise startupDelay_ below, so the old value is put back. The decoder is not
    // asked while a length or a unit is half read.
    const std::optional<size_t> usualDelay = startupDelay_;
    while (waiting_.empty() && !lengthBytesRead_ && decoder_.nextPicture()) collect();
    startupDelay_ = usualDelay;
    // Nothing came out, so keptBackTime must not go on announcing these frames.
    if (waiting_.empty()) keptBack_.clear();
}

void AvcVideoDecoder::takePicture() {
    // Needs a waiting picture, so callers check nextPictureTime first. Moving ownPlanes keeps its
    // storage in place, and the view stays valid.
    taken_ = std::move(waiting_.front());
    waiting_.pop_front();
}

void AvcVideoDecoder::showDecoded() {
    if (!taken_.view.planes.y) return;
    // The buffer of the replaced picture is kept for the next adopt; it is empty if that picture
    // was borrowed.
    spareBuffer_ = std::move(shown_.ownPlanes);
    shown_ = std::exchange(taken_, Picture());
    picture_ = shown_.view;
}
