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

    void watch(CURL* easy);  // before it is added
    void add(CURL* easy);    // it begins
    void remove(CURL* easy);
    bool work();               // what can be done without waiting; false: nothing
    void workWithoutEvents();  // for FTP, once a round
    // Now and then: those whose server is gone or has said goodbye, or whose network this machine has left.
    void endLost();

    // Bytes that were sent, or are to be, and that the other system has not confirmed.
    int bytesUnderWay(CURL* easy) const;

    CURLM* const multi = curl_multi_init();

  private:
    using Clock = std::chrono::steady_clock;

    struct Connection {
        curl_socket_t socket;
        bool isWatched = false;                                     // libcurl waits for something on it
        std::optional<Clock::time_point> withoutAddressSince = {};  // this machine no longer has its address
    };

    bool isKept(const Connection& connection) const;
    bool isStranded(const Connection& connection) const;
    static int onInterest(CURL*, curl_socket_t socket, int interest, void* all, void*);
    static int onTimer(CURLM*, long milliseconds, void* all);

    const int ready_;                       // an epoll
    std::optional<Clock::time_point> due_;  // when libcurl has something to do besides
    std::vector<Connection> connections_;
    std::vector<CURL*> busy_;
};

}  // namespace host
