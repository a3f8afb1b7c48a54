#pragma once

#include <cstdint>

struct BitmapCharacter;
struct BitmapSurface;
struct Character;
class DisplayObjectFilterList;
class MovieThread;
class Player;
struct SoundCharacter;
struct SoundInformation;
struct SoundStreamHead;
class TagReader;
class TimelineThread;

// What movies hand to the subsystems that use it. Each owner fills in its members when it is installed. Null:
// the data is read and checked, nothing else happens.
struct MovieHooks {
    // Images
    bool (*imageSize)(const uint8_t* data, uint32_t length, int32_t* width, int32_t* height) = nullptr;
    bool (*decodeImage)(const BitmapCharacter& bitmap, BitmapSurface* out) = nullptr;  // JPEG, PNG, GIF
    DisplayObjectFilterList* (*readFilters)(TagReader& reader) = nullptr;
    void (*freeFilters)(DisplayObjectFilterList* filters) = nullptr;

    // Sound
    void (*startSound)(TimelineThread& timeline, SoundCharacter& sound,
                       const SoundInformation& how) = nullptr;
    void (*streamHead)(TimelineThread& timeline, const SoundStreamHead& head) = nullptr;
    void (*streamBlock)(TimelineThread& timeline, const uint8_t* block, uint32_t length) = nullptr;
    void (*stopStream)(TimelineThread& timeline) = nullptr;
    void (*stopAllSounds)(Player& player) = nullptr;
    void (*timelineGone)(TimelineThread& timeline) = nullptr;  // from the stage; or a movie is emptied

    // Text: keeps the selection of a text field that a seek makes anew
    void (*beforeSeek)(TimelineThread& timeline) = nullptr;
    void (*afterSeek)(TimelineThread& timeline) = nullptr;

    // Second script machine
    void (*frameEntered)(TimelineThread& timeline) = nullptr;
    Character* (*characterOfClass)(MovieThread& movie, const char* className) = nullptr;

    // Loading: starts to load a movie that `importer` takes characters from, and calls
    // importer.finishImport() at the end, now or later. False: it will not.
    bool (*loadImport)(MovieThread& importer, const char* url) = nullptr;

    // Debugger: tag 58, 63 or 64, with its password or identity
    void (*debugTag)(MovieThread& movie, int tagCode, TagReader& body) = nullptr;
};
extern MovieHooks movieHooks;
