#include <algorithm>
#include <regex>
#include <set>

#include "player/movie/tag_reader.h"
#include "player/movie/tags.h"
#include "tests/api/integration/od3_movies.h"

// A movie with nearly every kind of tag is damaged at each of them, and another takes a clip from it. Whoever
// loads one of them plays on, and hears of what the log calls damaged.
namespace {

// What it holds, and shows in its first frame.
constexpr const char* kContent = R"(
#box square 10 10 FF0000
#morph drop
fill 00FF00
M 0 0 L 10 0 10 10 0 10 Z
#to
M 0 0 L 20 0 20 20 0 20 Z
#end
#tag 36 $picture 03 02 00 01 00 01 78 DA 6B 60 60 68 60 F8 0F 84 8C 0C 0C 00 16 83 03 00
#tag 6 $jpeg FF D8 FF C0 00 0B 08 00 10 00 10 01 01 11 00 FF DA 00 08 01 01 00 00 3F 00 FF D9
#shape painted
fill bitmap picture
M 0 0 L 10 0 10 10 0 10 Z
fill bitmap jpeg
M 20 0 L 30 0 30 10 20 10 Z
#end
#tag 14 $beep 30 1C 00 00 00 80 80 80 80 80 80 80 80 80 80 80 80 80 80 80 80 80 80 80 80 80 80 80 80 80 80 80 80
#tag 48 $letters 04 00 01 "F" 03 00 08 00 0A 00 0C 00 0E 00 10 00 10 00 10 00 41 00 42 00 43 00
#tag 11 $abc 00 00 08 08 8C $letters 11 22 33 C8 00 03 00 40 01 40 02 40 00
#tag 37 $label 68 00 06 40 00 00 C8 00 80 00 00 "a label" 00
#tag 60 $video 02 00 40 00 30 00 00 02
#tag 61 $video 00 00 00 00 84 00 04 04 06 00
#clip part
#place square - 1
#frame
#end
#tag 7 $key 0F $square 01 00 00 00 00
#tag 23 $key 04
#tag 17 $key 00 00 00 00 00 00 00 00
#tag 78 $part 10 88 00 08 08 00
#tag 56 02 00 $part "part" 00 $beep "beep" 00
#tag 57 "library.zmv" 00 01 00 F0 00 "part" 00
#tag 26 06 01 00 F0 00 00
#place drop - 2 ratio=100
#place painted - 3
#place abc - 4
#place label - 5
#place video - 6
#place part - 7
#place key - 8
#tag 15 $beep 00
#tag 18 20 20 0A 00
#tag 19 80 80 80 80 80 80 80 80 80 80
#frame +1 last
)";

// Characters that are part of themselves.
constexpr const char* kCircles[] = {
    "#tag 39 99 00 01 00 86 06 06 01 00 99 00 00 40 00 00 00\n#tag 26 06 01 00 99 00 00\n#frame\n",
    "#tag 7 99 00 0F 99 00 01 00 00 00 00\n#tag 26 06 01 00 99 00 00\n#frame\n",
    "#tag 39 98 00 01 00 86 06 06 01 00 99 00 00 40 00 00 00\n#tag 7 99 00 0F 98 00 01 00 00 00 00\n"
    "#tag 26 06 01 00 99 00 00\n#frame\n"};

class DamagedGuests : public Od3Movies {
  protected:
    DamagedGuests() { application.globals.config.errorReportingEnable = true; }

    struct Tag {
        int code;
        std::string body;
    };
    struct Movie {
        std::string head;  // up to the first tag
        std::vector<Tag> tags;

        explicit Movie(const std::string& file) {
            constexpr uint32_t kBeforeFrame = 8, kRateAndCount = 4;
            TagReader reader(reinterpret_cast<const uint8_t*>(file.data()), kBeforeFrame,
                             uint32_t(file.size()));
            Rect frame;
            reader.readRect(&frame);
            reader.position += kRateAndCount;
            head = file.substr(0, reader.position);
            for (int code; (code = reader.readTagHeader(reader.end)) > kTagEnd;
                 reader.position = reader.tagEnd) {
                const TagReader body = reader.tagBody();
                tags.push_back({code, file.substr(body.position, body.remaining())});
            }
        }
        std::string file() const {
            std::string out = head;
            const auto append = [&out](uint32_t value, int bytes) {
                for (; bytes > 0; --bytes, value >>= 8) out += char(value);
            };
            for (const auto& [code, body] : tags) {
                constexpr uint32_t kLong = 0x3F;
                append(uint32_t(code) << 6 | kLong, 2);
                append(uint32_t(body.size()), 4);
                out += body;
            }
            append(0, 2);
            const auto size = uint32_t(out.size());
            for (int i = 0; i < 4; ++i) out[4 + i] = char(size >> 8 * i);
            return out;
        }
    };

