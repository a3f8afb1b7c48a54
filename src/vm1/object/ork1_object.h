#pragma once

#include <cstdint>
#include <span>

#include "memory/member.h"
#include "security/context.h"
#include "vm1/object/clip_handle.h"
#include "vm1/object/ork1_atom.h"
#include "vm1/object/ork1_property.h"

template <class T>
class Ork1Hashtable;
struct Ork1NativeCall;
class Ork1ScopeNode;
class Player;
class Ork1PropertyHooks;
class Timeline;

// What code wants of an object that may belong to another movie.
enum class Access {
    kName,  // to hold it as a value, or as a step of a path: the root clip of any movie allows that
    kUse,   // to read or change what is in it
};

// Which native class made an object.
enum Ork1Kind : uint8_t {
    kPlainObject = 0,
    kTextFieldObject = 2,
    kNumberObject = 4,
    kBooleanObject = 5,
    kStringObject = 6,
    kArrayObject = 7,
    kDateObject = 8,
    kSoundObject = 9,
    kXmlObject = 10,
    kXmlNodeObject = 11,
    kCameraObject = 12,
    kMicrophoneObject = 13,
    kNetConnectionObject = 15,
    kNetStreamObject = 16,
    kVideoObject = 17,
    kTextFormatObject = 18,
    kSharedObject = 19,
    kSharedDataObject = 20,
    kPrintJobObject = 21,
    kMovieClipLoaderObject = 22,
    kStyleSheetObject = 23,
    kLoadVarsObject = 25,
    kTextSnapshotObject = 26,
    kBitmapDataObject = 27,
    kDropShadowFilterObject = 28,
    kBlurFilterObject = 29,
    kGlowFilterObject = 30,
    kBevelFilterObject = 31,
    kGradientGlowFilterObject = 32,
    kGradientBevelFilterObject = 33,
    kConvolutionFilterObject = 34,
    kColorMatrixFilterObject = 35,
    kDisplacementMapFilterObject = 36,
    kColorTransformObject = 37,
    kTransformObject = 38,
    kXmlSocketObject = 40,
};

// What few objects have. They share one default block; the first write gives an object a block of its own.
class Ork1Extension final : public GCFinalizable {
  public:
    ~Ork1Extension() override;

    using NativeHook = void (*)(Ork1Object* object, void* nativeData);

    Member<Ork1Hashtable<Ork1PropertyHooks>> hooks;  // accessors and watchers by member name
    AtomMember1 attachedName = Ork1Atom::undefined();
    Member<ClipHandle> holdingHandle, weakHandle;
    OwnedText registeredName;  // linkage name of a class, or of the unknown one of a stored object
    void (*native)(Ork1NativeCall& call) = nullptr;  // dispatcher of a native function
    uint32_t nativeKind = 0;                         // its class number
    uint32_t nativeMethod = 0;                       // which of the dispatcher's methods it is
    NativeHook nativeHook = nullptr;                 // called when the object is destroyed
    void* nativeData = nullptr;                      // the hook frees it
    Member<GCFinalizable> nativeObject;              // or collected data of the native class
    Ork1Atom* interfaces = nullptr;                  // collected; counted references
    uint32_t interfaceCount = 0;
};

// What stands behind a member that is watched, or that has accessors. Accessors serve the objects that
// inherit the member as well, watchers only their own object.
class Ork1PropertyHooks final : public GCFinalizable {
  public:
    AtomMember1 watchCallback = Ork1Atom::undefined();
    AtomMember1 watchData = Ork1Atom::undefined();
    AtomMember1 getter = Ork1Atom::undefined();
    AtomMember1 setter = Ork1Atom::undefined();  // null: the member cannot be written

    // Calls through a record nest only so far: once below version 7, else 64 times.
    bool mayEnter() const { return !running && depth <= 64; }
    class Running {
      public:
        Running(Ork1PropertyHooks* hooks, int32_t version) : hooks_(hooks), counts_(version > 6) {
            if (counts_) {
                ++hooks_->depth;
            } else {
                hooks_->running = true;
            }
        }
        ~Running() {
            if (counts_) {
                --hooks_->depth;
            } else {
                hooks_->running = false;
            }
        }

      private:
        Ork1PropertyHooks* hooks_;
        bool counts_;
    };

