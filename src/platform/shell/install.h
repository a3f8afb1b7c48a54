#pragma once

// Tells the player's core what the other subsystems do for it. Before the first player; tests of whole movies
// call it too.
void installSubsystems();
