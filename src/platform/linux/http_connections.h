#pragma once

#include <curl/curl.h>

#include <chrono>
#include <optional>
#include <vector>

namespace host {

// The connections of one thread's transfers, with those that are kept for later. One look at all of them
// tells which have something to do, so that hundreds that wait for their servers cost nothing.
class HttpConnections {
  public:
    HttpConnections();
    ~HttpConnections();
    HttpConnections(const HttpConnections&) = delete;

    void watch(CURL* easy);  // before it is added to `multi`
    bool work();             // what can be done without waiting; false: nothing
    void endLost() const;    // of those whose server is gone; now and then

    // Bytes that were sent, or are to be, and that the other system has not confirmed.
    int bytesUnderWay(CURL* easy) const;

    CURLM* const multi = curl_multi_init();

  private:
    using Clock = std::chrono::steady_clock;

    static int onInterest(CURL*, curl_socket_t socket, int interest, void* all, void*);
    static int onTimer(CURLM*, long milliseconds, void* all);

    const int ready_;                       // an epoll
    std::optional<Clock::time_point> due_;  // when libcurl has something to do besides
    std::vector<curl_socket_t> sockets_;
};

}  // namespace host
