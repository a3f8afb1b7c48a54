/*
 * Describes the player and its computer from fixed defaults, a few answers of the host and the
 * movie's version, and writes that out as the fields of a query.
 */
#include "player/core/capabilities.h"

#include "foundation/strings/char_buffer.h"
#include "platform/host/input_method.h"
#include "platform/host/system.h"
#include "platform/host/window.h"

namespace {

constexpr const char *kManufacturer = "Vorel Macintosh", *kManufacturerBefore9 = "Brennavick Macintosh";

// Replaces spaces and commas and nothing else: "MAC 10,0,22,87" becomes "MAC%2010%2C0%2C22%2C87".
std::string escaped(std::string_view text) {
    std::string result;
    for (const char c : text) result += c == ' ' ? "%20" : c == ',' ? "%2C" : std::string(1, c);
    return result;
}

}  // namespace

Capabilities Capabilities::forVersion(int movieVersion) {
    const host::Box screen = host::screenBox(nullptr);
    Capabilities all;
    all.screenResolutionX = screen.w;
    all.screenResolutionY = screen.h;
    all.manufacturer = movieVersion < 9 ? kManufacturerBefore9 : kManufacturer;
    all.language = host::language();
    all.hasIME = host::hasInputMethod();
    return all;
}

std::string Capabilities::version() {
    return std::string("MAC ") + kPlayerVersion;
}

// M is kManufacturer whatever the movie's version, so for a movie below 9 it differs from the
// `manufacturer` field that its scripts get.
std::string Capabilities::serverString() const {
    CharBuffer text;
    text.format("V=%s&PT=%s", escaped(version()).c_str(), playerType);
    text.appendFormat("&M=%s&R=%dx%d", escaped(kManufacturer).c_str(), screenResolutionX, screenResolutionY);
    text.appendFormat("&DP=%d&COL=%s&AR=1.0", screenDPI, screenColor);
    text.appendFormat("&OS=%s&L=%s", escaped(os).c_str(), language.c_str());
    return text.text();
}
