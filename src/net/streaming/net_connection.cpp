#include "net/streaming/net_connection.h"

#include <algorithm>

#include "foundation/strings/byte_text.h"
#include "security/navigation.h"

static constexpr const char* kFailed = "NetConnection.Connect.Failed";

static bool hasScheme(const char* uri, std::initializer_list<const char*> schemes) {
    return std::ranges::any_of(schemes, [=](const char* scheme) { return matchPrefixNoCase(uri, scheme); });
}

AccessStatus NetConnection::connect(const char* uri, SecurityContext* caller) {
    close();
    if (!uri) {
        state_ = State::kLocal;
        post(NetStatus{"NetConnection.Connect.Success"});
        return AccessStatus::kAllowed;
    }
    const bool isWeb = hasScheme(uri, {"http://", "https://"});
    const bool isEncrypted = hasScheme(uri, {"rtmpe:/", "rtmpte:/"});
    const bool isKnown = isWeb || isEncrypted || hasScheme(uri, {"rtmp:/", "rtmps:/", "rtmpt:/", "rtmfp:/"});
    AccessStatus access = isKnown ? AccessStatus::kAllowed : AccessStatus::kNone;
    if (isKnown && caller) access = checkUrlNavigation(uri, *caller, player, NavigationKind::kData);
    if (isWeb && access == AccessStatus::kAllowed) {
        state_ = State::kRemoting;
    } else {
        post(NetStatus{kFailed, isEncrypted ? "Encrypted RTMP is not supported; use rtmps" : ""});
    }
    return access;
}

void NetConnection::close() {
    if (isConnected()) post(NetStatus{"NetConnection.Connect.Closed"});
    state_ = State::kClosed;
    ++session_;
}
