#include <gtest/gtest.h>

#include "net/io/file_job.h"
#include "net/io/host_lookup.h"
#include "platform/shell/file_system.h"
#include "tests/support/no_more_threads.h"

// Where the system limits the threads of a user, what needs one fails as if its server or file were missing.
namespace {

TEST(WithoutThreads, LookupsAndFilesFail) {
    PlatformFileSystem files;
    const NoMoreThreads none;
    const auto lookup = HostLookup::start("localhost", 80);
    EXPECT_TRUE(lookup->hasEnded());
    EXPECT_FALSE(lookup->next());
    EXPECT_EQ(FileJob::load(files, "/proc/self/exe")->state(), FileJob::kFailed);
    EXPECT_EQ(FileJob::save(files, "/dev/null", {1}, "")->state(), FileJob::kFailed);
}

}  // namespace
