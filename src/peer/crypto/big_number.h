#pragma once

#include "peer/base/bytes.h"

// The arithmetic of key agreement, on numbers that have their most significant byte first.
// aes.h tells why they are computed here.
namespace peer {

ByteView withoutLeadingZeros(ByteView number);

// The result has no leading zeros. The modulus is odd, above 1 and of at most 2048 bits. Time and memory
// accesses depend on the exponent's length, never on its bits: one private key serves many strangers.
Bytes powerModulo(ByteView base, ByteView exponent, ByteView modulus);

}  // namespace peer
