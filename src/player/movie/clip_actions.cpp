/*
 * Keeps a clip's event code as it lies in the movie and reads it out record by record. Each call
 * of add puts one run at the front of the list, and an Iterator walks the runs in that order,
 * cutting each record into mask, key and code. Runs and records point into the movie's bytes,
 * which must outlive them. movieVersion has to be set before add, since it decides how wide the
 * masks are.
 */
#include "player/movie/clip_actions.h"

#include "player/movie/tag_reader.h"
#include "security/context.h"

static uint32_t readFlags(TagReader& reader, int32_t movieVersion) {
    return movieVersion < 6 ? reader.readU16() : reader.readU32();
}

ClipActions::ClipActions() = default;
ClipActions::~ClipActions() = default;

ClipActionRun* ClipActions::add(const uint8_t* data, uint32_t length, uint32_t offset) {
    auto* run = gcNew<ClipActionRun>(GC::of(this), 0);
    if (!run) return nullptr;
    TagReader reader(data, 0, length);
    reader.readU16();
    run->data = data;
    run->dataOffset = offset;
    run->eventFlags = readFlags(reader, movieVersion);
    // With 32-bit masks the records begin 2 + 4 = 6 bytes in, with 16-bit masks 4.
    run->recordsOffset = offset + reader.position;
    run->records = data + reader.position;
    run->recordsLength = reader.remaining();
    run->next = firstRun;
    firstRun = run;
    return run;
}

uint32_t ClipActions::eventFlags() const {
    uint32_t flags = 0;
    for (const ClipActionRun* run = firstRun; run; run = run->next) flags |= run->eventFlags;
    return flags;
}

bool ClipActions::ownsCode(const uint8_t* code, int32_t event) const {
    if (event == 0 || event == 2) return true;
    if (event != -1) return false;
    // Other code is queued with -1 too, so only its address can tell.
    for (const ClipActionRun* run = firstRun; run; run = run->next) {
        if (code >= run->records && code < run->records + run->recordsLength) return true;
    }
    return false;
}

ClipActions::Iterator::Iterator(const ClipActions& actions)
    : run_(actions.firstRun), movieVersion_(actions.movieVersion) {
    startRun();
}

void ClipActions::Iterator::startRun() {
    if (run_) reader_ = TagReader(run_->records, 0, run_->recordsLength);
}

bool ClipActions::Iterator::next(Record* out) {
    while (run_) {
        out->eventFlags = readFlags(reader_, movieVersion_);
        const uint32_t size = out->eventFlags ? reader_.readU32() : 0;
        const uint8_t* body = out->eventFlags ? reader_.skipBytes(size) : nullptr;
        if (!body) {  // the last record, or damaged data
            run_ = run_->next;
            startRun();
            continue;
        }
        if (!size) continue;  // without code
        // A key press record begins with its key: of 5 bytes, the first is the key and 4 are code.
        bool hasKey = out->eventFlags & kKeyPressEvent;
        out->keyCode = hasKey ? body[0] : 0;
        out->code = body + hasKey;
        out->length = size - hasKey;
        out->offset = run_->recordsOffset + static_cast<uint32_t>(out->code - run_->records);
        return true;
    }
    return false;
}
