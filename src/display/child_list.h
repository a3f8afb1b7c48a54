#pragma once

class DisplayObject;

// A container with many children has an index of them, by which depths are found. Whoever puts one child into
// the list or takes one out says so here. Whoever changes much of it sets kChildrenChanged instead, before
// anything else can ask; the index is then built anew when somebody needs it.

void addToChildIndex(DisplayObject& child);  // when it is linked
// When it is unlinked. It still has its parent and its depth.
void removeFromChildIndex(DisplayObject& child);

// Before it is unlinked. A mask covers the siblings up to the first that lies too high: what a script has put
// behind that one comes under the mask when it goes.
void invalidateBehind(DisplayObject& child);

// Tells a script's object that a script takes it out. None can do so again meanwhile.
void announceRemoval(DisplayObject& child);
