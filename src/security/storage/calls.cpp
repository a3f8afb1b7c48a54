/*
 * Joins the player to its storage state, which holds the stored objects and the user's settings.
 * The state is made when something first needs it; the calls for the stage leave it unmade and
 * answer false or null without it. Questions about the rights of movies go through a check that
 * the settings can still be used, and fall back to a refusal or a neutral value. The names and
 * levels of devices are read straight from the store.
 */
#include <utility>

#include "player/calls/storage.h"
#include "player/core/lifetime.h"
#include "security/settings.h"
#include "security/storage/storage_state.h"

StorageState& StorageState::of(Player& player) {
    // The player holds the state by a bare pointer; reset() below is what deletes it.
    if (!player.storage) player.storage = new StorageState(player);
    return *player.storage;
}

// Settings are values of the first machine. Null: the player has none, or its end has begun and they are
// saved.
static SettingsManager* settingsOf(Player& player) {
    return player.ork1 && !player.lifetime.closing ? &StorageState::of(player).settings : nullptr;
}

// --- For the stage

void storage_calls::serviceSettings(Player& player) {
    if (player.storage) player.storage->settings.service();
}

void storage_calls::serviceObjects(Player& player) {
    if (player.storage) player.storage->objects.service();
}

void storage_calls::reset(Player& player) {
    if (!player.storage) return;
    // Saving must come first, since the objects go with the state that is deleted below.
    player.storage->objects.saveAll();
    // A movie that loads itself anew must not make the player forget what the user has refused it.
    SettingsManager::Refusals refusals = std::move(player.storage->settings.refusals);
    // The pointer is null before the destructor runs, so the calls here that test it find no
    // half-destroyed state.
    delete std::exchange(player.storage, nullptr);
    // A new state is made only if there are refusals to carry over. Otherwise the pointer stays
    // null until the next use.
    if (!player.lifetime.closing && !refusals.empty())
        StorageState::of(player).settings.refusals = std::move(refusals);
}

const DisplayObject* storage_calls::panel(const Player& player) {
    return player.storage ? player.storage->settings.panel() : nullptr;
}

bool storage_calls::panelTakesInput(const Player& player) {
    return player.storage && player.storage->settings.takesInput();
}

bool storage_calls::panelTakesKeys(const Player& player) {
    return player.storage && player.storage->settings.takesKeys();
}

void storage_calls::putOffPanel(Player& player) {
    if (player.storage) player.storage->settings.putOffInput();
}

void storage_calls::placePanel(Player& player) {
    if (player.storage) player.storage->settings.placePanel();
}

bool storage_calls::isPanelShown(const Player& player) {
    return player.storage && player.storage->settings.isPanelShown();
}

// --- For the rights of movies

bool isTrustedPath(Player& player, const char* url) {
    SettingsManager* const settings = settingsOf(player);
    return settings && settings->isTrustedPath(url);
}

void askLegacyDomainMatch(Player& player, SecurityContext& context, const char* source, const char* target) {
    SettingsManager* const settings = settingsOf(player);
    // The record gets its decision even here; whoever waits for it is not left without an answer.
    if (!settings) return context.domainRecord()->decide(false);
    settings->askLegacyDomainMatch(context, source, target);
}

bool areDevicesMuted(Player& player, SecurityContext* context, bool mayAsk) {
    SettingsManager* const settings = settingsOf(player);
    // Without settings the devices count as muted, as nobody could have allowed them.
    return !settings || settings->isMuted(context, mayAsk);
}

MicrophoneSettings microphoneSettings(Player& player) {
    SettingsStore& store = StorageState::of(player).settings.store;
    return {store.number("gain"), store.isOn("echosuppression"), store.text("defaultmicrophone")};
}

std::string defaultCamera(Player& player) {
    return StorageState::of(player).settings.store.text("defaultcamera");
}

void setDefaultCamera(Player& player, const std::string& name) {
    StorageState::of(player).settings.store.put("defaultcamera", name.c_str());
}

int32_t componentCacheKilobytes(Player& player) {
    SettingsManager* const settings = settingsOf(player);
    return settings ? settings->store.number("secureCrossDomainCacheSize") : -1;
}
