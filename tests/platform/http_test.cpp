/*
 * Tests the transfers of the host layer against small servers on this machine, over HTTP, HTTPS
 * and FTP. A test starts transfers, polls them, and lets its server answer, stay silent or end a
 * connection, then compares what the server was asked with how each transfer ended. Servers that a
 * test moves by hand use sockets that do not block, so one thread can play both sides. Those with
 * threads of their own wait for their connections in their destructors, so their clients run in a
 * thread that is joined first. Which connection carries a request is the main concern.
 */
#include "platform/host/http.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <openssl/ssl.h>
#include <poll.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <fstream>
#include <memory>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "tests/net/certificates.h"
#include "tests/support/listener.h"
#include "tests/support/waiting.h"

namespace {

using Transfer = std::unique_ptr<host::HttpTransfer, decltype(&host::closeHttp)>;

// What has come by then tells whether it has ended.
void waitForEnd(const Transfer& transfer) {
    waitUntil([&] { return host::pollHttp(transfer.get()) != host::HttpState::kRunning; });
}

// Where a server of these tests is asked; nobody waits for a connection.
class Listener {
  public:
    // The address is both the one listened at and the one in the URLs, and ntohl turns it into the
    // byte order that the helper takes.
    explicit Listener(const char* host = "127.0.0.1")
        : host_(host), socket_(listenAtFreePort(port_, ntohl(inet_addr(host)))) {
        // Lets connection() return -1 at once when nobody has come.
        fcntl(socket_, F_SETFL, O_NONBLOCK);
    }
    ~Listener() { close(socket_); }
    Listener(const Listener&) = delete;
    Listener& operator=(const Listener&) = delete;

    std::string url(const std::string& path) const {
        return "http://" + host_ + ":" + std::to_string(port_) + path;
    }
    // The accepted socket does not inherit the listener's mode, so it is asked for again: reads
    // from it must not block either.
    int connection() const { return accept4(socket_, nullptr, nullptr, SOCK_NONBLOCK); }

  private:
    const std::string host_;
    // Must stay above the socket, whose initializer writes the port here. Members are initialized
    // in the order of their declaration, so further down the 0 would overwrite it.
    int port_ = 0;
    const int socket_;
};

// A server that takes a connection and then neither reads nor answers.
class SilentServer {
  public:
    ~SilentServer() { close(connection_); }

    // Returns once part of the request has arrived, so the connection surely exists by then. The
    // transfer gets a plain pointer to the body, which has to outlive it.
    Transfer ask(host::HttpBody* body = nullptr) {
        host::HttpRequest request;
        request.url = listener_.url("/");
        request.longBody = body;
        Transfer transfer(host::startHttp(request), host::closeHttp);
        waitWith(transfer, [&] { return bytesHere() > 0; });
        return transfer;
    }
    // For something that comes before the transfer's end.
    template <class Test>
    static void waitWith(const Transfer& transfer, Test isSo) {
        bool runs = true;
        // Also stops when the transfer has ended, so that a failure shows at once instead of after
        // the whole waiting time.
        EXPECT_TRUE(waitUntil([&] {
            runs = host::pollHttp(transfer.get()) == host::HttpState::kRunning;
            return !runs || isSo();
        }));
        EXPECT_TRUE(runs);
    }
    // Counts the bytes that wait in the socket without taking them out, so the number only grows.
    // Before a connection has come the ioctl fails and the count stays 0.
    int bytesHere() {
        if (connection_ < 0) connection_ = listener_.connection();
        int count = 0;
        ioctl(connection_, FIONREAD, &count);
        return count;
    }
    // The other end of its connection, which is in this process.
    int peer() const {
        sockaddr_in own{}, remote{}, here{};
        socklen_t size = sizeof own;
        getpeername(connection_, reinterpret_cast<sockaddr*>(&remote), &size);
        // Tries the descriptors one by one; getsockname fails for those that are no sockets. The
        // client's own port is the server's remote one, and as both are in network order they can
        // be compared as they are.
        for (int socket = 0; socket < 1024; ++socket) {
            size = sizeof here;
            if (!getsockname(socket, reinterpret_cast<sockaddr*>(&here), &size) &&
                here.sin_port == remote.sin_port)
                return socket;
        }
        return -1;
    }

