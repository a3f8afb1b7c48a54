#include <zlib.h>

#include <csignal>
#include <cstdlib>
#include <thread>

#include "foundation/sha256.h"
#include "foundation/strings/byte_text.h"
#include "security/asset_cache.h"
#include "security/product.h"
#include "tests/api/integration/od3_movies.h"

// What is loaded and used only with the right signature: components of movies, and companion programs.
namespace {

namespace fs = std::filesystem;

std::string readFile(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

std::span<const uint8_t> bytesOf(const std::string& text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

Digest digestOf(const std::string& text) {
    return Sha256::digest({text.data(), text.size()});
}

std::string hexadecimal(const Digest& digest) {
    std::string text;
    for (const char byte : digest.bytes) {
        char digits[3];
        std::snprintf(digits, sizeof digits, "%02x", uint8_t(byte));
        text += digits;
    }
    return text;
}

class Signed : public Od3Movies {
  protected:
    Signed() {
        makeSigner("root");
        makeSigner("other");
        makeSigner("code", "-addext extendedKeyUsage=codeSigning");
        makeSigner("server", "-addext extendedKeyUsage=serverAuth");
        trust("root");
    }

    void run(const std::string& command) const {
        const std::string quiet = "cd " + folder_.native() + " && openssl " + command + " 2>/dev/null";
        ASSERT_EQ(std::system(quiet.c_str()), 0) << command;
    }
    void makeSigner(const std::string& name, const std::string& more = "") const {
        run("req -x509 -newkey rsa:2048 -nodes -days 2 -keyout " + name + ".key -out " + name +
            ".pem -subj /CN=" + name + " " + more);
        run("x509 -outform DER -in " + name + ".pem -out " + name + ".der");
    }
    std::string sign(const std::string& content, const std::string& signer,
                     const std::string& how = "-nodetach") {
        writeFile("signed/content", content);
        run("smime -sign -binary -outform DER -in content -out message -signer " + signer + ".pem -inkey " +
            signer + ".key " + how);
        return readFile(folder_ / "message");
    }
    void trust(const std::string& signer) {
        application.globals.config.codeSignRootCert = (folder_ / (signer + ".der")).native();
    }

    const fs::path folder_ = fs::path(writeFile("signed/x", "")).parent_path();
};

constexpr const char* kGet = R"(
    function get(name:String, digest:String):void {
        steps.push(function():void {
            var stream:URLStream = new URLStream(), request:URLRequest = new URLRequest("$a/" + name);
            request.digest = digest;
            stream.addEventListener("progress", function(e:Event):void { if (stream.bytesAvailable) trace("early"); });
            stream.addEventListener("complete", function(e:Event):void { trace(name, stream.readUTFBytes(stream.bytesAvailable)); next(); });
            stream.addEventListener("ioError", function(e:IOErrorEvent):void { trace(name, e.text.substr(7, 4)); next(); });
            stream.load(request);
        });
    }
)";

TEST_F(Signed, OfAComponentOnlyVerifiedContentCanBeRead) {
    const std::string content = "a component", digest = hexadecimal(digestOf(content));
    const std::string good = sign(content, "root");
    std::string changed = good;
    changed[changed.find("component")] ^= 1;
    serve("a/changed", changed);
    serve("a/other", sign(content, "other"));
    serve("a/detached", sign(content, "root", ""));
    serve("a/plain", content);
    serve("a/good", good);
    const std::string rest = "get('good', '" + hexadecimal(digestOf("x")) + "');";
    std::string script = kGet;
    for (const char* name : {"changed", "other", "detached", "plain", "good"})
        script += std::string("get('") + name + "', '" + digest + "');";
    EXPECT_EQ(playOd3(script + rest),
              "changed 2046\nother 2046\ndetached 2046\nplain 2046\ngood a component\ngood 2046\n");

    // From the cache, wherever it is asked for; a damaged file there is dropped.
    const std::string again = std::string(kGet) + "get('gone', '" + digest + "');";
    EXPECT_EQ(playOd3(again), "gone a component\n");
    EXPECT_TRUE(requestsFor("a/gone").empty());
    for (const auto& entry :
         fs::recursive_directory_iterator(host::folder(host::Folder::kData) + "/AssetCache")) {
        if (entry.path().extension() == ".zmc") std::ofstream(entry.path()) << "damaged";
    }
    EXPECT_EQ(playOd3(again + again.substr(again.find("get('gone"))), "gone 2046\ngone 2032\n");

    // A certificate that names its uses must be one for code.
    for (const std::string signer : {"code", "server"}) {
        trust(signer);
        serve("a/" + signer, sign(signer, signer));
        EXPECT_EQ(playOd3(kGet + ("get('" + signer) + "', '" + hexadecimal(digestOf(signer)) + "');"),
                  signer == "code" ? "code code\n" : "server 2046\n");
    }
}

TEST_F(Signed, TheCacheKeepsToItsLimitAndForgetsTheLongestUnusedFirst) {
    uint64_t limit = 100000;
    const std::string folder = writeFile("cache/x", "");
    AssetCache cache(fs::path(folder).parent_path(), [&] { return limit; });
    const auto digest = [](int i) { return Digest{{char(i)}}; };
    const std::vector<uint8_t> bytes(10000);
    cache.store(digest(0), bytes, "http://a/");
    EXPECT_EQ(cache.usedSize(), 16384u);
    cache.lookup(digest(0), "http://b/");  // shared from now on
    for (int i = 1; i < 6; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
        cache.store(digest(i), bytes, "http://a/");
    }
    EXPECT_EQ(cache.usedSize(), 98304u);
    cache.store(digest(6), bytes, "http://a/");
    EXPECT_LE(cache.usedSize(), 60000u);
    EXPECT_NE(cache.lookup(digest(0), "http://a/"), "");
    EXPECT_EQ(cache.lookup(digest(1), "http://a/"), "");
    EXPECT_NE(cache.lookup(digest(6), "http://a/"), "");
    cache.store(digest(7), std::vector<uint8_t>(200000), "http://a/");
    EXPECT_EQ(cache.lookup(digest(7), "http://a/"), "");
    limit = 0;
    EXPECT_EQ(cache.lookup(digest(0), "http://a/"), "");
    EXPECT_EQ(cache.enforceLimit(), 0u);
}

TEST_F(Signed, AProgramIsStartedOnlyAsItWasPublished) {
    PlayerGlobals& globals = application.globals;
    const fs::path told = folder_ / "told";
    const std::string program = "#!/bin/sh\nfor word; do echo \"$word\"; done > " + told.native() +
                                ".new\nmv " + told.native() + ".new " + told.native() + "\n";
    std::string packed(compressBound(program.size()), '\0');
    uLongf packedSize = packed.size();
    compress(reinterpret_cast<Bytef*>(packed.data()), &packedSize, bytesOf(program).data(), program.size());
    const std::string archive = std::string("Troy\0\0", 6) + char(program.size() >> 8) +
                                char(program.size()) + packed.substr(0, packedSize);
    writeFile("signed/program", program);
    run("dgst -sha256 -binary -out digest program");
    run("base64 -in digest -out digest64");
    const std::string list = "<Reference URI=\"tool\" />\n<DigestValue>" +
                             readFile(folder_ / "digest64").substr(0, 44) + "</DigestValue>\n";

    EXPECT_FALSE(Product::named("to-ol") || Product::named("") || Product::named(std::string(32, 'a')));
    const Product tool = *Product::named("Tool");
    const std::string digests = sign(list, "root"), foreign = sign(archive, "other"),
                      good = sign(archive, "root");
    EXPECT_EQ(tool.install(globals, bytesOf(foreign), bytesOf(digests)), Product::Installed::kNotSigned);
    EXPECT_FALSE(tool.isInstalled(globals));
    EXPECT_EQ(tool.install(globals, bytesOf(good), bytesOf(digests)), Product::Installed::kYes);
    EXPECT_TRUE(tool.isInstalled(globals));

    player = application.open(writeFile("empty.zmv", od3("")).c_str());
    EXPECT_TRUE(tool.launch(*player, nullptr, "one \"two three\" $HOME"));
    const auto whatItWasTold = [&] {
        for (int i = 0; i < 500 && !fs::exists(told); ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        const std::string words = readFile(told);
        fs::remove(told);
        return words.substr(words.find('\n') + 1);  // without the player's version
    };
    EXPECT_EQ(whatItWasTold(), "-fromUserEvent=true\n--\none\ntwo three\n$HOME\n");

    // A site starts it only in the user's click, and learns of no other program.
    const std::string site = "-sandboxType=remote\n-securityDomain=a.localhost\n-https=false\n",
                      rest = "-fromUserEvent=true\n--\nx\n";
    const std::string movies[] = {movie(R"(
        function start() { trace(new System.Product("Tool").launch("x")); }
        trace(new System.Product("sh").isRunning());
        start(); onMouseDown = start; next();)"),
                                  od3(R"(
        var Manager:Class = getDefinitionByName("vorel.utils.ProductManager") as Class;
        function start(e:Event = null):void { trace(new Manager("Tool").launch("x")); }
        trace(new Manager("sh").running);
        start(); stage.addEventListener("mouseDown", start); next();)")};
    const std::string other = folder_ / "sh";
    fs::copy_file("/bin/sleep", other);
    const std::string command = other + " 100 & echo $! > " + other + ".pid";
    ASSERT_EQ(std::system(command.c_str()), 0);
    for (const std::string& each : movies) {
        serve("a/main.zmv", each);
        EXPECT_EQ(playUrl("$a/main.zmv"), "false\nfalse\n");
        EXPECT_FALSE(fs::exists(told));
        trace.clear();
        click();
        EXPECT_EQ(trace, "true\n");
        EXPECT_EQ(whatItWasTold(), site + rest);
    }
    kill(std::stoi(readFile(other + ".pid")), SIGTERM);

    for (const auto& entry : fs::recursive_directory_iterator(host::folder(host::Folder::kData))) {
        if (entry.path().filename() == "tool" && entry.is_regular_file())
            std::ofstream(entry.path(), std::ios::app) << "\n";
    }
    EXPECT_FALSE(tool.isInstalled(globals) || tool.launch(*player, nullptr, nullptr));
}

}  // namespace
