#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "display/action_queue.h"
#include "display/display_list.h"
#include "foundation/numbers.h"
#include "memory/root_region.h"
#include "player/core/player.h"
#include "player/core/rights.h"
#include "player/movie/movie.h"
#include "vm1/interp/action_stack.h"
#include "vm1/interp/register_stack.h"
#include "vm1/object/ork1_atom.h"
#include "vm1/object/ork1_function.h"
#include "vm1/object/ork1_object.h"
#include "vm1/object/ork1_string.h"

class ActionFrame;
class CharBuffer;
class DisplayObject;
class ActionQueue;
class GuestListeners;
class Ork1ActionContext;
class Ork1InternTable;
struct ClipLoads;

// The first script machine of a player: what its actions, natives and the player core call.
//
// Values are atoms. Conversions and lookups may run scripts of the movie (valueOf, toString, getters), which
// may do anything, the removal of the clip that asks included. Texts and names follow the rules of the movie
// whose code runs (`Player::movieVersion`). Everything runs on the script thread.
class Ork1Machine final : public GCRootRegion {
  public:
    explicit Ork1Machine(Player& player);
    ~Ork1Machine() override;

    // --- values.cpp: makers of values
    Ork1Atom number(double value);
    Ork1Atom integer(int64_t value);
    Ork1Atom text(const char* text);  // a string, by the rules of the running movie
    Ork1Atom text(const char* text, int32_t movieVersion);
    Ork1Atom objectAtom(Ork1Object* object);  // a clip's object gives the clip's reference; null undefined
    Ork1Atom clipAtom(Timeline* clip);        // makes its script object if need be
    Timeline* clipOf(Ork1Atom value);         // of a clip reference or a clip's object; else null
    Ork1Atom withName(Ork1Atom value, Ork1Atom name);  // the value as a named value, or without its name
    Ork1Atom typeOf(Ork1Atom value);                   // "number" and so on

    // --- names.cpp: interned strings
    Ork1Atom makeName(const char* text);  // by the rules of the running movie
    Ork1Atom makeName(const char* text, int32_t movieVersion);
    Ork1Atom internString(Ork1String* string);
    Ork1Atom indexName(int32_t index);  // of an array element
    bool caseSensitive() const {        // names of the running movie
        return player.currentMovie && player.currentMovie->caseSensitive;
    }
    bool isSameName(Ork1String* name, Ork1Atom other) const {
        return name == other.text() || (!caseSensitive() && name->lowerName() == other.text()->lowerName());
    }
    int32_t version() const {  // of the movie whose code runs
        const Ork1ActionContext* context = player.displayList.actions.currentContext;
        return context && context->version ? context->version : player.movieVersion();
    }
    // Code of movies up to version 4 knows no NaN and no words for booleans, writes paths with slashes only,
    // and is told scales and angles as the matrix has them, in 16.16.
    bool isLegacyCode() const {
        const Ork1ActionContext* context = player.displayList.actions.currentContext;
        return context && context->legacyRules;
    }
    int32_t clipPropertyIndexByName(Ork1Atom name);  // 0 "_x" to 21 "_ymouse"; -1: it is none

    // --- objects.cpp: makers of objects; null when there is no memory
    Ork1Object* newObject(uint32_t capacity = 4);       // without a prototype
    Ork1Object* newPlainObject(uint32_t capacity = 4);  // as of `{}` in a script
    Ork1Object* newArray(uint32_t capacity = 4);
    Ork1Function* newFunctionObject();
    Ork1Object* makeArgumentsObject(const Ork1Atom* arguments, uint32_t count, Ork1Object* callee,
                                    Ork1Object* caller);
    // The members "constructor" and "__proto__" of an instance of a global class; `hiddenTo5`: movies up to
    // version 5 do not see the prototype.
    void setPrototypeFromClass(Ork1Object* object, Ork1Atom className, bool hiddenTo5 = false);
    // There is no question of rights: all code is of one domain, or it belongs to the running movie.
    bool needsNoAccessCheck(const Ork1Object* object) const {
        if (!domainsDiffer) return true;
        const SecurityContext *own = object->securityContext, *running = player.rights.asker;
        return own == running || (own && running && own->origin == running->origin);
    }
    bool canAccessObject(Ork1Object* object, Access kind) {
        return needsNoAccessCheck(object) || canAccessSlowly(*object, kind);
    }
    // The prototype of an object that needs no access check. Null also where an attribute may hide it.
    Ork1Object* plainProtoOf(Ork1Object* object) const {
        if (!object->protoObject) return nullptr;
        const Ork1Property* record =
            object->findRecord(payload<Ork1String>(names.proto.get().word()), object->protoHint);
        return record && record->attributes() <= (kDontEnumerate | kDontDelete | kReadOnly)
                   ? object->protoObject.get()
                   : nullptr;
    }
    // For loops in native code: asks now and then whether the script may go on. `work`: of one round, in
    // actions.
    bool isOutOfTime(uint32_t work = 1);
    void reportEndlessChain();  // of prototypes; the scripts end

