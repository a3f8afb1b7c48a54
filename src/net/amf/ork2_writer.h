#pragma once

#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "api/utils/data_io.h"
#include "api/utils/object_streams.h"
#include "net/amf/ork2_markers.h"
#include "net/amf/stream.h"

namespace ork2 {

class ArrayObject;
class DateTime;
class DictionaryObject;
class ObjectVectorObject;
class XMLObject;

// Writes values of the second machine as AMF. Make it as Unwound<AmfWriter>, on the stack.
//
// A string, an object or a class that it has written before becomes a reference. Functions and movie clips
// are undefined. Writing runs scripts: getters, writeExternal and the dynamic property writer. As a
// DataOutput it serves these. An error leaves half a value behind, and the writer of no more use.
class AmfWriter final : public DataOutput, public DynamicPropertySink {
  public:
    enum class Arrays { kNamed, kStrictWherePossible };  // AMF0 only

    AmfWriter(PlayerToplevel& toplevel, uint32_t objectEncoding, Arrays arrays = Arrays::kNamed);

    void writeValue(Atom value) { isAmf3_ ? amf3(value) : amf0(value); }
    void writeName(String* name) { isAmf3_ ? amf3String(name) : amf0Name(name); }  // of a member
    // What cannot be written, such as a member whose getter fails, is undefined, and the author is told.
    bool outlivesErrors = false;
    AmfDates dates = AmfDates::kUnknown;  // to whoever reads AMF0
    // The members that follow are those of `object`, and may refer to it.
    void beginWithin(ScriptObject* object) { enter(object); }
    // A function: an object is written without such members.
    bool isLeftOut(Atom value) const;
    // In a message, whose own encoding is AMF0.
    void writeMessageValue(Atom value) {
        if (isAmf3_) stream.writeMarker(Amf0Marker::kSwitchToAmf3);
        writeValue(value);
    }
    DataFormat& dataFormat() override { return format_; }
    void write(std::span<const uint8_t> bytes) override { stream.writeBytes(bytes); }
    void writeDynamicProperty(String* name, Atom value) override;
    template <class Work>
    void forEachObject(const Work& work) const {  // that was written
        for (int32_t i = 0; objects_ && (i = objects_->nextIndex(i, &i));) work(objects_->keyAt(i).object());
    }

    // References of AMF0 that name other objects to the first machine.
    bool hasUnclearReferences() const { return hasUnclearReferences_; }
    // AMF0 has no word for some values, and loses what is in them or their class. `inAmf3` writes these for a
    // reader that knows both; null: he doesn't.
    bool needsAmf3() const { return needsAmf3_; }
    AmfWriter* inAmf3 = nullptr;

    AmfDataWriter stream;  // which only grows: references are found in it

  private:
    enum class Kind;
    struct NamedValue {
        Atom name, value;
    };
    struct ClassInfo {
        std::vector<String*> members;  // declared and public; the class's code keeps their names alive
        bool isDynamic, isExternalizable, hasAlias;
    };
    struct WrittenText {
        uint32_t hash, length;
        size_t position;  // in the stream
    };

    Kind kindOf(const ScriptObject* object) const;
    std::string_view utf8(const String* text);
    std::optional<uint32_t> enter(ScriptObject* object);  // its number if it was written before
    uint32_t classNumber(Traits* type);
    void describe(Traits* type, ClassInfo& info) const;
    bool isSerialized(const Traits* type, const Multiname& name) const;
    template <class IsWanted, class Body>
    void withMembers(ScriptObject* object, IsWanted isWanted, Body body) const;
    Atom declaredMember(ScriptObject* object, String* name) const;
    bool isRefused(Atom value) const;
    Atom tellRefused() const;
    void declaredMembers(ScriptObject* object, uint32_t classNumber);
    void dynamicMembers(ScriptObject* object);

    void amf0(Atom value);
    void amf0Name(const String* name);
    void amf0Object(ScriptObject* object);
    bool isOnlyInAmf3(const ScriptObject* object, Kind kind);
    void switchToAmf3(ScriptObject* object);
    void amf0Content(ScriptObject* object);
    void amf0Date(const DateTime& time);
    bool mayRepeat(uint32_t number);
    void amf0Members(ScriptObject* object);
    void strictArray(ArrayObject* array);
    bool isWrittenStrictly(ArrayObject* array) const;

    void amf3(Atom value);
    void amf3Marker(Amf3Marker marker) { stream.writeU8(uint8_t(marker)); }
    void u29(uint64_t value);
    void count(uint64_t value) { u29(value << 1 | 1); }
    void amf3String(const String* text);
    void amf3Object(ScriptObject* object);
    void xml(XMLObject* value);
    void longText(const String* text);
    void array(ArrayObject* array);
    void object(ScriptObject* object);
    void writeExternal(ScriptObject* object);
    template <class Vector>
    void numbers(const Vector* vector);
    void vector(ObjectVectorObject* vector);
    void dictionary(DictionaryObject* dictionary);

    PlayerToplevel& top_;
    const bool isAmf3_;
    const Arrays arrays_;
    DataFormat format_;  // of numbers; writeExternal may change it

    HeapHashtable* objects_ = nullptr;  // with their numbers; it keeps them alive
    uint32_t objectCount_ = 0;
    std::optional<uint32_t> firstDate_;  // in AMF0: how many objects came before it
    size_t firstRepeat_ = 0;             // where an object behind it has ended
    bool hasUnclearReferences_ = false;
    bool needsAmf3_ = false;
    std::unordered_map<const Traits*, uint32_t> classNumbers_;
    std::vector<ClassInfo> classes_;
    std::vector<WrittenText> texts_;
    std::vector<uint32_t> textTable_;  // open addressing: 0, or the number behind that of a text
    std::string utf8_;
};

}  // namespace ork2
