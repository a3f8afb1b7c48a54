/*
 * Looks up folders for the player: a path set by a test wins and is returned as it is, otherwise
 * the folder gets a fixed place in or at the temporary one. One mutex guards the table, so lookups
 * and changes may come from different threads.
 */
#include <sys/stat.h>

#include <map>
#include <mutex>

#include "platform/headless/headless.h"
#include "platform/linux/temporary_folder.h"

namespace host {
namespace {

std::mutex mutex;

// Built at first use, so static initialisers elsewhere find it ready. Callers hold the mutex.
std::map<Folder, std::string>& chosen() {
    static std::map<Folder, std::string> folders;
    return folders;
}

std::string insideTemporary(const char* name, bool make) {
    const std::string path = temporaryFolder() + "/" + name;
    // The result is ignored because the folder usually exists from an earlier call.
    if (make) mkdir(path.c_str(), 0700);
    return path;
}

}  // namespace

std::string folder(Folder which) {
    std::lock_guard lock(mutex);
    if (auto found = chosen().find(which); found != chosen().end()) return found->second;
    switch (which) {
        case Folder::kData:
            return insideTemporary("data", false);
        case Folder::kCache:
            return insideTemporary("cache", false);
        case Folder::kTemporary:
            return temporaryFolder();
        case Folder::kMeeting:
            return {};
        case Folder::kHome:
            return insideTemporary("home", true);
        case Folder::kAdministrator:
            return insideTemporary("administrator", false);
        case Folder::kApplication:
            return insideTemporary("application", true);
    }
    return {};
}

void setFolder(Folder which, const char* path) {
    std::lock_guard lock(mutex);
    chosen()[which] = path;
}

}  // namespace host
