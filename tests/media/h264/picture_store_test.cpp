/*
 * Tests the picture store without decoding anything, on frames of one macroblock whose frame_num
 * and order counts the tests choose. start() takes a frame from the store, add() stores one under
 * a slice header, and list() asks which references a further picture would get. Pictures that
 * leave for display gather in the store's output queue, which takeOutput() empties. Expectations
 * name pictures by order count, so pictures that meet in one list need different counts.
 */
#include "media/h264/core/picture_store.h"

#include <gtest/gtest.h>

#include <optional>

namespace {

// A sequence of pictures with frame_num and order counts of the test's choice.
class H264PictureStoreTest : public testing::Test {
  protected:
    // Four references and four frames of output buffer are limits that the tests below reach. Four
    // bits of frame_num make it wrap at 16, and order count type 2 needs no coded counts.
    H264PictureStoreTest() : sps(std::make_shared<H264SeqParamSet>()) {
        sps->levelIdc = 10;
        sps->widthInMbs = sps->heightInMapUnits = 1;
        sps->frameMbsOnly = sps->chromaFormatIdc = 1;
        sps->bitDepthLuma = sps->bitDepthChroma = 8;
        sps->log2MaxFrameNum = 4;
        sps->picOrderCntType = 2;
        sps->maxNumRefFrames = 4;
        sps->vuiPresent = sps->vui.bitstreamRestriction = 1;
        sps->vui.maxDecFrameBuffering = 4;
        store.sizePictureStore(*sps, 12);  // enough for tests that do not take the output
    }

    static H264SliceHeader header(H264SliceType type, int frameNum, bool reference = true) {
        H264SliceHeader result{};
        result.type = type;
        result.frameNum = uint32_t(frameNum);
        result.nalRefIdc = reference;
        // Eight entries are more than the four references allowed, so the tail of a list is
        // covered too. The idc 3 below ends a modification list at once.
        result.activeRefs[0] = type != kH264SliceI ? 8 : 0;
        result.activeRefs[1] = type == kH264SliceB ? 8 : 0;
        for (auto& list : result.modifications) list[0].idc = 3;
        return result;
    }

    H264FrameStore* start(int frameNum, int orderCount) {
        H264FrameStore* frame = store.acquirePicture(sps);
        if (!frame) return nullptr;
        frame->frameNum = frameNum;
        frame->orderCounts[0] = frame->orderCounts[1] = orderCount;
        return frame;
    }
    // The frame still turns up in later lists after release(), which ends only the hold that
    // start() gave. A failed ASSERT_TRUE leaves this function, not the test that called it.
    void add(H264SliceHeader slice, int orderCount) {
        H264FrameStore* frame = start(int(slice.frameNum), orderCount);
        ASSERT_TRUE(frame);
        store.storePicture(frame, slice);
        H264PictureStore::release(frame);
    }
    void add(int frameNum, int orderCount, bool reference = true) {
        add(header(kH264SliceP, frameNum, reference), orderCount);
    }

    // The order counts of a list's distinct entries for a picture that is not stored.
    std::vector<int> list(int number, const H264SliceHeader& slice, int orderCount) {
        // Never stored: it lends the builder a frame_num and an order count, against which the
        // references are numbered and sorted.
        H264FrameStore* frame = start(int(slice.frameNum), orderCount);
        H264SliceRecord record{};
        record.header = slice;
        EXPECT_TRUE(store.buildReferenceLists(frame->pictures[kH264Frame], *sps, record));
        H264PictureStore::release(frame);
        std::vector<int> counts;
        for (uint32_t i = 0; i < slice.activeRefs[number]; i++) {
            int count = record.references[number][i].orderCount;
            // Compares neighbours only, so 8 6 4 2 2 2 2 2 becomes 8 6 4 2, while a picture that
            // returns further on is listed again.
            if (counts.empty() || counts.back() != count) counts.push_back(count);
        }
        return counts;
    }
    std::vector<int> takeOutput() {
        std::vector<int> counts;
        for (; !store.output.empty(); store.output.pop_front()) {
            counts.push_back(store.output.front()->orderCount());
            H264PictureStore::release(store.output.front());
        }
        return counts;
    }

