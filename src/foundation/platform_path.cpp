#include "foundation/platform_path.h"

#include "foundation/strings/utf.h"

void PlatformPath::setNative(const char* text) {
    setUtf8(text);
}

void PlatformPath::setUtf8(const char* text) {
    bytes = text ? text : "";
}

void PlatformPath::setUtf16(const char16_t* text) {
    char* utf8 = text ? utf16ToUtf8Alloc(text) : nullptr;
    setUtf8(utf8);
    delete[] utf8;
}

void PlatformPath::setFromString(const void* text, int32_t kind) {
    if (kind == utf16Text) {
        setUtf16(static_cast<const char16_t*>(text));
    } else {
        setUtf8(static_cast<const char*>(text));
    }
}

void PlatformPath::setEmpty() {
    bytes.clear();
}

void PlatformPath::clear() {
    *this = PlatformPath();
}

const char16_t* PlatformPath::utf16() const {
    units.resize(bytes.size());
    units.resize(utf8ToUtf16(bytes.data(), bytes.size(), units.data(), units.size()));
    return units.c_str();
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
