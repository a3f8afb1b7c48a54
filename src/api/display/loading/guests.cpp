#include "api/display/loading/guests.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "api/display/objects.h"
#include "api/integration/core.h"
#include "display/display_list.h"
#include "memory/marked_last.h"
#include "player/core/collections.h"
#include "player/core/player.h"
#include "player/movie/movie.h"

namespace ork2 {
namespace {

// What belongs to a guest leads to its Loader only through these two objects.
struct Guest final : GCMarkedLast {
    explicit Guest(DisplayObject& root)
        : GCMarkedLast({&root, root.timeline->movie}), root(root), movie(root.timeline->movie) {}

    bool isReached() override {
        const bool isShown = root.parent && GC::isMarked(root.parent);
        isLost = root.ork2Object() && !isShown && !GC::isMarked(root.ork2Object());
        return !isLost;
    }

    DisplayObject& root;
    const Movie* const movie;
    bool isLost = false;
};

struct Guests : ApiService {
    using ApiService::ApiService;
    std::vector<std::unique_ptr<Guest>> all;
    size_t hidden = 0;
    GrowingPause untilCollection;
};

bool isOnStage(const DisplayObject& root) {
    return DisplayObjectObject::of(&root)->isOnStage();
}

// Scripts may drop a hidden one at any time, and nothing else may need a collection then.
void askForHidden(Player& player, Guests& guests) {
    const auto isHidden = [](const auto& guest) { return !isOnStage(guest->root); };
    const auto hidden = size_t(std::ranges::count_if(guests.all, isHidden));
    if (std::exchange(guests.hidden, hidden) != hidden) guests.untilCollection = {};
    if (hidden) collections::askRarely(player, guests.untilCollection);
}

}  // namespace

void endGuest(DisplayObject& root) {
    if (root.parent) root.parent->removeChild(&root, false);
    Member<DisplayObject> alone = &root;
    root.player().displayList.removeNow(&alone);
}

bool isFirstMachinesMovie(const DisplayObject& object) {
    if (!object.hasOwnTimeline() || object.timeline != object.timeline->movie) return false;
    const Movie& movie = *object.timeline->movie;
    return movie.contentKind == Movie::kMovie && !movie.usesOrk2();
}

void guestArrived(DisplayObject& root) {
    PlayerVmCore::of(root.player()).service<Guests>().all.push_back(std::make_unique<Guest>(root));
}

void endLostGuests(PlayerVmCore& core) {
    if (core.isRunning()) return;
    Guests& guests = core.service<Guests>();
    auto& all = guests.all;
    for (size_t i = 0; i < all.size(); ++i) {
        DisplayObject& root = all[i]->root;
        // Scripts may have unloaded it since, or found its Loader again in a list that does not keep its
        // entries.
        const bool isLost = std::exchange(all[i]->isLost, false) && root.timeline;
        if (isLost && !isOnStage(root)) {
            endGuest(root);
            collections::ask(core.player, Collection::kSparing);  // what is around it may bring the next one
        }
        const bool isReplaced = root.timeline && root.timeline != all[i]->movie;
        if (isReplaced) all[i] = std::make_unique<Guest>(root);
    }
    std::erase_if(all, [](const auto& guest) { return !guest->root.timeline; });
    askForHidden(core.player, guests);
}

}  // namespace ork2
