#pragma once

#include <optional>

#include "media/pipeline/container/container.h"

// The movie format's own container: a header, then messages as they are, each followed by its size once more.
// It has no table of contents, so the places to seek to are noted while it is read.
class ZmsContainer final : public Container {
  public:
    static std::unique_ptr<Container> open(MediaDataSource& source, Options options, Opening& opening);
    ZmsContainer(MediaDataSource& source, Options options, bool hasPictures, uint64_t firstTag);

    Reading next(MediaMessage& message) override;
    Seeking seek(int32_t timeMs) override;
    int32_t validSeekTime() const override;
    bool isInOrder() const override { return false; }
    bool hasPictures() const override { return hasPictures_; }

  private:
    struct Tag {
        uint64_t offset;
        int32_t timeMs;
        bool isKey;
        bool isConfiguration;  // for the pictures behind it
    };
    struct Match {  // the first key frame that may be meant by a time
        std::vector<Tag>::const_iterator key;
        int32_t distanceMs;
    };

    Reading readTag(uint64_t& position, MediaMessage& message, uint32_t mostPayload);
    std::vector<Tag>::const_iterator tagFor(int32_t timeMs) const;
    std::vector<Tag>::const_iterator keyFrom(std::vector<Tag>::const_iterator tag) const;
    Match keyAt(int32_t timeMs) const;
    int32_t pictureDelay() const;
    std::optional<uint64_t> findInIndex(int32_t timeMs) const;
    bool seekBehindPictures(int32_t timeMs);
    const Tag* lastStart() const;  // that pictures can be decoded from; null: there is none

    MediaDataSource& source_;
    const Options options_;
    const bool hasPictures_;
    std::vector<Tag> index_;  // of all tags before `indexEnd_`
    uint64_t indexEnd_;
    uint64_t position_;
    size_t picturesEnd_ = 0;        // of the tags in the index, up to the last picture; 0: there is none
    bool awaitsKeyFrame_ = false;   // a search has left it in the middle of the pictures
    std::optional<Tag> soundFrom_;  // before it only pictures count, of which the last shows with it
    bool hidesPictures_ = false;
};
