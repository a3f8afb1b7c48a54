#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "security/storage/storage_path.h"

class PlayerGlobals;

// The folders of this user's stored objects. Paths are absolute. Nothing here follows a symbolic link when it
// measures or deletes.

// Where one object is kept.
struct StoredFile {
    std::string path;                           // to be written
    std::string existing;                       // to be read; empty: there is none
    std::vector<std::string> olderPaths = {};   // in other roots, and where players once kept it
    std::vector<std::string> siteFolders = {};  // hold all files of its site, one in each root
    std::string shortened;                      // what the path stands for when it had to be made up
    bool mustMove = false;  // the existing file has a name that only older players look for
};

// Nothing: there is no folder for them, or nobody can tell what lies there.
std::optional<StoredFile> findStoredFile(PlayerGlobals& globals, const StoragePlace& place);

// The file of the player's own settings: nothing that movies write is ever taken for it.
std::optional<StoredFile> findSettingsFile(PlayerGlobals& globals, const StoragePlace& place);
// Does that path, from a root, lead into the folder of the settings?
bool isInSettings(const PlayerGlobals& globals, const std::string& path);

// While it lives, no other player reads this object's file to write it with changes. It makes the folders.
class StoredFolderLock {
  public:
    explicit StoredFolderLock(const std::string& path);
    ~StoredFolderLock();
    StoredFolderLock(const StoredFolderLock&) = delete;

  private:
    int folder_;
};

// Replaces the object's file, and makes its folders. False: the file is as it was.
bool writeStoredFile(const std::string& path, std::span<const uint8_t> bytes);
bool removeStoredFile(const std::string& path);  // true also when there is none

// A file that is there may still not be read: it is another user's, or its disk fails for a moment. Then
// these answer nothing, and it must not be replaced.
std::optional<std::vector<uint8_t>> readStoredFile(const std::string& path);  // empty: there is none
std::optional<int64_t> storedFileTime(const std::string& path);  // another when it was replaced; 0: none

// All files of a site, in these folders, but one; each counts as at least a kilobyte. What players that were
// killed have left does not count, and goes.
int64_t storageUsed(PlayerGlobals& globals, const std::vector<std::string>& siteFolders,
                    const std::string& except = {});
void deleteStorage(PlayerGlobals& globals, const std::string& siteFolder);

// Of a site, by the name of its folder: as players keep it in each root, and as they once did. None: there is
// no root.
struct SiteFolders {
    std::vector<std::string> current;
    std::string older;
};
SiteFolders siteFolders(PlayerGlobals& globals, const std::string& name);
