/*
 * Builds the reference lists of a P or B slice from the stores marked as references.
 * buildReferenceLists notes the order counts of the current picture, then lets a ListBuilder put
 * the marked pictures into their starting order, cuts each list to its active length and applies
 * the modifications from the slice header. The result is copied into the slice record together
 * with the order counts and long-term marks of this moment, so that decoding need not look at the
 * stores' marking state. Entries without samples get a substitute last, after the order is
 * settled.
 */
#include <algorithm>

#include "media/h264/core/picture_store.h"

namespace {

using Stores = std::vector<H264FrameStore*>;
using Pictures = std::vector<const H264PictureRecord*>;

// Holds references alone and lives for one call, so buffer and header must not change while it is
// in use. header.field decides throughout whether the lists name frames or single fields.
struct ListBuilder {
    const H264PictureRecord& current;
    const H264SeqParamSet& sps;
    const H264SliceHeader& header;
    const Stores& buffer;

    int markedFields(const H264FrameStore& store, bool longTerm) const {
        // A long-term field no longer counts as short-term: with referenceFields 3 and
        // longTermFields 1 the short-term set is 2 and the long-term set 1. A frame slice, which
        // needs 3, finds such a store in neither set.
        return longTerm ? store.longTermFields : store.referenceFields & ~store.longTermFields;
    }

    // Frames to start the lists with: both fields marked for frames, one is enough for fields.
    Stores candidates(bool longTerm) const {
        Stores found;
        for (H264FrameStore* store : buffer) {
            int marked = markedFields(*store, longTerm);
            if (fits(*store) && (header.field ? marked != 0 : marked == 3)) found.push_back(store);
        }
        return found;
    }

    // A damaged stream may change its format without an IDR picture.
    bool fits(const H264FrameStore& store) const { return store.nonExisting || store.hasFormatOf(sps); }

    static const H264PictureRecord* picture(H264FrameStore* store, int structure) {
        return &store->pictures[structure];
    }

    // Appends frames as they are, or their fields: parities take turns, beginning with the current one; when
    // one parity has no more, the rest of the other follows.
    void append(const Stores& frames, bool longTerm, Pictures& list) const {
        if (!header.field) {
            for (H264FrameStore* store : frames) list.push_back(picture(store, kH264Frame));
            return;
        }
        // Both parities walk the same frames at their own pace. If A has both fields marked, B and
        // C just the top one, and the current field is a bottom field, the list becomes A bottom,
        // A top, B top, C top.
        size_t next[2] = {0, 0};  // by parity
        auto takeNext = [&](int field) {
            while (next[field] < frames.size()) {
                H264FrameStore* store = frames[next[field]++];
                if (!(markedFields(*store, longTerm) >> field & 1)) continue;
                list.push_back(picture(store, field + 1));
                return true;
            }
            return false;
        };
        int field = header.bottomField;
        while (takeNext(field)) field ^= 1;
        // The loop ended without a flip, so `field` still names the parity that ran out; the other
        // one may have fields left.
        field ^= 1;
        while (takeNext(field)) {
        }
    }

    template <class Key>
    static Stores sorted(Stores frames, Key key) {
        std::stable_sort(frames.begin(), frames.end(), [&](auto* a, auto* b) { return key(a) < key(b); });
        return frames;
    }

    void initialise(Pictures lists[2]) const {
        Stores shortTerm = candidates(false);
        Stores longTerm = sorted(candidates(true), [](auto* store) { return store->longTermFrameIdx; });
        if (header.type == kH264SliceP) {
            // The negated key puts the highest frameNumWrap, the most recently coded frame, first.
            append(sorted(shortTerm, [](auto* store) { return -store->frameNumWrap; }), false, lists[0]);
        } else {
            // A first field takes part in its second field's lists, as past.
            int32_t now = header.field
                              ? current.store->orderCounts[header.bottomField]
                              : std::min(current.store->orderCounts[0], current.store->orderCounts[1]);
            Stores past, future;
            for (H264FrameStore* store : shortTerm) {
                // An equal count is past for fields, because the first field of the same frame may
                // share the count of the second.
                bool before = header.field ? store->orderCount() <= now : store->orderCount() < now;
                (before ? past : future).push_back(store);
            }
            // Nearest first, hence descending. The key is widened before the negation, which would
            // overflow for the lowest int32_t.
            past = sorted(past, [](auto* store) { return -int64_t(store->orderCount()); });
            future = sorted(future, [](auto* store) { return store->orderCount(); });
            Stores forward = past, backward = future;
            forward.insert(forward.end(), future.begin(), future.end());
            backward.insert(backward.end(), past.begin(), past.end());
            append(forward, false, lists[0]);
            append(backward, false, lists[1]);
            append(longTerm, true, lists[1]);
        }
        append(longTerm, true, lists[0]);
        // Without future references both B lists come out alike, say A, B; list 1 then starts with
        // B, A. This compares the full lists, before they are cut to the active length. For P
        // slices list 1 is empty here.
        if (lists[1].size() > 1 && lists[1] == lists[0]) std::swap(lists[1][0], lists[1][1]);
    }

