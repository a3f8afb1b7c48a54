#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "net/amf/stream.h"

// The file of a stored object: a record with its name and its data, and behind it, when the file's own path
// had to be made up, one with the path that it stands for. Data that a movie could not read whole follow in
// records of their own, for one that can. The bytes are anybody's.

struct UnreadData {
    uint32_t readMembers;  // the first so many could be read: what became of them stands in the object's data
    std::vector<uint8_t> data;
};

struct ObjectFile {
    uint32_t serverWord = 0;  // that the object's server wants back
    std::string_view name;
    std::span<const uint8_t> data;
    std::vector<UnreadData> unread;
};

std::optional<ObjectFile> parseObjectFile(std::span<const uint8_t> bytes);
std::string shortenedPathIn(std::span<const uint8_t> bytes);  // empty: it has none

// Around the data.
void beginObjectFile(AmfDataWriter& out, uint32_t serverWord, const std::string& name);
void endObjectFile(AmfDataWriter& out, const std::string& shortenedPath,
                   std::span<const UnreadData> unread = {});
