#include "media/h264/core/workers.h"

#include <system_error>

H264Workers::H264Workers(unsigned count) {
    for (unsigned i = 0; i < count; i++) {
        try {
            threads.emplace_back([this] { run(); });
        } catch (const std::system_error&) {
            break;  // fewer will do; without any, `submit` decodes
        }
    }
}

H264Workers::~H264Workers() {
    {
        std::lock_guard lock(mutex);
        ending = true;
    }
    submitted.notify_all();
    for (std::thread& thread : threads) thread.join();
}

void H264Workers::submit(H264PictureJob* job) {
    if (threads.empty()) {
        h264DecodePicture(*job, *std::make_unique<H264SliceContext>());
        job->finished = true;
        return;
    }
    {
        std::lock_guard lock(mutex);
        queue.push_back(job);
    }
    submitted.notify_one();
}

bool H264Workers::finished(const H264PictureJob* job) {
    std::lock_guard lock(mutex);
    return job->finished;
}

void H264Workers::wait(const H264PictureJob* job) {
    std::unique_lock lock(mutex);
    completed.wait(lock, [&] { return job->finished; });
}

void H264Workers::run() {
    auto context = std::make_unique<H264SliceContext>();
    std::unique_lock lock(mutex);
    while (true) {
        submitted.wait(lock, [&] { return ending || !queue.empty(); });
        if (queue.empty()) return;
        H264PictureJob* job = queue.front();
        queue.pop_front();
        lock.unlock();
        h264DecodePicture(*job, *context);
        lock.lock();
        job->finished = true;
        completed.notify_all();
    }
}
