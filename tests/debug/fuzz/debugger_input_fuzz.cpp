// What a stranger could send in the place of a debugger or of a debug file.
#include "debug/session/debug_information.h"
#include "debug/session/frame_reader.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (!size) return 0;
    const std::span<const uint8_t> bytes(data + 1, size - 1);
    if (data[0] & 1) {
        DebugInformation().read(bytes);
        return 0;
    }
    FrameReader reader;
    const size_t step = data[0] / 2 + 1;  // as the network cuts it
    for (size_t at = 0; at < bytes.size(); at += step) {
        reader.add(bytes.subspan(at, std::min(step, bytes.size() - at)));
        while (reader.next()) {
        }
    }
    return 0;
}
