#include "net/io/external_interface.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "security/navigation.h"
#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"

// zindo.external.ExternalInterface, as it answers without a page.
namespace {

bool mayReachPage(Ork1NativeCall& call) {
    return checkScriptAccess(call.player, call.asker());
}

CharBuffer firstText(Ork1NativeCall& call) {
    CharBuffer text;
    if (call.argumentCount) call.machine().assignText(call.arguments[0], &text);
    return text;
}

// A refusal may be put before the user, so the rights are asked for though nothing follows from them.
void initScript(Ork1NativeCall& call) {
    if (!std::exchange(ExternalInterfaceBridge::of(call.player).scriptSent, true)) mayReachPage(call);
}

void callOut(Ork1NativeCall& call) {
    if (!firstText(call).isEmpty()) mayReachPage(call);
    call.result = Ork1Atom::null();
}

void getObjectId(Ork1NativeCall& call) {
    call.result = Ork1Atom::null();
}

void isAvailable(Ork1NativeCall& call) {
    call.result = Ork1Atom::boolean(false);
}

void addCallback(Ork1NativeCall& call) {
    call.result = Ork1Atom::boolean(false);
    if (!mayReachPage(call) || !call.argument(1).isObject()) return;
    const CharBuffer name = firstText(call);
    if (name.isEmpty()) return;
    SecurityContext& caller = *call.asker();
    call.result =
        Ork1Atom::boolean(!ExternalInterfaceBridge::of(call.player).addCallback(name.text(), caller));
}

// --- Texts

struct Escape {
    std::string_view plain, written;
};
constexpr Escape kXmlEscapes[] = {
    {"&", "&amp;"}, {"\"", "&quot;"}, {"'", "&apos;"}, {"<", "&lt;"}, {">", "&gt;"}};
constexpr Escape kScriptEscapes[] = {{"\"", "\\\""}, {"\n", "\\n"}, {"\r", "\\r"}};

template <const auto& escapes, auto from = &Escape::plain, auto to = &Escape::written>
void replace(Ork1NativeCall& call) {
    const CharBuffer text = firstText(call);
    std::string result;
    for (std::string_view rest = text.text(); !rest.empty();) {
        const Escape* found =
            std::ranges::find_if(escapes, [&](const Escape& e) { return rest.starts_with(e.*from); });
        const bool stays = found == std::end(escapes);
        result += stays ? rest.substr(0, 1) : found->*to;
        rest.remove_prefix(stays ? 1 : (found->*from).size());
    }
    const bool isNull = result.empty() && call.machine().version() < 9;
    call.result = isNull ? Ork1Atom::null() : call.machine().text(result.c_str());
}

void ignoreValue(Ork1NativeCall&) {}

constexpr Ork1NativeMethod kMethods[] = {{0, initScript},
                                         {1, getObjectId},
                                         {2, addCallback},
                                         {3, callOut},
                                         {4, callOut},
                                         {5, replace<kXmlEscapes>},
                                         {6, replace<kXmlEscapes, &Escape::written, &Escape::plain>},
                                         {7, replace<kScriptEscapes>},
                                         {100, isAvailable},
                                         {101, ignoreValue}};

}  // namespace

const Ork1NativeClass externalInterfaceClass{14, kMethods};
