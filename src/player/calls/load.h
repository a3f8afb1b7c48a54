#pragma once

#include <memory>

class Player;
class UrlRequest;

// What the stage asks of files and the network; net/io/calls.cpp answers.
namespace load_calls {

// Begins to feed the request's LoadTarget. A file has been read when it returns.
void start(Player& player, std::unique_ptr<UrlRequest> request);

}  // namespace load_calls
