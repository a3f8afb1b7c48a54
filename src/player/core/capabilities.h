#pragma once

#include <cstdint>
#include <string>

inline constexpr const char* kPlayerVersion = "10,0,22,87";

// What the scripts of both machines, and through them servers, are told about the player and its computer.
// Movies and servers choose their content by the names of system and maker, so these are the same wherever
// the player runs.
struct Capabilities {
    static Capabilities forVersion(int movieVersion);
    static std::string version();  // with the system in front

    std::string serverString() const;  // as the fields of a URL's query

    int32_t screenResolutionX = 0, screenResolutionY = 0;  // of the main screen
    int32_t screenDPI = 72;
    double pixelAspectRatio = 1;
    const char* screenColor = "color";
    const char* os = "Mac OS 10.6.0";
    const char* playerType = "StandAlone";
    const char* manufacturer = nullptr;
    std::string language;
    bool hasIME = false;
};
