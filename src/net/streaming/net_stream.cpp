#include "net/streaming/net_stream.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "foundation/file_system.h"
#include "foundation/player_globals.h"
#include "foundation/strings/byte_text.h"
#include "media/sound/mixer/timeline_sound.h"
#include "memory/marked_last.h"
#include "memory/script_thread.h"
#include "net/io/url_load.h"
#include "net/rtmp/rtmp_channel.h"
#include "peer/glue/peer_connection.h"
#include "player/core/collections.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "security/security_manager.h"

// NaN is 0.
static int32_t toMilliseconds(double seconds, double most) {
    return seconds > 0 ? int32_t(std::lround(std::min(seconds, most) * 1000)) : 0;
}

// It ends when the stream lets go of the file.
class NetStream::Download final : public LoadTarget {
  public:
    explicit Download(NetStream& stream)
        : LoadTarget(stream.player.gc, NavigationKind::kMedia, false), file_(stream.file_) {
        stream_ = &stream;
    }

    bool onOpen() override { return !file_.expired(); }
    void onContentLength(int64_t length) override { length_ = length > 0 ? uint64_t(length) : length_; }

    bool onProgress(const uint8_t* data, uint32_t count) override {
        constexpr int32_t kFirstErrorStatus = 400;
        const std::shared_ptr<MediaFilePlayer> file = file_.lock();
        if (!file || statusCode >= kFirstErrorStatus) return file != nullptr;
        if (!std::exchange(hasBegun_, true)) {
            Player& player = stream_->player;
            stream_->fileContext_ = player.securityManager->contextForData(url);
            const bool staysOffTheDisk = matchPrefixNoCase(url.text.text(), "https:");
            file->beginDownload(player.globals->files(), !staysOffTheDisk, length_);
        }
        return file->addDownloaded({data, count});
    }

    void onEnd(bool) override {
        if (const std::shared_ptr<MediaFilePlayer> file = file_.lock()) file->endDownload();
    }

  private:
    Member<NetStream> stream_;
    const std::weak_ptr<MediaFilePlayer> file_;
    uint64_t length_ = MediaDataSource::kUnknownLength;
    bool hasBegun_ = false;
};

// The player keeps a stream that plays. This finds out with each collection who else does.
class NetStream::Reach final : public GCMarkedLast {
  public:
    explicit Reach(const NetStream& stream)
        : GCMarkedLast({&stream}), number(++StreamingState::of(stream.player).begun), stream_(stream) {}

    const uint32_t number;  // in the order in which they begin
    bool isOver = false;    // nobody knows it any more, and it need not come to its end
    bool isKnown = true;    // a script can stop it, or let it go on, or somebody sees or hears it
    bool wasKnown = false;  // since it plays, and not only to a function while that ran

    // While its video object has left the stage, scripts may drop it with its page. One collection finds that
    // out for all such films.
    void askWhileHidden() {
        const VideoSource& pictures = stream_.playback.video.source;
        const bool isOnStage = pictures.isOnStage();
        wasShown_ |= isOnStage;
        if (!wasShown_ || isOnStage || !pictures.isWatched()) return;
        GrowingPause& untilCollection = StreamingState::of(stream_.player).untilCollection;
        if (!std::exchange(wasHidden_, true)) untilCollection = {};
        collections::askRarely(stream_.player, untilCollection);
    }

  private:
    // Its own handlers may put the video object on the stage when the first data come, and let a film that is
    // paused go on when there is enough of it.
    bool isReached() override {
        const VideoSource& pictures = stream_.playback.video.source;
        const bool isWatched = wasShown_ ? pictures.isWatchedByMarked() : pictures.isWatched();
        const bool isMovieLost = !stream_.maker() || !GC::isMarked(stream_.maker());
        const bool stands = stream_.playback.isPaused() && stream_.hasBeenFull_;
        isKnown = GC::isMarked(stream_.scriptObject()) || !stream_.monitors_.empty() || isWatched;
        isOver = !isKnown && (isMovieLost || stands || stream_.isReplaced());
        return isKnown;
    }
    bool goesOnAlone() override { return !isOver; }

