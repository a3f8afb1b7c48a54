#pragma once

class Player;

// Until then Player::playFrame would find nothing to do, unless something happens to the player: milliseconds
// of readMicroseconds(). 0: it has work.
double restsUntil(const Player& player);
