#pragma once

#include "foundation/file_system.h"

// The files and folders of this machine. Has no state: any thread may use it, and each owner may have its
// own.
//
// What is only read may be named in another letter case than it has: movies come from systems that do not
// mind.
class PlatformFileSystem final : public FileSystem {
  public:
    PlatformFileStream* createTempFile() override;
    PlatformFileWriter* openForWrite(const PlatformPath& path, int32_t mode) override;
    PlatformFileStream* openForRead(const PlatformPath& path) override;
    bool exists(const PlatformPath& path) override;
    void resolve(PlatformPath& path) override;
    bool getFileSize(const PlatformPath& path, int64_t& size) override;
    bool deleteFile(const PlatformPath& path) override;
    bool rename(const PlatformPath& newPath, const PlatformPath& existingPath) override;
    bool getFileTimes(const PlatformPath& path, double& created, double& modified) override;
    uint32_t getAccess(const PlatformPath& path) override;
    DirectoryIterator* findFirst(const PlatformPath& folder, DirectoryEntry& entry) override;
    bool findNext(DirectoryIterator* iterator, DirectoryEntry& entry) override;
    bool findClose(DirectoryIterator* iterator) override;
    bool getUserDataFolder(PlatformPath& path) override;
    bool getCacheFolder(PlatformPath& path) override;
    bool getAdministratorFolder(PlatformPath& path) override;
    bool createDirectory(const PlatformPath& path) override;
    bool deleteFolder(const PlatformPath& path) override;
    bool getHomeFolder(PlatformPath& path) override;
    bool setQuarantine(const PlatformPath& path, const PlatformPath& dataUrl,
                       const PlatformPath& originUrl) override;

    // Makes an empty file of a new name among the temporary ones; its user deletes it.
    bool makeTempFilePath(PlatformPath& path, const char* suffix = "");
};
