#pragma once

#include <cstdint>

class CharBuffer;
class PlatformPath;

// Files and folders as the player sees them. Every operation reports failure by its result; none raises an
// error or logs. Whoever gets an open file deletes it; that closes it.

class PlatformFile {
  public:
    // Any other origin counts from the current position.
    enum Origin : int32_t { kFromHere = 0, kFromStart = 1, kFromEnd = 2 };

    virtual ~PlatformFile() = default;
    virtual bool getPosition(int64_t& position) = 0;  // -1 on failure
    virtual bool getSize(int64_t& size) = 0;          // 0 on failure
    virtual bool seek(int64_t offset, int32_t origin, int64_t& position) = 0;
    // True unless nothing could be read because of an error; the end of the file counts as one.
    virtual bool read(void* buffer, uint32_t count, uint32_t& countRead) = 0;
};

class PlatformFileStream : public PlatformFile {
  public:
    virtual bool write(const void* data, uint32_t count) = 0;  // at the current position
};

class PlatformFileWriter {
  public:
    virtual ~PlatformFileWriter() = default;
    // At the end of the file; false unless all of it was written.
    virtual bool write(const void* data, uint32_t count) = 0;
};

struct DirectoryEntry;
struct DirectoryIterator;  // the platform's own record

class FileSystem {
  public:
    enum WriteMode : int32_t { kAppend = 0, kReplace = 1 };
    enum Access : uint32_t { kMissing = 0, kExisting = 1, kReadable = 2, kWritable = 3 };

    virtual ~FileSystem() = default;
    // The file is deleted from the disk when it is closed.
    virtual PlatformFileStream* createTempFile() = 0;
    // Makes the file when it is missing.
    virtual PlatformFileWriter* openForWrite(const PlatformPath& path, int32_t mode) = 0;
    // Null: errno tells why. It is ENOENT also for a folder, pipe or device.
    virtual PlatformFileStream* openForRead(const PlatformPath& path) = 0;
    virtual bool exists(const PlatformPath& path) = 0;
    // What reading it would open: in its true letter case, links followed. As it is when nothing is there.
    virtual void resolve(PlatformPath&) {}
    virtual bool getFileSize(const PlatformPath& path, int64_t& size) = 0;
    virtual bool deleteFile(const PlatformPath& path) = 0;
    // Gives the item the last component of the new path; it stays in its folder.
    virtual bool rename(const PlatformPath& newPath, const PlatformPath& existingPath) = 0;
    // Milliseconds since 1970.
    virtual bool getFileTimes(const PlatformPath& path, double& created, double& modified) = 0;
    virtual uint32_t getAccess(const PlatformPath& path) = 0;
    // Null for a folder without entries. `findClose` takes null, too.
    virtual DirectoryIterator* findFirst(const PlatformPath& folder, DirectoryEntry& entry) = 0;
    virtual bool findNext(DirectoryIterator* iterator, DirectoryEntry& entry) = 0;
    virtual bool findClose(DirectoryIterator* iterator) = 0;
    // Each of the folders may be missing on the disk.
    virtual bool getUserDataFolder(PlatformPath& path) = 0;
    virtual bool getCacheFolder(PlatformPath& path) = 0;
    virtual bool getAdministratorFolder(PlatformPath& path) = 0;  // settings for all users of this machine
    virtual bool createDirectory(const PlatformPath& path) = 0;   // with every missing folder above it
    virtual bool deleteFolder(const PlatformPath& path) = 0;      // only an empty one
    virtual bool getHomeFolder(PlatformPath& path) = 0;
    virtual bool setQuarantine(const PlatformPath&, const PlatformPath& /*dataUrl*/,
                               const PlatformPath& /*originUrl*/) {
        return true;
    }
};
