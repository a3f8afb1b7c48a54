#pragma once

#include <memory>
#include <string>
#include <vector>

#include "api/integration/core.h"
#include "debug/session/byte_writer.h"
#include "debug/session/protocol.h"
#include "debug/vm2/debugger_frame.h"
#include "debug/vm2/kob_debug_info.h"
#include "foundation/time_task.h"
#include "memory/collected_list.h"
#include "vm2/core/debugger.h"
#include "vm2/core/object.h"
#include "vm2/exec/call_stack.h"

class DebuggerSession;

namespace ork2 {

class MemberVisitor;

// The second machine's side of a debugger session: it stops the scripts, and shows and changes what they
// hold.
//
// It exists for movies that allow debugging, and the machine knows of it only while a debugger is attached.
// Then methods are interpreted, whose registers can be seen.
// The debugger may ask for any object: only what it has been sent during this stop is looked at.
class PlayerDebugger final : public ApiService, private Debugger, private CallObserver {
  public:
    static PlayerDebugger* of(Player& player);  // null: its movies need no such machine, or no debugger

    explicit PlayerDebugger(PlayerVmCore& core);
    ~PlayerDebugger() override;

    // --- player_debugger.cpp: code and stops
    void codeLoaded(ConstantPool& pool, Movie& movie);
    void movieStopped(Movie& movie) override;
    void update();  // a debugger has come or gone, or wants other stops
    void poll();    // now and then, while scripts run: looks for commands, and may stop or end the scripts

    enum class Step { kInto, kOver, kOut, kResume };
    void step(Step step);
    bool isStopped() const { return isStopped_; }
    bool liftsTimeLimit() const;  // the user has switched it off, but not for what the debugger runs
    void reportCaught(bool on) { core_.passAllExceptionsToDebugger = on; }
    void writeFunctions(ByteWriter& out, uint32_t file, int32_t line) const;  // line 0: all
    void reportTimeout();  // the running script has taken too long
    bool stopForFault();   // that the session has told of; false: none of these scripts runs

    int32_t getterTimeLimit = 1500, setterTimeLimit = 5000;  // milliseconds, for what the debugger runs

    // --- requests.cpp: while the scripts are stopped
    struct TypedText {  // a value as the debugger writes it
        const char *text, *type;
    };
    void writeFrame(ByteWriter& out, uint32_t index);
    void writeMember(ByteWriter& out, uint32_t object, const char* name, uint32_t flags);
    void setVariable(uint32_t object, const char* name, TypedText value);
    void callFunction(ByteWriter& out, uint32_t frame, TypedText target, const char* name,
                      std::span<const TypedText> arguments, bool constructs);
    void evaluateOperator(ByteWriter& out, uint8_t selector, TypedText left, TypedText right);

    // --- watches.cpp
    struct WatchChange {
        bool changed = false;
        uint16_t oldKind = 0, oldTag = 0;
    };
    uint32_t holderEndingWith(uint16_t half, const char* name);  // 0: there is none, or several
    WatchChange setWatch(uint32_t object, const char* name, uint16_t kind, uint16_t tag);

    // --- members.cpp
    void writeRecord(ByteWriter& out, uint32_t parent, const std::string& name, uint32_t flags, Atom value);
    std::string nameOf(const Namespace* ns, const String* name);  // which parseName understands
    Multiname parseName(const char* text);
    bool isFunction(Atom value) const { return core_.istype(value, core_.traits.function); }

  private:
    using Reason = debugger::StopReason;

    struct StepState {
        static constexpr int32_t kNone = -1;
        bool isOn = false;
        int32_t depth = kNone, startingDepth = kNone;  // kNone: any
    };
    struct Position {
        const CallStackNode* node = nullptr;
        int32_t line = 0;
        bool operator==(const Position&) const = default;
    };
    struct Watch {  // a collected record
        bool hasChanged() const { return owner->getSlotAtom(slot) != value.get(); }

        uint16_t tag;
        uint32_t slot;
        AtomField object, value;
        Member<String> name;
        Member<ScriptObject> owner;
    };
    struct Result {
        Atom value;
        uint32_t flags;  // of its record
    };

    DebuggerSession& session() const;
    bool isBusy() const { return isStopped_ || evaluating_; }

    bool filterException(Exception* exception, bool willBeCaught) override;
    void debugLine(CallStackNode& node) override;
    void breakpoint() override;
    void entered(CallStackNode&) override {}
    void leaving(CallStackNode& node) override;
    void caught(CallStackNode* innermost) override;

    const KobDebugInfo* codeOf(const MethodInfo& method) const;
    uint32_t locationOf(const CallStackNode& node) const;
    bool breaksAt(const CallStackNode& node);
    int32_t depthOf(const CallStackNode* node, int32_t most) const;
    bool isStepDue(const CallStackNode& node) const;
    bool awaitsLine(Reason reason) const;
    Reason requestedStop() const;
    Reason reasonToStop(const CallStackNode& node);
    void stop(Reason reason);
    void sendStopReport();
    void endScriptsIfDue();
    std::vector<DebuggerFrame> frames() const;  // from the innermost on; none while scripts run

    template <class Body>
    Result evaluate(int32_t limitMs, Body body);
    Atom knownObject(uint32_t id) const;  // undefined: it has not been sent
    void remember(Atom value);
    Atom parseValue(TypedText value);
    struct Owner {  // of a member
        Atom object = Atom::undefined();
        Multiname name;
        bool isFound = false;
    };
    Owner findMember(Atom object, const char* name);
    Owner lookupName(const DebuggerFrame& frame, const char* name);
    int32_t findRegister(const DebuggerFrame& frame, const char* name) const;  // -1: it has none of that name
    const Toplevel& toplevelOf(Atom value) const;
    Atom readFrom(const Owner& owner);

    void listMembers(MemberVisitor& visitor, Atom object, uint32_t flags);
    void listType(MemberVisitor& visitor, Atom object, const Traits* type, uint32_t flags, bool isStatic);
    void listPrototypes(MemberVisitor& visitor, Atom object, uint32_t flags);
    void listValues(MemberVisitor& visitor, Atom object, uint32_t flags, uint32_t memberFlags);

    bool watchHit() const;
    void refreshWatches();

    CollectedList<Member<ConstantPool>> pools_;  // those of `code_`
    std::vector<std::unique_ptr<KobDebugInfo>> code_;
    HeapHashtable* known_ = nullptr;  // what the debugger has been sent during this stop
    CollectedList<Member<Watch>> watches_;

    TimeTask alarm_;  // for poll()
    StepState step_, stepBefore_;
    Position here_;
    struct {
        const ConstantPool* pool;
        const String* name;
        const std::set<uint32_t>* breakpoints;  // of its movie; null: it is not known
        uint32_t number;
    } lastFile_{};
    bool isWatching_ = false, isStopped_ = false, endsScripts_ = false;
    int evaluating_ = 0;
};

}  // namespace ork2
