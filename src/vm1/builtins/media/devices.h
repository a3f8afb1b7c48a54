#pragma once

#include <span>

#include "media/capture/device_listener.h"
#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"

// What the natives of cameras and microphones share.

// Calls the handlers of a device's script object, which it stands behind.
class Ork1DeviceListener : public GCFinalizable, public DeviceListener {
  public:
    // Makes the object; `kind`: the class's, with its name.
    Ork1DeviceListener(Ork1Object& object, Ork1Kind kind, const char* className);

    Ork1Object& object() const { return *object_; }
    bool hearsActivity() override;
    void activityChanged(bool activating) override;
    void privacyChanged(bool isMuted) override;

  private:
    const char* const className_;
    Member<Ork1Object> object_;
};

template <class Device>
struct Ork1Device final : Ork1DeviceListener {
    Ork1Device(Ork1Object& object, Ork1Kind kind, const char* className, Device& device)
        : Ork1DeviceListener(object, kind, className), device(device) {}

    static Device* of(Ork1Atom value) {  // null: it is none
        auto* const found = value.isObject() ? value.object()->behind().nativeObject.get() : nullptr;
        auto* const listener = dynamic_cast<Ork1Device*>(found);
        return listener ? &listener->device : nullptr;
    }

    Device& device;  // goes with the player's movie, as all scripts do
};

double numberArgument(Ork1NativeCall& call, uint32_t i);    // finite; 0 for what is no such number
int32_t integerArgument(Ork1NativeCall& call, uint32_t i);  // the nearest one

// The read-only properties of a class, which appear with its first object. Their methods follow each other.
void addDeviceProperties(Ork1Object& object, uint32_t nativeClass, uint32_t firstMethod,
                         std::span<const char* const> names);

// Answers with the names of `count` devices.
void returnDeviceNames(Ork1NativeCall& call, size_t count, Ork1Atom (*nameOf)(Ork1NativeCall&, size_t index));
