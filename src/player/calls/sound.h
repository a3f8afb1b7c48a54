#pragma once

#include <cstdint>
#include <span>

class Movie;
class Player;
struct SoundCharacter;
struct SoundInformation;
struct SoundStreamHead;
class Timeline;

// What the stage asks of the mixer and the capture devices; media/sound/mixer/calls.cpp answers.
namespace sound_calls {

// --- Timelines
void start(Timeline& timeline, SoundCharacter& sound, const SoundInformation& how);
void streamHead(Timeline& timeline, const SoundStreamHead& head);
void streamBlock(Timeline& timeline, std::span<const uint8_t> block);
void play(Timeline& timeline);  // its stream sound, from where it stands unless that has been heard
void stopStream(Timeline& timeline);
void releaseStream(Timeline& timeline);  // the stream sound then ends when the timeline is collected
// Keeps the frames with the timeline's stream sound. False: the timeline takes an ordinary step.
bool followStream(Timeline& timeline);
void timelineGone(Timeline& timeline);  // from the stage; or a movie is emptied

// --- The player
void serviceMicrophones(Player& player);
void serviceCameras(Player& player);
void deliverComplete(Player& player);  // tells scripts of the sounds that have ended
void stopAll(Player& player);          // those that the running code may access
void stopSoundsOfMovie(Movie& movie);
void updatePause(Player& player);  // it stands while the movie is paused or its user is asked
void reset(Player& player);        // the old movie's sounds and devices go, after its clips

}  // namespace sound_calls
