/*
 * Writes 3000 pieces of 300 bytes through a PagedFile, once onto a disk with twice the room needed
 * and once with half. What arrives must be exactly the beginning of what was given, and the last
 * write must report whether the disk has filled up. The file's scope ends before the content is
 * compared.
 */
#include "debug/profiler/paged_file.h"

#include <gtest/gtest.h>

#include <string>

namespace {

// Has room for so many bytes.
class SmallDisk final : public PlatformFileWriter {
  public:
    SmallDisk(std::string& content, size_t room) : content_(content), room_(room) {}
    bool write(const void* data, uint32_t count) override {
        // Takes as much as still fits, so content_ never outgrows room_ and the subtraction cannot
        // wrap. Filling the last byte already counts as failure.
        content_.append(static_cast<const char*>(data), std::min<size_t>(count, room_ - content_.size()));
        return content_.size() < room_;
    }

  private:
    std::string& content_;
    const size_t room_;
};

}  // namespace

// Half a file may be of use, one with a gap is not.
TEST(PagedFile, WritesAllInOrderUpToWhatDoesNotFit) {
    constexpr size_t kPieces = 3000, kSize = 300;
    for (const size_t room : {2 * kPieces * kSize, kPieces * kSize / 2}) {
        std::string content, given;
        bool isAccepted = true;
        {
            PagedFile file(new SmallDisk(content, room));
            for (size_t i = 0; i < kPieces; ++i) {
                std::string piece = "piece " + std::to_string(i);
                piece.resize(kSize, '.');
                isAccepted = file.write({reinterpret_cast<const uint8_t*>(piece.data()), piece.size()});
                given += piece;
            }
        }
        EXPECT_TRUE(content == given.substr(0, room));
        EXPECT_EQ(isAccepted, room > given.size());
    }
}
