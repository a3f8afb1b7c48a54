// Movies with scripts, played for some frames. Most mutations change the code of one script and leave the
// movie around it whole.
#include <algorithm>
#include <cstdint>
#include <cstring>
#include <vector>

#include "bitmap/cache/cached_picture.h"
#include "foundation/player_globals.h"
#include "media/sound/mixer/media_state.h"
#include "memory/script_thread.h"
#include "platform/headless/headless.h"
#include "platform/shell/file_system.h"
#include "player/core/player.h"
#include "player/movie/movie_thread.h"
#include "player/movie/tags.h"
#include "vm1/ork1_machine.h"

extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t maxSize);

namespace {

constexpr uint32_t kHeader = 8;

void playMovie(const uint8_t* data, uint32_t size) {
    static PlatformFileSystem files;  // for stored objects
    static PlayerGlobals globals;
    static const bool isReady = (globals.init(files), true);
    if (!isReady) return;
    Player player(&globals);
    MovieThread* movie = player.openLevel(0);
    player.scriptTimeout = -1;  // the first look at the clock ends the scripts, which is after 8192 actions
    player.ork1->actionTicks = 0xE000;
    movie->setTotalBytes(int32_t(size));
    movie->pushData(data, size);
    movie->loadComplete(true);
    for (int step = 0; step < 4; ++step) {
        player.ork1->actionTicks = 0xE000;
        player.frameDue = 0;
        player.mouseMove(50, 40);
        step % 2 ? player.mouseUp(50, 40) : player.mouseDown(50, 40);
        player.playFrame();
    }
}

struct Stretch {
    uint32_t start, length;
};

// Where the code lies in the tags up to `end`. Code of clip events is left to the other mutations.
void findScripts(TagReader tags, std::vector<Stretch>* out) {
    for (int code; (code = tags.readTagHeader(tags.end)) > kTagEnd; tags.position = tags.tagEnd) {
        TagReader body = tags.tagBody();
        if (code == kTagSprite && body.remaining() > 4) {
            body.position += 4;
            findScripts(body, out);
        } else if (code == kTagDoAction && body.remaining()) {
            out->push_back({body.position, body.remaining()});
        }
    }
}

}  // namespace

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t maxSize, unsigned seed) {
    std::vector<Stretch> scripts;
    TagReader tags(data, kHeader, uint32_t(size));
    Rect frame;
    tags.readRect(&frame);
    tags.position += 4;  // frame rate and count
    if (size > kHeader && tags.position < size) findScripts(tags, &scripts);
    if (scripts.empty() || seed % 8 == 0) return LLVMFuzzerMutate(data, size, maxSize);
    const Stretch script = scripts[seed / 8 % scripts.size()];
    std::vector<uint8_t> code(data + script.start, data + script.start + script.length);
    code.resize(LLVMFuzzerMutate(code.data(), code.size(), code.size()));
    code.resize(script.length);  // a shorter one ends with zeros, which end the list
    std::copy(code.begin(), code.end(), data + script.start);
    return size;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    host::useRealClock(true);
    if (size) runOnScriptThread([=] { playMovie(data, uint32_t(size)); });
    return 0;
}
