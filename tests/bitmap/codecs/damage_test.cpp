/*
 * Cuts each sample picture at every length and flips one bit in every byte, requiring of each
 * small enough result either no pixels at all or exactly the area its header announces.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "tests/bitmap/codecs/decoded.h"

// Above all for the sanitizers.
TEST(Images, DamagedFilesGiveAPictureOfTheirSizeOrNone) {
    int pictures = 0;
    auto check = [&](const Bytes& file) {
        const ImageSize size = imageSize(file);
        const size_t area = size.width * size.height;
        if (area > 1 << 16) return;
        // Odd lengths get strength 256 and even ones 0, so cutting byte by byte alternates between
        // both.
        const size_t count = decoded(file, {.deblocking = uint32_t(file.size() % 2 * 256)}).size();
        ASSERT_TRUE(count == 0 || count == area);
        pictures += count > 0;
    };
    for (const auto& entry : std::filesystem::directory_iterator(PICTURES)) {
        std::ifstream in(entry.path(), std::ios::binary);
        const Bytes file(std::istreambuf_iterator<char>(in), {});
        for (size_t i = 0; i < file.size(); ++i) {
            check({file.begin(), file.begin() + i});
            Bytes changed = file;
            changed[i] ^= 1 << i % 8;
            check(changed);
        }
    }
    EXPECT_GT(pictures, 100);
}
