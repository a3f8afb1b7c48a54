#pragma once

#include <cstdint>

namespace host {

// The player's number of the key with this Linux event code, kNoKey when it has none.
uint8_t keyFromLinuxCode(unsigned code);

// The sign on that key of an American keyboard, 0 when it has none: for shortcuts on keyboards whose letters
// are not Latin.
char americanSign(uint8_t key);

}  // namespace host
