#include "foundation/byte_text.h"
#include "foundation/number_text.h"
#include "platform/shell/application.h"
#include "platform/shell/standalone_player.h"

// Commands that movies send to the program around them.

namespace {

struct Command {
    const char* name;
    void (*run)(StandalonePlayer& player, Application& application, const char* arguments);
};

constexpr uint32_t kScaleModeMask = 15, kNoScale = 3;

constexpr Command kCommands[] = {
    {"quit", [](StandalonePlayer&, Application& application, const char*) { application.quit(); }},
    {"fullscreen",
     [](StandalonePlayer& player, Application&, const char* on) {
         player.setFullScreen(equalsNoCase(on, "toggle") ? !player.isFullScreen() : parseBoolString(on));
     }},
    {"trapallkeys", [](StandalonePlayer& player, Application&,
                       const char* on) { player.trapsAllKeys = parseBoolString(on); }},
    {"allowscale",
     [](StandalonePlayer& player, Application&, const char* on) {
         player.stageMode = (player.stageMode & ~kScaleModeMask) | (parseBoolString(on) ? 0 : kNoScale);
         player.recalcLayout();
     }},
    {"showmenu",
     [](StandalonePlayer& player, Application&, const char* on) { player.showMenu = parseBoolString(on); }},
};

}  // namespace

bool StandalonePlayer::handleFSCommand(const char* command, const char* arguments) {
    const char* name = matchPrefixNoCase(command, "FSCommand:");
    for (const Command& known : kCommands) {
        if (!name || !equalsNoCase(name, known.name)) continue;
        known.run(*this, application_, arguments);
        return true;
    }
    return false;
}
