#include "foundation/packed_table.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <span>

// For some rows at once column after column, each as the steps from row to row, in groups: a group is either
// one step that repeats or a list of steps. Its head is twice the number of its steps, and one more if they
// are the same.
namespace {

constexpr size_t kWord = sizeof(uint32_t);
constexpr size_t kRowsAtOnce = 1024;   // which the processor's cache holds for all columns
constexpr size_t kShortestRepeat = 3;  // a shorter one is no smaller than a list that goes on

class Packer {
  public:
    void addColumn(const uint8_t* at, size_t count, size_t distance) {
        // However long its numbers are, the column fits.
        const size_t most = size_ + (count + 1) * kLongestNumber;
        if (bytes_.size() < most) bytes_.resize(2 * most);
        uint32_t previous = 0, step = 0;
        size_t same = 0;  // so often has `step` been seen last
        for (size_t i = 0; i < count; ++i, at += distance) {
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

    std::vector<uint8_t> bytes_;
    size_t size_ = 0;
    std::array<uint32_t, kRowsAtOnce> steps_;  // the first `listed_`: of a list that goes on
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
    Packer packer;
    const auto* const bytes = static_cast<const uint8_t*>(rows);
    for (size_t row = 0; row < count; row += kRowsAtOnce)
        for (size_t column = 0; column < rowSize; column += kWord)
            packer.addColumn(bytes + row * distance + column, std::min(kRowsAtOnce, count - row), distance);
    count_ = uint32_t(count);
    size_ = uint32_t(packer.bytes().size());
    bytes_ = std::make_unique_for_overwrite<uint8_t[]>(size_);
    std::ranges::copy(packer.bytes(), bytes_.get());
}

void PackedBytes::unpack(void* rows, size_t rowSize, size_t distance) const {
    Unpacker unpacker(bytes_.get());
    auto* const bytes = static_cast<uint8_t*>(rows);
    for (size_t row = 0; row < count_; row += kRowsAtOnce)
        for (size_t column = 0; column < rowSize; column += kWord)
            unpacker.readColumn(bytes + row * distance + column, std::min(kRowsAtOnce, count_ - row),
                                distance);
}
