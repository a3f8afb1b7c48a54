/*
 * Plays small movies with profiling on and checks the files they leave, through ProfileReader.
 * profile() runs a movie for a while in an application of its own and returns the content of the
 * profiles; the tests differ in the settings they pass and the lines they expect. Calls and lines
 * are compared as text, for compiled and interpreted code alike, and times by the index of a line.
 * The movies share one logs folder, which is why it is emptied before each of them.
 */
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "platform/host/file.h"
#include "tests/debug/profiler/profile_reader.h"
#include "tests/platform/shell/program_test.h"

namespace {

// Plays a movie with a profile among the logs, and answers what the files hold.
std::vector<std::string> profile(const std::string& movie, void (*configure)(Configuration& config),
                                 odc::Language language = odc::Language::kOd3) {
    // Kept outside the block, as the application is gone before the files are read: what it still
    // writes on closing must be in them.
    std::string folder;
    {
        Application application;
        Configuration& config = application.globals.config;
        config.profilingOutputFileEnable = true;
        // Set before configure() runs, so that a test can turn it on again, as the last one does.
        config.od3Sampling = false;
        configure(config);
        PlatformPath logs;
        EXPECT_TRUE(application.globals.getLogsFolder(logs));
        folder = logs.utf8();
        for (const auto& old : std::filesystem::directory_iterator(folder)) std::filesystem::remove(old);
        EXPECT_TRUE(application.open(makeMovie("profiled.zmv", movie, language).c_str()));
        host::step(200);
    }
    std::vector<std::string> streams;
    for (const auto& file : std::filesystem::directory_iterator(folder)) {
        if (!file.path().filename().string().starts_with("zindoprof_")) continue;
        std::ifstream in(file.path(), std::ios::binary);
        streams.emplace_back(std::istreambuf_iterator<char>(in), std::istreambuf_iterator<char>());
    }
    return streams;
}

constexpr const char* kCalls = R"(#movie 10 100x100 20
#debug
package {
  public class Work {
    public function fail(n:int):void {
      if (n) throw "error";
    }
    public static function run():int {
      try {
        new Work().fail(1);
      } catch (e:String) {
      }
      return 300;
    }
  }
}
import zindo.profiler.*;
profile(true);
Work.run();
profile(false);
Work.run();
)";

// While the script wants details, and behind that.
constexpr const char* kDetails = R"(on
<
line 19
> global global$init
> Work$ Work$cinit
<
<
> Work$ Work$/run
file test.od3
line 8
line 9
line 10
> Work Work
file test.od3
line 4
<
> Work Work/fail
file test.od3
line 5
line 6
catch Work$ Work$/run
line 13
<
line 20
> global global/zindo.profiler::profile
)";
// Without details the line records are gone, but calls, returns, catches and files are still
// written.
constexpr const char* kRest = R"(> Work$ Work$/run
file test.od3
> Work Work
file test.od3
<
> Work Work/fail
file test.od3
catch Work$ Work$/run
<
)";

bool has(const std::string& text, const char* piece) {
    return text.find(piece) != text.npos;
}

TEST(Profiler, WritesTheCallsAndLinesOfTheSecondMachine) {
    // The + turns each lambda into a plain function pointer, so that the list has one type. Both
    // settings must give the same text.
    for (void (*configure)(Configuration&) : {+[](Configuration& config) { config.od3Mir = true; },
                                              +[](Configuration& config) { config.od3Mir = false; }}) {
        const std::vector<std::string> streams = profile(kCalls, configure);
        ASSERT_EQ(streams.size(), 1u);
        const ProfileReader reader(streams[0]);
        const std::string text = reader.text();
        EXPECT_TRUE(text.starts_with("header, scripts control\n")) << text;
        // The slice begins with the on line and stops before off, just as kDetails ends with the
        // call of profile(false), whose return no longer counts.
        const size_t begin = text.find("on\n"), end = text.find("off\n");
        EXPECT_EQ(text.substr(begin, end - begin), kDetails);
        EXPECT_TRUE(has(text.substr(end), kRest)) << text;
        EXPECT_FALSE(has(text.substr(end), "line"));
        EXPECT_TRUE(has(text, "code file://") && has(text, "profiled.zmv VMZ")) << text;
    }
}

