#pragma once

#include <memory>

class Player;
class UrlRequest;

// Submits the request for content whose pixels or tags scripts may want. `checkPolicyFile`: not before the
// policy file of its site is there.
void submitContentRequest(Player& player, std::unique_ptr<UrlRequest> request, bool checkPolicyFile);
