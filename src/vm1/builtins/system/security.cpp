/*
 * Answers scripts that open a movie to other domains, ask for a policy file, choose a path, escape
 * a host name, or read and switch how settings and texts are kept. The calling movie is known by
 * its security context, call.asker(), which can be null. Functions that give rights away pass
 * through isMeant first; those for the player's own movies test isByPlayersOwn and leave the
 * result unset when they refuse. Two tables at the end tie method numbers to the functions, and
 * two native classes carry the tables.
 */
#include <memory>

#include "foundation/host_name.h"
#include "foundation/strings/byte_text.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "security/context.h"
#include "security/policy_file_manager.h"
#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"

// System.security, and the members of System that say how a movie's settings and texts are kept.
namespace {

// An argument that was not passed gives an empty text, so callers may ask for an optional one
// without counting first.
CharBuffer textArgument(Ork1NativeCall& call, uint32_t index) {
    CharBuffer text;
    if (index < call.argumentCount) call.machine().assignText(call.arguments[index], &text);
    return text;
}

// Only a movie's own scripts give rights away. They call the function by its name, or by call() and apply()
// for no guest: as something else (`ready = guest.ready`) a guest may have handed it to them.
bool isMeant(Ork1NativeCall& call, const char* name) {
    Ork1Machine& machine = call.machine();
    const SecurityContext* const context = call.asker();
    if (!context || context->isForSeveral()) return false;
    if (!machine.domainsDiffer) return true;
    // The name used at the call has to be the builtin's own. After `ready = guest.ready`, a call
    // of ready() arrives under "ready", which differs from "allowDomain", and is refused.
    if (call.name.isNonEmptyName()) return machine.isSameName(call.name.text(), machine.makeName(name));
    // Without a name, the surrounding call must have a function as its this, as it has in
    // allowDomain.call(...). With no surrounding call the value is undefined, and the answer is
    // no.
    const Ork1Atom function = call.around ? call.around->thisValue : Ork1Atom::undefined();
    return function.isObject() && function.object()->isFunction();
}

template <bool insecure>
void allowDomain(Ork1NativeCall& call) {
    if (!isMeant(call, insecure ? "allowInsecureDomain" : "allowDomain")) return;
    SecurityContext* const context = call.asker();
    // Movies up to version 6 knew no difference.
    for (uint32_t i = 0; i < call.argumentCount; ++i) {
        // allowInsecureDomain passes true for each argument. allowDomain does so just for a
        // context without exact domains, where the two functions therefore do the same.
        context->allowDomain(textArgument(call, i).text(), insecure || !context->usesExactDomain());
    }
    call.result = Ork1Atom::boolean(call.argumentCount > 0);
}

void loadPolicyFile(Ork1NativeCall& call) {
    CharBuffer url = textArgument(call, 0);
    const bool isAsked = isMeant(call, "loadPolicyFile") && !url.isEmpty();
    // True means that the request was taken, not that a file has been loaded: the answer is set
    // before the address is handed on.
    call.result = Ork1Atom::boolean(isAsked);
    if (!isAsked) return;
    normalizeAllowedDomain(url);
    // The asker can be dereferenced because isMeant has already refused a null context.
    call.player.policyFileManager->addPolicyFileUrl(url.text(), *call.asker());
}

void chooseLocalZmvPath(Ork1NativeCall& call) {
    if (!call.isByPlayersOwn() || !call.argumentCount) return;
    const bool wantsFolder = call.machine().toInt32(call.arguments[0]) != 0;
    CharBuffer start = textArgument(call, 1);
    // Null and undefined can read as these words once they are texts; both mean that no starting
    // path was given.
    if (start.equals("null") || start.equals("undefined")) start.clear();
    call.player.beginModal();
    const CharBuffer chosen = call.player.browseForPath(wantsFolder, start.text());
    call.player.endModal();
    if (!chosen.isEmpty()) call.result = call.machine().text(chosen.text());
}

void escapeDomain(Ork1NativeCall& call) {
    if (!call.isByPlayersOwn() || !call.argumentCount) return;
    CharBuffer text = textArgument(call, 0);
    // This points into text's own buffer, so text must stay unchanged until the truncate below has
    // worked out its offset.
    const char* rest = text.text();
    for (const char* scheme : {"http:", "https:"}) {
        if (const char* behind = matchPrefixNoCase(text.text(), scheme)) rest = behind;
    }
    CharBuffer host = CharBuffer::fromCString(rest);
    // An IPv6 address is written anew from its parsed form; anything else, IPv4 included, is
    // escaped.
    if (IpAddress address; address.parse(rest, true) && address.kind == IpAddress::kV6) {
        host.assign(address.toString().c_str());
    } else {
        host.escape();
    }
    // Keeps the scheme and drops the rest: with "http:my host" the offset is 5, so "http:" stays
    // and the escaped remainder follows it.
    text.truncate(uint32_t(rest - text.text()));
    text.append(host.text());
    call.result = call.machine().text(text.text());
}

void getSandboxType(Ork1NativeCall& call) {
    if (SecurityContext* context = call.asker()) {
        call.result = call.machine().text(context->sandboxTypeName());
    }
}

void ignoreValue(Ork1NativeCall&) {}

void getExactSettings(Ork1NativeCall& call) {
    if (SecurityContext* context = call.asker()) {
        call.result = Ork1Atom::boolean(context->exactSettings());
    }
}

void setExactSettings(Ork1NativeCall& call) {
    SecurityContext* context = call.asker();
    if (context && call.argumentCount) context->setExactSettings(call.machine().toBoolean(call.arguments[0]));
}

void getUseCodepage(Ork1NativeCall& call) {
    // One switch for the whole player, kept in its scriptRun, whereas exactSettings belongs to the
    // context that asks.
    call.result = Ork1Atom::boolean(call.player.scriptRun.useCodepage);
}

void setUseCodepage(Ork1NativeCall& call) {
    if (call.argumentCount) call.player.scriptRun.useCodepage = call.machine().toBoolean(call.arguments[0]);
}

constexpr Ork1NativeMethod kSecurityMethods[] = {
    {0, allowDomain<false>}, {1, allowDomain<true>}, {2, loadPolicyFile}, {3, chooseLocalZmvPath},
    {4, escapeDomain},       {5, getSandboxType},    {6, ignoreValue}};
constexpr Ork1NativeMethod kSystemMethods[] = {
    {1, getExactSettings}, {2, setExactSettings}, {3, getUseCodepage}, {4, setUseCodepage}};

}  // namespace

const Ork1NativeClass securityClass{12, kSecurityMethods};
// The class of the settings panel has the number 2107 too, with methods 0, 98 and 99. A method
// added to either table needs a number that is free in both.
const Ork1NativeClass systemSettingsClass{2107, kSystemMethods};
