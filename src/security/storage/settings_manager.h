#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "foundation/configuration.h"
#include "security/storage/panel_request.h"
#include "security/storage/settings_store.h"

class DisplayObject;

// Decides by the user's settings what movies may do, and shows the settings panel where they leave it open.
//
// The panel is a movie of the player's own in a level above all others. While it shows, it alone has the
// mouse and the keys. Requests wait in a queue; one panel shows at a time.
class SettingsManager {
  public:
    explicit SettingsManager(Player& player) : store(player), player_(player) {}

    // --- settings_manager.cpp: the panel
    enum Page {
        kPrivacy = 0,
        kStorage = 1,
        kMicrophone = 2,
        kCamera = 3,
        kSettingsSite = 4,
        kDisplay = 5,
        kLastPage = -1
    };
    bool showSettings(int32_t page);  // false: they are open already
    bool canShowPanel() const { return panelPlace().has_value(); }
    void service();                                           // at each tick of the player
    void takeAnswer(Ork1Atom value);                          // from the panel's movie
    bool isPanelShown() const { return !requests_.empty(); }  // or about to be
    const DisplayObject* panel() const;                       // null: there is none
    void add(std::unique_ptr<PanelRequest> request,
             bool isUrgent);  // an urgent one takes the panel from others

    // --- decisions.cpp
    // Camera and microphone. The answer holds for all movies of the player.
    bool isMuted(SecurityContext* requester, bool mayAsk);
    bool areDevicesAllowed() const { return devices_ == Devices::kAllowed; }
    void decideDevices(bool allows);                        // and tells the devices
    bool askAboutDevicesAgain(SecurityContext& requester);  // after a "no"; true: the user is asked

    StorageLimit storageLimit(SecurityContext& context);
    void requestStorage(SecurityContext& context, int64_t neededBytes, uint32_t objectId);
    void askLegacyDomainMatch(SecurityContext& context, const char* source, const char* target);

    bool isTrustedPath(const char* url);
    Configuration::Answer localCrossDomainDecision();

    SettingsStore store;

  private:
    enum class Devices { kUndecided, kAsking, kDenied, kAllowed };
    struct Trust {
        std::vector<std::string> paths;
        Configuration::Answer localCrossDomain;
    };

    std::optional<Point> panelPlace() const;  // nothing: it does not fit into the window
    void showPanel(PanelRequest& request);
    void closePanel();
    void placePanel();
    const Trust& trust();

    Player& player_;
    std::deque<std::unique_ptr<PanelRequest>> requests_;
    PanelRequest* shown_ = nullptr;
    bool isAnswered_ = false;
    Devices devices_ = Devices::kUndecided;
    std::optional<Trust> trust_;
};
