#include "foundation/host_name.h"

#include <curl/curl.h>
#include <gtest/gtest.h>
#include <netinet/in.h>

#include <random>

#include "foundation/strings/char_buffer.h"

namespace {

// Host and path that the transfer library finds in a URL, "!" when it refuses the URL.
std::string placeOfTransfer(const std::string& url) {
    CURLU* handle = curl_url();
    char *host = nullptr, *path = nullptr;
    std::string result = "!";
    if (curl_url_set(handle, CURLUPART_URL, url.c_str(), CURLU_NON_SUPPORT_SCHEME) == CURLUE_OK &&
        curl_url_get(handle, CURLUPART_HOST, &host, 0) == CURLUE_OK &&
        curl_url_get(handle, CURLUPART_PATH, &path, 0) == CURLUE_OK) {
        result = std::string(host) + " " + path;
    }
    curl_free(host);
    curl_free(path);
    curl_url_cleanup(handle);
    return result;
}

TEST(SplitUrl, FindsThePiecesThatATransferUses) {
    struct Case {
        const char *url, *host;  // null: refused
        int32_t port;
        const char* path;
        const char* joined;
    };
    const Case cases[] = {
        {"http://h.test/m.zmv", "h.test", -1, "/m.zmv", "http://h.test/m.zmv"},
        {"HTTPS://H.test:8443?q=/../#f", "H.test", 8443, "/", "https://H.test:8443/?q=/../#f"},
        {"http://good.test:x@evil.test/m.zmv", "evil.test", -1, "/m.zmv",
         "http://good.test:x@evil.test/m.zmv"},
        {"http://a@good.test@evil.test/", "evil.test", -1, "/", "http://a%40good.test@evil.test/"},
        {"http://lan?.evil.test/", "lan", -1, "/", "http://lan/?.evil.test/"},
        {"http://lan#@evil.test/", "lan", -1, "/", "http://lan/#@evil.test/"},
        {"http://010.1.2.3/m", "10.1.2.3", -1, "/m", "http://10.1.2.3/m"},
        {"http://[2001:DB8::1]:81/", "[2001:db8:0:0:0:0:0:1]", 81, "/", "http://[2001:db8:0:0:0:0:0:1]:81/"},
        {"http://h.test/pub/%2E%2e/./secret", "h.test", -1, "/secret", "http://h.test/secret"},
        {"http://h.test/../../a/b/..", "h.test", -1, "/a/", "http://h.test/a/"},
        {"http://h.test:/a//../b", "h.test", -1, "/a/b", "http://h.test/a/b"},
        {"http://h.test:4294967376/", "h.test", 65536, "/", "http://h.test:65536/"},
        {"http:///evil.test/m.zmv", nullptr, 0, "", ""},
        {"http://good.test\\@evil.test/", nullptr, 0, "", ""},
        {"http://evil.test\\.good.test/", nullptr, 0, "", ""},
        {"http://l%61n/", nullptr, 0, "", ""},
        {"http://10.0.1/", nullptr, 0, "", ""},
        {"http://0x7f.1/", nullptr, 0, "", ""},
        {"http://127.0.0.0x1/", nullptr, 0, "", ""},
        {"http://2130706433/", nullptr, 0, "", ""},
        {"http://1.2.3.4./", nullptr, 0, "", ""},
        {"http://256.1.1.1/", nullptr, 0, "", ""},
        {"http://[::1/", nullptr, 0, "", ""},
        {"http://[::1].evil.test/", nullptr, 0, "", ""},
        {"http://h.test:80x/", nullptr, 0, "", ""},
        {"http:/h.test/", nullptr, 0, "", ""},
        {"movies/a://b", nullptr, 0, "", ""},
        {"", nullptr, 0, "", ""},
    };
    for (const Case& c : cases) {
        UrlParts parts;
        ASSERT_EQ(splitUrl(c.url, parts), c.host != nullptr) << c.url;
        EXPECT_EQ(parts.host, c.host ? c.host : "") << c.url;
        if (c.host) {
            EXPECT_EQ(parts.port, c.port) << c.url;
            EXPECT_EQ(parts.path, c.path) << c.url;
            EXPECT_EQ(parts.joined(), c.joined) << c.url;
        }
    }
}

// Whatever a movie writes: the host that was checked is the host that is asked, or the URL is refused.
TEST(SplitUrl, NoTextSendsATransferElsewhere) {
    const char* pieces[] = {
        "@",   ":",         "/",         "?",   "#",    "\\", "[",   "]",        "%",        "%2e",
        "%2f", "%40",       ".",         "..",  "//",   "::", ":80", "0",        "1",        "7f",
        "0x",  "good.test", "evil.test", "a",   " ",    "\t", "-",   "\xC3\xBC", "10.0.0.1", "[::1]",
        "x:y", "&",         ";",         "%00", "\x7F", "*",  "'",   "_"};
    std::mt19937 random(1);
    int accepted = 0;
    for (int round = 0; round < 200000; round++) {
        std::string url = round % 2 ? "http://" : "ftp://";
        for (int i = random() % 7; i >= 0; i--) {
            url += pieces[random() % std::size(pieces)];
        }
        UrlParts parts;
        if (splitUrl(url.c_str(), parts)) {
            std::string place = placeOfTransfer(parts.joined());
            accepted += place != "!";
            ASSERT_TRUE(place == parts.host + " " + parts.path || place == "!")
                << url << " was checked as " << parts.host << " " << parts.path << " and goes to " << place;
            UrlParts again;
            ASSERT_TRUE(splitUrl(parts.joined().c_str(), again)) << url;
            ASSERT_EQ(again.joined(), parts.joined()) << url;
        }
    }
    EXPECT_GT(accepted, 20000);
}

TEST(SplitUrl, LogsHoldNoUsers) {
    const char* const cases[][2] = {
        {"http://me:secret@h.test:80/a@b?c@d", "http://h.test:80/a@b?c@d"},
        {"ssh://me:s@cret@h test", "ssh://h test"},
        {"http://h.test/a@b", "http://h.test/a@b"},
        {"http://h.test?a@b", "http://h.test?a@b"},
        {"http://h.test or me@h.test", "http://h.test or me@h.test"},
        {"mailto:me@h.test", "mailto:me@h.test"},
        {"http://h.test cannot load http://me:s@cret@h.test/a@b.\n\"ftp://me@h\"",
         "http://h.test cannot load http://h.test/a@b.\n\"ftp://h\""},
        {"http://", "http://"},
        {"@", "@"},
        {"", ""},
    };
    for (const auto& [text, shown] : cases) EXPECT_EQ(withoutUsers(text), shown);
}

TEST(IpAddress, HasOneSpelling) {
    struct Case {
        const char* text;
        bool bracketed;
        const char* canonical;  // null: no address
    };
    const Case cases[] = {
        {"1.2.3.4", false, "1.2.3.4"},
        {"1.2.3.4", true, "1.2.3.4"},
        {"010.1.1.001", false, "10.1.1.1"},
        {"[1.2.3.4]", true, nullptr},
        {"1.2.3", false, nullptr},
        {"1.2.3.4.5", false, nullptr},
        {"256.1.1.1", false, nullptr},
        {"1..2.3", false, nullptr},
        {"1.2.3.4 ", false, nullptr},
        {"", false, nullptr},
        {"::", false, "[::]"},
        {"[::]", true, "[::]"},
        {"[::]", false, nullptr},
        {"::", true, nullptr},
        {"0:0:0:0:0:0:0:1", false, "[::1]"},
        {"2001:DB8::1", false, "[2001:db8:0:0:0:0:0:1]"},
        {"1:2:3:4:5:6:7::", false, "[1:2:3:4:5:6:7:0]"},
        {"::ffff:1.2.3.4", false, "[::ffff:1.2.3.4]"},
        {"::102:304", false, "[::1.2.3.4]"},
        {"1:2:3:4:5:6:1.2.3.4", false, "[1:2:3:4:5:6:102:304]"},
        {"1:2:3:4:5:6:7:1.2.3.4", false, nullptr},
        {"1.2.3.4::", false, nullptr},
        {"::1.2.3.4:5", false, nullptr},
        {"1:2:3:4:5:6:7:8:9", false, nullptr},
        {"1:2:3:4::5:6:7:8", false, nullptr},
        {"1::2::3", false, nullptr},
        {"12345::", false, nullptr},
        {":::1", false, nullptr},
        {"1:", false, nullptr},
        {"::1:", false, nullptr},
        {"fe80::1%eth0", false, nullptr},
    };
    for (const Case& c : cases) {
        IpAddress address;
        ASSERT_EQ(address.parse(c.text, c.bracketed), c.canonical != nullptr) << c.text;
        EXPECT_EQ(address.toString(), c.canonical ? c.canonical : "") << c.text;
        if (!c.canonical) {
            EXPECT_EQ(address, IpAddress()) << c.text;
        }
    }
}

TEST(IpAddress, KnowsLocalRanges) {
    struct Case {
        const char* text;
        bool loopback, linkLocal, isPrivate;
    };
    const Case cases[] = {
        {"127.0.0.1", true, false, false},    {"127.0.0.2", false, false, false},
        {"::1", true, false, false},          {"169.254.9.9", false, true, true},
        {"febf::1", false, true, true},       {"fec0::1", false, false, true},
        {"10.1.1.1", false, false, true},     {"172.31.0.1", false, false, true},
        {"172.32.0.1", false, false, false},  {"192.168.0.1", false, false, true},
        {"192.169.0.1", false, false, false}, {"a00::1", false, false, false},
    };
    for (const Case& c : cases) {
        IpAddress address;
        ASSERT_TRUE(address.parse(c.text, false)) << c.text;
        EXPECT_EQ(address.isLoopback(), c.loopback) << c.text;
        EXPECT_EQ(address.isLinkLocal(), c.linkLocal) << c.text;
        EXPECT_EQ(address.isPrivate(), c.isPrivate) << c.text;
    }
    sockaddr_in6 socketAddress{};
    socketAddress.sin6_family = AF_INET6;
    socketAddress.sin6_addr = IN6ADDR_LOOPBACK_INIT;
    IpAddress address;
    EXPECT_TRUE(address.fromSocketAddress(reinterpret_cast<sockaddr*>(&socketAddress)));
    EXPECT_EQ(address.toString(), "[::1]");
    socketAddress.sin6_family = AF_UNIX;
    EXPECT_FALSE(address.fromSocketAddress(reinterpret_cast<sockaddr*>(&socketAddress)));
}

TEST(HostName, CanonicalHostsAndAllowedDomains) {
    const char* urls[][2] = {
        {"http://010.1.1.1:81/a/../b?c", "http://10.1.1.1:81/a/../b?c"},
        {"xmlsocket://[2001:DB8::1]:70000/x", "xmlsocket://[2001:db8:0:0:0:0:0:1]/x"},
        {"http://h.test:81/", nullptr},
        {"rtmp://010.1.1.1/", nullptr},
    };
    for (auto [url, canonical] : urls) {
        CharBuffer text = CharBuffer::fromCString(url);
        EXPECT_EQ(canonicalHost(text), canonical != nullptr);
        EXPECT_STREQ(text.text(), canonical ? canonical : url);
    }
    const char* domains[][2] = {{"h.test", "http://h.test"},          {"h.test:80", "h.test:80"},
                                {"https://h.test", "https://h.test"}, {"[::0:1]", "http://[::1]"},
                                {"01.2.3.4", "http://1.2.3.4"},       {"", "http://"}};
    for (auto [domain, url] : domains) {
        CharBuffer text = CharBuffer::fromCString(domain);
        normalizeAllowedDomain(text);
        EXPECT_STREQ(text.text(), url);
    }
}

TEST(HostName, DomainsOfUrls) {
    struct Case {
        const char *url, *exact, *super;
    };
    const Case cases[] = {
        {"http://w.x.y.z:81/a", "w.x.y.z", "x.y.z"},
        {"rtmp://y.z/a", "y.z", "y.z"},
        {"https://y.z./", "y.z.", "y.z."},
        {"ftp://x.y.z./", "x.y.z.", "y.z."},
        {"http://chat.co.uk/", "chat.co.uk", "chat.co.uk"},
        {"http://a.Chat.co.uk./", "a.Chat.co.uk.", "Chat.co.uk."},
        {"http://chat.CO.uk./", "chat.CO.uk.", "chat.CO.uk."},
        {"http://a.co.localhost/", "a.co.localhost", "co.localhost"},
        {"http://010.1.2.3/", "10.1.2.3", "10.1.2.3"},
        {"11.2.3.4/movie.zmv", "11.2.3.4", "11.2.3.4"},
        {"10.2.3.4/movie.zmv", "10.2.3.4/movie.zmv", "10.2.3.4/movie.zmv"},
        {"file:///a.b.c/d", "file:///a.b.c/d", "file:///a.b.c/d"},
        {"http:///x.y.z/", "http:///x.y.z/", "http:///x.y.z/"},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(domainOfUrl(c.url, true), c.exact);
        EXPECT_EQ(domainOfUrl(c.url, false), c.super);
    }
    EXPECT_EQ(domainOfHost("a%41.b.c", false), "a%41.b.c");
    EXPECT_TRUE(sameDomain("http://A.x.test/", "https://b.X.test:81/", false));
    EXPECT_FALSE(sameDomain("http://a.x.test/", "http://b.x.test/", true));
    EXPECT_FALSE(sameDomain("http://good.test@evil.test/", "http://good.test/", true));
}

}  // namespace
