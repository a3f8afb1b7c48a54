#pragma once

#include <optional>
#include <string>

// Where stored objects lie below a root folder, and how they are told apart. Texts only: nothing here looks
// at the disk.

// Names and paths of stored objects are compared like this, as on the systems that they were made for.
bool equalsNoCase(const std::string& a, const std::string& b);

// Whose objects: a site, or the local movies of one sandbox.
struct StorageSite {
    std::string folder;         // "host.example"
    std::string moviePath;      // begins with "/"
    std::string movieUrl = {};  // of a local movie
};

struct StorageRequest {
    std::string name;
    std::optional<std::string> localPath = {};  // above the movie's own path; none: the movie's own
    std::string serverPath = {};                // of the application that keeps it; empty: no server does
    bool isSecure = false;
};

struct StoragePlace {
    std::string key;        // of an open object
    std::string site;       // its folder's name
    std::string file;       // from the root; it begins with storedPath(site)
    std::string olderFile;  // the same as players once wrote it
};

// "file:///local" and "file:///localWithNet" stand for the local movies of a sandbox.
StorageSite storageSiteOfUrl(const std::string& url);
std::string hostStorageFolder(const std::string& host);

// Nothing: the name or a path is refused. No other text leads out of the site's folder.
std::optional<StoragePlace> storagePlace(const StorageSite& site, const StorageRequest& request);

bool isStorageName(const std::string& name);            // may an object be called that?
std::string withoutIdleParts(const std::string& name);  // leading "/" and each "./": they name nothing
std::string storedPath(const std::string& path);        // in names that files of any system may have
std::string joinPath(std::string folder, std::string path);

// The folder of an object whose path is too long, beside the site's others.
std::string shortenedFolder(const std::string& file);