    // --- access.cpp
    bool mayUseStage();  // what all movies of the player share: levels, sounds
    bool mayCallMethodsOf(Timeline& clip);
    bool mayWorkFor(Timeline& clip);  // the same, asked without a message
    // A clip's movie decides who has a name or place in it. Whose the clip is may also take it away, put
    // something else there or move it to another depth.
    bool mayPlace(const DisplayObject& object);
    bool mayReplace(const DisplayObject& object);
    // Root clips get their prototype when a script first needs it, to look for a member or for a setter.
    void supplyClipPrototype(Ork1Object* clip);  // that has none yet
    void prepareToStore(Ork1Object* object) {
        if (!object->protoObject && object->getDisplayObject()) supplyClipPrototype(object);
    }
    bool findMethodAcrossDomains(Ork1Object* object, Ork1Atom name, Ork1Atom* function, Ork1Object** holder);

    // --- conversions.cpp
    enum Hint { kNoHint = 0, kNumberHint = 1, kStringHint = 2 };
    OwnedText toCString(Ork1Atom value);  // in the movie's encoding
    Ork1String* toString(Ork1Atom value);
    void assignText(Ork1Atom value, CharBuffer* out);
    double toNumber(Ork1Atom value, bool forProperty = false) {
        return value.tag() <= Ork1Atom::kDouble ? value.number() : toNumberSlowly(value, forProperty);
    }
    int32_t toInt32(Ork1Atom value) {  // wraps around; 0 for NaN
        return value.tag() == Ork1Atom::kInteger ? value.integer() : doubleToInt32(toNumber(value));
    }
    bool toBoolean(Ork1Atom value);
    bool toPrimitive(Ork1Atom value, Ork1Atom* out, Hint hint);  // false: *out is still an object
    bool toObjectWrapper(Ork1Atom value, Ork1Atom* out);
    Ork1Object* toObject(Ork1Atom* value) {  // replaces a primitive by its wrapper; null: none
        return value->tag() == Ork1Atom::kObject ? value->object() : toObjectSlowly(value);
    }
    bool answersItself(Ork1Object* object);  // its valueOf is known to, without being called
    Ork1Atom toName(Ork1Atom value);

    // --- comparison.cpp
    bool equals(Ork1Atom a, Ork1Atom b);
    bool strictEquals(Ork1Atom a, Ork1Atom b);
    int lessThan(Ork1Atom a, Ork1Atom b);  // -1: neither
    bool instanceOf(Ork1Atom value, Ork1Atom constructor);

