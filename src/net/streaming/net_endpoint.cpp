#include "net/streaming/net_endpoint.h"

#include <algorithm>

#include "player/core/player.h"

bool NetStatus::isError() const {
    constexpr const char* kEndsOfErrors[] = {"Failed", "StreamNotFound", "BadName", "InvalidTime"};
    return std::ranges::any_of(kEndsOfErrors, [&](const char* end) { return code.ends_with(end); });
}

void NetEndpoint::post(NetStatus status) {
    events_.emplace_back(std::move(status));
    keepServed();
}

void NetEndpoint::post(MediaMessage data) {
    events_.emplace_back(std::move(data));
    keepServed();
}

void NetEndpoint::keepServed() {
    if (!isServed_) isServed_ = StreamingState::of(player).served.add(this);
}

// What handlers cause waits for the next frame.
void NetEndpoint::deliverEvents() {
    for (size_t left = events_.size(); left && !events_.empty() && !player.badContent; --left) {
        const std::variant<NetStatus, MediaMessage> event = std::move(events_.front());
        events_.pop_front();
        if (const auto* status = std::get_if<NetStatus>(&event)) {
            onStatus(*status);
        } else {
            const MediaMessage& data = std::get<MediaMessage>(event);
            BigEndianReader values(data.payload);
            if (data.type == MediaMessage::kAmf3Data) values.skip(1);
            onData(values.readRest());
        }
    }
}

StreamingState& StreamingState::of(Player& player) {
    if (!player.streaming) player.streaming = new StreamingState(player.gc);
    return *player.streaming;
}

StreamingState::~StreamingState() {
    for (NetEndpoint* endpoint : served) {
        endpoint->stop();
        endpoint->dropEvents();
        endpoint->isServed_ = false;
    }
}

void StreamingState::service() {
    for (uint32_t i = 0, count = served.size(); i < count; ++i) {
        NetEndpoint& endpoint = *served[i];
        endpoint.service();
        endpoint.deliverEvents();
    }
    for (uint32_t i = served.size(); i--;) {
        NetEndpoint& endpoint = *served[i];
        endpoint.isServed_ = endpoint.isBusy() || !endpoint.events_.empty();
        if (!endpoint.isServed_) served.removeAt(i);
    }
}

bool mayCallFromOutside(std::string_view lowerCaseName) {
    static constexpr std::string_view kReserved[] = {
        // Of connections and streams
        "connect", "close", "call", "addheader", "play", "play2", "publish", "pause", "resume", "seek",
        "attachaudio", "attachvideo", "attachcamera", "send", "setbuffertime", "addeventlistener",
        "removeeventlistener", "dispatchevent", "|rtmpsampleaccess",
        // Of every object
        "constructor", "__constructor__", "__proto__", "__resolve", "watch", "unwatch", "addproperty",
        "valueof", "tostring", "tolocalestring", "hasownproperty", "isprototypeof", "ispropertyenumerable",
        "propertyisenumerable", "setpropertyisenumerable"};
    return !lowerCaseName.empty() && !std::ranges::count(kReserved, lowerCaseName);
}
