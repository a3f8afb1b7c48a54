// Values from anywhere, read by both machines and written again. The first byte chooses: AMF0 or AMF3 for the
// second machine, AMF0 for the first.
#include <span>

#include "api/integration/enter.h"
#include "foundation/player_globals.h"
#include "memory/script_thread.h"
#include "net/amf/ork1_reader.h"
#include "net/amf/ork1_writer.h"
#include "net/amf/ork2_reader.h"
#include "net/amf/ork2_writer.h"
#include "odc/odc.h"
#include "platform/headless/headless.h"
#include "player/core/lifetime.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "security/scoped_context.h"

namespace {

// Typed, externalizable and dynamic objects in the input each find a class under a short alias.
// Parcel reads back what it writes, an object and then a short, and Item's accessor b runs script
// code when that member is used.
constexpr const char* kMovie = R"(#movie 10
class Item { public var a:int; public function get b():* { return a; } public function set b(value:*):void { a = value; } }
class Parcel implements IExternalizable {
  public var content:*;
  public function writeExternal(output:ObjectOutput):void { output.writeObject(content); output.writeShort(1); }
  public function readExternal(input:ObjectInput):void { content = input.readObject(); input.readShort(); }
}
registerClassAlias("It", Item);
registerClassAlias("P", Parcel);
dynamic class Node {}
registerClassAlias("n", Node);
stop();
)";

// The player is built with the address of globals, so globals is declared first and destroyed
// last.
struct Machines {
    Machines() : player(&globals) {
        host::useRealClock(true);
        Movie* const movie = player.openLevel(0);
        const odc::Bytes bytes = odc::buildMovie(kMovie, ".", odc::Language::kOd3).bytes;
        movie->setTotalBytes(int32_t(bytes.size()));
        movie->pushData(reinterpret_cast<const uint8_t*>(bytes.data()), uint32_t(bytes.size()));
        movie->loadComplete(true);
        // The aliases are registered by the movie's own script, so it has to play before the first
        // input is read.
        for (int step = 0; step < 3; ++step) {
            player.lifetime.frameDue = 0;
            player.playFrame();
        }
    }

    PlayerGlobals globals;
    Player player;
};

// The value is written in the encoding it was read in. Both steps share one tryScript, so an error
// thrown while reading skips the writing and goes no further.
void readSecond(Player& player, uint32_t encoding, std::span<const uint8_t> bytes) {
    using namespace ork2;
    PlayerCodeContext* const context = PlayerCodeContext::of(*player.rootMovie);
    enterScripts(PlayerVmCore::of(player), nullptr, context, [&] {
        PlayerToplevel& top = context->toplevel();
        tryScript(top.core(), Catch::kSwallow, [&] {
            const Atom value = Unwound<AmfReader>(top, bytes)->readValue(encoding);
            Unwound<AmfWriter>(top, encoding)->writeValue(value);
        });
    });
}

void readFirst(Player& player, std::span<const uint8_t> bytes) {
    const ExactRights rights(player, player.rootMovie->securityContext);
    Ork1AmfReader reader(*player.ork1, bytes);
    Ork1AmfWriter(*player.ork1).writeValue(reader.readValue());
}

}  // namespace

// A first byte of 5 leaves 2 and picks the first machine; 3 leaves 0 and 4 leaves 1, for encodings
// 0 and 3 of the second.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (!size) return 0;
    runOnScriptThread([&] {
        // Made at the first input and never deleted, so later inputs meet what earlier ones left
        // behind.
        static Machines& machines = *new Machines;
        static int runs = 0;
        const std::span<const uint8_t> bytes(data + 1, size - 1);
        if (data[0] % 3 == 2) {
            readFirst(machines.player, bytes);
        } else {
            readSecond(machines.player, data[0] % 3 ? 3 : 0, bytes);
        }
        // The machines outlive each input, so its garbage is collected here now and then.
        if (++runs % 200 == 0) machines.player.gc->collect();
    });
    return 0;
}
