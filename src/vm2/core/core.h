// The second script machine: one for each player, used by the script thread only.
//
// The core holds what all toplevels share (interned names, the builtin types, the core library's code) and
// the state of the running script. Its operations are those that need no toplevel: conversions
// (conversions.cpp, comparisons.cpp), interning (core.cpp), throwing and the texts of errors (errors.cpp).
//
// Whatever takes an Atom that may be an object can run a script, and so can throw. A throw jumps: see
// exec/exception.h. The core is a root of the collector, its subclasses' fields included, and is made with
// `new`.
#pragma once

#include <atomic>
#include <cmath>
#include <cstdint>
#include <initializer_list>
#include <memory>
#include <string_view>

#include "foundation/numbers.h"
#include "memory/gc.h"
#include "memory/gc_observer.h"
#include "memory/root_region.h"
#include "vm2/core/atom.h"
#include "vm2/core/errors.h"
#include "vm2/core/for_in.h"
#include "vm2/core/intern_tables.h"
#include "vm2/core/print_writer.h"
#include "vm2/core/string.h"
#include "vm2/core/traits.h"

namespace ork2 {

class CallObserver;
class CallStackNode;
class ClassClosure;
class ConstantPool;
class Debugger;
class Domain;
class DynamicProfiler;
class Exception;
class ExceptionFrame;
class MethodEnv;
class Sampler;
class StaticProfiler;
class Toplevel;
class VTable;
struct ExceptionHandler;

// The interned strings that the machine itself uses.
struct ConstantStrings {
    String *empty, *asterisk, *undefined, *null, *trueText, *falseText;
    String *constructor, *toString, *toLocaleString, *valueOf, *length, *callee, *uri, *prefix, *global;
    String *object, *function, *xml, *boolean, *number, *string;  // the answers of typeof
};

struct BuiltinTraits {
    Traits *object, *classType, *function, *namespaceType, *boolean, *number, *intType, *uintType, *string;
    Traits *array, *date, *error, *regExp, *qName, *xml, *xmlList, *methodClosure;
    Traits *vector, *objectVector, *intVector, *uintVector, *doubleVector;
    Traits *null, *voidType;
    // The types of class objects
    Traits *mathClass, *numberClass, *intClass, *uintClass, *booleanClass, *stringClass, *vectorClass;
};

struct CompilerSwitches {
    bool enabled = false;
    bool reusesRecords = true, dropsDeadCode = true;
    size_t codeLimit = 64 << 20;  // for each pool; what does not fit is interpreted
};

class OrkCore : public GCRootRegion, public GCObserver {
  public:
    static constexpr uint32_t kCachedChars = 128;

    explicit OrkCore(GC* gc);
    ~OrkCore() override;

    // In low memory, where generated code can address its fields.
    static void* operator new(size_t size);
    static void operator delete(void* p);

    // Parses the core library. Once, after the switches are set and before any code runs.
    void initBuiltinPool();

    void startStaticProfile();
    void startDynamicProfile();
    void printProfiles();  // those that were started, to the console

    // --- What an embedding may replace

    virtual uint32_t toplevelSize() const;
    virtual Toplevel* createToplevel(VTable* vtable);
    virtual void interrupt(MethodEnv* env);  // for kInterruptDue; throws to end the script
    virtual ClassClosure* stackOverflowClass(Toplevel& toplevel);
    void presweep() override;

    // --- Numbers as atoms

    Atom boxDouble(double d) {
        auto* box = static_cast<double*>(gc->allocFixed<sizeof(double), 0>());
        *box = d;
        return Atom::fromBox(box);
    }
    Atom intToAtom(int32_t i) { return Atom::fitsInt(i) ? Atom::fromSmallInt(i) : boxDouble(i); }
    Atom uintToAtom(uint32_t u) { return Atom::fitsInt(u) ? Atom::fromSmallInt(int32_t(u)) : boxDouble(u); }
    Atom doubleToAtom(double d) {  // whole numbers that fit are never boxed, but -0 is
        const int32_t i = truncToInt(d);
        return Atom::fitsInt(i) && i == d && (i || !std::signbit(d)) ? Atom::fromSmallInt(i) : boxDouble(d);
    }
    // Between atoms and the words of slots, arguments and results. The atom is of the type already.
    Atom nativeToAtom(Rep rep, const void* words);
    static void atomToNative(Rep rep, Atom a, void* words);  // without barrier

    // --- The conversions of ECMA-262

    static bool boolean(Atom a);
    static Atom booleanAtom(Atom a) { return Atom::fromBool(boolean(a)); }
    double number(Atom a) { return a.isNumber() ? a.numberValue() : otherToNumber(a); }
    Atom numberAtom(Atom a);
    int32_t integer(Atom a) { return a.isInt() ? a.intValue() : doubleToInt32(number(a)); }
    uint32_t toUint32(Atom a) { return uint32_t(integer(a)); }
    static Atom toPrimitive(Atom a);
    String* string(Atom a) { return a.isString() ? a.string() : otherToString(a); }  // never null
    String* coerce_s(Atom a) { return a.isNullOrUndefined() ? nullptr : string(a); }
    String* _typeof(Atom a) const;

    // --- Types and comparisons

    Traits* traitsOf(Atom a) const;                    // int for an integer atom, Number for any box
    bool istype(Atom a, const Traits* type) const;     // null, the any type, takes everything
    bool isExactly(Atom a, const Traits* type) const;  // an object of that very class
    bool isXML(Atom a) const { return isExactly(a, traits.xml); }
    bool isXMLList(Atom a) const { return isExactly(a, traits.xmlList); }
    bool isQName(Atom a) const { return isExactly(a, traits.qName); }
    bool isDate(Atom a) const { return isExactly(a, traits.date); }
    static bool isDictionary(Atom a);

