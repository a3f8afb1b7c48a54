// Clips that have left the tree, and that no script can reach any more.
//
// What has left the tree plays on, and whatever hears frames may bring itself back: it lives until the
// collector comes for the sake of memory. Two things cannot wait that long. A timeline that plays on unseen
// would be heard: it stops at the end of the frame when nothing refers to it, and where the references do not
// tell, the collector is asked soon. And errors of what nobody needs any more, which has lost its parent,
// would bother the user.
#pragma once

#include <vector>

#include "api/integration/core.h"
#include "vm2/exec/exception.h"

class DisplayObject;
class Movie;
class Player;

namespace ork2 {

void leftTree(DisplayObject& object);
void stopLostClips(PlayerVmCore& core);  // once in each frame

// What a sparing collection leaves: whoever hears frames, and connections.
std::vector<uint32_t> blocksToSpare(const Player& player);
// What this movie has made is not spared any more. A collection follows.
void spareNothingOf(Movie& movie);

// An object whose code has failed when a frame made it run: has it only done so because nobody needs it?
// Finding out takes time: with much in memory it may have to wait, and until then the last answer holds. The
// first one is yes.
bool isOver(const DisplayObject& object);

// Code that a frame runs for an object that is not on the stage.
template <class Code>
void runOffStage(const DisplayObject& object, PlayerVmCore& core, const Code& code) {
    Exception* const error = tryScript(core, Catch::kReport, code);
    if (error && (error->uncatchable || !isOver(object))) core.throwException(error);
}

}  // namespace ork2
