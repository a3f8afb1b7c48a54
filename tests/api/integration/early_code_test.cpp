// An application whose first frame loads what the next one needs plays from everywhere, also when all of it
// is there before its timeline begins.
#include "tests/api/integration/od3_movies.h"

namespace {

namespace fs = std::filesystem;

class EarlyCode : public Od3Movies {
  protected:
    void SetUp() override {
        serve("a/texts.txt", "fetched");
        serve("a/library.zmv", od3(R"(
            package lib { public class Base { public function hello():String { return "of the library"; } } })"));
        serve("a/application.zmv", application());
    }

    std::string application() const {
        const fs::path folder = fs::temp_directory_path() / ("early_code" + std::to_string(getpid()));
        fs::create_directories(folder);
        const odc::Bytes code = odc::buildBytecode(R"(package {
            public class App extends lib.Base { public function App() { trace("App", hello(), Config.data); } }
        })")
                                    .files.at(0);
        std::ofstream(folder / "app.kob", std::ios::binary)
            .write(reinterpret_cast<const char*>(code.data()), std::streamsize(code.size()));
        const odc::Bytes movie = odc::buildMovie(withSites(R"(#movie 10
            package { public class Config { public static var data:String; } }
            package { public class Skin extends MovieClip { public static const DATA:String = Config.data.toUpperCase(); } }
            var left:int = 2, texts:URLLoader = new URLLoader(), library:Loader = new Loader();
            function loaded(e:Event):void {
                if (e.target == texts) Config.data = texts.data;
                if (--left == 0) nextFrame();
            }
            texts.addEventListener("complete", loaded);
            texts.load(new URLRequest("$a/texts.txt"));
            library.contentLoaderInfo.addEventListener("complete", loaded);
            library.load(new URLRequest("$a/library.zmv"), new LoaderContext(false, ApplicationDomain.currentDomain));
            stop();
#frame
#tag 82 01 00 00 00 "app" 00 @app.kob
#box red 30 30 FF0000
#clip skin
#place red - 1
#end
#class skin Skin
#place skin shown 1
            new (getDefinitionByName("App") as Class)();
            trace(shown, getDefinitionByName("Skin").DATA, shown.width);
            trace("end");
            stop();
)"),
                                                 folder, odc::Language::kOd3)
                                     .bytes;
        fs::remove_all(folder);
        return {movie.begin(), movie.end()};
    }
};

TEST_F(EarlyCode, WaitsForWhatTheFirstFrameLoads) {
    serve("a/shell.zmv", od3("dynamic class Shell extends MovieClip {}\n"
                             "(addChild(new Loader()) as Loader).load(new URLRequest('application.zmv'));",
                             "#class . Shell\n"));
    const std::string expected = "App of the library fetched\n[object Skin] FETCHED 30\n";
    EXPECT_EQ(playUrl("$a/application.zmv"), expected);
    EXPECT_EQ(playUrl("$a/shell.zmv"), expected);
}

TEST_F(EarlyCode, OfALibraryThatStandsStillServesAtOnce) {
    serve("a/skins.zmv", od3("", R"(package { public class Skin extends MovieClip {} }
#frame
#box red 30 30 FF0000
#clip skin
#place red - 1
#end
#class skin Skin
)"));
    EXPECT_EQ(playOd3(R"(load("skins.zmv", function(loader) {
        const type:Class = loader.contentLoaderInfo.applicationDomain.getDefinition("Skin") as Class;
        trace(new type().width);
    });)"),
              "30\n");
}

}  // namespace
