#pragma once

#include <vector>

#include "peer/base/address.h"
#include "peer/base/id_table.h"

namespace peer {

class PeerSession;

// Finds sessions by a key, the newest first. It owns none: a session takes itself out when it begins to
// close.
template <typename Key>
class SessionIndex {
  public:
    void add(const Key& key, PeerSession& session) {
        entries_.emplace_hint(entries_.lower_bound(key), key, &session);
    }
    void remove(const Key& key, const PeerSession& session) {
        for (auto [entry, end] = entries_.equal_range(key); entry != end;) {
            entry = entry->second == &session ? entries_.erase(entry) : std::next(entry);
        }
    }

    PeerSession* find(const Key& key) const {
        const auto [first, end] = entries_.equal_range(key);
        return first == end ? nullptr : first->second;
    }
    std::vector<PeerSession*> all(const Key& key) const {
        std::vector<PeerSession*> found;
        for (auto [entry, end] = entries_.equal_range(key); entry != end; ++entry)
            found.push_back(entry->second);
        return found;
    }
    const std::multimap<Key, PeerSession*>& entries() const { return entries_; }

  private:
    std::multimap<Key, PeerSession*> entries_;
};

// The sessions of an instance. A peer id is an encoded discriminator here. Anybody can show a certificate: a
// session is among the open ones from the first packet on that its keys decrypt.
struct SessionDirectory {
    IdTable<PeerSession> byId;
    SessionIndex<PeerAddress> openByAddress, unprovenByAddress;
    SessionIndex<Bytes> openByPeerId, attemptsByPeerId, attemptsByTag;
};

}  // namespace peer
