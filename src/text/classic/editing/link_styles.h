#pragma once

#include "foundation/geometry/point.h"

class TextField;

// A field with a style sheet shows the link under the mouse in the style "a:hover", and in "a:active" while
// the button is down. The link's own cells are kept aside meanwhile; at most one link is styled.

void updateLinkStyle(TextField& field, FloatPoint mouse);  // in the field's layout units
void removeLinkStyle(TextField& field);                    // the link looks as it did
void forgetLinkStyle(TextField& field);                    // the text is about to be replaced
