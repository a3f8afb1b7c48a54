#include "media/h264/core/workers.h"

#include <exception>

H264Workers::H264Workers(unsigned count) : contexts(count) {
    for (H264SliceContext& context : contexts) {
        try {
            threads.emplace_back([this, &context] { run(context); });
        } catch (const std::exception&) {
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
        h264DecodePicture(*job, contexts.front());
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

void H264Workers::run(H264SliceContext& context) {
    std::unique_lock lock(mutex);
    while (true) {
        submitted.wait(lock, [&] { return ending || !queue.empty(); });
        if (queue.empty()) return;
        H264PictureJob* job = queue.front();
        queue.pop_front();
        lock.unlock();
        h264DecodePicture(*job, context);
        lock.lock();
        job->finished = true;
        completed.notify_all();
    }
}
