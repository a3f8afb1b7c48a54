#include "api/display/loading/guests.h"

#include <memory>
#include <vector>

#include "api/display/objects.h"
#include "api/integration/core.h"
#include "memory/marked_last.h"
#include "player/core/player.h"
#include "player/movie/movie_thread.h"

namespace ork2 {
namespace {

// What belongs to a guest leads to its Loader only through these two objects.
struct Guest final : GCMarkedLast {
    explicit Guest(DisplayObject& root)
        : GCMarkedLast({&root, root.timeline->movie}), root(root), movie(root.timeline->movie) {}

    void othersMarked() override {
        const bool isShown = root.parent && GC::isMarked(root.parent);
        isLost = root.ork2Object() && !isShown && !GC::isMarked(root.ork2Object());
    }

    DisplayObject& root;
    const MovieThread* const movie;
    bool isLost = false;
};

struct Guests : ApiService {
    using ApiService::ApiService;
    std::vector<std::unique_ptr<Guest>> all;
};

void end(DisplayObject& root) {
    if (root.parent) root.parent->removeChild(&root, false);
    Member<DisplayObject> alone = &root;
    root.player().displayList.removeNow(&alone);
}

}  // namespace

bool isGuestRoot(const DisplayObject& object) {
    if (!object.hasOwnTimeline() || object.timeline != object.timeline->movie) return false;
    const MovieThread& movie = *object.timeline->movie;
    return movie.contentKind == MovieThread::kMovie && !movie.usesOrk2();
}

void guestArrived(DisplayObject& root) {
    PlayerVmCore::of(root.player()).service<Guests>().all.push_back(std::make_unique<Guest>(root));
}

void endLostGuests(PlayerVmCore& core) {
    if (core.isRunning()) return;
    auto& all = core.service<Guests>().all;
    for (size_t i = 0; i < all.size(); ++i) {
        DisplayObject& root = all[i]->root;
        // Scripts may have unloaded it since, or found its Loader again in a list that does not keep its
        // entries.
        const bool isLost = std::exchange(all[i]->isLost, false) && root.timeline;
        if (isLost && !DisplayObjectObject::of(&root)->isOnStage()) end(root);
        const bool isReplaced = root.timeline && root.timeline != all[i]->movie;
        if (isReplaced) all[i] = std::make_unique<Guest>(root);
    }
    std::erase_if(all, [](const auto& guest) { return !guest->root.timeline; });
}

}  // namespace ork2
