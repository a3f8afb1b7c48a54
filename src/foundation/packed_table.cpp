#include "foundation/packed_table.h"

#include <algorithm>
#include <cstring>
#include <span>

// Column after column, each as the steps from row to row, in groups: a group is either one step that repeats
// or a list of steps. Its head is twice the number of its steps, and one more if they are the same.
namespace {

constexpr size_t kWord = sizeof(uint32_t);
constexpr size_t kShortestRepeat = 3;  // a shorter one is no smaller than a list that goes on

class Packer {
  public:
    explicit Packer(size_t count) : count_(count), steps_(count) {}

    void addColumn(const uint8_t* at, size_t distance) {
        // However long its numbers are, the column fits.
        bytes_.resize(size_ + (count_ + 1) * kLongestNumber);
        uint32_t previous = 0, step = 0;
        size_t same = 0;  // so often has `step` been seen last
        for (size_t i = 0; i < count_; ++i, at += distance) {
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

    std::span<const uint8_t> bytes() const { return {bytes_.data(), size_}; }

  private:
    static constexpr size_t kLongestNumber = 5;

    void addSteps(uint32_t step, size_t times) {
        if (times < kShortestRepeat) {
            while (times-- > 0) steps_[listed_++] = step;
            return;
        }
        flush();
        addNumber(uint32_t(times << 1 | 1));
        addStep(step);
    }

    void flush() {
        if (listed_ == 0) return;
        addNumber(uint32_t(listed_ << 1));
        for (size_t i = 0; i < listed_; ++i) addStep(steps_[i]);
        listed_ = 0;
    }

    // Small ones of either sign become short.
    void addStep(uint32_t step) { addNumber(step << 1 ^ (step >> 31 ? ~0u : 0)); }

    void addNumber(uint32_t number) {
        for (; number > 0x7F; number >>= 7) bytes_[size_++] = uint8_t(number | 0x80);
        bytes_[size_++] = uint8_t(number);
    }

    const size_t count_;
    std::vector<uint8_t> bytes_;
    size_t size_ = 0;
    std::vector<uint32_t> steps_;  // the first `listed_`: of a list that goes on
    size_t listed_ = 0;
};

class Unpacker {
  public:
    explicit Unpacker(const uint8_t* bytes) : at_(bytes) {}

    void readColumn(uint8_t* to, size_t count, size_t distance) {
        uint32_t value = 0;
        for (size_t done = 0; done < count;) {
            const uint32_t head = readNumber();
            const size_t end = done + (head >> 1);
            const bool repeats = head & 1;
            uint32_t step = repeats ? readStep() : 0;
            for (; done < end; ++done, to += distance) {
                if (!repeats) step = readStep();
                value += step;
                std::memcpy(to, &value, kWord);
            }
        }
    }

  private:
    uint32_t readStep() {
        const uint32_t number = readNumber();
        return number >> 1 ^ (number & 1 ? ~0u : 0);
    }

    uint32_t readNumber() {
        uint32_t number = *at_ & 0x7F;
        for (int shift = 7; *at_++ & 0x80; shift += 7) number |= uint32_t(*at_ & 0x7F) << shift;
        return number;
    }

    const uint8_t* at_;
};

}  // namespace

void PackedBytes::pack(const void* rows, size_t count, size_t rowSize, size_t distance) {
    Packer packer(count);
    for (size_t column = 0; column < rowSize; column += kWord)
        packer.addColumn(static_cast<const uint8_t*>(rows) + column, distance);
    count_ = uint32_t(count);
    size_ = uint32_t(packer.bytes().size());
    bytes_ = std::make_unique_for_overwrite<uint8_t[]>(size_);
    std::ranges::copy(packer.bytes(), bytes_.get());
}

void PackedBytes::unpack(void* rows, size_t rowSize, size_t distance) const {
    Unpacker unpacker(bytes_.get());
    for (size_t column = 0; column < rowSize; column += kWord)
        unpacker.readColumn(static_cast<uint8_t*>(rows) + column, count_, distance);
}
