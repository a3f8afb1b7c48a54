#pragma once

#include <algorithm>
#include <cstdint>
#include <random>
#include <span>
#include <vector>

#include "player/movie/tag_reader.h"
#include "player/movie/tags.h"

// For fuzz targets that play movies: most changes stay within one tag, and the movie around it stays whole.

extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t maxSize);

// The bodies of the tags that `isWanted` takes, up to the reader's end and in the sprites there.
template <class Predicate>
void findTagBodies(TagReader tags, uint8_t* data, Predicate isWanted, std::vector<std::span<uint8_t>>& out) {
    constexpr uint32_t kSpriteHead = 4;
    for (int code; (code = tags.readTagHeader(tags.end)) > kTagEnd; tags.position = tags.tagEnd) {
        TagReader body = tags.tagBody();
        if (code == kTagSprite && body.remaining() > kSpriteHead) {
            body.position += kSpriteHead;
            findTagBodies(body, data, isWanted, out);
        } else if (body.remaining() && isWanted(code)) {
            out.emplace_back(data + body.position, body.remaining());
        }
    }
}

// What LLVMFuzzerCustomMutator returns.
template <class Predicate>
size_t mutateMovie(uint8_t* data, size_t size, size_t maxSize, unsigned seed, Predicate isWanted) {
    constexpr uint32_t kHeader = 8;
    std::minstd_rand random(seed);
    std::vector<std::span<uint8_t>> bodies;
    TagReader tags(data, kHeader, uint32_t(size));
    Rect frame;
    tags.readRect(&frame);
    tags.position += 4;  // frame rate and count
    if (size > kHeader && tags.position < size) findTagBodies(tags, data, isWanted, bodies);
    if (bodies.empty() || random() % 8 == 0) return LLVMFuzzerMutate(data, size, maxSize);
    const std::span<uint8_t> body = bodies[random() % bodies.size()];
    const size_t left = LLVMFuzzerMutate(body.data(), body.size(), body.size());
    std::fill(body.begin() + ptrdiff_t(left), body.end(), 0);  // zeros end lists of actions, for example
    return size;
}
