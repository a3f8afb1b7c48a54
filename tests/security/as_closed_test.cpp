/*
 * Checks isAsClosedAs against canAccess by random trial. Each round opens three movies in a new
 * player, lets random guests into them, and asks whether the first is as closed as the second. If
 * so, a user from each site and version that may access the first must be able to access the
 * second too. Rounds where the answer is no prove nothing and are skipped.
 */
#include "security/as_closed.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

#include "foundation/player_globals.h"
#include "platform/shell/file_system.h"
#include "security/scoped_context.h"
#include "security/security_manager.h"

namespace {

// Random movies of some sites let each other in, and everybody tries.
TEST(AsClosed, IsAMovieThatNobodyUsesWhoMayNotUseTheOther) {
    const char* const kSites[] = {"http://www.a.test/",   "http://img.a.test/", "http://b.test/",
                                  "https://www.a.test/",  "https://b.test/",    "file:///with_files/",
                                  "file:///with_network/"};
    const char* const kGuests[] = {"*", "www.a.test", "img.a.test", "b.test", "c.test"};
    // The fixed seed repeats the same draws on each run, so a failing round can be reproduced.
    std::mt19937 random(1);
    const auto below = [&](size_t count) { return random() % count; };
    PlatformFileSystem files;
    PlayerGlobals globals;
    globals.init(files);
    int closed = 0;
    for (int round = 0; round < 1000; ++round) {
        const std::unique_ptr<Player> player(new Player(&globals));
        const ScopedSecurityWarnings quiet(*player, false);
        const ScopedTrustPrompts unasked(*player, false);
        std::string what;
        const auto open = [&](const std::string& site, int version) {
            Url url;
            // The text in what grows with each call, so its length gives every movie of a round
            // its own file name.
            url.set((site + std::to_string(what.size()) + ".zmv").c_str());
            what += site + " " + std::to_string(version) + " ";
            return player->securityManager->contextForMovie(url, version, false,
                                                            site.ends_with("network/")
                                                                ? SecurityManager::kNetworkSandbox
                                                                : SecurityManager::kFileSandbox);
        };
        SecurityContext* movies[3];  // the third shares what old movies of its site let in
        for (SecurityContext*& movie : movies) {
            // The product is 0 in 4 of 7 draws on average, so movies often share the first site.
            movie = open(kSites[below(2) * below(std::size(kSites))], int(5 + below(5)));
            for (size_t count = below(3); count; --count) {
                const char* const guest = kGuests[below(std::size(kGuests))];
                const bool insecure = below(3) == 0;
                movie->allowDomain(guest, insecure);
                what += std::string(insecure ? "+!" : "+") + guest + " ";
            }
        }
        if (!isAsClosedAs(*movies[0], *movies[1])) continue;
        ++closed;
        for (const char* site : kSites) {
            for (int version = 5; version <= 9; ++version) {
                SecurityContext* const user = open(site, version);
                // An implication: a user whom the first movie refuses passes whatever the second
                // says.
                EXPECT_TRUE(!user->canAccess(movies[0]) || user->canAccess(movies[1])) << what;
            }
        }
    }
    // Without this, the test would pass even if isAsClosedAs returned false every time.
    EXPECT_GT(closed, 100);
}

}  // namespace