    const NetStream& stream_;
    bool wasShown_ = false, wasHidden_ = false;
};

NetStream::NetStream(NetConnection& connectedBy, Movie* maker, SecurityContext* context,
                     Container::Options options, std::string peer)
    : NetEndpoint(connectedBy.player, maker),
      playback(player, getMovieVersion(maker)),
      options_(options),
      peer_(std::move(peer)) {
    connection = &connectedBy;
    context_ = context;
    joinServer();
}

// By now the connection may have gone.
NetStream::~NetStream() {
    if (channel_ && serverId_) sayGoodbye();
    for (const Monitor& monitor : monitors_) *monitor.slot = nullptr;
}

// --- What scripts ask for

AccessStatus NetStream::play(const char* name, Range range) {
    assert(script_thread::isCurrent());
    close();
    const AccessStatus access = start(name, range);
    followReach();  // now: soon the script may know only the next one
    return access;
}

AccessStatus NetStream::start(const char* name, Range range) {
    if (joinServer()) {
        playFromServer(name, range);
        return AccessStatus::kAllowed;
    }
    if (!connection->playsFiles()) return AccessStatus::kNone;
    session_ = connection->session();
    file_ = MediaFilePlayer::make(options_);
    keepServed();
    const AccessStatus access = context_ ? checkUrlNavigation(name, *context_, player, NavigationKind::kMedia)
                                         : AccessStatus::kAllowed;
    access == AccessStatus::kAllowed ? openFile(name) : file_->endDownload();
    return access;
}

void NetStream::openFile(const char* name) {
    const Url url = player.resolveMovieUrl(name);
    if (url.scheme == Url::kLocal) {
        fileContext_ = player.securityManager->contextForData(url);
        return file_->openFile(localFileOpener(player, url, context_));
    }
    auto request = std::make_unique<UrlRequest>(player, context_);
    request->url.assign(name);
    request->loadTarget = std::make_unique<Download>(*this);
    if (!player.submitRequest(request.release())) file_->endDownload();
}

void NetStream::publish(const char* name, const char* type) {
    assert(script_thread::isCurrent());
    close();
    if (joinServer()) {
        publishToServer(name, type);
    } else if (connection->playsFiles()) {
        sendStatus("NetStream.Publish.BadName");
    }
}

void NetStream::pause(bool paused) {
    assert(script_thread::isCurrent());
    playback.setPaused(paused);
    if (role_ == Role::kPlayer) pauseServer(paused);
}

void NetStream::seek(double time) {
    assert(script_thread::isCurrent());
    constexpr double kLatest = INT32_MAX / 1000;
    if (!file_ && role_ != Role::kPlayer) return;
    if (!hasBeenFull_) {
        earlySeek_ = time;
        return;
    }
    playback.restart();
    const int32_t milliseconds = toMilliseconds(time, kLatest);
    file_ ? file_->seek(milliseconds) : seekServer(milliseconds);
    keepServed();
}

void NetStream::close() {
    assert(script_thread::isCurrent());
    if (role_ != Role::kNone) closeAtServer();
    clear();
    dropEvents();
}

void NetStream::clear() {
    file_.reset();
    role_ = Role::kNone;
    awaitedStatus_ = nullptr;
    publisher->end();
    playback.setLive(false);
    playback.restart();
    playback.video.freeBuffers();
    playback.setPaused(false);
    playback.rewind();
    liveSound_.reset();
    reach_.reset();
    lastHeard_.reset();
    hasBeenFull_ = false;
    earlySeek_.reset();
}

void NetStream::setBufferTime(double time) {
    constexpr double kLongest = 3600;
    playback.bufferTimeMs = toMilliseconds(time, kLongest);
    if (role_ == Role::kPlayer) sendBufferTime();
}

double NetStream::time() const {
    return (role_ == Role::kPublisher ? publisher->elapsedTime() : playback.time()) / 1000.0;
}

int NetStream::currentFps() const {
    return role_ == Role::kPublisher ? publisher->videosPerSecond() : playback.video.currentFps();
}

