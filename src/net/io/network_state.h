#pragma once

#include <memory>
#include <vector>

class Player;
class ScriptSocket;

// What a player keeps for its scripts' sockets and file transfers. It goes with the player's movie.
struct NetworkState {
    static NetworkState& of(Player& player);  // made on first use

    ~NetworkState();

    std::vector<std::shared_ptr<ScriptSocket*>> sockets;  // null in those that have ended
};
