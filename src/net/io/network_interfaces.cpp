/*
 * Asks the platform for the machine's addresses, to recognise one of them or to notice that the
 * list has changed.
 */
#include "net/io/network_interfaces.h"

#include <sys/socket.h>

#include <algorithm>
#include <utility>

#include "foundation/clock.h"
#include "foundation/host_name.h"
#include "platform/host/net.h"

bool isLocalAddress(const IpAddress& address) {
    const std::vector<std::string> all =
        host::localAddresses(address.kind == IpAddress::kV4 ? AF_INET : AF_INET6);
    return std::ranges::any_of(all, [&](const std::string& text) {
        IpAddress own;
        // Compared as parsed addresses, since one IPv6 address can be spelled in several ways.
        return own.parse(text, false) && own == address;
    });
}

bool NetworkInterfaceMonitor::hasChanged() {
    constexpr int32_t kPeriod = 2000;
    const Moment now = Moment::now();
    if (hasLooked_ && now - lastLook_ < kPeriod) return false;
    lastLook_ = now;
    std::vector<std::string> addresses = host::localAddresses(AF_INET);
    std::ranges::copy(host::localAddresses(AF_INET6), std::back_inserter(addresses));
    // The first look has nothing to compare with and answers false. The lists are compared in
    // order, so a new order counts too.
    const bool isOther = std::exchange(hasLooked_, true) && addresses != addresses_;
    addresses_ = std::move(addresses);
    return isOther;
}
