/*
 * Collects what happens to connections and streams and tells their scripts later. post() appends
 * an event and puts the endpoint on the player's served list. StreamingState::service() lets each
 * listed endpoint work, delivers its events, and takes it off the list once it is neither busy nor
 * has events left. Channels being shut down wait in `closing` until their threads have stopped.
 */
#include "net/streaming/net_endpoint.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "foundation/clock.h"
#include "net/amf/stream.h"
#include "net/rtmp/rtmp_channel.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/movie/movie.h"

bool NetStatus::isError() const {
    constexpr const char* kEndsOfErrors[] = {"Failed", "StreamNotFound", "BadName", "InvalidTime"};
    // An explicit rule wins. Otherwise the ending decides: "NetConnection.Connect.Failed" is an
    // error, "NetConnection.Connect.Closed" a status.
    if (rule != Level::kByCode) return rule == Level::kError;
    return std::ranges::any_of(kEndsOfErrors, [&](const char* end) { return code.ends_with(end); });
}

void NetEndpoint::post(NetStatus status) {
    events_.emplace_back(std::move(status));
    keepServed();
}

void NetEndpoint::post(MediaMessage message) {
    events_.emplace_back(std::move(message));
    keepServed();
}

void NetEndpoint::dropMessages() {
    std::erase_if(events_, [](const auto& event) { return std::holds_alternative<MediaMessage>(event); });
}

void NetEndpoint::keepServed() {
    // The flag keeps an endpoint from being listed twice.
    if (!isServed_) isServed_ = StreamingState::of(player).served.add(this);
}

void NetEndpoint::movieStopped() {
    stop();
    // Comes second, as stop() may itself post statuses.
    dropEvents();
}

// What handlers cause waits for the next frame.
void NetEndpoint::deliverEvents() {
    // Counts only the events present at the start. The list can still run empty sooner, because a
    // handler may close the endpoint and so clear it.
    for (size_t left = events_.size(); left && !events_.empty() && !player.playback.badContent; --left) {
        // Moved out first, so that the event outlives such a clearing while its handler runs.
        const std::variant<NetStatus, MediaMessage> event = std::move(events_.front());
        events_.pop_front();
        if (const auto* status = std::get_if<NetStatus>(&event)) {
            onStatus(*status);
        } else {
            const MediaMessage& message = std::get<MediaMessage>(event);
            message.isData()           ? deliverData(message)
            : message.isSharedObject() ? onSharedObject(message)
                                       : deliverCommand(message);
        }
    }
}

void NetEndpoint::deliverData(const MediaMessage& message) {
    AmfDataReader reader(message.values());
    if (reader.readMarker() != Amf0Marker::kString) return;
    const std::string_view name = reader.readString();
    callClient({name, reader.readRest()});
}

void NetEndpoint::deliverCommand(const MediaMessage& message) {
    const std::optional<CommandHead> head = readCommandHead(message);
    if (!head) return;
    if (head->name == "onStatus") return onServerStatus(head->values);
    if (head->name == "_result" || head->name == "_error") {
        return onAnswer(head->number, head->name == "_error", head->values);
    }
    // The value before the arguments is always null; another one would be of a protocol that we do not know.
    const bool isKnown = !head->values.empty() && Amf0Marker(head->values[0]) == Amf0Marker::kNull;
    CallResult result;
    if (isKnown) result = callClient({head->name, head->values.subspan(1)});
    // Number 0 asks for no answer. Otherwise an empty result, from a missing method or an unknown
    // form, goes back as an error.
    if (head->number > 0) sendAnswer(head->number, result);
}

StreamingState& StreamingState::of(Player& player) {
    if (!player.streaming) player.streaming = new StreamingState(player.gc);
    return *player.streaming;
}

StreamingState::~StreamingState() {
    for (uint32_t i = 0; i < served.size(); ++i) served[i]->stop();  // may bring others in
    for (NetEndpoint* endpoint : served) {
        endpoint->dropEvents();
        endpoint->isServed_ = false;
    }
    // The only place that waits for them. A thread that is stuck keeps its channel and nothing else.
    constexpr int kStepMs = 20, kMostMs = 3000;
    // The channels share one allowance: two of them give 6000 ms, or 300 steps of 20 ms.
    int left = kMostMs * int(closing.size());
    for (finishChannels(); !closing.empty() && left > 0; left -= kStepMs) {
        std::this_thread::sleep_for(std::chrono::milliseconds(kStepMs));
        finishChannels();
    }
}

void StreamingState::finishChannels() {
    for (const auto& channel : closing) channel->closeInTime();
    std::erase_if(closing, [](const auto& channel) { return channel->threadsStopped(); });
}

// One that has fallen behind catches up, as far as the frame's time lets it.
void StreamingState::service() {
    const Moment start = Moment::now();
    // With the count fixed, endpoints that join during the pass wait for the next one.
    for (uint32_t i = 0, count = served.size(); i < count; ++i) {
        NetEndpoint& endpoint = *served[i];
        const Player& player = endpoint.player;
        // All endpoints share `start`, so one that catches up uses the time of those after it, yet
        // each gets at least one round.
        do {
            endpoint.service();
            endpoint.deliverEvents();
        } while (endpoint.isBehind() && !player.playback.badContent &&
                 double(millisecondsSince(start)) < player.rootMovie->framePeriod);
    }
    for (uint32_t i = served.size(); i--;) {
        NetEndpoint& endpoint = *served[i];
        // Events that handlers have just posted keep the endpoint listed. Clearing the flag lets
        // keepServed() add it again later.
        endpoint.isServed_ = endpoint.isBusy() || !endpoint.events_.empty();
        if (!endpoint.isServed_) served.removeAt(i);
    }
    finishChannels();
}

void StreamingState::sendCalls() {
    for (uint32_t i = 0; i < served.size(); ++i) served[i]->sendCalls();
}
