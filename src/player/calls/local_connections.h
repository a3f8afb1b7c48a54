#pragma once

class Player;

// What the stage asks of the connections between players; net/local/local_connection.cpp answers.
namespace local_connection_calls {

void service(Player& player);  // one message in, one out; scripts run
void catchUp(Player& player);  // between frames: the same, when messages have piled up
bool isBehind(const Player& player);

}  // namespace local_connection_calls
