/*
 * Keeps, by host name, the addresses in the user's own network that content has come from, and
 * judges whether a further address can belong to that site. contentCame() records senders and
 * starts a look-up for a new nearby one. placeOf() merges what that look-up has found by the time
 * of the call, so a host's place may be wider later.
 */
#include "security/known_sites.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "foundation/strings/byte_text.h"
#include "net/io/host_lookup.h"

// "Example.COM." and "example.com" must share one key, or what is known of a host would be split
// in two.
static std::string nameOf(std::string host) {
    lowercaseAscii(host.data());
    return host.substr(0, host.find_last_not_of('.') + 1);
}

bool isNearby(const IpAddress& address) {
    const auto& bytes = address.bytes;
    if (address.kind == IpAddress::kV4) {
        const bool isShared = bytes[0] == 100 && (bytes[1] & 0xC0) == 64;  // by a provider's customers
        return bytes[0] == 0 || bytes[0] == 127 || isShared || address.isPrivate();
    }
    if (address.kind != IpAddress::kV6) return false;
    const bool startsEmpty = std::all_of(bytes.begin(), bytes.begin() + 10, [](uint8_t b) { return !b; });
    if (startsEmpty && bytes[10] == 0xFF && bytes[11] == 0xFF) {  // version 4 in the form of version 6
        IpAddress inner{.kind = IpAddress::kV4};
        std::copy(bytes.begin() + 12, bytes.end(), inner.bytes.begin());
        return isNearby(inner);
    }
    const bool isUniqueLocal = (bytes[0] & 0xFE) == 0xFC;
    return startsEmpty || isUniqueLocal || address.isPrivate();
}

static bool contains(const std::vector<IpAddress>& addresses, const IpAddress& address) {
    return std::ranges::find(addresses, address) != addresses.end();
}

void KnownSites::contentCame(const std::string& host, const IpAddress& from) {
    constexpr int32_t kWebPort = 80;  // no address depends on it
    if (from.kind == IpAddress::kNone) return;
    // Fetched with the findings of the old look-up, which is lost when the site is replaced below.
    Place place = placeOf(host);
    Site& site = sites_[nameOf(host)];
    if (!isNearby(from)) {
        site.place.isPublic = true;
    } else if (!contains(place.nearby, from)) {
        place.nearby.push_back(from);
        site = {std::move(place), from, HostLookup::start(host, kWebPort)};
    }
}

const KnownSites::Site* KnownSites::find(const std::string& host) const {
    const auto found = sites_.find(nameOf(host));
    return found == sites_.end() ? nullptr : &found->second;
}

bool KnownSites::isLearning(const std::string& host) const {
    const Site* const site = find(host);
    return site && site->lookup && !site->lookup->hasEnded();
}

KnownSites::Place KnownSites::placeOf(const std::string& host) const {
    const Site* const site = find(host);
    if (!site) return {};
    Place place = site->place;
    if (!site->lookup || !site->lookup->hasEnded()) return place;
    const std::vector<IpAddress> named = site->lookup->all();
    if (!contains(named, site->latest)) return place;  // it leads elsewhere by now
    std::ranges::copy_if(named, std::back_inserter(place.nearby), [&](const IpAddress& each) {
        return isNearby(each) && !contains(place.nearby, each);
    });
    return place;
}

bool KnownSites::Place::includes(const IpAddress& address) const {
    // A machine of this network may have an address of each version.
    const auto isOfOtherKind = [&](const IpAddress& known) { return known.kind != address.kind; };
    if (!isNearby(address)) return true;
    return !isPublic && (contains(nearby, address) || std::ranges::all_of(nearby, isOfOtherKind));
}

IpAddress KnownSites::nearbyAddressOf(const std::string& host) const {
    const Place place = placeOf(host);
    return place.nearby.empty() ? IpAddress() : place.nearby[0];
}

std::string KnownSites::userAt(const std::string& server) const {
    const auto found = users_.find(server);
    return found == users_.end() ? "" : found->second;
}