    uint8_t depth = 0;
    bool running = false;
    bool isSetterOfMovie = false;  // and not the class library's
};

// An object of the first script machine: members by name, a prototype in the member "__proto__", and who made
// it. Counted and collected.
//
// Member names are interned; whether case counts, and which members a movie sees, depends on the code that
// runs. Lookups, stores and deletions run setters and watchers, so any record address is stale after them.
class Ork1Object : public GCRefCounted {
  public:
    static constexpr uint32_t kMaxChain = 256;  // prototypes that a walk visits

    explicit Ork1Object(Player& player, uint32_t capacity = 4);
    ~Ork1Object() override;
    virtual bool isFunction() const { return ext->nativeKind != 0 || ext->native; }
    Timeline* getDisplayObject() const;  // a clip's timeline, or null

    // --- ork1_object.cpp: records and the extension block
    Player& player() const { return *GC::of(this)->player; }
    bool isWrapper() const {
        return kind == kStringObject || kind == kNumberObject || kind == kBooleanObject;
    }
    void clearProperties();  // for a root clip that is used again
    Ork1Extension& ensureExtension();
    void setAttachedName(Ork1Atom name);
    void setRegisteredName(const char* linkageName);
    void setInterfaces(const Ork1Atom* atoms, uint32_t count);
    Ork1Object* wrappedObject() const {  // of a super object, or null
        return ownValue.get() == Ork1Atom::undefined() ? nullptr : resolveWrapped();
    }
    ClipHandle* clipHandle();  // that holds the object; made on first request
    ClipHandle* weakClipHandle();
    void setNativeData(void* data, Ork1Extension::NativeHook hook);
    // What a native class keeps behind the object, `nativeData` or `nativeObject`; which class, `kind` tells.
    // Natives have no other way there, for `this` and each argument may be another movie's: closed to the
    // running code, both are null. Ask again after a conversion: its script may make it another class's.
    const Ork1Extension& behind();  // in vm1/ork1_machine.h
    Ork1String* nativeString();     // of a String object, likewise

    // --- member_lookup.cpp. Null: there is none, or it may not be reached
    Ork1Property* findProperty(Ork1Atom name);
    Ork1Property* findPropertyByCString(const char* name);
    Ork1Property* findPropertyForBinding(const char* name);  // whatever the case
    Ork1Property* findRecordCaseSensitive(Ork1Atom name);    // no access check
    // Without access check, the case counting as it does for the running movie. `hint` is the number of the
    // record that the caller found last time, in this object or one like it, and is kept up to date.
    [[gnu::always_inline]] Ork1Property* findRecord(Ork1String* name, uint32_t& hint) {
        if (Ork1Property* record = hintedRecord(name, hint)) return record;
        return mayHave(name) ? searchRecords(name, hint) : nullptr;
    }
    Ork1Property* hintedRecord(const Ork1String* name, uint32_t hint) {
        return hint < count && records[hint].key() == name->key() ? &records[hint] : nullptr;
    }
    Ork1Property* findElement(int32_t element) {  // likewise; not below 0
        const uint32_t guess = firstElement + uint32_t(element);
        const bool isThere =
            guess < count && records[guess].key() == Ork1String::elementKey(element) + keyOffset;
        return isThere ? &records[guess] : searchElements(element);
    }
    Ork1Property* findResolveRecord();
    Ork1PropertyHooks* findHooks(Ork1Atom name);
    Ork1Object* getProto();
    uint32_t collectEventFlags();  // of a clip's object and its prototypes
    uint32_t cacheEventFlags();

    // --- member_put.cpp. `flags` are attributes
    Ork1Property* putMember(Ork1Atom name, Ork1Atom value, uint16_t flags = 0);  // null: refused
    // Quick for a new member that needs nothing but its record. Null: putMember() has more to ask.
    Ork1Property* addPlainMember(const Ork1String* name, Ork1Atom value, uint16_t attributes = 0);
    Ork1Property* setMemberByName(const char* name, Ork1Atom value, uint16_t flags = 0);
    bool setStringMember(Ork1Atom name, const char* text);
    bool setStringMemberByName(const char* name, const char* text);
    bool setNumberMemberByName(const char* name, double value);
    bool setBooleanMemberByName(const char* name, bool value);
    bool setProto(Ork1Atom value, uint16_t flags = 0);
    // putMember() for an activation that has just been opened: nobody watches it or asks for rights.
    void putFirstMember(Ork1Atom name, Ork1Atom value, uint16_t attributes) {
        Ork1String* text = payload<Ork1String>(name.word());
        if (!text->isKnownAsPlain() || mayHave(text) || protoObject) {
            putMember(name, value, attributes);
        } else {
            addRecord(text->key(), text->nameBits(), attributes, value.plain());
        }
    }
    // The members "constructor" and "__proto__" of a new object that has no others yet.
    void startAsInstance(Ork1Atom constructor, Ork1Atom proto);
    // The record that a value for the element may simply be written to; a missing one is made, and the length
    // follows. Null: putMember() has more to ask.
    Ork1Property* plainElementToStore(int32_t element);

