#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "foundation/sha256.h"

class Player;

// Signed components that a movie of one site has loaded and movies of all sites may use, by the SHA-256 of
// their content. What lies here is the signed message as it came, and whoever takes it checks it again.
//
// The least recently used go when there is too much. Several players may share the folder.
class AssetCache {
  public:
    static AssetCache& of(Player& player);  // made on first use, in the user's data folder
    static uint64_t limitFor(Player& player);

    // `limit` gives the bytes that may be used; 0: the cache is off.
    AssetCache(std::string dataFolder, std::function<uint64_t()> limit);

    std::string lookup(const Digest& digest, const std::string& url);  // a path, or empty; counts as a use
    void store(const Digest& digest, std::span<const uint8_t> message, const std::string& url);
    void forget(const Digest& digest);  // it turned out to be damaged
    uint64_t enforceLimit();            // answers how much is there afterwards
    uint64_t usedSize();

  private:
    struct Use;
    enum class Victims { kUsedByOneSite, kAll };

    std::string pathOf(const Digest& digest, const char* ending) const;
    void noteUse(const Digest& digest, const std::string& url);
    uint64_t recount();
    uint64_t evict(Victims victims, uint64_t used, uint64_t limit);
    uint64_t removeStrangers();
    uint64_t shrink(uint64_t used, uint64_t limit);

    std::string folder_;  // with "/"; empty: there is none
    std::function<uint64_t()> limit_;
};
