// The root of the movies that share classes, and what the natives of the player's classes ask of it: the
// running movie, checks of arguments, errors, and objects of other classes.
//
//     PlayerToplevel& top = PlayerToplevel::of(call);
//     top.checkNullArgument(point, "point");
//     return top.make(PointNatives::kClass, x, y);
#pragma once

#include <span>
#include <string_view>

#include "api/integration/code_context.h"
#include "api/integration/core.h"
#include "foundation/clock.h"
#include "security/context.h"
#include "vm2/exec/native.h"

namespace ork2 {

// One of the texts that a property takes, and what it stands for.
template <class T>
struct Choice {
    std::string_view name;
    T value;
};

class PlayerToplevel final : public Toplevel {
  public:
    // Runs both libraries for a movie without a home, or for a domain that shares nothing.
    static PlayerToplevel* start(PlayerVmCore& core, Movie* firstMovie);
    static PlayerToplevel& of(Toplevel& toplevel) { return static_cast<PlayerToplevel&>(toplevel); }
    static PlayerToplevel& of(const NativeCall& call) { return of(call.toplevel()); }
    static PlayerToplevel& of(const ScriptObject* object) { return of(object->toplevel()); }

    explicit PlayerToplevel(VTable* vtable);
    ~PlayerToplevel() override;

    PlayerVmCore& vm() const { return PlayerVmCore::of(core()); }
    Player& player() const { return vm().player; }

    // What a group of classes keeps for each toplevel: a GCFinalizable that is made on first use.
    template <class State>
    State& state() {
        Member<GCFinalizable>& slot = states_[api_detail::indexOf<PlayerToplevel, State>];
        if (!slot) slot = gcNew<State>(gc(), 0);
        return static_cast<State&>(*slot);
    }

    // --- The movie whose code runs. Without one: SecurityError 2000.

    PlayerCodeContext& codeContext() const;
    SecurityContext& currentSecurityContext() const { return *codeContext().securityContext; }
    Movie& currentMovie() const { return *codeContext().movie; }
    DomainEnv& currentDomainEnv() const { return *codeContext().domainEnv; }

    // What works for others (SecurityManager::contextForWork) does so for this toplevel's movie, and on the
    // call of the running code. Null: that is of the same site, or works for it already.
    PlayerCodeContext* contextForWork(SecurityContext& asked) const;
    // For what an object of this toplevel's classes does later, whoever makes it.
    PlayerCodeContext& contextForLater() const;

    // --- Classes and objects

    ClassClosure* playerClass(ApiClass id) override {
        ClassClosure* known = classes_[uint32_t(id)];
        return known ? known : getPlayerClass(id);
    }

    Atom toAtom(Atom value) const { return value; }
    Atom toAtom(bool value) const { return Atom::fromBool(value); }
    Atom toAtom(int32_t value) const { return core().intToAtom(value); }
    Atom toAtom(uint32_t value) const { return core().uintToAtom(value); }
    Atom toAtom(double value) const { return core().doubleToAtom(value); }
    Atom toAtom(std::nullptr_t) const { return Atom::null(); }
    Atom toAtom(const String* value) const { return Atom::fromString(value); }
    Atom toAtom(const ScriptObject* value) const { return Atom::fromObject(value); }
    Atom toAtom(std::string_view utf8) const { return core().newString(utf8)->atom(); }
    Atom toAtom(const char* utf8) const { return utf8 ? toAtom(std::string_view(utf8)) : Atom::nullString(); }
    template <class T>
    Atom toAtom(const Member<T>& field) const {
        return toAtom(field.get());
    }

    // `new`, with arguments of the types that toAtom takes. T is the class's [Native] instance type.
    template <class T = ScriptObject, class... Arguments>
    T* make(ClassClosure* type, const Arguments&... arguments) {
        Atom argv[] = {Atom::null(), toAtom(arguments)...};
        return static_cast<T*>(type->construct(sizeof...(arguments), argv).object());
    }
    template <class T = ScriptObject, class... Arguments>
    T* make(ApiClass id, const Arguments&... arguments) {
        return make<T>(playerClass(id), arguments...);
    }
    // For a class that scripts cannot construct: its C++ constructor begins with requireInternalConstruction.
    template <class T = ScriptObject, class... Arguments>
    T* constructInternal(ApiClass id, const Arguments&... arguments) {
        ClassClosure* type = playerClass(id);
        vm().allowInternalConstruction = true;
        return make<T>(type, arguments...);
    }
    void requireInternalConstruction(const Traits* instances) const;  // ArgumentError 2012

    // `object.name(arguments)`; the name is public and interned.
    template <class... Arguments>
    Atom callMethod(Atom object, String* name, const Arguments&... arguments) const {
        Atom argv[] = {object, toAtom(arguments)...};
        return callPublicProperty(name, sizeof...(arguments), argv);
    }