    // --- member_deletion.cpp
    bool deleteMember(Ork1Atom name);
    void dropAccessors(Ork1Atom name);
    // Of an activation whose call has ended. False: it is still in use, or has become more than its members.
    bool emptyForReuse() {
        if ((flags & ~kOwesArguments) || protoObject || eventFlags) return false;
        for (Ork1Property& record : std::span(records, count)) record.clear();
        if (index) index->clear();
        count = nameBits = flags = 0;
        return true;
    }

    // --- accessors.cpp
    bool watch(Ork1Atom name, Ork1Atom callback, Ork1Atom userData, bool caseSensitive);
    bool unwatch(Ork1Atom name);
    bool addProperty(Ork1Atom name, Ork1Atom getter, Ork1Atom setter, uint16_t attributes);
    bool addNativeAccessor(Ork1Atom name, uint32_t classNumber, uint32_t getter, uint32_t setter,
                           uint16_t attributes, bool isLibrarys = true);
    bool addNativeAccessorByName(const char* name, uint32_t classNumber, uint32_t getter, uint32_t setter,
                                 uint16_t attributes, bool isLibrarys = true);
    bool addNativeAccessors(const char* names, uint32_t classNumber, uint32_t firstMethod);
    void callWatcher(Ork1PropertyHooks* hooks, Ork1Property* record, Ork1Atom* value, bool isNew);

    // --- elements.cpp: arrays, and objects used like them
    int32_t getLength();
    bool getElement(int32_t index, Ork1Atom* out);                                // false leaves *out alone
    Ork1Property* putElement(int32_t index, Ork1Atom value, uint16_t flags = 0);  // as putMember() does
    Ork1Property* setElement(int32_t index, Ork1Atom value);                      // deletes it first
    Ork1Property* copyElement(int32_t from, int32_t to);
    bool setLength(int32_t length, bool create = false);
    bool arrayPop(Ork1Atom* out);
    Ork1Property* arrayPush(Ork1Atom value, uint16_t flags = 0);
    void shiftElements(int32_t by);

    // --- plain_arrays.cpp
    // In what order elements that have moved come among the members: that in which the whole rule stores
    // them.
    enum class Order { kRising, kMovedFallingThenNew };
    // Puts `added` in the place of `removed` elements, in an array whose elements are all there and mean
    // nothing to anybody. False: it is another object, and as before.
    bool splicePlainArray(int32_t start, int32_t removed, std::span<const Ork1Atom> added, Order order);
    // For whoever asks `records` for the names of elements, which may have moved since they got them.
    void nameElements() {
        if (keyOffset) numberElements(0);
    }
    void forgetRow() {  // when not only values change
        row = Row::kUnknown;
        nameElements();
    }

    enum Flag : uint8_t {
        kHasAccessors = 1,
        kHasNativeAccessors = 2,
        kMayResolve = 4,
        kReported = 8,        // the debugger has been told of it, and hears when it goes
        kOwesArguments = 16,  // an activation whose member "arguments" is made when it is asked for
        kHandedOut = 32,      // scripts may hold it; only an activation can exist without that
        kOfClip = 64,         // an Ork1ClipObject
        kBuiltIn = 128,       // made while the class library was installed
    };

