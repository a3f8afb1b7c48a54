/*
 * Runs copyFileSystemObject on real files below a temporary folder: what each rule does with a
 * taken name, that a broken copy leaves the target as it was, and that a refused fchmod does not
 * fail the copy. The fixture empties its folder before each test, so counting entries also reveals
 * leftovers. The lowered file size limit is put back, while the system call filter ends with its
 * thread.
 */
#include "platform/shell/copy_files.h"

#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>

#include <fstream>
#include <iterator>
#include <thread>

#include "platform/host/file.h"

namespace fs = std::filesystem;

namespace {

void write(const fs::path& path, const std::string& text) {
    std::ofstream(path) << text;
}

std::string read(const fs::path& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

struct CopyFiles : testing::Test {
    // folder is built from top, so top must be declared first.
    const fs::path top = host::folder(host::Folder::kTemporary) + "/copy", folder = top / "to";
    CopyFiles() {
        fs::remove_all(top);
        fs::create_directories(folder);
    }
};

TEST_F(CopyFiles, ATakenNameFollowsTheRule) {
    write(top / "Report.txt", "new");
    write(folder / "Report.txt", "old");
    EXPECT_EQ(copyFileSystemObject(top / "Report.txt", folder, OnClash::kFail), std::errc::file_exists);
    fs::path copy;
    // The first free number goes before the extension, so the second call finds Report 1.txt taken
    // and moves on to 2.
    EXPECT_FALSE(copyFileSystemObject(top / "Report.txt", folder, OnClash::kNumber, {}, &copy));
    EXPECT_EQ(copy.filename(), "Report 1.txt");
    EXPECT_FALSE(copyFileSystemObject(top / "Report.txt", folder, OnClash::kNumber, {}, &copy));
    EXPECT_EQ(copy.filename(), "Report 2.txt");
    EXPECT_FALSE(copyFileSystemObject(top / "Report.txt", folder, OnClash::kReplace));
    EXPECT_EQ(read(folder / "Report.txt"), "new");
    // Report.txt and its two numbered copies: replacing adds no entry.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 3);
    EXPECT_TRUE(copyFileSystemObject(folder / "Report.txt", folder, OnClash::kReplace));  // onto itself
    EXPECT_EQ(read(folder / "Report.txt"), "new");
}

TEST_F(CopyFiles, AFolderIsCopiedWholeOrNotAtAll) {
    fs::create_directories(top / "a/b/c");
    write(top / "a/b/text", "text");
    fs::create_symlink("b/text", top / "a/link");
    fs::permissions(top / "a/b/text", fs::perms::owner_all);
    ASSERT_FALSE(copyFileSystemObject(top / "a", folder, OnClash::kFail, "copy"));
    EXPECT_EQ(fs::read_symlink(folder / "copy/link"), "b/text");
    EXPECT_EQ(fs::status(folder / "copy/b/text").permissions(), fs::perms::owner_all);
    EXPECT_EQ(fs::last_write_time(folder / "copy/b/text"), fs::last_write_time(top / "a/b/text"));
    EXPECT_TRUE(copyFileSystemObject(top / "a", top / "a/b", OnClash::kFail));  // into itself
    // A link that is copied by itself becomes the file it leads to, while the one inside the
    // folder above stayed a link.
    ASSERT_FALSE(copyFileSystemObject(top / "a/link", folder, OnClash::kFail, "what it leads to"));
    EXPECT_TRUE(fs::is_regular_file(fs::symlink_status(folder / "what it leads to")));
    fs::remove(folder / "what it leads to");

    // The copy breaks off in the middle: what it was to replace is back.
    write(top / "large", std::string(100000, 'x'));
    write(folder / "large", "old");
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit small{1000, before.rlim_max};
    // A write beyond the limit raises SIGXFSZ, which would end the process; with the signal
    // ignored the write fails instead.
    const auto handler = signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    const std::error_code error = copyFileSystemObject(top / "large", folder, OnClash::kReplace);
    // The limit holds for the whole process, so it is lifted before anything else is written.
    setrlimit(RLIMIT_FSIZE, &before);
    signal(SIGXFSZ, handler);
    EXPECT_EQ(error, std::errc::file_too_large);
    EXPECT_EQ(read(folder / "large"), "old");
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 2);
}

// What a thread may do can be narrowed for good; so it is one of its own.
TEST_F(CopyFiles, DisksWithoutPermissionsTakeTheBytes) {
    write(top / "text", "text");
    write(top / "empty", "");
    std::error_code errors[2];
    std::thread([&] {
        // Loads the number of the system call. If it is fchmod, the next statement fails it with
        // EPERM; otherwise that one is skipped and the call is allowed.
        sock_filter refuseToChange[] = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
                                        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_fchmod, 0, 1),
                                        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EPERM),
                                        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW)};
        const sock_fprog program{std::size(refuseToChange), refuseToChange};
        // Without this an unprivileged thread may not install a filter.
        prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0);
        ASSERT_EQ(prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program), 0);
        errors[0] = copyFileSystemObject(top / "text", folder, OnClash::kFail);
        errors[1] = copyFileSystemObject(top / "empty", folder, OnClash::kFail);
    }).join();
    for (const std::error_code& error : errors) EXPECT_FALSE(error) << error.message();
    EXPECT_EQ(read(folder / "text"), "text");
    EXPECT_TRUE(fs::exists(folder / "empty"));
}

}  // namespace
