#pragma once

#include <cstdint>

#include "memory/member.h"
#include "player/movie/tag_reader.h"

class SecurityContext;

// The event handlers that a placement gave a clip: code in the movie's bytes, each block for the events in
// its mask. One run for each placement that gave some; the last one given comes first.
struct ClipActionRun {
    const uint8_t* data = nullptr;     // from the leading 16 bits on
    const uint8_t* records = nullptr;  // behind the union of all masks
    uint32_t recordsLength = 0;        // to the end of the run
    uint32_t eventFlags = 0;           // the union
    uint32_t dataOffset = 0;           // of `data` and of `records` in the movie
    uint32_t recordsOffset = 0;
    Member<ClipActionRun> next;
};

// Clip events; the event's number is the bit's position.
enum ClipEvent : uint32_t {
    kLoadEvent = 0x1,
    kEnterFrameEvent = 0x2,
    kUnloadEvent = 0x4,
    kMouseMoveEvent = 0x8,
    kMouseDownEvent = 0x10,
    kMouseUpEvent = 0x20,
    kKeyDownEvent = 0x40,
    kKeyUpEvent = 0x80,
    kDataEvent = 0x100,
    kInitializeEvent = 0x200,
    kPressEvent = 0x400,
    kReleaseEvent = 0x800,
    kReleaseOutsideEvent = 0x1000,
    kRollOverEvent = 0x2000,
    kRollOutEvent = 0x4000,
    kDragOverEvent = 0x8000,
    kDragOutEvent = 0x10000,
    kKeyPressEvent = 0x20000,
    kConstructEvent = 0x40000,
    kMouseHandlerEvents = 0x3FC00,
};

class ClipActions : public GCFinalizable {
  public:
    Member<ClipActionRun> firstRun;
    Member<SecurityContext> securityContext;  // its code runs under it; null: that of the clip
    int32_t movieVersion = 0;                 // width of the masks

    ClipActions();
    ~ClipActions() override;

    // Adds what a placement tag holds from its clip actions on; null when there is no memory.
    ClipActionRun* add(const uint8_t* data, uint32_t length, uint32_t offset);
    uint32_t eventFlags() const;  // of all runs

    // Whether queued work belongs to these handlers: an event that runs when the clip comes or goes, or code
    // that lies in one of the records.
    bool ownsCode(const uint8_t* code, int32_t event) const;

    struct Record {
        uint32_t eventFlags;
        uint8_t keyCode;  // for kKeyPressEvent
        const uint8_t* code;
        uint32_t length;
        uint32_t offset;  // of the code in the movie
    };
    class Iterator {
      public:
        explicit Iterator(const ClipActions& actions);
        bool next(Record* out);

      private:
        void startRun();

        const ClipActionRun* run_;
        int32_t movieVersion_;
        TagReader reader_;
    };
};
