#pragma once

#include <cstdint>
#include <string>

// A path of the local file system in the forms that its users ask for.
//
// Native form and UTF-8 form are the same bytes here, separated by "/"; bytes that are no UTF-8 are kept as
// they are. The UTF-16 form is made when somebody asks for it, so one object serves one thread.
class PlatformPath {
  public:
    // What `setFromString` takes its text for.
    enum Kind : int32_t { nativeText = 0, utf8Text = 1, utf16Text = 2 };

    PlatformPath() = default;
    explicit PlatformPath(const char* utf8) { setUtf8(utf8); }

    // Null gives the empty path.
    void setNative(const char* text);
    void setUtf8(const char* text);
    void setUtf16(const char16_t* text);
    void setFromString(const void* text, int32_t kind);
    void setEmpty();
    void clear();  // also gives the memory back

    const char* native() const { return bytes.c_str(); }
    const char* utf8() const { return bytes.c_str(); }
    const char16_t* utf16() const;
    bool isEmpty() const { return bytes.empty(); }

    // Takes the text after the last "/" off, and the "/" too; false without one.
    bool splitLastComponent(PlatformPath& last);
    // Puts a "/" between, unless the path ends with one.
    void appendComponent(const char* name);
    void appendPosixComponent(const char* name) { appendComponent(name); }

  private:
    std::string bytes;
    mutable std::u16string units;
};

// An entry of a folder; the name has no folder in front.
struct DirectoryEntry {
    bool isFolder = false;
    PlatformPath name;
};
