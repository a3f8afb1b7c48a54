/*
 * Turns the boxes of an MP4 file into an Mp4Movie. parseFile walks the top level, loads the body
 * of a box that the table in kindOf knows into one buffer, and hands it to parseBox, which checks
 * place and version before it calls the handler. Containers lead back to parseBox through
 * readChildren, so the walk is recursive, and the handlers of a track's boxes write to the track
 * added last. A handler's false travels up and ends as kBroken. Counts are cut or refused here
 * because the code that lists samples indexes tables by them.
 */
#include "media/pipeline/container/mp4_parser.h"

#include <algorithm>

#include "media/pipeline/container/data_source.h"

namespace {

constexpr int kMostDepth = 16;
constexpr size_t kMostTracks = 64, kMostEdits = 4096;
constexpr uint32_t kMostSamples = 4194304, kMostSampleSize = 0xFFFFFF, kMostEntries = 1398101;

// A count, then that many entries, as far as the box holds them. False: the count is impossible, or the track
// has such a table already.
template <class Entry, class ReadEntry>
bool readTable(BigEndianReader& in, std::vector<Entry>& table, uint32_t entrySize, ReadEntry readEntry) {
    // The table is sized by the bytes that are there, not by the declared count: a count of 10
    // with 40 bytes left and entries of 12 gives 3 entries. If not even one fits, the table stays
    // empty and the result is still true; isComplete() then keeps the track from playing.
    const uint32_t count = in.readU32();
    if (!count || count > kMostEntries || !table.empty()) return false;
    table.resize(std::min<size_t>(count, in.remaining() / entrySize));
    for (Entry& entry : table) entry = readEntry();
    return true;
}

}  // namespace

struct Mp4Parser::BoxKind {
    static constexpr int kNoVersion = -1;
    enum Place { kAnywhere, kInTrack };

    FourCc type;
    Handler read;
    int newestVersion;  // newer boxes are passed over
    Place place = kAnywhere;
};

// The table is static, so the pointer returned stays good after the call. Null stands for a type
// that nobody reads.
const Mp4Parser::BoxKind* Mp4Parser::kindOf(FourCc type) {
    using enum BoxKind::Place;
    static constexpr BoxKind kKinds[] = {
        {fourCc("moov"), &Mp4Parser::readChildren, BoxKind::kNoVersion},
        {fourCc("trak"), &Mp4Parser::readTrack, BoxKind::kNoVersion},
        {fourCc("mdia"), &Mp4Parser::readChildren, BoxKind::kNoVersion},
        {fourCc("edts"), &Mp4Parser::readChildren, BoxKind::kNoVersion},
        {fourCc("minf"), &Mp4Parser::readChildren, BoxKind::kNoVersion},
        {fourCc("stbl"), &Mp4Parser::readChildren, BoxKind::kNoVersion},
        {fourCc("udta"), &Mp4Parser::readChildren, BoxKind::kNoVersion},
        {fourCc("meta"), &Mp4Parser::readMeta, BoxKind::kNoVersion},
        {fourCc("mvhd"), &Mp4Parser::readMovieHeader, 1},
        {fourCc("mdhd"), &Mp4Parser::readMediaHeader, 1, kInTrack},
        {fourCc("elst"), &Mp4Parser::readEdits, 1, kInTrack},
        {fourCc("stsd"), &Mp4Parser::readDescriptions, 0, kInTrack},
        {fourCc("stsz"), &Mp4Parser::readSizes, 0, kInTrack},
        {fourCc("stsc"), &Mp4Parser::readChunkRuns, 0, kInTrack},
        {fourCc("stts"), &Mp4Parser::readTimeRuns, 0, kInTrack},
        {fourCc("ctts"), &Mp4Parser::readOffsetRuns, 1, kInTrack},
        {fourCc("stss"), &Mp4Parser::readSyncSamples, 0, kInTrack},
        {fourCc("stco"), &Mp4Parser::readChunkOffsets, 0, kInTrack},
        {fourCc("co64"), &Mp4Parser::readChunkOffsets, 0, kInTrack},
        {fourCc("pdin"), &Mp4Parser::readDownloadRates, 0},
        {fourCc("chpl"), &Mp4Parser::readChapters, 0, kInTrack},
        {fourCc("titl"), &Mp4Parser::readAssetString, 0},
        {fourCc("auth"), &Mp4Parser::readAssetString, 0},
        {fourCc("cprt"), &Mp4Parser::readAssetString, 0},
        {fourCc("dscp"), &Mp4Parser::readAssetString, 0},
        {fourCc("ilst"), &Mp4Parser::readItems, BoxKind::kNoVersion},
    };
    const auto found = std::ranges::find(kKinds, type, &BoxKind::type);
    return found == std::end(kKinds) ? nullptr : found;
}

// --- The walk

