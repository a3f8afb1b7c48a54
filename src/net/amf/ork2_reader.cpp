/*
 * Turns AMF0 and AMF3 bytes into values of the second machine, from a message or from a DataInput.
 * The public calls hold the source's window of bytes, read a marker and recurse by its kind;
 * around work that may run scripts the window is given back and then fetched anew. Objects that
 * can hold others enter the table of their encoding before their contents are read, so that these
 * can refer to them by number. AMF3 has further tables of strings and classes, filled in the order
 * of the bytes. Values that refer to each other therefore need the same reader, in their order.
 */
#include "net/amf/ork2_reader.h"

#include "api/utils/byte_array.h"
#include "api/utils/dictionary.h"
#include "api/utils/dictionary.natives.h"
#include "api/utils/object_streams.h"
#include "api/utils/object_streams.natives.h"
#include "api/xml/xml_document.natives.h"
#include "net/amf/element_types.h"
#include "net/amf/ork2_attempt.h"
#include "net/amf/ork2_markers.h"
#include "net/amf/xml_blanks.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/classes/arrays/vector.h"
#include "vm2/classes/dates/date.h"
#include "vm2/classes/heap_scratch.h"
#include "vm2/classes/xml/xml.h"
#include "vm2/exec/exception.h"

namespace ork2 {

// Without a source the reader takes from its own message_, and amf0() compares the two addresses
// to tell this case. Dates count as AMF0 objects from the start if there is a source; for a
// message that stays open until knownInAmf0() decides.
AmfReader::AmfReader(PlayerToplevel& toplevel, std::span<const uint8_t> message, DataInput* source)
    : areDatesCounted(source != nullptr),
      top_(toplevel),
      message_(message),
      source_(source ? *source : message_),
      amf0Objects_(toplevel.gc()),
      amf3Objects_(toplevel.gc()),
      amf0Dates_(toplevel.gc()),
      strings_(toplevel.gc()),
      memberNames_(toplevel.gc()),
      classes_(toplevel.gc()) {}

// --- Bytes

void AmfReader::hold() {
    const std::span<const uint8_t> window = source_.window();
    window_ = next_ = window.data();
    end_ = next_ + window.size();
}

void AmfReader::release() {
    // Only here does the source learn how far the reader got: after 30 bytes of a window of 100 it
    // skips 30. With the pointers null, a second release() skips nothing, which matters when an
    // error leaves runningScripts() and passes through reading().
    source_.skip(uint32_t(next_ - window_));
    window_ = next_ = end_ = nullptr;
}

template <class Body>
auto AmfReader::reading(Body body) {
    hold();
    const Finally released([this] { release(); });
    return body();
}

template <class Body>
auto AmfReader::runningScripts(Body body) {
    struct Holding {
        ~Holding() { reader.hold(); }
        AmfReader& reader;
    };
    // Comes first, so that scripts find the source just behind what was read and can read on from
    // there. No pointer or view into the old window may be used after this call.
    release();
    const Holding again{*this};  // not after an error, which ends the reading around it too
    return body();
}

void AmfReader::need(uint64_t count) {
    // Consumes nothing. The count has 64 bits, so a caller can multiply a 32-bit count by an
    // element size without wrapping.
    if (count > size_t(end_ - next_) && count > remaining()) source_.throwTooFew(top_);
}

void AmfReader::take(std::span<uint8_t> out) {
    // What crosses the end of the window is copied by the source itself, which moves it, so the
    // window is fetched again. need() comes first, because BytesInput::read() relies on enough
    // being left.
    if (out.size() > size_t(end_ - next_)) {
        need(out.size());
        return runningScripts([&] { source_.read(out); });
    }
    std::copy_n(next_, out.size(), out.data());
    next_ += out.size();
}

template <class Number>
Number AmfReader::number() {
    std::array<uint8_t, sizeof(Number)> bytes;
    take(bytes);
    // In big-endian order the bytes 01 02 make 258, in little-endian order 513. The lengths of
    // AMF0 pass through here too, so format_ governs them as well.
    if (format_.order != std::endian::native) std::ranges::reverse(bytes);
    const auto value = std::bit_cast<Number>(bytes);
    return value == value ? value : Number(makeNaN());  // one with chosen bits could pass for a pointer
}

// Gives make(bytes) the next bytes, which are valid for its call.
template <class Make>
String* AmfReader::text(uint32_t length, Make make) {
    need(length);
    if (length <= size_t(end_ - next_)) {
        // The view points into the window itself, so `make` must neither run scripts nor keep it.
        next_ += length;
        return make(std::string_view(reinterpret_cast<const char*>(next_ - length), length));
    }
    // A length of 0 took the branch above, so an empty copy here means that memory ran out.
    const HeapScratch<uint8_t> copy(top_.gc(), length);
    if (copy.empty()) top_.throwMemoryError();
    take(copy);
    return make(asText(copy));
}

String* AmfReader::text(uint32_t length) {
    return text(length, [&](std::string_view utf8) { return top_.core().newString(utf8); });
}

String* AmfReader::name(uint32_t length) {
    return text(length, [&](std::string_view utf8) { return top_.core().internStringUTF8(utf8); });
}

// --- Objects

template <class T>
T* AmfReader::remember(ObjectTable& table, T* object) {
    // The place in the table is the number that later bytes use. So whatever contains other values
    // must be added before these are read; an object that holds itself is then found.
    if (!table.add(object)) top_.throwMemoryError();
    return object;
}

ScriptObject* AmfReader::known(const ObjectTable& table, uint32_t index) const {
    if (index >= table.size()) top_.throwRangeError(ErrorId::kIndexOutOfBounds);
    return table[index];
}

// A class may stand for values that are no objects, as String does.
ScriptObject* AmfReader::newInstance(ClassClosure* type) {
    if (type == top_.builtinClass(CoreClass::kObject)) return top_.newPlainObject(Shape::kUsualRoom);
    const auto construct = [&] {
        Atom argv[] = {Atom::null()};
        const Atom made = type->construct(0, argv);
        return made.isObject() ? made.object() : top_.newPlainObject(Shape::kUsualRoom);
    };
    return runningScripts([&] {
        // With outlivesConstructors there are three tries: the constructor, then newInstance(),
        // and at last a plain object. Without it the constructor's error ends the reading.
        if (!outlivesConstructors) return construct();
        ScriptObject* made = nullptr;
        if (!attempt(top_.core(), [&] { made = construct(); }) &&
            !attempt(top_.core(), [&] { made = type->newInstance(); }))
            made = top_.newPlainObject(Shape::kUsualRoom);
        return made;
    });
}

// What the object does not take is told to the author and left out.
void AmfReader::storeMember(ScriptObject* object, String* name, Atom value) {
    OrkCore& core = top_.core();
    if (object->traits() == core.traits.object) return object->setAtomProperty(name->atom(), value);
    runningScripts([&] {
        // The bytes of the value are read already, so a member that is refused does not disturb
        // those behind it.
        attempt(core, [&] {
            top_.setPublicProperty(object->atom(), name, fitted(value, typeOfMember(*object, name), *object));
        });
    });
}

Traits* AmfReader::typeOfMember(const ScriptObject& object, String* name) const {
    const Binding binding = object.traits()->findBinding({top_.core().publicNamespace, name});
    if (binding.kind() == Binding::kVariable) return object.traits()->slots()[binding.index()].type;
    if (!binding.hasSetter()) return nullptr;
    MethodInfo& setter = *object.vtable->method(binding.setterId())->method;
    // The parameter types can be asked for once the signature is resolved. Parameter 0 is the
    // receiver, so 1 is the new value.
    setter.resolveSignature(&top_);
    return setter.paramType(1);
}

// The bytes name no class without an alias. So a vector of objects whose elements all fit becomes
// that of the member which takes it.
Atom AmfReader::fitted(Atom value, Traits* type, const ScriptObject& holder) {
    OrkCore& core = top_.core();
    // What goes on from here is a vector of Object that meets a member of another vector type. The
    // rest passes unchanged.
    if (!type || !type->element || !value.isObject() || core.istype(value, type)) return value;
    if (value.object()->traits()->element != core.traits.object) return value;
    guardWalk(top_);
    ClassClosure* wanted = nullptr;
    // A failed lookup leaves `wanted` null. As it goes by name, it can also find another class of
    // that name, hence the comparison of traits below.
    tryScript(core, Catch::kSwallow, [&] {
        wanted = top_.getClassByName(*holder.vtable->poolEnv->domainEnv, type->getQualifiedName());
    });
    if (!wanted || wanted->instanceTraits() != type) return value;
    const auto& given = *static_cast<ObjectVectorObject*>(value.object());
    auto* const made = static_cast<ObjectVectorObject*>(wanted->newInstance());
    // One element that does not fit, even the last, gives back the vector as it was read. Null is
    // let through.
    for (uint32_t i = 0; i < given.length(); ++i) {
        const Atom element = fitted(given.get(i), type->element, holder);
        if (!element.isNull() && !core.istype(element, type->element)) return value;
        made->setUintProperty(i, element);
    }
    made->fixed = given.fixed;
    // The new vector takes over the number of the old one, so a later reference gives the same
    // object that the member holds.
    for (uint32_t i = amf3Objects_.size(); i--;) {  // for what refers to it; it was read just now
        if (amf3Objects_[i] != &given) continue;
        amf3Objects_[i] = made;
        break;
    }
    return made->atom();
}

void AmfReader::beginWithin(ScriptObject* object) {
    remember(amf0Objects_, object);
}

String* AmfReader::readName(uint32_t objectEncoding) {
    return reading(
        [&] { return objectEncoding < DataFormat::kAmf3 ? name(number<uint16_t>()) : amf3Name(); });
}

// --- AMF0

Atom AmfReader::readAmf0() {
    return reading([&] { return amf0(Amf0Marker(byte())); });
}

// The caller reads the marker, because amf0Members() must first see whether it ends the object.
Atom AmfReader::amf0(Amf0Marker marker) {
    using enum Amf0Marker;
    switch (marker) {
        case kNumber:
            return top_.toAtom(number<double>());
        case kBoolean:
            return Atom::fromBool(byte());
        case kString:
            return text(number<uint16_t>())->atom();
        case kLongString:
            return text(number<uint32_t>())->atom();
        case kXmlDocument: {
            String* const source = text(number<uint32_t>());
            return remember(amf0Objects_,
                            runningScripts([&] { return top_.make(XMLDocumentNatives::kClass, source); }))
                ->atom();
        }
        case kNull:
            return Atom::null();
        case kObject:
            return amf0Members(remember(amf0Objects_, top_.newPlainObject(Shape::kUsualRoom)));
        case kTypedObject: {
            String* const alias = name(number<uint16_t>());
            return amf0Members(remember(amf0Objects_, newInstance(top_.getClassForAlias(alias))));
        }
        case kEcmaArray: {
            ArrayObject* const array = remember(amf0Objects_, ArrayObject::make(top_));
            // This is the length of the array and not the number of members, so need() is not
            // asked: an array of length 1000 can have a single member.
            array->setLength(number<uint32_t>());
            return amf0Members(array);
        }
        case kStrictArray:
            return strictArray();
        case kReference:
            return knownInAmf0(number<uint16_t>())->atom();
        case kDate:
            return date();
        case kSwitchToAmf3:
            return &source_ == &message_ ? amf3() : Atom::undefined();
        // Undefined itself and unknown markers both end here; nothing behind the marker is taken.
        default:
            return Atom::undefined();
    }
}

Atom AmfReader::date() {
    const DateTime time(number<double>());
    number<uint16_t>();  // the writer's time zone
    DateObject* const date = DateObject::make(top_, time);
    // The date gets the number it has if dates count: with two objects and one date before it, 3.
    // It stays out of amf0Objects_, so counting without dates remains possible.
    if (!amf0Dates_.add(Date{date, amf0Objects_.size() + amf0Dates_.size()})) top_.throwMemoryError();
    return date->atom();
}

ScriptObject* AmfReader::knownInAmf0(uint32_t number) {
    const uint32_t objects = amf0Objects_.size();
    // A number beyond the objects, but within objects and dates together, makes sense only if
    // dates were counted. From then on they are, for the rest of this reader.
    areDatesCounted |= number >= objects && number < objects + amf0Dates_.size();
    if (!areDatesCounted) return known(amf0Objects_, number);
    // Dates were added with rising numbers, so they can be searched. For an object the dates
    // before it are subtracted: after object, date, object the number 2 gives amf0Objects_[2 - 1].
    const Date* const next = std::ranges::lower_bound(amf0Dates_, number, {}, &Date::number);
    if (next != amf0Dates_.end() && next->number == number) return next->object;
    return known(amf0Objects_, number - uint32_t(next - amf0Dates_.begin()));
}

Atom AmfReader::amf0Members(ScriptObject* object) {
    guardWalk(top_);
    for (;;) {
        String* const key = name(number<uint16_t>());
        const auto marker = Amf0Marker(byte());
        // The marker alone ends the list, whatever the name in front of it. An empty name with
        // another marker is a member like the rest.
        if (marker == Amf0Marker::kObjectEnd) return object->atom();
        storeMember(object, key, amf0(marker));
    }
}

Atom AmfReader::strictArray() {
    guardWalk(top_);
    const auto length = number<uint32_t>();
    // An element takes at least its marker, so a length above the number of bytes left cannot be
    // true.
    need(length);
    ArrayObject* const array = remember(amf0Objects_, ArrayObject::make(top_));
    for (uint32_t i = 0; i < length; ++i) array->setUintProperty(i, amf0(Amf0Marker(byte())));
    return array->atom();
}

// --- AMF3

Atom AmfReader::readAmf3() {
    return reading([&] { return amf3(); });
}

uint32_t AmfReader::u29() {  // seven bits a byte, but eight in a fourth
    // The top bit of the first three bytes says that another follows: 81 00 gives 1 << 7 | 0 =
    // 128. Three times 7 bits and 8 more make 29.
    uint32_t value = 0;
    for (int i = 0; i < 3; ++i) {
        const uint8_t next = byte();
        value = value << 7 | (next & 0x7F);
        if (!(next & 0x80)) return value;
    }
    return value << 8 | byte();
}

// The header of an object is the number of one that was read before, or a count for `read`.
template <class Read>
ScriptObject* AmfReader::referable(Read read) {
    // Nested AMF3 values come through here, so this guard limits their depth. Header 4 refers to
    // entry 2; header 5 starts a new object with the count 2, which `read` must add to the table
    // itself.
    guardWalk(top_);
    const uint32_t header = u29();
    return header & 1 ? read(header >> 1) : known(amf3Objects_, header >> 1);
}

Atom AmfReader::amf3() {
    using enum Amf3Marker;
    const auto marker = Amf3Marker(byte());
    if (marker > kByteArray && !readsAllVersions && !top_.core().runsVersion10())
        top_.throwRangeError(ErrorId::kIndexOutOfBounds);
    switch (marker) {
        case kUndefined:
            return Atom::undefined();
        case kNull:
            return Atom::null();
        case kFalse:
        case kTrue:
            return Atom::fromBool(marker == kTrue);
        case kInteger:
            // The shifts extend the sign of 29 bits: 0x1FFFFFFF << 3 is 0xFFFFFFF8, and >> 3 makes
            // that -1.
            return Atom::fromSmallInt(int32_t(u29() << 3) >> 3);
        case kDouble:
            return top_.toAtom(number<double>());
        case kString:
            return amf3String(false)->atom();
        case kXmlDocument:
            return referable([&](uint32_t length) {
                       String* const source = text(length);
                       return remember(amf3Objects_, runningScripts([&] {
                                           return top_.make(XMLDocumentNatives::kClass, source);
                                       }));
                   })
                ->atom();
        case kXml:
            return referable([&](uint32_t length) { return remember(amf3Objects_, xml(length)); })->atom();
        case kDate:
            return referable([&](uint32_t) {
                       return remember(amf3Objects_, DateObject::make(top_, DateTime(number<double>())));
                   })
                ->atom();
        case kArray:
            return referable([&](uint32_t count) { return array(count); })->atom();
        case kObject:
            return referable([&](uint32_t header) { return object(header); })->atom();
        case kByteArray:
            return referable([&](uint32_t length) { return byteArray(length); })->atom();
        case kIntVector:
            return referable([&](uint32_t count) { return numbers<IntVectorObject>(count); })->atom();
        case kUintVector:
            return referable([&](uint32_t count) { return numbers<UIntVectorObject>(count); })->atom();
        case kDoubleVector:
            return referable([&](uint32_t count) { return numbers<DoubleVectorObject>(count); })->atom();
        case kObjectVector:
            return referable([&](uint32_t count) { return vector(count); })->atom();
        case kDictionary:
            return referable([&](uint32_t count) { return dictionary(count); })->atom();
    }
    // The switch has a case for each marker of the enum, so a byte that is none throws here, where
    // amf0() would give undefined.
    top_.throwRangeError(ErrorId::kIndexOutOfBounds);
}

// An entry of the table that was once asked for as a name stays interned.
String* AmfReader::amf3String(bool interned) {
    const uint32_t header = u29(), index = header >> 1;
    if (header & 1) {
        // The empty string gets no number. AmfWriter::amf3String() keeps the same rule; if one
        // side broke it, later references would miss by one.
        if (!index) return top_.core().names.empty;
        String* const string = interned ? name(index) : text(index);
        if (!strings_.add(string)) top_.throwMemoryError();
        return string;
    }
    if (index >= strings_.size()) top_.throwRangeError(ErrorId::kIndexOutOfBounds);
    if (interned && !strings_[index]->isInterned())
        strings_[index] = top_.core().internString(strings_[index]);
    return strings_[index];
}

ScriptObject* AmfReader::xml(uint32_t length) {
    bool isLaidOut = false;
    String* const source = text(length, [&](std::string_view utf8) {
        isLaidOut = firstBlanks(utf8).find('\n') != utf8.npos;
        return top_.core().newString(utf8);
    });
    // The setting is shared by the XML class, so it is put back at the end. It stays on only if
    // the first blanks hold a new line, as in a text that was laid out. AmfWriter::xml() writes a
    // meaningful new line there as a character reference, so it is not taken for layout.
    bool& ignoresBlanks = XMLClass::of(top_).settings.ignoreWhitespace;
    const Finally restored([&ignoresBlanks, before = ignoresBlanks] { ignoresBlanks = before; });
    ignoresBlanks &= isLaidOut;
    return runningScripts([&] { return top_.make(top_.builtinClass(CoreClass::kXml), source); });
}

ScriptObject* AmfReader::byteArray(uint32_t length) {
    // Checked before setLength(), so that a false length does not ask for memory.
    need(length);
    ByteArrayObject* const bytes = remember(amf3Objects_, ByteArrayObject::make(top_));
    bytes->setLength(length);
    take(bytes->bytes());
    return bytes;
}

ScriptObject* AmfReader::array(uint32_t denseCount) {
    need(denseCount);
    ArrayObject* const array = remember(amf3Objects_, ArrayObject::make(top_));
    // The named members end with an empty name, and the dense elements follow, though their count
    // came first.
    for (String* key = amf3Name(); !key->empty(); key = amf3Name()) storeMember(array, key, amf3());
    for (uint32_t i = 0; i < denseCount; ++i) array->setUintProperty(i, amf3());
    return array;
}

ScriptObject* AmfReader::object(uint32_t header) {
    // referable() has taken off the lowest bit. The next one tells a new class from the number of
    // a known one: a whole header of 11 arrives as 5, so the class is new and newClassInfo() gets
    // 2, which means dynamic and without names.
    const uint32_t index = header & 1 ? newClassInfo(header >> 1) : header >> 1;
    if (index >= classInfos_.size()) top_.throwRangeError(ErrorId::kIndexOutOfBounds);
    // A copy, for the values read below can add classes and so move the vector.
    const ClassInfo info = classInfos_[index];
    ScriptObject* const made = remember(amf3Objects_, newInstance(classes_[index]));
    if (info.isExternalizable) {
        readExternal(made);
        return made;
    }
    for (uint32_t i = 0; i < info.nameCount; ++i) {
        const Atom value = amf3();
        storeMember(made, memberNames_[info.firstName + i], value);
    }
    if (!info.isDynamic) return made;
    for (String* key = amf3Name(); !key->empty(); key = amf3Name()) storeMember(made, key, amf3());
    return made;
}

// Its place in the table. `header` is what is left of it: two flags and the number of names.
uint32_t AmfReader::newClassInfo(uint32_t header) {
    String* const alias = amf3Name();
    ClassClosure* const type = top_.getClassForAlias(alias);
    // The names form one run from here on, as reading a name adds no other class.
    const ClassInfo info{.firstName = memberNames_.size(),
                         .nameCount = header >> 2,
                         .isDynamic = bool(header & 2),
                         .isExternalizable = bool(header & 1)};
    // The flag comes from the bytes and the class from the alias, so the two can disagree. Without
    // the interface there is no readExternal to rely on.
    if (info.isExternalizable &&
        !type->instanceTraits()->isSubtypeOf(top_.vm().classTraits(IExternalizableNatives::kClass)))
        top_.throwArgumentError(ErrorId::kNotExternalizable, alias);
    need(info.nameCount);
    for (uint32_t i = 0; i < info.nameCount; ++i) {
        if (!memberNames_.add(amf3Name())) top_.throwMemoryError();
    }
    // classes_ and classInfos_ share their indexes, so they must grow together.
    if (!classes_.add(type)) top_.throwMemoryError();
    classInfos_.push_back(info);
    return classes_.size() - 1;
}

void AmfReader::readExternal(ScriptObject* object) {
    auto* const input = top_.make<ObjectInputObject>(ObjectInputNatives::kClass);
    // A script can keep the input object, while the reader lies on the stack. So the link is cut
    // when the call ends.
    input->reader = this;
    const Finally ended([&] { input->reader = nullptr; });
    runningScripts([&] { top_.callMethod(object->atom(), top_.vm().name<"readExternal">(), input); });
}

template <class Vector>
ScriptObject* AmfReader::numbers(uint32_t count) {
    using Number = typename Vector::Element;
    const bool isFixed = byte();
    // Three doubles need 24 bytes. This comes before the vector is made at its full length.
    need(uint64_t{count} * sizeof(Number));
    Vector* const vector = remember(amf3Objects_, Vector::make(top_, count));
    for (Number& element : vector->elements.numbers()) element = number<Number>();
    vector->fixed = isFixed;
    return vector;
}

// It grows as its elements arrive: each could be such a vector, of the same length.
ScriptObject* AmfReader::vector(uint32_t count) {
    const bool isFixed = byte();
    ClassClosure* const type = elementTypeNamed(top_, amf3Name());
    if (type && type->instanceTraits()->is(Traits::kNumeric))
        top_.throwArgumentError(ErrorId::kInvalidParameter);
    need(count);
    ObjectVectorObject* const vector = remember(amf3Objects_, ObjectVectorObject::make(top_, type));
    for (uint32_t i = 0; i < count; ++i) {
        const Atom value = amf3();
        // The value is complete before the window is released, since converting it can run a
        // script.
        runningScripts([&] { vector->setUintProperty(i, value); });  // String elements are converted
    }
    // Set last, because the vector has to grow until here.
    vector->fixed = isFixed;
    return vector;
}

ScriptObject* AmfReader::dictionary(uint32_t count) {
    const bool hasWeakKeys = byte();
    // An entry has at least two markers, one for the key and one for the value.
    need(uint64_t{count} * 2);
    auto* const table =
        remember(amf3Objects_, top_.make<DictionaryObject>(DictionaryNatives::kClass, hasWeakKeys));
    for (uint32_t i = 0; i < count; ++i) {
        const Atom key = amf3();
        const Atom value = amf3();
        // Other keys are refused. AmfWriter::dictionary() writes integer keys as strings, which
        // pass.
        if (!key.isString() && !key.isObject()) top_.throwArgumentError(ErrorId::kInvalidParameter);
        table->setAtomProperty(key.isString() ? top_.core().intern(key)->atom() : key, value);
    }
    return table;
}

}  // namespace ork2
