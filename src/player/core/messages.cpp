#include <algorithm>
#include <iterator>

#include "display/action_queue.h"
#include "foundation/file_system.h"
#include "foundation/player_globals.h"
#include "player/core/player.h"
#include "player/core/player_hooks.h"
#include "player/movie/movie_thread.h"
#include "vm1/object/ork1_object.h"
#include "vm1/object/ork1_scope.h"

namespace {

struct Message {
    int number;
    const char* text;  // %1 to %3: what the report is about
};

constexpr Message kMessages[] = {
    {1, "\"%1\" has no readable member \"%2\"."},
    {2, "A movie was stopped at the border of its sandbox."},
    {3, "\"%1\" is closed to \"%2\"."},
    {7, "\"%1\" may not use the movie \"%2\"."},
    {9, "\"%1\" may not use the player's own movie \"%2\"."},
    {10, "\"%1\" hides the member \"%2\"."},
    {11, "There is no function \"%1\"."},
    {12, "\"%1\" has no member \"%2\"."},
    {28, "The movie is damaged."},
    {29, "Something is already placed at depth %1."},
    {30, "The movie places a character that it does not define."},
    {38, "Port %1 cannot be used."},
    {40, "There is no clip \"%1\"."},
    {41, "There is no variable \"%1\"."},
    {43, "Functions call each other too deeply. The scripts of this movie have been stopped."},
    {46, "Nothing catches the value \"%1\" that a script throws."},
    {49, "The user is asked whether \"%2\" may read \"%1\"."},
    {50, "Movies that may read the files of this computer may not use the network."},
    {51, "Movies from the network may not use the files of this computer."},
    {54, "The page allows this movie no network."},
    {55, "The policy file %1 cannot be loaded."},
    {56, "%1 is not a valid policy file."},
    {57, "Note: "},
    {58, "Warning: "},
    {59, "Error: "},
    {60, "The policy file %1 counts."},
    {61, "The policy file %1 has the content type \"%2\", which is not accepted."},
    {62, "The policy file %1 has no content type."},
    {64, "The policy file %1 was redirected to another folder: %2."},
    {65, "The policy file %1 was redirected to another host: %2."},
    {66, "The movie is %1."},
    {67, "The header of %1 has an unknown policy \"%2\"."},
    {68, "The header of %1 has the policy \"by-ftp-filename\", which is for FTP only."},
    {69, "The header of %1 has several policies: \"%2\"."},
    {70, "The policy \"%2\" in the header of %1 differs from its site's \"%3\"."},
    {71, "%1 asks not to be used as a policy file."},
    {72, "The policy file %1 sets rules for its site, which only the site's main file may do."},
    {73, "The policy file %1 has the rule \"by-content-type\", which is for HTTP only."},
    {74, "The policy file %1 has the rule \"by-ftp-filename\", which is for FTP only."},
    {75, "The policy file %1 has the rule \"none-this-response\", which is for headers only."},
    {76, "The policy file %1 has an unknown rule \"%2\"."},
    {77, "The rule \"%2\" in the policy file %1 differs from \"%3\" in a header."},
    {78, "The site of %1 names no rule, so only its main policy file counts."},
    {79, "%2 needs a policy file to use %1, though that is its own host."},
    {80, "%1 has not sent its policy in time."},
    {81, "The site of %1 names no rule, so the content type decides which policy files count."},
    {82, "The policy file %1 does not count: its site allows \"%2\"."},
    {83, "The policy that %1 has sent is too long."},
    {84, "The main policy file %1 grants access but lets no policy file count."},
    {85, "The policy file %1 has an invalid port \"%2\"."},
    {86, "The grant \"%2\" for \"%3\" in the policy file %1 is ignored."},
    {87, "%2 may use %1, as the policy file %3 says."},
    {88, "%2 may not use %1: no policy file allows it."},
    {89, "%2 may not use %1: the host has no address."},
    {90, "The address \"%1\" cannot be loaded."},
    {91, "The policy file %1 uses \"secure\", which counts with HTTPS only."},
    {92, "The policy of %1 uses \"secure\" but did not come from this computer."},
    {93, "%2 wants to read %1."},
    {94, "%2 wants to send headers to %1."},
    {95, "Only a request for a window may hold a script."},
    {98, "A bitmap of %1 by %2 pixels is too large."},
    {99, "The copy of an object would need %1 by %2 pixels, which is too large."},
};

CharBuffer fill(const char* text, const char* const (&arguments)[3]) {
    CharBuffer line;
    for (const char* p = text; *p; ++p) {
        if (*p == '%' && p[1] >= '1' && p[1] <= '3') {
            line.append(arguments[*++p - '1']);
        } else {
            line.appendChar(*p);
        }
    }
    return line;
}

}  // namespace

const char* messageText(int number) {
    auto* end = std::end(kMessages);
    auto* found = std::lower_bound(std::begin(kMessages), end, number,
                                   [](const Message& m, int n) { return m.number < n; });
    return found != end && found->number == number ? found->text : "";
}

void Player::logMessage(MessageKind kind, int number, const char* a, const char* b, const char* c) {
    CharBuffer line;
    line.format("[%d %d] %s", int{kind}, number, fill(messageText(number), {a, b, c}).text());
    if (playerHooks.debuggerText) playerHooks.debuggerText(*this, line.text());

    const Configuration& config = globals->config;
    if (!config.errorReportingEnable) return;
    if (config.maxWarnings >= 0 && messagesWritten_ >= config.maxWarnings) return;
    ++messagesWritten_;
    globals->writeTrace("%s\n", line.text());
}

void Player::logPolicyFile(MessageKind kind, int number, const char* a, const char* b, const char* c) {
    const int prefix = kind == kInformation ? 57 : kind == kWarning ? 58 : 59;
    if (globals->config.policyFileLog) {
        CharBuffer line;
        line.format("%s%s\n", messageText(prefix), fill(messageText(number), {a, b, c}).text());
        globals->writeLogFile("policyfiles.txt", line.text(), FileSystem::append);
    }
    if (kind != kInformation) logMessage(kind, number, a, b, c);
}

void Player::reportDamagedContent() {
    if (badContent) return;
    markBadContent();
    logMessage(kError, kDamagedContent);
}

void Player::reportSandboxViolation(const char* target, const char* source, int reason) {
    if (!reportSandboxViolations) return;
    logMessage(kError, kSandboxViolation);
    logMessage(kError, 3, target, source);
    if (reason) logMessage(kError, reason);
}

void Player::trace(const char* text) {
    globals->writeTrace("%s\n", text);
    if (playerHooks.debuggerText) playerHooks.debuggerText(*this, text);
}

int Player::movieVersion() const {
    if (displayList.currentContext && displayList.currentContext->version) {
        return displayList.currentContext->version;
    }
    return getMovieVersion(rootMovie);
}
