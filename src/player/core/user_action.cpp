/*
 * Keeps track of which movies the user's latest clicks and keys were meant for, and grants browser
 * pages, file dialogs and the keyboard by that. A click looks up the content under the pointer and
 * collects the security contexts from there up to the root; a key uses those that have the
 * keyboard. begin() makes this the latest action in player.devices and puts the previous one among
 * the earlier ones. Later requests are compared with these records, and a granted page is marked
 * as taken.
 */
#include "player/core/user_action.h"

#include <algorithm>
#include <utility>

#include "display/display_list.h"
#include "display/display_object.h"
#include "display/hit_test.h"
#include "display/window_pixels.h"
#include "player/core/devices.h"
#include "player/core/input.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "security/context.h"
#include "security/quiet_check.h"

namespace {

// One ancestor with an alpha multiplier of 0 hides all below it. Running past the topmost parent
// means that none was found.
bool isSeen(const DisplayObject* object) {
    while (object && object->ext->colorTransform.alphaMultiplier) object = object->parent;
    return !object;
}

// What the user sees there, unless something else reacts: a button may be invisible.
const DisplayObject* contentAt(Player& player, Point pixels) {
    DisplayList& list = player.displayList;
    const DisplayObject* const target = list.mouseTargetAt(pixels, false);
    const DisplayObject* seen = nullptr;
    HitTest test(list, toSubpixels(list, pixels));
    test.onShape = [&](DisplayObject& object) {
        if (isSeen(&object)) seen = &object;
    };
    test.findShape(*list.stageRoot);
    // Visible content counts if nothing reacts to the mouse there, or if it lies within what
    // reacts. A picture inside a button is thus taken itself, but one beneath an invisible button
    // loses to the button.
    return !target || (seen && seen->isSelfOrDescendantOf(target)) ? seen : target;
}

void begin(Player& player, const MoviesActedOn& movies) {
    UserAction& latest = player.devices.userAction;
    // The smallest value is overwritten: first an entry for the same movies (0), then an unused
    // one (1), then the oldest. Of actions 3 and 5 for other movies, with 4 and 6, number 3 goes.
    const auto order = [&](const UserAction& earlier) {
        return earlier.movies == latest.movies ? 0 : earlier.number + 1;
    };
    // An action whose page is taken has nothing left to give and isn't kept.
    if (!latest.hasPage) *std::ranges::min_element(player.devices.earlierActions, {}, order) = latest;
    // `movies` may refer to the latest action's own set, as for a menu choice; the new value is
    // complete before it is assigned.
    latest = {latest.number + 1, movies, Moment{}};
}

MoviesActedOn withKeyboard(const Player& player) {
    const MoviesActedOn& chosen = player.input.moviesWithKeyboard;
    return chosen ? chosen : MoviesActedOn(player, nullptr);
}

}  // namespace

MoviesActedOn::MoviesActedOn(const Player& player, const DisplayObject* content) {
    // The root comes first, so a long chain of nested movies can't crowd it out.
    add(player.securityContextOfRoot());
    for (; content; content = content->parent) {
        if (const Movie* const movie = content->contentMovie()) add(movie->securityContext);
    }
}

void MoviesActedOn::add(SecurityContext* movie) {
    // Finds the movie itself or the first free place. The array therefore fills from the front
    // without gaps or duplicates, which operator bool relies on; a ninth movie is dropped.
    const auto place = std::ranges::find_if(
        movies_, [movie](const SecurityContext* known) { return !known || known == movie; });
    if (place != movies_.end()) *place = movie;
}

void MoviesActedOn::add(const MoviesActedOn& others) {
    for (SecurityContext* movie : others.movies_) {
        if (movie) add(movie);
    }
}

bool MoviesActedOn::include(const SecurityContext& asker) const {
    return std::ranges::any_of(
        movies_, [&](const SecurityContext* movie) { return movie && asker.isTrustedBy(*movie); });
}

void beginClick(Player& player, Point pixels, bool takesKeyboard) {
    const MoviesActedOn movies(player, contentAt(player, pixels));
    if (takesKeyboard) player.input.moviesWithKeyboard = movies;
    begin(player, movies);
}

void beginKey(Player& player) {
    begin(player, withKeyboard(player));
}

void beginMenuChoice(Player& player) {
    begin(player, player.devices.userAction.movies);
}

void endAction(Player& player) {
    // The number stays, so the count goes on, but with no movies left isFor() fails for every
    // asker except the player itself.
    player.devices.userAction.movies = MoviesActedOn();
}

bool takePageOfAction(Player& player, const SecurityContext& asker) {
    Devices& devices = player.devices;
    const auto take = [&](UserAction& action) {
        // The order matters: a movie without a right to the action must not use up its page. Of
        // those with one, the first gets true and the next false.
        return action.isFor(&asker) && !std::exchange(action.hasPage, true);
    };
    if (devices.recentAction().number && take(devices.userAction)) return true;
    return std::ranges::any_of(devices.earlierActions, [&](UserAction& earlier) {
        return Devices::isRecent(earlier) && take(earlier);
    });
}

bool beginDialog(Player& player, const SecurityContext& asker) {
    auto& dialogs = player.devices.dialogs;
    if (dialogs.isCancelled && !dialogs.actedOn.include(asker)) return false;
    // An open dialog counts as cancelled until endDialog() says otherwise, so a second one is
    // refused meanwhile unless the user acts in the movie that asks.
    dialogs = {.isCancelled = true, .actedOn = {}};
    return true;
}

void endDialog(Player& player, bool isCancelled) {
    player.devices.dialogs = {.isCancelled = isCancelled, .actedOn = {}};
}

void noteUse(Player& player) {
    player.devices.windowIsUsed = true;
    player.devices.dialogs.actedOn.add(player.devices.userAction.movies);
}

bool moveFocusFor(Player& player, SecurityContext* asker, DisplayObject* object) {
    // Also of one that has left the stage: a form that was hidden for a moment comes back, and the user types
    // on.
    const DisplayObject* const field = player.input.focus.object;
    const bool leavesField = field && field != object && field->isTextField();
    const Movie* const owner = leavesField ? field->contentMovie() : nullptr;
    // The player itself (null) may always move the focus. A script is refused before anything has
    // changed.
    if (asker && owner) {
        const QuietCheck quiet(player);
        if (!asker->canAccess(owner->securityContext)) return false;
    }
    // Judged by who had the keyboard before the move. A script without it can move the focus, but
    // the keys go on counting for the movies that had it.
    const bool isTheirs = !asker || withKeyboard(player).include(*asker);
    player.input.focus.isUnseen = object && !object->isSelfOrDescendantOf(player.displayList.stageRoot);
    player.setStageFocus(object, Player::kFocusByScript);
    if (object && isTheirs) player.input.moviesWithKeyboard = MoviesActedOn(player, object);
    return true;
}
