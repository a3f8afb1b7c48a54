#pragma once

// What a page around the player could restrict, and what the user is told of refusals. They outlast the
// movies.
struct Permissions {
    enum Networking {
        kAllNetworking,
        kInternalNetworking,
        kNoNetworking
    } allowNetworkingMode = kAllNetworking;
    bool allowScriptAccess = true;
    bool reportSandboxViolations = true;
    bool allowTrustPrompt = true;
    bool allowFirstPage = true;  // of the movie in the window; the user need not act for it
};
