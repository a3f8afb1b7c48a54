/*
 * Gives the cells that records name the numbers from 0 on. A first pass over the records marks
 * each number in a bit set, count() then stores in each word how many marked ones lie before it,
 * and a second pass replaces each number by its rank, the count of marked ones below it. rank()
 * relies on those stored totals, so count() has to run between the two passes.
 */
#include "shader/engine/component_ids.h"

#include <bit>

namespace {

// The numbers that are in use, as bits.
class IdSet {
  public:
    void mark(uint32_t id) { words_[id / 64].bits |= uint64_t{1} << id % 64; }
    uint32_t count() {
        uint32_t total = 0;
        for (Word& word : words_) {
            word.before = total;
            total += static_cast<uint32_t>(std::popcount(word.bits));
        }
        return total;
    }
    // With 5, 6 and 130 marked, two bits precede the third word and none in it lies below bit 2,
    // so 130 becomes 2.
    uint32_t rank(uint32_t id) const {
        const Word& word = words_[id / 64];
        return word.before + static_cast<uint32_t>(std::popcount(word.bits & ((uint64_t{1} << id % 64) - 1)));
    }

  private:
    struct Word {
        uint64_t bits = 0;
        uint32_t before = 0;
    };
    std::vector<Word> words_ = std::vector<Word>(kIdLimit / 64);
};

// The cells that a record names, each with how many follow it.
template <class Use>
void forIds(ShaderOpRecord& record, Use use) {
    using enum ShaderOpCode;
    switch (record.code) {
        case kElse:
        case kEndIf:
            return;
        // All four cells from `dest` on are marked, whatever the mask, so that the mask still fits
        // after renumbering.
        case kSample:
            use(record.right, 1);
            use(record.left, 1);
            return use(record.dest, 4);
        case kOutput:
            return use(record.dest, 4);
        case kConst:
        case kCoordX:
        case kCoordY:
            return use(record.dest, 1);
        case kSelect:
            use(record.extra, 1);
            [[fallthrough]];
        default:
            use(record.right, 1);
            use(record.left, 1);
            use(record.dest, 1);
    }
}

}  // namespace

uint32_t compactShaderIds(std::vector<ShaderOpRecord>& records) {
    IdSet ids;
    for (ShaderOpRecord& record : records) {
        forIds(record, [&](uint32_t id, int count) {
            for (int i = 0; i < count; ++i) ids.mark(id + i);
        });
    }
    const uint32_t count = ids.count();
    for (ShaderOpRecord& record : records) {
        forIds(record, [&](uint32_t& id, int) { id = ids.rank(id); });
    }
    return count;
}
