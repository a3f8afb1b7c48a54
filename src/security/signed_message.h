#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "foundation/sha256.h"

class PlayerGlobals;

// What a signed message holds, if the administrator's root certificate vouches for its signer; without that
// certificate nothing passes. The outcome goes to the log of signatures.
std::optional<std::vector<uint8_t>> verifySignedMessage(PlayerGlobals& globals,
                                                        std::span<const uint8_t> message);

// For a message whose content must have this SHA-256, too.
std::optional<std::vector<uint8_t>> verifySignedMessage(PlayerGlobals& globals,
                                                        std::span<const uint8_t> message,
                                                        const Digest& digest);
