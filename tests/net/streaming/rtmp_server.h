#pragma once

#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <functional>
#include <list>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "net/amf/stream.h"
#include "net/rtmp/rtmp_channel.h"
#include "tests/support/listener.h"

// What a server's thread notes and the test reads.
class Notes {
  public:
    void add(const std::string& text) {
        const std::lock_guard lock(mutex_);
        text_ += text;
    }
    std::string text() const {
        const std::lock_guard lock(mutex_);
        return text_;
    }

  private:
    mutable std::mutex mutex_;
    std::string text_;
};

// AMF0 values, one after the other.
class Values : public AmfDataWriter {
  public:
    template <class... Each>
    explicit Values(const Each&... each) {
        (add(each), ...);
    }
    operator std::vector<uint8_t>() const { return bytes; }
    template <class... Each>
    static Values list(const Each&... each) {  // as one value
        Values all;
        all.writeMarker(Amf0Marker::kStrictArray);
        all.writeU32(sizeof...(each));
        (all.add(each), ...);
        return all;
    }

    using Members = std::vector<std::pair<std::string, std::vector<uint8_t>>>;
    void add(std::string_view text) { writeStringValue(text); }
    void add(const char* text) { writeStringValue(text); }
    void add(double number) { writeNumberValue(number); }
    void add(int number) { writeNumberValue(number); }
    void add(bool flag) {
        writeMarker(Amf0Marker::kBoolean);
        writeU8(flag);
    }
    void add(std::nullptr_t) { writeMarker(Amf0Marker::kNull); }
    void add(const std::vector<double>& numbers) {
        writeMarker(Amf0Marker::kStrictArray);
        writeU32(uint32_t(numbers.size()));
        for (const double number : numbers) add(number);
    }
    void add(const Members& members) {
        writeMarker(Amf0Marker::kObject);
        for (const auto& [name, value] : members) {
            writeString(name);
            writeBytes(value);
        }
        endObject();
    }
};

inline Values::Members statusOf(const std::string& code, const std::string& level = "status") {
    return {{"level", Values(level)}, {"code", Values(code)}, {"description", Values("by the server")}};
}

// A streaming server at a free port of 127.0.0.1. It answers "connect" and "createStream", keeps what comes,
// and sends what a test tells it to, to whoever has connected last. `on` lets a test answer other commands.
class RtmpServer {
  public:
    RtmpServer() : listener_(listenAtFreePort(port)) {
        const int half = kMostUnread / 2;  // the system doubles it; by itself it would take megabytes in time
        setsockopt(listener_, SOL_SOCKET, SO_RCVBUF, &half, sizeof half);
        thread_ = std::thread([this] { serve(); });
    }
    ~RtmpServer() {
        ends_ = true;
        thread_.join();
        for (Client& client : clients_) close(client.socket);
        close(listener_);
    }

    void send(const MediaMessage& message) {
        const std::lock_guard guard(lock_);
        if (!clients_.empty()) write(clients_.back(), message);
    }
    void sendBytes(const std::vector<uint8_t>& bytes) {
        const std::lock_guard guard(lock_);
        if (!clients_.empty()) writeAll(clients_.back().socket, bytes);
    }
    void sendCommand(const std::vector<uint8_t>& values, uint32_t streamId = 0) {
        send({.type = MediaMessage::kCommand, .streamId = streamId, .payload = values});
    }
    void sendStatus(const std::string& code, uint32_t streamId = 0, const std::string& level = "status") {
        sendCommand(Values("onStatus", 0, nullptr, statusOf(code, level)), streamId);
    }
    void sendEvent(MediaMessage::StreamEvent event, uint32_t value) {
        BigEndianWriter payload;
        payload.writeU16(event);
        payload.writeU32(value);
        send({.type = MediaMessage::kStreamEvent, .payload = payload.bytes});
    }
    void hangUp() {
        const std::lock_guard guard(lock_);
        if (!clients_.empty()) shutdown(clients_.back().socket, SHUT_RDWR);
    }

    // All that has come but what concerns the chunks.
    std::vector<MediaMessage> messages() {
        const std::lock_guard guard(lock_);
        return messages_;
    }
    // The names of the commands, with blanks between them.
    std::string commands() {
        std::string names;
        for (const MediaMessage& message : messages()) {
            if (const auto head = message.isCommand() ? readCommandHead(message) : std::nullopt) {
                names.append(head->name).append(" ");
            }
        }
        return names;
    }
    std::vector<uint8_t> valuesOf(const std::string& command) {  // of the last one, behind its number
        std::vector<uint8_t> values;
        for (const MediaMessage& message : messages()) {
            const auto head = message.isCommand() ? readCommandHead(message) : std::nullopt;
            if (head && head->name == command) values.assign(head->values.begin(), head->values.end());
        }
        return values;
    }

