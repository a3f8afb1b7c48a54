#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "media/h264/core/picture_job.h"

// Threads that decode pictures. Jobs start in the order they are submitted, so a picture only ever waits for
// pictures that some thread is decoding already.

class H264Workers {
  public:
    explicit H264Workers(unsigned count);
    ~H264Workers();  // finishes what was submitted

    size_t count() const { return contexts_.size(); }
    void submit(H264PictureJob*);
    void wait(const H264PictureJob*);
    bool finished(const H264PictureJob*);

  private:
    void run(H264SliceContext&);

    std::mutex mutex_;
    std::condition_variable submitted_, completed_;
    std::deque<H264PictureJob*> queue_;
    bool ending_ = false;
    std::vector<H264SliceContext> contexts_;  // one for each thread
    std::vector<std::thread> threads_;
};
