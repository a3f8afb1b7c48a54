/*
 * Turns pairs of class number and method number into script functions and supplies the context in
 * which they run. Class tables are searched for a matching row, and the function found is stored
 * in the extension of a new script object. The natives at the end expose this to scripts: they
 * create single functions, bind lists of names to consecutive numbers and change member
 * attributes. The helpers before them resolve `this`, clips and the rights of whoever asks.
 */
#include "vm1/builtins/native_call.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "display/display_object.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "player/movie/movie.h"
#include "security/scoped_context.h"
#include "vm1/builtins/library.h"
#include "vm1/object/lent_classes.h"
#include "vm1/ork1_machine.h"

// Built from the same list that declares the classes in the header, so an entry there both
// declares a class and makes it available here.
static constexpr const Ork1NativeClass* kClasses[] = {
#define NATIVE_CLASS(name) &name##Class,
#include "vm1/builtins/classes.def"
};

std::span<const Ork1NativeClass* const> nativeClasses() {
    return kClasses;
}

Ork1Machine& Ork1NativeCall::machine() const {
    return *player.ork1;
}

SecurityContext* Ork1NativeCall::asker(const Ork1Object* taker) const {
    // Without a current asker the player itself acts, and adding the movie of `this` must not
    // restrict it.
    if (!player.rights.asker) return nullptr;
    // askAlso() changes the player's current rights. They are put back when this goes out of
    // scope, after the combined asker has been read for the return value.
    const SavedRights together(player);
    // Works on a copy, so that toObject() does not alter `thisValue`. Primitive values are passed
    // over because no movie stands behind them.
    Ork1Atom own = thisValue.plain();
    if (own.isObject() || own.isClip())
        if (const Ork1Object* const object = machine().toObject(&own))
            askAlso(player, object->securityContext);
    if (taker) askAlso(player, taker->securityContext);
    return player.rights.asker;
}

bool Ork1NativeCall::isByPlayersOwn() const {
    return asker() && asker()->isTrusted();
}

Ork1Object* Ork1NativeCall::thisObject() {
    return machine().toObject(&thisValue);
}

Ork1Object* Ork1NativeCall::openThis() {
    Ork1Object* const object = thisObject();
    return object && machine().canAccessObject(object, Access::kUse) ? object : nullptr;
}

Ork1Object* Ork1NativeCall::openObject(Ork1Atom value) const {
    return value.isObject() && machine().canAccessObject(value.object(), Access::kUse) ? value.object()
                                                                                       : nullptr;
}

DisplayObject* Ork1NativeCall::thisClip() {
    Timeline* named = machine().clipOf(thisValue);
    // A clip whose methods the running code may not call is treated as if `this` were no clip.
    return named && machine().mayCallMethodsOf(*named) ? named->displayObject.get() : nullptr;
}

DisplayObject* Ork1NativeCall::clipNamedBy(Ork1Atom value) {
    Timeline* named = machine().clipOf(value);
    // Only a value that is no clip itself is converted to text and looked up as a path from the
    // caller's clip.
    if (!named) {
        const OwnedText path = machine().toCString(value);
        named = path ? machine().findTarget(clip, path.get()) : nullptr;
    }
    return named ? named->displayObject.get() : nullptr;
}

std::string bytesOf(Ork1Machine& machine, Ork1Atom value) {
    const OwnedText text = machine.toCString(value);
    // A failed conversion gives an empty string.
    return text ? text.get() : "";
}

// --- Native functions

static void doNothing(Ork1NativeCall&) {}

Ork1Object* globalClass(Ork1Machine& machine, std::initializer_list<const char*> path) {
    // Follows the names from the global object, each a member of the one before. A missing member
    // or one that is no object gives null; an empty path gives the global object.
    Ork1Object* found = machine.getGlobalObject(true);
    for (const char* name : path) {
        Ork1Atom member;
        if (!found || !machine.getMemberByName(found, name, &member)) return nullptr;
        found = member.plain().isObject() ? member.plain().object() : nullptr;
    }
    return found;
}

void nameNative(Ork1Object& function, Ork1Atom name) {
    // The first name stays, so a function bound again under another name keeps its original one.
    if (function.functionName.get().isUndefined()) function.functionName = name;
}

