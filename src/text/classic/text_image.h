#pragma once

#include <cstdint>
#include <string>

#include "display/display_object.h"
#include "memory/member.h"
#include "vm1/object/ork1_atom.h"

// A picture or clip that floats beside the lines of a field. A blank in the text stands for it. Collected.
class TextImage final : public GCFinalizable {
  public:
    enum Align { kLeft = 0, kRight = 1 };
    enum FlowState {
        kDone = 0,
        kWaiting = 1,  // below another image of its side
        kBeside = 2,   // the lines that are being laid out
    };

    // --- What the text says
    int32_t anchor = 0;  // index of the blank
    std::string source, alt, linkUrl, linkTarget;
    uint32_t linkWriter = 0;                 // as in its format
    AtomMember1 id = Ork1Atom::undefined();  // the clip's name
    int32_t width = 0, height = 0;           // pixels; 0: that of the content
    int32_t hspace = 8, vspace = 8;          // pixels
    Align align = kLeft;
    bool loadByUrl = false;  // else the source names a symbol of the movie
    bool checkPolicyFile = false;

    // --- Where it has come to stand
    bool requested = false;  // its clip has been made, or could not be
    bool loaded = false;
    bool removed = false;  // from the text
    int32_t flowY = 0;     // of its top, from that of the first line; the field's layout units
    FlowState flowState = kDone;
    int32_t leftMarginPx = 0, rightMarginPx = 0;  // of its paragraph
    Member<DisplayObject> clip, mask;

    Member<TextImage> next;  // in text order
};