    // --- function_calls.cpp
    // Who calls: a script itself, the player on its behalf (setters, listeners), an event, or a message of
    // another window.
    enum class CalledBy : uint8_t { kScript, kPlayer, kEvent, kMessage };
    struct Call {
        Ork1Object* thisObject = nullptr;  // whose method it is; without a name: the function itself
        Timeline* clip = nullptr;          // in whose scope the name is looked up
        Ork1Atom name = {};                // by which the function is asked for; undefined: none
        uint32_t argumentCount = 0;
        bool construct = false;
        Ork1Object* function = nullptr;             // if the caller has found it already
        Ork1Atom thisText = Ork1Atom::undefined();  // `this` of a native `function`: a text without wrapper
        SecurityContext* sender = nullptr;          // of a broadcast: built-in functions also work for him
        bool runConstructEvent = false;
        bool quiet = false;  // no message when there is no such function
        CalledBy by = CalledBy::kScript;
    };
    // The arguments lie on the operand stack, the first on top. True: the body of a script function was
    // queued, and the caller must run the loop. False: the result is on the stack.
    bool callFunction(const Call& call);
    void endCall(Ork1ActionContext& context);  // the current one, whose body has ended
    // Runs the function to its end; the result is on the stack in every case but a script abort.
    void callFunctionAndRun(const Call& call);
    // For native code: pushes the arguments, runs the function, answers its result (undefined when it threw).
    Ork1Atom callMethod(Ork1Object* object, Ork1Atom name, const Ork1Atom* arguments = nullptr,
                        uint32_t count = 0);
    Ork1Atom callMethod(Ork1Object* object, const char* name, const Ork1Atom* arguments = nullptr,
                        uint32_t count = 0) {
        return callMethod(object, makeName(name), arguments, count);
    }
    // A getter, or a setter with its value.
    Ork1Atom callAccessor(Ork1Object* function, Ork1Object* object, Ork1Atom name, const Ork1Atom* value);
    // Without a message when the object has no such method.
    Ork1Atom callIfPresent(Ork1Object* object, Ork1Atom name, const Ork1Atom* arguments, uint32_t count,
                           SecurityContext* sender = nullptr, CalledBy by = CalledBy::kPlayer);
    // Tells an object of an event from outside, with the rights of the movie that made it. Nothing happens
    // when it has no such method.
    void callHandler(Ork1Object* object, const char* name, std::initializer_list<Ork1Atom> arguments = {});
    // Hands it a message from outside, which may name any method.
    void callByMessage(Ork1Object* object, const std::string& name, std::span<const Ork1Atom> arguments);
    // `name`: by which the caller has found it in `thisObject`, where that is known.
    Ork1Atom callObject(Ork1Object* function, Ork1Object* thisObject, const Ork1Atom* arguments,
                        uint32_t count, Ork1Atom name = {});
    Ork1Atom construct(Ork1Object* constructor, const Ork1Atom* arguments, uint32_t count);  // as `new` does
    void constructOn(Ork1Object* object, Ork1Object* constructor);  // the same with an object that exists
    Ork1Atom callWithStack(Ork1Object* function, Ork1Object* thisObject, uint32_t count);  // arguments there
    Ork1Atom argumentsOf(const Ork1ActionContext& context);  // the object that a function sees

    // --- natives.cpp: null when there is no such class
    Ork1Object* createNativeFunction(uint32_t classNumber, uint32_t method, bool isConstructor = false);

    struct Native {
        uint32_t classNumber, method;
    };
    std::vector<Native> missingNatives;  // that the class library names and no class has

    // --- queued_calls.cpp: calls wait while a debugged script does. callFunction() sees to that
    bool defersCalls() const;
    void runQueuedCalls();

    // --- target_paths.cpp. Clips, and through their variables other objects, by a path: "/menu/item",
    // "_root.menu.item", "_level2", "..". Null: there is nothing, or it may not be reached. They begin at
    // `base`; null: the code has no clip, see code_place.h. Actions that need one do nothing then.
    enum PathFlag {
        kColonIsOrdinary = 1,
        kNoMembers = 2,
        kOfNext = 4,  // not of a clip whose handlers see it go, though they run
    };
    Ork1Object* resolveTargetPath(Ork1Object* base, const char* path, uint32_t flags = 0);
    Timeline* findTarget(Timeline* base, const char* path, Access access = Access::kName);
    // Actions that name a place in the player: in movies up to version 7 they see past a clip that closes off
    // what is around it.
    bool staysInside(const Timeline* clip) const;  // false: it is one of those
    Timeline* findTargetOutward(Timeline* base, const char* path, Access access = Access::kName);
    // Splits "target:rest". Without a target the clip is the base.
    Timeline* findTargetOrLevel(const char* text, Timeline* base, const char** rest);
    Timeline* resolveFrame(const char* text, Timeline* base, int32_t* frame);
    const char16_t* findVariableSeparator(Ork1String* name);  // null: the name is no path
    OwnedText normalizeTargetPath(Timeline* base, const char* text);
    // False: there is no clip. `toStage`: as seen from the nearest clip that closes off what is around it.
    bool getTargetPath(Timeline* clip, char separator, CharBuffer* out, bool toStage = false);
    DisplayObject* rootClipOf(DisplayObject* clip);
    DisplayObject* childClip(DisplayObject* clip, Ork1Atom name, uint32_t flags = 0);

