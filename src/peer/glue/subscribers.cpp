/*
 * Hands what is published here to the peers that ask for it. publish() and unpublish() change the
 * names under peersLock_; the work on subscribers runs on the loop's thread. There admitCallers()
 * makes callers into subscribers, obeySubscriber() ties one to a publisher by the name it plays,
 * and copyForSubscribers() queues copies of published messages for those playing. Names and events
 * are shared between threads and need the lock; subscribers_ is used without it and has to stay
 * with the loop.
 */
#include <algorithm>
#include <utility>

#include "media/video/video_format.h"
#include "net/amf/stream.h"
#include "peer/glue/peer_connection.h"

// Peers that play what this side publishes. Each says "play" on a flow of its own and gets a copy of all that
// follows.

using peer::StreamFlows;

// --- The script thread

bool PeerConnection::publish(uint32_t publisher, std::string_view name) {
    const std::lock_guard guard(peersLock_);
    // A publisher may claim its own name again; only another's counts as taken. Test and entry
    // share one lock, so two cannot get the same name.
    const bool isTaken = std::ranges::any_of(
        publishers_, [&](const auto& each) { return each.first != publisher && each.second == name; });
    if (!isTaken) publishers_[publisher] = name;
    return !isTaken;
}

void PeerConnection::unpublish(uint32_t publisher) {
    {
        const std::lock_guard guard(peersLock_);
        // The name goes but the entry stays: copyForSubscribers() still knows this publisher's
        // late messages by it, while findPublisher() passes over empty names.
        publishers_[publisher].clear();
    }
    if (loop_) loop_->post([this, publisher] { sayThatItEnds(publisher); });
}

void PeerConnection::admitCallers(uint32_t mostSubscribers) {
    if (!loop_) return;
    loop_->post([this, mostSubscribers] {
        const auto callers = std::exchange(callers_, {});
        callerCount_ = 0;
        std::unique_lock guard(peersLock_);
        const bool isPublishing =
            std::ranges::any_of(publishers_, [](const auto& each) { return !each.second.empty(); });
        guard.unlock();
        for (const auto& caller : callers) {
            // The size is read anew for each caller, as admit() adds to it. With a limit of 8, 7
            // subscribers and 3 callers, one gets in and two are closed.
            const bool isWelcome = isPublishing && subscribers_.size() < mostSubscribers;
            isWelcome ? admit(*caller) : caller->close();
        }
    });
}

// --- The loop's thread

void PeerConnection::admit(peer::RecvFlow& caller) {
    const uint32_t id = nextStream_++;
    subscribers_.emplace(id, Subscriber{.since = loop_->instance().now()});
    addFlows(id, [this, id](const peer::FlowSettings& settings) {
        // Looked up by number at each opening, since the stream may be gone by then; null then
        // means no flow.
        const StreamFlows* const flows = findFlows(id);
        return flows ? openAnswer(*flows, settings) : nullptr;
    }).takeOver(caller);
}

void PeerConnection::closeIdleSubscribers() {
    constexpr peer::Milliseconds kLongestSilence = 10'000;
    const peer::Milliseconds now = loop_->instance().now();
    std::vector<uint32_t> idle;
    for (const auto& [id, subscriber] : subscribers_) {
        if (!subscriber.publisher && now - subscriber.since > kLongestSilence) idle.push_back(id);
    }
    // Dropped after the walk, since dropping inside it could upset the map being walked.
    for (const uint32_t id : idle) dropStream(id);
}

void PeerConnection::obeySubscriber(uint32_t id, Subscriber& subscriber, const MediaMessage& message) {
    const std::optional<CommandHead> head = message.isCommand() ? readCommandHead(message) : std::nullopt;
    if (!head) return;
    if (head->name == "closeStream") subscriber.isPlaying = false;
    AmfDataReader values(head->values);
    // The markers are read in turn, left to right: play has to bring a null and then the name as a
    // string.
    if (head->name != "play" || values.readMarker() != Amf0Marker::kNull ||
        values.readMarker() != Amf0Marker::kString)
        return;
    const uint32_t publisher = findPublisher(values.readString());
    // Queued before isPlaying is set, so the answer stands ahead of the first copy. A failed play
    // also stops what was playing, but keeps the old publisher.
    tellStatus(subscriber, id, publisher ? "NetStream.Play.Start" : "NetStream.Play.StreamNotFound");
    subscriber.isPlaying = publisher != 0;
    if (publisher && subscriber.publisher != publisher) {
        if (subscriber.publisher) postEvent({Event::kClosed, subscriber.publisher});
        subscriber.publisher = publisher;
        postEvent({Event::kConnected, publisher});
    }
    pump();
}

