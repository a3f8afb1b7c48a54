#pragma once

#include <functional>

#include "media/capture/stream_audio.h"
#include "media/pipeline/media_file_player.h"
#include "net/rtmp/stream_publisher.h"
#include "net/streaming/net_connection.h"
#include "net/streaming/stream_playback.h"
#include "peer/glue/peer_figures.h"

// Plays a media file or a server's stream for a script: pictures go to the video objects that are attached,
// sound to the mixer, statuses and data to the script. Or it publishes the sound and pictures of devices.
// Times are seconds.
class NetStream : public NetEndpoint,
                  public LiveAudioSource,
                  MediaFilePlayer::Stream,
                  StreamPlayback::Listener {
  public:
    // `maker`, `context`: of the code that makes it, with whose rights it loads.
    // `peer`: kToPeers to publish to them, or the id of the one to play from; empty for the server's streams.
    // Where there are no peers it means nothing.
    NetStream(NetConnection& connection, Movie* maker, SecurityContext* context, Container::Options options,
              std::string peer = "");
    ~NetStream() override;

    static constexpr const char* kToPeers = "directConnections";

    struct Range {  // for servers; a file is played whole
        std::optional<double> start, length;
    };
    AccessStatus play(const char* name, Range range);  // a refusal is also told as a file that is not found
    void publish(const char* name, const char* type);
    void pause(bool paused);
    void seek(double time);
    void close();                            // the picture stays
    void send(std::vector<uint8_t> values);  // a handler's name and its arguments, to all who play
    // Another command, for the server.
    void call(std::string_view name, CallResponder* responder, std::vector<uint8_t> arguments);

    PeerFigures peerFigures() const;  // of the peer that it plays from

    double time() const;
    int currentFps() const;  // pictures shown, or sent, in the last second
    double bufferLength() const { return playback.span() / 1000.0; }
    double bufferTime() const { return playback.bufferTimeMs / 1000.0; }
    void setBufferTime(double time);
    double bytesLoaded() const { return file_ ? double(file_->bytesLoaded()) : 0; }
    double bytesTotal() const { return file_ ? double(file_->bytesTotal()) : 0; }
    double liveDelay() const { return playback.isLive() ? bufferLength() : 0; }
    std::vector<std::pair<const char*, double>> info() const;       // figures, by their names for scripts
    bool isReading() const { return file_ && file_->isReading(); }  // more is on its way from the disk

    // --- For its connection
    uint32_t serverId() const { return serverId_; }  // 0: none yet
    void receive(MediaMessage message);
    void takeServerId(uint32_t id);
    void leaveServer();
    void notePeerGone();
    bool holdsUpServer() const { return !peers() && playback.isOverfull(); }

    // A clip that listens gives the sound its volume.
    void addMonitor(StreamAudio& monitor, LiveAudioSource** slot, bool fromVersion8) override;
    void removeMonitor(StreamAudio& monitor) override;

    Member<NetConnection> connection;
    StreamPlayback playback;
    SoundTransformRecord transform;  // its own, before that of the clip or the player
    double maxPauseBufferTime = 60;  // only kept: a paused file always goes on loading
    const std::shared_ptr<StreamPublisher> publisher =
        std::make_shared<StreamPublisher>();  // for its devices

    void noteReach();  // after a collection while no script runs

  private:
    class Download;
    class Reach;
    struct Monitor {
        StreamAudio* audio;
        LiveAudioSource** slot;
    };

    AccessStatus start(const char* name, Range range);
    void openFile(const char* name);

    void clear();

    bool isBusy() const override { return role_ != Role::kNone || (file_ && !file_->hasFinished()); }
    virtual const void* scriptObject() const = 0;  // by which scripts know it
    bool isReplaced() const;
    void followReach();
    void service() override;
    void stop() override { close(); }

    bool wantsMessages() const override { return playback.wantsMessages(); }
    void onMediaMessage(MediaMessage message) override { playback.add(std::move(message), *this); }
    bool takeSoundEarly(const MediaMessage& sound) override { return playback.takeSoundEarly(sound); }
    void noteDistance(int32_t ms) override { playback.noteDistance(ms); }
    bool isEmpty() const override { return playback.isEmpty(); }
    void flushBuffer() override { playback.flush(); }
    void sendStatus(const char* code, std::string details = {}) override;
    void fillBuffer() override;
    void sendAnswer(double number, const CallResult& result) override;
    void onBufferStatus(const char* code) override { sendStatus(code); }
    void onDataDue(MediaMessage message) override { post(std::move(message)); }
    void onLiveSound(const MediaMessage& message) override;

    const Container::Options options_;
    const std::string peer_;
    Member<SecurityContext> context_, fileContext_;
    std::shared_ptr<MediaFilePlayer> file_;
    uint32_t session_ = 0;  // of the connection, when it began to play
    // A seek waits for the first full buffer: by then the decoders' configurations have come.
    bool hasBeenFull_ = false;
    std::optional<double> earlySeek_;
    std::unique_ptr<Reach> reach_;                   // while it plays
    std::vector<Monitor> monitors_;                  // the last one counts
    std::optional<SoundTransformRecord> lastHeard_;  // by a clip, which may have gone since
    std::unique_ptr<StreamAudio> liveSound_;         // while there is none

    // --- At a server (server_stream.cpp)
    bool joinServer();  // false: the connection has none
    void sayGoodbye();
    PeerConnection* peers() const;  // null: the stream is the server's
    void publishToPeers(const char* name);
    void playFromServer(const char* name, Range range);
    void publishToServer(const char* name, const char* type);
    void pauseServer(bool paused);
    void seekServer(int32_t milliseconds);
    void closeAtServer();
    void sendBufferTime();
    void sendCommand(const char* name, std::vector<uint8_t> arguments);
    enum class Purpose { kRole, kCall };  // the first falls away when the stream closes
    void whenKnown(Purpose purpose, std::function<void()> work);
    bool noteStatus(const MediaMessage& command);  // false: a film ends that has been left
    void obey(const MediaMessage& event);
    bool noteSampleAccess(const MediaMessage& data);

    bool hasLeftPeer_ = false;  // its number is used up
    bool isPeerConnected_ = false;

    enum class Role { kNone, kPlayer, kPublisher };
    Role role_ = Role::kNone;
    std::shared_ptr<RtmpChannel> channel_;
    uint32_t serverId_ = 0;
    struct Waiting {
        Purpose purpose;
        std::function<void()> work;  // names nothing that is collected but the stream
    };
    std::vector<Waiting> waiting_;  // until it has an id
    // What has come before this status was sent before the server knew of the last command.
    const char* awaitedStatus_ = nullptr;
};
