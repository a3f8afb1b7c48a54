// Clips that have left the tree, and that no script can reach any more.
//
// What has left the tree plays on when a script may bring it back. Otherwise it stops at the end of the frame:
// it would be heard until the collector comes, and its scripts would miss their parent. Where the references do
// not tell, the collector comes soon.
#pragma once

class DisplayObject;

namespace ork2 {

class PlayerVmCore;

void leftTree(DisplayObject& object);
void stopLostClips(PlayerVmCore& core);  // once in each frame

}  // namespace ork2
