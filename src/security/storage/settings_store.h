#pragma once

#include <map>
#include <string>

#include "memory/collected_list.h"
#include "player/core/player.h"
#include "vm1/object/ork1_object.h"

class Ork1SharedObject;
class SecurityContext;

// How much a site may store.
struct StorageLimit {
    static constexpr int32_t kNever = -1, kUnlimited = -2;

    bool isUnlimited() const { return bytes == kUnlimited; }

    int64_t bytes;
    bool isFinal = false;  // the user does not want to be asked for more
};

// What the user has set, for all sites and for each of them. It lies in stored objects of the player's own,
// which the movie of the settings panel opens, too. Several players share the files: whoever reads a setting
// has what was saved last.
class SettingsStore {
  public:
    explicit SettingsStore(Player& player) : player_(player), kept_(player.gc) {}

    // --- For all sites; what was never set has its default
    Ork1Atom get(const char* key);
    bool isOn(const char* key);
    int32_t number(const char* key);
    std::string text(const char* key);
    void put(const char* key, Ork1Atom value);
    void put(const char* key, const char* text);

    // --- For the site of a movie
    struct Site {
        bool allowsDevices;     // camera and microphone: the latest answer, which ends with its window ...
        bool remembersDevices;  // ... unless the user wants no more questions from such a movie
        StorageLimit limit;
    };
    Site site(SecurityContext& context);
    static std::string nameOf(SecurityContext& context);
    static bool isGenuine(SecurityContext& context);  // nobody else can have sent the movie under that name

  private:
    struct Default {
        const char* key;
        Ork1Atom value;
    };
    Ork1SharedObject& open(const std::string& name);
    Ork1SharedObject& global();
    Ork1SharedObject& ofSite(SecurityContext& context);
    void setMissing(Ork1SharedObject& settings, std::initializer_list<Default> defaults);

    Player& player_;
    std::map<std::string, Ork1SharedObject*> open_;
    CollectedList<Member<Ork1Object>> kept_;  // their script objects
};
