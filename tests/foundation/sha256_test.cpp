/*
 * Compares digests in lower-case hex with known ones, for messages from empty to a million bytes.
 */
#include "foundation/sha256.h"

#include <gtest/gtest.h>

namespace {

TEST(Sha256, GivesThePublishedValues) {
    const std::pair<std::string, const char*> messages[] = {
        {"", "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855"},
        {"abc", "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"},
        {"abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq",
         "248d6a61d20638b8e5c026930c3e6039a33ce45964ff2167f6ecedd419db06c1"},
        {std::string(1000000, 'a'), "cdc76e5c9914fb9281a1c7e284d73e67f1809a48a497200e046d39ccc7112cd0"},
    };
    for (const auto& [message, expected] : messages) {
        std::string digits;
        for (const char byte : Sha256::digest(message).bytes) {
            // Without the cast a byte from 0x80 up could be negative and index before the digits.
            // 0xe3 gives 14 and 3, hence "e3".
            for (const int digit : {uint8_t(byte) >> 4, byte & 15}) digits += "0123456789abcdef"[digit];
        }
        EXPECT_EQ(digits, expected);
    }
}

}  // namespace
