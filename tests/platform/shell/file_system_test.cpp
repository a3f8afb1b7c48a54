// Files and folders, text encodings and keys as the player sees them.
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <memory>
#include <string>

#include "foundation/platform_path.h"
#include "foundation/strings/byte_text.h"
#include "foundation/strings/utf.h"
#include "platform/headless/headless.h"
#include "platform/shell/file_system.h"
#include "platform/shell/key_codes.h"
#include "platform/shell/text_encodings.h"

namespace {

// Gives each test a folder named after it, below the user data folder, so that tests can use the
// same file names. The helpers go through the PlatformFileSystem under test rather than the
// standard library, so they exercise it too.
class FileSystemTest : public testing::Test {
  protected:
    void SetUp() override {
        ASSERT_TRUE(files.getUserDataFolder(folder));
        folder.appendComponent(testing::UnitTest::GetInstance()->current_test_info()->name());
        ASSERT_TRUE(files.createDirectory(folder));
    }
    PlatformPath in(const char* name) {
        PlatformPath path = folder;
        path.appendComponent(name);
        return path;
    }
    // Replaces the file unless told to append. The writer is destroyed on return, before a test
    // reads the file back.
    void write(const char* name, const std::string& text, int mode = FileSystem::kReplace) {
        std::unique_ptr<PlatformFileWriter> file(files.openForWrite(in(name), mode));
        ASSERT_TRUE(file && file->write(text.data(), uint32_t(text.size())));
    }
    // Returns at most 64 bytes. "(none)" means that the path could not be opened, an empty string
    // that it was opened but the read failed, as it does at the end of a file.
    std::string read(const PlatformPath& path) {
        std::unique_ptr<PlatformFileStream> file(files.openForRead(path));
        if (!file) return "(none)";
        char text[64];
        uint32_t count;
        return file->read(text, sizeof text, count) ? std::string(text, count) : "";
    }

