#pragma once

#include <cstdint>

class Player;
class StandalonePlayer;

// What the user can have the player do. The menu bar, its shortcuts and the context menu all come from here.
enum class Command : uint8_t {
    kOpen,
    kClose,
    kPrint,
    kCreateProjector,
    kQuit,
    kCut,
    kCopy,
    kPaste,
    kDelete,
    kSelectAll,
    kPlay,
    kRewind,
    kLoop,
    kDebugger,
    kActualSize,
    kShowAll,
    kZoomIn,
    kZoomOut,
    kFullScreen,
    kLowQuality,
    kMediumQuality,
    kHighQuality,
    kRedrawRegions,
    kSettings,
    kAbout,
};

bool isEnabled(Command command, StandalonePlayer& player);
bool isChecked(Command command, StandalonePlayer& player);
// `x`, `y`: where the user has opened a context menu, in pixels of the view; zooming in goes there.
void run(Command command, StandalonePlayer& player);
void run(Command command, StandalonePlayer& player, int x, int y);

// A movie is there to be played, shown and printed.
bool hasMovie(const Player& player);
