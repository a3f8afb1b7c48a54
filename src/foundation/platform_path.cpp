/*
 * Edits a path as plain text, without asking the disk whether anything lies there.
 */
#include "foundation/platform_path.h"

void PlatformPath::setNative(const char* text) {
    setUtf8(text);
}

void PlatformPath::setUtf8(const char* text) {
    bytes_ = text ? text : "";
}

void PlatformPath::setEmpty() {
    bytes_.clear();
}

void PlatformPath::clear() {
    *this = PlatformPath();
}

bool PlatformPath::splitLastComponent(PlatformPath& last) {
    size_t slash = bytes_.rfind('/');
    if (slash == bytes_.npos) {
        return false;
    }
    // Copied before the resize cuts it off: /a/b gives b and leaves /a, while /a gives a and
    // leaves / as the root.
    PlatformPath component(bytes_.c_str() + slash + 1);
    bytes_.resize(slash == 0 ? 1 : slash);
    last = component;
    return true;
}

void PlatformPath::appendComponent(const char* name) {
    if (bytes_.empty() || bytes_.back() != '/') {
        bytes_ += '/';
    }
    bytes_ += name;
}