    std::shared_ptr<H264SeqParamSet> sps;
    H264PictureStore store;
};

using Counts = std::vector<int>;

TEST_F(H264PictureStoreTest, ListsStartWithTheNearestPictures) {
    for (int i = 1; i <= 4; i++) add(i, 2 * i);
    EXPECT_EQ(list(0, header(kH264SliceP, 5), 10), Counts({8, 6, 4, 2}));
    // Count 5 lies between 4 and 6: list 0 takes the earlier pictures first, from the nearest
    // back, then the later ones. List 1 begins with the later ones.
    EXPECT_EQ(list(0, header(kH264SliceB, 5), 5), Counts({4, 2, 6, 8}));
    EXPECT_EQ(list(1, header(kH264SliceB, 5), 5), Counts({6, 8, 4, 2}));
    EXPECT_EQ(list(1, header(kH264SliceB, 5), 10),
              Counts({6, 8, 4, 2}));  // like list 0, so the first two change places
}

TEST_F(H264PictureStoreTest, ModificationsMovePicturesToTheFront) {
    // Seen from frame_num 1, the stored 13, 14, 15 and 0 have picture numbers -3, -2, -1 and 0,
    // since a frame_num above the current one belongs to the cycle before.
    for (int i = 13; i <= 16; i++) add(i % 16, i);  // frame_num wraps
    H264SliceHeader slice = header(kH264SliceP, 1);
    // Differences are coded less one and build on each other: 1 - 4 = -3, then -3 + 2 = -1, then
    // -1 - 7 = -8, which no picture has. Pictures that are not named follow in their usual order,
    // 16 before 14.
    slice.modifications[0][0] = {0, 3};  // picture number -3: frame_num 13
    slice.modifications[0][1] = {1, 1};  // two on: frame_num 15
    slice.modifications[0][2] = {0, 6};  // not there
    slice.modifications[0][3] = {3, 0};
    EXPECT_EQ(list(0, slice, 20), Counts({13, 15, 16, 14}));
}

TEST_F(H264PictureStoreTest, PicturesLeaveInOrder) {
    add(0, 0);
    add(1, 8);
    add(2, 4);
    add(3, 2, false);
    EXPECT_EQ(takeOutput(), Counts());
    // Picture 0 is a reference and keeps its place after it has left; picture 2 is none, so its
    // leaving frees a frame.
    add(3, 6, false);  // the buffer is full: 0 leaves, and 2 after it makes room
    EXPECT_EQ(takeOutput(), Counts({0, 2}));
    // An IDR picture starts a new order, so those still waiting leave ahead of it although its
    // count 0 is lower than theirs.
    H264SliceHeader idr = header(kH264SliceI, 0);
    idr.idr = true;
    add(idr, 0);
    EXPECT_EQ(takeOutput(), Counts({4, 6, 8}));
    store.flushPictures();
    EXPECT_EQ(takeOutput(), Counts({0}));
}

TEST_F(H264PictureStoreTest, MarkingOperationsRenameAndRemoveReferences) {
    auto marking = [&](int frameNum, int orderCount, std::vector<H264MarkingOperation> operations) {
        H264SliceHeader slice = header(kH264SliceP, frameNum);
        slice.adaptiveMarking = true;
        slice.markingCount = uint32_t(operations.size());
        std::copy(operations.begin(), operations.end(), slice.marking);
        add(slice, orderCount);
    };
    for (int i = 0; i < 3; i++) add(i, 2 * i);
    // Operation 4 comes first because it allows the long-term indices 0 and 1. Operation 3 then
    // finds its picture by a difference coded less one, 3 - (2 + 1) = 0. Long-term pictures stand
    // behind short-term ones in a P list, hence the 0 at the end.
    marking(3, 6, {{4, 0, 2}, {3, 2, 1}});  // frame 0 becomes long-term 1
    EXPECT_EQ(list(0, header(kH264SliceP, 4), 8), Counts({6, 4, 2, 0}));
    // 4 - (1 + 1) = 2 names frame 2. The two long-term pictures are then sorted by index, 8 before
    // 0.
    marking(4, 8, {{1, 1, 0}, {6, 0, 0}});  // frame 2 goes, the current one becomes long-term 0
    EXPECT_EQ(list(0, header(kH264SliceP, 5), 10), Counts({6, 2, 8, 0}));
    H264SliceHeader slice = header(kH264SliceP, 5);
    slice.modifications[0][0] = {2, 1};
    slice.modifications[0][1] = {3, 0};
    EXPECT_EQ(list(0, slice, 10), Counts({0, 6, 2, 8}));
    marking(5, 10, {{2, 0, 1}, {1, 3, 0}});  // long-term 1 and frame 1 go
    EXPECT_EQ(list(0, header(kH264SliceP, 6), 12), Counts({10, 6, 8}));
    takeOutput();
    // Operation 5 drops the references and sends the earlier pictures out, up to count 10. This
    // one waits with count 0 and is the sole reference for frame_num 1.
    marking(6, 12, {{5, 0, 0}});  // starts over: this picture counts from 0 again
    EXPECT_EQ(takeOutput().back(), 10);
    EXPECT_EQ(list(0, header(kH264SliceP, 1), 2), Counts({0}));
}

TEST_F(H264PictureStoreTest, GapsPushOldReferencesOutAndAreNeverShown) {
    sps->gapsInFrameNumAllowed = 1;
    int32_t counts[2];
    for (int i = 0; i < 2; i++) {
        // Type 2 gives a reference twice its frame_num, so the counts are 0 and 2.
        store.computeOrderCounts(header(kH264SliceP, i), *sps, counts);
        add(i, counts[0]);
    }
    store.fillFrameNumGap(header(kH264SliceP, 5), sps);  // 2, 3, 4 are missing; 1 still fits beside them
    H264SliceHeader slice = header(kH264SliceP, 5);
    // 5 - (3 + 1) = 1, the last picture that was really added.
    slice.modifications[0][0] = {0, 3};
    slice.modifications[0][1] = {3, 0};
    EXPECT_EQ(list(0, slice, 10).front(), 2);
    // Ten more missing numbers push picture 1 out of the references as well, yet the flush shows
    // just the two real pictures.
    store.fillFrameNumGap(header(kH264SliceP, 15), sps);
    store.flushPictures();
    EXPECT_EQ(takeOutput(), Counts({0, 2}));
}

TEST_F(H264PictureStoreTest, MissingReferencesAreGrey) {
    // Nothing is stored, so both lists of the B slice must be filled with substitutes up to the
    // eighth entry: marked as damaged, with luma 128, the middle of the 8-bit range.
    H264FrameStore* frame = start(1, 2);
    H264SliceRecord record{};
    record.header = header(kH264SliceB, 1);
    ASSERT_TRUE(store.buildReferenceLists(frame->pictures[kH264Frame], *sps, record));
    for (auto& entries : record.references) {
        ASSERT_TRUE(entries[7].picture);
        EXPECT_TRUE(entries[7].picture->store->damaged);
        EXPECT_EQ(entries[7].picture->planes[0][0], 128);
    }
}

TEST_F(H264PictureStoreTest, OrderCountsOfEveryType) {
    struct Case {
        uint32_t type;
        std::vector<std::array<int, 4>> pictures;  // frame_num, lsb or delta, reference, expected count
    } cases[] = {
        {0, {{0, 0, 1, 0}, {1, 14, 1, -2}, {1, 6, 1, 6}, {2, 13, 0, 13}, {2, 12, 1, 12}, {3, 1, 1, 17}}},
        {1, {{0, 0, 1, 0}, {1, 0, 1, 3}, {2, 0, 0, 7}, {2, 2, 1, 10}, {1, 0, 1, 67}}},
        {2, {{0, 0, 1, 0}, {1, 0, 1, 2}, {2, 0, 0, 3}, {2, 0, 1, 4}, {1, 0, 1, 34}}},
    };
    // Four bits wrap at 16, and a large jump counts as a wrap: lsb 14 after 0 means -2, and 1
    // after 12 means 17. The non-reference 13 is not remembered, so the 12 behind it is measured
    // against 6.
    sps->log2MaxPicOrderCntLsb = 4;
    // Type 1 repeats the steps 3 and 5: frame_num 1 gives 3, and 2 gives 8 plus its delta of 2.
    // The non-reference 2 counts as one less and adds 4, so 7. The last frame_num 1 has wrapped to
    // 17: eight cycles of 8 and a step of 3 make 67.
    sps->refFramesInPicOrderCntCycle = 2;
    sps->offsetForRefFrame[0] = 3;
    sps->offsetForRefFrame[1] = 5;
    sps->offsetForNonRefPic = 4;
    for (Case& sequence : cases) {
        sps->picOrderCntType = sequence.type;
        // A new store for each sequence, since computeOrderCounts() carries state from picture to
        // picture to notice wraps.
        H264PictureStore fresh;
        for (auto [frameNum, value, reference, expected] : sequence.pictures) {
            H264SliceHeader slice = header(kH264SliceP, frameNum, reference);
            slice.picOrderCntLsb = uint32_t(value);
            slice.deltaPicOrderCnt[0] = value;
            int32_t counts[2];
            fresh.computeOrderCounts(slice, *sps, counts);
            EXPECT_EQ(counts[0], expected) << "type " << sequence.type << ", frame_num " << frameNum;
        }
    }
}

}  // namespace
