#pragma once

#include <cstdint>
#include <string>

// The GLSL text of a token's register. Channels are written "rgba".

constexpr int kAllChannels = -1;

std::string writeDestinationRegister(uint32_t token);
// The first `count` channels that the operand hands over, or one of its four.
std::string writeSourceOperand(uint32_t token, int channel, int count);

// What stands before and behind an instruction's right-hand side of so many channels.
std::string writeDestinationPrefix(uint32_t token);
std::string writeDestinationSuffix(uint32_t token, int channels);