  private:
    const Listener listener_;
    int connection_ = -1;
};

// Claims 2^40 bytes, far more than socket buffers hold. As the server reads nothing, the upload
// gets stuck and the transfer keeps running while it is looked at.
struct EndlessBody : host::HttpBody {
    int64_t size() const override { return 1LL << 40; }
    int read(int64_t, void* buffer, int size) override {
        std::memset(buffer, 'x', size_t(size));
        return size;
    }
};

TEST(HttpTest, ProbesFindOutWithinAMinuteThatASilentServerIsGone) {
    SilentServer server;
    const Transfer transfer = server.ask();
    const int socket = server.peer();
    const auto option = [&](int level, int name) {
        int value = 0;
        socklen_t size = sizeof value;
        EXPECT_EQ(getsockopt(socket, level, name, &value, &size), 0);
        return value;
    };
    EXPECT_TRUE(option(SOL_SOCKET, SO_KEEPALIVE));
    // The time until the loss is noticed is the idle time before the first probe plus all probes:
    // 30 + 10 * 3 = 60 would just pass.
    EXPECT_LE(option(IPPROTO_TCP, TCP_KEEPIDLE) +
                  option(IPPROTO_TCP, TCP_KEEPINTVL) * option(IPPROTO_TCP, TCP_KEEPCNT),
              60);
}

TEST(HttpTest, OnlyWhatTheServerHasGotCountsAsDelivered) {
    SilentServer server;
    EndlessBody body;
    const Transfer transfer = server.ask(&body);
    // Waits until more was handed to the system than has arrived, the state in which sent and
    // delivered differ.
    SilentServer::waitWith(transfer,
                           [&] { return host::httpBytesSent(transfer.get()) > server.bytesHere(); });
    SilentServer::waitWith(transfer, [&] { return host::httpBytesDelivered(transfer.get()) > 0; });
    // Read before the server's count: bytes that arrive in between can only raise the latter, so
    // the comparison holds whatever the timing.
    const int64_t delivered = host::httpBytesDelivered(transfer.get());
    EXPECT_LE(delivered, server.bytesHere());
}

// A server that a test answers for, connection by connection.
class HandServer {
  public:
    explicit HandServer(const char* host = "127.0.0.1") : listener_(host) {}
    ~HandServer() {
        for (const int connection : connections) close(connection);
    }

