#pragma once

#include "net/rtmp/media_message.h"

// Cuts messages into chunks (see chunk_reader.h), each message whole: one header of form 0, then form 3.
class ChunkWriter {
  public:
    // Appends the message to `out`. One that is too long for the wire is left out, and answers false.
    bool write(const MediaMessage& message, std::vector<uint8_t>& out);

  private:
    uint32_t chunkSize_ = 128;
};
