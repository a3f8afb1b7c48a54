/*
 * Loads a sound file into a movie level, either whole as an event sound or as a stream that plays
 * while it arrives. An event sound's bytes are gathered in file_ and wrapped in a movie at the
 * end. A stream's bytes go to stream_, shared with the audio side and so touched under the sound
 * lock. A request to play is kept in startMs_, and each new piece tries it again until enough is
 * buffered.
 */
#include "media/sound/mixer/loaded_sound.h"

#include <algorithm>
#include <cmath>
#include <mutex>
#include <utility>

#include "foundation/player_globals.h"
#include "media/sound/mixer/mixer.h"
#include "media/sound/mixer/mp3_movie.h"
#include "media/sound/mixer/timeline_sound.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "vm1/object/ork1_object.h"

LoadedSound::LoadedSound(Movie& movie, Movie* maker, const SoundListener& listener, bool isStream)
    : EndsWithMovie(maker),
      position_(listener.position),
      movieVersion_(movie.player->movieVersion()),
      stream_(isStream ? std::make_shared<SoundData>() : nullptr) {
    level = &movie;
    // soundObject() goes through the weak reference and gives null once the object has been
    // collected. keptObject_ is the one that a stream gives up in cancelPlay().
    soundObject_ = GC::getWeakRef(listener.object);
    keptObject_ = listener.object;
    movie.contentKind = Movie::kMp3;
    if (listener.target) follow(*listener.target);
}

Ork1Object* LoadedSound::soundObject() const {
    return soundObject_ ? static_cast<Ork1Object*>(soundObject_->get()) : nullptr;
}

void LoadedSound::abandon() {
    soundObject_ = nullptr;
    keptObject_ = nullptr;
    level->reset();
}

// --- Loading

void LoadedSound::setLength(int64_t length) {
    bytesTotal = length;
    const std::lock_guard guard(level->player->globals->soundLock);
    if (stream_) stream_->hasKnownLength = length > 0;
}

bool LoadedSound::hasRoom() const {
    const std::lock_guard guard(level->player->globals->soundLock);
    // An event sound has no stream and always has room; its limit is checked in take().
    return !stream_ || stream_->makeRoom();
}

bool LoadedSound::take(std::span<const uint8_t> piece) {
    bytesLoaded += int64_t(piece.size());
    if (!stream_) {
        file_.insert(file_.end(), piece.begin(), piece.end());
        // Going over half of MovieBytes::kMaxSize ends the load, which leaves room for the movie
        // built around the file.
        return file_.size() <= MovieBytes::kMaxSize / 2;
    }
    {
        const std::lock_guard guard(level->player->globals->soundLock);
        stream_->bufferTimeMs = level->player->playback.soundBufferTime * 1000.0;
        stream_->append(piece);
        if (stream_->isNoSound()) return false;
    }
    // The lock has been released here, as playWhenBuffered() takes it itself.
    playWhenBuffered();
    return true;
}

// A stream that was cut off plays what it has.
bool LoadedSound::finish(bool complete) {
    if (complete) bytesTotal = bytesLoaded;
    if (!stream_) {
        // An event sound that was cut off is never defined, unlike a stream.
        if (complete) defineEventSound();
        return complete && !level->hasFailed();
    }
    {
        const std::lock_guard guard(level->player->globals->soundLock);
        stream_->finish();
    }
    playWhenBuffered();
    return complete && stream_->frames();
}

void LoadedSound::defineEventSound() {
    const std::vector<uint8_t> movie =
        buildEventSoundMovie(std::exchange(file_, std::vector<uint8_t>()), movieVersion_);
    level->streamData(movie.data(), uint32_t(movie.size()));
    level->onDataAvailable();
    level->loadComplete(level->headerRead());
}

// --- Playing a stream

void LoadedSound::follow(Timeline& target) {
    target_ = GC::getWeakRef(&target);
    TimelineSound::of(*level).transform = transformOfClips(target);  // for when that has gone
    SoundMixer::of(*level->player->globals).followClip(*level, target);
}

void LoadedSound::cancelPlay() {
    // With startMs_ empty, pieces that still arrive start nothing.
    startMs_.reset();
    if (isStream()) keptObject_ = nullptr;
}

// It begins with a whole frame of the file.
void LoadedSound::playStreamFrom(double seconds) {
    const double period = stream_->framePeriodMs();
    // Without a frame period there is nothing to count in, so the request is dropped.
    if (!period || isAbandoned()) return;
    const double last = std::max(std::round(durationMs() / period) - 1, 0.0);
    // At 24 ms a frame, 1 second gives floor(41.67) = 41, so play starts at 984 ms. A start behind
    // the end falls back to the last frame; a negative or NaN one gives 0.
    const double frame = seconds > 0 ? std::min(std::floor(seconds * 1000 / period), last) : 0;
    // Holds the object again, as cancelPlay() may have let it go.
    keptObject_ = soundObject();
    SoundMixer::of(*level->player->globals).stopSoundsOfOwner(*level, nullptr);
    // Frame 1 also starts from 0.
    startMs_ = frame > 1 ? frame * period : 0;
    *position_ = int64_t(*startMs_ * kMixRate / 1000);
    playWhenBuffered();
}

void LoadedSound::playWhenBuffered() {
    if (!startMs_) return;
    Player& player = *level->player;
    const double ahead = durationMs() - *startMs_;
    // The request stays in startMs_ on return. From 984 ms with a buffer time of 5 seconds, play
    // waits until 5984 ms are there, or until the stream is complete.
    if (ahead <= 0 || (!stream_->isComplete() && ahead < player.playback.soundBufferTime * 1000.0)) return;
    // Emptying startMs_ makes one request start one channel, however many pieces follow.
    const auto start44 = int64_t(*std::exchange(startMs_, std::nullopt) * kMixRate / 1000);
    const auto channel = std::make_shared<SoundChannel>();
    channel->origin = std::make_unique<SoundOrigin>(*level, soundObject());
    auto* const target = target_ ? static_cast<Timeline*>(target_->get()) : nullptr;
    // A target that has been collected or is no longer displayed is passed over; the clip stays
    // the level, whose transform follow() has set.
    if (target && target->displayObject) channel->origin->clip = target;
    {
        const std::lock_guard guard(player.globals->soundLock);
        channel->source = SoundDataSource::make(stream_, start44, 1, SoundDataSource::kBuffered);
    }
    channel->sound.format = stream_->format();
    if (start44) {  // within the sound, which would click
        // Both sides reach 32768 after one buffer. A start at 0 gets no envelope.
        channel->how.points[1] = {kFramesPerBuffer, 32768, 32768};
        channel->how.pointCount = 2;
    }
    channel->reportedPosition = position_;
    channel->movieVersion = movieVersion_;
    SoundMixer::of(*player.globals).startChannel(channel);
}
