#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

// MD5, to compare frames with the sums that other tools print.
class Md5 {
  public:
    void add(const void* data, size_t size);
    std::string hex();  // ends the sum

  private:
    void block(const uint8_t* data);

    uint32_t state[4] = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};
    uint64_t total = 0;
    uint8_t rest[64];
};