    static std::string build(const std::string& source, odc::Language language) {
        const odc::Bytes bytes = odc::buildMovie(source, ".", language).bytes;
        return {bytes.begin(), bytes.end()};
    }

    // Under the names that it gives.
    std::vector<std::string> offerGuests(odc::Language language) {
        const std::string first =
            language == odc::Language::kOd2 ? "#movie 8 100x100 250\n" : "#movie 10 100x100 250\n";
        const Movie whole(build(first + kContent, language));
        std::vector<std::string> names;
        const auto offer = [&](const std::string& name, const std::string& file) {
            serve("b/" + name + ".zmv", file);
            writeFile(name + ".zmv", file);
            names.push_back(name);
        };
        offer("library", build(first + "#clip part\n#end\n#tag 56 01 00 $part \"part\" 00\n", language));
        offer("whole", whole.file());
        for (size_t i = 0; i < whole.tags.size(); ++i) {
            const std::string& body = whole.tags[i].body;
            if (body.size() < 2) continue;
            const std::string id = body.substr(0, 2);
            const std::string damages[] = {body.substr(0, body.size() / 2), id,
                                           id + std::string(body.size() - 2, '\xFF')};
            for (size_t way = 0; way < std::size(damages); ++way) {
                Movie damaged = whole;
                damaged.tags[i].body = damages[way];
                const std::string name =
                    "tag" + std::to_string(whole.tags[i].code) + "-" + std::to_string(i) + "-" + "hin"[way];
                offer(name, damaged.file());
                offer("from-" + name,
                      build(first + "#tag 57 \"" + name + ".zmv\" 00 01 00 F0 00 \"part\" 00\n" +
                                "#tag 26 06 01 00 F0 00 00\n#frame +1 last\n",
                            language));
            }
        }
        for (size_t i = 0; i < std::size(kCircles); ++i)
            offer("circle" + std::to_string(i), build(first + kCircles[i], language));
        return names;
    }

    static std::string listed(const std::vector<std::string>& names) {
        std::string list;
        for (const std::string& name : names) list += (list.empty() ? "" : ",") + name;
        return list;
    }

    // The host traces "name: what it has heard" of each.
    void expectToHearOfDamage(const std::vector<std::string>& names) {
        std::set<std::string> damaged;
        const std::regex logged(R"(/([^/\s]*)\.zmv is damaged)"), heard(R"((?:^|\n)([a-z][a-z0-9-]+): (.*))");
        for (std::sregex_iterator found(trace.begin(), trace.end(), logged), end; found != end; ++found)
            damaged.insert((*found)[1]);
        size_t count = 0;
        for (std::sregex_iterator found(trace.begin(), trace.end(), heard), end; found != end;
             ++found, ++count) {
            const std::string name = (*found)[1], events = (*found)[2];
            EXPECT_EQ(events.find("rror") != events.npos, damaged.contains(name)) << name << ": " << events;
        }
        EXPECT_EQ(count, names.size());
        EXPECT_GT(damaged.size(), names.size() / 4);
        EXPECT_TRUE(trace.ends_with("end\n")) << trace.substr(trace.size() > 500 ? trace.size() - 500 : 0);
    }
};

// All of them play together, and for some frames after the last thing that was heard.
constexpr const char* kOd3Host = R"(#movie 10 100x100 100
    var names:Array = "NAMES".split(","), heard:Object = {}, heardOf:int = 0, quiet:int = 0;
    function load(name:String):void {
        var loader:Loader = addChild(new Loader()) as Loader;
        function hear(e:Event):void {
            if (!heard[name]) heardOf++;
            heard[name] = (heard[name] || "") + e.type + " ";
            quiet = 0;
        }
        for each (var type:String in ["complete", "ioError"]) loader.contentLoaderInfo.addEventListener(type, hear);
        loader.load(new URLRequest("FOLDER" + name + ".zmv"));
    }
    for each (var name:String in names) load(name);
    addEventListener("enterFrame", function(e:Event):void {
        if (heardOf < names.length || ++quiet < 10) return;
        removeEventListener("enterFrame", arguments.callee);
        for each (var name:String in names) trace(name + ": " + heard[name]);
        trace("end");
    });
)";

