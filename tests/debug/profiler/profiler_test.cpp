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
    std::string folder;
    {
        Application application;
        Configuration& config = application.globals.config;
        config.profilingOutputFileEnable = true;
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
    for (void (*configure)(Configuration&) : {+[](Configuration& config) { config.od3Mir = true; },
                                              +[](Configuration& config) { config.od3Mir = false; }}) {
        const std::vector<std::string> streams = profile(kCalls, configure);
        ASSERT_EQ(streams.size(), 1u);
        const ProfileReader reader(streams[0]);
        const std::string text = reader.text();
        EXPECT_TRUE(text.starts_with("header, scripts control\n")) << text;
        const size_t begin = text.find("on\n"), end = text.find("off\n");
        EXPECT_EQ(text.substr(begin, end - begin), kDetails);
        EXPECT_TRUE(has(text.substr(end), kRest)) << text;
        EXPECT_FALSE(has(text.substr(end), "line"));
        EXPECT_TRUE(has(text, "code file://") && has(text, "profiled.zmv VMZ")) << text;
    }
}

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

TEST(Profiler, LeavesTheScriptsToTheSampler) {
    const auto streams = profile(kCalls, [](Configuration& config) { config.od3Sampling = true; });
    ASSERT_EQ(streams.size(), 1u);
    const std::string text = ProfileReader(streams[0]).text();
    EXPECT_TRUE(has(text, "on\noff\n")) << text;
    EXPECT_FALSE(has(text, ">"));
}

}  // namespace
