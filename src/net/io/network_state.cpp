/*
 * Makes a player's network record on first use and, when that goes, ends the sockets and choosers
 * still at work.
 */
#include "net/io/network_state.h"

#include "net/io/file_chooser.h"
#include "net/io/script_socket.h"
#include "player/core/player.h"

NetworkState& NetworkState::of(Player& player) {
    if (!player.network) player.network = new NetworkState;
    return *player.network;
}

NetworkState::~NetworkState() {
    for (const auto& socket : sockets) {
        // close() empties the inner pointer, so an ended socket is passed over.
        if (*socket) (*socket)->close();
    }
    for (const auto& chooser : choosers) {
        if (*chooser) (*chooser)->stop();
    }
}