    void ask(const std::string& path, bool isPost = false, std::vector<std::string> headers = {}) {
        host::HttpRequest request;
        // A path goes to this server. Anything else is taken as a whole URL, for which this server
        // may be the proxy.
        request.url = path.starts_with('/') ? listener_.url(path) : path;
        request.post = isPost;
        request.headers = std::move(headers);
        transfers.emplace_back(host::startHttp(request), host::closeHttp);
    }
    // What happens until nothing has for a while.
    void settle() {
        constexpr int kQuietRounds = 50;
        for (int quiet = 0; quiet < kQuietRounds; ++quiet) {
            for (const Transfer& transfer : transfers) host::pollHttp(transfer.get());
            const int connection = listener_.connection();
            if (connection >= 0) connections.push_back(connection);
            char text[4096];
            for (const int each : connections) {
                // Gives -1 when nothing has come and 0 when the client has hung up; neither is a
                // request. One read is taken for one whole request.
                const ssize_t count = read(each, text, sizeof text);
                if (count <= 0) continue;
                const std::string request(text, size_t(count));
                // Keeps the method and the path, such as "GET /news?0".
                asked.push_back(request.substr(0, request.find(" HTTP")));
                quiet = 0;
            }
            if (connection >= 0) quiet = 0;
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    }
    void answer(size_t connection, const std::string& status = "200 OK") const {
        // The length of 0 tells the client that the answer is complete, so the connection can
        // serve again.
        const std::string reply = "HTTP/1.1 " + status + "\r\nContent-Length: 0\r\n\r\n";
        EXPECT_EQ(write(connections[connection], reply.data(), reply.size()), ssize_t(reply.size()));
    }
    std::string url(const std::string& path) const { return listener_.url(path); }
    // Leaves the descriptor open for the destructor to close, so the numbers of the other
    // connections stay as they are.
    void hangUp(size_t connection) const { shutdown(connections[connection], SHUT_RDWR); }

    std::vector<Transfer> transfers;
    std::vector<int> connections;
    std::vector<std::string> asked;

  private:
    const Listener listener_;
};

TEST(HttpTest, AServerGetsAFewRequestsAtATimeAndAPageThatHangsLeavesRoom) {
    HandServer server, other;
    for (int i = 0; i < 10; ++i) server.ask("/news?" + std::to_string(i));
    for (int i = 0; i < 5; ++i) server.ask("/photo" + std::to_string(i));
    server.settle();
    // Eight requests are under way at once. The page "/news" has six of them, whatever follows its
    // question mark, and the photos get the two places that are left though they were asked for
    // later.
    EXPECT_EQ(server.asked,
              (std::vector<std::string>{"GET /news?0", "GET /news?1", "GET /news?2", "GET /news?3",
                                        "GET /news?4", "GET /news?5", "GET /photo0", "GET /photo1"}));
    server.asked.clear();
    // Connections are numbered as they came, so number 6 is that of "/photo0". Its place goes to
    // the next photo and not to "/news?6", which has waited longer, because that page already has
    // its six.
    server.answer(6);
    server.settle();
    EXPECT_EQ(server.asked, std::vector<std::string>{"GET /photo2"});
    server.asked.clear();
    server.transfers.erase(server.transfers.begin(), server.transfers.begin() + 3);  // nobody waits any more
    server.settle();
    EXPECT_EQ(server.asked, std::vector<std::string>{"GET /news?6"}) << "no page holds all places";
    // The eight first ones and one for "/news?6". "/photo2" went over the connection that
    // "/photo0" had left.
    EXPECT_EQ(server.connections.size(), 9u);  // one has served twice
    // The limit is for one server: another port has its own places, even while the first is full.
    other.ask("/");
    other.settle();
    EXPECT_EQ(other.asked.size(), 1u);
}

TEST(HttpTest, WhatChangesSomethingIsSentOnceThoughTheConnectionEnds) {
    for (const bool isPost : {false, true}) {
        HandServer server;
        for (int i = 0; i < 3; ++i) server.ask("/" + std::to_string(i));
        server.settle();
        for (size_t i = 0; i < 3; ++i) server.answer(i);
        server.settle();  // three connections are kept
        server.asked.clear();
        server.ask("/order", isPost);
        // Ends all connections after each round, more often than the client may try, so one
        // attempt too many would show up in the list.
        for (int i = 0; i < 5; ++i) {
            server.settle();
            for (size_t each = 0; each < server.connections.size(); ++each) server.hangUp(each);
        }
        // A GET may be repeated and is seen twice. A POST could take effect twice, so after one
        // try the transfer fails instead.
        EXPECT_EQ(server.asked.size(), isPost ? 1u : 2u);
        EXPECT_EQ(host::pollHttp(server.transfers.back().get()), host::HttpState::kFailed);

        server.ask("/next", isPost);  // over a new one
        server.settle();
        // The older connections have all been hung up, so the newest must be the one that carries
        // this request.
        server.answer(server.connections.size() - 1);
        server.settle();
        EXPECT_EQ(host::pollHttp(server.transfers.back().get()), host::HttpState::kEnded);
    }
}

// Which the server then ends, perhaps without saying so.
TEST(HttpTest, AConnectionThatIsToBeClosedServesNoOtherRequest) {
    HandServer server;
    for (size_t i = 0; i < 3; ++i) {
        // The client itself asks for the close here. The server answers without closing, so
        // nothing but the client's own rule keeps it from using the connection again.
        server.ask("/photo", true, {"Connection: Close"});
        server.settle();
        // Has to hold before the next line, which takes the connection by its number.
        ASSERT_EQ(server.connections.size(), i + 1);
        server.answer(i);
        server.settle();
    }
}

// Answers each request with "text", and ends its idle connections as servers do, when it is told to.
class SecureServer {
  public:
    SecureServer() {
        // One PEM file holds both the certificate and its key.
        SSL_CTX_use_certificate_file(context_, certificate("good").c_str(), SSL_FILETYPE_PEM);
        SSL_CTX_use_PrivateKey_file(context_, certificate("good").c_str(), SSL_FILETYPE_PEM);
        // The first thread accepts and adds one thread for each client. A deque leaves its
        // elements in place as it grows at the end, so the first can be joined meanwhile.
        threads_.emplace_back([this] {
            for (int client; (client = accept(listener_, nullptr, nullptr)) >= 0;)
                threads_.emplace_back([=, this] { serve(client); });
        });
    }
    ~SecureServer() {
        // Makes the waiting accept fail, which ends the first thread. After its join nobody adds
        // threads any more, so the others can be told goodbye and joined. The context goes last,
        // as they use it.
        shutdown(listener_, SHUT_RDWR);
        threads_.front().join();
        endIdle();
        for (size_t i = 1; i < threads_.size(); ++i) threads_[i].join();
        close(listener_);
        SSL_CTX_free(context_);
    }

