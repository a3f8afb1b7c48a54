/*
 * Moves the player's window into and out of full screen for the user or for the movie, and tells
 * the movie. Both ways in meet in set, which remembers the windowed size, changes the window,
 * passes the new size on and then sends the events. The user's last choice limits what the movie
 * may do.
 */
#include "platform/shell/full_screen.h"

#include <algorithm>
#include <string>
#include <vector>

#include "platform/host/site_name.h"
#include "platform/shell/standalone_player.h"
#include "player/calls/events.h"
#include "player/calls/ork1.h"
#include "player/calls/storage.h"
#include "player/core/playback.h"
#include "player/core/rights.h"
#include "security/asker.h"
#include "vm1/object/ork1_atom.h"

// What fills the screen could look like anything: the user learns which site's it is.
static std::string noticeFor(const SecurityContext* asker) {
    constexpr size_t kMostShown = 60;
    std::string text = "Press Escape to leave full screen";
    if (!isFromNetwork(asker)) return text;
    const std::vector<std::string> names = host::siteNamesToFit(asker->url().host.text());
    const auto fits = [](const std::string& name) { return name.size() <= kMostShown; };
    // The search leaves out the last name, which is the one taken when none fits in 60 bytes. The
    // list must hold at least one.
    return text + "\n" + *std::find_if(names.begin(), names.end() - 1, fits);
}

void FullScreen::set(bool on) {
    constexpr int kNoticeMs = 5000;
    host::Window* const window = player_.window();
    // An open storage panel bars the way in, but not the way out.
    if (!window || isOn_ == on || (on && storage_calls::isPanelShown(player_))) return;
    isOn_ = on;
    // Must be read before the window changes, as leaving restores this size.
    if (on) windowed_ = player_.view();
    const host::Box size = on ? host::screenBox(window) : windowed_;
    host::setFullScreen(window, on);
    keepScreenOn();
    player_.resized(size.w, size.h, false);  // the layer tells only when the desktop decides otherwise
    if (on && !player_.isUsersProgram())
        host::showNotice(window, noticeFor(player_.rights.asker).c_str(), kNoticeMs);
    event_calls::fullScreenChanged(player_);
    const Ork1Atom argument = Ork1Atom::boolean(on);
    ork1_calls::broadcast(player_, "Stage", "onFullScreen", {&argument, 1});
}

void FullScreen::setForUser(bool on) {
    // Once the user has left full screen, the movie cannot go back until he enters it himself.
    windowWanted_ = !on;
    set(on);
}

void FullScreen::setForMovie(bool on) {
    // A movie may always leave.
    if (!on || (!windowWanted_ && player_.mayFillScreen(player_.rights.asker))) set(on);
}

// Whoever watches in full screen touches nothing.
void FullScreen::keepScreenOn() {
    const bool isWatched = player_.window() && isOn_ && player_.isSeen() && !player_.playback.paused;
    // Acts only on a change.
    if (isWatched == awakeScreen_.has_value()) return;
    isWatched ? void(awakeScreen_.emplace()) : awakeScreen_.reset();
}
