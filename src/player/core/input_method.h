#pragma once

#include <string_view>

// What scripts of both machines may know and change of the user's input method. False: it cannot be done.
struct InputMethod {
    static bool isEnabled();
    static bool setEnabled(bool enabled);
    static const char* conversionMode();  // "KOREAN" and the like
    static bool setConversionMode(std::string_view mode);
};
