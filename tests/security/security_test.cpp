/*
 * Checks the rules of access without playing a movie: contexts are made from bare addresses and
 * then asked about each other, about requests and about policy documents. The fixture's open()
 * turns a Movie into a context of the one SecurityManager, which remembers contexts by address, so
 * tests that reuse an address with another version have to reset the player first. Most of the
 * cases stand in tables whose rows name both sides and the expected answer. Grants are made on the
 * contexts themselves with allowDomain() and count in one direction.
 */
#include <gtest/gtest.h>

#include "foundation/player_globals.h"
#include "platform/shell/file_system.h"
#include "player/core/rights.h"
#include "security/load_request.h"
#include "security/navigation.h"
#include "security/policy_file.h"
#include "security/scoped_context.h"
#include "security/security_manager.h"
#include "security/settings.h"

namespace {

// What decides about a movie's rights here: its address, its version and, for files, whether it
// has chosen the network. Without an address it is the player's own movie.
struct Movie {
    const char* url;
    int version = 8;
    bool usesNetwork = false;
};

// The first two are both files and differ in usesNetwork, for which open() picks the other
// sandbox.
constexpr Movie kFile{"file:///a.zmv"}, kNetworked{"file:///n.zmv", 8, true},
    kRemote{"http://www.a.test/m.zmv"};

Url urlOf(const char* text) {
    Url url;
    url.set(text);
    return url;
}

class Security : public testing::Test {
  protected:
    Security() {
        globals.init(files);
        globals.getOptionFlags().set(1);
    }

    // Gives null where the manager refuses, as for an address that is already known with another
    // version. Callers that dereference the result rely on a fresh address or the same version.
    SecurityContext* open(const Movie& movie) {
        if (!movie.url) return manager.contextForOwnMovie();
        return manager.contextForMovie(urlOf(movie.url), movie.version, false,
                                       movie.usesNetwork ? manager.kNetworkSandbox : manager.kFileSandbox);
    }

