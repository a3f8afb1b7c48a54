/*
 * Builds a one-frame movie in memory around an MP3 file, which becomes the data of its single
 * sound tag. The result is empty when no MP3 frame is found.
 */
#include "media/sound/mixer/mp3_movie.h"

#include <algorithm>

#include "media/sound/mp3/frame_header.h"
#include "media/sound/sound_format.h"
#include "player/movie/movie_writer.h"
#include "player/movie/tags.h"

std::vector<uint8_t> buildEventSoundMovie(std::span<const uint8_t> file, int movieVersion) {
    Mp3FrameFinder finder;
    std::span rest = file;
    if (finder.next(rest).empty()) return {};
    // The rate is raised until it reaches the file's, at most 44100: a file of 32000 Hz is
    // declared as 44100.
    SoundFormat format{uint8_t(finder.header().channels == 2 ? 0x23 : 0x22)};
    while (format.rate() < std::min(finder.header().sampleRate, 44100)) format.word += 4;

    MovieWriter movie;
    movie.bytes = {'V', 'M', 'Z', uint8_t(movieVersion == 7 || movieVersion == 8 ? movieVersion : 6)};
    movie.put(0, 4);  // the length stays open
    movie.rect(0, 0, 15);
    movie.put(12 << 8, 2);  // frames a second
    movie.put(1, 2);
    // The 9 bytes are the fields before the file's data: 2 + 1 + 4 + 2.
    movie.tag(kTagSound, uint32_t(9 + file.size()));
    movie.put(kLoadedSoundId, 2);
    movie.put(format.word, 1);
    movie.put(INT32_MAX, 4);  // samples: as many as there are
    movie.put(0, 2);
    movie.bytes.insert(movie.bytes.end(), file.begin(), file.end());
    movie.put(kTagShowFrame << 6, 2);
    movie.put(kTagEnd, 2);
    return std::move(movie.bytes);
}
