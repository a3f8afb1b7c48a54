#pragma once

class Player;

// What the stage asks of scripts' sockets and file transfers; net/io/calls.cpp answers.
namespace network_calls {

void serviceSockets(Player& player);  // tells scripts of connections that did not come about in time
void serviceFiles(Player& player);    // progress, ends and the answers of dialogs
void reset(Player& player);           // all connections and transfers end without a word

}  // namespace network_calls
