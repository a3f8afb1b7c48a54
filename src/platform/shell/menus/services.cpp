/*
 * Fills the records through which the menus reach printing, the debugger and the settings. Each
 * record is three plain functions that tell whether the command can be used, whether it has a
 * check mark, and what it runs. Nothing is kept here: all answers come from the player at the
 * moment of the call, so a menu has to ask again when it opens.
 */
#include "platform/shell/menus/services.h"

#include "debug/profiler/profiler_output.h"
#include "debug/session/debugger_session.h"
#include "platform/shell/standalone_player.h"
#include "player/core/lifetime.h"
#include "player/core/printing.h"
#include "player/movie/movie.h"
#include "security/storage/storage_state.h"
#include "vm1/object/ork1_object.h"

namespace {

// Needs the root movie's header, and no panel on show yet. showSettings does not ask this again.
bool canShowSettings(StandalonePlayer& player) {
    const SettingsManager& settings = StorageState::of(player).settings;
    return player.rootMovie->headerRead() && settings.canShowPanel() && !settings.isPanelShown();
}

// An enabled profiler output rules the debugger out, even when a session is there.
bool canDebug(StandalonePlayer& player) {
    const bool isProfiled = player.profilerOutput && player.profilerOutput->isEnabled();
    return player.debuggerSession && player.debuggerSession->isEnabled() && !isProfiled;
}

bool isDebugged(StandalonePlayer& player) {
    return player.debuggerSession && player.debuggerSession->isAttached();
}

void toggleDebugger(StandalonePlayer& player) {
    // Asked again because the session may be null, and canDebug covers that.
    if (canDebug(player)) player.debuggerSession->toggle();
}

void showSettings(StandalonePlayer& player) {
    StorageState::of(player).settings.showSettings(SettingsManager::kLastPage, nullptr);
}

}  // namespace

const MenuService printService = {
    [](StandalonePlayer& player) { return !player.lifetime.printing; }, never,
    [](StandalonePlayer& player) { printMovie(player, nullptr, kOfferAllFrames | kAskedByUser); }};
const MenuService debuggerService = {canDebug, isDebugged, toggleDebugger};
const MenuService settingsService = {canShowSettings, never, showSettings};
