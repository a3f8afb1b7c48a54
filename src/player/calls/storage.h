#pragma once

class DisplayObject;
class Player;

// What the stage asks of stored objects and of the user's settings; security/storage/calls.cpp answers.
namespace storage_calls {

void serviceObjects(Player& player);
void reset(Player& player);  // what the movie has stored is saved, questions to the user are dropped

// --- The settings panel
void serviceSettings(Player& player);              // at each tick
bool isPanelShown(const Player& player);           // or about to be
const DisplayObject* panel(const Player& player);  // it alone has the mouse and the keys; null: there is none
bool panelTakesInput(const Player& player);        // not before the user has seen it
bool panelTakesKeys(const Player& player);         // the same, unless he has opened it himself
void putOffPanel(Player& player);                  // he has pressed something that was not meant for it
void placePanel(Player& player);                   // the stage lies elsewhere in the window

}  // namespace storage_calls