    PlatformFileSystem files;
    PlatformPath folder;
};

TEST_F(FileSystemTest, FilesAreWrittenReadRenamedAndFound) {
    write("a.txt", "one");
    write("a.txt", " two", FileSystem::kAppend);
    EXPECT_EQ(read(in("a.txt")), "one two");
    write("a.txt", "three");
    EXPECT_EQ(read(in("A.TXT")), "three");  // movies do not mind the letter case
    EXPECT_EQ(read(in("b.txt")), "(none)");
    // A folder exists, but it does not open as a file.
    EXPECT_EQ(read(folder), "(none)");

    int64_t size;
    double created, modified;
    EXPECT_TRUE(files.getFileSize(in("a.txt"), size) && size == 5);
    // A failed call must also set the size to 0, since the variable still holds the 5 of the call
    // before.
    EXPECT_FALSE(files.getFileSize(in("b.txt"), size) || size);
    EXPECT_TRUE(files.getFileTimes(in("a.txt"), created, modified) && modified >= created && created > 1e12);
    EXPECT_EQ(files.getAccess(in("a.txt")), FileSystem::kWritable);
    EXPECT_EQ(files.getAccess(in("b.txt")), FileSystem::kMissing);

    // The new name comes first and the old path second. Of the new one just c.txt is used.
    EXPECT_TRUE(files.rename(PlatformPath("/elsewhere/c.txt"), in("a.txt")));  // it stays in its folder
    EXPECT_EQ(read(in("c.txt")), "three");
    EXPECT_TRUE(files.deleteFile(in("c.txt")));
    EXPECT_FALSE(files.exists(in("c.txt")) || files.deleteFile(in("c.txt")));
}

TEST_F(FileSystemTest, PositionsWithinAFile) {
    write("a", "0123456789");
    std::unique_ptr<PlatformFileStream> file(files.openForRead(in("a")));
    int64_t position;
    uint32_t count;
    char text[8];
    // Four back from the end of ten bytes is position 6, which leaves four for the next read
    // although it asks for eight.
    EXPECT_TRUE(file->seek(-4, PlatformFile::kFromEnd, position) && position == 6);
    EXPECT_TRUE(file->read(text, 8, count) && count == 4);   // as much as there is
    EXPECT_FALSE(file->read(text, 8, count) || count != 0);  // nothing at the end
    // A refused seek reports -1 but does not move the file: it is still at 10, so going back 3
    // from here gives 7 below.
    EXPECT_FALSE(file->seek(-1, PlatformFile::kFromStart, position) || position != -1);
    EXPECT_TRUE(file->seek(-3, PlatformFile::kFromHere, position) && position == 7);
}

TEST_F(FileSystemTest, FoldersAreMadeListedAndRemoved) {
    PlatformPath deep = in("x/y/z");
    // Missing parents are made as well, and a folder that is there already counts as success.
    EXPECT_TRUE(files.createDirectory(deep) && files.createDirectory(deep));
    write("file", "");
    EXPECT_FALSE(files.createDirectory(in("file/below")));
    EXPECT_FALSE(files.deleteFolder(in("x")));  // it is not empty

    DirectoryEntry entry;
    // An empty folder gives no iterator, so there is nothing to close.
    EXPECT_EQ(files.findFirst(deep, entry), nullptr);
    // findFirst fills in the first entry itself, which is why the loop tests findNext only after
    // using one.
    DirectoryIterator* all = files.findFirst(folder, entry);
    std::string found;
    do {
        found += entry.name.native();
        found += entry.isFolder ? "/ " : " ";
        // What is listed may go meanwhile.
        if (!entry.isFolder) files.deleteFile(in(entry.name.native()));
    } while (files.findNext(all, entry));
    files.findClose(all);
    // The order of a listing is up to the file system, so both are right.
    EXPECT_TRUE(found == "x/ file " || found == "file x/ ") << found;
}

TEST_F(FileSystemTest, TemporaryFilesNeverMeet) {
    PlatformPath named;
    // The file exists from here on, not just its name, so the test has to delete it.
    ASSERT_TRUE(files.makeTempFilePath(named, ".ps"));
    // The two get different lengths: if they shared one file, the size of the first would not be
    // 1.
    std::unique_ptr<PlatformFileStream> a(files.createTempFile()), b(files.createTempFile());
    ASSERT_TRUE(a && b && a->write("a", 1) && b->write("bb", 2));
    int64_t size;
    EXPECT_TRUE(a->getSize(size) && size == 1);
    EXPECT_TRUE(files.exists(named));
    files.deleteFile(named);
}

TEST(TextEncodings, OldTextsBecomeUtf8AndBack) {
    installTextEncodings();
    // Each row is converted from bytes to utf8 and, separately, from utf8 to back. The two ends
    // differ only for the half character: it becomes U+FFFD, which code page 932 cannot hold and
    // writes as a question mark.
    struct {
        int encoding;
        const char *bytes, *utf8, *back;
    } cases[] = {
        {kEncodingShiftJis, "\x82\xa0\x41",
         "\xE3\x81\x82"
         "A",
         "\x82\xa0\x41"},
        {kEncodingKeyboardScript, "\x80\xE9", "\xE2\x82\xAC\xC3\xA9", "\x80\xE9"},
        {kEncodingSystemScript, "\xE9\x81", "\u00E9\u0081", "\xE9\x81"},
        {1251, "\xC0", "\xD0\x90", "\xC0"},
        {932, "\x82", "\xEF\xBF\xBD", "?"},  // half a character
        {10000, "\x8E", "\u00E9", "\x8E"},
        {99999, "\xE9", "\u00E9", "\xE9"},  // no such code page
        {37, "\x81", "a", "\x81"},
        {720, "\xE0", "\u0636", "\xE0"},
        {708, "\xC7", "\u0627", "\xC7"},
        {10001, "\x82\xA0", "\u3042", "\x82\xA0"},
        {10029, "\xDB", "\u0158", "\xDB"},
        {38598, "\xE0", "\u05D0", "\xE0"},
        {50220, "\x1B$B$\"\x1B(B!", "\u3042!", "\x1B$B$\"\x1B(B!"},
        {50225, "\x1B$)C\x0E\x30\x21\x0F!", "\uAC00!", "\x1B$)C\x0E\x30\x21\x0F!"},
        {51936, "\xD6\xD0", "\u4E2D", "\xD6\xD0"},
        {52936, "~{VP~}!", "\u4E2D!", "~{VP~}!"},
        {65000, "+Ti0-a",
         "\u4E2D"
         "a",
         "+Ti0-a"},
    };
    for (const auto& c : cases) {
        std::unique_ptr<char[]> utf8(convertToUtf8(c.bytes, c.encoding)),
            back(convertFromUtf8(c.utf8, c.encoding));
        EXPECT_STREQ(utf8.get(), c.utf8) << c.encoding;
        EXPECT_STREQ(back.get(), c.back) << c.encoding;
    }
    // This byte is an e with an acute accent in code page 10000 and takes two bytes in UTF-8, so
    // 5000 become 10000. The result must be sized for the output, not for the input.
    std::string longText(5000, '\x8E');
    OwnedText converted = convertToUtf8(longText.c_str(), 10000);
    EXPECT_EQ(strlen(converted.get()), 10000u);
}

TEST(TextEncodings, TheSystemsScriptIsThatOfTheUsersLanguage) {
    const struct {
        const char *language, *bytes, *utf8;
    } cases[] = {{"de_DE.UTF-8", "gr\xFCn", "gr\u00FCn"},
                 {"C", "\x80", "\u20AC"},
                 {"pl_PL", "\xB9\xEA", "\u0105\u0119"},
                 {"ru_RU.UTF-8", "\xC4\xE0", "\u0414\u0430"},
                 {"el", "\xCD\xE1", "\u039D\u03B1"},
                 {"tr_TR", "\xFD\xFE", "\u0131\u015F"},
                 {"lt_LT", "\xF0", "\u0161"},
                 {"he_IL", "\xF9", "\u05E9"},
                 {"ar", "\xC7", "\u0627"},
                 {"vi_VN", "\xF0", "\u0111"},
                 {"th_TH", "\xA1", "\u0E01"},
                 {"ja_JP.UTF-8", "\x93\xFA", "\u65E5"},
                 {"ko_KR", "\xC7\xD1", "\uD55C"},
                 {"zh_CN.UTF-8", "\xD6\xD0", "\u4E2D"},
                 {"zh_TW.UTF-8", "\xA4\xA4", "\u4E2D"},
                 {"en_GB", "\xE9", "\u00E9"}};
    for (const auto& c : cases) {
        // The language is looked up when the encodings are installed, so each row sets it first
        // and installs them again. After the loop the same two steps bring back the usual state.
        setenv("LANGUAGE", c.language, 1);
        installTextEncodings();
        EXPECT_STREQ(OwnedText(convertToUtf8(c.bytes, kEncodingSystemScript)).get(), c.utf8) << c.language;
        EXPECT_STREQ(OwnedText(convertFromUtf8(c.utf8, kEncodingSystemScript)).get(), c.bytes) << c.language;
        // The row itself tells whether the language is a double-byte one: two bytes that make a
        // single character of three in UTF-8, as in Japanese. The two Russian bytes make two
        // characters, four bytes in UTF-8, and the Thai row has three but comes from one byte.
        EXPECT_EQ(isDoubleByteSystem(), strlen(c.bytes) == 2 && strlen(c.utf8) == 3) << c.language;
    }
    unsetenv("LANGUAGE");
    installTextEncodings();
}

TEST(KeyCodes, KeysHaveTheNumbersThatScriptsKnow) {
    // key is the place on the keyboard and character what the layout types there. A Latin letter
    // decides the code, so 0x0C with an a gives A, while a Cyrillic one on the same key falls back
    // on the place and gives Q. The movie's version matters too: a dot on 0x0E gives 0 in version
    // 8 but E in version 10.
    struct {
        uint8_t key;
        uint32_t character;
        int version;
        uint32_t expectedKey;
        bool special, keypad;
        int32_t code;
    } cases[] = {
        {0x0C, 'a', 10, 'a', false, false, 'A'},  // on a French keyboard
        {0x0C, 'a', 9, 'a', false, false, 'A'},
        {0x29, 'M', 9, 'M', false, false, 'M'},
        {0x0C, 0x439, 10, 0x439, false, false, 'Q'},  // on a Russian one
        {0x0E, '.', 8, '.', false, false, 0},         // on a Dvorak keyboard: not Delete
        {0x0E, '.', 10, '.', false, false, 'E'},
        {0x0A, '<', 8, '<', false, false, '<'},
        {0x7B, 0, 9, KeyEvent::kLeft, true, false, 37},
        {0x12, '1', 8, '1', false, false, 49},
        {0x57, '5', 10, '5', false, true, 0x65},
        {0x5B, '8', 8, '8', false, true, 0x68},
        {0x4E, '-', 9, '-', false, true, 0x6D},
        {0x57, 0, 8, 0, false, true, 0x65},  // without Num Lock
        {0x7F, 0x444, 10, 0x444, false, false, 0x444},
        {0x24, 0, 8, KeyEvent::kEnter, true, false, 13},
    };
    for (const auto& c : cases) {
        // Shift is the one modifier passed, so the last check also shows that it is not taken for
        // Ctrl.
        KeyEvent event = buildKeyEvent(c.character, c.key, host::kShift);
        EXPECT_EQ(event.key, c.expectedKey) << int(c.key);
        EXPECT_EQ(event.isSpecialKey, c.special);
        EXPECT_EQ(event.keypad, c.keypad);
        EXPECT_EQ(event.location, c.keypad ? 3u : 0u);
        EXPECT_EQ(event.scriptKeyCode(c.version), c.code) << int(c.key);
        EXPECT_TRUE(event.shift && !event.controlOrCommand);
    }
}

}  // namespace
