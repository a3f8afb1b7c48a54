/*
 * Offers the user to trust a local movie that was stopped, in a dialog that names the movie and
 * what it wanted to reach. offerLocalTrust() turns two contexts into the texts that
 * askLocalTrust() shows, and localTrustSettled_ keeps the latter from asking again.
 */
#include <cstring>
#include <string>

#include "foundation/platform_path.h"
#include "foundation/player_globals.h"
#include "platform/host/site_name.h"
#include "player/core/permissions.h"
#include "player/core/player.h"
#include "security/security_manager.h"

// A local movie that its sandbox has stopped may just lack the user's trust.

static std::string shownPath(const char* url) {
    PlatformPath path;
    return Url::fileUrlToPath(url, path) ? path.utf8() : url;
}

void SecurityManager::offerLocalTrust(SecurityContext& local, SecurityContext& other) {
    const bool isLocal = other.sandboxType() != DomainRecord::kRemote;
    const CharBuffer& shown = isLocal ? other.url().text : other.url().host;
    askLocalTrust(local.url().text.text(), shown.text(), isLocal, local.version, other.version);
}

void SecurityManager::askLocalTrust(const char* url, const char* other, bool otherIsLocal, int32_t version,
                                    int32_t otherVersion) {
    if (localTrustSettled_ || !player.permissions.allowTrustPrompt) return;
    // Newer movies were made for the sandboxes: only their authors, who have trusted folders, want to know.
    const bool areOld = version <= 7 && otherVersion <= 7;
    // Versions 7 and 8 together are not an old pair, so they need trust entries. Returning here
    // leaves the question open for a later pair.
    if (!areOld && !player.globals->hasTrustEntries()) return;
    // Set before the settings are consulted, so a silent kDeny settles the matter just as the
    // dialog does.
    localTrustSettled_ = true;
    if (areOld && player.globals->config.localFileLegacyAction == Configuration::kDeny) return;

    const std::string path = shownPath(url);
    CharBuffer target =
        CharBuffer::fromCString((otherIsLocal ? shownPath(other) : host::shownSiteName(other)).c_str());
    if (!otherIsLocal && std::strcmp(other, "<unknown>") != 0) target.escape();
    player.beginModal();
    player.showLocalSecurityDialog(path.c_str(), target.text(), otherIsLocal);
    player.endModal();
}
