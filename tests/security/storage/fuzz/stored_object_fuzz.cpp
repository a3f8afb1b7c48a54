// Any bytes as the file of a stored object: a movie opens it, changes what lies in it and saves it again.
#include <cstdint>
#include <cstdlib>
#include <memory>

#include "foundation/player_globals.h"
#include "memory/script_thread.h"
#include "platform/shell/file_system.h"
#include "player/core/player.h"
#include "security/scoped_context.h"
#include "security/security_manager.h"
#include "security/storage/storage_state.h"
#include "vm1/builtins/net/shared_object.h"
#include "vm1/ork1_machine.h"

namespace {

// A new player for each input, so that nothing of one stored object is left for the next. Globals
// and files are kept, as they are needed unchanged.
void openObject(std::span<const uint8_t> bytes) {
    static PlatformFileSystem files;
    static PlayerGlobals globals;
    // The comma expression runs init() once, at the first call, and then yields true.
    static const bool isReady = (globals.init(files), true);
    if (!isReady) return;

    Player player(&globals);
    Url url;
    url.set("http://a.test/m.zmv");
    SecurityContext& context =
        *player.securityManager->contextForMovie(url, 8, false, SecurityManager::kNoSandbox);
    const ExactRights rights(player, &context);
    // The file must lie exactly where open() will look for it: in the folder of the site, then the
    // path of the movie, then the name x. Elsewhere the input would go unread.
    const std::string folder = siteFolders(globals, "a.test").current.front();
    if (!writeStoredFile(folder + "/m.zmv/x.sol", bytes)) std::abort();

    Ork1Object* const object = player.ork1->newObject();
    SharedObjects& objects = StorageState::of(player).objects;
    if (!objects.open(*gcNew<Ork1SharedObject>(player.gc, 0, *object, context), {.name = "x"})) std::abort();
    SharedObject& opened = *objects.all()[0];
    opened.size();
    const Ork1Object& data = static_cast<Ork1SharedObject&>(opened).data();
    // Changes whatever objects the bytes have produced, so that flush() has to write something
    // different from what was read.
    for (uint32_t i = 0; i < data.count; ++i) {
        const Ork1Atom value = data.records[i].value;
        if (value.isObject()) value.object()->setNumberMemberByName("n", 1);
    }
    opened.flush(false, 1);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    runOnScriptThread([&] { openObject({data, size}); });
    return 0;
}
