/*
 * Answers the scripts' Security, System, IME and Capabilities classes. Most rights depend on the
 * context that askerOf finds for the call, which caller() wraps. What is set lands in different
 * places: allowed domains and exact settings on that context, the code page and the ban on older
 * movies on the player, and input method settings in the static InputMethod. Capabilities are
 * computed for each read from the version of the asking movie.
 */
#include "api/system/system.h"

#include "api/integration/toplevel.h"
#include "api/system/system.natives.h"
#include "foundation/host_name.h"
#include "player/core/capabilities.h"
#include "player/core/input_method.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "player/core/url_request.h"
#include "security/policy_file_manager.h"
#include "security/storage/storage_state.h"

namespace ork2 {
namespace {

SecurityContext& caller(NativeCall& call) {
    return askerOf(call);
}

Player& playerOf(NativeCall& call) {
    return PlayerVmCore::of(call.core).player;
}

// Only its own scripts open a movie.
bool isAlone(NativeCall& call) {
    // The context that asks must be the toplevel's current one, and must not stand for several.
    // Otherwise allowDomains and loadPolicyFile do nothing, without an error.
    const SecurityContext& context = caller(call);
    return &context == &PlayerToplevel::of(call).currentSecurityContext() && !context.isForSeveral();
}

void allowDomains(NativeCall& call, Rest domains, bool insecure) {
    SecurityContext& context = caller(call);
    if (!isAlone(call)) return;
    // All arguments are checked before the first is allowed, so allowDomain("a.example", 5) throws
    // and leaves "a.example" not allowed either.
    for (const Atom domain : domains) {
        if (!domain.isString()) call.toplevel().throwArgumentError(ErrorId::kAllowDomainNeedsStrings);
    }
    for (const Atom domain : domains)
        context.allowDomain(call.core.string(domain)->toUTF8().c_str(), insecure);
}

bool isTrustedFile(NativeCall& call) {
    return caller(call).sandboxType() == DomainRecord::kLocalTrusted;
}

// Built anew for each getter, so movies of different versions can be given different answers.
Capabilities capabilities(NativeCall& call) {
    return Capabilities::forVersion(caller(call).version);
}

}  // namespace

// --- Security

void SecurityNatives::allowDomain(NativeCall& call, AbstractClass*, Rest domains) {
    allowDomains(call, domains, false);
}

void SecurityNatives::allowInsecureDomain(NativeCall& call, AbstractClass*, Rest domains) {
    allowDomains(call, domains, true);
}

void SecurityNatives::loadPolicyFile(NativeCall& call, AbstractClass*, String* url) {
    // A null url throws even for a caller that isAlone turns away, while an empty one is ignored
    // in silence.
    PlayerToplevel::of(call).checkNullArgument(url, "url");
    SecurityContext& context = caller(call);
    if (url->empty() || !isAlone(call)) return;
    CharBuffer address = CharBuffer::fromCString(url->toUTF8().c_str());
    // Works in place on the buffer, so the policy file manager gets the normalized address and not
    // what the script wrote.
    normalizeAllowedDomain(address);
    playerOf(call).policyFileManager->addPolicyFileUrl(address.text(), context);
}

bool SecurityNatives::get_exactSettings(NativeCall& call, AbstractClass*) {
    return caller(call).exactSettings();
}

void SecurityNatives::set_exactSettings(NativeCall& call, AbstractClass*, bool value) {
    // Once locked, setting the value that it already has throws too.
    if (caller(call).isExactSettingsLocked()) call.toplevel().throwError(ErrorId::kExactSettingsUsed);
    caller(call).setExactSettings(value);
}

void SecurityNatives::showSettings(NativeCall& call, AbstractClass*, String* panel) {
    // The names that scripts may pass for panel. "default" stands for the page that was open last.
    static constexpr Choice<SettingsManager::Page> kPanels[] = {
        {"default", SettingsManager::kLastPage},     {"privacy", SettingsManager::kPrivacy},
        {"localStorage", SettingsManager::kStorage}, {"microphone", SettingsManager::kMicrophone},
        {"camera", SettingsManager::kCamera},        {"settingsManager", SettingsManager::kSettingsSite},
        {"display", SettingsManager::kDisplay}};
    StorageState::of(playerOf(call))
        .settings.showSettings(PlayerToplevel::of(call).enumValue(kPanels, "panel", panel), &caller(call));
}

bool SecurityNatives::get_disableORK1Loading(NativeCall& call, AbstractClass*) {
    return PlayerVmCore::of(call.core).service<SecuritySettings>().refusesOrk1Movies;
}

void SecurityNatives::set_disableORK1Loading(NativeCall& call, AbstractClass*, bool value) {
    // The setting counts for the whole player, so only a caller that can access the stage's owner
    // may change it. Reading it needs no such right.
    if (!caller(call).canAccessStageOwner())
        call.toplevel().throwSecurityError(ErrorId::kDisableOrk1NotAllowed);
    PlayerVmCore::of(call.core).service<SecuritySettings>().refusesOrk1Movies = value;
}

// --- System

void SystemNatives::pause(NativeCall& call, AbstractClass*) {
    // Other callers are ignored without an error here and in resume, whereas exit throws for them.
    if (isTrustedFile(call)) playerOf(call).pause();
}

void SystemNatives::resume(NativeCall& call, AbstractClass*) {
    if (isTrustedFile(call)) playerOf(call).resume();
}

void SystemNatives::exit(NativeCall& call, AbstractClass*) {
    if (!isTrustedFile(call)) call.toplevel().throwSecurityError(ErrorId::kExitUntrusted);
    auto request = std::make_unique<UrlRequest>(playerOf(call), &caller(call));
    // The same form that fscommand builds for "quit", so the player ends when it works off its
    // requests and not under the running script.
    request->url.assign("FSCommand:quit");
    // submitRequest takes the bare pointer. Until then the unique_ptr owns the request.
    playerOf(call).submitRequest(request.release());
}

bool SystemNatives::get_useCodePage(NativeCall& call, AbstractClass*) {
    return playerOf(call).scriptRun.useCodepage;
}

void SystemNatives::set_useCodePage(NativeCall& call, AbstractClass*, bool value) {
    // Kept on the player's script run, so a change by one movie is seen by the others in that
    // player.
    playerOf(call).scriptRun.useCodepage = value;
}

// --- IME

bool IMENatives::getEnabled(NativeCall&, AbstractClass*) {
    return InputMethod::isEnabled();
}

void IMENatives::setEnabled(NativeCall& call, AbstractClass*, bool enabled) {
    // A refusal by the input method becomes a script error, as in setConversionMode.
    if (!InputMethod::setEnabled(enabled))
        PlayerToplevel::of(call).throwIllegalOperationError(ErrorId::kImeCommandFailed);
}

String* IMENatives::getConversionMode(NativeCall& call, AbstractClass*) {
    return call.core.newString(InputMethod::conversionMode());
}

void IMENatives::setConversionMode(NativeCall& call, AbstractClass*, String* mode) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    // Must come before toUTF8, which would otherwise be called on a null string.
    top.checkNullArgument(mode, "mode");
    if (!InputMethod::setConversionMode(mode->toUTF8()))
        top.throwIllegalOperationError(ErrorId::kImeCommandFailed);
}