    void endIdle() {
        // Raising the number tells the idle connections to end. The loop waits until they have, so
        // the caller knows that the goodbyes are sent.
        ++goodbyes_;
        while (idle_) std::this_thread::yield();
    }
    Transfer ask(bool isPost) const {
        host::HttpRequest request;
        request.url = "https://localhost:" + std::to_string(port_) + "/";
        request.post = isPost;
        return {host::startHttp(request), host::closeHttp};
    }

  private:
    void serve(int client) {
        SSL* const ssl = SSL_new(context_);
        SSL_set_fd(ssl, client);
        char request[4096];
        const std::string reply = "HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\ntext";
        if (SSL_accept(ssl) == 1) {
            for (bool goesOn = true; goesOn && SSL_read(ssl, request, sizeof request) > 0;) {
                // Noted before the answer goes out, so that a goodbye that follows the answer at
                // once is still seen as a change.
                const int goodbyes = goodbyes_;
                // Counted as idle before the client can have its answer: whoever has read the text
                // and then calls endIdle() will wait for this connection too.
                ++idle_;
                SSL_write(ssl, reply.data(), int(reply.size()));
                pollfd next{client, POLLIN, 0};
                // Looks every millisecond whether a request has come or the goodbye was called.
                while (goodbyes == goodbyes_ && !poll(&next, 1, 1)) {
                }
                // Something to read, be it a request or the client's end, leads back to SSL_read.
                // Nothing means that the goodbye ended the wait.
                goesOn = next.revents;
                // Sends the goodbye of TLS and then the end of the TCP stream, both before the
                // count goes down, as endIdle() relies on it.
                if (!goesOn) SSL_shutdown(ssl);
                if (!goesOn) shutdown(client, SHUT_WR);
                --idle_;
            }
        }
        SSL_free(ssl);
        close(client);
    }

    SSL_CTX* const context_ = SSL_CTX_new(TLS_server_method());
    // Declared before the listener, whose initializer sets it.
    int port_ = 0;
    const int listener_ = listenAtFreePort(port_);
    std::atomic<int> goodbyes_ = 0, idle_ = 0;
    std::deque<std::thread> threads_;
};

// A page of many pictures, a pause, and the next click.
TEST(HttpTest, WhatAServerHasSaidGoodbyeToServesNoRequest) {
    SecureServer server;
    std::thread([&] {  // whose connections end with it
        // Six transfers are read to their end, which leaves idle connections behind. The server
        // ends these, and at once a seventh request is made: it has to notice the goodbye and take
        // a new connection. The POST matters most, as it is not repeated when its connection turns
        // out to be dead.
        for (const bool isPost : {false, true, false}) {
            std::vector<Transfer> transfers;
            for (int i = 0; i < 6; ++i) transfers.push_back(server.ask(false));
            for (int i = 0; i < 7; ++i) {
                const Transfer& transfer = transfers[size_t(i)];
                waitForEnd(transfer);
                char text[16];
                EXPECT_EQ(std::string(text, size_t(host::readHttp(transfer.get(), text, sizeof text))),
                          "text")
                    << i << isPost;
                if (i != 5) continue;
                server.endIdle();
                // May move the vector's elements, so the reference taken above is not used after
                // this.
                transfers.push_back(server.ask(isPost));
            }
        }
    })
        .join();
}

// Some versions of libcurl name a connection's port late: it must not be taken for one that is idle.
TEST(HttpTest, AConnectionThatIsStillBeingMadeIsLeftAlone) {
    SecureServer server;
    std::thread([&] {
        std::vector<Transfer> transfers;
        for (int i = 0; i < 6; ++i) {
            transfers.push_back(server.ask(false));
            for (int step = 0; step < 4; ++step) {  // the server's part of the greeting may be there by then
                // The pause grows from 0 to 5 ms with each transfer, so the polls fall into
                // different stages of connecting.
                std::this_thread::sleep_for(std::chrono::milliseconds(i));
                host::pollHttp(transfers.back().get());
            }
        }
        for (const Transfer& transfer : transfers) {
            waitForEnd(transfer);
            EXPECT_EQ(host::pollHttp(transfer.get()), host::HttpState::kEnded);
        }
    }).join();
}

// For a process of its own: its network has one other machine, "10.9.0.1", and the test changes it.
class OwnNetwork {
  public:
    static constexpr int kImpossible = 77;  // the process's end where the system allows no such thing

