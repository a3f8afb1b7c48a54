/*
 * Finds the end of a NAL payload by its last 1 bit.
 */
#include "media/h264/bits.h"

size_t h264PayloadBits(const uint8_t* data, size_t size) {
    while (size && !data[size - 1]) size--;
    // The bytes 0x80 0x00 give 8 - 7 = 1 bit.
    return size ? size * 8 - size_t(__builtin_ctz(data[size - 1])) : 0;
}