// Small methods that compiled callers take in, with and without errors, and what else calls scripts.
constexpr const char* kBusy = R"(#movie 10 100x100 20
package {
  public class Point2 {
    private var _x:Number;
    public function Point2(x:Number = 1) { _x = x; }
    public function get x():Number { return _x; }
    public function set x(value:Number):void { _x = value; }
    public function square():Number { return x * x; }
    public function checked(n:int):int {
      if (n % 7 == 0) throw n;
      return n;
    }
    public function sum(count:int):int {
      var s:int = 0;
      for (var i:int = 0; i < count; i++) s += i;
      return s;
    }
  }
  public class Point3 extends Point2 {
    override public function square():Number { return super.square() + 1; }
  }
}
function order(a:Number, b:Number):Number { return a - b; }
function turn(n:int):Number {
  var point:Point2 = n % 3 ? new Point2(n) : new Point3(), all:Number = point.square();
  point.x += n;
  try {
    all += point.checked(n) + point.sum(n % 5);
  } catch (e:int) {
    all -= e;
  }
  var untyped:* = point;
  return all + untyped.square() + [3, 1, n].sort(order)[0];
}
function run():void { for (var i:int = 0; i < 3000; i++) turn(i); }
run();
)";

// Texts can be compared because ProfileReader leaves the times out. The movie mixes the cases over
// 3000 turns: each third makes a Point3 and each seventh throws, so turn 21 does both, while
// sort() calls order() from native code.
TEST(Profiler, WritesTheSameOfCompiledAndInterpretedCalls) {
    const std::string compiled =
        ProfileReader(profile(kBusy, [](Configuration& config) { config.od3Mir = true; }).at(0)).text();
    const std::string interpreted =
        ProfileReader(profile(kBusy, [](Configuration& config) { config.od3Mir = false; }).at(0)).text();
    EXPECT_EQ(std::ranges::count(compiled, '\n'), std::ranges::count(interpreted, '\n'));
    // The two iterators stand where the texts part. Both at the end means equal texts; otherwise
    // 300 characters of each are shown from there.
    const auto [left, right] = std::ranges::mismatch(compiled, interpreted);
    EXPECT_TRUE(left == compiled.end() && right == interpreted.end())
        << std::string(left, compiled.end()).substr(0, 300) << "\n-- but interpreted --\n"
        << std::string(right, interpreted.end()).substr(0, 300);
}

// Short calls may have the time of those before them.
TEST(Profiler, TellsWhereCompiledCodeHasSpentItsTime) {
    host::useRealClock(true);
    const ProfileReader reader(profile(R"(#movie 10 100x100 20
function loop(turns:int):int { var s:int = 0; for (var i:int = 0; i < turns; i++) s ^= i; return s; }
function small():int { return 1; }
function after(turns:int):int {
  var s:int = small();
  for (var i:int = 0; i < turns; i++) s ^= i;
  return s + small();
}
function run(turns:int):void { small(); loop(turns); small(); after(turns); }
for (var i:int = 0; i < 3000; i++) run(3);
run(20000000);
)",
                                       [](Configuration& config) { config.od3Mir = true; })
                                   .at(0));
    // Set back here so that the ASSERT below cannot leave the test with the real clock still on.
    host::useRealClock(false);
    // Searches from the back, since the run with 20000000 turns comes last, behind 3000 short
    // ones. 0 means that no line has the name.
    const auto lastOf = [&](const char* name) {
        for (size_t i = reader.lines.size(); i--;) {
            if (has(reader.lines[i], name)) return i;
        }
        return size_t{0};
    };
    constexpr uint64_t kLeast = 1000;  // microseconds that so many turns take anywhere
    const size_t loop = lastOf("/loop"), small = lastOf("/small");
    ASSERT_TRUE(loop && small > loop);
    // The line behind the last call of loop is its return, so the first difference is the time of
    // its turns. The last small is the one at the end of after, and the line before it is the
    // return of the first small there, so the second difference covers the turns of after itself.
    EXPECT_GE(reader.times[loop + 1] - reader.times[loop], kLeast);
    EXPECT_GE(reader.times[small] - reader.times[small - 1], kLeast);
}

// A movie without scripts is enough: drawing is nested in a phase, and the phase in a frame. One
// such frame among those played will do.
TEST(Profiler, WritesFramesAndDrawingOfAnyMovie) {
    const auto streams = profile(
        "#movie 8 100x100 20\n",
        [](Configuration& config) { config.frameProfilingEnable = config.rendererProfilingEnable = true; },
        odc::Language::kOd2);
    ASSERT_EQ(streams.size(), 1u);
    EXPECT_TRUE(
        has(ProfileReader(streams[0]).text(), "frame\nphase\nrender\nrender end\nphase end\nframe end\n"))
        << ProfileReader(streams[0]).text();
}

// With the sampler on, both calls of profile() still leave their marks, but nothing lies between
// them, not even the call of Work.run().
TEST(Profiler, LeavesTheScriptsToTheSampler) {
    const auto streams = profile(kCalls, [](Configuration& config) { config.od3Sampling = true; });
    ASSERT_EQ(streams.size(), 1u);
    const std::string text = ProfileReader(streams[0]).text();
    EXPECT_TRUE(has(text, "on\noff\n")) << text;
    EXPECT_FALSE(has(text, ">"));
}

}  // namespace
