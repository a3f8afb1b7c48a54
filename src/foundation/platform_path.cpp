#include "foundation/platform_path.h"

void PlatformPath::setNative(const char* text) {
    setUtf8(text);
}

void PlatformPath::setUtf8(const char* text) {
    bytes = text ? text : "";
}

void PlatformPath::setEmpty() {
    bytes.clear();
}

void PlatformPath::clear() {
    *this = PlatformPath();
}

bool PlatformPath::splitLastComponent(PlatformPath& last) {
    size_t slash = bytes.rfind('/');
    if (slash == bytes.npos) {
        return false;
    }
    PlatformPath component(bytes.c_str() + slash + 1);
    bytes.resize(slash == 0 ? 1 : slash);
    last = component;
    return true;
}

void PlatformPath::appendComponent(const char* name) {
    if (bytes.empty() || bytes.back() != '/') {
        bytes += '/';
    }
    bytes += name;
}
