#pragma once

#include "foundation/configuration.h"

class Player;
class SecurityContext;

// What only the user can allow. The settings manager, which keeps the answers and asks for new ones, fills in
// the hooks; where nobody can be asked, the answer is no.
struct SettingsHooks {
    bool (*isTrustedPath)(Player& player, const char* url) = nullptr;
    Configuration::Answer (*localCrossDomainDecision)(Player& player) = nullptr;
    void (*proposeTrustedPath)(Player& player, const char* path) = nullptr;  // the settings page offers it
    // Answers through DomainRecord::decide() of the context's record, now or later.
    void (*askLegacyDomainMatch)(Player& player, SecurityContext& context, const char* source,
                                 const char* target) = nullptr;
    bool (*checkDevicePrivacy)(Player& player, SecurityContext* context, bool mayAsk) = nullptr;
};
inline SettingsHooks settingsHooks;

inline bool isTrustedPath(Player& player, const char* url) {
    return settingsHooks.isTrustedPath && settingsHooks.isTrustedPath(player, url);
}

// May local movies that are older than the sandboxes do everything?
inline Configuration::Answer localCrossDomainDecision(Player& player) {
    return settingsHooks.localCrossDomainDecision ? settingsHooks.localCrossDomainDecision(player)
                                                  : Configuration::ask;
}

// True: camera and microphone are muted for the movie.
inline bool checkDevicePrivacy(Player& player, SecurityContext* context, bool mayAsk) {
    return !settingsHooks.checkDevicePrivacy || settingsHooks.checkDevicePrivacy(player, context, mayAsk);
}