    // --- variables.cpp. Names may be paths ("menu:item"). `base` is the clip whose code runs.
    bool getVariable(Timeline* base, Ork1Atom name, Ork1Atom* value, Ork1Atom* thisValue = nullptr);
    void setVariable(Timeline* base, Ork1Atom name, Ork1Atom value);
    bool deleteVariableByPath(Timeline* base, Ork1Atom name);
    Ork1ScopeNode* scopeOfClip(Timeline* clip);

    // --- members.cpp: members, and what clips show as members. False: there is none, *value is undefined.
    // `holder` gets the object of the prototype chain just before the one that has the member.
    bool getMemberOrVariable(Ork1Object* object, Ork1Atom name, Ork1Atom* value,
                             Ork1Object** holder = nullptr);
    bool getMemberByName(Ork1Object* object, const char* name, Ork1Atom* value,
                         Ork1Object** holder = nullptr);

    // --- clip_properties.cpp: 0 "_x" to 21 "_ymouse"
    bool getClipProperty(Timeline* clip, uint32_t index, Ork1Atom* out);
    double getClipPropertyNumber(DisplayObject* object, uint32_t index);
    void setClipProperty(DisplayObject* object, uint32_t index, double value);
    void setClipMemberByName(Timeline* clip, int32_t property, Ork1Atom value);

    // --- clip_duplication.cpp. The copy takes the place of what is at that depth. Null: it cannot be made
    DisplayObject* duplicateClip(Timeline* source, Ork1Atom name, int32_t depth, Ork1Object* initObject);
    void removeClip(Timeline* clip);                      // or unloads its level
    void removeClipForScript(const DisplayObject* clip);  // those that a timeline has placed stay

    // --- url_variables.cpp: the members of an object in a request
    void appendUrlVariables(Ork1Object* object, int32_t movieVersion, bool toUrl, CharBuffer* out);
    void decodeVariables(Ork1Object* object, const char* text, int32_t movieVersion);  // the other way

    // --- actions_requests.cpp
    bool isLoadableUrl(const char* url);  // a refusal is logged
    // The target, as seen from `base`, becomes the full path of its clip or the name of its level. False:
    // there is none.
    bool resolveLoadTarget(Timeline* base, CharBuffer* target);

    // --- clip_classes.cpp
    bool registerClass(const char* linkageName, Ork1Object* constructor);  // null: unregisters
    Ork1Object* registeredClass(Ork1Atom linkageName);                     // null: there is none
    void initClipClass(Timeline* clip);
    void applyInitObject(Timeline* clip);

    // --- global_object.cpp
    Ork1Object* getGlobalObject(bool create);  // "_global" for the code that runs
    bool initGlobalObject();
    void runFirstFrameActions(Movie* movie);

    // --- broadcast.cpp. `object`: the name of a global one. True: a listener was called
    void broadcast(const char* object, const char* message, const Ork1Atom* arguments, uint32_t count);
    bool broadcastMessage(Ork1Object* broadcaster, Ork1Atom message, const Ork1Atom* arguments,
                          uint32_t count);

    // --- exceptions.cpp
    void throwValue(Ork1Atom value);
    bool unwind(ActionFrame& frame);  // false: the code ends
    void reportUncaughtException();

    Player& player;
    Ork1ActionStack operandStack, thrownValues;
    Ork1RegisterStack registerStack;
    enum Unwind { kNothing = 0, kThrowing = 1, kReturning = 2 } unwindState = kNothing;
    uint16_t actionTicks = 0;
    uint32_t performedActions = 0;  // in this run, of those without a shortcut
    ActionFrame* runningFrame = nullptr;
    const Ork1NativeCall* nativeCall = nullptr;  // that runs now; null: a script does

    // What a debugger wants to hear of: see player/calls/debug.h. All zero without one.
    struct Debugging {
        int32_t attention = 0;        // the next line is a matter for it; also set by an alarm
        uint16_t form = 0;            // in which code is decoded; lines are told apart in all but 0
        bool reportsObjects = false;  // that are made
        bool reportsStores = false;   // of members and variables, which have no shortcuts then
        bool reportsReads = false;    // likewise
    } debugging;

