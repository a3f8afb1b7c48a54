#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "memory/collected_list.h"
#include "net/amf/stream.h"
#include "vm1/object/ork1_object.h"

class Ork1Machine;

// Writes values of the first machine as AMF0. Make it on the stack.
//
// What is closed to the running code is written as undefined: to be handed something is no way to read it.
//
// Hidden members and functions are left out, inherited members are written, and no getter runs. An object
// that was written before becomes a reference, so no script may run between two values. Nesting costs no
// stack.
class Ork1AmfWriter {
  public:
    enum class Arrays { kNamed, kStrictWherePossible };

    explicit Ork1AmfWriter(Ork1Machine& machine, Arrays arrays = Arrays::kNamed);

    AmfDates dates = AmfDates::kWithoutNumbers;  // to whoever reads it
    // References that depend on that were written.
    bool hasUnclearReferences() const { return hasUnclearReferences_; }

    void writeValue(Ork1Atom value);
    bool writeMember(Ork1Atom name, Ork1Atom value);  // false: too long a name
    void clearReferences();                           // later values do not refer to earlier ones
    template <class Work>
    void forEachObject(const Work& work) const {  // that was written
        for (const Written each : written_) work(fromWord<Ork1Object>(each.word & ~1u));
    }

    // --- Of a stored object. False: there was no member to write.
    // `word`, then each member with the byte of its state.
    bool writeSharedObjectData(Ork1Object& data, uint32_t word,
                               const std::function<uint8_t(Ork1Atom name)>& stateOf);
    // For its server: an event for each member that `takeChange` answers true for.
    bool writeDataMembers(Ork1Object& data, const std::function<bool(Ork1Atom name)>& takeChange,
                          bool clearAfterEach);

    AmfDataWriter stream;

  private:
    struct Written {  // an object's address, and whether its members are still being written
        uint32_t word;
        bool isOf(const Ork1Object& object) const { return (word & ~1u) == toWord(&object); }
        bool isOpen() const { return word & 1; }
    };
    // An object or array whose members are being written.
    struct Container {
        Ork1Object* object;
        uint32_t index;  // in written_
        bool isStrict;
        uint32_t elements;         // of a strict array, which has no names
        uint32_t next;             // of them, or of its records
        uint32_t inheritedBefore;  // in inherited_, of outer ones
    };

    bool writeLoneName(Ork1Atom name);
    void writeMembers();
    void writeElementName(int32_t index);
    bool writeText(Ork1Atom value, bool isValue);
    void writeWithMarker(Ork1Atom value);
    void writeObject(Ork1Object& object);
    void writeDate(double time);
    void writeXml(Ork1Object& document);
    bool writeReference(const Ork1Object& object);
    uint32_t* slotOf(const Ork1Object& object);
    uint32_t enter(Ork1Object& object, bool isOpen);
    bool isWrittenStrictly(Ork1Object& array);
    const char* classNameOf(Ork1Object& object);  // null: it has none
    void open(Ork1Object& object, bool isStrict);
    void planInherited(Ork1Object& object);
    void forStoredMembers(Ork1Object& data, const std::function<void(Ork1Atom name, Ork1Atom value)>& each);

    // --- The end of the stream. While a value is written there are more bytes than are in use.
    uint8_t* room(size_t count) {
        if (size_t(limit_ - next_) < count) [[unlikely]]
            makeRoom(count);
        return next_;
    }
    void makeRoom(size_t count);
    void endBytes();
    template <class Number>
    void put(Number value);
    void put(Amf0Marker marker) { put(uint8_t(marker)); }
    void putBytes(std::string_view bytes);

    Ork1Machine& machine_;
    const Arrays arrays_;
    uint8_t *next_ = nullptr, *limit_ = nullptr;
    std::vector<Container> open_;                // the innermost last
    CollectedList<AtomMember1> inherited_;       // members that prototypes add: pairs of a value and a name
    const Ork1Object* barePrototype_ = nullptr;  // one that is known to add none

    std::vector<Written> written_;  // by the numbers that references have
    std::vector<uint32_t> table_;   // open addressing: 0, or the number behind that of an object
    // The values, which keep the objects in them alive; all objects once a script has run, which may have
    // taken some out.
    CollectedList<Member<Ork1Object>> kept_;
    bool keepsAll_ = false;

    bool isStoredObject_ = false;        // which keeps the names of unknown classes (Ork1AmfReader)
    std::optional<uint32_t> firstDate_;  // how many objects came before it
    bool hasUnclearReferences_ = false;
};
