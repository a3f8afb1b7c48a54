/*
 * Checks how the host layer finds files and folders, marks downloads, composes accents and picks
 * the user's language. The file tests work with real files below the temporary folder, while the
 * system tests compare inputs with expected texts. A path lookup has to return the spelling that
 * is on the disk, not the one that was asked for.
 */
#include "platform/host/file.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "platform/headless/headless.h"
#include "platform/host/system.h"

namespace {

namespace fs = std::filesystem;

TEST(File, ExistingPathForgivesTheCaseOfAToZ) {
    const std::string root = host::folder(host::Folder::kTemporary) + "/Movies";
    fs::create_directories(root + "/Sub");
    for (const char* name : {"/Intro.zmv", "/Sub/Über.ZMV", "/twice.zmv", "/Twice.zmv"})
        std::ofstream(root + name);
    const std::string lower = host::folder(host::Folder::kTemporary) + "/movies";
    // The "Ü" has to match exactly: "/sub/Über.zmv" finds "/Sub/Über.ZMV", but a small "ü" finds
    // nothing. An exact name wins over its twin, and "TWICE", which fits two files equally well,
    // gives the empty string, as does a relative path.
    const struct {
        std::string path, found;
    } cases[] = {
        {root + "/Intro.zmv", root + "/Intro.zmv"},
        {lower + "/INTRO.zmv", root + "/Intro.zmv"},
        {lower + "/sub/Über.zmv", root + "/Sub/Über.ZMV"},
        {root + "/sub/über.zmv", ""},
        {root + "/twice.zmv", root + "/twice.zmv"},
        {root + "/TWICE.zmv", ""},
        {root + "/none.zmv", ""},
        {"Intro.zmv", ""},
        {"", ""},
        {"/", "/"},
    };
    for (const auto& c : cases) EXPECT_EQ(host::existingPath(c.path), c.found) << c.path;
}

TEST(File, FoldersOfTestsLieInTheTemporaryOneUntilChosen) {
    const std::string temporary = host::folder(host::Folder::kTemporary);
    struct stat info;
    ASSERT_EQ(stat(temporary.c_str(), &info), 0);
    EXPECT_EQ(info.st_mode & 0777, 0700u);
    EXPECT_EQ(host::folder(host::Folder::kData).rfind(temporary, 0), 0u);
    host::setFolder(host::Folder::kAdministrator, "/tmp/admin");
    EXPECT_EQ(host::folder(host::Folder::kAdministrator), "/tmp/admin");
}

TEST(File, FirstDownloadMarkStays) {
    const std::string path = host::folder(host::Folder::kTemporary) + "/file";
    // The file does not exist yet, so there is nothing to mark.
    EXPECT_FALSE(host::markDownloaded(path, "http://a.test/file", ""));
    std::ofstream(path) << "x";
    EXPECT_TRUE(host::markDownloaded(path, "http://a.test/file", nullptr));
    EXPECT_TRUE(host::markDownloaded(path, "http://b.test/file", "http://b.test/"));
}

TEST(System, AccentsAreComposedAndOtherBytesKept) {
    EXPECT_EQ(host::normalizeUnicodeString("e\u0301 \uFB01"), "\u00E9 \uFB01");
    // A lone 0xE2 begins a longer UTF-8 sequence, so this text is malformed and comes back whole,
    // with even its valid accent left uncomposed.
    EXPECT_EQ(host::normalizeUnicodeString("e\u0301\xE2"), "e\u0301\xE2");
    EXPECT_EQ(host::normalizeUnicodeString(""), "");
}

TEST(System, LanguageIsTheUsersWithChinaAndTaiwanApart) {
    const std::pair<const char*, const char*> cases[] = {
        {"de_DE.UTF-8", "de"},    {"pt_BR@latin", "pt"}, {"zh_TW.UTF-8", "zh-TW"}, {"zh_HK", "zh-TW"},
        {"zh_CN.UTF-8", "zh-CN"}, {"zh", "zh-CN"},       {"C.UTF-8", "en"},        {"C", "en"},
    };
    for (auto [locale, language] : cases) {
        setenv("LANGUAGE", locale, 1);
        EXPECT_EQ(host::language(), language) << locale;
    }
    // The variable belongs to the whole process, so later tests would inherit the last locale.
    unsetenv("LANGUAGE");
}

}  // namespace
