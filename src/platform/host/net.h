#pragma once

#include <string>
#include <vector>

// What the system knows of the network. Any thread; each call reads the settings afresh.
namespace host {

struct Proxy {
    std::string host;  // empty: none, ask the server itself
    int port = 0;
};
Proxy proxyFor(const std::string& host, bool secure);  // the desktop's, else the environment's

std::vector<std::string> localAddresses(int family);  // of this machine, without the loopback; no brackets

// Do programs of this user, and of no other, wait for connections at that port of this machine?
bool isOwnListener(int port);

}  // namespace host