Mp4Parser::Result Mp4Parser::parse(MediaDataSource& source, Mp4Movie& movie) {
    return Mp4Parser(source, movie).parseFile();
}

// Each call starts again at the first box. A box ahead of moov, such as pdin, may already have
// been stored when kNeedsData is returned, which is why the next attempt needs an empty movie
// again.
Mp4Parser::Result Mp4Parser::parseFile() {
    for (uint64_t position = 0;;) {
        const Mp4FileBox top = Mp4FileBox::at(source_, position);
        if (top.state != Mp4FileBox::State::kFound)
            return top.state == Mp4FileBox::State::kNeedsData ? Result::kNeedsData : Result::kBroken;
        // The order tells two cases apart: a box that the source will never hold is broken, one
        // that is merely not here yet can be waited for. Both checks also apply to boxes that are
        // then passed over.
        if (!source_.willHold(top.bodyOffset, top.bodySize)) return Result::kBroken;
        if (!source_.holds(top.bodyOffset, top.bodySize)) return Result::kNeedsData;
        position = top.end();
        if (!kindOf(top.type)) continue;

        // Readers and fileOffsetOf() point into this buffer, so it may change only here, between
        // two boxes of the top level.
        loaded_.clear();
        loadedOffset_ = top.bodyOffset;
        if (!source_.readOnto(top.bodyOffset, top.bodySize, loaded_)) return Result::kBroken;
        Mp4Box box{top.type, BigEndianReader(loaded_)};
        if (!parseBox(box)) return Result::kBroken;
        if (top.type != fourCc("moov")) continue;
        movie_.moovPosition = top.bodyOffset;
        return Result::kComplete;
    }
}

bool Mp4Parser::parseBox(Mp4Box& box) {
    const BoxKind* const kind = kindOf(box.type);
    if (!kind) return true;
    // track() takes the last element, which must exist before a handler of such a box runs.
    if (kind->place == BoxKind::kInTrack && movie_.tracks.empty()) return false;
    if (kind->newestVersion != BoxKind::kNoVersion) {
        // The version is the top byte, above 24 bits of flags: 0x01000000 gives 1. Handlers use
        // version_ at once, since the next box that has a version overwrites it.
        version_ = uint8_t(box.body.readU32() >> 24);
        if (version_ > kind->newestVersion) return true;
    }
    return (this->*kind->read)(box);
}

// The bytes must be a view into loaded_. With a body at 1000 in the file, a view that starts 40
// bytes into it gives 1040. An empty view may point anywhere, hence the 0.
uint64_t Mp4Parser::fileOffsetOf(std::span<const uint8_t> bytes) const {
    return bytes.empty() ? 0 : loadedOffset_ + uint64_t(bytes.data() - loaded_.data());
}

bool Mp4Parser::readChildren(Mp4Box& box) {
    // Bounds the recursion. What is nested deeper is ignored rather than refused.
    if (depth_ == kMostDepth) return true;
    ++depth_;
    // A reader of its own: when a box inside a child ends too early, only the child's list stops,
    // and this one goes on.
    BigEndianReader children(box.body.readRest());
    while (std::optional<Mp4Box> child = readBox(children)) {
        if (!parseBox(*child)) return false;
        if (child->body.failed()) break;
    }
    --depth_;
    return true;
}

bool Mp4Parser::readTrack(Mp4Box& box) {
    // The limit also keeps track indexes within the uint8_t that samples carry.
    if (movie_.tracks.size() == kMostTracks) return false;
    // The movie's scale stands in until a media header replaces it; it is 0 if no movie header
    // came before.
    movie_.tracks.emplace_back().timescale = movie_.timescale;
    return readChildren(box);
}

bool Mp4Parser::readMeta(Mp4Box& box) {
    box.body.skip(4);  // version and flags
    return readChildren(box);
}

// --- Headers. Times take 4 bytes in version 0, else 8.

bool Mp4Parser::readMovieHeader(Mp4Box& box) {
    // A second header is refused only if the first gave a timescale other than 0.
    if (movie_.timescale) return false;
    box.body.skip(version_ ? 16 : 8);  // when it was made and changed
    movie_.timescale = box.body.readU32();
    return true;
}

bool Mp4Parser::readMediaHeader(Mp4Box& box) {
    BigEndianReader& in = box.body;
    if (track().duration) return false;
    in.skip(version_ ? 16 : 8);
    track().timescale = in.readU32();
    // A timescale of 0 leaves the duration unread, and a duration of 0 the language. Either way
    // isComplete() is false and the track does not play.
    if (track().timescale) track().duration = in.readNumber(version_ ? 8 : 4);
    if (track().duration) track().language = in.readU16();
    return track().duration <= INT64_MAX;
}

