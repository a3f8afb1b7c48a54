#pragma once

#include <memory>
#include <string>
#include <vector>

#include "foundation/player_globals.h"
#include "platform/host/loop.h"
#include "platform/shell/file_system.h"

class StandalonePlayer;

// The program: its windows with their players, from the command line to the last one's end.
class Application {
  public:
    Application();
    ~Application();

    // Opens each movie in a window of its own, or an empty window, and plays until the last is closed.
    // Returns the program's exit code.
    int run(int argc, char** argv);

    // A new window with that movie; null when it cannot be read.
    StandalonePlayer* open(const char* path);
    void close(StandalonePlayer& player);  // its window at once, the player when nothing of it runs
    void quit();

    // Before `globals`, which keeps using it.
    PlatformFileSystem files;
    PlayerGlobals globals;

  private:
    StandalonePlayer& addPlayer();
    bool playOwnMovie();
    void tick();

    std::vector<std::unique_ptr<StandalonePlayer>> players_, closed_;
    host::Timer* timer_ = nullptr;
    bool ownMovie_ = false;  // the program's file has a movie behind it: closing it ends the program
    bool running_ = false;   // the command line is done: the last window's end is the program's
    bool quitting_ = false;
};
