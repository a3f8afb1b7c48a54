#include "debug/profiler/background_file.h"

#include <gtest/gtest.h>

#include <string>

namespace {

// Has room for so many bytes.
class SmallDisk final : public PlatformFileWriter {
  public:
    SmallDisk(std::string& content, size_t room) : content_(content), room_(room) {}
    bool write(const void* data, uint32_t count) override {
        if (content_.size() + count > room_) return false;
        content_.append(static_cast<const char*>(data), count);
        return true;
    }

  private:
    std::string& content_;
    const size_t room_;
};

}  // namespace

// Half a file may be of use, one with a gap is not.
TEST(BackgroundFile, WritesAllInOrderUpToWhatDoesNotFit) {
    constexpr int kPieces = 3000;  // more than may wait at one time
    for (const size_t room : {size_t{1} << 20, size_t{1000}}) {
        std::string content, expected;
        bool isFull = false, isAccepted = true;
        {
            BackgroundFile file(new SmallDisk(content, room));
            std::vector<uint8_t> bytes;
            for (int i = 0; i < kPieces; ++i) {
                const std::string piece = "piece " + std::to_string(i);
                bytes.assign(piece.begin(), piece.end());
                bytes.push_back('?');  // is not part of it
                isAccepted = file.write(bytes, piece.size());
                isFull |= expected.size() + piece.size() > room;
                if (!isFull) expected += piece;
            }
        }
        EXPECT_EQ(content, expected);
        EXPECT_EQ(isAccepted, !isFull);
    }
}
