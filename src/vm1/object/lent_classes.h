#pragma once

class Ork1Object;
struct Ork1Property;
class Player;
class SecurityContext;

// With whose rights the running code reads: in a library function that does what its caller wishes, with his.
SecurityContext* rightsToRead(const Player& player);

bool isBuiltIn(const Ork1Object& object);  // made with the class library of a site

// Whoever is let in by a movie of another site may use its built-in classes. But all movies of that site
// share them, so he may not change them. False also for what he cannot reach at all.
bool mayChange(Ork1Object& object);

// Functions and objects that another movie has put into them are that movie's, and work with its rights: they
// are there for those that it lets in. The site's own variables in its global object are not lent at all.
bool isThereForCaller(Ork1Object& object, const Ork1Property& record);

// Gifts (vm1/access.cpp). The running code puts an object of its own into that of a movie around it: that one
// may show its text, though it is closed to it. What a page puts into its guest's objects stays the page's.
// What may be stored and sent, Ork1AmfWriter decides.
void noteGiven(Ork1Object& taker, Ork1Object& object);
// Does the running code belong to the taker's site? It may be of that one's class library, and work for a
// movie that can read the object itself.
bool isGift(const Ork1Object& taker, const Ork1Object& object);
// A function of the class library works for the object's movie, too, and for the object that has taken it.
bool isGiftInLibraryCode(const Ork1Object& object);
