#pragma once

#include <memory>

#include "media/pipeline/container/data_source.h"
#include "net/rtmp/media_message.h"

// Reads a media file as the messages of a stream. The file may still be arriving: no call waits, and one that
// lacks bytes says so and is simply made again later. Whatever the file holds, every call ends, and once the
// file is complete none lacks bytes any more. One thread at a time.
class Container {
  public:
    struct Options {
        bool amf3Data = false;       // for the second machine: data messages may carry byte arrays
        bool waitsAtTheEnd = false;  // a seek beyond what has arrived waits for more: movies up to version 7
    };

    enum class Opening { kOpen, kNeedsData, kUnknownFormat, kBroken, kNothingToPlay };
    enum class Reading { kMessage, kNeedsData, kEnded };
    enum class Seeking { kDone, kDoneQuietly, kUnfinished, kNeedsData, kInvalidTime };

    // By its first bytes. `opening` tells why there is none.
    static std::unique_ptr<Container> open(MediaDataSource& source, Options options, Opening& opening);

    virtual ~Container() = default;
    virtual Reading next(MediaMessage& message) = 0;
    // To a place from which pictures can be decoded. kUnfinished: it has done a share of a long search.
    virtual Seeking seek(int32_t timeMs) = 0;
    virtual int32_t validSeekTime() const = 0;       // after kInvalidTime: the latest that would do
    virtual bool isInOrder() const { return true; }  // else sound may lie far from its pictures
    virtual bool hasPictures() const = 0;            // at least it says so

  protected:
    // Times are rounded, in some films to 1/600 s: who adds the length of a picture to its time may miss the
    // next one by this much.
    static constexpr int32_t kRoundingMs = 2;
    // Sound encoders need a start, so the first picture beside sound may be this late. Who counts pictures
    // from the film's start asks for each by that delay too early.
    static constexpr int32_t kLongestDelayMs = 100;

    // Pictures behind the first of these messages are only decoded, until the second one.
    enum class PictureCommand : uint8_t { kHide = 0, kShow = 1 };
    static MediaMessage pictureCommand(PictureCommand command, int32_t timeMs);
};
