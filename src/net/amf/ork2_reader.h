#pragma once

#include "api/integration/toplevel.h"
#include "net/amf/stream.h"
#include "vm2/classes/arrays/array.h"

namespace ork2 {

// Reads AMF0 as values of the second machine. Of AMF3 it knows the byte array, in which media files hand over
// their pictures. For the stack only; it owns nothing, so errors may cross it: EOFError 2030 when the bytes
// end too early, RangeError 2006 for what it cannot read, and the machine's error for too deep a nesting.
class Amf0Reader {
  public:
    Amf0Reader(PlayerToplevel& toplevel, std::span<const uint8_t> bytes);

    Atom readAtom() { return readAtom(readMarker()); }
    bool atEnd() const { return !stream_.remaining(); }

  private:
    Amf0Marker readMarker();
    Atom readAtom(Amf0Marker marker);
    Atom readMembers(ScriptObject* object);
    Atom readStrictArray();
    Atom readAmf3Value();
    ArrayObject* newArray(uint32_t length);
    template <class T>
    T* remember(T* object);
    template <class T>
    T checked(T value) const;

    PlayerToplevel& top_;
    AmfDataReader stream_;
    ArrayObject* objectTable_;  // what references name
};

}  // namespace ork2