Ork1Object* Ork1Machine::createNativeFunction(uint32_t classNumber, uint32_t method, bool isConstructor) {
    void (*otherwise)(Ork1NativeCall&) = nullptr;
    for (const Ork1NativeClass* each : kClasses) {
        if (each->number != classNumber) continue;
        // The fallback is set as soon as the class is found. A known class with an unknown method
        // number therefore still yields a function, if only one that does nothing, while an
        // unknown class number yields null.
        otherwise = each->otherwise ? each->otherwise : doNothing;
        for (const Ork1NativeMethod& row : each->methods) {
            if (row.method == method)
                return makeNativeFunction(row.function, classNumber, method, isConstructor);
        }
    }
    // Movies may ask for any number.
    if (player.scriptRun.installingClassLibrary) missingNatives.push_back({classNumber, method});
    return otherwise ? makeNativeFunction(otherwise, classNumber, method, isConstructor) : nullptr;
}

Ork1Object* Ork1Machine::makeNativeFunction(void (*native)(Ork1NativeCall&), uint32_t classNumber,
                                            uint32_t method, bool isConstructor) {
    constexpr uint16_t kFixed = kDontEnumerate | kDontDelete;
    Ork1Object* function = newObject();
    if (!function) return nullptr;
    Ork1Extension& ext = function->ensureExtension();
    ext.native = native;
    ext.nativeKind = classNumber;
    ext.nativeMethod = method;
    // A constructor and its prototype refer to each other through members that are neither
    // enumerated nor deletable. If the prototype cannot be created, the function is still returned
    // without one.
    if (Ork1Object* prototype = isConstructor ? newObject() : nullptr) {
        setPrototypeFromClass(prototype, names.objectClass);
        prototype->putMember(names.constructor, Ork1Atom::rawObject(function), kFixed);
        function->putMember(names.prototype, Ork1Atom::rawObject(prototype), kFixed);
    }
    setPrototypeFromClass(function, names.functionClass, true);
    return function;
}

// --- The natives that bind the others

