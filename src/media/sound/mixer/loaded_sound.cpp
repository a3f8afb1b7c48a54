#include "media/sound/mixer/loaded_sound.h"

#include <algorithm>
#include <utility>

#include "foundation/numbers.h"
#include "media/sound/mixer/mix_pass.h"
#include "media/sound/mixer/timeline_sound.h"
#include "player/core/player.h"
#include "player/movie/movie_thread.h"
#include "vm1/object/ork1_object.h"

LoadedSound::LoadedSound(MovieThread& movie, MovieThread* maker, const SoundListener& listener, bool isStream)
    : EndsWithMovie(maker),
      isStream(isStream),
      movieVersion_(movie.player->movieVersion()),
      builder_(movieVersion_) {
    level = &movie;
    soundObject_ = GC::getWeakRef(listener.object);
    keptObject_ = listener.object;
    movie.contentKind = MovieThread::kMp3;
    movie.frameCountGrows = isStream;
    StreamSound& stream = TimelineSound::of(movie).stream;
    stream.soundObject = listener.object;
    stream.position = listener.position;
}

Ork1Object* LoadedSound::soundObject() const {
    return soundObject_ ? static_cast<Ork1Object*>(soundObject_->get()) : nullptr;
}

void LoadedSound::cancelPlay() {
    startFrame_.reset();
    if (isStream) keptObject_ = nullptr;
}

void LoadedSound::feed(const std::vector<uint8_t>& movie) {
    if (movie.empty()) return;
    level->streamData(movie.data(), uint32_t(movie.size()));
    level->onDataAvailable();
    if (isStream) level->framePeriod = builder_.framePeriod();
}

void LoadedSound::take(std::span<const uint8_t> piece) {
    bytesLoaded += int64_t(piece.size());
    if (isStream) {
        feed(builder_.take(piece, false));
        playWhenLoaded();
    } else {
        file_.insert(file_.end(), piece.begin(), piece.end());
    }
}

// A stream that was cut off plays what it has.
bool LoadedSound::finish(bool complete) {
    if (complete) bytesTotal = bytesLoaded;
    if (isStream) feed(builder_.take({}, true));
    if (!isStream && complete) feed(buildEventSoundMovie(file_, movieVersion_));
    file_ = std::vector<uint8_t>();
    level->loadComplete(level->headerRead());
    if (isStream) playWhenLoaded();
    return complete && !level->hasFailed();
}

void LoadedSound::abandon() {
    soundObject_ = nullptr;
    keptObject_ = nullptr;
    level->reset();
}

void LoadedSound::playStreamFrom(double seconds) {
    const double period = builder_.framePeriod();
    if (!period || isAbandoned()) return;
    const int32_t last = std::max(level->frameCount - 2, 0);  // it must have a frame after it
    const int32_t frame =
        seconds > 0 ? truncToInt(std::clamp<double>(seconds * 1000 / period - 1, 0, last)) : 0;
    keptObject_ = soundObject();
    level->stop();
    *TimelineSound::of(*level).stream.position = int64_t(period * (frame ? frame + 1 : 0) * kMixRate / 1000);
    startFrame_ = frame;
    playWhenLoaded();
}

// One step hands the first block to the mixer, which reads on by itself.
void LoadedSound::playWhenLoaded() {
    if (startFrame_ && (level->hasEnded() || level->framesLoaded() >= *startFrame_ + 2)) {
        level->gotoFrame(std::min(*std::exchange(startFrame_, std::nullopt), level->framesLoaded() - 2));
        level->play();
        level->step();
    }
    TimelineSound::of(*level).stream.startWhenBuffered();
}
