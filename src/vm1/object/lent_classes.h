#pragma once

class Ork1Object;
class SecurityContext;
struct Ork1Property;

// The object belongs to another site than the running code.
bool isOfOtherSite(const Ork1Object& object);

// Lists and nodes that a built-in function makes of an object belong to that object's site, as scripts may
// put them in its place. Null: the running code is of that site.
SecurityContext* ownerOfParts(const Ork1Object& object);

// The running code may change the object. Built-in classes of another site that lets it in are only there to
// be used, as all movies of that site share them.
bool mayChange(Ork1Object& object);

// The running code finds this member in a built-in class of another site. What a movie has put there, it
// finds if that movie lets it in; variables in the global object, if their site does.
bool isThereForCaller(Ork1Object& object, const Ork1Property& record);