    // Runs on the server's thread and may send. Set it before anybody connects.
    using Answer = std::function<void(const MediaMessage& message, double number)>;
    std::map<std::string, Answer, std::less<>> on;
    std::function<void(const MediaMessage&)> onSharedObject;  // in the same way
    double objectEncoding = 0;                                // in the answer to "connect"
    std::atomic<bool> isDeaf = false;                         // it reads nothing
    static constexpr int kMostUnread = 128 << 10;             // that the system then takes for it

    int port;

  private:
    struct Client {
        int socket;
        size_t handshakeLeft = 1 + 2 * kBlockSize;
        std::vector<uint8_t> handshake = {};
        ChunkReader reader = {};
        ChunkWriter writer = {};
        bool isLost = false;  // nobody takes what is sent: the rest of what has come is not read
    };
    static constexpr size_t kBlockSize = 1536;

    static bool writeAll(int socket, std::span<const uint8_t> bytes) {
        while (!bytes.empty()) {
            const ssize_t count = ::send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
            if (count <= 0) return false;
            bytes = bytes.subspan(size_t(count));
        }
        return true;
    }
    static void write(Client& client, const MediaMessage& message) {
        std::vector<uint8_t> bytes;
        client.writer.write(message, bytes);
        client.isLost |= !writeAll(client.socket, bytes);
    }

    // False: it has gone.
    bool read(Client& client) {
        uint8_t buffer[65536];
        const ssize_t count = recv(client.socket, buffer, sizeof buffer, 0);
        if (count <= 0) return false;
        std::span<const uint8_t> bytes(buffer, size_t(count));
        if (client.handshakeLeft) {
            const std::span part = bytes.first(std::min(bytes.size(), client.handshakeLeft));
            const bool hadBlock = client.handshake.size() > kBlockSize;
            client.handshake.insert(client.handshake.end(), part.begin(), part.end());
            client.handshakeLeft -= part.size();
            bytes = bytes.subspan(part.size());
            if (!hadBlock && client.handshake.size() > kBlockSize) {
                const std::span block = std::span<const uint8_t>(client.handshake).subspan(1, kBlockSize);
                writeAll(client.socket, std::vector<uint8_t>(1, 3));
                writeAll(client.socket, std::vector<uint8_t>(kBlockSize, 7));
                writeAll(client.socket, block);
            }
        }
        std::vector<MediaMessage> arrived;
        const bool isSound =
            client.reader.read(bytes, [&](MediaMessage message) { arrived.push_back(std::move(message)); });
        for (const MediaMessage& message : arrived) {
            if (!client.isLost) take(message);
        }
        return isSound && !client.isLost;
    }

    void take(const MediaMessage& message) {
        {
            const std::lock_guard guard(lock_);
            if (message.type >= MediaMessage::kStreamEvent) messages_.push_back(message);
        }
        if (message.isSharedObject() && onSharedObject) return onSharedObject(message);
        const auto head = message.isCommand() ? readCommandHead(message) : std::nullopt;
        if (!head) return;
        if (const auto answer = on.find(head->name); answer != on.end())
            return answer->second(message, head->number);
        if (head->name == "connect") {
            Values::Members status = statusOf("NetConnection.Connect.Success");
            status.emplace_back("objectEncoding", Values(objectEncoding));
            sendCommand(Values("_result", 1, Values::Members(), status));
        } else if (head->name == "createStream") {
            sendCommand(Values("_result", head->number, nullptr, ++lastStream_));
        }
    }

    void serve() {
        while (!ends_) {
            std::vector<pollfd> waits{{listener_, POLLIN, 0}};
            for (const Client& client : clients_)
                waits.push_back({client.socket, short(isDeaf ? 0 : POLLIN), 0});
            if (poll(waits.data(), waits.size(), 5) <= 0) continue;
            size_t at = 1;
            for (auto client = clients_.begin(); client != clients_.end(); ++at) {
                if (isDeaf || !waits[at].revents || read(*client)) {
                    ++client;
                    continue;
                }
                const std::lock_guard guard(lock_);
                close(client->socket);
                client = clients_.erase(client);
            }
            if (!waits[0].revents) continue;
            const std::lock_guard guard(lock_);
            clients_.push_back({.socket = accept(listener_, nullptr, nullptr)});
        }
    }

    const int listener_;
    std::atomic<bool> ends_ = false;
    std::recursive_mutex lock_;
    std::list<Client> clients_;
    std::vector<MediaMessage> messages_;
    int lastStream_ = 0;
    std::thread thread_;
};
