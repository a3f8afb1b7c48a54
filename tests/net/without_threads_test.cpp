#include <gtest/gtest.h>

#include "foundation/platform_path.h"
#include "net/io/file_job.h"
#include "net/io/host_lookup.h"
#include "platform/shell/file_system.h"
#include "tests/support/no_more_threads.h"

// Where the system limits the threads of a user, what needs one fails as if its server were missing.
namespace {

TEST(WithoutThreads, OnlyReadingGoesOn) {
    PlatformFileSystem files;
    const NoMoreThreads none;
    const auto lookup = HostLookup::start("localhost", 80);
    EXPECT_TRUE(lookup->hasEnded());
    EXPECT_FALSE(lookup->first());
    const auto program = [&files] {
        return std::unique_ptr<PlatformFileStream>(files.openForRead(PlatformPath("/bin/true")));
    };
    const auto reading = FileJob::load(program, 1 << 20);
    reading->finish();  // it has ended already, unless an earlier test has left a thread for it
    EXPECT_EQ(reading->state(), FileJob::kDone);
    EXPECT_EQ(FileJob::save(files, "/dev/null", {1}, "")->state(), FileJob::kFailed);
}

}  // namespace
