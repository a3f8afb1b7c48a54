#include "player/core/capabilities.h"

#include "security/context.h"
#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"

// What scripts may ask about the player: System.capabilities, Accessibility and RemoteLSOUsage.
namespace {

// Fills `this` with the answers.
void query(Ork1NativeCall& call) {
    Ork1Object* const object = call.thisObject();
    const SecurityContext* context = call.asker();
    if (!object || !context) return;
    const Capabilities all = Capabilities::forVersion(context->version);
    object->setStringMemberByName("version", Capabilities::version().c_str());
    object->setStringMemberByName("playerType", all.playerType);
    object->setNumberMemberByName("screenResolutionX", all.screenResolutionX);
    object->setNumberMemberByName("screenResolutionY", all.screenResolutionY);
    object->setNumberMemberByName("screenDPI", all.screenDPI);
    object->setNumberMemberByName("pixelAspectRatio", all.pixelAspectRatio);
    object->setStringMemberByName("os", all.os);
    object->setStringMemberByName("manufacturer", all.manufacturer);
    object->setStringMemberByName("screenColor", all.screenColor);
    object->setStringMemberByName("language", all.language.c_str());
    object->setMemberByName("hasIME", Ork1Atom::boolean(all.hasIME));
    object->setStringMemberByName("serverString", all.serverString().c_str());
}

// The player speaks to no screen reader.
void isAccessibilityActive(Ork1NativeCall& call) {
    call.result = Ork1Atom::boolean(false);
}

void tellScreenReader(Ork1NativeCall&) {}

// Only the player's own movies may ask; there is no page whose address could be given.
void getUrlPageSupport(Ork1NativeCall& call) {
    if (call.isByPlayersOwn()) call.result = Ork1Atom::boolean(false);
}

constexpr Ork1NativeMethod kCapabilitiesMethods[] = {{0, query}};
constexpr Ork1NativeMethod kAccessibilityMethods[] = {
    {0, isAccessibilityActive}, {1, tellScreenReader}, {2, tellScreenReader}};
constexpr Ork1NativeMethod kRemoteUsageMethods[] = {{101, getUrlPageSupport}};

}  // namespace

const Ork1NativeClass capabilitiesClass{11, kCapabilitiesMethods};
const Ork1NativeClass accessibilityClass{1999, kAccessibilityMethods};
const Ork1NativeClass remoteUsageClass{2198, kRemoteUsageMethods};
