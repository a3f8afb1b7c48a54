/*
 * Ties a capture device to its script object and holds what cameras and microphones share. The
 * listener enters itself into the object when it is made, and from then on turns events of the
 * device into calls of onActivity and onStatus. The free functions convert arguments, add getters
 * to a prototype and list device names.
 */
#include "vm1/builtins/media/devices.h"

#include <algorithm>
#include <cmath>

#include "security/scoped_context.h"
#include "vm1/ork1_machine.h"

Ork1DeviceListener::Ork1DeviceListener(Ork1Object& object, Ork1Kind kind, const char* className)
    : className_(className) {
    Ork1Machine& machine = *object.player().ork1;
    machine.setPrototypeFromClass(&object, machine.makeName(className));
    // This link is how Ork1Device::of gets from a script value back to the device.
    object.ensureExtension().nativeObject = this;
    object.kind = kind;
    object_ = &object;
}

bool Ork1DeviceListener::hearsActivity() {
    Ork1Atom handler;
    return object_->player().ork1->getMemberByName(object_, "onActivity", &handler) && !handler.isUndefined();
}

void Ork1DeviceListener::activityChanged(bool activating) {
    object_->player().ork1->callHandler(object_, "onActivity", {Ork1Atom::boolean(activating)});
}

void Ork1DeviceListener::privacyChanged(bool isMuted) {
    Ork1Machine& machine = *object_->player().ork1;
    // The info object is made and the handler called with the rights of the device object's own
    // context.
    const CalleeRights rights(machine.player, object_->securityContext);
    Ork1Object* const info = machine.newPlainObject();
    if (!info) return;
    // For a camera that is muted the code is "Camera.Muted".
    info->setStringMemberByName("code",
                                (std::string(className_) + (isMuted ? ".Muted" : ".Unmuted")).c_str());
    info->setStringMemberByName("level", "status");
    machine.callHandler(object_, "onStatus", {Ork1Atom::rawObject(info)});
}

double numberArgument(Ork1NativeCall& call, uint32_t i) {
    const double value = call.machine().toNumber(call.argument(i));
    return std::isfinite(value) ? value : 0;
}

int32_t integerArgument(Ork1NativeCall& call, uint32_t i) {
    // Halves go away from zero, so 2.5 gives 3. The clamp comes before the cast, which is
    // undefined outside the range: 3e9 gives 2147483647.
    return int32_t(std::clamp<double>(std::round(numberArgument(call, i)), INT32_MIN, INT32_MAX));
}

void addDeviceProperties(Ork1Object& object, uint32_t nativeClass, uint32_t firstMethod,
                         std::span<const char* const> names) {
    Ork1Object* const prototype = object.getProto();
    // The flag sits on the prototype, which objects of the class share, so the properties are
    // added once.
    if (!prototype || prototype->flags & Ork1Object::kHasNativeAccessors) return;
    prototype->flags |= Ork1Object::kHasNativeAccessors;
    Ork1Machine& machine = *object.player().ork1;
    const ExactRights rights(machine.player, prototype->securityContext);
    for (const char* name : names) {
        // The method number moves on even if no getter could be made, so later names keep their
        // own methods.
        Ork1Object* const getter = machine.createNativeFunction(nativeClass, firstMethod++);
        if (getter) {
            prototype->addProperty(machine.makeName(name), Ork1Atom::rawObject(getter), Ork1Atom::null(), 0);
        }
    }
}

void returnDeviceNames(Ork1NativeCall& call, size_t count, Ork1Atom (*nameOf)(Ork1NativeCall&, size_t)) {
    Ork1Object* const names = call.machine().newArray();
    if (!names) return;
    call.result = Ork1Atom::rawObject(names);
    for (size_t i = 0; i < count; ++i) names->arrayPush(nameOf(call, i));
}
