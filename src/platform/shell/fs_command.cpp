/*
 * Carries out the commands that a movie sends as addresses beginning with "FSCommand:". The name
 * is looked up without regard to letter case in a table of small functions, which act on the
 * player or the application. Starting a program stands outside the table because it alone can
 * report failure for a known command.
 */
#include <string_view>

#include "foundation/strings/byte_text.h"
#include "foundation/strings/number_text.h"
#include "platform/host/file.h"
#include "platform/host/system.h"
#include "platform/shell/application.h"
#include "platform/shell/standalone_player.h"
#include "player/core/stage_view.h"
#include "security/asker.h"

// Commands that movies send to the program around them.

namespace {

struct Command {
    const char* name;
    void (*run)(StandalonePlayer& player, Application& application, const char* arguments);
};

// The lambdas capture nothing, so they convert to the plain function pointers of Command.
constexpr Command kCommands[] = {
    // Other windows are none of a web movie's business.
    {"quit",
     [](StandalonePlayer& player, Application& application, const char*) {
         isFromNetwork(player.securityContextOfRoot()) ? application.close(player) : application.quit();
     }},
    {"fullscreen",
     [](StandalonePlayer& player, Application&, const char* on) {
         // "toggle" turns the present state round. A wish to enter can still be refused by
         // setForMovie.
         player.fullScreen.setForMovie(equalsNoCase(on, "toggle") ? !player.isFullScreen()
                                                                  : parseBoolString(on));
     }},
    {"trapallkeys", [](StandalonePlayer& player, Application&,
                       const char* on) { player.trapsAllKeys = parseBoolString(on); }},
    {"allowscale",
     [](StandalonePlayer& player, Application&, const char* on) {
         player.stageView.stageMode.scale = parseBoolString(on) ? StageMode::kShowAll : StageMode::kNoScale;
         // The new scale mode must be set before the layout is worked out again.
         player.recalcLayout();
     }},
    {"showmenu", [](StandalonePlayer& player, Application&,
                    const char* on) { player.stageView.showMenu = parseBoolString(on); }},
};

// Only programs that were put into the folder "fscommand" beside the player can be started, by their bare
// name.
bool startProgram(std::string_view name) {
    constexpr std::string_view kAllowed = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789._";
    // Neither slash nor blank is in the list, so "tools/run" and "run -x" are both refused.
    if (name.find_first_not_of(kAllowed) != name.npos) return false;
    const std::string path =
        host::existingPath(host::folder(host::Folder::kApplication) + "/fscommand/" + std::string(name));
    // The path is the whole command: no arguments are passed on.
    return !path.empty() && host::launch({path}) != 0;
}

}  // namespace

bool StandalonePlayer::handleFSCommand(const char* command, const char* arguments) {
    const char* name = matchPrefixNoCase(command, "FSCommand:");
    if (!name) return false;
    if (equalsNoCase(name, "exec")) return startProgram(arguments);
    for (const Command& known : kCommands) {
        if (!equalsNoCase(name, known.name)) continue;
        known.run(*this, application_, arguments);
        // True means that the command was known, not that it had an effect.
        return true;
    }
    return false;
}
