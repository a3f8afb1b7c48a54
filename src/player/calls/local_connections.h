#pragma once

class Player;

// What the stage asks of the connections between players; net/local/local_connection.cpp answers.
namespace local_connection_calls {

void service(Player& player);  // one message in, one out; scripts run
void catchUp(Player& player);  // between frames: the same, when messages have piled up
bool isBehind(const Player& player);

// While the player plays no frames, as behind a dialog of its movie. Its messages would keep everybody else's
// out: they are fetched, and delivered when it goes on.
void beginWait(Player& player);
void endWait(Player& player);

}  // namespace local_connection_calls
