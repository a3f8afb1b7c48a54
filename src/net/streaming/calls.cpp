/*
 * Passes the player's calls on to its streaming part, and does nothing while there is none.
 */
#include "net/streaming/net_endpoint.h"
#include "net/streaming/net_stream.h"
#include "player/calls/streaming.h"
#include "player/core/player.h"
#include "player/movie/movie.h"

void streaming_calls::service(Player& player) {
    if (player.streaming) player.streaming->service();
}

void streaming_calls::sendCalls(Player& player) {
    if (player.streaming) player.streaming->sendCalls();
}

void streaming_calls::collected(Player& player) {
    if (!player.streaming) return;
    for (NetEndpoint* each : player.streaming->served) {
        // Other kinds of endpoint are served too, and are passed over here.
        if (auto* const stream = dynamic_cast<NetStream*>(each)) stream->noteReach();
    }
}

void streaming_calls::reset(Player& player) {
    delete player.streaming;  // connections that end on the way still look for it
    // From here on the calls above find nothing to do.
    player.streaming = nullptr;
}
