#pragma once

#include "foundation/strings/byte_text.h"
#include "memory/member.h"

class Movie;
class Ork1Object;
class Player;
class Timeline;

// How values and scopes name a clip: weakly, with the target path it had. So a reference dies with the clip,
// and finds the clip that has come to the same place. The movie around it can still be told then.
//
// An object has at most one holding handle, which keeps it alive, and one weak handle.
class ClipHandle final : public GCFinalizable {
  public:
    explicit ClipHandle(Ork1Object* object, bool holds);

    // The script object; null when it is gone or, unless the check is skipped, may not be reached.
    Ork1Object* resolve(bool skipCheck = false);
    Ork1Object* heldObject() const { return held_; }  // as it is, without search or check; may be null
    void forget();                                    // the object is being destroyed
    Movie* movieAround() const;                       // that is still there; null: it was a main movie

  private:
    static ClipHandle* handleOfMovieAround(const Timeline& clip);  // null: it is a main movie, or nowhere

    Member<GCWeakRef> target_;
    Ork1Object* held_ = nullptr;  // not counted, its destructor calls forget(); null in a weak handle
    OwnedText path_;              // with dots; null for objects that are no clip
    Member<ClipHandle> around_;   // the movie that the clip lay in
};