// Every second one is in a level.
constexpr const char* kOd2Host = R"(#movie 8 100x100 100
    var names = "NAMES".split(","), heard = {}, heardOf = 0, quiet = 0, loader = new MovieClipLoader();
    function hear(clip, event) {
        if (!heard[clip]) heardOf++;
        heard[clip] = (heard[clip] || "") + event;
        quiet = 0;
    }
    loader.addListener({
        onLoadInit: function(clip) { hear(clip, "init "); },
        onLoadError: function(clip) { hear(clip, "error "); }
    });
    var places = [];
    for (var i = 0; i < names.length; i++) {
        places[i] = i % 2 ? "_level" + i : String(createEmptyMovieClip("holder" + i, i));
        loader.loadClip("FOLDER" + names[i] + ".zmv", places[i]);
    }
    onEnterFrame = function() {
        if (heardOf < names.length || ++quiet < 10) return;
        delete onEnterFrame;
        for (var i = 0; i < names.length; i++) trace(names[i] + ": " + heard[places[i]]);
        trace("end");
    };
)";

TEST_F(DamagedGuests, EndAloneAndTheirLoadersHearOfIt) {
    for (const bool fromServer : {true, false}) {
        for (const odc::Language host : {odc::Language::kOd3, odc::Language::kOd2}) {
            for (const odc::Language guests : {odc::Language::kOd3, odc::Language::kOd2}) {
                if (host == odc::Language::kOd2 && guests == odc::Language::kOd3) continue;
                const std::vector<std::string> names = offerGuests(guests);
                std::string source = host == odc::Language::kOd3 ? kOd3Host : kOd2Host;
                source = std::regex_replace(source, std::regex("NAMES"), listed(names));
                source = std::regex_replace(source, std::regex("FOLDER"), fromServer ? withSites("$b/") : "");
                serve("b/main.zmv", build(source, host));
                SCOPED_TRACE(testing::Message() << fromServer << int(host) << int(guests));
                playUrl(fromServer ? "$b/main.zmv" : writeFile("main.zmv", build(source, host)));
                expectToHearOfDamage(names);
            }
        }
    }
}

// All are of one site, so they share their classes, and what runs the guest's code is often the player or the
// host.
TEST_F(DamagedGuests, EndAloneWhereverTheirCodeBreaks) {
    const std::string host = R"(
        var loader:Loader = addChild(new Loader()) as Loader;
        loader.contentLoaderInfo.addEventListener("ioError", function(e:Event):void { trace("hears"); play(); });
        loader.contentLoaderInfo.addEventListener("complete", function(e:Event):void { CALL });
        loader.load(new URLRequest("$a/guest.zmv"));
#frame
#frame +3
        trace("goes on");)";
    const std::pair<const char*, const char*> kWays[] = {
        {"stage.addEventListener('enterFrame', broken);", ""},
        {"loaderInfo.addEventListener('complete', broken);", ""},
        {"setTimeout(broken, 1);", ""},
        {"setInterval(function():void { broken(); }, 1);", ""},
        {"loaderInfo.sharedEvents.addEventListener('x', broken);",
         "loader.contentLoaderInfo.sharedEvents.dispatchEvent(new Event('x'));"},
        {"", "setTimeout(Object(loader.content).broken, 1);"},
        {"", "setTimeout(function():void { Object(loader.content).broken(); }, 1);"},
        {"",
         "try { Object(loader.content).broken(); } catch (e:VerifyError) { setTimeout(function():void { "
         "throw e; }, 1);"
         " Object(loader.content).broken(); }"}};
    for (const auto& [begins, call] : kWays) {
        serve("a/guest.zmv",
              od3(std::string("dynamic class Guest extends MovieClip {}\n"
                              "var broken:Function = function(...rest):void { %raw(; 0xFF); };") +
                      begins,
                  "#class . Guest\n"));
        const std::string heard = playOd3(std::regex_replace(host, std::regex("CALL"), call));
        EXPECT_TRUE(has(heard, "guest.zmv is damaged: its code at ") && has(heard, "\nhears\n") &&
                    heard.ends_with("goes on\n"))
            << begins << call << heard;
        host::shown();
    }
}

}  // namespace
