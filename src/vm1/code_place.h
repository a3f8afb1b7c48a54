#pragma once

#include "vm1/object/ork1_atom.h"

class Ork1Machine;
class Timeline;

// The clip at which the names and paths of running code begin: its own, or the one that SetTarget has chosen.
//
// Code may have neither. It is then lent the clip that is "_root" to it, so what an intro has begun leads on
// to the movie when the intro has gone. What still fades, moves or plays the intro must leave that clip
// alone:
//
// | of a lent clip                                | kGone | kNoTarget |
// |-----------------------------------------------|-------|-----------|
// | variables, functions, the clips in it         | lent  | lent      |
// | place, look, `_parent`; `play()` and its like | kept  | kept      |
// | ".." in paths, frames without a path          | kept  | lent      |
//
// Any action may take the clip away, so this is made where a search begins, and never kept.
class CodePlace {
  public:
    enum Kind {
        kOwn,
        kGone,      // a function has outlived its clip
        kNoTarget,  // SetTarget has found nothing, or no code asks
    };

    CodePlace(Ork1Machine& machine, Timeline* clip);  // null: the code has none

    // To code that names no object: may it have the variable, and call the function with the clip as `this`?
    bool lends(Ork1Atom name) const { return kind == kOwn || !isKept(name); }
    bool lendsThis(Ork1Atom function) const { return kind == kOwn || !isForOwnClip(function); }
    // May ".." lead out to it, and is a frame without a path one of its own?
    bool lendsWay() const { return kind != kGone; }

    const Kind kind;
    Timeline& clip;

  private:
    bool isKept(Ork1Atom name) const;
    static bool isForOwnClip(Ork1Atom function);
};
