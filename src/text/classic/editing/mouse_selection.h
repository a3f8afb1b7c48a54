#pragma once

#include "foundation/geometry/point.h"

class TextField;

// What the mouse does in a field: a press places the caret, dragging selects, a double click selects a word
// and a triple click a paragraph, and a click on a link follows it. Points are pixels of the window.

void onMousePress(TextField& field, Point pixels);
void onMouseMove(TextField& field, Point pixels);
void onMouseRelease(TextField& field, Point pixels);

void autoScrollSelection(TextField& field);  // again and again while the button is held outside of the text
void placeCaret(TextField& field, Point pixels);  // for a menu; a selection under the point stays
