#pragma once

#include <memory>

#include "media/sound/decoder.h"
#include "net/rtmp/media_message.h"

// Turns messages of voice at 8 and 16 kHz into raw ones at 11025 and 22050 Hz, for machines whose
// administrator says that they cannot play those rates.
class RateConvertState {
  public:
    void convert(MediaMessage& message);  // others stay as they are

  private:
    std::unique_ptr<AudioDecoder> nellymoser_, speex_;
};
