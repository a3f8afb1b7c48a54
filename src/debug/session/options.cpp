// The options that a debugger reads and sets by name.
#include <algorithm>

#include "api/trace/call_trace.h"
#include "debug/session/debugger_session.h"
#include "debug/vm2/player_debugger.h"
#include "foundation/numbers.h"
#include "foundation/strings/byte_text.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "vm1/ork1_machine.h"

// Joins the names of options to a function that reads and one that sets. As the flags and limits
// are template arguments, each gets functions of its own with a common signature, and the table
// can hold plain pointers to them. Reading gives an atom, which sendOption turns into text.
struct DebuggerSession::Options {
    using Session = DebuggerSession;

    template <auto flag>
    static Ork1Atom read(Session& session) {
        return Ork1Atom::boolean(session.options_.*flag);
    }
    template <auto flag>
    static void set(Session& session, const char* value) {
        // Whatever isOn does not know switches the flag off, so a misspelt value is no error.
        session.options_.*flag = isOn(value);
    }
    static Ork1Atom always(Session&) { return Ork1Atom::boolean(true); }

    static Ork1Atom timeout(Session& session) {
        return session.machine().integer(session.player_.scriptRun.scriptTimeout);
    }
    static void setTimeout(Session& session, const char* value) {
        constexpr int32_t kLongest = 60000;
        // numberIn never goes below 0, so the result lies between 0 and 60000; 90000 becomes
        // 60000.
        session.player_.scriptRun.scriptTimeout = std::min(numberIn(session, value), kLongest);
    }

    // --- Only for the second machine; undefined without it
    static Ork1Atom verbose(Session& session) {
        return session.player_.ork2 ? Ork1Atom::boolean(session.player_.ork2->verbose) : Ork1Atom();
    }
    static void setVerbose(Session& session, const char* value) {
        if (session.player_.ork2) session.player_.ork2->verbose = isOn(value);
    }
    static Ork1Atom traceLevel(Session& session) {
        ork2::PlayerVmCore* core = session.player_.ork2;
        return core ? session.machine().integer(core->service<ork2::CallTrace>().fileLevel()) : Ork1Atom();
    }
    static void setTraceLevel(Session& session, const char* value) {
        // Without the second machine the value is dropped without a word; the answer that follows
        // then says "undefined".
        if (ork2::PlayerVmCore* core = session.player_.ork2)
            core->service<ork2::CallTrace>().setFileLevel(numberIn(session, value));
    }
    // The limit is named by a pointer to member, so one pair of functions serves both
    // getterTimeLimit and setterTimeLimit.
    template <int32_t ork2::PlayerDebugger::*limit>
    static Ork1Atom codeLimit(Session& session) {
        const auto* code = ork2::PlayerDebugger::of(session.player_);
        return code ? session.machine().integer(code->*limit) : Ork1Atom();
    }
    template <int32_t ork2::PlayerDebugger::*limit>
    static void setCodeLimit(Session& session, const char* value) {
        if (auto* code = ork2::PlayerDebugger::of(session.player_)) code->*limit = numberIn(session, value);
    }

    static int32_t numberIn(Session& session, const char* value) {
        constexpr int32_t kNumberRules = 7;
        Ork1Machine& machine = session.machine();
        // The text is turned into a number by the first machine's own conversion, even for options
        // of the second one. Negative results become 0.
        return std::max(machine.toInt32(machine.text(value, kNumberRules)), 0);
    }

    static bool isOn(const char* value) {
        // Case does not matter, so "ON" and "True" count as well; "yes" or "2" mean off.
        return std::ranges::any_of(std::array{"on", "1", "true"},
                                   [value](const char* yes) { return equalsNoCase(value, yes); });
    }

    struct Row {
        const char* name;
        Ork1Atom (*read)(Session& session);                // null: it can only be set
        void (*set)(Session& session, const char* value);  // null: it cannot be changed
    };
    using Flags = decltype(Session::options_);
    using Code = ork2::PlayerDebugger;
    // "trace" and "astrace" are two halves of one value: the level is read by the first name and
    // set by the second. The rows with always tell the debugger what it may use and cannot be
    // changed.
    static constexpr Row kRows[] = {
        {"script_timeout", timeout, setTimeout},
        {"break_on_fault", read<&Flags::breakOnFault>, set<&Flags::breakOnFault>},
        {"enumerate_override", read<&Flags::enumerateOverride>, set<&Flags::enumerateOverride>},
        {"zmv_load_messages", read<&Flags::movieRecords>, set<&Flags::movieRecords>},
        {"notify_on_failure", read<&Flags::notifyOnFailure>, set<&Flags::notifyOnFailure>},
        {"invoke_setters", read<&Flags::invokeSetters>, set<&Flags::invokeSetters>},
        {"console_errors", read<&Flags::consoleErrors>, set<&Flags::consoleErrors>},
        {"disable_script_stuck", read<&Flags::noTimeLimit>, set<&Flags::noTimeLimit>},
        {"disable_script_stuck_dialog", read<&Flags::noTimeLimitDialog>, set<&Flags::noTimeLimitDialog>},
        {"verbose", verbose, setVerbose},
        {"trace", traceLevel, nullptr},
        {"astrace", nullptr, setTraceLevel},
        {"getter_timeout", codeLimit<&Code::getterTimeLimit>, setCodeLimit<&Code::getterTimeLimit>},
        {"setter_timeout", codeLimit<&Code::setterTimeLimit>, setCodeLimit<&Code::setterTimeLimit>},
        {"can_call_functions", always, nullptr},
        {"can_set_watchpoints", always, nullptr},
        {"can_break_on_all_exceptions", always, nullptr},
    };
    static const Row* find(const char* name) {
        const auto* row =
            std::ranges::find_if(kRows, [name](const Row& r) { return equalsNoCase(r.name, name); });
        // find_if gives the end of the table for an unknown name, which must not be read as a row,
        // so it becomes null.
        return row == std::end(kRows) ? nullptr : row;
    }
};

void DebuggerSession::sendOption(const char* name) {
    const Options::Row* row = Options::find(name);
    // An unknown name and an option that can only be set, such as "astrace", both give
    // "undefined".
    const Ork1Atom value = row && row->read ? row->read(*this) : Ork1Atom();
    const std::string text = value.isUndefined() ? "undefined" : textOf(value);
    Writer out(*this, debugger::Notice::kOption);
    out->writeCString(name);
    out->writeCString(text.c_str());
}

// The answer is read back after setting, so the debugger learns what really holds: 90000 for
// "script_timeout" is answered with 60000, and an option that cannot be changed with the value it
// has.
void DebuggerSession::setOption(const char* name, const char* value) {
    const Options::Row* row = Options::find(name);
    if (row && row->set) row->set(*this, value);
    sendOption(name);
}
