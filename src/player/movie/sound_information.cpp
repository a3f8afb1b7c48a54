/*
 * Reads how an event sound starts and what the blocks of a stream share. Leading flags or the
 * format decide which later fields are there.
 */
#include "player/movie/sound_information.h"

#include "player/movie/tag_reader.h"

void SoundInformation::read(TagReader& reader) {
    uint8_t flags = reader.readU8();
    syncFlags = flags >> 4;
    hasInPoint = flags & 0x01;
    hasOutPoint = flags & 0x02;
    hasPlays = flags & 0x04;
    if (hasInPoint) inPoint44 = reader.readU32();
    if (hasOutPoint) outPoint44 = reader.readU32();
    if (hasPlays) plays = reader.readU16();
    if (!(flags & 0x08)) return;
    int count = reader.readU8();
    for (int i = 0; i < count; ++i) {
        EnvelopePoint point;
        point.position44 = reader.readU32();
        point.left = reader.readU16();
        point.right = reader.readU16();
        // Further points are still read, to leave the reader behind the envelope, but dropped.
        // pointCount is not reset, so read() needs a fresh object.
        if (i < kMaxPoints) points[pointCount++] = point;
    }
}

void SoundStreamHead::read(TagReader& reader) {
    constexpr uint8_t kMp3 = 2;
    reader.readU8();  // the output its maker preferred
    format = reader.readU8();
    sampleCount = reader.readU16();
    if (format >> 4 == kMp3 && !reader.atEnd()) latency = reader.readU16();
}
