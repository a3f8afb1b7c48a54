#pragma once

#include <memory>

#include "media/sound/decoder.h"

// The mixer knows only 44100 Hz and its halves. Voice at 8 and 16 kHz is played at the next of these,
// whatever its rate field says. For all other sounds nothing changes here.

SoundFormat mixedFormat(SoundFormat format);
int32_t mixedFrames(SoundFormat format, int32_t frames);               // rounded up
std::unique_ptr<AudioDecoder> createMixedDecoder(SoundFormat format);  // or null
