#pragma once

#include <cstdint>
#include <string>

// A path of the local file system. Native form and UTF-8 form are the same bytes here, separated by "/";
// bytes that are no UTF-8 are kept as they are.
class PlatformPath {
  public:
    PlatformPath() = default;
    explicit PlatformPath(const char* utf8) { setUtf8(utf8); }

    // Null gives the empty path.
    void setNative(const char* text);
    void setUtf8(const char* text);
    void setEmpty();
    void clear();  // also gives the memory back

    const char* native() const { return bytes_.c_str(); }
    const char* utf8() const { return bytes_.c_str(); }
    bool isEmpty() const { return bytes_.empty(); }

    // Takes the text after the last "/" off, and the "/" too; false without one.
    bool splitLastComponent(PlatformPath& last);
    // Puts a "/" between, unless the path ends with one.
    void appendComponent(const char* name);

  private:
    std::string bytes_;
};

// An entry of a folder; the name has no folder in front.
struct DirectoryEntry {
    bool isFolder = false;
    PlatformPath name;
};
