#pragma once

#include <array>
#include <functional>
#include <vector>

#include "memory/collected_list.h"
#include "net/amf/stream.h"
#include "vm1/object/ork1_object.h"

class Ork1Machine;

// Reads AMF0 as values of the first machine, for the movie whose code runs. Make it on the stack.
//
// The bytes are anybody's: nesting costs no stack, and no count is believed beyond the bytes that follow.
// Reading stores members as a script would, so setters, watchers and registered constructors run. Once the
// stream has failed, values are the number 0.
class Ork1AmfReader {
  public:
    Ork1AmfReader(Ork1Machine& machine, std::span<const uint8_t> bytes);
    ~Ork1AmfReader() { GC::free(textValues_); }

    Ork1Atom readValue();  // undefined also for markers that stand for none
    struct NamedValue {
        Ork1Atom name, value;
    };
    std::optional<NamedValue> readMember();  // nothing at the marker that ends a list of them

    // Later values can refer to the objects of earlier ones, until this is called.
    void clearReferences() {
        references_.clear();
        dates_.clear();
    }

    template <class Work>
    void forEachObject(const Work& work) const {  // that was read, but dates
        for (uint32_t i = 0; i < references_.size(); ++i) work(references_[i].get());
    }

    // The members of a stored object up to the offset `end`, each with the byte of its state. Answers the
    // word that stands before them.
    using StateSink = std::function<void(Ork1Atom name, uint8_t state)>;
    uint32_t readSharedObjectData(Ork1Object& data, uint64_t end, const StateSink& noteState);

    AmfDataReader stream;
    bool areDatesCounted = false;  // the second machine has written them

  private:
    struct OpenObject;

    Ork1Atom readValue(Amf0Marker marker);
    Ork1Atom readSimple(Amf0Marker marker);
    std::optional<OpenObject> open(Amf0Marker marker);
    std::optional<Amf0Marker> beginMember(OpenObject& container);
    void store(OpenObject& container, Ork1Atom value);
    void finish(const OpenObject& container);
    Ork1Atom known(uint32_t number);
    Ork1Atom readDate();
    Ork1Atom readXml();
    Ork1Object* newArray();
    Ork1Atom text(std::string_view bytes);
    Ork1Atom newText(std::string_view bytes);
    void growTexts();
    Ork1Atom name(std::string_view bytes);

    Ork1Machine& machine_;
    uint32_t spareRecords_;        // that arrays may have from the start: no length is believed
    uint32_t usualMembers_ = 2;    // of an object, by the last one
    bool isStoredObject_ = false;  // which keeps the names of classes that the movie has not registered

    // Names and short texts come again and again. Each has its place here, which later ones take over.
    struct ShortText {
        static constexpr size_t kLongest = 15;
        ShortText() = default;
        explicit ShortText(std::string_view bytes);
        bool operator==(const ShortText&) const = default;
        size_t hash() const;

        uint64_t start = 0;  // its first eight bytes
        uint64_t rest = 0;   // those behind them, and the length in the highest byte
    };
    struct Name {
        ShortText text;
        Ork1Atom name;
    };
    std::array<Name, 64> names_;
    std::vector<ShortText> texts_;    // made when there are some
    Ork1Atom* textValues_ = nullptr;  // collected
    uint32_t textMisses_ = 0;         // since there are so many places

    CollectedList<Member<Ork1Object>> references_;    // all that is read but dates, in the order it begins
    CollectedList<Member<Ork1Object>> constructors_;  // that open objects wait for

    // The second machine gives dates numbers, too. Nothing tells who has written, until a reference is too
    // large for the numbers of this machine.
    struct Date {
        Member<Ork1Object> object;
        uint32_t number;  // as the second machine counts
    };
    CollectedList<Date> dates_;
};
