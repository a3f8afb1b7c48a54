#pragma once

#include <string>

class Player;
class SecurityContext;

// What only the user can allow. The settings manager (security/storage/) keeps the answers, and asks for
// those that are missing; where nobody can be asked, the answer is no.

bool isTrustedPath(Player& player, const char* url);

// Answers through DomainRecord::decide() of the context's record, now or later.
void askLegacyDomainMatch(Player& player, SecurityContext& context, const char* source, const char* target);

// Camera and microphone, for the movie. A change reaches the devices through CameraList::privacyChanged() and
// MicrophoneList::privacyChanged().
bool areDevicesMuted(Player& player, SecurityContext* context, bool mayAsk);

struct MicrophoneSettings {
    int32_t gain;
    bool suppressesEcho;
    std::string device;  // name of the default one; empty: the system's
};
MicrophoneSettings microphoneSettings(Player& player);

std::string defaultCamera(Player& player);  // its name; empty: none has been chosen yet
void setDefaultCamera(Player& player, const std::string& name);

// How much of the signed components of movies may be kept; -1: the player decides.
int32_t componentCacheKilobytes(Player& player);
