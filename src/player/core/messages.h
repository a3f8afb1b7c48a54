#pragma once

class Player;

// The messages of Player::logMessage. Their texts stand in messages.def.
enum class Message : int {
    kNone = 0,
#define MESSAGE(number, name, text) k##name = number,
#include "player/core/messages.def"
#undef MESSAGE
};

const char* messageText(Message message);  // empty for a number that has none

// Somebody reads them. Those that scripts cause by the million need not be made for nobody.
bool areMessagesRead(const Player& player);
