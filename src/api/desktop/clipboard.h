#pragma once

#include <string>
#include <vector>

#include "api/integration/core.h"
#include "memory/collected_list.h"

namespace ork2 {

// What scripts of a player have to do with the clipboard. The data that they have put there outlive the
// player.
class ClipboardAccess final : public ApiService {
  public:
    explicit ClipboardAccess(PlayerVmCore& core);
    ~ClipboardAccess() override;  // what has not been rendered stays empty

    void renderLater(const std::string& type, ScriptObject* function);
    void render(const std::string& type);

    bool mayRead = false;  // the user is pasting

  private:
    std::vector<std::string> types_;
    CollectedList<Member<ScriptObject>> functions_;  // for `types_`
};

}  // namespace ork2