    // The reference picture that a picture number names, or null.
    const H264PictureRecord* find(bool longTerm, int32_t number) const {
        for (H264FrameStore* store : buffer) {
            int marked = fits(*store) ? markedFields(*store, longTerm) : 0;
            int32_t frameNumber = longTerm ? store->longTermFrameIdx : store->frameNumWrap;
            if (!header.field) {
                if (marked == 3 && frameNumber == number) return picture(store, kH264Frame);
                continue;
            }
            for (int field = 0; field < 2; field++) {
                // Fields of the current parity have odd numbers, the others even ones: for a
                // current bottom field and frame number 5, the bottom field is 11 and the top
                // field 10.
                int32_t fieldNumber = 2 * frameNumber + (field == int(header.bottomField));
                if (marked >> field & 1 && fieldNumber == number) return picture(store, field + 1);
            }
        }
        return nullptr;
    }

    // Walks the operations up to the one with idc 3, which must be there to end the loop. The list
    // may grow by one entry for each picture inserted; the caller cuts it afterwards.
    void modify(const H264ListModification* operation, Pictures& list) const {
        int32_t maxNumber = 1 << (sps.log2MaxFrameNum + header.field);
        int32_t currentNumber = header.field ? 2 * int32_t(header.frameNum) + 1 : int32_t(header.frameNum);
        int32_t predicted = currentNumber;
        size_t place = 0;
        for (; operation->idc != 3; operation++) {
            const H264PictureRecord* named;
            if (operation->idc == 2) {
                named = find(true, int32_t(operation->value));
            } else {
                // `predicted` carries over from one short-term operation to the next and stays
                // within 0 to maxNumber - 1; just the lookup uses the negative form. With
                // maxNumber 16, current number 2 and a difference of -5 it goes to -3, then 13,
                // and since 13 is above 2, find looks for -3.
                int32_t difference = int32_t(operation->value) + 1;
                predicted += operation->idc ? difference : -difference;
                if (predicted < 0) predicted += maxNumber;
                if (predicted >= maxNumber) predicted -= maxNumber;
                named = find(false, predicted > currentNumber ? predicted - maxNumber : predicted);
            }
            // A picture that is not in the buffer takes no place, but `predicted` has moved on, as
            // the next difference counts from it.
            if (!named) continue;
            auto here = list.begin() + ptrdiff_t(std::min(place, list.size()));
            here = list.insert(here, named) + 1;
            // Removes the picture from behind its new place alone: C put first in A, B, C gives C,
            // A, B. Naming C again gives C, C, A, B, so a stream can repeat a picture on purpose.
            list.erase(std::remove(here, list.end(), named), list.end());
            place++;
        }
    }
};

}  // namespace

bool H264PictureStore::buildReferenceLists(const H264PictureRecord& current, const H264SeqParamSet& sps,
                                           H264SliceRecord& slice) {
    const H264SliceHeader& header = slice.header;
    const int32_t* counts = current.store->orderCounts;
    slice.fieldOrderCounts[0] = counts[0];
    slice.fieldOrderCounts[1] = counts[1];
    slice.orderCount = header.field ? counts[header.bottomField] : std::min(counts[0], counts[1]);
    // A slice without active references needs just the order counts set above; its reference
    // entries stay untouched.
    if (!header.activeRefs[0]) return true;

    numberReferencePictures(header, sps);
    ListBuilder builder{current, sps, header, buffer_};
    Pictures lists[2];
    builder.initialise(lists);
    for (int i = 0; i < 2 && header.activeRefs[i]; i++) {
        Pictures& list = lists[i];
        if (list.size() > header.activeRefs[i]) list.resize(header.activeRefs[i]);
        builder.modify(header.modifications[i], list);

        // Entries that have no samples, or are missing, repeat a neighbour that has.
        auto usable = [](const H264PictureRecord* picture) { return !picture->store->nonExisting; };
        // Entries ahead of the first usable picture borrow that one, later ones the nearest usable
        // picture before them: gap, A, gap, B is decoded from A, A, A, B. The pointer is copied
        // out here because the resize below may invalidate the iterator.
        auto first = std::find_if(list.begin(), list.end(), usable);
        const H264PictureRecord* substitute =
            first != list.end() ? *first : greyPicture(*current.store, current.structure);
        if (!substitute) return false;
        const H264PictureRecord* last = list.empty() ? substitute : list.back();
        // Cuts what the modifications added, or fills a short list with its last entry.
        list.resize(header.activeRefs[i], last);
        for (size_t entry = 0; entry < list.size(); entry++) {
            const H264PictureRecord* picture = list[entry];
            const H264FrameStore& store = *picture->store;
            H264Reference& reference = slice.references[i][entry];
            reference.fieldOrderCounts[0] = store.orderCounts[0];
            reference.fieldOrderCounts[1] = store.orderCounts[1];
            // Order counts and the long-term mark come from the entry itself, even when its
            // samples come from a substitute.
            reference.orderCount =
                picture->structure ? store.orderCounts[picture->structure - 1] : store.orderCount();
            // The structure values 1 and 2 equal the field bits of top and bottom, so they serve
            // as the mask; a frame tests both.
            reference.longTerm = store.longTermFields & (picture->structure ? picture->structure : 3);
            if (usable(picture)) substitute = picture;
            reference.picture = substitute;
        }
    }
    return true;
}
