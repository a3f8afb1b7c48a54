/*
 * Opens the input as a container while it is still growing, then reads and seeks in it after each
 * half. A container that opens on the first half is kept for the second, so resuming after a lack
 * of data is tried as well. A request for more data after the last byte aborts the run.
 */
#include <cstdlib>

#include "media/pipeline/container/container.h"

// An MP4 or ZMS file, of which first one half arrives. Once it is whole nothing may wait for more.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    constexpr int kMessagesAtOnce = 300;
    // Options come from the size, so that every byte of the input stays part of the file.
    const Container::Options options{.amf3Data = bool(size & 1), .waitsAtTheEnd = bool(size & 2)};
    MediaMemorySource source;
    source.declareLength(size);
    std::unique_ptr<Container> container;
    for (const std::span half : {std::span(data, size / 2), std::span(data + size / 2, data + size)}) {
        source.append(half);
        const bool isWhole = source.size() == size;
        Container::Opening opening = Container::Opening::kOpen;
        if (!container) container = Container::open(source, options, opening);
        if (isWhole && opening == Container::Opening::kNeedsData) std::abort();
        // Forward, back to the start, far past any likely end, and back again.
        for (const int32_t time : {500, 0, INT32_MAX, 40}) {
            if (!container) break;
            MediaMessage message;
            Container::Reading reading = Container::Reading::kMessage;
            for (int i = 0; i < kMessagesAtOnce && reading == Container::Reading::kMessage; ++i)
                reading = container->next(message);
            const bool waits = container->seek(time) == Container::Seeking::kNeedsData;
            if (isWhole && (waits || reading == Container::Reading::kNeedsData)) std::abort();
            container->validSeekTime();
        }
    }
    return 0;
}
