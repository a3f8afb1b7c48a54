#pragma once

#include <cstdint>
#include <optional>
#include <string>

class MediaDataSource;

// Looks for the XMP packet of an MP4 file. Its box counts when it stands before the movie box, or behind it
// with only boxes of its own type between.
class Mp4XmpScanner {
  public:
    void parse(MediaDataSource& source);  // goes on as far as the file has arrived

    std::optional<std::string> packet;

  private:
    uint64_t position_ = 0;
    bool behindMovie_ = false, finished_ = false;
};
