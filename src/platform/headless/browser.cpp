#include <mutex>
#include <utility>

#include "platform/headless/headless.h"
#include "platform/host/system.h"
#include "platform/linux/browser_address.h"

namespace host {
namespace {

std::mutex mutex;
std::vector<std::string> addresses;

}  // namespace

bool openUrl(const char* url, const char* form) {
    std::string address = browserAddress(url, form);
    if (address.empty()) return false;
    std::lock_guard lock(mutex);
    addresses.push_back(std::move(address));
    return true;
}

void keepAwake() {}

std::vector<std::string> browsed() {
    std::lock_guard lock(mutex);
    return std::exchange(addresses, {});
}

}  // namespace host
