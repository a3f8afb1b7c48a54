/*
 * Feeds each input as a gateway's reply to one movie that made nine calls at its start, working on
 * the script thread.
 */
#include "net/streaming/remoting_http_channel.h"
#include "tests/net/streaming/fuzz/connected_movie.h"

// A gateway's reply, to a connection with calls that wait.
static void take(const uint8_t* data, size_t size) {
    // Made once and never deleted, so later inputs meet what earlier ones left.
    static ConnectedMovie& movie = *new ConnectedMovie(R"(
        nc.connect("http://127.0.0.1:3/");
        nc.onStatus = nc.a = function() {};
        for (var i = 0; i < 9; i++) nc.call("x", {onResult: function(r) { r.x = r; }, onStatus: function() {}});)");
    readRemotingReply(*movie.connection, {data, size});
    movie.tidy();
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    runOnScriptThread([=] { take(data, size); });
    return 0;
}
