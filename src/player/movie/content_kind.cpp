/*
 * Tells movies and images apart by their first bytes alone.
 */
#include "player/movie/content_kind.h"

#include <cstring>

// Setting bit 0x20 makes both cases of a letter equal: 'M', 0x4D, becomes 'm', 0x6D.
static bool hasSignature(const uint8_t* data, char first) {
    return (data[0] | 0x20) == first && (data[1] | 0x20) == 'm' && (data[2] | 0x20) == 'z';
}

bool isCompressedMovie(const uint8_t* data) {
    return hasSignature(data, 'c');
}

Movie::ContentKind contentKindOf(const uint8_t* data, uint32_t count) {
    auto begins = [&](const char* text, uint32_t length) {
        return count >= length && std::memcmp(data, text, length) == 0;
    };
    // hasSignature reads three bytes without asking, so the count has to be tested first.
    if (count >= 3 && (hasSignature(data, 'v') || isCompressedMovie(data))) return Movie::kMovie;
    if (begins("\xFF\xD8", 2)) return Movie::kJpeg;
    if (begins("\x89PNG\r\n\x1A\n", 8)) return Movie::kPng;
    if (begins("GIF87a", 6) || begins("GIF89a", 6)) return Movie::kGif;
    return Movie::kNothing;
}
