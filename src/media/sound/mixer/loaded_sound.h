#pragma once

#include <optional>

#include "media/sound/id3_reader.h"
#include "media/sound/mixer/event_sound.h"
#include "media/sound/mixer/mp3_movie.h"
#include "player/movie/ends_with_movie.h"
#include "player/movie/movie_thread.h"

// An MP3 file that a Sound object loads. It becomes a movie of its own, which no script can name and no stage
// shows: a stream that begins to play while it arrives, or, once all is there, an event sound. Collected.
//
// It keeps its Sound object alive, so that it plays on and tells of its end when no script holds that any
// more. Only a stream that was stopped does not: then its load ends with the object.
class LoadedSound final : public GCFinalizable, public EndsWithMovie {
  public:
    // `maker`: whose scripts load it.
    LoadedSound(MovieThread& level, MovieThread* maker, const SoundListener& listener, bool isStream);

    void take(std::span<const uint8_t> piece);
    bool finish(bool complete);  // false: it is not all there, or it was no MP3 file
    void abandon();              // it falls silent, and wants no more data
    bool isAbandoned() const { return !soundObject(); }
    Ork1Object* soundObject() const;  // null: it has been abandoned, or collected

    void playStreamFrom(double seconds);
    void cancelPlay();                                           // of a stream, also one that waits for data
    double durationMs() const { return builder_.durationMs(); }  // of a stream, so far

    Member<MovieThread> level;
    const bool isStream;
    Id3Collector id3;
    int64_t bytesLoaded = 0, bytesTotal = 0;

  private:
    void movieStopped() override { abandon(); }
    void feed(const std::vector<uint8_t>& movie);
    void playWhenLoaded();

    Member<GCWeakRef> soundObject_;
    Member<Ork1Object> keptObject_;  // the same, or null
    const int movieVersion_;
    Mp3MovieBuilder builder_;
    std::vector<uint8_t> file_;              // of an event sound, until it is complete
    std::optional<int32_t> startFrame_ = 0;  // the stream is to play from the frame after it
};
