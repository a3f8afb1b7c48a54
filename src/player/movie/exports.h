#pragma once

struct Character;
class SecurityContext;
class Timeline;

// What Timeline::findExportedCharacter() finds, for somebody who wants to place, play or read it. That
// shows him all that the character's own code knows, so movies that are closed to him do not count.
Character* findExportFor(SecurityContext* asker, const Timeline& timeline, const char* name);