uint32_t PeerConnection::findPublisher(std::string_view name) const {
    const std::lock_guard guard(peersLock_);
    for (const auto& [id, published] : publishers_) {
        if (!published.empty() && published == name) return id;
    }
    return 0;
}

void PeerConnection::postEvent(Event event) {
    const std::lock_guard guard(peersLock_);
    events_.push_back(event);
}

// True: it was for them alone. Data cannot be left out, so who takes none of them for long has to go.
bool PeerConnection::copyForSubscribers(const Unsent& published) {
    constexpr size_t kMostData = 4096;
    const uint32_t publisher = published.message.streamId;
    {
        const std::lock_guard guard(peersLock_);
        if (!publishers_.contains(publisher)) return false;
    }
    for (auto& [id, subscriber] : subscribers_) {
        if (!subscriber.isPlaying || subscriber.publisher != publisher) continue;
        if (subscriber.waiting.size() >= kMostData) {
            subscriber.isPlaying = false;
            // Posted, not done here, because subscribers_ is being walked. With isPlaying off, the
            // messages that follow pass this one by.
            loop_->instance().post([this, id = id] { dropStream(id); });
            continue;
        }
        Unsent copy = published;
        copy.message.streamId = id;
        enqueue(subscriber, std::move(copy));
    }
    return true;
}

// Who cannot follow misses sound and pictures, and goes on with a picture that stands by itself.
void PeerConnection::enqueue(Subscriber& subscriber, Unsent copy) {
    constexpr size_t kMostWaiting = 64;
    const MediaMessage& message = copy.message;
    // With 64 waiting, 10 of them data, the other 54 go and the new message becomes the eleventh,
    // unless it is a picture that is no key frame.
    if (subscriber.waiting.size() >= kMostWaiting) {
        std::erase_if(subscriber.waiting, [](const Unsent& each) {
            return StreamFlows::kindOf(each.message) != StreamFlows::kData;
        });
        subscriber.needsKeyFrame = true;
    }
    if (message.type == MediaMessage::kVideo && !message.payload.empty()) {
        const bool isKeyFrame = VideoFormat{message.payload[0]}.frameType() == VideoFormat::kKeyFrame;
        if (subscriber.needsKeyFrame && !isKeyFrame) return;
        subscriber.needsKeyFrame = false;
    }
    subscriber.waiting.push_back(std::move(copy));
}

void PeerConnection::tellStatus(Subscriber& subscriber, uint32_t id, const char* code) {
    AmfDataWriter command;
    command.writeStringValue("onStatus");
    command.writeNumberValue(0);
    command.writeMarker(Amf0Marker::kNull);
    command.writeMarker(Amf0Marker::kObject);
    command.writeString("level");
    command.writeStringValue(std::string_view(code).ends_with("NotFound") ? "error" : "status");
    command.writeString("code");
    command.writeStringValue(code);
    command.endObject();
    MediaMessage message{.type = MediaMessage::kCommand, .streamId = id, .payload = std::move(command.bytes)};
    subscriber.waiting.push_back({std::move(message), Clock::now()});
}

void PeerConnection::sayThatItEnds(uint32_t publisher) {
    for (auto& [id, subscriber] : subscribers_) {
        if (!subscriber.isPlaying || subscriber.publisher != publisher) continue;
        // It has to say play again to get more, even if the name comes back. Both messages below
        // go behind what still waits.
        subscriber.isPlaying = false;
        tellStatus(subscriber, id, "NetStream.Play.UnpublishNotify");
        BigEndianWriter event;
        event.writeU16(MediaMessage::kEnd);
        event.writeU32(id);
        MediaMessage message{
            .type = MediaMessage::kStreamEvent, .streamId = id, .payload = std::move(event.bytes)};
        subscriber.waiting.push_back({std::move(message), Clock::now()});
    }
    pump();
}
