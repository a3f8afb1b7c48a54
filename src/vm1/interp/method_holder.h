#pragma once

class Ork1ActionContext;
class Ork1Machine;
class Ork1Object;

// Whose method a function is, when it was not called as a member (`call`, `apply`, accessors): its `super`
// begins behind the prototype that has it.
//
// Searched are the prototypes of `object`. First comes the one that the function has itself, as constructors
// do, then the first in which it is a method or an accessor, unless that is only a second name for what a
// prototype further up has. A function that none of them has is taken to belong where the one that calls it
// on its own `this` does: patches wrap methods that way.
//
// The answer is the object just before the prototype. Null: nobody's, or that of the object itself.
Ork1Object* findMethodHolder(Ork1Machine& machine, Ork1Object& object, Ork1Object& function,
                             const Ork1ActionContext* caller);
