#pragma once

#include <vector>

#include "api/utils/data_io.h"
#include "memory/collected_list.h"
#include "net/amf/stream.h"

namespace ork2 {

// The bytes of a message.
class BytesInput final : public DataInput {
  public:
    explicit BytesInput(std::span<const uint8_t> bytes) : rest_(bytes) {}

    DataFormat& dataFormat() override { return format_; }
    uint32_t bytesAvailable() const override { return uint32_t(rest_.size()); }
    void read(std::span<uint8_t> out) override {
        std::ranges::copy(rest_.first(out.size()), out.begin());
        skip(uint32_t(out.size()));
    }
    std::span<const uint8_t> window() const override { return rest_; }
    void skip(uint32_t count) override { rest_ = rest_.subspan(count); }

  private:
    std::span<const uint8_t> rest_;
    DataFormat format_;
};

// Reads AMF as values of the second machine. Make it as Unwound<AmfReader>, on the stack.
//
// A value may refer to whatever the same reader has read before it in the same encoding. The bytes are
// anybody's: EOFError 2030 when they end too early or a count promises more than follows, RangeError 2006 for
// what cannot be read, and the machine's error for too deep a nesting. Reading runs scripts: constructors,
// setters and readExternal, which may change the source. As a DataInput it serves the last of these.
class AmfReader final : public DataInput {
  public:
    // Of a message: its AMF0 values may hold AMF3 ones.
    AmfReader(PlayerToplevel& toplevel, std::span<const uint8_t> message)
        : AmfReader(toplevel, message, nullptr) {}
    // Takes just the bytes of the values.
    AmfReader(PlayerToplevel& toplevel, DataInput& source) : AmfReader(toplevel, {}, &source) {}

    Atom readAmf0();
    Atom readAmf3();
    Atom readValue(uint32_t objectEncoding) {
        return objectEncoding < DataFormat::kAmf3 ? readAmf0() : readAmf3();
    }
    // An object whose constructor fails gets its members all the same: the class may have changed since.
    bool outlivesConstructors = false;
    // Values that movies before version 10 are refused, too: what they keep may have been written by a newer
    // one, or for the newer one around them.
    bool readsAllVersions = false;
    // In AMF0 by the second machine. Nothing tells whose a message is, until a reference is too large for the
    // numbers without dates.
    bool areDatesCounted;
    // The members that follow are those of `object`, and may refer to it.
    void beginWithin(ScriptObject* object);
    // The interned name of a member, where a stored object has one in front of each value.
    String* readName(uint32_t objectEncoding);

    DataFormat& dataFormat() override { return format_; }
    uint32_t bytesAvailable() const override { return source_.bytesAvailable(); }
    void read(std::span<uint8_t> out) override { source_.read(out); }

  private:
    struct ClassInfo {
        uint32_t firstName, nameCount;  // in memberNames_
        bool isDynamic, isExternalizable;
    };
    // Those of the two encodings count apart.
    using ObjectTable = CollectedList<Member<ScriptObject>>;

    AmfReader(PlayerToplevel& toplevel, std::span<const uint8_t> message, DataInput* source);

    // --- Bytes. While scripts run, the reader holds none: they may move.
    void hold();
    void release();
    template <class Body>
    auto reading(Body body);
    template <class Body>
    auto runningScripts(Body body);
    uint32_t remaining() const { return source_.bytesAvailable() - uint32_t(next_ - window_); }
    void need(uint64_t count);
    void take(std::span<uint8_t> out);
    template <class Number>
    Number number();
    uint8_t byte() { return next_ < end_ ? *next_++ : number<uint8_t>(); }
    template <class Make>
    String* text(uint32_t length, Make make);
    String* text(uint32_t length);
    String* name(uint32_t length);

    template <class T>
    T* remember(ObjectTable& table, T* object);
    ScriptObject* known(const ObjectTable& table, uint32_t index) const;
    ScriptObject* knownInAmf0(uint32_t number);
    ScriptObject* newInstance(ClassClosure* type);
    void storeMember(ScriptObject* object, String* name, Atom value);
    Traits* typeOfMember(const ScriptObject& object, String* name) const;
    Atom fitted(Atom value, Traits* type, const ScriptObject& holder);

    // --- AMF0
    Atom amf0(Amf0Marker marker);
    Atom date();
    Atom amf0Members(ScriptObject* object);
    Atom strictArray();

    // --- AMF3
    Atom amf3();
    uint32_t u29();
    template <class Read>
    ScriptObject* referable(Read read);
    String* amf3String(bool interned);
    String* amf3Name() { return amf3String(true); }
    ScriptObject* xml(uint32_t length);
    ScriptObject* byteArray(uint32_t length);
    ScriptObject* array(uint32_t denseCount);
    ScriptObject* object(uint32_t header);
    uint32_t newClassInfo(uint32_t header);
    void readExternal(ScriptObject* object);
    template <class Vector>
    ScriptObject* numbers(uint32_t count);
    ScriptObject* vector(uint32_t count);
    ScriptObject* dictionary(uint32_t count);

    PlayerToplevel& top_;
    BytesInput message_;
    DataInput& source_;
    const uint8_t *window_ = nullptr, *next_ = nullptr, *end_ = nullptr;
    DataFormat format_;  // of numbers; readExternal may change it

    ObjectTable amf0Objects_, amf3Objects_;
    struct Date {
        Member<ScriptObject> object;
        uint32_t number;  // if dates are counted
    };
    CollectedList<Date> amf0Dates_;  // amf0Objects_ has none
    CollectedList<Member<String>> strings_, memberNames_;
    CollectedList<Member<ClassClosure>> classes_;
    std::vector<ClassInfo> classInfos_;  // of classes_
};

}  // namespace ork2
