#include <sys/stat.h>

#include <map>
#include <mutex>

#include "platform/headless/headless.h"
#include "platform/linux/temporary_folder.h"

namespace host {
namespace {

std::mutex mutex;

std::map<Folder, std::string>& chosen() {
    static std::map<Folder, std::string> folders;
    return folders;
}

std::string insideTemporary(const char* name, bool make) {
    const std::string path = temporaryFolder() + "/" + name;
    if (make) mkdir(path.c_str(), 0700);
    return path;
}

}  // namespace

std::string folder(Folder which) {
    std::lock_guard lock(mutex);
    if (auto found = chosen().find(which); found != chosen().end()) return found->second;
    switch (which) {
        case Folder::Data:
            return insideTemporary("data", false);
        case Folder::Cache:
            return insideTemporary("cache", false);
        case Folder::Temporary:
            return temporaryFolder();
        case Folder::Home:
            return insideTemporary("home", true);
        case Folder::Administrator:
            return insideTemporary("administrator", false);
        case Folder::Application:
            return insideTemporary("application", true);
    }
    return {};
}

void setFolder(Folder which, const char* path) {
    std::lock_guard lock(mutex);
    chosen()[which] = path;
}

}  // namespace host