    // The order matters: the player is built on globals, and manager refers to a part of the
    // player. They go in the opposite order.
    PlatformFileSystem files;
    PlayerGlobals globals;
    std::unique_ptr<Player> player{new Player(&globals)};
    SecurityManager& manager = *player->securityManager;
};

TEST_F(Security, WhoMayAccessWhom) {
    const Movie own{nullptr};  // the player's
    const struct {
        Movie a, b;
        const char* allowedByB;  // with "!" in front: insecure callers too
        bool there, back;
    } cases[] = {
        {kRemote, {"http://WWW.a.test:8080/other.zmv", 6}, nullptr, true, true},
        {kRemote, {"http://img.a.test/"}, nullptr, false, false},
        {{"http://www.a.test/", 6}, {"https://img.a.test/", 6}, nullptr, true, true},
        {{"http://www.a.test/", 6}, {"http://img.a.test/", 7}, nullptr, false, false},
        {{"http://a.test/", 5}, {"http://b.test/", 4}, nullptr, true, true},
        {{"http://a.test/", 5}, {"http://b.test/", 6}, nullptr, false, false},
        {kRemote, {"https://www.a.test/"}, nullptr, false, true},
        {kRemote, {"https://www.a.test/"}, "*", false, true},
        {kRemote, {"https://www.a.test/"}, "!www.a.test", true, true},
        {kRemote, {"http://b.test/"}, "www.a.test", true, false},
        {kRemote, {"http://b.test/", 7}, "http://www.a.test/any.zmv", true, false},
        {kRemote, {"http://b.test/"}, "a.test", false, false},
        {{"http://www.a.test/", 6}, {"http://b.test/", 6}, "!a.test", true, false},
        {{"http://www.a.test:x@evil.test/"}, {"http://www.a.test/"}, nullptr, false, false},
        {kFile, {"file:///elsewhere/b.zmv"}, nullptr, true, true},
        {kFile, kNetworked, "*", false, false},
        {kFile, kRemote, "*", false, false},
        {kRemote, kFile, "*", false, false},
        {{"file:///a.zmv", 5}, {"file:///n.zmv", 5, true}, "!*", false, false},
        {{"file:///a.zmv", 5}, {"http://a.test/", 5}, "!*", false, false},
        {kRemote, kNetworked, "www.a.test", true, false},
        {kNetworked, kRemote, "*", true, false},
        {kNetworked, kRemote, "localhost", false, false},
        {kRemote, own, "*", false, true},
        // Whoever answers for the host of the settings is not the player.
        {{"https://settings.zindo.invalid/support/vovadidevid/sys/"}, kRemote, nullptr, false, false},
        {{"https://settings.zindo.invalid/support/vovadidevid/sys/"}, own, "*", false, true},
    };
    for (const auto& [a, b, allowed, there, back] : cases) {
        player->reset();
        SecurityContext *first = open(a), *second = open(b);
        // The comparison adds 1 to the pointer when there is a mark: "!a.test" becomes "a.test"
        // with true, while "a.test" is passed as it is with false.
        if (allowed) second->allowDomain(allowed + (*allowed == '!'), *allowed == '!');
        EXPECT_EQ(first->canAccess(second), there) << a.url << " " << (b.url ? b.url : "own");
        EXPECT_EQ(second->canAccess(first), back) << a.url << " " << (b.url ? b.url : "own");
    }
}

TEST_F(Security, AUrlKeepsItsContext) {
    SecurityContext* movie = open(kRemote);
    EXPECT_EQ(open(kRemote), movie);
    // The address is taken with version 8, so asking with 7 gives nothing instead of a context
    // with the wrong rights. The same holds below for a file that suddenly wants the network.
    EXPECT_FALSE(open({kRemote.url, 7}));
    SecurityContext* local = open(kFile);
    EXPECT_FALSE(open({kFile.url, 8, true}));
    EXPECT_EQ(local->checkAccess(movie), AccessStatus::kDomainNotAllowed);

    // An image's does not become a movie's.
    SecurityContext* image = manager.contextForData(urlOf("http://b.test/x"));
    // The address is known as data already, and yet the movie gets a context of its own that may
    // hold more than data. The check after it shows that the image's context has stayed what it
    // was.
    EXPECT_FALSE(open({"http://b.test/x", 5})->dataOnly);
    EXPECT_EQ(movie->checkAccess(image), AccessStatus::kPolicyNotLoaded);
    image = manager.contextForData(urlOf("file:///picture.gif"));
    // The same picture is refused to the file that has chosen the network and open to the one that
    // reads files.
    EXPECT_EQ(open(kNetworked)->checkAccess(image), AccessStatus::kLocalTargetRefused);
    EXPECT_EQ(local->checkAccess(image), AccessStatus::kAllowed);

    // An imported movie has two addresses: the record, which lies under the importer's host, and
    // its real one from url().
    SecurityContext* imported =
        manager.contextForImportedMovie(*movie, urlOf("http://b.test/lib.zmv"), false);
    EXPECT_STREQ(imported->urlRecord().text.text(), "http://www.a.test/[[IMPORT]]/b.test/lib.zmv");
    EXPECT_STREQ(imported->url().text.text(), "http://b.test/lib.zmv");
    SecurityContext* dynamic = manager.contextForDynamicMovie(*movie, false, true);
    EXPECT_STREQ(dynamic->url().text.text(), kRemote.url);
    EXPECT_TRUE(imported->canAccess(dynamic));

    movie->setExactSettings(false);
    EXPECT_STREQ(movie->settingsDomain().text(), "a.test");
    // After a first choice and a use of the domain that follows from it, a second choice changes
    // nothing.
    movie->setExactSettings(true);
    EXPECT_FALSE(movie->exactSettings());
}

TEST_F(Security, BuiltInClassesWorkWithTheirCallersRights) {
    for (const int version : {6, 7}) {
        player->reset();
        SecurityContext* caller = open({kRemote.url, version});
        // A copy made from another movie of the same host and version stands for the built-in
        // classes. It is a different object from caller, so the comparisons below can tell which
        // of them is asking.
        SecurityContext* classes = manager.cloneContext(*open({"http://www.a.test/first.zmv", version}));
        CalleeRights running(*player, caller);
        {
            // CalleeRights holds until the end of its block. Entering the classes must leave the
            // asker alone, or a built-in function would act with its own rights instead of those
            // of the script that called it.
            CalleeRights call(*player, classes);
            EXPECT_EQ(player->rights.asker, caller);
        }
        // Nor does the context of an image become the asker, although it is the innermost one now.
        CalleeRights image(*player, manager.contextForData(urlOf("http://b.test/x")));
        EXPECT_EQ(player->rights.asker, caller);
    }
}

TEST_F(Security, WhatWorksForSeveralReachesWhatIsOpenToEach) {
    SecurityContext *page = open({"http://a.test/page.zmv"}), *guest = open({"http://b.test/ad.zmv"}),
                    *stranger = open({"http://c.test/c.zmv"}), *open1 = open({"http://d.test/open.zmv"}),
                    *half = open({"http://e.test/half.zmv"});
    open1->allowDomain("*", false);
    half->allowDomain("a.test", false);
    const DomainRecord& site = *page->domainRecord();

    // Two movies of one host need no joint context: the result is the page itself.
    EXPECT_EQ(manager.contextForWork(*open({"http://a.test/other.zmv"}), *page), page);
    SecurityContext* const both = manager.contextForWork(*guest, *page);
    // Another pair is asked for in between, so the next line shows that the first pair is found
    // again and not just the latest one.
    EXPECT_EQ(manager.contextForWork(*stranger, *page)->caller, page);
    EXPECT_EQ(manager.contextForWork(*guest, *page), both);
    // Whoever is in the pair already adds nothing to it.
    for (SecurityContext* const each : {page, guest}) EXPECT_EQ(manager.contextForWork(*each, *both), both);
    EXPECT_TRUE(both->asks(site) && page->asks(site) && !guest->asks(site));

    // The pair reaches what is open to both of its members: d.test has let in everybody, while
    // e.test has let in a.test alone and stays closed because of the guest. Not even the page is
    // open to it, since the guest may not reach the page. Either member may reach the pair.
    const struct {
        SecurityContext* other;
        bool there, back;
    } cases[] = {{page, false, true},  {guest, false, true},     {open1, true, false},
                 {half, false, false}, {stranger, false, false}, {both, true, true}};
    for (const auto& [other, there, back] : cases) {
        EXPECT_EQ(both->canAccess(other), there) << other->url().text.text();
        EXPECT_EQ(other->canAccess(both), back) << other->url().text.text();
        EXPECT_FALSE(both->isTrustedBy(*other));
    }
    // Once the two have let each other in, nothing separates them any more, and the pair reaches
    // both.
    page->allowDomain("b.test", false);
    guest->allowDomain("a.test", false);
    EXPECT_TRUE(both->canAccess(page) && both->canAccess(guest) && both->isTrustedBy(*page));

    // Neither files nor the network are open to a reader of files and a movie of a site together.
    using enum AccessStatus;
    // Taken singly, the file could read the first address and the page could load the second.
    // Together they could carry what is read to the site, so both are refused.
    SecurityContext* const mixed = manager.contextForWork(*open(kFile), *page);
    EXPECT_NE(checkUrlNavigation("file:///x", *mixed, *player, NavigationKind::kData), kAllowed);
    EXPECT_NE(checkUrlNavigation("http://a.test/x", *mixed, *player, NavigationKind::kData), kAllowed);
}

TEST_F(Security, WhereRequestsMayGo) {
    using enum AccessStatus;
    using enum NavigationKind;
    // The kind counts as much as the address: "javascript:x" is allowed for kWindow and is
    // kBrowserScripting for kData. In a mailto address the names of the parameters are what
    // counts, in either case of letters and after decoding: "%61ttachment" is "attachment" and is
    // refused, while the word "attached" in a body is harmless text. What stands before a colon is
    // a protocol unless a question mark comes first, so "a_b:c" is forbidden and "page?a_b:c" is a
    // relative address.
    const struct {
        Movie from;
        const char* url;
        NavigationKind kind;
        AccessStatus status;
    } cases[] = {
        {kFile, "data.txt", kData, kAllowed},
        {kFile, "HTTP://a.test/", kWindow, kNetworkRefused},
        {kFile, "http:///a.test/", kWindow, kForbiddenProtocol},
        {kFile, "telnet:a.test", kWindow, kNetworkRefused},
        {kNetworked, "telnet:a.test", kWindow, kAllowed},
        {kRemote, "next.html", kWindow, kAllowed},
        {kRemote, "//b.test/", kWindow, kAllowed},
        {kRemote, "FTP://b.test/", kWindow, kAllowed},
        {kRemote, "mailto:a@b.test?subject=x&body=Look; attached are 2=2", kWindow, kAllowed},
        {kRemote, "mailto:a@b.test?subject=x&Attach=/etc/passwd", kWindow, kForbiddenProtocol},
        {kRemote, "mailto:a@b.test?%61ttachment=/etc/passwd", kWindow, kForbiddenProtocol},
        {kRemote, "mailto:a@b.test?body=x',attachment='/etc/passwd", kWindow, kForbiddenProtocol},
        {kFile, "mailto:a@b.test?attach=/etc/passwd", kWindow, kForbiddenProtocol},
        {kNetworked, "mailto:a@b.test?subject=x&amp;insert=/etc/passwd", kWindow, kForbiddenProtocol},
        {kRemote, "telnet:a.test", kWindow, kForbiddenProtocol},
        {kRemote, "data:text/html,<script>", kWindow, kForbiddenProtocol},
        {kRemote, "view-source:http://b.test/", kWindow, kForbiddenProtocol},
        {kRemote, "view-source:file:///etc/passwd", kWindow, kForbiddenProtocol},
        {kRemote, "about:config", kWindow, kForbiddenProtocol},
        {kRemote, "ssh://-oProxyCommand=x", kWindow, kForbiddenProtocol},
        {kRemote, "rtmp://b.test/x", kWindow, kForbiddenProtocol},
        {kRemote, "javascript:x", kWindow, kAllowed},  // no page is there to run it
        {kRemote, "a_b:c", kWindow, kForbiddenProtocol},
        {kRemote, "page?a_b:c", kWindow, kAllowed},
        {kRemote, "javascript:x", kData, kBrowserScripting},
        {kRemote, "http://b.test:25/", kMovie, kForbiddenPort},
        {kRemote, "ftp://b.test:21/", kMovie, kAllowed},
        {kRemote, "file:///etc/passwd", kMovie, kLocalTargetRefused},
        {kRemote, "file:/etc/passwd", kWindow, kLocalTargetRefused},
        {kNetworked, "image.png", kMovie, kAllowed},
        {kNetworked, "data.txt", kData, kLocalTargetRefused},
    };
    // No reset is needed here: the rows use three movies that keep their versions, so open() finds
    // the same contexts again.
    for (const auto& [from, url, kind, status] : cases) {
        // The asking movie is also the one that the player has open, so relative addresses such as
        // "next.html" have one possible base.
        player->url.set(from.url);
        EXPECT_EQ(checkUrlNavigation(url, *open(from), *player, kind), status) << from.url << " " << url;
    }
    EXPECT_TRUE(checkScriptAccess(*player, open(kRemote)));
    EXPECT_FALSE(checkScriptAccess(*player, open(kFile)));
}

// Writes down its answer as a plus or a minus. The check takes ownership of a request, so the test
// cannot ask it afterwards and hands it a string to write to instead. One that still waits has
// written nothing.
class NotedRequest final : public LoadRequest {
  public:
    NotedRequest(Player& player, SecurityContext& context, const char* url, std::string& notes)
        : LoadRequest(player, context, url), notes_(notes) {}
    void onResolved(bool allowed) override { notes_ += allowed ? '+' : '-'; }

