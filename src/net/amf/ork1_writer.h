#pragma once

#include <functional>
#include <unordered_map>

#include "memory/collected_list.h"
#include "net/amf/stream.h"
#include "vm1/object/ork1_object.h"

class Ork1Machine;

// Writes values of the first machine as AMF0. Make it on the stack.
//
// Hidden members and functions are left out, inherited members are written, and no getter runs. An object
// that was written before becomes a reference. Nesting costs no stack.
class Ork1AmfWriter {
  public:
    enum class Arrays { kNamed, kStrictWherePossible };

    explicit Ork1AmfWriter(Ork1Machine& machine, Arrays arrays = Arrays::kNamed);

    void writeValue(Ork1Atom value) { write(Ork1Atom::undefined(), value); }
    bool writeMember(Ork1Atom name, Ork1Atom value) { return write(name, value); }  // false: too long a name
    void clearReferences();  // later values do not refer to earlier ones

    // --- Of a stored object. False: there was no member to write.
    // `word`, then each member with the byte of its state.
    bool writeSharedObjectData(Ork1Object& data, uint32_t word,
                               const std::function<uint8_t(Ork1Atom name)>& stateOf);
    // For its server: an event for each member that `takeChange` answers true for.
    bool writeDataMembers(Ork1Object& data, const std::function<bool(Ork1Atom name)>& takeChange,
                          bool clearAfterEach);

    AmfDataWriter stream;

  private:
    struct Reference {
        uint32_t index;
        bool isOpen;
    };

    bool write(Ork1Atom name, Ork1Atom value);
    bool writeName(Ork1Atom name);
    void writeWithMarker(Ork1Atom value);
    void writeObject(Ork1Object& object);
    void writeDate(double time);
    bool writeReference(Ork1Object& object);
    void enter(Ork1Object& object, bool isOpen);
    bool isWrittenStrictly(Ork1Object& array);
    const char* registeredNameOf(Ork1Object& object);
    void plan(Ork1Atom name, Ork1Atom value);
    void planMembers(Ork1Object& object);
    void planElements(Ork1Object& array);
    void forStoredMembers(Ork1Object& data, const std::function<void(Ork1Atom name, Ork1Atom value)>& each);

    Ork1Machine& machine_;
    const Arrays arrays_;
    // What is still to be written, the next last, as pairs of a name and a value. An element's name is a
    // number, in a strict array undefined; null and false stand for the end of the object and of the strict
    // array that is the value.
    CollectedList<AtomMember1> planned_;
    CollectedList<Member<Ork1Object>> written_;
    std::unordered_map<const Ork1Object*, Reference> references_;
};
