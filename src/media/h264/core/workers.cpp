/*
 * Decodes pictures on a pool of threads, first in, first out: `submit` queues a job, `run` takes
 * it on some thread, decodes with the mutex released and marks it finished, and `wait` sleeps
 * until then.
 */
#include "media/h264/core/workers.h"

#include <exception>

// `contexts_` has its full size before the first thread starts, so the references the threads hold
// stay valid.
H264Workers::H264Workers(unsigned count) : contexts_(count) {
    for (H264SliceContext& context : contexts_) {
        try {
            threads_.emplace_back([this, &context] { run(context); });
        } catch (const std::exception&) {
            break;  // fewer will do; without any, `submit` decodes
        }
    }
}

H264Workers::~H264Workers() {
    {
        std::lock_guard lock(mutex_);
        ending_ = true;
    }
    submitted_.notify_all();
    for (std::thread& thread : threads_) thread.join();
}

void H264Workers::submit(H264PictureJob* job) {
    // Decoding on the caller's thread needs one context even so: `count` must not be 0.
    if (threads_.empty()) {
        h264DecodePicture(*job, contexts_.front());
        job->finished = true;
        return;
    }
    {
        std::lock_guard lock(mutex_);
        queue_.push_back(job);
    }
    submitted_.notify_one();
}

bool H264Workers::finished(const H264PictureJob* job) {
    std::lock_guard lock(mutex_);
    return job->finished;
}

void H264Workers::wait(const H264PictureJob* job) {
    std::unique_lock lock(mutex_);
    completed_.wait(lock, [&] { return job->finished; });
}

void H264Workers::run(H264SliceContext& context) {
    std::unique_lock lock(mutex_);
    while (true) {
        submitted_.wait(lock, [&] { return ending_ || !queue_.empty(); });
        // Checks the queue, not `ending_`, so jobs still queued are decoded before the
        // destructor's joins return.
        if (queue_.empty()) return;
        H264PictureJob* job = queue_.front();
        queue_.pop_front();
        lock.unlock();
        h264DecodePicture(*job, context);
        lock.lock();
        job->finished = true;
        // Wakes all, as each waiter may be waiting for another job.
        completed_.notify_all();
    }
}
