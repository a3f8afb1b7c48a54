/*
 * Feeds each input, as the events of a shared object message, to a movie that is made once and
 * whose handlers change the object while they run.
 */
#include <algorithm>

#include "tests/net/streaming/fuzz/connected_movie.h"

// The events of a message for a shared object whose use the server has accepted.
static void take(const uint8_t* data, size_t size) {
    static ConnectedMovie& movie = *new ConnectedMovie(R"(
        nc.connect("rtmp://127.0.0.1:3/a");
        _root.so = SharedObject.getRemote("s", nc.uri);
        so.onSync = function(list) { so.data.mine = {list: list}; delete so.data.a; };
        so.onStatus = so.a = function(value) { so.data.b = value; };
        if (!so.connect(nc)) trace("none");)");
    // Without the link no input would reach the object's handlers.
    if (movie.trace() == "none ") std::abort();
    AmfDataWriter message;
    message.writeString("s");
    for (int i = 0; i < 3; ++i) message.writeU32(0);
    message.writeU8(11);  // the use is accepted
    // No bytes belong to this event, so the input begins with the head of the next one.
    message.writeU32(0);
    message.writeBytes({data, size});
    SharedObjectLink::apply(*movie.connection,
                            {.type = MediaMessage::kSharedObject, .payload = message.bytes});
    SharedObjectLink::service(*movie.connection);
    movie.tidy();
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    runOnScriptThread([=] { take(data, size); });
    return 0;
}
