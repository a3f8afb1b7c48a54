#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Bytes are held in strings here and read through views: they are keys of maps as often as they are data.
namespace peer {

using Bytes = std::string;
using ByteView = std::string_view;

std::string toHex(ByteView bytes);  // in lower case
std::optional<Bytes> fromHex(std::string_view text);

// For secrets: the time taken tells nothing about where two of the same length differ.
bool equalInConstantTime(ByteView a, ByteView b);

}  // namespace peer
