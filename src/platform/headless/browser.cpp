/*
 * Keeps a list of the addresses that would be opened instead of starting a browser. browsed hands
 * the list over and empties it, and after setPrograms(false) openUrl answers kNoProgram and notes
 * nothing.
 */
#include <utility>

#include "platform/headless/headless.h"
#include "platform/host/file.h"
#include "platform/host/system.h"
#include "platform/linux/browser_address.h"

namespace host {

static std::vector<std::string> addresses;
static bool hasPrograms = true;

Opening openUrl(const char* url, const std::string& body, const std::string& type) {
    if (!hasPrograms) return Opening::kNoProgram;
    std::string page, address = browserAddress(url, body, type, folder(Folder::kTemporary), &page);
    if (address.empty()) return Opening::kImpossible;
    addresses.push_back(std::move(address));
    return Opening::kDone;
}

void setPrograms(bool there) {
    hasPrograms = there;
}

std::vector<std::string> browsed() {
    return std::exchange(addresses, {});
}

}  // namespace host
