#pragma once

#include <deque>

#include "media/pipeline/container/container.h"
#include "media/pipeline/container/mp4_events.h"
#include "media/pipeline/container/mp4_xmp_scanner.h"

// An MP4 file as a stream: its events for scripts, then each sample wrapped as a server would send it. All
// samples are listed when it is opened, so a seek is a search in that list.
class Mp4Container final : public Container {
  public:
    static std::unique_ptr<Container> open(MediaDataSource& source, Options options, Opening& opening);
    Mp4Container(MediaDataSource& source, Options options, Mp4Movie movie);

    Reading next(MediaMessage& message) override;
    Seeking seek(int32_t timeMs) override;
    int32_t validSeekTime() const override;
    bool hasPictures() const override { return picturesEnd_ > 0; }

  private:
    Reading read(const Mp4Sample& sample, MediaMessage& message);
    size_t startFor(int32_t timeMs) const;
    size_t keyFrameFor(size_t sample) const;
    void repeatWhatStillHolds();
    void repeatLastPicture();

    MediaDataSource& source_;
    const DataEncoding encoding_;
    const Mp4Movie movie_;
    const std::vector<Mp4Sample> samples_;
    const size_t picturesEnd_;  // behind the last picture in that list; 0: there is none
    Mp4XmpScanner xmp_;
    size_t next_ = 0;
    std::deque<Mp4Sample> repeats_;  // before the next sample
    bool owesMetaData_ = true, owesXmp_ = true;
};