    AtomMember1 ownValue = Ork1Atom::undefined();  // what a super object stands for
    uint32_t firstElement = 0;        // a guess at the record of element 0: elements mostly stand in a row
    uint32_t keyOffset = 0;           // of elements, from the keys of their names
    Member<Ork1Object> protoObject;   // value of "__proto__", when that is an object
    Member<Ork1PropertyTable> index;  // null for small objects
    Ork1Property* records = nullptr;  // collected; nameElements() before names are read from them
    uint32_t count = 0;               // records in use, emptied ones too
    uint32_t capacity = 0;
    uint8_t flags = 0;
    Ork1Kind kind = kPlainObject;
    enum class Row : uint8_t { kUnknown, kRising, kFalling } row = Row::kUnknown;  // see plain_arrays.cpp
    bool takesFromOthers = false;  // a movie of another site has put objects, functions or accessors into it
    uint32_t nameBits = 0;         // of all names that it has had: one without its bits is surely missing
    uint32_t protoHint = 0;        // for the record of "__proto__"
    uint32_t eventFlags = 0;       // a bit for each clip event whose handler it holds
    Member<SecurityContext> securityContext;           // of the movie whose code made it
    AtomMember1 functionName = Ork1Atom::undefined();  // a native one has that of the class library, or none
    Ork1Extension* ext;                                // never null

  private:
    static constexpr uint32_t kIndexedFrom = 8;  // records: smaller objects are scanned

    bool mayHave(const Ork1String* name) const { return !(name->nameBits() & ~nameBits); }
    Ork1Object* resolveWrapped() const;
    Ork1Property* searchRecords(Ork1String* name, uint32_t& hint);
    Ork1Property* searchRecords(Ork1String* name, uint32_t& hint, bool caseSensitive);
    Ork1Property* searchElements(int32_t element);
    Ork1Property* searchKey(uint32_t key, bool caseSensitive);
    Ork1Property* addRecord(uint32_t key, uint32_t bits, uint16_t attributes, Ork1Atom value = {}) {
        if (count == capacity && !makeRoom()) return nullptr;
        Ork1Property* record = &records[count++];
        record->start(key, attributes, value);
        nameBits |= bits;
        if (index || count > kIndexedFrom) [[unlikely]]
            indexLastRecord();
        return record;
    }
    [[gnu::noinline]] bool makeRoom(uint32_t wanted = 1);
    void indexLastRecord();
    void removeRecord(Ork1Property* record);
    bool mayInheritSetters() const;
    bool takesNewMember(const Ork1String* name) const;
    uint32_t ownKey(uint32_t key) const { return key & 1 ? key + keyOffset : key; }  // of a name's
    Ork1Property* lengthOfPlainArray();
    void numberElements(uint32_t offset);
    bool endsWithRow(int32_t length, Row wanted);
    bool continuesRow(uint32_t key, uint16_t attributes) const;
    void leaveRow(const Ork1Property* record);
    void leaveNames();
    int32_t spliceRow(int32_t length, int32_t start, int32_t removed, std::span<const Ork1Atom> added);
    void unshiftFallingRow(int32_t length, std::span<const Ork1Atom> added);
    void moveElements(int32_t start, int32_t removed, int32_t added, Order order, int32_t length);
    Ork1Property* putMemberByAllRules(Ork1Atom name, Ork1Atom value, uint16_t flags);
    Ork1Property* findOwedArguments(Ork1String* name);
    Ork1Property* findInheritedSetter(Ork1Atom name, Ork1PropertyHooks** hooks);
    Ork1Property* runHooks(Ork1Atom name, Ork1Atom* value, Ork1Property* record, Ork1PropertyHooks* inherited,
                           bool isNew);
    void followArrayRules(Ork1String* name, Ork1Atom value);
    void noteSpecialName(Ork1Atom name, Ork1Property* record);
    Ork1PropertyHooks* makeHooks(Ork1Atom name, bool caseSensitive);
    void deleteElement(int32_t index);
    void removeElement(int32_t index);
    void removeElements(int32_t from, int32_t to);
    bool mayAccess(Access kind);
};

bool isHiddenFrom(uint16_t attributes, int32_t movieVersion);

// The object that scripts see of a clip.
class Ork1ClipObject final : public Ork1Object {
  public:
    Ork1ClipObject(Player& player, Timeline* timeline);
    ~Ork1ClipObject() override;

    Member<Timeline> timeline;
    Member<Ork1ScopeNode> scope;  // see Ork1Machine::scopeOfClip()
};

inline Timeline* Ork1Object::getDisplayObject() const {
    return flags & kOfClip ? static_cast<const Ork1ClipObject*>(this)->timeline.get() : nullptr;
}
