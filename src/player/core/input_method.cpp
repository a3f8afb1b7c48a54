#include "player/core/input_method.h"

#include "platform/host/input_method.h"
#include "platform/host/system.h"

bool InputMethod::isEnabled() {
    return host::usesInputMethod();
}

bool InputMethod::setEnabled(bool enabled) {
    host::useInputMethod(enabled);
    return host::usesInputMethod() == enabled;
}

// Input methods have no common way to tell or change their mode, so the user's language must do.
const char* InputMethod::conversionMode() {
    if (!host::usesInputMethod()) return "ALPHANUMERIC_HALF";
    const std::string language = host::language();
    return language.starts_with("zh") ? "CHINESE" : language == "ko" ? "KOREAN" : "UNKNOWN";
}

bool InputMethod::setConversionMode(std::string_view) {
    return false;
}
