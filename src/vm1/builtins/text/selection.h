#pragma once

class DisplayObject;
class Player;

// Tells the two objects, either of which may be null, and the listeners of Selection that the focus has
// moved.
void announceFocus(Player& player, DisplayObject* from, DisplayObject* to);
