#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "foundation/clock.h"

class IpAddress;

bool isLocalAddress(const IpAddress& address);  // one of this machine's own, but not the loopback

// Notices when the machine gets or loses an address.
class NetworkInterfaceMonitor {
  public:
    bool hasChanged();  // since the last true answer; looks every 2 seconds

  private:
    std::vector<std::string> addresses_;
    Moment lastLook_;
    bool hasLooked_ = false;
};
