#pragma once

#include <optional>

#include "media/sound/id3_reader.h"
#include "media/sound/mixer/event_sound.h"
#include "media/sound/mixer/script_sound.h"
#include "player/movie/ends_with_movie.h"
#include "player/movie/movie.h"

// An MP3 file that a Sound object loads: a stream that begins to play while it arrives, or, once all is
// there, an event sound. It has a movie of its own, which no script can name and no stage shows: that has the
// sound's rights and transform, and defines the event sound. Collected.
//
// It keeps its Sound object alive, so that it plays on and tells of its end when no script holds that any
// more. Only a stream that was stopped does not: then its load ends with the object.
class LoadedSound final : public GCFinalizable, public EndsWithMovie {
  public:
    // `maker`: whose scripts load it.
    LoadedSound(Movie& level, Movie* maker, const SoundListener& listener, bool isStream);

    void setLength(int64_t length);             // of the file
    bool hasRoom() const;                       // else its sender should wait for the listener
    bool take(std::span<const uint8_t> piece);  // false: it is too long, or no sound
    bool finish(bool complete);                 // false: it is not all there, or it was no MP3 file
    void abandon();                             // it falls silent, and wants no more data
    bool isAbandoned() const { return !soundObject(); }
    Ork1Object* soundObject() const;  // null: it has been abandoned, or collected

    void follow(Timeline& target);  // which gives it volume and balance from now on
    bool isStream() const { return stream_ != nullptr; }
    void playStreamFrom(double seconds);
    void cancelPlay();  // of a stream, also one that waits for data
    double durationMs() const { return stream_ ? stream_->durationMs() : 0; }  // of a stream, so far

    Member<Movie> level;
    Id3Collector id3;
    int64_t bytesLoaded = 0, bytesTotal = 0;

  private:
    void movieStopped() override { abandon(); }
    void defineEventSound();
    void playWhenBuffered();

    Member<GCWeakRef> soundObject_;
    Member<Ork1Object> keptObject_;  // the same, or null
    Member<GCWeakRef> target_;       // a timeline, or null: the movie has the transform
    const SoundPosition position_;
    const int movieVersion_;
    const std::shared_ptr<SoundData> stream_;  // null: an event sound
    std::optional<double> startMs_ = 0;        // from where the stream is to play
    std::vector<uint8_t> file_;                // of an event sound, until it is complete
};
