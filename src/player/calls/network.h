#pragma once

class Player;

// What the stage asks of scripts' sockets and file transfers; net/io/calls.cpp answers.
namespace network_calls {

void reportSocketTimeouts(Player& player);
void serviceFiles(Player& player);  // progress, ends and the answers of dialogs
void reset(Player& player);         // all connections and transfers end without a word

}  // namespace network_calls
