#pragma once

#include <algorithm>
#include <optional>

#include "net/rtmp/media_message.h"

// By how much sound or pictures come later in a film than the other. Up to this distance before the newest
// message the film has both. While a film that speaks of sound has only shown pictures, it grows with them.
class TrackDistance {
  public:
    static constexpr int32_t kFurthestMs = 3000;  // nothing waits for what comes still later

    // The end of the pictures may stand behind a longer sound, with their time; a configuration far before
    // the sound.
    static bool isEndOfPictures(const MediaMessage& message);
    static bool isSoundConfiguration(const MediaMessage& message);
    static bool isPictureConfiguration(const MediaMessage& message);

    bool follow(const MediaMessage& message);  // false: its time tells nothing, for it comes too late
    void widen(int32_t ms) { known_ = std::max(known_.value_or(0), ms); }
    std::optional<int32_t> known() const { return known_; }  // when both have come, or somebody has told it
    int32_t ms() const { return known_.value_or(awaited_); }
    bool hasBoth() const { return last[0] && last[1]; }

    std::optional<int32_t> last[2];  // timestamp of sound and of pictures

  private:
    std::optional<int32_t> known_, start_;  // the second: timestamp of the first sound or picture
    int32_t awaited_ = 0;                   // of pictures whose sound is still to come
    bool speaksOfSound_ = false;
};
