/*
 * Small servers that stand between a player and the RTMP server and speak TLS, a proxy's CONNECT
 * or tunnelled HTTP on the player's side. Front accepts on one thread and gives each client
 * another, in which the derived class's serve() does the talking; where bytes just pass through,
 * it hands relay() a way to read and one to write. Derived constructors call start() last and
 * derived destructors stop() first, as the threads use serve() and the derived members.
 */
#pragma once

#include <arpa/inet.h>
#include <openssl/ssl.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <deque>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "tests/net/certificates.h"
#include "tests/net/streaming/rtmp_server.h"
#include "tests/support/listener.h"

// Takes connections at a free port of 127.0.0.1 and passes them on to another port there, one thread for
// each.
class Front {
  public:
    explicit Front(int target) : target_(target), listener_(listenAtFreePort(port)) {}
    virtual ~Front() = default;

    int port;

  protected:
    void start() {
        threads_.emplace_back([this] {
            while (waitFor(listener_)) {
                const int client = accept(listener_, nullptr, nullptr);
                clients_.push_back(client);
                threads_.emplace_back([this, client] {
                    serve(client);
                    // Shut down but not closed, so the number cannot go to another descriptor
                    // while clients_ still lists it.
                    shutdown(client, SHUT_RDWR);
                });
            }
        });
    }
    // The order matters. The accepting thread goes first, so threads_ and clients_ grow no more;
    // shutdown() then wakes those blocked in a read, and the descriptors are closed after the last
    // thread that could use them has ended.
    void stop() {  // before the derived part goes
        ends_ = true;
        threads_.front().join();
        for (const int client : clients_) shutdown(client, SHUT_RDWR);
        for (size_t i = 1; i < threads_.size(); ++i) threads_[i].join();
        for (const int client : clients_) close(client);
        close(listener_);
    }

    virtual void serve(int client) = 0;

    static sockaddr_in local(int port) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(uint16_t(port));
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        return address;
    }
    int connectToTarget() const {
        const int server = socket(AF_INET, SOCK_STREAM, 0);
        const sockaddr_in address = local(target_);
        if (connect(server, reinterpret_cast<const sockaddr*>(&address), sizeof address)) abort();
        return server;
    }
    // Polls in slices of 1 ms, so that stop() is noticed soon: 5 means up to five polls, 0 none,
    // and a negative time is never counted down and lasts until ends_. The result is also true
    // when the other side has hung up; receive() then gives an empty string.
    bool waitFor(int descriptor, int milliseconds = -1) const {
        for (pollfd wait{descriptor, POLLIN, 0}; !ends_ && milliseconds; milliseconds -= milliseconds > 0) {
            if (poll(&wait, 1, 1) > 0) return true;
        }
        return false;
    }
    // An empty string stands for an error as well as for the end of the connection.
    static std::string receive(int descriptor) {
        char bytes[16384];
        const ssize_t count = recv(descriptor, bytes, sizeof bytes, 0);
        return {bytes, size_t(std::max<ssize_t>(count, 0))};
    }
    static void sendAll(int descriptor, const std::string& bytes) {
        for (size_t at = 0; at < bytes.size();) {
            // send() may take only part of the bytes, so the loop goes on from there. Without
            // MSG_NOSIGNAL a peer that has gone could end the whole test process by SIGPIPE.
            const ssize_t count = send(descriptor, &bytes[at], bytes.size() - at, MSG_NOSIGNAL);
            if (count <= 0) return;
            at += size_t(count);
        }
    }
    // Both ways, until the server ends.
    void relay(int client, const std::function<std::string()>& read,
               const std::function<void(const std::string&)>& write) {
        const int server = connectToTarget();
        pollfd waits[] = {{client, POLLIN, 0}, {server, POLLIN, 0}};
        for (bool isOpen = true; isOpen && !ends_;) {
            if (poll(waits, 2, 5) <= 0) continue;
            if (waits[0].revents) {
                const std::string bytes = read();
                sendAll(server, bytes);
                // The client has sent its last, but the server may still answer, so only the
                // sending half is closed. poll() ignores a descriptor of -1; the old one would
                // report the end again and again.
                if (bytes.empty()) {
                    shutdown(server, SHUT_WR);
                    waits[0].fd = -1;
                }
            }
            if (waits[1].revents) {
                const std::string bytes = receive(server);
                write(bytes);
                isOpen = !bytes.empty();
            }
        }
        close(server);
    }

    const int target_;
    std::atomic<bool> ends_ = false;

  private:
    const int listener_;
    // A deque leaves its elements in place as it grows, and stop() may already be joining the
    // first thread while that one adds another.
    std::deque<std::thread> threads_;  // the first accepts
    std::vector<int> clients_;
};

