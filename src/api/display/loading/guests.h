// Old guests: movies of the first machine that Loaders have loaded.
//
// Their timers, sounds and listeners name them, and they name their Loader. So it would stay for its guest,
// and the guest play for ever, though nobody else refers to either of them any more.
#pragma once

class DisplayObject;

namespace ork2 {

class PlayerVmCore;

bool isFirstMachinesMovie(const DisplayObject& object);  // its main clip, wherever it stands
void guestArrived(DisplayObject& root);                  // and has its script object
void endGuest(DisplayObject& root);                      // where it stands
void endLostGuests(PlayerVmCore& core);                  // that the collector has found; once in each frame

}  // namespace ork2
