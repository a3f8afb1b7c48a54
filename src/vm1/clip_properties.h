#pragma once

#include <cstdint>

class DisplayObject;
class Timeline;

// Whether the object only waits for its handlers to see it go, and the next one has its name already.
bool hasPassedOnName(DisplayObject& object);

// Before a script reads or writes that property: a clip is as large as what scripts have just written into
// its texts. May run scripts.
void settleSize(const Timeline& clip, int32_t property);

const char* clipPropertyName(uint32_t property);  // "_x" and so on

// The numbers of the properties of clips, for Ork1Machine::getClipPropertyNumber and setClipProperty.
enum ClipProperty {
    kX = 0,
    kY = 1,
    kXScale = 2,
    kYScale = 3,
    kCurrentFrame = 4,
    kTotalFrames = 5,
    kAlpha = 6,
    kVisible = 7,
    kWidth = 8,
    kHeight = 9,
    kRotation = 10,
    kTarget = 11,
    kFramesLoaded = 12,
    kName = 13,
    kDropTarget = 14,
    kUrl = 15,
    kHighQuality = 16,
    kFocusRect = 17,
    kSoundBufferTime = 18,
    kQuality = 19,
    kXMouse = 20,
    kYMouse = 21,
    kClipPropertyCount = 22,
};

// Where a clip is, how it looks there, and what it is called: of no use to code that has no clip.
constexpr bool isOfOwnClip(int32_t property) {
    return (property >= kX && property <= kYScale) || (property >= kAlpha && property <= kRotation) ||
           property == kName;
}
