#pragma once

#include <memory>
#include <vector>

class FileChooser;
struct FileQuestion;
class Player;
class ScriptSocket;

// What a player keeps for its scripts' sockets and file transfers. It goes with the player's movie.
struct NetworkState {
    static NetworkState& of(Player& player);  // made on first use

    ~NetworkState();

    // Null in those that have ended
    std::vector<std::shared_ptr<ScriptSocket*>> sockets;
    std::vector<std::shared_ptr<FileChooser*>> choosers;  // that are busy
    std::shared_ptr<FileQuestion> question;               // for the user; null: no dialog is open
};
