#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

// What the compiler of a movie says about its scripts. It lies in a file beside the movie: "VMD", a version,
// and records, each with its kind (u32) in front. Offsets count from the first byte of the movie as it is
// when uncompressed.
struct DebugInformation {
    enum RecordKind : uint32_t { kFile = 0, kLine = 1, kBreakpoint = 2, kIdentity = 3, kRegisters = 5 };
    static constexpr char kSignature[] = "VMD";
    static constexpr uint8_t kOldestVersion = 6;

    struct File {
        uint32_t id, attributes;
        std::string name, source;
    };
    struct Line {
        uint32_t fileId, line, offset;  // of its first action
    };
    struct Registers {  // of a function
        struct Name {
            uint8_t number;
            std::string name;
        };
        uint32_t offset;  // of its first action
        std::vector<Name> names;
    };
    using Identity = std::array<uint8_t, 16>;  // that the movie has, too

    // False: it is no such file, or too old. No bytes at all say nothing, and are fine.
    bool read(std::span<const uint8_t> bytes);

    std::vector<File> files;
    std::vector<Line> lines;
    std::vector<uint32_t> breakpoints;  // locations
    std::vector<Registers> registers;
    std::optional<Identity> identity;
};
