#pragma once

#include "media/capture/stream_audio.h"
#include "media/pipeline/mp4_player.h"
#include "net/streaming/net_connection.h"
#include "net/streaming/stream_playback.h"

// Plays a media file for a script: pictures go to the video objects that are attached, sound to the mixer,
// statuses and the file's data to the script. Times are seconds.
class NetStream : public NetEndpoint, public LiveAudioSource, Mp4Player::Stream, StreamPlayback::Listener {
  public:
    // `context`: of the code that makes it, with whose rights it loads.
    NetStream(NetConnection& connection, SecurityContext* context, Container::Options options);
    ~NetStream() override;

    AccessStatus play(const char* name);  // a refusal is also told as a file that is not found
    void publish();
    void pause(bool paused) { playback.setPaused(paused); }
    void seek(double time);
    void close();  // the picture stays

    double time() const { return playback.time() / 1000.0; }
    double bufferLength() const { return playback.span() / 1000.0; }
    double bufferTime() const { return playback.bufferTimeMs / 1000.0; }
    void setBufferTime(double time);
    double bytesLoaded() const { return file_ ? double(file_->bytesLoaded()) : 0; }
    double bytesTotal() const { return file_ ? double(file_->bytesTotal()) : 0; }
    double liveDelay() const { return 0; }                          // a file is never live
    std::vector<std::pair<const char*, double>> info() const;       // figures, by their names for scripts
    bool isReading() const { return file_ && file_->isReading(); }  // more is on its way from the disk

    // A clip that listens gives the sound its volume.
    void addMonitor(StreamAudio& monitor, LiveAudioSource** slot, bool fromVersion8) override;
    void removeMonitor(StreamAudio& monitor) override;

    Member<NetConnection> connection;
    StreamPlayback playback;
    SoundTransformRecord transform;  // its own, before that of the clip or the player
    double maxPauseBufferTime = 60;  // only kept: a paused file always goes on loading

  private:
    class Download;
    struct Monitor {
        StreamAudio* audio;
        LiveAudioSource** slot;
    };

    void openFile(const char* name);

    bool isBusy() const override { return file_ && !file_->hasFinished(); }
    void service() override;
    void stop() override { close(); }

    bool wantsMessages() const override { return playback.wantsMessages(); }
    void onMediaMessage(MediaMessage message) override { playback.add(std::move(message)); }
    bool isEmpty() const override { return playback.isEmpty(); }
    void flushBuffer() override { playback.flush(); }
    void sendStatus(const char* code, std::string details = {}) override;
    void fillBuffer() override { file_->pollStatus(*this); }
    void onBufferStatus(const char* code) override { sendStatus(code); }
    void onDataDue(MediaMessage message) override { post(std::move(message)); }

    const Container::Options options_;
    Member<SecurityContext> context_, fileContext_;
    std::shared_ptr<Mp4Player> file_;
    uint32_t session_ = 0;  // of the connection, when it began to play
    // A seek waits for the first full buffer: by then the decoders' configurations have come.
    bool hasBeenFull_ = false;
    std::optional<double> earlySeek_;
    std::vector<Monitor> monitors_;  // the last one counts
};
