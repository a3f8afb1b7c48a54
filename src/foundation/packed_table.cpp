#include "foundation/packed_table.h"

#include <algorithm>
#include <cstring>

// Column after column, each as the steps from row to row, in groups: a group is either one step that repeats
// or a list of steps. Its head is twice the number of its steps, and one more if they are the same.
namespace {

constexpr size_t kWord = sizeof(uint32_t);
constexpr size_t kShortestRepeat = 3;  // a shorter one is no smaller than a list that goes on

class Packer {
  public:
    explicit Packer(std::vector<uint8_t>& bytes) : bytes_(bytes) {}

    void addColumn(const uint8_t* at, size_t count, size_t rowSize) {
        steps_.clear();
        uint32_t previous = 0, step = 0;
        size_t same = 0;  // so often has `step` been seen last
        for (size_t i = 0; i < count; ++i, at += rowSize) {
            uint32_t value;
            std::memcpy(&value, at, kWord);
            const uint32_t next = value - previous;
            previous = value;
            if (next == step) {
                ++same;
                continue;
            }
            addSteps(step, same);
            step = next;
            same = 1;
        }
        addSteps(step, same);
        flush();
    }

  private:
    void addSteps(uint32_t step, size_t times) {
        if (times < kShortestRepeat) {
            steps_.insert(steps_.end(), times, step);
            return;
        }
        flush();
        addNumber(times << 1 | 1);
        addStep(step);
    }

    void flush() {
        if (steps_.empty()) return;
        addNumber(steps_.size() << 1);
        for (const uint32_t step : steps_) addStep(step);
        steps_.clear();
    }

    // Small ones of either sign become short.
    void addStep(uint32_t step) { addNumber(step << 1 ^ (step >> 31 ? ~0u : 0)); }

    void addNumber(uint64_t number) {
        for (; number > 0x7F; number >>= 7) bytes_.push_back(uint8_t(number | 0x80));
        bytes_.push_back(uint8_t(number));
    }

    std::vector<uint8_t>& bytes_;
    std::vector<uint32_t> steps_;
};

class Unpacker {
  public:
    explicit Unpacker(const uint8_t* bytes) : at_(bytes) {}

    void readColumn(uint8_t* to, size_t count, size_t rowSize) {
        uint32_t value = 0;
        for (size_t done = 0; done < count;) {
            const uint64_t head = readNumber(), end = done + (head >> 1);
            const bool repeats = head & 1;
            uint32_t step = repeats ? readStep() : 0;
            for (; done < end; ++done, to += rowSize) {
                if (!repeats) step = readStep();
                value += step;
                std::memcpy(to, &value, kWord);
            }
        }
    }

  private:
    uint32_t readStep() {
        const auto number = uint32_t(readNumber());
        return number >> 1 ^ (number & 1 ? ~0u : 0);
    }

    uint64_t readNumber() {
        uint64_t number = *at_ & 0x7F;
        for (int shift = 7; *at_++ & 0x80; shift += 7) number |= uint64_t(*at_ & 0x7F) << shift;
        return number;
    }

    const uint8_t* at_;
};

}  // namespace

void PackedBytes::pack(const void* rows, size_t count, size_t rowSize) {
    std::vector<uint8_t> packed;
    packed.reserve(count * kWord);
    Packer packer(packed);
    for (size_t column = 0; column < rowSize; column += kWord)
        packer.addColumn(static_cast<const uint8_t*>(rows) + column, count, rowSize);
    count_ = uint32_t(count);
    size_ = uint32_t(packed.size());
    bytes_ = std::make_unique_for_overwrite<uint8_t[]>(size_);
    std::ranges::copy(packed, bytes_.get());
}

void PackedBytes::unpack(void* rows, size_t rowSize) const {
    Unpacker unpacker(bytes_.get());
    for (size_t column = 0; column < rowSize; column += kWord)
        unpacker.readColumn(static_cast<uint8_t*>(rows) + column, count_, rowSize);
}
