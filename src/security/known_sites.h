#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "foundation/host_name.h"

class HostLookup;

// Is it an address of this machine, or of the network around it, which strangers cannot reach?
bool isNearby(const IpAddress& address);

// Where the sites lie that a player's movies and pictures have come from.
//
// A host's name is no proof of who answers: whoever owns it may let it lead into the user's own network the
// next time. What answers there is another site, which has sent no movie and let nobody in. Public addresses
// may change as they like. A site that lies in that network itself may have several machines there: those
// that its name has led to when one of them has sent something.
class KnownSites {
  public:
    struct Place {
        bool includes(const IpAddress& address) const;

        std::vector<IpAddress> nearby;
        bool isPublic = false;  // or was so once
    };

    void contentCame(const std::string& host, const IpAddress& from);
    bool isLearning(const std::string& host) const;  // the system has yet to tell where else the name leads
    Place placeOf(const std::string& host) const;
    bool isAt(const std::string& host, const IpAddress& address) const {
        return placeOf(host).includes(address);
    }
    IpAddress nearbyAddressOf(const std::string& host) const;  // none: nothing has come from nearby

    // The name and password with which the user has opened something of a server ("http://host:port"). No
    // address that scripts can see holds them; requests of the site's own movies carry them.
    void letIn(const std::string& server, const std::string& user) { users_[server] = user; }
    std::string userAt(const std::string& server) const;

    void clear() {
        sites_.clear();
        users_.clear();
    }

  private:
    struct Site {
        Place place;
        IpAddress latest;  // of place.nearby
        std::shared_ptr<HostLookup> lookup;
    };

    const Site* find(const std::string& host) const;

    std::map<std::string, Site> sites_;  // by names in lower case
    std::map<std::string, std::string> users_;
};