    // Interned names that the machine itself looks for.
    struct Names {
        AtomMember1 proto, constructor, hiddenConstructor, prototype, resolve, length, thisName, super,
            arguments, callee, caller, valueOf, toString, global, root, parent, listeners, broadcastMessage;
        AtomMember1 number, string, boolean, object, function, movieClip, undefined, null;  // types
        AtomMember1 objectClass, functionClass, arrayClass, movieClipClass, numberClass, stringClass,
            booleanClass;
    } names;
    Member<Ork1String> emptyString;
    Member<Ork1ActionContext> spareContext;  // of calls that have ended, for the next ones
    Member<Ork1Extension> defaultExtension;  // that objects without one of their own share

    const std::unique_ptr<GuestListeners> guestListeners;
    const std::unique_ptr<ClipLoads> clipLoads;

    // There are movies of several sites. Until then nobody asks whether the running code may use an object.
    bool domainsDiffer = false;
    // For text fields that show variables: a member of a clip's object or of the global one was stored, or
    // deleted (undefined). Null while there are none.
    void (*onClipVariable)(Ork1Object& clip, Ork1Atom name, Ork1Atom value) = nullptr;
    void (*onClipRenamed)(DisplayObject& clip) = nullptr;
    // "scroll" and "maxscroll" of a variable that a field shows, whose value stands in a wrapper by then.
    // False: it is another member, or another value.
    bool (*getMemberOfWrapper)(Ork1Object& wrapper, Ork1Atom name, Ork1Atom* value) = nullptr;
    bool (*setMemberOfWrapper)(Ork1Object& wrapper, Ork1Atom name, Ork1Atom value) = nullptr;
    bool hasVariables(const Ork1Object& object) {
        return object.getDisplayObject() || &object == getGlobalObject(false);
    }
    // For stored objects: take over stores into their data and deletions. Null until they exist.
    void (*onStoredMemberSet)(Ork1Object& data, Ork1Atom name, Ork1Atom value) = nullptr;
    void (*onStoredMemberDeleted)(Ork1Object& data, Ork1Atom name) = nullptr;

  private:
    void renameClip(Timeline* clip, Ork1Atom name);
    Ork1Object* classOfClip(const DisplayObject& object);
    void deferCall(const Call& call, uint32_t argumentCount);
    uint32_t pushMemberNames(Ork1Object* object);  // those that can be enumerated, the first one on top
    Ork1Object* makeNativeFunction(void (*native)(Ork1NativeCall&), uint32_t classNumber, uint32_t method,
                                   bool isConstructor);
    void defineNativeMakers(Ork1Object* global);

    struct Callee;
    Ork1ActionContext* takeCallContext();
    bool openActivation(Ork1ActionContext& context);
    Timeline* clipOfCall(const Call& call, const Callee& callee, int32_t version);
    void takeArguments(Ork1ActionContext& context, const Ork1Function& function, uint32_t count);
    bool findCallee(const Call& call, Callee* callee);
    bool followSuper(Callee* callee);
    bool prepareConstruct(const Call& call, Callee* callee);
    bool enterFunction(const Call& call, const Callee& callee, uint32_t argumentCount);
    void callNative(const Call& call, const Callee& callee, uint32_t argumentCount);
    Ork1Atom callAndPop(Call&& call, const Ork1Atom* arguments = nullptr, uint32_t count = 0);
    void preloadRegisters(Ork1ActionContext& context, const Ork1Function& function, Ork1Atom thisValue,
                          Ork1Atom super, Timeline* clip);
    Ork1Atom makeSuper(const Callee& callee, const Ork1ActionContext& context);

    bool canAccessSlowly(Ork1Object& object, Access kind);
    Ork1Object* toObjectSlowly(Ork1Atom* value);
    bool isSameClip(Ork1Atom a, Ork1Atom b);
    bool getClipMember(Timeline* clip, Ork1Atom name, Ork1Atom* value, bool isPlayers = false);
    Ork1Atom valueOf(Ork1Object* object, Ork1Object* holder, Ork1Property* record);
    double toNumberSlowly(Ork1Atom value, bool forProperty);

    std::unique_ptr<Ork1InternTable> internTable_;
};

inline const Ork1Extension& Ork1Object::behind() {
    Ork1Machine& machine = *player().ork1;
    return machine.canAccessObject(this, Access::kUse) ? *ext : *machine.defaultExtension;
}
