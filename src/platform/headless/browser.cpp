#include <filesystem>
#include <mutex>
#include <utility>

#include "platform/headless/headless.h"
#include "platform/host/system.h"
#include "platform/linux/browser_address.h"

namespace host {
namespace {

std::mutex mutex;
std::vector<std::string> addresses;

struct Pages {
    ~Pages() {
        std::error_code ignored;
        for (const std::string& folder : folders) std::filesystem::remove_all(folder, ignored);
    }
    std::vector<std::string> folders;
} pages;

}  // namespace

bool openUrl(const char* url, const std::string& body, const std::string& type) {
    std::string folder, address = browserAddress(url, body, type, &folder);
    std::lock_guard lock(mutex);
    if (!folder.empty()) pages.folders.push_back(folder);
    if (address.empty()) return false;
    addresses.push_back(std::move(address));
    return true;
}

std::vector<std::string> browsed() {
    std::lock_guard lock(mutex);
    return std::exchange(addresses, {});
}

}  // namespace host
