/*
 * Passes the player's calls on to the loads, sockets and file choosers that carry them out.
 */
#include <utility>
#include <vector>

#include "net/io/file_chooser.h"
#include "net/io/network_state.h"
#include "net/io/script_socket.h"
#include "net/io/url_load.h"
#include "player/calls/load.h"
#include "player/calls/network.h"
#include "player/core/player.h"

void load_calls::start(Player& player, std::unique_ptr<UrlRequest> request) {
    UrlLoad::start(player, std::move(request));
}

void network_calls::reportSocketTimeouts(Player& player) {
    if (!player.network) return;
    std::erase_if(player.network->sockets, [](const auto& socket) { return !*socket; });
    // A report may change the list, so the loop walks a copy and tests each socket again.
    for (const auto& socket : std::vector(player.network->sockets)) {
        if (*socket) (*socket)->reportTimeout();
    }
}

void network_calls::serviceFiles(Player& player) {
    FileChooser::serviceAll(player);
}

void network_calls::reset(Player& player) {
    // The pointer is null before the destructor runs, so nothing reached from there finds
    // half-destroyed state.
    delete std::exchange(player.network, nullptr);
}
