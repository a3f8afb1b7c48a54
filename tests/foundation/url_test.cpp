/*
 * Checks how addresses are taken apart, resolved against a base and turned into local paths, and
 * how a platform path is split and joined. Tables list the input beside the expected parts. A
 * common thread is the border between web and local: a malformed web address must keep its web
 * scheme and be unloadable, and a file URL becomes a path only if it names no other host.
 */
#include "foundation/url.h"

#include <gtest/gtest.h>

#include "foundation/platform_path.h"

namespace {

TEST(Url, PartsOfTexts) {
    struct Case {
        const char* text;
        Url::Scheme scheme;
        const char* host;
        int32_t port;
        const char* path;
        bool usable;
        const char* domain;  // the superdomain
    };
    const Case cases[] = {
        {"HTTP://a.b.test/x/m.zmv?q#f", Url::kWeb, "a.b.test", 80, "/x/m.zmv?q", true, "b.test"},
        {"https://h.test", Url::kWeb, "h.test", 443, "/", true, "h.test"},
        {"https://h.test:99/", Url::kWeb, "h.test", 99, "/", true, "h.test"},
        {"ftp://h.test/a", Url::kFtp, "h.test", 80, "/a", true, "h.test"},
        {"rtmpt://h.test:1935/app", Url::kStreaming, "h.test", 1935, "/app", true, "h.test"},
        {"192.0.2.1/a.zmv", Url::kBareAddress, "192.0.2.1", 80, "/a.zmv", true, "192.0.2.1"},
        {"192.168.2.1/a.zmv", Url::kLocal, "", 80, "192.168.2.1/a.zmv", false, "local"},
        {"file:///home/u/m.zmv", Url::kLocal, "", 80, "/home/u/m.zmv", true, "local"},
        {"file://localhost/m.zmv", Url::kLocal, "", 80, "/m.zmv", true, "local"},
        {"C|/m.zmv", Url::kLocal, "", 80, "C|/m.zmv", true, "local"},
        {"\\\\server\\m.zmv", Url::kLocal, "", 80, "\\\\server\\m.zmv", true, "local"},
        {"m.zmv", Url::kLocal, "", 80, "m.zmv", false, "local"},
        // What cannot be taken apart safely must not pass for a local file.
        {"http:///h.test/m.zmv", Url::kWeb, "", 80, "", false, "http:///h.test/m.zmv"},
        {"http:h.test", Url::kWeb, "", 80, "", false, "http:h.test"},
        {"http://0x7f.1/", Url::kWeb, "", 80, "", false, "http://0x7f.1/"},
        {nullptr, Url::kLocal, "", 80, "", false, "local"},
    };
    // One object serves for all rows, so set() must clear what the previous address left, above
    // all before the null text at the end.
    Url url;
    for (const Case& c : cases) {
        url.set(c.text);
        const char* text = c.text ? c.text : "(null)";
        EXPECT_EQ(url.scheme, c.scheme) << text;
        EXPECT_STREQ(url.host.text(), c.host) << text;
        EXPECT_EQ(url.port, c.port) << text;
        EXPECT_STREQ(url.path.text(), c.path) << text;
        EXPECT_EQ(url.isLoadable(), c.usable) << text;
        CharBuffer domain;
        url.getDomain(domain, false);
        EXPECT_STREQ(domain.text(), c.domain) << text;
    }
}

TEST(Url, ResolvesAgainstABase) {
    // The query holds slashes of its own; the directory must end at the last slash before the
    // question mark, giving /a/b/.
    const char* web = "http://u@h.test:81/a/b/m.zmv?p=/q/#f";
    // Steps upward stop at the root, and dots inside a query are left alone. An empty text or a
    // bare fragment is not resolved. Blanks around a web address go, while those around n.zmv stay
    // in the name.
    const char* cases[][3] = {
        {web, "n.zmv", "http://u@h.test:81/a/b/n.zmv"},
        {web, "../n.zmv?x=../y", "http://u@h.test:81/a/n.zmv?x=../y"},
        {web, "../../../../n.zmv", "http://u@h.test:81/n.zmv"},
        {web, "./", "http://u@h.test:81/a/b/"},
        {web, "/n.zmv", "http://u@h.test:81/n.zmv"},
        {web, "?x", "http://u@h.test:81/a/b/m.zmv?x"},
        {web, "#x", "#x"},
        {web, "", ""},
        {web, "//other.test/n", "http://other.test/n"},
        {web, "ftp://other.test/../n", "ftp://other.test/../n"},
        {web, "a?u=http://x/", "http://u@h.test:81/a/b/a?u=http://x/"},
        {web, " \thttp://other.test/n \r\n", "http://other.test/n"},
        {web, " n.zmv ", "http://u@h.test:81/a/b/ n.zmv "},
        {web, " n.zmv?x=1 \r\n", "http://u@h.test:81/a/b/ n.zmv?x=1"},
        {web, "mailto:a@b\n\n", "mailto:a@b"},
        {web, " javascript:x", "http://u@h.test:81/a/b/ javascript:x"},
        {"http://h.test", "n.zmv", "http://h.test/n.zmv"},
        {"http://h.test?a/b", "n.zmv", "http://h.test/n.zmv"},
        {"file:///home/u/m.zmv", "../../../etc/n", "file:///etc/n"},
        {"m.zmv?u=http://x/y", "n.zmv", "n.zmv"},
        {"", "n.zmv", "n.zmv"},
    };
    for (auto [base, text, whole] : cases) {
        Url from, url;
        from.set(base);
        url.set(text, &from);
        EXPECT_STREQ(url.text.text(), whole) << base << " + " << text;
        from.set(text, &from);  // the base may be the object itself
        EXPECT_STREQ(from.text.text(), whole);
    }
}

TEST(Url, LocalPathsOfFileUrls) {
    // Escapes are decoded before dot segments are resolved, so %2e%2e climbs like "..":
    // /trusted/%2e%2e/other becomes /other. Broken escapes stay as written, and a NUL or a foreign
    // host makes the call fail.
    const char* cases[][2] = {
        {"file:///home/u/a%20b.zmv?x=1#2", "/home/u/a b.zmv"},
        {"FILE://localhost/a/./b//c/../d", "/a/b/d"},
        {"file:///trusted/%2e%2e/other", "/other"},
        {"file:///trusted/..%2F..%2Fother", "/other"},
        {"file:///100%/%zz%4", "/100%/%zz%4"},
        {"file:///%C3%BC%FF", "/\xC3\xBC\xFF"},
        {"file:///", "/"},
        {"file:///trusted%00/x", nullptr},
        {"file://server/x", nullptr},
        {"file://", nullptr},
        {"http://h.test/x", nullptr},
        {"/home/u/x", nullptr},
        {nullptr, nullptr},
    };
    for (auto [text, path] : cases) {
        // The preset text shows that a failed call leaves the result as it was.
        PlatformPath result("untouched");
        EXPECT_EQ(Url::fileUrlToPath(text, result), path != nullptr) << (text ? text : "(null)");
        EXPECT_STREQ(result.utf8(), path ? path : "untouched");
    }
}

TEST(Url, DefaultPortsAndEscapes) {
    // A port goes only if it is the default of the written scheme and stands in the host part: 443
    // stays with http, and ":80" in a path or query is plain text.
    const char* cases[][2] = {
        {"http://h.test:80/a:80", "http://h.test/a:80"},
        {"HTTPS://h.test:443", "HTTPS://h.test"},
        {"http://h.test:443/", "http://h.test:443/"},
        {"http://h.test:8080/", "http://h.test:8080/"},
        {"http://h.test?x:80", "http://h.test?x:80"},
        {"ftp://h.test:80/", "ftp://h.test:80/"},
        {"x", "x"},
        {nullptr, ""},
    };
    for (auto [text, stripped] : cases) {
        CharBuffer out;
        Url::stripDefaultPort(text, out);
        EXPECT_STREQ(out.text(), stripped);
    }
}

TEST(PlatformPath, Components) {
    PlatformPath path("/a/b"), last;
    path.appendComponent("c");
    EXPECT_STREQ(path.native(), "/a/b/c");
    for (const char* name : {"c", "b", "a"}) {
        // Moves the last component out of path and into last, so the names come back in reverse
        // order.
        EXPECT_TRUE(path.splitLastComponent(last));
        EXPECT_STREQ(last.utf8(), name);
    }
    // The leading slash remains after the last name is gone, and the append that follows must not
    // add a second one.
    EXPECT_STREQ(path.utf8(), "/");  // still absolute
    path.appendComponent("d:e");
    EXPECT_STREQ(path.utf8(), "/d:e");
    path.setUtf8("f");
    // A relative path with a single component has no slash to split at.
    EXPECT_FALSE(path.splitLastComponent(last));

    path.setNative("\xFFx");  // no UTF-8: kept
    EXPECT_STREQ(path.native(), "\xFFx");
    path.clear();
    EXPECT_TRUE(path.isEmpty());
}

}  // namespace
