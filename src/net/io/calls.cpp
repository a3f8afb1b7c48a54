#include "net/io/url_stream.h"
#include "player/calls/load.h"

void load_calls::start(Player& player, std::unique_ptr<UrlRequest> request) {
    UrlStream::start(player, std::move(request));
}
