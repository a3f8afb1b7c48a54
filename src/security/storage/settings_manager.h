#pragma once

#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "security/storage/panel_request.h"
#include "security/storage/settings_store.h"

class DisplayObject;

// Decides by the user's settings what movies may do, and shows the settings panel where they leave it open.
//
// The panel is a movie of the player's own in a level above all others. While it shows, it alone has the
// mouse and the keys; at first it takes neither, because they were meant for what was there before. Requests
// wait in a queue; one panel shows at a time.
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
    // `asker`: whose script wants it; null for the user himself. False: they are open already, or he has just
    // closed them.
    bool showSettings(int32_t page, const SecurityContext* asker);
    bool canShowPanel() const { return panelPlace().has_value(); }
    void service();                                           // at each tick of the player
    void takeAnswer(Ork1Atom value);                          // from the panel's movie
    bool isPanelShown() const { return !requests_.empty(); }  // or about to be
    const DisplayObject* panel() const;                       // null: there is none
    void add(std::unique_ptr<PanelRequest> request,
             bool isUrgent);  // an urgent one takes the panel from others

    bool takesInput() const;             // the user has seen the panel by now
    bool takesKeys() const;              // or has opened it himself
    void putOffInput() { seenMs_ = 0; }  // he has pressed something else, or sees it anew
    void placePanel();                   // the stage has moved

    // What the user has refused a site is asked again only while he clicks or presses a key in its movie.
    bool mayAskAbout(PanelRequest::Topic topic, SecurityContext& context);
    using Refusals = std::map<std::pair<PanelRequest::Topic, std::string>, double>;  // and when
    Refusals refusals;

    // --- decisions.cpp
    // Camera and microphone. The answer holds for all movies of the player.
    bool isMuted(SecurityContext* asker, bool mayAsk);
    bool areDevicesAllowed() const { return devices_ == Devices::kAllowed; }
    void recallDevices();                               // what the user wanted to be remembered
    void decideDevices(bool allows);                    // and tells the devices
    bool askAboutDevicesAgain(SecurityContext& asker);  // after a "no"; true: the user is asked

    StorageLimit storageLimit(SecurityContext& context);
    void requestStorage(SecurityContext& context, int64_t neededBytes, uint32_t objectId);
    void askLegacyDomainMatch(SecurityContext& context, const char* source, const char* target);

    bool isTrustedPath(const char* url);

    SettingsStore store;

  private:
    enum class Devices { kUndecided, kAsking, kDenied, kAllowed };
    std::optional<Point> panelPlace() const;  // nothing: it does not fit into the window
    void showPanel(PanelRequest& request);
    void closePanel();
    void letSee();
    const std::vector<std::string>& trustedPaths();
    void followOtherWindows();

    Player& player_;
    std::deque<std::unique_ptr<PanelRequest>> requests_;
    PanelRequest* shown_ = nullptr;
    bool isAnswered_ = false;
    std::optional<Point> place_;  // in the window
    double seenMs_ = 0, lastTick_ = 0;
    Devices devices_ = Devices::kUndecided;
    bool didSiteAllow_ = false;  // at the last tick, its devices
    std::optional<std::vector<std::string>> trustedPaths_;
};

// A site's names for the panel, each on a line: it shows the first for which it has room. `site` may stand
// behind a scheme, as in "https:example.org".
std::string siteNamesForPanel(const std::string& site);
