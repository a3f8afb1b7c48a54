#pragma once

#include <deque>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "net/amf/stream.h"

// Values as bytes have them, without a script machine: to compare them, and to carry them over from one
// encoding to the other. No script runs, so classes are only names here.
//
// The bytes are anybody's, and texts lie in them: they must outlive the values.

struct AmfValue {
    enum class Kind : uint8_t {
        kUndefined,
        kNull,
        kBoolean,
        kNumber,
        kString,
        // Those below are objects, which references can name.
        kHolder,  // that the members of a stored object belong to
        kDate,
        kXmlDocument,
        kXml,
        kBytes,
        kNumberVector,
        kArray,
        kObject,
        kObjectVector,
        kDictionary,
    };
    bool isObject() const { return kind >= Kind::kHolder; }

    Kind kind = Kind::kUndefined;
    uint8_t marker = 0;          // of a vector of numbers
    bool isOn = false;           // a boolean, a fixed vector, weak keys
    double number = 0;           // or the time of a date
    uint32_t length = 0;         // of an array that may have holes, or of a vector of numbers
    std::string_view text = {};  // or the bytes of numbers, or the name of a class
    std::vector<std::pair<std::string, const AmfValue*>> members = {};
    std::vector<const AmfValue*> elements = {};  // of a dictionary: each key before its value
};

// Objects of one tree that stand for their likes in another.
using AmfStandIns = std::unordered_map<const AmfValue*, const AmfValue*>;

class AmfTreeReader {
  public:
    AmfTreeReader(std::span<const uint8_t> bytes, AmfDataForm form) : stream(bytes), form_(form) {}

    std::string_view readName() { return isAmf3() ? amf3String() : stream.readString(); }
    const AmfValue& readValue();
    void beginWithin(const AmfValue& holder) { objects_.push_back(&holder); }
    // Once something could not be read, nothing that follows can be: an object that writes itself, too deep a
    // nesting, or a reference behind a date, if the form does not tell whose it is.
    bool failed() const { return hasFailed_ || stream.failed(); }
    std::span<const AmfValue* const> objects() const { return objects_; }  // by their numbers

    AmfDataReader stream;

  private:
    using Kind = AmfValue::Kind;
    struct ClassInfo {
        std::string_view name;
        std::vector<std::string_view> members;
        bool isDynamic;
    };
    bool isAmf3() const { return form_ >= AmfDataForm::kAmf3; }
    AmfValue& make(Kind kind) { return values_.emplace_back(AmfValue{.kind = kind}); }
    const AmfValue& fail();
    const AmfValue& known(uint32_t number);
    template <class Read>
    const AmfValue& nested(Read read);
    template <class Read>
    const AmfValue& referable(Kind kind, Read read);

    const AmfValue& amf0(Amf0Marker marker);
    const AmfValue& amf0Array(bool isStrict);
    const AmfValue& amf0Object(std::string_view className);

    const AmfValue& amf3();
    std::string_view amf3String();
    void amf3Members(AmfValue& object);
    void amf3Object(AmfValue& object, uint32_t header);
    void readElements(AmfValue& value, uint64_t count);

    const AmfDataForm form_;
    bool hasFailed_ = false;
    uint32_t depth_ = 0;
    std::deque<AmfValue> values_;
    std::vector<const AmfValue*> objects_;
    std::optional<uint32_t> firstDate_;  // in AMF0: how many objects came before it
    std::vector<std::string_view> strings_;
    std::vector<ClassInfo> classes_;
};

class AmfTreeWriter {
  public:
    // AMF0 is that of the first machine. kComparable gives equal values equal bytes, whatever encoding and
    // order they came in.
    enum class Form : uint8_t { kAmf0, kAmf3, kComparable };

    AmfTreeWriter(AmfDataWriter& stream, Form form) : stream_(stream), form_(form) {}
    const AmfStandIns* standIns = nullptr;  // written in place of others

    void writeName(std::string_view name) {
        form_ == Form::kAmf0 ? stream_.writeString(name) : amf3String(name);
    }
    void writeValue(const AmfValue& value);
    void beginWithin(const AmfValue& holder) { enter(holder, true); }
    bool failed() const { return hasFailed_; }                             // too deep a nesting
    std::span<const AmfValue* const> objects() const { return written_; }  // by their numbers
    AmfDataForm dataForm() const {
        if (form_ != Form::kAmf0) return AmfDataForm::kAmf3;
        return hasUnclearReferences_ ? AmfDataForm::kAmf0OfFirstMachine : AmfDataForm::kAmf0;
    }

  private:
    using Members = std::vector<std::pair<std::string, const AmfValue*>>;
    struct Written {
        uint32_t number;
        bool isOpen;  // its content is still being written
    };
    void enter(const AmfValue& object, bool isOpen) {
        objects_[&object] = {uint32_t(written_.size()), isOpen};
        written_.push_back(&object);
    }
    void amf0(const AmfValue& value);
    void amf0Content(const AmfValue& value);
    void amf0Members(const AmfValue& value);
    void amf3(const AmfValue& value);
    void amf3Content(const AmfValue& value);
    void amf3String(std::string_view text);
    void amf3Members(const AmfValue& value);
    void count(size_t number) { stream_.writeU29(uint32_t(number << 1 | 1)); }

    AmfDataWriter& stream_;
    const Form form_;
    bool hasFailed_ = false;
    uint32_t depth_ = 0;
    std::optional<uint32_t> firstDate_;
    bool hasUnclearReferences_ = false;
    std::unordered_map<const AmfValue*, Written> objects_;
    std::vector<const AmfValue*> written_;
    std::unordered_map<std::string, uint32_t> strings_;
};
