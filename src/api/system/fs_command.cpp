#include "api/integration/toplevel.h"
#include "api/system/fs_command.natives.h"
#include "player/core/player.h"
#include "player/core/url_request.h"
#include "security/asker.h"
#include "vm2/exec/exception.h"

namespace ork2 {

// It waits in the player's requests, as that of the first machine does: "quit" must not end a running
// script's player.
void FsCommandNatives::fscommand(NativeCall& call, ScriptObject*, String* command, String* args) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(command, "command");
    SecurityContext& caller = askerOf(call);
    Unwound<std::string> name(command->toUTF8());
    if (!mayCommand(top.player(), &caller, name->c_str()))
        top.throwSecurityError(ErrorId::kSandboxFsCommand, urlOf(caller), "<unknown>", "never");
    auto* request = new UrlRequest(top.player(), &caller);
    request->url.assign(("FSCommand:" + *name).c_str());
    request->target.assign(args ? args->toUTF8().c_str() : "");
    top.player().submitRequest(request);
}

}  // namespace ork2