class TlsFront final : public Front {
  public:
    TlsFront(int target, const std::string& name) : Front(target), path_(certificate(name)) { start(); }
    ~TlsFront() override { stop(); }

  private:
    void serve(int client) override {
        SSL_CTX* const context = SSL_CTX_new(TLS_server_method());
        SSL_CTX_use_certificate_file(context, path_.c_str(), SSL_FILETYPE_PEM);
        SSL_CTX_use_PrivateKey_file(context, path_.c_str(), SSL_FILETYPE_PEM);
        SSL* const ssl = SSL_new(context);
        SSL_set_fd(ssl, client);
        if (SSL_accept(ssl) == 1) {
            relay(
                client,
                [=] {
                    std::string all;
                    // poll() sees the socket alone, not bytes that SSL has already decrypted, so
                    // those are drained before relay() waits again.
                    do {
                        char bytes[16384];
                        const int count = SSL_read(ssl, bytes, sizeof bytes);
                        if (count <= 0) break;
                        all.append(bytes, size_t(count));
                    } while (SSL_pending(ssl));
                    return all;
                },
                [=](const std::string& bytes) { SSL_write(ssl, bytes.data(), int(bytes.size())); });
        }
        SSL_free(ssl);
        SSL_CTX_free(context);
    }

    const std::string path_;
};

// Answers "CONNECT" with a status, and keeps the question.
class ProxyFront final : public Front {
  public:
    ProxyFront(int target, std::string status) : Front(target), status_(std::move(status)) { start(); }
    ~ProxyFront() override { stop(); }

    Notes question;

  private:
    void serve(int client) override {
        while (!question.text().ends_with("\r\n\r\n") && waitFor(client)) question.add(receive(client));
        sendAll(client, "HTTP/1.0 " + status_ + "\r\nVia: test\r\n\r\n");
        if (status_.starts_with("200")) {
            relay(
                client, [=] { return receive(client); },
                [=](const std::string& bytes) { sendAll(client, bytes); });
        }
    }

    const std::string status_;
};

// Speaks HTTP; one connection is tunnelled.
class TunnelFront final : public Front {
  public:
    explicit TunnelFront(int target) : Front(target) { start(); }
    ~TunnelFront() override {
        // The serving threads use server_, so it is closed after they have ended; it is still -1
        // if no "open" came.
        stop();
        if (server_ >= 0) close(server_);
    }

    Notes actions;  // the first letter of each request

  private:
    void serve(int client) override {
        std::string request;
        size_t body = request.npos, length = 0;
        // Where the body starts is known once the blank line has come. With a head of 120 bytes
        // and a Content-Length of 30 the loop reads until 150 are there, however the request was
        // split.
        while ((body == request.npos || request.size() < body + length) && waitFor(client)) {
            const std::string more = receive(client);
            if (more.empty()) return;
            request += more;
            if (body != request.npos || request.find("\r\n\r\n") == request.npos) continue;
            body = request.find("\r\n\r\n") + 4;
            length = std::stoul(request.substr(request.find("Content-Length: ") + 16));
        }
        if (body == request.npos) return;
        const std::string action = request.substr(6, request.find('/', 6) - 6);
        actions.add(action.substr(0, 1));
        // One zero byte goes ahead of the server's bytes, even if there are none; "open" puts the
        // name of the session in its place.
        std::string reply(1, '\0');
        if (action == "open") {
            server_ = connectToTarget();
            reply = "Id-7_x\n";
        } else if (action != "close") {
            if (request.compare(5, 13, "/" + action + "/Id-7_x/" + std::to_string(requests_)) >= 0)
                ++requests_;
            if (action == "send") sendAll(server_, request.substr(body));
            // Gathers until the server has been silent for about 5 ms.
            while (waitFor(server_, 5)) {
                const std::string bytes = receive(server_);
                if (bytes.empty()) break;
                reply += bytes;
            }
        }
        sendAll(client, "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: " +
                            std::to_string(reply.size()) + "\r\n\r\n" + reply);
    }

    // Kept outside serve(), since a reply closes its connection while the line to the target must
    // last from one request to the next.
    int server_ = -1, requests_ = 0;
};
