#pragma once

#include <string>
#include <vector>

// What the system knows of the network. Any thread; each call reads the settings afresh.
namespace host {

struct Proxy {
    std::string host;  // empty: none, ask the server itself
    int port = 0;
    std::string user = {}, password = {};
    bool isSocks = false;  // speaks no HTTP, and looks up the names itself
};
Proxy proxyFor(const std::string& host, bool secure);  // the desktop's, else the environment's

// A TCP connection whose other end is gone without a word ends within a minute; one that is there may be
// silent for as long as it likes. The system asks after the peer, but not while something waits to be sent:
// ask for that now and then.
void watchConnection(int socket);
bool isConnectionLost(int socket);

bool isOffline();                                     // nothing leads to another machine
std::vector<std::string> localAddresses(int family);  // of this machine, without the loopback; no brackets

// Do programs of this user, and of no other, wait for connections at that port of this machine?
bool isOwnListener(int port);

}  // namespace host
