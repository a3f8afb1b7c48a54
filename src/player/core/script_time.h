#pragma once

class Player;

// The first machine's scripts may run on from now for as long as they may, and so may what the engines do for
// them.
void startScriptTime(Player& player);
