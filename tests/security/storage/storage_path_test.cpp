/*
 * Checks how the address of a movie and a request for a stored object become one relative file
 * path, or none. placeOf() derives the site first and the place second, and writes a refusal as a
 * word, so that granted and refused requests fit in one table. The last test looks at the key of a
 * place instead, by which open objects are told apart.
 */
#include "security/storage/storage_path.h"

#include <gtest/gtest.h>

namespace {

std::string placeOf(const char* url, const StorageRequest& request) {
    const std::optional<StoragePlace> place = storagePlace(storageSiteOfUrl(url), request);
    return place ? place->file : "refused";
}

TEST(StoragePath, LiesInTheFolderOfItsSite) {
    constexpr const char *kMovie = "http://host.example/dir/movie.zmv", *kLong = "http://h.test/";
    const std::string ten = "0123456789", forty = ten + ten + ten + ten;
    const struct {
        const char* url;
        StorageRequest request;
        std::string file;
    } cases[] = {
        {kMovie, {"prefs"}, "host.example/dir/movie.zmv/prefs.sol"},
        {kMovie, {"prefs", "/"}, "host.example/prefs.sol"},
        {kMovie, {"prefs", "/DIR", "", true}, "host.example/DIR/prefs.ssl"},
        {kMovie, {"prefs", "http://host.example/dir"}, "host.example/dir/prefs.sol"},
        {kMovie, {"/./a/./b"}, "host.example/dir/movie.zmv/#a/b.sol"},
        {kMovie, {"x", {}, "/app/room"}, "host.example/dir/movie.zmv/app/room/x.sor"},
        {kMovie, {"caf\xE9"}, "host.example/dir/movie.zmv/cafE#9.sol"},
        {kMovie, {"[::1]/settings"}, "host.example/dir/movie.zmv/#[__1]/settings.sol"},
        {"http://LOCALHOST/m.zmv", {"x"}, "#localhost/m.zmv/x.sol"},
        {"http://[::1]:8080/m.zmv?q=/../", {"x"}, "[__1]/m.zmv/x.sol"},
        {"http://a.test/b.test/../../m.zmv", {"x"}, "a.test/m.zmv/x.sol"},
        {"file:///localWithNet", {"x"}, "#localWithNet/x.sol"},
        {kLong, {forty, "/"}, "h.test/0123456789012#/3456789" + ten + ten + ".sol"},
        {kLong, {forty + forty, "/"}, "h.test/"},  // below

        {kMovie, {"x", "/di"}, "refused"},
        {kMovie, {"x", "/other"}, "refused"},
        {kMovie, {"x", "/dir/../.."}, "host.example/x.sol"},
        {kMovie, {""}, "refused"},
        {kMovie, {"../x"}, "refused"},
        {kMovie, {"a/../../x"}, "refused"},
        {kMovie, {"a//x"}, "refused"},
        {kMovie, {"a\nb"}, "refused"},
        {"http://../m.zmv", {"x"}, "refused"},
        {"http://./a.test/m.zmv", {"x"}, "refused"},
        {"http://a.test@b.test/m.zmv", {"x"}, "b.test/m.zmv/x.sol"},
    };
    for (const auto& [url, request, file] : cases) {
        const std::string found = placeOf(url, request);
        // The expected text of this row is only a mark. A long name is split from its end: with
        // ".sol" it has 84 characters, of which the last 31 are the file, the 30 before them a
        // folder and the remaining 23 the first folder. Each folder gets a "#" at its end, so that
        // 24 characters stand between the first two slashes.
        if (file == "h.test/") {
            EXPECT_EQ(found.find('/', found.find('/') + 1) - found.find('/') - 1, 84 - 31 - 30 + 1u) << found;
        } else {
            EXPECT_EQ(found, file) << url << " " << request.name;
        }
    }
    for (const char reserved : std::string("~&\\;:\"',<>? #"))
        EXPECT_EQ(placeOf(kMovie, {std::string("a") + reserved}), "refused") << reserved;
}

TEST(StoragePath, OpenObjectsAreToldApart) {
    const StorageSite site = storageSiteOfUrl("http://a.test/dir/m.zmv");
    auto key = [&](const StorageRequest& request) { return storagePlace(site, request)->key; };
    EXPECT_TRUE(equalsNoCase(key({"Prefs", "/DIR"}), key({"prefs", "/dir/"})));
    EXPECT_NE(key({"b", "/dir/"}), key({"dir/b", "/"}));
    // With a third member the path plays no part in the key, which still differs from that of the
    // same name without one.
    EXPECT_EQ(key({"x", "/", "/app"}), key({"x", {}, "/app"}));
    EXPECT_NE(key({"x", {}, "/app"}), key({"x", "/"}));
}

}  // namespace
