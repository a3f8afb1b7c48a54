/*
 * Exercises PlayerGlobals on a file system that is a map from path to content. A test fills
 * disk.files, calls globals.init(disk), and looks at the settings, trust levels or answers that
 * follow, or at what was written back into the map. Calling init() again reads the changed disk
 * anew. /data, /home and /etc play the folders for user data, home and administrator. The leak
 * report is tested apart from the disk, with pages taken straight from the region.
 */
#include "foundation/player_globals.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <cstring>
#include <map>
#include <memory>
#include <set>

#include "foundation/file_system.h"
#include "foundation/worker_pool.h"
#include "memory/region.h"

// Holds the names that findFirst() collected, so later changes to the map do not disturb a
// listing. It is outside the unnamed namespace because it has to be the same type that
// FileSystem's functions name.
struct DirectoryIterator {
    std::vector<std::string> names;
    size_t next = 0;
};

namespace {

// A disk in memory that can be full, and whose files can refuse to be read.
struct Disk : FileSystem {
    std::map<std::string, std::string> files;
    std::set<std::string> unreadable, damaged;  // cannot be opened; can, but end in an error
    // Bytes that can still be written, shared by all files. Emptying a file gives nothing back.
    size_t room = 1 << 20;
    bool hasFolders = true;

    struct Reader : PlatformFileStream {
        std::string data;
        size_t at = 0;
        bool isDamaged = false;
        bool getPosition(int64_t& position) override { return position = int64_t(at), true; }
        bool getSize(int64_t& size) override { return size = int64_t(data.size()), true; }
        bool seek(int64_t, int32_t, int64_t&) override { return false; }
        bool read(void* buffer, uint32_t count, uint32_t& countRead) override {
            // A damaged file still reports its full size but yields only the first half: of the 15
            // bytes of "MaxWarnings = 1", 7 arrive, and the next read fails as at an ordinary end.
            size_t end = isDamaged ? data.size() / 2 : data.size();
            // At most 1000 bytes a call, so a caller that does not loop gets a longer file cut
            // short.
            countRead = uint32_t(std::min<size_t>({count, end - at, 1000}));
            memcpy(buffer, data.data() + at, countRead);
            at += countRead;
            return countRead > 0;
        }
        bool write(const void*, uint32_t) override { return false; }
    };
    struct Writer : PlatformFileWriter {
        Disk& disk;
        std::string path;
        Writer(Disk& d, const char* p) : disk(d), path(p) {}
        bool write(const void* data, uint32_t count) override {
            // A write that does not fit leaves its beginning in the file and then reports failure,
            // as a full disk can.
            size_t fits = std::min<size_t>(count, disk.room);
            disk.files[path].append(static_cast<const char*>(data), fits);
            disk.room -= fits;
            return fits == count;
        }
    };

    PlatformFileStream* openForRead(const PlatformPath& path) override {
        auto file = files.find(path.utf8());
        if (file == files.end() || unreadable.count(path.utf8())) {
            // Callers can tell a missing file from a refused one by errno, as with a real open.
            errno = file == files.end() ? ENOENT : EACCES;
            return nullptr;
        }
        auto* reader = new Reader;
        reader->data = file->second;
        reader->isDamaged = damaged.count(path.utf8());
        return reader;
    }
    PlatformFileWriter* openForWrite(const PlatformPath& path, int32_t mode) override {
        if (unreadable.count(path.utf8())) {
            return nullptr;
        }
        // In another mode the content stays, and since a Writer only appends, new text goes behind
        // it.
        if (mode == kReplace) {
            files[path.utf8()].clear();
        }
        return new Writer(*this, path.utf8());
    }
    bool exists(const PlatformPath& path) override { return files.count(path.utf8()); }
    // Matches by the folder's path and a slash, without which /data/Logs2 would count as part of
    // /data/Logs. Files in deeper folders come back with the slashes in their names. The iterator
    // passes to the caller only if there is a first entry; otherwise it is freed here and the
    // result is null.
    DirectoryIterator* findFirst(const PlatformPath& folder, DirectoryEntry& entry) override {
        auto iterator = std::make_unique<DirectoryIterator>();
        std::string start = std::string(folder.utf8()) + "/";
        for (const auto& [path, data] : files) {
            if (path.compare(0, start.size(), start) == 0) {
                iterator->names.push_back(path.substr(start.size()));
            }
        }
        return findNext(iterator.get(), entry) ? iterator.release() : nullptr;
    }
    bool findNext(DirectoryIterator* iterator, DirectoryEntry& entry) override {
        if (iterator->next == iterator->names.size()) {
            return false;
        }
        entry.name.setUtf8(iterator->names[iterator->next++].c_str());
        // The map has no folders, so an entry with this name plays one, whatever its content.
        entry.isFolder = entry.name.utf8() == std::string("folder");
        return true;
    }
    bool findClose(DirectoryIterator* iterator) override { return delete iterator, true; }
    // Fails without touching the path when the disk has no folders.
    bool folder(const char* name, PlatformPath& path) { return hasFolders && (path.setUtf8(name), true); }
    bool getUserDataFolder(PlatformPath& path) override { return folder("/data", path); }
    bool getHomeFolder(PlatformPath& path) override { return folder("/home", path); }
    bool getAdministratorFolder(PlatformPath& path) override { return folder("/etc", path); }
    bool createDirectory(const PlatformPath&) override { return hasFolders; }