    OwnNetwork() {
        // Asked before the namespace changes, since the new one has no name for this user until
        // the map is written.
        const uid_t user = getuid();
        if (!unshare(CLONE_NEWUSER | CLONE_NEWNET)) {
            // Makes the user root inside the new namespace, which the commands below need: number
            // 0 there is the user's number here, for a range of one.
            std::ofstream("/proc/self/uid_map") << "0 " << user << " 1";
        } else if (unshare(CLONE_NEWNET)) {  // in a chroot, where root can do without
            _exit(kImpossible);
        }
        // A new network starts with its loopback down.
        act("link set lo up");
    }
    static void join(const std::string& address) {
        act("addr add " + address + " dev lo");
        act("route replace local 10.9.0.1 dev lo src " + address);
    }
    static void leave(const std::string& address) { act("addr del " + address + "/32 dev lo"); }

  private:
    static void act(const std::string& command) {
        // Ends the process without a word to the test, so this class must not be used in the test
        // program itself.
        if (system(("ip " + command).c_str())) _exit(kImpossible);
    }
};

TEST(HttpTest, AfterAChangeOfTheNetworkRequestsGoOverNewConnections) {
    const pid_t process = fork();
    if (!process) {
        OwnNetwork network;
        network.join("10.9.1.1");
        // Comes after the join, which makes its address a local one that can be listened at.
        HandServer server("10.9.0.1");
        for (const char* path : {"/kept", "/long"}) server.ask(path);
        server.settle();
        // Leaves the first connection idle and the second in the middle of its request, the two
        // cases that the change of address has to treat differently.
        server.answer(0);
        server.settle();
        network.leave("10.9.1.1");
        network.join("10.9.1.2");
        server.ask("/next", true);
        server.settle();
        // The POST arrives, so it did not go over the idle connection, whose own address is gone.
        EXPECT_EQ(server.asked, (std::vector<std::string>{"GET /kept", "GET /long", "POST /next"}));

        network.leave("10.9.1.2");  // and back: what was under way goes on
        network.join("10.9.1.1");
        server.answer(1);
        waitForEnd(server.transfers[1]);
        EXPECT_EQ(host::pollHttp(server.transfers[1].get()), host::HttpState::kEnded);
        // Hands the result to the parent as 0 or 1. A return would let the child go on with the
        // remaining tests.
        _exit(HasFailure());
    }
    int status = 0;
    waitpid(process, &status, 0);
    if (WIFEXITED(status) && WEXITSTATUS(status) == OwnNetwork::kImpossible)
        GTEST_SKIP() << "the system gives no network of its own";
    // The whole status is compared, so a child that was killed by a signal fails the test too.
    EXPECT_EQ(status, 0);
}

TEST(HttpTest, AProxyThatRefusesIsNamedAsTheCause) {
    const struct {
        const char *url, *status;
        host::HttpFailure failure;
    } cases[] = {
        {"https://site.test/", "407 Who?", host::HttpFailure::kProxyWantsLogin},
        {"https://site.test/", "403 No", host::HttpFailure::kProxyRefuses},
        {"http://site.test/", "", host::HttpFailure::kNoProxy},
    };
    // The https cases go through the hand server, which answers the request for a tunnel with the
    // given status. The http case is sent to a port where no proxy answers. The variables are set
    // before the transfer starts, so that it finds them.
    for (const auto& each : cases) {
        HandServer proxy;
        int closed;
        const int taker = takeFreePort(closed);
        setenv("https_proxy", proxy.url("").c_str(), 1);
        setenv("http_proxy", ("http://127.0.0.1:" + std::to_string(closed)).c_str(), 1);
        proxy.ask(each.url);
        proxy.settle();
        // Without a status nobody has connected to this server, so there is no connection 0 to
        // answer.
        if (*each.status) proxy.answer(0, each.status);
        proxy.settle();
        EXPECT_EQ(host::httpFailure(proxy.transfers[0].get()), each.failure) << each.url << each.status;
        close(taker);
    }
    // Otherwise the transfers of later tests would go to proxies that are gone.
    for (const char* name : {"http_proxy", "https_proxy"}) unsetenv(name);
}

// Has one file for everybody.
class FtpServer {
  public:
    FtpServer() {
        threads_.emplace_back([this] {
            for (int client; (client = accept(listener_, nullptr, nullptr)) >= 0;)
                threads_.emplace_back([=] { serve(client); });
        });
    }
    ~FtpServer() {  // after its clients
        // Ends the accepting thread first, after which the list of threads no longer changes. The
        // others end when their clients hang up, so a client that stays connected would block this
        // for good.
        shutdown(listener_, SHUT_RDWR);
        threads_.front().join();
        for (size_t i = 1; i < threads_.size(); ++i) threads_[i].join();
        close(listener_);
    }

