/*
 * Gives scripts access to cameras. get looks one up in the player's MediaState and makes its
 * script object the first time; that object's listener stays with the camera, so later calls
 * return the same object. One native serves all setters and another all properties, each telling
 * them apart by call.method and finding its camera through `this`. Enums, names and table are tied
 * together by their numbers and must change together.
 */
#include "vm1/builtins/media/camera.h"

#include <array>

#include "media/sound/mixer/media_state.h"
#include "player/core/player.h"
#include "security/scoped_context.h"
#include "vm1/builtins/media/devices.h"
#include "vm1/ork1_machine.h"

// Camera: the settings of a video input. Video objects show it and streams publish it.
namespace {

// Used both for the class itself and for its property getters, which are looked up by this number
// and their method.
constexpr uint32_t kCameraClass = 2102;

// The values are method numbers and also index kNeeded in set, so a new setter needs an entry
// there as well.
enum Setter { kSetMode, kSetQuality, kSetKeyFrameInterval, kSetMotionLevel, kSetLoopback, kSetCursor };
enum Property {
    kNativeModes = 100,  // always undefined
    kKeyFrameInterval,
    kBandwidth,
    kMotionLevel,
    kMotionTimeout,
    kQuality,
    kLoopback,
    kWidth,
    kHeight,
    kFps,
    kActivityLevel,
    kMuted,
    kCurrentFps,
    kName,
    kIndex,
};
// In the order of Property: the name at position i gets method 100 + i, so "bandwidth" at 2 is
// answered by 102. A name out of place would return another property's value.
constexpr const char* kPropertyNames[] = {"nativeModes",   "keyFrameInterval",
                                          "bandwidth",     "motionLevel",
                                          "motionTimeout", "quality",
                                          "loopback",      "width",
                                          "height",        "fps",
                                          "activityLevel", "muted",
                                          "currentFps",    "name",
                                          "index"};

CameraList& listOf(Ork1NativeCall& call) {
    return MediaState::of(call.player).cameras;
}

void set(Ork1NativeCall& call) {
    Camera* const camera = cameraOf(call.thisValue);
    // The fewest arguments for each setter, by its number: setMode needs three, setQuality two and
    // setCursor none. With fewer, the call changes nothing.
    constexpr uint32_t kNeeded[] = {3, 2, 1, 1, 1, 0};
    if (!camera || call.argumentCount < kNeeded[call.method]) return;
    CameraDevice& device = camera->device();
    switch (Setter(call.method)) {
        case kSetMode: {
            const int32_t width = integerArgument(call, 0), height = integerArgument(call, 1);
            const double fps = numberArgument(call, 2);
            // Without a fourth argument the area is favored.
            const bool favorsArea = call.argumentCount < 4 || call.machine().toBoolean(call.arguments[3]);
            return device.setMode({width, height, fps, favorsArea});
        }
        case kSetQuality: {
            // Read in a statement of its own because C++ does not fix the order in which a call's
            // arguments are evaluated, and a script can see the order of conversions.
            const int32_t bandwidth = integerArgument(call, 0);
            return device.setQuality(bandwidth, integerArgument(call, 1));
        }
        case kSetKeyFrameInterval:
            return device.setKeyFrameInterval(integerArgument(call, 0));
        case kSetMotionLevel: {
            const int32_t level = integerArgument(call, 0);
            // -1 tells the device that no timeout was given.
            return device.setMotionLevel(level, call.argumentCount > 1 ? integerArgument(call, 1) : -1);
        }
        case kSetLoopback:
            return device.setLoopback(call.machine().toBoolean(call.arguments[0]));
        case kSetCursor:  // scripts may call it; it does nothing
            return;
    }
}

Ork1Atom deviceName(Ork1NativeCall& call, size_t index) {
    return call.machine().text(listOf(call).names()[index].c_str(), 6);
}

Ork1Atom propertyOf(Ork1NativeCall& call, const Camera& camera) {
    Ork1Machine& machine = call.machine();
    const CameraDevice& device = camera.device();
    const CameraDevice::Settings& settings = device.settings();
    switch (Property(call.method)) {
        case kNativeModes:
            break;
        case kKeyFrameInterval:
            return machine.integer(settings.keyFrameInterval);
        case kBandwidth:
            return machine.integer(settings.bandwidth);
        case kMotionLevel:
            return machine.integer(settings.motionLevel);
        case kMotionTimeout:
            return machine.integer(settings.motionTimeout);
        case kQuality:
            return machine.integer(settings.quality);
        case kLoopback:
            return Ork1Atom::boolean(settings.loopback);
        case kWidth:
            // The size and the frame rate come from the device itself and not from its settings.
            return machine.integer(device.size().width);
        case kHeight:
            return machine.integer(device.size().height);
        case kFps:
            return machine.number(device.framesPerSecond());
        case kActivityLevel:
            return machine.integer(camera.activityLevel());
        case kMuted:
            return Ork1Atom::boolean(camera.isMuted());
        case kCurrentFps:
            return machine.number(camera.currentFps());
        case kName:
            return machine.text(device.place.name.c_str(), 6);
        case kIndex:
            // The index is a text here, unlike the other numbers; a microphone gives its own as an
            // integer.
            return machine.text(std::to_string(listOf(call).indexOf(device)).c_str());
    }
    return Ork1Atom::undefined();
}

void getProperty(Ork1NativeCall& call) {
    if (const Camera* camera = cameraOf(call.thisValue)) call.result = propertyOf(call, *camera);
}

void get(Ork1NativeCall& call) {
    // Stays empty only for a missing or undefined argument. Null is converted to text like any
    // other value and looked up as a name.
    std::optional<std::string> device;
    if (!call.argument(0).isUndefined()) device = bytesOf(call.machine(), call.arguments[0]);
    Camera* const camera = listOf(call).get(device, ScriptMachine::kFirst);
    if (!camera) return void(call.result = Ork1Atom::null());
    // Only a camera without a listener gets a new object. If that fails the script receives null
    // and no listener is set, so the next call tries again.
    if (!camera->listener) {
        Ork1Object* const object = call.machine().newObject();
        if (!object) return void(call.result = Ork1Atom::null());
        camera->listener =
            gcNew<Ork1Device<Camera>>(call.player.gc, 0, *object, kCameraObject, "Camera", *camera);
        // Must follow the listener's construction, which gives the object the prototype that
        // receives the properties.
        addDeviceProperties(*object, kCameraClass, kNativeModes, kPropertyNames);
    }
    // The cast relies on the listener being an Ork1DeviceListener, as the one made above is.
    call.result = Ork1Atom::rawObject(&static_cast<Ork1DeviceListener*>(camera->listener)->object());
}

void getNames(Ork1NativeCall& call) {
    returnDeviceNames(call, listOf(call).names().size(), deviceName);
}

// Built at compile time with 23 entries: two fixed ones, 6 setters and 15 properties. The size and
// the loops count on kSetCursor and kIndex being the last of their enums.
constexpr auto kMethods = [] {
    std::array<Ork1NativeMethod, 2 + kSetCursor + 1 + std::size(kPropertyNames)> methods = {
        {{200, get}, {201, getNames}}};
    auto* next = &methods[2];
    for (uint32_t method = kSetMode; method <= kSetCursor; ++method) *next++ = {method, set};
    for (uint32_t method = kNativeModes; method <= kIndex; ++method) *next++ = {method, getProperty};
    return methods;
}();

}  // namespace

Camera* cameraOf(Ork1Atom value) {
    // Checks the type of what stands behind the object, so a microphone's object gives null.
    return Ork1Device<Camera>::of(value);
}

const Ork1NativeClass cameraClass{kCameraClass, kMethods};