  private:
    std::string& notes_;
};

TEST_F(Security, OldMoviesMayAskForTheirNeighbours) {
    std::string notes;
    SecurityContext *old = open({kRemote.url, 6}), *other = open({"http://www.b.test/", 6});
    auto ask = [&](SecurityContext* context, const char* url) {
        checkLegacyDomainMatch(std::make_unique<NotedRequest>(*player, *context, url, notes));
    };
    ask(other, "http://img.b.test/");  // waits until the user answers in the settings panel
    // As if the user had the question for a.test before him: requests that depend on the answer
    // wait for it.
    old->domainRecord()->legacyMatchingAnswer = DomainRecord::kAsking;
    ask(old, "http://img.a.test/");
    ask(old, "https://www.a.test/");
    ask(old, "http://img.b.test/");
    ask(open({"http://www.a.test/new.zmv", 7}), "http://img.a.test/");
    // The two for hosts of a.test are waiting. Refused at once are the one for another domain and
    // the one of a movie of version 7, for which the old rule does not exist.
    EXPECT_EQ(notes, "--");
    // The answer releases the two that wait, and the request after it is allowed directly, which
    // makes three plus signs. What the other domain has asked for still has no answer, as the
    // decision belongs to one domain.
    old->domainRecord()->decide(true);
    ask(old, "http://img.a.test/");
    EXPECT_EQ(notes, "--+++");
}

TEST_F(Security, WhatAPolicyDocumentGrants) {
    auto in = [](const char* content) {
        return std::string("<cross-domain-policy>").append(content).append("</cross-domain-policy>");
    };
    const std::string all = in("<allow-access-from domain='*'/>");
    // kInvalid means that parse() fails. With kRefuses the document is read but lets this asker in
    // nowhere.
    enum Result { kInvalid, kRefuses, kGrants };
    const struct {
        std::string text;
        Result result;
        const char* url = "http://b.test/crossdomain.xml";
        int filePort = 0, wantedPort = 0;
    } cases[] = {
        {"<cross-domain-policy/>", kRefuses},
        {"\xEF\xBB\xBF\n<?xml version='1.0'?><!DOCTYPE x><!-- c -->" + all, kGrants},
        {"GIF89a" + all, kInvalid},
        {"<html>" + all, kInvalid},
        {all + "<more/>", kInvalid},
        {all.substr(0, all.size() - 3), kInvalid},
        {in("<!DOCTYPE x><allow-access-from domain='*'/>"), kInvalid},
        {in("text<allow-access-from domain='*'/>"), kInvalid},
        {in("<site-control/><site-control/>"), kInvalid},
        {in("<a><b></a></b>"), kInvalid},
        {in("<allow-access-from domain='*'>"), kInvalid},
        {in("<a>t<allow-access-from domain='*'/></a>"), kRefuses},
        {in("<allow-access-from/><allow-access-from domain='WWW.A.test'><a>t</a></allow-access-from>"),
         kGrants},
        {in("<allow-access-from domain='*.www.a.test'/>"), kGrants},
        {in("<allow-access-from domain='*.ww.a.test'/><allow-access-from domain='a.test'/>"), kRefuses},
        {in("<allow-access-from domain='*' secure='true'/>"), kGrants},
        {all, kRefuses, "https://b.test/crossdomain.xml"},
        {in("<allow-access-from domain='*' secure='False'/>"), kGrants, "https://b.test/crossdomain.xml"},
        {all, kRefuses, "", 843, 80},
        {in("<allow-access-from domain='*' to-ports='80,1000-2000'/>"), kGrants, "", 843, 80},
        {in("<allow-access-from domain='*' to-ports='80,1000-2000'/>"), kGrants, "", 1200, 1024},
        {in("<allow-access-from domain='*' to-ports='80,1000-2000'/>"), kRefuses, "", 1200, 1000},
        {in("<allow-access-from domain='*' to-ports='*'/>"), kRefuses, "", 1200, 80},
        {in("<allow-access-from domain='*' to-ports='4294967376'/>"), kRefuses, "", 843, 80},
        {in("<allow-access-from domain='*' to-ports='80,x'/>"), kRefuses, "", 843, 80},
    };
    for (const auto& [text, result, url, filePort, wantedPort] : cases) {
        const std::unique_ptr<PolicyFile> file(
            new PolicyFile(*player, *manager.domainRecordForHost("b.test"), url));
        file->port = filePort;
        EXPECT_EQ(file->parse(text.c_str()), result != kInvalid) << text;
        // Asked after a failed parse, too: a damaged document must grant nothing, even if a good
        // rule stood before the damage.
        EXPECT_EQ(file->grantsAccess(PolicyFile::kAccess, {"www.a.test", true}, {}, wantedPort),
                  result == kGrants)
            << text;
    }
}

}  // namespace