// --- Capabilities

#define NUMBER_CAPABILITY(Type, name)                                        \
    Type CapabilitiesNatives::get_##name(NativeCall& call, AbstractClass*) { \
        return capabilities(call).name;                                      \
    }
// source is an expression on Capabilities, apart from the name, so that it can be a field or a
// call: TEXT_CAPABILITY(version, version()) makes get_version, which returns the text of
// capabilities(call).version().
#define TEXT_CAPABILITY(name, source)                                           \
    String* CapabilitiesNatives::get_##name(NativeCall& call, AbstractClass*) { \
        return call.core.newString(capabilities(call).source);                  \
    }

NUMBER_CAPABILITY(double, screenResolutionX)
NUMBER_CAPABILITY(double, screenResolutionY)
NUMBER_CAPABILITY(double, screenDPI)
NUMBER_CAPABILITY(double, pixelAspectRatio)
NUMBER_CAPABILITY(bool, hasIME)
TEXT_CAPABILITY(screenColor, screenColor)
TEXT_CAPABILITY(os, os)
TEXT_CAPABILITY(manufacturer, manufacturer)
TEXT_CAPABILITY(language, language)
TEXT_CAPABILITY(version, version())
TEXT_CAPABILITY(playerType, playerType)
TEXT_CAPABILITY(serverString, serverString())

}  // namespace ork2