    // Declared before the listener, whose initializer fills it in.
    int port = 0;

  private:
    static void say(int client, const std::string& text) {
        // A client that has gone gives a failed expectation here, not a signal that ends the
        // program.
        EXPECT_EQ(send(client, text.data(), text.size(), MSG_NOSIGNAL), ssize_t(text.size()));
    }
    static void serve(int client) {
        int data = -1, dataPort = 0;
        char text[256];
        say(client, "220 Hello\r\n");
        for (ssize_t count; (count = recv(client, text, sizeof text, 0)) > 0;) {
            // Four letters tell the commands apart, so the shorter PWD is compared with the line
            // end that follows it. One recv is taken for one command.
            const std::string_view command(text, 4);
            if (command == "USER") {
                say(client, "230 Welcome\r\n");
            } else if (command == "PWD\r") {
                say(client, "257 \"/\"\r\n");
            } else if (command == "EPSV") {
                // Each transfer gets a data port of its own, and the reply names it between the
                // bars. Both variables belong to this client's thread, so clients do not disturb
                // each other.
                data = listenAtFreePort(dataPort);
                say(client, "229 There (|||" + std::to_string(dataPort) + "|)\r\n");
            } else if (command == "SIZE") {
                say(client, "213 4\r\n");
            } else if (command == "RETR") {
                // Waits for the client on the data port. The file is sent there, closing that
                // connection marks its end, and then the control connection reports success.
                const int receiver = accept(data, nullptr, nullptr);
                say(client, "150 Here\r\n");
                say(receiver, "text");
                close(receiver);
                close(data);
                say(client, "226 Done\r\n");
            } else {
                say(client, "200 Fine\r\n");
            }
        }
        close(client);
    }

    const int listener_ = listenAtFreePort(port);
    std::deque<std::thread> threads_;
};

TEST(HttpTest, FilesThatAreLoadedTogetherByFtpAllArrive) {
    FtpServer server;
    std::thread([&] {  // whose connections end with it
        // Three files at a time, ten times over: the later rounds may meet connections that
        // earlier ones have left.
        for (int round = 0; round < 10; ++round) {
            std::vector<Transfer> transfers;
            for (const char* file : {"a", "b", "c"}) {
                host::HttpRequest request;
                request.url = "ftp://127.0.0.1:" + std::to_string(server.port) + "/" + file;
                transfers.emplace_back(host::startHttp(request), host::closeHttp);
            }
            for (const Transfer& transfer : transfers) {
                waitForEnd(transfer);
                char text[16];
                EXPECT_EQ(std::string(text, size_t(host::readHttp(transfer.get(), text, sizeof text))),
                          "text");
            }
        }
    })
        .join();
}

}  // namespace
