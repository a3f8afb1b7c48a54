// Plain forms of what is being written, so that the player links. The real ones take their place without a
// change here; the file goes when they are complete.
#include "player/core/player.h"
#include "player/movie/movie_thread.h"
#include "vm1/action_frame.h"

#define PLAIN __attribute__((weak)) void

PLAIN Ork1Machine::initClipClass(TimelineThread*) {}
__attribute__((weak)) bool Ork1Machine::registerClass(const char*, Ork1Object*) {
    return false;
}

namespace actions {

PLAIN Jump(ActionFrame& frame) {
    if (frame.operandLength >= 2) frame.branch(int16_t(frame.operands[0] | frame.operands[1] << 8));
}
PLAIN If(ActionFrame& frame) {
    if (frame.machine.toBoolean(frame.stack.pop())) Jump(frame);
}
PLAIN Stop(ActionFrame& frame) {
    if (frame.target) frame.target->stop();
}
PLAIN Play(ActionFrame& frame) {
    if (frame.target) frame.target->play();
}
PLAIN NextFrame(ActionFrame&) {}
PLAIN PreviousFrame(ActionFrame&) {}
PLAIN ToggleQuality(ActionFrame&) {}
PLAIN StopSounds(ActionFrame&) {}
PLAIN SetTarget2(ActionFrame&) {}
PLAIN GetProperty(ActionFrame&) {}
PLAIN SetProperty(ActionFrame&) {}
PLAIN CloneSprite(ActionFrame&) {}
PLAIN RemoveSprite(ActionFrame&) {}
PLAIN StartDrag(ActionFrame&) {}
PLAIN EndDrag(ActionFrame&) {}
PLAIN TargetPath(ActionFrame&) {}
PLAIN DebuggerBreak(ActionFrame&) {}
PLAIN GotoFrame(ActionFrame&) {}
PLAIN GetURL(ActionFrame&) {}
PLAIN WaitForFrame(ActionFrame&) {}
PLAIN SetTarget(ActionFrame&) {}
PLAIN GotoLabel(ActionFrame&) {}
PLAIN WaitForFrame2(ActionFrame&) {}
PLAIN GetURL2(ActionFrame&) {}
PLAIN Call(ActionFrame&) {}
PLAIN GotoFrame2(ActionFrame&) {}

}  // namespace actions