    String* stringOf(Atom value) const;  // of XML its source, else as String() converts

    // Null unless the value is of that class.
    template <class T>
    T* as(Atom value, ApiClass id) const {
        return vm().isA(value, id) ? static_cast<T*>(value.object()) : nullptr;
    }
    // ArgumentError 2005 unless it is.
    template <class T>
    T* coerceTo(Atom value, ApiClass id, const char* typeName) const {
        if (!vm().isA(value, id)) throwArgumentError(ErrorId::kParameterType, "0", typeName);
        return static_cast<T*>(value.object());
    }

    // --- Arguments

    void checkNullArgument(const void* value, const char* parameter) const {  // TypeError 2007
        if (!value) throwTypeError(ErrorId::kNullParameter, parameter);
    }
    void checkNonNegative(int32_t value, const char* parameter) const;  // RangeError 2027

    // TypeError 2007 for null, ArgumentError 2008 for a text that is not in the table.
    template <class T, size_t count>
    T enumValue(const Choice<T> (&table)[count], const char* parameter, const String* text) const {
        checkNullArgument(text, parameter);
        for (const Choice<T>& choice : table) {
            if (text->equalsLatin1(choice.name)) return choice.value;
        }
        throwArgumentError(ErrorId::kNotAcceptedValue, parameter);
    }
    template <class T, size_t count>
    String* enumName(const Choice<T> (&table)[count], const char* parameter, T value) const {
        for (const Choice<T>& choice : table) {
            if (choice.value == value) return core().internStringUTF8(choice.name);
        }
        throwArgumentError(ErrorId::kNotAcceptedValue, parameter);
    }
    uint8_t blendModeIndex(const String* name) const;  // as movies number them
    String* blendModeName(uint8_t index) const;        // null for one without a name

    // --- Errors of the player's own classes

    using Toplevel::throwError;
    [[noreturn]] void throwError(ApiClass type, ErrorId id, ErrorArg a = {}, ErrorArg b = {},
                                 ErrorArg c = {});
    [[noreturn]] void throwIOError(ErrorId id, ErrorArg a = {});
    [[noreturn]] void throwEOFError();
    [[noreturn]] void throwMemoryError();
    [[noreturn]] void throwIllegalOperationError(ErrorId id, ErrorArg a = {}, ErrorArg b = {});

    // The SecurityError of a refusal; returns for kAllowed and kNone. `operation` is what scripts call it.
    using Toplevel::throwSecurityError;
    void throwSecurityError(AccessStatus status, const char* operation, const char* callerUrl,
                            const char* targetUrl) const;
    // Whether the running movie may use what belongs to `owner`; throws, or answers false without an error.
    bool checkAccess(SecurityContext* owner, const char* operation) const;

    // --- Definitions by name (definitions.cpp): "a.b.Name", "a.b::Name", "Vector.<int>". A domain has those
    // around it, too, but only what is open to the running code.

    Atom getDefinitionByName(DomainEnv& domain, String* name);      // ReferenceError 2131
    ClassClosure* getClassByName(DomainEnv& domain, String* name);  // ReferenceError 1014
    bool hasDefinition(DomainEnv& domain, String* name);

    // --- Classes under the names that AMF gives them

    void registerClassAlias(String* alias, ClassClosure* type);
    ClassClosure* findClassForAlias(String* alias);      // or null
    ClassClosure* getClassForAlias(String* alias);       // or Object
    String* getAliasForTraits(const Traits* instances);  // or the empty string

    Member<DomainEnv> libraryEnv;      // of both libraries
    Member<DomainEnv> applicationEnv;  // its first child
    Member<Movie> firstMovie;          // whose load has made it
    Member<PlayerCodeContext> owner;   // that of the first movie whose code uses it; null until then
    // Of the movie around all that share it, which may be an older one: who may use that may change the
    // classes. Null: it is of a domain that shares nothing, and the owner decides.
    Member<SecurityContext> outermost;
    const Moment creationTime;

  private:
    ClassClosure* getPlayerClass(ApiClass id);
    std::optional<Atom> findDefinition(DomainEnv& domain, String* name);

    CollectedList<Member<ClassClosure>> classes_;  // by ApiClass
    CollectedList<Member<GCFinalizable>> states_;
};

// May the running code use what belongs to the movie that this type or script is of? Those of a class library
// are of the movie that has it.
bool isOpenToCaller(const VTable& type);

// In whose name a native asks for data and uses what the user does. What an object loads goes to whoever
// listens there: a guest's asks for its guest, too, also when the host calls it by its name.
inline SecurityContext& askerOf(const NativeCall& call) {
    return *PlayerToplevel::of(call).contextForLater().securityContext;
}

// For messages.
inline const char* urlOf(const SecurityContext& context) {
    return context.url().text.text();
}

}  // namespace ork2
