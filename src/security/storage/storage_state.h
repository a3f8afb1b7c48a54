#pragma once

#include "security/storage/settings_manager.h"
#include "security/storage/shared_object.h"

// What a player keeps for storage. It goes with the player's movie.
struct StorageState : GCRootRegion {
    static StorageState& of(Player& player);  // made on first use

    explicit StorageState(Player& player) : GCRootRegion(player.gc), objects(player), settings(player) {}

    uint32_t nextObjectId = 1;
    bool hasProductRequest = false;  // one at a time
    SharedObjects objects;
    SettingsManager settings;
};
