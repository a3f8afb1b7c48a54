// Parsing and linking, with files that are broken or that no compiler of ours would write.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "tests/vm2/kob/hand_made_kob.h"
#include "tests/vm2/support/test_machine.h"
#include "vm2/core/domain.h"
#include "vm2/core/pool.h"
#include "vm2/kob/native_library.h"
#include "vm2/kob/parser.h"

namespace ork2 {
namespace {

using Kob = HandMadeKob;
using enum ConstantKind;
using T = TraitKind;

// Attributes share a byte with the trait's kind, so this is a plain number and no TraitKind.
constexpr uint8_t kOverridingMethod = uint8_t(T::kMethod) | kTraitOverride;

// Builds a file and says what loading it gives. The tables use the expected text differently: for
// kBrokenFiles it is a part of the trace, for kMismatches a part of the console, and for
// kUnusualFiles the whole trace.
struct Case {
    const char* what;
    void (*build)(Kob& k);
    const char* expected;  // the trace; of an error a part of its line
};

// A value of {0} means that there is no default and that no kind follows; otherwise it holds an
// index and its kind. Without a type the slot takes anything and starts as undefined, and id 0
// leaves the choice of the slot to the machine.
Fields slot(Kob& k, const char* name, const char* type, const Fields& value = {0}, uint32_t id = 0) {
    return {k.name(name), T::kSlot, id, type ? k.name(type) : 0, value};
}

// The method returns its own name, so a trace tells which one has run. Kind is a template
// parameter because kOverridingMethod is a number. The signature holds the parameter count, the
// return type, the parameter types, the name and the flags, in that order.
template <class Kind = TraitKind>
Fields member(Kob& k, const char* name, Kind kind = T::kMethod, const Fields& signature = {0, 0, 0, 0}) {
    return {k.name(name), kind, 0, k.method({Op::kPushString, k.string(name), Op::kReturnValue}, signature)};
}

// Code that leaves the value of a global on the stack, for use inside longer code.
Fields global(Kob& k, const char* name) {
    return {Op::kGetLex, k.name(name)};
}

Fields instance(Kob& k, const char* className) {
    return {global(k, className), Op::kConstruct, 0};
}

// Calls a function whose one optional parameter has that type and default.
void traceDefault(Kob& k, const char* type, const Fields& value) {
    // The flag announces the list behind it: a count of 1, then the index and kind of the default.
    const uint32_t f = k.method({Op::kGetLocal1, Op::kReturnValue},
                                {1, 0, type ? k.name(type) : 0, 0, MethodInfo::kHasOptional, 1, value});
    // Calls without arguments, so what is traced is the default itself, after conversion to the
    // parameter's type.
    k.trace({Op::kNewFunction, f, Op::kPushNull, Op::kCall, 0});
}

// The method is named in a namespace called like the interface, so "I" declares I::m. It is only
// declared, since an interface method must not have a body.
void addInterface(Kob& k, const char* name, TraitKind kind, const Fields& signature = {0, 0, 0, 0}) {
    k.addClass(name, "", {{k.name("m", k.ns(kNamespace, name)), kind, 0, k.declare(signature)}},
               kClassInterface | kClassSealed);
}

// Index 0 of the constant pools is reserved, so an empty pool reports a range of 1. Metadata has
// no such entry and reports 0. A fresh file already holds one namespace and one string, but no
// names.
const Case kBrokenFiles[] = {
    // Constants
    {"number of 31 bits",
     [](Kob& k) {
         // 1 << 30 is the first value that needs 31 bits; 1073741823 would still be in range.
         k.names.add({kQName, 1, 1 << 30});
     },
     "#1107"},
    {"string beyond the end", [](Kob& k) { k.strings.add({100000}); }, "#1107"},
    {"namespace kind",
     [](Kob& k) {
         // The fresh file's own namespace is entry 1, so this one is entry 2, as the message says.
         k.namespaces.add({kQName, 0});
     },
     "#1033: Cpool entry 2 is wrong type."},
    {"namespace's string",
     [](Kob& k) {
         k.namespaces.add({kNamespace, 9});
     },
     "#1032: Cpool index 9 is out of range 2."},
    {"namespace 0 in a set",
     [](Kob& k) {
         k.sets.add({1, 0});
     },
     "#1080"},
    {"huge set", [](Kob& k) { k.sets.add({1 << 29}); }, "#1107"},
    {"name kind", [](Kob& k) { k.names.add({kUtf8}); }, "#1033"},
    {"set 0",
     [](Kob& k) {
         k.names.add({kMultinameLate, 0});
     },
     "#1032: Cpool index 0 is out of range 1."},
    {"two type parameters",
     [](Kob& k) {
         k.names.add({kTypeName, k.name("V"), 2, 0, 0});
     },
     "#1107"},
    {"type name as its own generic",
     [](Kob& k) {
         // The first name of a file gets index 1, so this entry names itself as its generic.
         k.names.add({kTypeName, 1, 1, 0});
     },
     "#1033"},
    {"type name as its own parameter",
     [](Kob& k) {
         const uint32_t vector = k.name("Vector", k.ns(kPackageNamespace, "__OD3__.vec"));
         // The entry gets the index after the vector's, so vector + 1 refers to the entry itself.
         // No other name may be added between the two.
         const uint32_t itself = k.names.add({kTypeName, vector, 1, vector + 1});
         // The slot has this type so that linking must resolve the name, which would never end if
         // the loop went unnoticed.
         k.globals.add({k.name("v"), T::kSlot, 0, itself, 0});
     },
     "#1107"},
    {"parameter of a plain class",
     [](Kob& k) {
         // Parameter 0 stands for any type. It is the generic, Array, that takes no parameters.
         k.globals.add({k.name("v"), T::kSlot, 0, k.names.add({kTypeName, k.name("Array"), 1, 0}), 0});
     },
     "#1014"},

    // Methods and bodies
    {"native",
     [](Kob& k) {
         k.declare({0, 0, 0, MethodInfo::kNative});
     },
     "#1079"},
    {"no options",
     [](Kob& k) {
         // One parameter and the flag for defaults, but a default count of 0.
         k.declare({1, 0, 0, 0, MethodInfo::kHasOptional, 0});
     },
     "#1107"},
    {"more options than parameters",
     [](Kob& k) {
         k.declare({0, 0, 0, MethodInfo::kHasOptional, 1, 0, 0});
     },
     "#1107"},
    {"metadata without name",
     [](Kob& k) {
         k.metadata.add({0, 0});
     },
     "#1032"},
    {"body of no method",
     [](Kob& k) {
         // A body lists its method, stack, registers, least and greatest scope depth, the code
         // with its length, then the counts of handlers and traits. Method 7 does not exist.
         k.bodies.add({7, 1, 1, 0, 1, 1, Op::kReturnVoid, 0, 0});
     },
     "#1027: Method_info 7 exceeds method_count=1."},
    {"empty body", [](Kob& k) { k.method(Fields()); }, "#1043: Invalid code_length=0."},
    {"too few registers",
     [](Kob& k) {
         // One parameter needs registers 0 and 1, but the body has just one register.
         k.bodies.add({k.declare({1, 0, 0, 0, 0}), 1, 1, 0, 1, 1, Op::kReturnVoid, 0, 0});
     },
     "#1107"},
    {"second body",
     [](Kob& k) {
         k.method();
         // The copy keeps the method's index, so method 0 gets two bodies.
         k.bodies.add(Fields(k.bodies.entries[0]));
     },
     "#1121: Method MethodInfo-0() has a duplicate"},
    {"handler's name",
     [](Kob& k) {
         // The handler's last field is its name, index 1, while the file has no names at all.
         k.bodies.add({k.declare(), 1, 1, 0, 1, 1, Op::kReturnVoid, 1, 0, 0, 0, 0, 1, 0});
     },
     "#1032: Cpool index 1 is out of range 1."},
    {"void parameter",
     [](Kob& k) {
         k.globals.add(member(k, "f", T::kMethod, {1, 0, k.name("void"), 0, 0}));
     },
     "#1022"},
    {"initializer of two scripts",
     [](Kob& k) {
         const uint32_t m = k.method();
         k.scripts = {{m, 0}, {m, 0}};
     },
     "#1071: Function global$init() has already been bound to global."},

    // Members
    {"trait kind 5",
     [](Kob& k) {
         k.globals.add({k.name("f"), 5, 0, 0});
     },
     "#1045: Unsupported traits kind=5."},
    {"member without name",
     [](Kob& k) {
         k.globals.add({k.names.add({kQName, 1, 0}), T::kSlot, 0, 0, 0});
     },
     "#1033"},
    {"member in a set",
     [](Kob& k) {
         // The set holds a single namespace, yet a member needs a name with exactly one namespace
         // of its own and not a set.
         k.globals.add({k.names.add({kMultiname, k.string("x"), k.sets.add({1, 1})}), T::kSlot, 0, 0, 0});
     },
     "#1033"},
    {"two slots of one name",
     [](Kob& k) {
         k.globals = {slot(k, "x", "int"), slot(k, "x", "int")};
     },
     "#1107"},
    {"slot id beyond the count",
     [](Kob& k) {
         // Two slots allow ids up to 2.
         k.globals = {slot(k, "x", "int", {0}, 3), slot(k, "y", "int")};
     },
     "#1107"},
    {"slot id inside the base",
     [](Kob& k) {
         k.addClass("A", "Object", {slot(k, "x", "int")});
         // x in A occupies slot 1, so y in B cannot claim it.
         k.addClass("B", "A", {slot(k, "y", "String", {0}, 1)});
     },
     "#1053: Illegal override of y in A."},
    {"two methods of one name",
     [](Kob& k) {
         k.globals = {member(k, "f"), member(k, "f")};
     },
     "#1073: Non-override method global/f() replaced"},
    {"getter over a slot",
     [](Kob& k) {
         k.globals = {slot(k, "x", "int"), member(k, "x", T::kGetter)};
     },
     "#1107"},
    {"one method twice",
     [](Kob& k) {
         // A method can be bound to one member only, so f and g must not share it.
         const uint32_t m = k.method();
         k.globals = {{k.name("f"), T::kMethod, 0, m}, {k.name("g"), T::kMethod, 0, m}};
     },
     "#1107"},
    {"metadata index",
     [](Kob& k) {
         // The flag alone leaves the kind at 0, which is a slot. The last two fields are the count
         // of metadata and an index into it.
         k.globals.add({k.name("x"), kTraitHasMetadata, 0, 0, 0, 1, 4});
     },
     "#1032: Cpool index 4 is out of range 0."},
    {"class index",
     [](Kob& k) {
         k.globals.add({k.name("C"), T::kClass, 0, 0});
     },
     "#1060: ClassInfo 0 exceeds class_count=0."},
    {"class inside its instances",
     [](Kob& k) {
         // Class 0 is C itself, so creating an instance would need the class that is being
         // defined.
         k.addClass("C", "Object", {{k.name("C"), T::kClass, 0, 0}});
     },
     "#1059"},
    {"unknown slot type", [](Kob& k) { k.globals.add(slot(k, "x", "Nowhere")); },
     "#1014: Class Nowhere could not be found."},
    {"ambiguous slot type",
     [](Kob& k) {
         // The set names two namespaces and each has an Array: the machine's own and the one
         // defined here. This is the case whose error is a ReferenceError, which is why the test
         // does not insist on VerifyError.
         const uint32_t other = k.ns(kPackageNamespace, "other");
         k.instances.add({k.name("Array", other), 0, 0, 0, k.method(), 0});
         k.classes = {k.method(), 0};
         k.globals.add({k.name("x"), T::kSlot, 0,
                        k.names.add({kMultiname, k.string("Array"), k.sets.add({2, 1, other})}), 0});
     },
     "ReferenceError: Error #1008"},

    // Defaults
    {"negative uint",
     [](Kob& k) {
         // Within the range of the int pool, but not of uint.
         k.globals.add(slot(k, "x", "uint", {k.ints.add({-1}), kInt}));
     },
     "#1102: Illegal default value for type uint."},
    {"int beyond 31 bits",
     [](Kob& k) {
         // 3000000000 is more than 2147483647, the greatest int. A double that is a whole number
         // in range, such as 3, is accepted; see kUnusualFiles.
         traceDefault(k, "int", {k.number(3e9), kDouble});
     },
     "#1102"},
    {"null Number",
     [](Kob& k) {
         // The index is 1 because 0 would mean that there is no default, whatever the kind.
         traceDefault(k, "Number", {1, kNull});
     },
     "#1102"},
    {"string for a class",
     [](Kob& k) {
         k.globals.add(slot(k, "x", "Array", {k.string("s"), kUtf8}));
     },
     "#1102"},
    {"kind of a default",
     [](Kob& k) {
         traceDefault(k, nullptr, {1, kQName});
     },
     "#1107"},
    {"index of a default",
     [](Kob& k) {
         // No int has been added, so index 1 is already out of range.
         traceDefault(k, "int", {1, kInt});
     },
     "#1032: Cpool index 1 is out of range 1."},

    // Classes
    {"final base", [](Kob& k) { k.addClass("C", "String"); },
     "#1103: Class C cannot extend final base class."},
    {"Function as base", [](Kob& k) { k.addClass("C", "Function"); }, "#1103"},
    {"interface as base",
     [](Kob& k) {
         addInterface(k, "I", T::kMethod);
         k.addClass("C", "I");
     },
     "#1110: C cannot extend I."},
    {"interface with a base", [](Kob& k) { k.addClass("I", "Object", {}, kClassInterface); }, "#1110"},
    {"interface with a slot", [](Kob& k) { k.addClass("I", "", {slot(k, "x", "int")}, kClassInterface); },
     "#1057: I can only contain methods."},
    {"interface with a body", [](Kob& k) { k.addClass("I", "", {member(k, "m")}, kClassInterface); },
     "#1122: Interface method I/m() has illegal"},
    {"class as interface", [](Kob& k) { k.addClass("C", "Object", {}, 0, {{k.name("Array")}}); },
     "#1111: C cannot implement Array."},
    {"override of nothing", [](Kob& k) { k.addClass("C", "Object", {member(k, "m", kOverridingMethod)}); },
     "#1053: Illegal override of m in C."},
    {"override unsaid",
     [](Kob& k) {
         // Both methods are called m, but B does not mark its own as an override.
         k.addClass("A", "Object", {member(k, "m")});
         k.addClass("B", "A", {member(k, "m")});
     },
     "#1053"},
    {"method over getter",
     [](Kob& k) {
         k.addClass("A", "Object", {member(k, "m", T::kGetter)});
         // The override is marked, but a method cannot take the place of a getter.
         k.addClass("B", "A", {member(k, "m", kOverridingMethod)});
     },
     "#1053"},
    {"method of a method's activation, whose scopes nobody knows",
     [](Kob& k) {
         // The body is written by hand because it needs a trait of its own, the method inner,
         // which ends up on the activation object. Nothing creates inner as a closure, so its
         // scopes are never recorded.
         const uint32_t outer = k.declare({0, 0, 0, MethodInfo::kNeedActivation});
         const Fields code{Op::kNewActivation, Op::kCallProperty, k.name("inner"), 0, Op::kReturnValue};
         k.bodies.add({outer, 8, 8, 0, 8, code.size(), code, 0, Fields(Section{member(k, "inner")})});
         k.addClass("C", "Object", {{k.name("m"), T::kMethod, 0, outer}});
         // The file links without an error. The fault appears only when m runs and calls inner.
         k.trace({instance(k, "C"), Op::kCallProperty, k.name("m"), 0});
     },
     "#1101"},
};

// Each also tells the console what does not fit.
const Case kMismatches[] = {
    {"return type",
     [](Kob& k) {
         // String is narrower than Object, but a return type must be the same, not merely
         // compatible.
         k.addClass("A", "Object", {member(k, "m", T::kMethod, {0, k.name("Object"), 0, 0})});
         k.addClass("B", "A", {member(k, "m", kOverridingMethod, {0, k.name("String"), 0, 0})});
     },
     "\nreturn types dont match\n   virt Object A/m()\n   over String B/m()\n"},
    {"count",
     [](Kob& k) {
         k.addClass("A", "Object", {member(k, "m")});
         k.addClass("B", "A", {member(k, "m", kOverridingMethod, {1, 0, 0, 0, 0})});
     },
     "\nparam count mismatch\n   virt params=0 optional=0 A/m()\n   over params=1 optional=0 B/m()\n"},
    {"parameter",
     [](Kob& k) {
         // The class accepts anything where the interface has int. A wider parameter does not fit
         // either.
         addInterface(k, "I", T::kMethod, {1, 0, k.name("int"), 0, 0});
         k.addClass("B", "Object", {member(k, "m", T::kMethod, {1, 0, 0, 0, 0})}, 0, {{k.name("I")}});
     },
     "\nparam 1 incompatible\n   virt int I/I::m()\n   over * B/m()\n"},
    {"method",
     [](Kob& k) {
         addInterface(k, "I", T::kMethod);
         // A slot of the right name does not count as an implementation.
         k.addClass("B", "Object", {slot(k, "m", "int")}, 0, {{k.name("I")}});
     },
     "\nmethod not implemented I/I::m()\n   over-binding 0 in B\n"},
    {"setter",
     [](Kob& k) {
         addInterface(k, "I", T::kSetter);
         // A getter is there, but the interface asks for the setter.
         k.addClass("B", "Object", {member(k, "m", T::kGetter)}, 0, {{k.name("I")}});
     },
     "\nsetter not implemented I::m\n"},
};

// Files that break no rule, though they look odd. The expected text is the entire trace, one line
// for each call of trace or traceDefault, in their order.
const Case kUnusualFiles[] = {
    {"defaults of every kind",
     [](Kob& k) {
         // Covers values that have to be converted, such as 4294967295 held as a double for a
         // uint, and slots that start with the default of their type: NaN for Number, null for
         // Object, undefined without a type. For true and null the index only has to differ from
         // 0, so 99 will do.
         k.globals = {slot(k, "a", "int", {k.ints.add({-1}), kInt}),
                      slot(k, "b", "Number"),
                      slot(k, "c", "uint", {k.number(4294967295), kDouble}),
                      slot(k, "d", "Number", {k.uints.add({~0u}), kUint}),
                      slot(k, "e", "Boolean", {99, kTrue}),
                      slot(k, "f", "String", {k.string("s"), kUtf8}),
                      slot(k, "g", "Namespace", {k.ns(kExplicitNamespace, "u"), kExplicitNamespace}),
                      slot(k, "h", "Object"),
                      slot(k, "i", nullptr),
                      slot(k, "j", "Array", {1, kNull})};
         for (const char* name : {"a", "b", "c", "d", "e", "f", "g", "h", "i", "j"}) k.trace(global(k, name));
         traceDefault(k, "int", {k.number(3), kDouble});
         // Index 0 means no default, so Number gives NaN. Unlike a slot, a parameter has the kind
         // byte even then.
         traceDefault(k, "Number", {0, 0});
         traceDefault(k, "String", {1, kNull});
     },
     "-1\nNaN\n4294967295\n4294967295\ntrue\ns\nu\nnull\nundefined\nnull\n3\nNaN\nnull\n"},
    {"a NaN with chosen bits",
     [](Kob& k) {
         // The length is given because the bytes contain zeros, at which a plain C string would
         // end.
         k.trace({Op::kPushDouble, k.doubles.add(rawBytes({"\x09\0\0\x10\0\0\xFA\xFF", 8}))});
     },
     "NaN\n"},
    {"slot ids with a gap, and one that is left to the machine",
     [](Kob& k) {
         k.globals = {slot(k, "x", "String", {k.string("x"), kUtf8}, 2),
                      slot(k, "y", "Number", {k.number(1.5), kDouble}), member(k, "f")};
         // Slot 1 is the gap and reads as undefined, 2 is x, and 3 is what the machine chose for
         // y. Reading y by name afterwards gives the same 1.5.
         for (int id : {1, 2, 3}) k.trace({Op::kGetGlobalSlot, id});
         k.trace(global(k, "y"));
     },
     "undefined\nx\n1.5\n1.5\n"},
    {"one slot under two names and types",
     [](Kob& k) {
         // Both claim slot 1 and the later one decides: the slot holds an Array without a default.
         // So x reads as null, and its int must not show up as an object.
         k.globals = {slot(k, "x", "int", {k.ints.add({0x10000008}), kInt}, 1),
                      slot(k, "y", "Array", {0}, 1)};
         k.trace(global(k, "x"));
     },
     "null\n"},
    {"a method in place of an accessor of its name",
     [](Kob& k) {
         // The setter comes first and the method replaces it, so reading f gives a function that
         // can be called.
         k.globals = {member(k, "f", T::kSetter), member(k, "f")};
         k.trace({global(k, "f"), Op::kPushNull, Op::kCall, 0});
     },
     "f\n"},
    {"slots of a base that has no base",
     [](Kob& k) {
         k.addClass("A", "", {slot(k, "s", "String")});
         // The default of n must not end up in s, which still has to read as null.
         k.addClass("B", "A", {slot(k, "n", "int", {k.ints.add({0x10000008}), kInt})});
         k.trace({instance(k, "B"), Op::kGetProperty, k.name("s")});
     },
     "null\n"},
    {"namespaces: two kinds are one, private ones never",
     [](Kob& k) {
         // Four members called x whose namespaces all have the text "u". They do not collide,
         // since each private namespace is distinct even with equal text.
         k.globals = {{k.name("x", k.ns(kNamespace, "u")), T::kConst, 0, 0, k.string("found"), kUtf8},
                      {k.name("x", k.ns(kPrivateNamespace, "u")), T::kSlot, 0, 0, 0},
                      {k.name("x", k.ns(kPrivateNamespace, "u")), T::kSlot, 0, 0, 0},
                      {k.name("x", k.ns(kStaticProtectedNamespace, "u")), T::kSlot, 0, 0, 0}};
         // Looks in a package namespace for what was defined in a plain one: those two kinds are
         // the same.
         k.trace({Op::kGetLex, k.name("x", k.ns(kPackageNamespace, "u"))});
         k.trace({Op::kPushNamespace, k.namespaces.add({kInternalNamespace, 0})});
     },
     "found\nundefined\n"},
    {"names completed at run time",
     [](Kob& k) {
         const uint32_t u = k.ns(kNamespace, "u"), x = k.string("x");
         k.globals.add({k.name("x", u), T::kConst, 0, 0, x, kUtf8});
         // The stack holds the object, then the namespace, then the name, as far as the entry
         // leaves them open. Here the namespace comes from the stack, in the next trace both do,
         // and in the last one just the name.
         k.trace({Op::kGetLocal0, Op::kPushNamespace, u, Op::kGetProperty, k.names.add({kRuntimeQName, x})});
         k.trace({Op::kGetLocal0, Op::kPushNamespace, u, Op::kPushString, x, Op::kGetProperty,
                  k.names.add({kRuntimeQNameLate})});
         k.trace({Op::kGetLocal0, Op::kPushString, x, Op::kGetProperty,
                  k.names.add({kMultinameLate, k.sets.add({2, 1, u})})});
     },
     "x\nx\nx\n"},
    {"a type name before its generic",
     [](Kob& k) {
         // The type name refers forward: element is followed by applied, and element + 2 is the
         // vector, which must therefore be the very next name to be added.
         const uint32_t element = k.name("String"),
                        applied = k.names.add({kTypeName, element + 2, 1, element});
         const uint32_t vector = k.name("Vector", k.ns(kPackageNamespace, "__OD3__.vec"));
         // Makes the same type at run time from the generic and String, and checks that an
         // instance of it belongs to the type named in the file.
         k.trace({Op::kGetLex, vector, Op::kGetLex, element, Op::kApplyType, 1, Op::kConstruct, 0,
                  Op::kIsType, applied});
     },
     "true\n"},
    {"names of parameters, and arguments that are ignored",
     [](Kob& k) {
         // The flags are put in as one raw byte, and the name of the parameter follows them.
         const Fields signature{1, 0, k.name("int"), 0, rawBytes("\x90"), k.string("p")};
         k.globals.add(
             {k.name("f"), T::kMethod, 77, k.method({Op::kGetLocal1, Op::kReturnValue}, signature)});
         // f declares one parameter, so it returns 5, and the 6 is dropped without an error.
         k.trace({Op::kGetLocal0, Op::kPushByte, 5, Op::kPushByte, 6, Op::kCallProperty, k.name("f"), 2});
     },
     "5\n"},
    {"a subclass adds the setter that an interface of its own asks for",
     [](Kob& k) {
         addInterface(k, "I", T::kSetter, {1, 0, 0, 0, 0});
         k.addClass("A", "Object", {member(k, "m", T::kGetter)});
         k.addClass("B", "A", {member(k, "m", T::kSetter, {1, 0, 0, 0, 0})}, 0, {{k.name("I")}});
         // The interface asks for a setter only, but its name I::m also finds the getter that B
         // inherits from A.
         k.trace({instance(k, "B"), Op::kGetProperty, k.name("m", k.ns(kNamespace, "I"))});
     },
     "m\n"},
    {"name that an earlier script defines too",
     [](Kob& k) {
         // Adds a script of its own with v = 1 ahead of the one that holds the globals. Code of
         // the later script has to see its own v, which is 2.
         k.scripts.add({k.method(), Fields(Section{slot(k, "v", "int", {k.ints.add({1}), kInt})})});
         k.globals.add(slot(k, "v", "int", {k.ints.add({2}), kInt}));
         k.trace(global(k, "v"));
     },
     "2\n"},
};

// Each case gets a new toplevel, so that definitions of earlier cases cannot be found. The console
// is emptied last before loading, so it holds only what this file causes.
std::string run(TestMachine& machine, const Case& test) {
    Kob kob;
    test.build(kob);
    machine.newToplevel();
    machine.console.clear();
    return machine.load(kob.bytes());
}

TEST(KobFile, EachFaultHasItsError) {
    TestMachine machine;
    for (const Case& test : kBrokenFiles) {
        const std::string trace = run(machine, test);
        EXPECT_TRUE(trace.starts_with("uncaught ") && trace.find(test.expected) != trace.npos)
            << test.what << ": " << trace;
    }
}

TEST(KobFile, SignaturesMustFitWhatTheyOverrideOrImplement) {
    TestMachine machine;
    for (const Case& test : kMismatches) {
        // The error is the same for every mismatch, so the console alone tells which rule was
        // broken. For this line to hold, the class that does not fit must be called B in each
        // case.
        EXPECT_EQ(run(machine, test), "uncaught VerifyError: Error #1053: Illegal override of B in B.\n")
            << test.what;
        EXPECT_NE(machine.console.find(test.expected), std::string::npos)
            << test.what << ": " << machine.console;
    }
}

TEST(KobFile, WhatOtherCompilersMayWriteRuns) {
    TestMachine machine;
    for (const Case& test : kUnusualFiles)
        EXPECT_EQ(run(machine, test), test.expected) << test.what << "\n" << machine.console;
}

TEST(KobFile, AFileCutAnywhereIsRefusedAndDefinesNothing) {
    Kob kob;
    kob.addClass("Half", "Object", {slot(kob, "x", "Number", {kob.number(1), kDouble}), member(kob, "m")});
    Fields file = kob.bytes();
    TestMachine machine;
    // Tries each length from 0 to one byte short of the whole, all on one machine, so that remains
    // of a refused file would show in the checks below.
    for (size_t size = 0; size < file.size(); ++size) {
        EXPECT_TRUE(
            machine.load(std::span(file).first(size)).starts_with("uncaught VerifyError: Error #1107"))
            << size;
    }
    EXPECT_EQ(machine.run("Half"), "uncaught ReferenceError: Error #1065: Variable Half is not defined.\n");
    // The whole file still loads after all the refusals, and its class works.
    EXPECT_EQ(machine.load(file), "");
    EXPECT_EQ(machine.run("trace(new Half().x)"), "1\n");

    // The first byte is the low one of the minor version, which is 16 in a valid file.
    file[0] = 15;
    EXPECT_EQ(machine.load(file),
              "uncaught VerifyError: Error #1042: Not an KOB file.  major_version=46 minor_version=15.\n");
}

TEST(KobFile, OnlyNewCodeFindsWhatALibraryMarksAsNew) {
    Kob kob;
    // A metadata entry holds its name, the number of items, then keys and values. Key 0 means that
    // the value "10" stands without a key.
    const uint32_t mark = kob.metadata.add({kob.string("Version"), 1, 0, kob.string("10")});
    // The flag alone as kind makes a slot, with the metadata count and index at its end.
    kob.globals = {Fields{kob.name("later"), kTraitHasMetadata, 0, 0, 0, 1, mark}, slot(kob, "early", "int")};
    const Fields file = kob.bytes();

    TestMachine machine;
    OrkCore& core = machine.core();
    const ConstantPool& library =
        *parseLibrary(core, &machine.toplevel(), machine.domainEnv().domain, {file, {}, {}});
    const Traits& script = *library.scripts[0]->declaringTraits;
    const auto slotOf = [&](const char* name) {
        return script.findBinding({core.publicNamespace, core.internStringUTF8(name)});
    };
    EXPECT_FALSE(slotOf("later"));
    EXPECT_TRUE(slotOf("early"));
    // The library was parsed before this is set, so the mark must be judged at each lookup and not
    // once while loading.
    core.contentIsVersion10 = true;
    EXPECT_EQ(slotOf("later"), Binding(Binding::kVariable, 0));
    // The position of the metadata is kept for the slot, so it must not be 0.
    EXPECT_TRUE(script.getSlotMetadataPos(0));
}

TEST(KobFile, TheVerboseListingNamesEachEntry) {
    Kob kob;
    kob.ints.add({-7});
    // The arguments are built before the class, so the getter is method 0 and the instance
    // initializer method 1. With those of the class and the script there are four.
    kob.addClass("C", "Object", {slot(kob, "x", "int"), member(kob, "m", T::kGetter)});
    TestMachine machine;
    machine.core().verbose = true;
    machine.load(kob.bytes());
    // The lines are looked for one by one, so their order in the listing is not checked.
    for (const char* line :
         {"major=46 minor=16\n    0:cpool_int[1]=int -7\n", ":cpool_string[2]=utf8 \"", ":cpool_mn[1]=qname ",
          "method_count=4\n    0:method[0]\n        returnType=*\n",
          "    0:instance[0] C extends Object interface_count=0 iinit_index=1\n        trait_count=2\n",
          "            slot name=x slot_id=0 value_index=0 type=int\n",
          "            getter name=m disp_id=0 (ignored) method_info=0 attr=virtual\n",
          "            class name=C slot_id=0 type=C$\n",
          "bodies_count=4\n    0:method[0] max_stack=8 local_count=8"}) {
        EXPECT_NE(machine.console.find(line), std::string::npos) << line;
    }
}

}  // namespace
}  // namespace ork2
