#pragma once

#include <memory>

class Player;
class UrlRequest;

// Submits the request for content whose pixels or tags scripts may want. `checkPolicyFile`: not before the
// policy file of its site is there.
void submitContentRequest(Player& player, std::unique_ptr<UrlRequest> request, bool checkPolicyFile);

// Submits a request that may be for a page in the browser. No stream asks for that, so what a form could not
// send waits here for the server's permission, and is dropped without it. False: it cannot be asked for.
bool submitPageRequest(Player& player, std::unique_ptr<UrlRequest> request);
