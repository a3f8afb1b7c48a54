#pragma once

#include <chrono>
#include <future>
#include <memory>
#include <string>

#include "foundation/platform_thread.h"

class PlatformFileSystem;

// A disk may take long to answer, and a share whose server has gone never does: then the answer is `late`.
template <class Question, class Answer>
Answer fromDisk(Question question, Answer late) {
    constexpr std::chrono::milliseconds kPatience{250};
    const auto task = std::make_shared<std::packaged_task<Answer()>>(std::move(question));
    std::future<Answer> answer = task->get_future();
    std::thread thread = tryThread([task] { (*task)(); });
    thread.joinable() ? thread.detach() : (*task)();
    return answer.wait_for(kPatience) == std::future_status::ready ? answer.get() : late;
}

// Why the file at that path cannot be played, as a sentence; empty: it may be a movie. What lies behind its
// first bytes is not looked at.
std::string problemOfFile(const std::string& path);

// What a pipe gives can be read only once, and movies are played from files. So this waits for its end and
// returns the path of a copy, which the file system's temporary folder keeps; empty: there is no room.
bool isPipe(const std::string& path);
std::string copyOfPipe(const std::string& path, PlatformFileSystem& files);