bool Mp4Parser::readEdits(Mp4Box& box) {
    // Leaves room for sums: a start below 2^61 plus the 2^62 ticks that stand for an endless edit
    // stays below 2^63.
    constexpr uint64_t kLongest = INT64_MAX / 4;
    BigEndianReader& in = box.body;
    const uint32_t size = version_ ? 8 : 4;
    // All ones in the width of the field mark an edit without media, so version 0 has to compare
    // with 32 bits.
    const uint64_t kNoMedia = version_ ? UINT64_MAX : UINT32_MAX;
    std::vector<Mp4Track::Edit>& edits = track().edits;
    for (uint32_t count = in.readU32(); count && edits.size() < kMostEdits; --count) {
        const uint64_t length = in.readNumber(size), start = in.readNumber(size);
        in.skip(4);  // speed
        // A bad entry ends the list, but the edits before it stay and the file is not broken.
        if (in.failed() || length > kLongest || (start > kLongest && start != kNoMedia)) break;
        edits.push_back({length, start == kNoMedia ? std::nullopt : std::optional(int64_t(start))});
    }
    return true;
}

// --- The tables of samples

bool Mp4Parser::readSizes(Mp4Box& box) {
    BigEndianReader& in = box.body;
    Mp4Track& to = track();
    to.commonSize = in.readU32();
    const uint32_t declared = in.readU32();
    if (in.failed() || to.hasSizes || to.commonSize > kMostSampleSize) return false;
    to.hasSizes = true;
    if (to.commonSize) {
        // No table follows that could limit the count, so the file's length does: 1,000,000 bytes
        // at 1,000 each allow 1,000 samples, even if 5,000 are declared.
        const uint64_t room = source_.totalLength() / to.commonSize;
        to.sampleCount = uint32_t(std::min<uint64_t>({declared, kMostSamples, std::max<uint64_t>(room, 1)}));
        return true;
    }
    // From here on sampleCount equals sizes.size(), which TrackCursor relies on when it indexes
    // sizes.
    to.sampleCount = uint32_t(std::min<size_t>(declared, in.remaining() / 4));
    if (!to.sampleCount || to.sampleCount > kMostSamples) return false;
    to.sizes.resize(to.sampleCount);
    for (uint32_t& size : to.sizes) size = in.readU32();
    return true;
}

bool Mp4Parser::readChunkRuns(Mp4Box& box) {
    constexpr uint64_t kMostInAllRuns = 0xFFFFFF;
    BigEndianReader& in = box.body;
    uint64_t sum = 0;
    auto readRun = [&] {
        // Braces evaluate from left to right, so the three numbers are read in file order. The
        // file counts chunks from 1; a 0 wraps to 0xFFFFFFFF, which matches no chunk.
        const Mp4Track::ChunkRun run{in.readU32() - 1, in.readU32(), in.readU32()};
        sum += run.samplesPerChunk;
        return run;
    };
    // The sum is complete only after readTable has run, so it has to be tested second. It is 64
    // bits wide and cannot wrap.
    return readTable(in, track().chunkRuns, 12, readRun) && sum <= kMostInAllRuns;
}

bool Mp4Parser::readTimeRuns(Mp4Box& box) {
    BigEndianReader& in = box.body;
    return readTable(in, track().timeRuns, 8, [&] {
        // Steps with the top bit set become 0. Decoding times thus never run backwards, and the
        // binary searches over them in TrackLister need that order.
        return Mp4Track::Run{in.readU32(), std::max(int32_t(in.readU32()), 0)};
    });
}

bool Mp4Parser::readOffsetRuns(Mp4Box& box) {
    BigEndianReader& in = box.body;
    return readTable(in, track().offsetRuns, 8, [&] {
        // Signed in both versions: 0xFFFFFFF6 is -10, a picture shown before it is decoded.
        // TrackLister::readMedia evens that out.
        return Mp4Track::Run{in.readU32(), int32_t(in.readU32())};
    });
}

bool Mp4Parser::readSyncSamples(Mp4Box& box) {
    BigEndianReader& in = box.body;
    // Looks at the count through a copy of the reader, so that readTable can read it again. An
    // empty table is let through here because readTable would refuse it.
    const bool isEmpty = !BigEndianReader(in).readU32();
    return isEmpty || readTable(in, track().syncSamples, 4, [&] { return in.readU32(); });
}

bool Mp4Parser::readChunkOffsets(Mp4Box& box) {
    // Both kinds of box fill the same table, so a track that has entries from one is refused when
    // the other brings more.
    const uint32_t size = box.type == fourCc("co64") ? 8 : 4;
    std::vector<uint64_t>& offsets = track().chunkOffsets;
    return readTable(box.body, offsets, size, [&] { return box.body.readNumber(size); }) &&
           std::ranges::all_of(offsets, [](uint64_t offset) { return offset <= INT64_MAX; });
}
