#pragma once

#include <string>
#include <vector>

#include "api/integration/code_context.h"
#include "api/integration/core.h"
#include "memory/collected_list.h"

namespace ork2 {

// What scripts of a player have to do with the clipboard. The data that they have put there outlive the
// player.
class ClipboardAccess final : public ApiService {
  public:
    explicit ClipboardAccess(PlayerVmCore& core);
    ~ClipboardAccess() override;  // what has not been rendered stays empty

    void renderLater(const std::string& type, ScriptObject& function, PlayerCodeContext& asking);
    void render(const std::string& type);

    bool mayRead = false;  // the user is pasting

  private:
    struct Renderer {
        Member<ScriptObject> function;
        Member<PlayerCodeContext> context;  // of the code that has handed it over
    };
    std::vector<std::string> types_;
    CollectedList<Renderer> renderers_;  // for `types_`
};

}  // namespace ork2
