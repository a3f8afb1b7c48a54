#pragma once

#include <set>
#include <string>

#include "debug/vm2/player_debugger.h"

namespace ork2 {

// Gets the members of a value one by one: those of its type, its own, then those of its prototypes.
class MemberVisitor {
  public:
    enum Flag : uint32_t {  // of a member, as the debugger knows them
        kPlain = 0,
        kReadOnly = 0x4,
        kDynamic = 0x20000,
        kThrown = 0x40000,  // the value is the text of an error
        kHasGetter = debugger::kHasGetter,
        kHasSetter = debugger::kHasSetter,
        kStatic = 0x200000,
        kConstant = 0x400004,
        kPrivate = 0x800000,
        kProtected = 0x1000000,
        kInternal = 0x1800000,
        kInPackage = 0x2000000,
        kOuterClass = 0x4000000,
    };

    virtual void typeHeader(const std::string&) {}
    virtual void value(Atom owner, const std::string& name, uint32_t flags, Atom value) = 0;
    virtual void method(Atom owner, const std::string& name, uint32_t flags, MethodInfo& method) = 0;
    virtual void accessor(Atom owner, const std::string& name, uint32_t flags, Binding binding) = 0;

  protected:
    ~MemberVisitor() = default;
};

// Writes a record for each name. What a subclass or an object overrides comes first.
class MemberWriter final : public MemberVisitor {
  public:
    MemberWriter(PlayerDebugger& debugger, ByteWriter& out, uint32_t parent, bool withFunctions)
        : debugger_(debugger), out_(out), parent_(parent), withFunctions_(withFunctions) {}

    void typeHeader(const std::string& type) override;
    void value(Atom owner, const std::string& name, uint32_t flags, Atom value) override;
    void method(Atom owner, const std::string& name, uint32_t flags, MethodInfo& method) override;
    void accessor(Atom owner, const std::string& name, uint32_t flags, Binding binding) override;

  private:
    void writeFunction(const std::string& name, uint32_t flags, uint32_t id, const std::string& text);

    PlayerDebugger& debugger_;
    ByteWriter& out_;
    const uint32_t parent_;
    const bool withFunctions_;
    std::set<std::string> seen_;
};

// Finds the object that has a member. The user may leave out the namespace, and does not look at case.
class MemberNameMatcher final : public MemberVisitor {
  public:
    explicit MemberNameMatcher(const char* name) : name_(name) {}

    void value(Atom owner, const std::string& name, uint32_t, Atom) override { match(owner, name); }
    void method(Atom owner, const std::string& name, uint32_t, MethodInfo&) override { match(owner, name); }
    void accessor(Atom owner, const std::string& name, uint32_t, Binding) override { match(owner, name); }

    Atom owner() const { return exact_.isUndefined() ? qualified_ : exact_; }  // undefined: nobody has it
    const std::string& matchedName() const { return matchedName_; }

  private:
    void match(Atom owner, const std::string& name);

    const std::string name_;
    std::string matchedName_;
    Atom exact_ = Atom::undefined(), qualified_ = Atom::undefined();
};

}  // namespace ork2
