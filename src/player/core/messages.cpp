/*
 * Turns numbered messages into lines of text and passes them to the debugger, the trace output
 * and, for policy files, a log of their own. Sandbox violations and the warnings and errors about
 * policy files all end in logMessage(), which fills in the arguments, tells the debugger first and
 * then writes to the trace within a limit. trace() goes around that path: its text is neither
 * numbered nor counted. movieVersion() stands apart and finds the version that the running code
 * goes by.
 */
#include "player/core/messages.h"

#include "display/action_queue.h"
#include "display/display_list.h"
#include "foundation/file_system.h"
#include "foundation/host_name.h"
#include "foundation/player_globals.h"
#include "player/calls/api.h"
#include "player/calls/debug.h"
#include "player/core/permissions.h"
#include "player/core/player.h"
#include "player/core/rights.h"
#include "player/core/script_run.h"
#include "player/movie/damage.h"
#include "player/movie/movie.h"
#include "security/context.h"
#include "vm1/object/ork1_object.h"
#include "vm1/object/ork1_scope.h"

namespace {

// "%1" to "%3" name the arguments by place, so "%2 for %1" with {"a", "b"} gives "b for a". Any
// other '%' is copied, also one at the very end, where p[1] is the terminating zero.
// withoutUsers() comes last because it has to see the arguments, too.
std::string fill(const char* text, const char* const (&arguments)[3]) {
    CharBuffer line;
    for (const char* p = text; *p; ++p) {
        if (*p == '%' && p[1] >= '1' && p[1] <= '3') {
            line.append(arguments[*++p - '1']);
        } else {
            line.appendChar(*p);
        }
    }
    return withoutUsers(line.text());
}

// A load that fails has a report of its own there, which stops no script.
void tellDebugger(Player& player, Player::MessageKind kind, Message message, const char* line,
                  const char* subject) {
    // Comes before the look at `kind`: a failed load is reported by its subject alone, and the
    // formatted line is dropped.
    if (message == Message::kLoadFailed) {
        debug_calls::fault(player, debug_calls::Fault::kLoadFailed, subject);
    } else if (kind == Player::kError) {
        debug_calls::logError(player, line);
    } else {
        debug_calls::trace(player, line);
    }
}

}  // namespace

const char* messageText(Message message) {
    switch (message) {
// One case per entry of messages.def; two entries with the same number do not compile.
#define MESSAGE(number, name, text) \
    case Message::k##name:          \
        return text;
#include "player/core/messages.def"
#undef MESSAGE
        default:
            return "";
    }
}

bool areMessagesRead(const Player& player) {
    return player.globals->config.errorReportingEnable || player.debuggerSession;
}

void Player::logMessage(MessageKind kind, Message message, const char* a, const char* b, const char* c) {
    if (!areMessagesRead(*this)) return;
    CharBuffer line;
    line.format("[%d %d] %s", int{kind}, int(message), fill(messageText(message), {a, b, c}).c_str());
    tellDebugger(*this, kind, message, line.text(), withoutUsers(a ? a : "").c_str());

    const Configuration& config = globals->config;
    if (!config.errorReportingEnable) return;
    // A negative limit means none. With 2, the third message is left out, whatever its kind, but
    // the debugger has had it already.
    if (config.maxWarnings >= 0 && messagesWritten_ >= config.maxWarnings) return;
    ++messagesWritten_;
    globals->writeTrace("%s\n", line.text());
}

void Player::logPolicyFile(MessageKind kind, Message message, const char* a, const char* b, const char* c) {
    const Message prefix = kind == kInformation ? Message::kPrefixNote
                           : kind == kWarning   ? Message::kPrefixWarning
                                                : Message::kPrefixError;
    if (globals->config.policyFileLog) {
        const std::string line = messageText(prefix) + fill(messageText(message), {a, b, c});
        globals->writeLogFile("policyfiles.txt", (line + "\n").c_str(), FileSystem::kAppend);
        // Notes reach the debugger here, and just while the log is on. Warnings and errors get
        // there through logMessage() below, log or not; sent here as well, they would show twice.
        if (kind == kInformation) debug_calls::trace(*this, line.c_str());
    }
    if (kind != kInformation) logMessage(kind, message, a, b, c);
}

void Player::reportDamagedContent() {
    reportDamage(*rootMovie, "it cannot be drawn");
}

void Player::reportSandboxViolation(const char* target, const char* source, Message reason) {
    if (!permissions.reportSandboxViolations) return;
    logMessage(kError, Message::kSandboxViolation);
    logMessage(kError, Message::kClosedTo, target, source);
    if (reason != Message::kNone) logMessage(kError, reason);
}

void Player::trace(const char* text) {
    globals->writeTrace("%s\n", text);
    debug_calls::trace(*this, text);
}

// That of the code that runs. Where the player itself calls scripts of the first machine, or makes texts for
// them, the rights that it has taken on tell for whom.
int Player::movieVersion() const {
    const Ork1ActionContext* const context = displayList.actions.currentContext;
    // A context that waits, or has version 0, does not count. The rights are asked just when there
    // is no context at all, and the root movie's version is the last resort.
    if (context && context != scriptRun.waiting && context->version) return context->version;
    const SecurityContext* const own = context ? nullptr : rights.asker;
    if (own && !own->usesOrk2) return own->version;
    const int running = api_calls::runningVersion(*this);
    return running ? running : getMovieVersion(rootMovie);
}
