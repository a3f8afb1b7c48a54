// Content elements may name an event mirror: it hears what the mouse does to their part of a line. When a
// line is made, these parts become regions of it.
#pragma once

#include "api/text/engine/text_line.h"

namespace ork2 {

class TextLineMirrorRegionObject final : public ScriptObject {
  public:
    TextLineMirrorRegionObject(VTable* vtable, ScriptObject* prototype);  // for text lines only

    Member<TextLineObject> textLine;
    Member<TextLineMirrorRegionObject> nextRegion, previousRegion;  // of the same element
    Member<EventDispatcherObject> mirror;
    Member<ContentElementObject> element;
    Member<ScriptObject> bounds;
    bool pointerOver = false;
};

void addMirrorRegions(TextLineObject& line);
void routeToMirrors(TextLineObject& line, EventObject& event);

}  // namespace ork2