namespace {

// The values serve as method numbers in the tables below, and the natives compare call.method with
// them to tell their two uses apart.
enum Binding { kMethods = 0, kAccessors = 1 };
enum Maker { kFunction = 0, kConstructor = 1 };

uint32_t toUnsigned(double value) {
    // NaN must be caught first, since clamp() lets it through and converting it to an integer is
    // undefined. Other values are held to the range: -5 becomes 0 and 5e9 becomes 4294967295.
    if (std::isnan(value)) return 0x80000000;
    return uint32_t(std::clamp(value, 0.0, 4294967295.0));
}

void makeNative(Ork1NativeCall& call) {
    // Any other number of arguments leaves the result undefined, and so does an unknown class
    // number.
    if (call.argumentCount != 2) return;
    Ork1Machine& machine = call.machine();
    const uint32_t classNumber = toUnsigned(machine.toNumber(call.arguments[0]));
    const uint32_t method = toUnsigned(machine.toNumber(call.arguments[1]));
    Ork1Object* function = machine.createNativeFunction(classNumber, method, call.method == kConstructor);
    if (function) call.result = Ork1Atom::rawObject(function);
}

// A digit in front of a name says from which version on movies see the member.
uint16_t takeVersionPrefix(const char** name) {
    struct Prefix {
        const char* text;
        uint16_t attribute;
    };
    // The first match wins, so "10" has to stand before "1": otherwise "10name" would lose only
    // the 1 and be bound as "0name". "7name" becomes "name" with kHiddenTo6, and a leading digit
    // that is not listed stays part of the name.
    constexpr Prefix kPrefixes[] = {{"10", kHiddenTo9}, {"1", 0},          {"6", kHiddenTo5},
                                    {"7", kHiddenTo6},  {"8", kHiddenTo7}, {"9", kHiddenTo8}};
    for (const Prefix& prefix : kPrefixes) {
        const size_t length = std::strlen(prefix.text);
        if (std::strncmp(*name, prefix.text, length)) continue;
        *name += length;
        return prefix.attribute;
    }
    return 0;
}

// Calls `each` for the parts of a text between commas, empty ones too.
template <class Each>
void forEachName(char* names, Each&& each) {
    // Writes zeros over the commas, so the text must be writable and is used up by the call.
    // "a,,b" gives "a", "" and "b"; an empty text gives one empty name.
    for (char* at = names; at;) {
        char* comma = std::strchr(at, ',');
        if (comma) *comma = 0;
        each(at);
        at = comma ? comma + 1 : nullptr;
    }
}

void setNatives(Ork1NativeCall& call) {
    if (call.argumentCount < 3) return;
    Ork1Machine& machine = call.machine();
    Ork1Object* object = machine.toObject(&call.arguments[0]);
    if (!object) return;
    const uint32_t classNumber = uint32_t(machine.toInt32(call.arguments[1]));
    const OwnedText names = machine.toCString(call.arguments[2]);
    // The number for the first name, 0 if not given. It advances for empty and unknown names too,
    // so the position in the list fixes the number: from 5, "a,b,c" binds methods 5, 6 and 7, or
    // the accessor pairs 5/6, 7/8 and 9/10.
    uint32_t method = call.argumentCount > 3 ? uint32_t(machine.toInt32(call.arguments[3])) : 0;
    if (!names) return;
    const bool isLibrarys = call.player.scriptRun.installingClassLibrary;
    forEachName(names.get(), [&](const char* name) {
        const uint16_t attributes = takeVersionPrefix(&name);
        if (call.method == kAccessors) {
            // When the accessor cannot be added, the name still gets an ordinary member with the
            // value undefined.
            if (!object->addNativeAccessorByName(name, classNumber, method, method + 1, attributes,
                                                 isLibrarys))
                object->setMemberByName(name, Ork1Atom::undefined(), attributes);
            method += 2;
        } else {
            Ork1Object* function = machine.createNativeFunction(classNumber, method++);
            // Only functions bound by the class library receive their name, already without its
            // version prefix.
            if (function && isLibrarys) nameNative(*function, machine.makeName(name));
            object->setMemberByName(name, function ? Ork1Atom::rawObject(function) : Ork1Atom::undefined(),
                                    attributes);
        }
    });
}

void setFlags(Ork1NativeCall& call) {
    if (call.argumentCount < 3) return;
    Ork1Machine& machine = call.machine();
    Ork1Object* object = machine.toObject(&call.arguments[0]);
    if (!object || !mayChange(*object)) return;
    const uint16_t set = uint16_t(machine.toInt32(call.arguments[2]));
    const uint16_t clear = call.argumentCount > 3 ? uint16_t(machine.toInt32(call.arguments[3])) : 0;
    if (!set && !clear) {
        object->setLength(0, true);
        return;
    }
    object->forgetRow();
    auto change = [=](Ork1Property& record) {
        // Bits are cleared before others are set, so a bit in both masks ends up set: 7 with clear
        // 3 and set 1 gives 5.
        record.setAttributes(uint16_t((record.attributes() & ~clear) | set));
    };
    // Null in place of the names means all members; empty slots in the record table are skipped.
    if (call.arguments[1].isNull()) {
        for (uint32_t i = 0; i < object->count; ++i) {
            if (!object->records[i].isEmpty()) change(object->records[i]);
        }
        return;
    }
    const OwnedText names = machine.toCString(call.arguments[1]);
    if (!names) return;
    forEachName(names.get(), [&](const char* name) {
        // Names are looked up as written, without removing a version prefix, and those that the
        // object lacks are passed over.
        if (Ork1Property* record = object->findPropertyByCString(name)) change(*record);
    });
}

constexpr Ork1NativeMethod kFlagMethods[] = {{0, setFlags}};
constexpr Ork1NativeMethod kMakers[] = {{kFunction, makeNative}, {kConstructor, makeNative}};
constexpr Ork1NativeMethod kBindingMethods[] = {{kMethods, setNatives}, {kAccessors, setNatives}};

}  // namespace

const Ork1NativeClass nativeMakerClass{kNativeMakers, kMakers};
const Ork1NativeClass bindingFlagsClass{1, kFlagMethods};
const Ork1NativeClass bindingMethodsClass{4, kBindingMethods};

void Ork1Machine::defineNativeMakers(Ork1Object* global) {
    const struct {
        const char* name;
        uint32_t method;
    } makers[] = {{"ODnative", kFunction}, {"ODconstructor", kConstructor}};
    for (const auto& maker : makers) {
        // Both makers come from the same lookup that they offer to scripts and lead to
        // makeNative(), where the method number decides whether the result gets a prototype.
        if (Ork1Object* function = createNativeFunction(kNativeMakers, maker.method)) {
            global->setMemberByName(maker.name, Ork1Atom::rawObject(function));
        }
    }
}
