#pragma once

#include <string>

class StandalonePlayer;

// What the menus ask the user. Each runs the event loop until it is answered; the movie plays on.

void askForMovie(StandalonePlayer& player);      // and plays it in a window of its own
void askForProjector(StandalonePlayer& player);  // where to write it
void showAbout(StandalonePlayer& player);

// True while the first or the last of these is open: only one movie is asked for at a time.
bool isDialogOpen();

// A server's address for the user's eyes: without his name and password there, and with a host that looks
// like no other one.
std::string shownAddress(const char* address);
