#pragma once

#include <cstdint>
#include <span>
#include <string>

// What the desktop adds to plain files. Any thread. Paths are absolute, with "/".
namespace host {

enum class Folder {
    kData,  // the player's own files of this user
    kCache,
    kTemporary,  // made for this process, readable by its user only, removed at the end
    kMeeting,    // the same for all of this user's programs, whatever their environment; empty: there is none
    kHome,
    kAdministrator,  // settings for all users of this machine
    kApplication     // holds the running program
};

std::string folder(Folder which);  // kData, kCache, kMeeting and kAdministrator need not exist yet

// The path when it exists; else the one existing path that differs only in the case of A to Z; else empty.
// For reading only.
std::string existingPath(const std::string& path);

// Puts a file of these bytes, which only this user may read, in the place of what is at the path, links
// included. False: that is as it was. Nobody ever finds half of it there, whatever ends the program.
bool replaceFile(const std::string& path, std::span<const uint8_t> bytes);

// Makes an empty file beside the path, which takes that name by renaming once it is written. Nobody can know
// its own name, so no link waits there to lead elsewhere. It is closed to all whom the present file is closed
// to. Its path; empty: it cannot be made.
std::string createSuccessor(const std::string& path);

// Notes on the file where it was downloaded from; an existing mark stays. True also where the file system
// cannot hold marks. Either address may be null or empty.
bool markDownloaded(const std::string& path, const char* dataUrl, const char* originUrl);

}  // namespace host
