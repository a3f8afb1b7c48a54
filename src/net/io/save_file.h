#pragma once

#include <cstdint>
#include <memory>
#include <string>

class FileSystem;
class PlatformFileWriter;

// A file that the user has chosen a place for. What has exactly that name stays until the new one is whole;
// where that is a link, the file that it leads to stays for good. Any thread, one at a time.
class SaveFile {
  public:
    SaveFile(FileSystem& files, const std::string& path);
    ~SaveFile();  // without commit() nothing has happened
    SaveFile(const SaveFile&) = delete;

    bool write(const void* bytes, uint32_t count);  // false: it cannot be written, and nothing more will be
    // Where it came from is noted on the file; either address may be empty.
    bool commit(const std::string& dataUrl, const std::string& originUrl);

  private:
    bool open();

    FileSystem& files_;
    std::string path_, temporary_;
    std::unique_ptr<PlatformFileWriter> writer_;
    bool failed_ = false;
};
