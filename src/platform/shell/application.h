#pragma once

#include <memory>
#include <string>
#include <vector>

#include "foundation/late_library.h"
#include "foundation/player_globals.h"
#include "platform/host/dialog.h"
#include "platform/host/loop.h"
#include "platform/shell/file_system.h"

struct ProjectorMovie;
class StandalonePlayer;

// The program: its windows with their players, from the command line to the last one's end.
class Application {
  public:
    Application();
    ~Application();

    // Opens each movie in a window of its own, or an empty window, and plays until the last is closed.
    // Returns the program's exit code.
    int run(const std::vector<std::string>& movies);

    // A new window with that movie, a path or an address; windows without a movie go. Null when it cannot be
    // played; `problem` then says why.
    StandalonePlayer* open(const char* text, std::string* problem = nullptr);
    // A new window with the movie that lies in that program's file. Null when it cannot be read.
    StandalonePlayer* openProjector(const std::string& program, const ProjectorMovie& movie);
    void close(StandalonePlayer& player);  // its window at once, the player when nothing of it runs
    // The same where nothing of its movie could be played. After the last window the program then says why.
    void giveUp(StandalonePlayer& player);
    void quit();
    bool isQuitting() const { return quitting_; }
    bool playsOwnMovie() const { return ownMovie_; }
    // Where nothing is loaded, the network rests until the other end of a connection has news. Else false.
    bool restNetwork();

    // A movie that cannot be played, or not to its end: to who reads the program's output, else in a dialog,
    // which comes from the event loop.
    void reportProblem(const std::string& movie, const std::string& problem);

    // Before `globals`, which keeps using it.
    PlatformFileSystem files;
    PlayerGlobals globals;

  private:
    StandalonePlayer& addPlayer();
    void remove(StandalonePlayer& player);
    void endWhenTold();
    bool playCopy(StandalonePlayer& player, const std::string& path);
    void tick();
    void watchConnections(std::vector<int> quiet);
    void checkSignal();
    void saveStored();
    void reportMissing(const MissingLibrary& library);
    void showProblemsSoon();
    void showProblems();

    std::vector<std::unique_ptr<StandalonePlayer>> players_, closed_;
    host::Timer *timer_ = nullptr, *problemTimer_ = nullptr, *noticeTimer_ = nullptr;
    host::Watch *signalWatch_ = nullptr, *connectionWatch_ = nullptr;
    std::vector<int> watched_;                     // the connections on which nothing happens
    std::vector<host::Field> problems_, missing_;  // that the user has yet to read about
    bool isTelling_ = false;
    bool ownMovie_ = false;      // the program's file has a movie behind it: closing it ends the program
    bool running_ = false;       // the command line is done: the last window's end is the program's
    bool playsNothing_ = false;  // no movie of the command line could be played
    bool quitting_ = false;
};
