#include "tests/api/integration/od3_movies.h"

// Movies on the disk read files or use the network. The two kinds must never be able to tell each other
// anything.
namespace {

enum Kind { kFiles, kNetwork, kTrusted };

class LocalKinds : public Od3Movies {
  protected:
    LocalKinds() {
        std::filesystem::create_directories(trust_);
        std::ofstream(trust_ + "/tests") << host::folder(host::Folder::kTemporary) << "/trusted\n";
    }
    ~LocalKinds() override { std::filesystem::remove_all(trust_); }

    // Trusted ones lie in a folder of their own.
    std::string write(const std::string& name, Kind kind, const std::string& script, int version = 8,
                      const std::string& tags = "") const {
        const std::string attributes = kind == kNetwork ? "#tag 69 01 00 00 00\n" : "";
        return writeFile((kind == kTrusted ? "trusted/" : "") + name,
                         movie(script, version, attributes + tags));
    }
    std::string write3(const std::string& name, Kind kind, const std::string& script) const {
        std::string file = od3(script);
        const std::string attributes = "\x44\x11\x08";  // the tag's header, and the first of its bytes
        if (kind == kNetwork) file[file.find(attributes) + 2] |= 1;
        return writeFile((kind == kTrusted ? "trusted/" : "") + name, file);
    }

    // What is traced in a while.
    std::string playFor(const std::string& path, int milliseconds = 300) {
        if (player) application.close(*player);
        trace.clear();
        player = application.open(path.c_str());
        host::step(milliseconds);
        return trace;
    }

  private:
    const std::string trust_ = host::folder(host::Folder::kData) + "/VovadIdevidTrust";
};

TEST_F(LocalKinds, OneNeverStartsTheOther) {
    const std::string kLoader = R"(var loader:Loader = addChild(new Loader()) as Loader;
        loader.contentLoaderInfo.addEventListener("securityError", function(e:ErrorEvent):void { trace(e.text.substr(7, 4)); });
        loader.load(new URLRequest("guest.zmv"), new LoaderContext(false, new ApplicationDomain()));)";
    const char* const kWays[] = {"%GetURL2('guest.zmv', '_level4'; 0);",
                                 "%GetURL2('guest.zmv', '_level0'; 0);",
                                 "createEmptyMovieClip('c', 1).loadMovie('guest.zmv');",
                                 "new MovieClipLoader().loadClip('guest.zmv', 4);",
                                 "createTextField('t', 1, 0, 0, 90, 90); t.html = t.multiline = true; "
                                 "t.htmlText = '<img src=\"guest.zmv\">';",
                                 "attachMovie('thing', 't', 1);",
                                 "new MovieClipLoader().loadClip('trusted/door.zmv?guest=guest.zmv', 4);"};
    const std::string import = "#tag 71 \"guest.zmv\" 00 01 00 01 00 09 00 \"thing\" 00\n";
    write("door.zmv", kTrusted, "%GetURL2(guest, '_level5'; 0);");
    for (const Kind host : {kFiles, kNetwork}) {
        for (const Kind guest : {kFiles, kNetwork}) {
            const bool mayPlay = host == guest;
            write("guest.zmv", guest, "trace('guest');\n#clip thing\ntrace('guest');\n#end");
            for (const char* const way : kWays) {
                const bool imports = std::strstr(way, "thing");
                const std::string path = write("host.zmv", host, std::string(way), 8, imports ? import : "");
                EXPECT_EQ(has(playFor(path), "guest\n"), mayPlay) << host << guest << way;
            }
            EXPECT_EQ(playFor(write3("host.zmv", host, kLoader)), mayPlay ? "guest\n" : "2140\n");
            write3("guest.zmv", guest, "trace('guest');");
            EXPECT_EQ(playFor(write3("host.zmv", host, kLoader)), mayPlay ? "guest\n" : "2140\n");
        }
    }
}

// Guests of a movie that the user trusts.
TEST_F(LocalKinds, GuestsOfATrustedMovieDoNotSeeEachOther) {
    const std::string kHost =
        "%GetURL2('../files.zmv', '_level1'; 0); %GetURL2('../network.zmv', '_level2'; 0);";
    for (const int version : {5, 6, 8}) {
        write("files.zmv", kFiles, "secret = 'stolen'; _x = 77;", version);
        write("network.zmv", kNetwork, R"(
            setInterval(function() {
                if (!_level1) return;
                trace([_level1.secret, _level1._x, getProperty("_level1", 0), eval("/_level1:secret")]);
            }, 60);)",
              version);
        const std::string path = write(
            "host.zmv", kTrusted, kHost + "setTimeout(function() { trace('host ' + _level1._x); }, 150);");
        const std::string traced = playFor(path);
        EXPECT_TRUE(has(traced, "host 77\n")) << traced;
        EXPECT_FALSE(has(traced, "stolen") || has(traced, ",77")) << version << traced;
    }
}

// One that sends what it sees must not find out what is on the disk, besides movies, pictures, sounds and
// films.
TEST_F(LocalKinds, ToTheNetworkAFileThatIsNoContentIsMissing) {
    writeFile("private", "-----BEGIN PRIVATE KEY-----\n" + std::string(3000, 'x'));
    writeFile("picture", {"GIF89a\1\0\1\0\x80\0\0\xFF\0\0\0\0\0,\0\0\0\0\1\0\1\0\0\2\2D\1\0;", 35});
    const std::string kProbe3 = R"(
        function hear(heard:EventDispatcher):void {
            for each (var type:String in ["open", "progress", "complete", "ioError", "netStatus"])
                heard.addEventListener(type, function(e:Event):void { trace(e is ErrorEvent ? ErrorEvent(e).text.substr(0, 11) : e is NetStatusEvent ? Object(e).info.code : e.type); });
        }
        var loader:Loader = new Loader(), sound:Sound = new Sound(), local:NetConnection = new NetConnection();
        local.connect(null);
        var film:NetStream = new NetStream(local);
        hear(loader.contentLoaderInfo); hear(sound); hear(film);
        loader.load(new URLRequest("WHAT")); sound.loadSound(new URLRequest("WHAT")); film.play("WHAT");
        setTimeout(function():void { trace(loader.contentLoaderInfo.bytesTotal, sound.bytesTotal, film.bytesTotal); }, 200);
        )";
    const std::string kProbe2 = R"(
        loader = new MovieClipLoader();
        loader.onLoadStart = loader.onLoadProgress = function(clip, loaded, total) { trace("goes on " + total); };
        loader.onLoadError = function(clip, error) { trace(error); };
        loader.loadClip("WHAT", 4);
        sound = new Sound();
        sound.onLoad = function(success) { trace(success + " " + this.getBytesTotal()); };
        sound.loadSound("WHAT", true);
        setTimeout(function() { trace([_level4.getBytesTotal(), sound.getBytesTotal()]); }, 200);
        )";
    const auto probe = [&](Kind kind, std::string what, bool isNew) {
        std::string script = isNew ? kProbe3 : kProbe2;
        for (size_t at; (at = script.find("WHAT")) != script.npos;) script.replace(at, 4, what);
        return playFor(isNew ? write3("probe.zmv", kind, script) : write("probe.zmv", kind, script));
    };
    for (const bool isNew : {false, true}) {
        const std::string missing = probe(kNetwork, "missing", isNew);
        EXPECT_EQ(probe(kNetwork, "private", isNew), missing);
        EXPECT_NE(probe(kNetwork, "picture", isNew), missing);
        EXPECT_NE(probe(kFiles, "private", isNew), missing);
    }
}

}  // namespace
