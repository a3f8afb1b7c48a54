/*
 * Opens the settings panel for a movie, passes on the answer that the panel's movie brings back,
 * and opens the help page in a window. The state lies in the SettingsManager of the player's
 * StorageState; the functions here check the caller, convert arguments and forward them. A request
 * for the panel reports whether something was shown, while an answer or a call for help from a
 * movie that isn't the player's own is dropped silently.
 */
#include "foundation/player_globals.h"
#include "security/scoped_context.h"
#include "security/storage/storage_state.h"
#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"

// System.showSettings, and what the movie of the settings panel calls.
namespace {

SettingsManager& settingsOf(const Ork1NativeCall& call) {
    return StorageState::of(call.player).settings;
}

void showSettings(Ork1NativeCall& call) {
    constexpr int32_t kAskAboutDevices = -2, kNothing = 6;
    const int32_t page =
        call.argumentCount ? call.machine().toInt32(call.arguments[0]) : int32_t(SettingsManager::kLastPage);
    SecurityContext* const caller = call.asker();
    bool isShown = false;
    // The question about devices needs a caller to ask for; without one the result is false.
    if (page == kAskAboutDevices) {
        isShown = caller && settingsOf(call).askAboutDevicesAgain(*caller);
    } else if (page != kNothing) {
        // Pages above 6 become kLastPage, so 9 and 100 do the same. Page 6 never gets here and
        // gives false.
        isShown = settingsOf(call).showSettings(page > kNothing ? int32_t(SettingsManager::kLastPage) : page,
                                                caller);
    }
    call.result = Ork1Atom::boolean(isShown);
}

// A movie must not answer its own question.
void answer(Ork1NativeCall& call) {
    if (call.isByPlayersOwn() && call.argumentCount) settingsOf(call).takeAnswer(call.arguments[0]);
}

void showHelp(Ork1NativeCall& call) {
    if (!call.isByPlayersOwn() || call.argumentCount != 2) return;
    const OwnedText page = call.machine().toCString(call.arguments[0]);
    const OwnedText language = call.machine().toCString(call.arguments[1]);
    const std::string address = call.player.globals->settingsSiteUrl +
                                "/bin/veduzizuv.cgi?panel=" + page.get() + "&lang=" + language.get();
    call.player.openUrlInWindow(address.c_str(), "_blank");
}

constexpr Ork1NativeMethod kMethods[] = {{0, showSettings}, {98, answer}, {99, showHelp}};

}  // namespace

const Ork1NativeClass settingsPanelClass{2107, kMethods};
