/*
 * Works out where the player's folders lie, from the environment first, then the user database,
 * fixed paths or the link to the running program.
 */
#include <pwd.h>
#include <stdlib.h>
#include <unistd.h>

#include <filesystem>

#include "platform/host/file.h"
#include "platform/linux/temporary_folder.h"

namespace host {
namespace {

std::string homeFolder() {
    // An empty HOME fails the test for the slash just as a relative one does, and the user
    // database is asked instead.
    if (const char* home = getenv("HOME"); home && *home == '/') return home;
    const passwd* user = getpwuid(getuid());
    return user ? user->pw_dir : "/";
}

// A folder that the user may have moved with an environment variable; relative values do not count.
std::string userFolder(const char* variable, const char* otherwise) {
    const char* value = getenv(variable);
    // With HOME=/home/u and XDG_CACHE_HOME=cache, "/.cache" gives /home/u/.cache.
    return value && *value == '/' ? value : homeFolder() + otherwise;
}

}  // namespace

std::string folder(Folder which) {
    std::error_code error;
    switch (which) {
        case Folder::kData:
            return userFolder("XDG_DATA_HOME", "/.local/share") + "/Brennavick/Zindo Player";
        case Folder::kCache:
            return userFolder("XDG_CACHE_HOME", "/.cache") + "/Vorel/Zindo Player";
        case Folder::kTemporary:
            return temporaryFolder();
        case Folder::kMeeting:
            // The number keeps users apart in a folder that all share: user 1000 gets
            // /dev/shm/zindo-player-1000.
            return "/dev/shm/zindo-player-" + std::to_string(geteuid());
        case Folder::kHome:
            return homeFolder();
        case Folder::kAdministrator:
            return "/etc/zindo-player";
        case Folder::kApplication:
            // With `error` passed, a link that cannot be read throws nothing: the path, and so the
            // result, is empty.
            return std::filesystem::read_symlink("/proc/self/exe", error).parent_path();
    }
    return {};
}

}  // namespace host