// Losses and round trips are those of a peer; rates those of a connection, which a file has not.
std::vector<std::pair<const char*, double>> NetStream::info() const {
    const auto* const peers = dynamic_cast<const PeerConnection*>(channel_.get());
    const PeerFigures figures = peers ? peers->figures(serverId_) : PeerFigures();
    return {{"droppedFrames", playback.video.statistics.droppedFrames + publisher->droppedVideos()},
            {"audioLossRate", figures.soundLossRate},
            {"SRTT", figures.roundTripMs},
            {"audioBytesPerSecond",
             channel_ ? channel_->statistics.bytesPerSecond(MessageStatistics::kSound) : 0},
            {"videoBytesPerSecond",
             channel_ ? channel_->statistics.bytesPerSecond(MessageStatistics::kVideo) : 0}};
}

void NetStream::addMonitor(StreamAudio& monitor, LiveAudioSource** slot, bool) {
    monitors_.push_back({&monitor, slot});
}

void NetStream::removeMonitor(StreamAudio& monitor) {
    std::erase_if(monitors_, [&](const Monitor& each) { return each.audio == &monitor; });
}

// --- Each frame

void NetStream::sendStatus(const char* code, std::string details) {
    post(NetStatus{.code = code, .details = std::move(details)});
}

void NetStream::fillBuffer() {
    if (file_) file_->deliverTo(*this);
}

// Scripts often forget a stream when they make the next one, which is to take its place. But a file that only
// a function has ever known goes on beside others: it comes to its end, as what servers send may not.
bool NetStream::isReplaced() const {
    const auto isNext = [this](NetEndpoint* each) {
        const auto* const other = dynamic_cast<NetStream*>(each);
        return other && other->reach_ && other->reach_->number > reach_->number && other->maker() == maker();
    };
    return (reach_->wasKnown || !file_) && std::ranges::any_of(StreamingState::of(player).served, isNext);
}

void NetStream::noteReach() {
    if (reach_) reach_->wasKnown |= reach_->isKnown;
}

void NetStream::followReach() {
    const bool plays = isBusy() && role_ != Role::kPublisher;
    if (reach_ && reach_->isOver) {
        close();
    } else if (plays != (reach_ != nullptr)) {
        reach_ = plays ? std::make_unique<Reach>(*this) : nullptr;
        if (plays) collections::ask(player, Collection::kSparing);  // for those that it replaces
    } else if (reach_) {
        reach_->askWhileHidden();
    }
}

void NetStream::service() {
    assert(script_thread::isCurrent());
    if (file_ && session_ != connection->session()) close();
    followReach();
    if (!file_ && role_ != Role::kPlayer) return;
    if (!monitors_.empty()) lastHeard_ = monitors_.back().audio->transform();
    const SoundTransformRecord around = lastHeard_ ? *lastHeard_ : heardTransform(player, nullptr);
    playback.sound.setTransform(composeSoundTransforms(transform, around));

    playback.service(*this, fileContext_);
    hasBeenFull_ |= playback.hasStarted();
    if (hasBeenFull_ && earlySeek_) seek(*std::exchange(earlySeek_, std::nullopt));
    if (isBusy()) return;
    playback.video.freeBuffers();  // scripts seldom close what has come to its end
    reach_.reset();
}

// The clip that listens plays it, else the stream itself does.
void NetStream::onLiveSound(const MediaMessage& message) {
    const SoundTransformRecord ofPlayer = heardTransform(player, nullptr);
    const SoundTransformRecord around = lastHeard_ ? *lastHeard_ : ofPlayer;
    const bool hasOwn = transform != SoundTransformRecord();
    if (monitors_.empty() && !liveSound_) liveSound_ = std::make_unique<StreamAudio>(*player.globals);
    if (!monitors_.empty()) liveSound_.reset();
    if (liveSound_) liveSound_->setTransforms(around, ofPlayer);
    (liveSound_ ? *liveSound_ : *monitors_.back().audio)
        .playMessage(message, this, hasOwn ? &transform : nullptr);
}
