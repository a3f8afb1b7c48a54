#pragma once

#include <string>

// What scripts may know of a stream's way to a peer, or of the connection's to its server.
struct PeerFigures {
    std::string farId, nearNonce, farNonce;  // in hexadecimal
    double soundLossRate = 0, roundTripMs = 0;
};
