#pragma once

#include <algorithm>
#include <optional>

#include "net/rtmp/media_message.h"

// By how much sound or pictures come later in a film than the other. Up to this distance before the newest
// message the film has both.
class TrackDistance {
  public:
    static constexpr int32_t kFurthestMs = 3000;  // nothing waits for what comes still later

    // The end of the pictures may stand behind a longer sound, with their time.
    static bool isEndOfPictures(const MediaMessage& message);

    bool follow(const MediaMessage& message);  // false: its time tells nothing, for it comes too late
    void widen(int32_t ms) { ms_ = std::max(ms_, ms); }
    int32_t ms() const { return ms_; }
    bool hasBoth() const { return last[0] && last[1]; }

    std::optional<int32_t> last[2];  // timestamp of sound and of pictures

  private:
    int32_t ms_ = 0;
};
