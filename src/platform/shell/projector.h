#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>

// A projector is one file that plays its own movie: the program, and behind it the movie's bytes, the address
// that a server sent them from, and a trailer that tells how long these are.
//
// The user's own movies may do everything in it. Those of a server have the same rights as in the player:
// also in the user's network, where only a movie that came from there finds its site.
struct ProjectorMovie {
    uint64_t start;  // in the program's file; before it lies the plain program
    uint32_t length;
    std::string origin;  // "10.0.0.5 http://host/path"; empty: the movie is the user's own
};
constexpr char kFarOrigin[] = "192.0.2.1";  // stands for all addresses outside of the user's network

std::string programPath();
std::optional<ProjectorMovie> findOwnMovie();  // of the running program; none: it is a plain player

// The name with ".app" behind it, as long as a file system takes.
std::string projectorPath(const std::string& path);
// Answers why it cannot be written; empty: it is there. What was there before stays until then. Like other
// new files it is closed to some by the user's mask, and besides to all whom `movieFile` is closed to, where
// the movie comes from a file. Whoever may read it may run it.
std::string writeProjector(const std::string& path, std::span<const uint8_t> movie, const std::string& origin,
                           const std::string& movieFile = "");
// For the command line: writes it beside the movie's file, "m" as "m.prj.app", and tells where that is.
std::string writeProjectorOf(const std::string& moviePath, std::string* projector);