    PlatformFileStream* createTempFile() override { return nullptr; }
    bool getFileSize(const PlatformPath& path, int64_t& size) override {
        const auto file = files.find(path.utf8());
        size = file == files.end() ? 0 : int64_t(file->second.size());
        // An empty file is answered like a missing one: size 0 and false.
        return size > 0;
    }
    bool deleteFile(const PlatformPath&) override { return false; }
    bool rename(const PlatformPath&, const PlatformPath&) override { return false; }
    bool getFileTimes(const PlatformPath&, double&, double&) override { return false; }
    uint32_t getAccess(const PlatformPath&) override { return kMissing; }
    bool getCacheFolder(PlatformPath&) override { return false; }
    bool deleteFolder(const PlatformPath&) override { return false; }
};

struct Globals : testing::Test {
    Disk disk;
    PlayerGlobals globals;
};

TEST_F(Globals, BothConfigurationFiles) {
    disk.files["/data/bv.cfg"] = "MaxWarnings = 1";
    disk.files["/etc/bvs.cfg"] = "FullScreenDisable = 1\nSettingsSubdomain = intra";
    globals.init(disk);
    EXPECT_EQ(globals.config.maxWarnings, 1);
    EXPECT_EQ(globals.settingsSiteUrl, "https://intra.zindo.invalid");
    EXPECT_EQ(globals.getOptionFlags().value, 1);

    // The file in /home now wins over the one in /data, which still says 1. The administrator's 6
    // wins over the user's 5, DisableSockets has no effect from a user's file, and a subdomain
    // with a slash in it is refused in favour of the default address.
    disk.files["/home/bv.cfg"] =
        "MaxWarnings = 2\nScriptStuckTimeout = 5\nFullScreenDisable = 0\nDisableSockets = 1";
    disk.files["/etc/bvs.cfg"] = "ScriptStuckTimeout = 6\nSettingsSubdomain = evil.test/";
    globals.getOptionFlags().set(0);
    globals.init(disk);
    EXPECT_EQ(globals.config.maxWarnings, 2);
    EXPECT_EQ(globals.config.scriptStuckTimeout, 6);
    EXPECT_FALSE(globals.config.disableSockets);
    EXPECT_EQ(globals.settingsSiteUrl, "https://settings.zindo.invalid");
    EXPECT_EQ(globals.getOptionFlags().value, 0);

    // A refused file in /home does not bring back the 1 from /data: the setting stays at -1, and
    // no problem is reported for a user's file.
    disk.unreadable = {"/home/bv.cfg"};
    globals.init(disk);
    EXPECT_EQ(globals.config.maxWarnings, -1);
    EXPECT_EQ(globals.configProblem, "");

    disk.damaged = {"/etc/bvs.cfg"};
    globals.init(disk);
    EXPECT_EQ(globals.configProblem,
              "The administrator's settings in /etc/bvs.cfg cannot be read: Input/output error.");
    // A missing administrator's file is no problem, and init() clears the message of the previous
    // run.
    disk.files.erase("/etc/bvs.cfg");
    globals.init(disk);
    EXPECT_EQ(globals.configProblem, "");
}

TEST_F(Globals, TrustFiles) {
    // An empty line and a relative path grant nothing, and a carriage return before the newline is
    // not part of the path.
    disk.files["/etc/VovadIdevidTrust/a"] = "/admin/movies/\n\nrelative\r\n";
    // The byte order mark and the blanks around a path are dropped, and "x/.." is resolved, so the
    // first line trusts /user/one.zmv.
    disk.files["/data/VovadIdevidTrust/b"] = "\xEF\xBB\xBF/user/x/../one.zmv\n  /user/dir  \r\n";
    disk.files["/home/VovadIdevidTrust/c"] = "/home/dir";
    disk.files["/data/VovadIdevidTrust/folder"] = "/never";
    disk.files["/data/VovadIdevidTrust/secret"] = "/never";
    disk.unreadable = {"/data/VovadIdevidTrust/secret"};
    struct Case {
        const char* url;
        // The second level is for allowUserLocalTrust being off, when just the entries from /etc
        // count.
        int32_t level, levelWithoutUser;
    };
    // An entry covers itself and what lies below it, not names that merely begin alike, such as
    // movies2. The query is cut off, and %2e%2e is decoded and resolved first, which turns
    // /admin/movies/%2e%2e/a into /admin/a.
    const Case cases[] = {
        {"file:///admin/movies", 3, 3},    {"file:///admin/movies/a/b.zmv?x", 3, 3},
        {"file:///admin/movies2/a", 0, 0}, {"file:///admin/movies/%2e%2e/a", 0, 0},
        {"file:///admin", 0, 0},           {"file:///user/one.zmv", 3, 0},
        {"file:///user/one.zmv2", 0, 0},   {"file:///user/dir/m.zmv", 3, 0},
        {"file:///home/dir/m.zmv", 3, 0},  {"file:///never/m.zmv", 0, 0},
        {"file:///relative", 0, 0},        {"http://h.test/admin/movies/a", 0, 0},
        {"/admin/movies/a", 0, 0},
    };
    // The trust folders in /data and /home both count, whichever of the two holds the user's
    // configuration.
    for (const char* userFile : {"/data/bv.cfg", "/home/bv.cfg"}) {
        disk.files[userFile] = "";
        globals.release();
        globals.init(disk);
        EXPECT_TRUE(globals.hasTrustEntries());
        for (const Case& c : cases) {
            // The setting is consulted at each question, so it can change without loading the
            // entries again.
            globals.config.allowUserLocalTrust = true;
            EXPECT_EQ(globals.trustLevelOfUrl(c.url), c.level) << c.url;
            globals.config.allowUserLocalTrust = false;
            EXPECT_EQ(globals.trustLevelOfUrl(c.url), c.levelWithoutUser) << c.url;
        }
    }
}

TEST_F(Globals, TraceLog) {
    globals.init(disk);
    globals.writeTrace("%s\n", "not wanted");
    EXPECT_TRUE(disk.files.empty());

    disk.files["/home/bv.cfg"] = "TraceOutputFileEnable = 1";
    disk.files["/data/Logs/zindolog.txt"] = "old";
    globals.init(disk);
    // Starting with the trace enabled empties the log of the previous run.
    EXPECT_EQ(disk.files["/data/Logs/zindolog.txt"], "");
    // Percent signs in an argument are written as they stand; only the first parameter is a
    // format.
    globals.writeTrace("%s\n", "%s%n%d");
    globals.writeTrace("%s\n", "two");
    EXPECT_EQ(disk.files["/data/Logs/zindolog.txt"], "%s%n%d\ntwo\n");

    // Of "lost\n" three bytes fit. The failure must not stop later writes, so "back" follows
    // directly on "los".
    disk.room = 3;
    globals.writeTrace("%s\n", "lost");
    disk.room = 100;
    globals.writeTrace("%s\n", "back");
    EXPECT_EQ(disk.files["/data/Logs/zindolog.txt"], "%s%n%d\ntwo\nlosback\n");

    std::string heard;
    globals.traceSinkContext = &heard;
    // A lambda without captures converts to a function pointer, so the string travels through the
    // context.
    globals.traceSink = [](void* context, const char* text) { *static_cast<std::string*>(context) += text; };
    globals.writeTrace("%s\n", "heard");
    EXPECT_EQ(heard, "heard\n");
}

TEST_F(Globals, OtherLogs) {
    disk.files["/home/bv.cfg"] = "PolicyFileLog = 1";
    disk.files["/data/Logs/policyfiles.txt"] = "old";
    globals.init(disk);
    // The text is written as it is, not used as a format. The old content has gone in spite of
    // kAppend because init() emptied the file.
    globals.writeLogFile("policyfiles.txt", "a%s\n", FileSystem::kAppend);
    globals.writeLogFile("policyfiles.txt", "b\n", FileSystem::kAppend);
    EXPECT_EQ(disk.files["/data/Logs/policyfiles.txt"], "a%s\nb\n");
    // With this setting init() leaves the file alone.
    disk.files["/home/bv.cfg"] += "\nPolicyFileLogAppend = 1";
    globals.init(disk);
    EXPECT_EQ(disk.files["/data/Logs/policyfiles.txt"], "a%s\nb\n");
}

TEST_F(Globals, WithoutAnyFolder) {
    disk.hasFolders = false;
    // The first round uses globals that were never started, the second ones that were started and
    // released. Each call has to fail quietly in both.
    for (bool started : {false, true}) {
        if (started) {
            globals.init(disk);
            globals.release();
        }
        // Set by hand, so that writeTrace() does not return just because tracing is off.
        globals.config.traceOutputFileEnable = true;
        globals.writeTrace("%s", "x");
        globals.writeLogFile("x", "x", FileSystem::kReplace);
        PlatformPath path;
        EXPECT_FALSE(globals.getLogsFolder(path));
        EXPECT_FALSE(globals.hasTrustEntries());
        EXPECT_EQ(globals.trustLevelOfUrl("file:///"), 0);
    }
    EXPECT_TRUE(disk.files.empty());
}

TEST_F(Globals, AdministratorsLists) {
    // The two ProductDownloadBaseUrl lines are read as one list, so [default] at the end of the
    // first gets the address that begins the second. [end] has no address of its own and falls
    // back to the default, as the unknown "two" does.
    disk.files["/etc/bvs.cfg"] =
        "FileUploadEnabledDomain = up.test\nFileDownloadEnabledDomain = down.test\nAVHardwareEnabledDomain = "
        "av.test\n"
        "ProductDownloadBaseUrl = [one] https://1.test/ [default]\nProductDownloadBaseUrl = "
        "https://all.test/ [end]";
    globals.init(disk);
    EXPECT_TRUE(globals.isFileUploadEnabledDomain("UP.test"));
    EXPECT_FALSE(globals.isFileUploadEnabledDomain("down.test"));
    EXPECT_TRUE(globals.isFileDownloadEnabledDomain("down.test"));
    EXPECT_TRUE(globals.isAVHardwareEnabledDomain("av.test"));
    // A subdomain of a listed domain is not enabled by it.
    EXPECT_FALSE(globals.isAVHardwareEnabledDomain("x.av.test"));
    const char* products[][2] = {
        {"ONE", "https://1.test/"}, {"two", "https://all.test/"}, {"end", "https://all.test/"}};
    for (auto [product, url] : products) {
        OwnedText found = globals.getProductDownloadBaseUrl(product);
        EXPECT_STREQ(found.get(), url);
    }
}

TEST_F(Globals, ReleaseAndStartAgain) {
    // Static because the hooks are lambdas without captures, and cleared because the test can run
    // more than once in a process.
    static std::string trace;
    trace.clear();
    globals.init(disk);
    EXPECT_EQ(globals.workerPool().dispatch(1, nullptr, true), 1);
    globals.onRelease([](PlayerGlobals&) { trace += "a"; });
    globals.onRelease([](PlayerGlobals& g) {
        trace += "b";
        g.onRelease([](PlayerGlobals&) { trace += "c"; });
    });
    // The hooks run last in, first out. The one that b adds during the release runs before the
    // older a, which gives "bca", and a second release finds none left.
    globals.release();
    EXPECT_EQ(trace, "bca");
    globals.release();
    EXPECT_EQ(trace, "bca");
    disk.files["/home/bv.cfg"] = "DisableMulticoreRenderer = 1";
    globals.init(disk);
    EXPECT_EQ(globals.workerPool().dispatch(1, nullptr, true), 0);
}

TEST(LeakReport, NamesWhatIsLeft) {
    region::reserve();
    uint32_t address = region::takePages(region::Zone::kCollected, 3, false);
    testing::internal::CaptureStderr();
    writeLeakReport();
    // Once the three pages of 4096 bytes are given back, the second report must write nothing, so
    // the expected text has one line.
    region::givePages(address, 3);
    writeLeakReport();
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "zindo: 12288 bytes of collected memory are still in use\n");
}

TEST_F(Globals, AConfigurationIsReadWholeOrNotAtAll) {
    // The blank lines push the second setting beyond the first 1000 bytes, so it is found only if
    // reading goes on.
    disk.files["/home/bv.cfg"] = "MaxWarnings = 1\n" + std::string(5000, '\n') + "ScriptStuckTimeout = 5";
    globals.init(disk);
    EXPECT_EQ(globals.config.maxWarnings, 1);
    EXPECT_EQ(globals.config.scriptStuckTimeout, 5);

    // Half of the 5038 bytes still contains the whole first line. The -1 shows that it is dropped
    // nevertheless.
    disk.damaged = {"/home/bv.cfg"};
    globals.init(disk);
    EXPECT_EQ(globals.config.maxWarnings, -1);
}

}  // namespace
