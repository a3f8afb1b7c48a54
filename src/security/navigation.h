#pragma once

#include "security/context.h"

// Where a movie may send a request at all. Whether it may read the answer is load_request.h's matter.

enum class NavigationKind {
    kOther = 0,
    kData = 1,
    kMovie = 2,
    kMedia = 3,
    kWindow = 5
};  // images are kMovie

// `url` as the script gave it. A refusal is reported. What cannot be loaded at all passes, and fails later.
AccessStatus checkUrlNavigation(const char* url, SecurityContext& context, Player& player,
                                NavigationKind kind);

// What the browser does with an address that it may be given.
enum class Page;
Page pageOf(const char* url);

// May the code call out to what surrounds the player?
bool checkScriptAccess(Player& player, SecurityContext* context);
