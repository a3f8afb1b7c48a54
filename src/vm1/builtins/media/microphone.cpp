/*
 * Gives scripts access to microphones, from the player's MediaState. get makes the script object
 * on first use and returns the same one afterwards, and the version of the root movie decides how
 * many properties it shows. Setters pass converted arguments on to the device, and getters read a
 * copy of its settings or its present state. Both do nothing when `this` is no microphone.
 */
#include <array>
#include <span>

#include "media/sound/mixer/media_state.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "vm1/builtins/media/devices.h"
#include "vm1/ork1_machine.h"

// Microphone: the settings of a sound input. Clips hear it through attachAudio.
namespace {

constexpr uint32_t kMicrophoneClass = 2104;

// These are the method numbers from 0 on, and the table runs through them without gaps.
enum Setter {
    kSetSilenceLevel,
    kSetRate,
    kSetGain,
    kSetEcho,
    kSetCodec,
    kSetFramesPerPacket,
    kSetEncodeQuality
};
// Follows the order of kPropertyNames, starting at 100. What is limited to newer movies must stay
// at the end, because older ones get only the first part of the names.
enum Property {
    kIndex = 100,
    kActivityLevel,
    kName,
    kSilenceLevel,
    kSilenceTimeout,
    kRate,
    kGain,
    kEcho,
    kMuted,
    kCodec,  // from here on for version 10
    kFramesPerPacket,
    kEncodeQuality,
};
// Position plus 100 is the method: "codec" at 9 is 109. The script's name can differ from the
// constant's, as useEchoSuppression does for kEcho.
constexpr const char* kPropertyNames[] = {
    "index", "activityLevel",      "name",  "silenceLevel", "silenceTimeout",  "rate",
    "gain",  "useEchoSuppression", "muted", "codec",        "framesPerPacket", "encodeQuality"};

MicrophoneList& listOf(Ork1NativeCall& call) {
    return MediaState::of(call.player).microphones;
}

void set(Ork1NativeCall& call) {
    Microphone* const microphone = Ork1Device<Microphone>::of(call.thisValue);
    // One argument is enough for each setter here; only the silence timeout is a second one, and
    // it may be missing.
    if (!microphone || !call.argumentCount) return;
    MicrophoneDevice& device = microphone->device();
    switch (call.method) {
        case kSetSilenceLevel: {
            // The level is converted before the timeout, in the order the script gave them.
            const double level = numberArgument(call, 0);
            return device.setSilenceLevel(level, call.argumentCount > 1 ? integerArgument(call, 1) : -1);
        }
        case kSetRate:
            return device.setRate(integerArgument(call, 0));
        case kSetGain:
            return device.setGain(numberArgument(call, 0));
        case kSetEcho:
            return device.setUseEchoSuppression(call.machine().toBoolean(call.arguments[0]));
        case kSetCodec:
            // If the name cannot be turned into text, the codec stays as it was.
            if (const OwnedText name = call.machine().toCString(call.arguments[0])) {
                device.setCodec(name.get());
            }
            return;
        case kSetFramesPerPacket:
            return device.setFramesPerPacket(integerArgument(call, 0));
        case kSetEncodeQuality:
            return device.setEncodeQuality(integerArgument(call, 0));
    }
}

// The most bytes of a device's name that a script gets. The list and the name property cut alike,
// so a name from one matches the other.
constexpr size_t kLongest = 254;

Ork1Atom deviceName(Ork1NativeCall& call, size_t index) {
    return call.machine().text(listOf(call).names()[index].substr(0, kLongest).c_str(), 6);
}

Ork1Atom propertyOf(Ork1NativeCall& call, const Microphone& microphone) {
    Ork1Machine& machine = call.machine();
    const MicrophoneDevice& device = microphone.device();
    const MicrophoneDevice::Settings settings = device.settings();
    switch (Property(call.method)) {
        case kIndex:
            return machine.integer(listOf(call).indexOf(device));
        case kActivityLevel:
            // A muted microphone reports -1 whatever the device measures.
            return machine.integer(microphone.isMuted() ? -1 : device.activityLevel());
        case kName:
            return machine.text(device.place.name.substr(0, kLongest).c_str(), 6);
        case kSilenceLevel:
            return machine.number(settings.silenceLevel);
        case kSilenceTimeout:
            return machine.integer(settings.silenceTimeout);
        case kRate:
            // Answered in kHz through rateKHz(), not as the stored setting.
            return machine.integer(settings.rateKHz());
        case kGain:
            return machine.number(settings.gain);
        case kEcho:
            // Given as an integer, while muted is a boolean.
            return machine.integer(settings.useEchoSuppression);
        case kMuted:
            return Ork1Atom::boolean(microphone.isMuted());
        case kCodec:
            // There are two answers only: whatever is not Speex is called "nellymoser".
            return machine.text(settings.isSpeex() ? "speex" : "nellymoser");
        case kFramesPerPacket:
            return machine.integer(settings.framesPerPacket);
        case kEncodeQuality:
            return machine.integer(settings.encodeQuality);
    }
    return Ork1Atom::undefined();
}

void getProperty(Ork1NativeCall& call) {
    if (const Microphone* microphone = Ork1Device<Microphone>::of(call.thisValue)) {
        call.result = propertyOf(call, *microphone);
    }
}

void get(Ork1NativeCall& call) {
    // Cameras are chosen by name, microphones by index. An argument that is no number becomes 0
    // and so asks for index 0, not for the default.
    const int index = call.argument(0).isUndefined() ? MicrophoneList::kDefault : integerArgument(call, 0);
    Microphone* const microphone = listOf(call).get(index, ScriptMachine::kFirst);
    if (!microphone) return void(call.result = Ork1Atom::null());
    // The object is made once for each microphone. When it cannot be made the result is null and
    // the listener stays unset, so a later call can still succeed.
    if (!microphone->listener()) {
        Ork1Object* const object = call.machine().newObject();
        if (!object) return void(call.result = Ork1Atom::null());
        microphone->setListener(gcNew<Ork1Device<Microphone>>(call.player.gc, 0, *object, kMicrophoneObject,
                                                              "Microphone", *microphone));
        // From version 10 on all 12 names are added, before that the 9 from index to muted. As the
        // prototype takes its properties only once, the first microphone settles this for the
        // later ones.
        const size_t count =
            getMovieVersion(call.player.rootMovie) >= 10 ? std::size(kPropertyNames) : kCodec - kIndex;
        addDeviceProperties(*object, kMicrophoneClass, kIndex, std::span(kPropertyNames).first(count));
    }
    // Valid because the listener set above derives from Ork1DeviceListener; another kind of
    // listener would break the cast.
    call.result = Ork1Atom::rawObject(&static_cast<Ork1DeviceListener*>(microphone->listener())->object());
}

void getNames(Ork1NativeCall& call) {
    returnDeviceNames(call, listOf(call).names().size(), deviceName);
}

// Has 21 entries: two fixed ones, 7 setters and 12 properties. The getters for version 10 are
// bound in every movie; only their names on the prototype depend on the version.
constexpr auto kMethods = [] {
    std::array<Ork1NativeMethod, 2 + kSetEncodeQuality + 1 + std::size(kPropertyNames)> methods = {
        {{200, get}, {201, getNames}}};
    auto* next = &methods[2];
    for (uint32_t method = kSetSilenceLevel; method <= kSetEncodeQuality; ++method) *next++ = {method, set};
    // kEncodeQuality must remain the last property, or the loop would leave entries of the array
    // unfilled.
    for (uint32_t method = kIndex; method <= kEncodeQuality; ++method) *next++ = {method, getProperty};
    return methods;
}();

}  // namespace

const Ork1NativeClass microphoneClass{kMicrophoneClass, kMethods};