    bool stricteq(Atom a, Atom b) const;
    bool eq(Atom a, Atom b);
    Atom compare(Atom a, Atom b);  // a < b: true, false, or undefined with a NaN

    // --- Strings

    String* newString(std::string_view utf8) { return String::fromUTF8(gc, utf8); }
    String* newString(std::u16string_view text) { return String::fromChars(gc, text); }
    String* intToString(int32_t i) { return String::fromInt(gc, i); }
    String* doubleToString(double d) { return String::fromDouble(gc, d); }
    String* toHexString(uint32_t u);
    String* concatStrings(String* left, String* right);  // null reads as "null"
    String* concatStrings(std::initializer_list<ErrorArg> pieces);

    String* internString(String* s) {
        if (s->isInterned()) return s;
        String* const twin = s->knownTwin();
        return twin ? twin : internFresh(s);
    }
    String* internChars(std::u16string_view text);
    String* internStringUTF8(std::string_view utf8);
    String* intern(Atom a) { return internString(string(a)); }
    String* internInt(int32_t i);
    String* internUint(uint32_t u);

    // --- Namespaces

    Namespace* newNamespace(String* uri, Namespace::Kind kind = Namespace::Kind::kPublic);
    Namespace* internNamespace(Namespace* ns);  // a private one stays itself

    // --- Errors

    String* getErrorMessage(ErrorId id);  // "Error #1009: Cannot access ...", placeholders and all
    String* formatErrorMessage(ErrorId id, std::initializer_list<ErrorArg> arguments = {});
    // Without a class, as while the core library starts, the message ends the program.
    [[noreturn]] void throwErrorV(ClassClosure* errorClass, ErrorId id, ErrorArg a = {}, ErrorArg b = {},
                                  ErrorArg c = {});
    [[noreturn]] void throwErrorMessage(ClassClosure* errorClass, ErrorId id, String* message);
    [[noreturn]] void throwVerifyError(Toplevel* toplevelOrNull, ErrorId id, ErrorArg a = {},
                                       ErrorArg b = {});
    [[noreturn]] void throwOutOfMemory();  // as an Error of the running code's toplevel
    [[noreturn]] void stackOverflow(MethodEnv* env);
    [[noreturn]] void throwAtom(Atom value);
    [[noreturn]] void throwException(Exception* exception);
    // The first handler of the method that protects the offset and takes the value, or null.
    ExceptionHandler* findExceptionHandler(MethodInfo* method, uint32_t offset, Exception* exception);
    ExceptionHandler* findHandlerOrRethrow(MethodInfo* method, uint32_t offset, Exception* exception);

    String* formatAtom(Atom a);  // for messages and listings: runs no script
    String* traitsToErrorString(const Traits* type);

    // A zeroed block that is scanned for pointers; throws error 1000 in place of null.
    void* allocRecord(uint64_t size);

    GC* const gc;

    // --- The running script

    CallStackNode* callStack = nullptr;
    ExceptionFrame* exceptionFrame = nullptr;
    Exception* thrownException = nullptr;
    uintptr_t stackLimit;  // the lowest address that code may use
    RunningForIns forIns{*this};

    // Set by timer threads. Code tests it at entries and backward branches, and then calls `attend`.
    enum Attention : uint32_t { kInterruptDue = 1, kSampleDue = 2 };
    std::atomic<uint32_t> attention = 0;
    void attend(MethodEnv* env);  // the core library is never interrupted
    // For natives whose work a script can make endless.
    void checkInterrupt() {
        if (attention.load(std::memory_order_relaxed) & kInterruptDue) [[unlikely]]
            interruptScript();
    }

    // Is the running code that of a movie from version 10 on? Where no movie's runs, contentIsVersion10
    // tells.
    bool runsVersion10() const;
    bool finds(Since since) const { return since == Since::kAlways || runsVersion10(); }

    // --- Shared by all code

    ConstantStrings names{};
    String* charStrings[kCachedChars] = {};  // interned, of one unit each
    BuiltinTraits traits{};
    Namespace* publicNamespace = nullptr;
    Namespace* coreNamespace = nullptr;  // kCoreNamespaceUri
    Atom nan{};
    ConstantPool* builtinPool = nullptr;
    Domain* builtinDomain = nullptr;
    uint32_t interfaceCount = 0;

    // Has some toplevel's prototype of Object or Array ever had an index?
    uint32_t allInheritIndexes = false;

    // --- Switches and listeners

    ConsoleOutput console;
    const std::unique_ptr<Sampler> sampler;
    Debugger* debugger = nullptr;
    std::unique_ptr<StaticProfiler> staticProfiler;
    std::unique_ptr<DynamicProfiler> dynamicProfiler;
    CallObserver* hooks = nullptr;
    bool verbose = false;             // the parser and the verifier list what they read
    bool contentIsVersion10 = false;  // the first movie: see runsVersion10
    CompilerSwitches compiler;
    bool verifyEagerly = false;
    bool compileInitializers = false;
    bool passAllExceptionsToDebugger = false;

  private:
    friend class KobParser;

    void text(const char* message) override;
    void makeConstants();
    void interruptScript();
    void initBuiltinTraits(ConstantPool& pool);
    void initBuiltinClassTraits(ConstantPool& pool);
    String* internFresh(String* s);
    double otherToNumber(Atom a);
    String* otherToString(Atom a);
    bool willBeCaught(Exception* exception);

    StringTable strings_;
    NamespaceTable namespaces_;
};

}  // namespace ork2
