#pragma once

class Ork1Object;
class SecurityContext;
struct Ork1Property;

bool isOfOtherSite(const Ork1Object& object);  // than the running code

// With whose rights a built-in function makes parts of an object, which may then take its place. Null: with
// those that it has.
SecurityContext* ownerOfParts(const Ork1Object& object);

// A movie of another site has put objects, functions or accessors into it, or into what it inherits from.
bool mayHoldOthersFunctions(const Ork1Object& object);

// Before the player calls a built-in function that the object has, or answers a server: movies of other sites
// that may use the object can have brought that about, so it is for them, too (askAlso).
void askWhoMayUse(const Ork1Object& object);

// Whoever is let in by a movie of another site may use its built-in classes. But all movies of that site
// share them, so he may not change them. False also for what he cannot reach at all.
bool mayChange(Ork1Object& object);

// Functions and objects that another movie has put into them are that movie's, and work with its rights: they
// are there for those that it lets in. The site's own variables in its global object are not lent at all.
bool isThereForCaller(Ork1Object& object, const Ork1Property& record);
