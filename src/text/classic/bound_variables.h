#pragma once

#include <cstdint>
#include <string>

#include "vm1/object/ork1_atom.h"

class DisplayObject;
class Player;
class SecurityContext;
class TextField;
class Timeline;

// Text fields that show a variable of the first script machine, and write into it what the user types.
//
// A field is bound to the variable's full path, "_level0/menu:title", so the clip need not exist yet. A store
// into the variable only marks its fields; they take the last value when the running scripts have ended, or
// when a script asks them something before.
//
// Only clips tell of such stores. What has an accessor, or belongs to another object, is read anew for fields
// that size themselves: once a frame, and before somebody asks for their size or picture. Never in a hit
// test, since it may run scripts.

void bindVariable(TextField& field);  // by its `variableName`
void unbindVariable(TextField& field);
void setVariableName(TextField& field, const std::string& name);

// For a field that has just been placed: it shows its variable, or else its initial text, which the variable
// then gets. If a seek has made it in place of the focused one, it takes over the focus.
void updateFromVariable(TextField& field);
void storeToVariable(TextField& field);
void storeTypedText(TextField& field);  // what an accessor makes of it shows only when that has changed again

SecurityContext* ownerOfVariable(TextField& field);  // the movie that has it; null: there is none

void updateBoundTextField(TextField& field);  // if it is marked, or may have to be read anew
void updateBoundTextFields(Player& player);
void readVariablesAnew(Player& player);                    // all those that tell nothing
void updateSelfSizingFields(const DisplayObject& around);  // before a script is told how large that is

TextField* findBoundField(Player& player, Timeline* base, const char* variable);  // null: none

// Around a seek of a timeline.
void saveTextFocus(Player& player);
void forgetSavedTextFocus(Player& player);
