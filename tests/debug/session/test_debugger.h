/*
 * Plays the debugger's side of the connection for tests, without ever blocking. It listens from
 * its construction on and accepts the player at the first `send`, `sendBytes` or `take` after the
 * player has connected. A message is a word with the length of the body, a word with its kind, and
 * the body.
 */
#pragma once

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "debug/session/byte_writer.h"
#include "debug/session/protocol.h"
#include "tests/support/listener.h"

using debugger::Command;
using debugger::Notice;

// The other end: a debugger that waits on this computer, on a port of its own.
class TestDebugger {
  public:
    struct Message {
        Notice kind;
        std::string body;

        // Gives 0 when four bytes are not left. The copy allows any offset, as texts of any length
        // shift the words behind them.
        uint32_t word(size_t at) const {
            uint32_t value = 0;
            if (at + sizeof value <= body.size()) std::memcpy(&value, &body[at], sizeof value);
            return value;
        }
        std::string text(size_t at) const { return at < body.size() ? body.c_str() + at : ""; }
    };

    TestDebugger() : listener_(listenAtFreePort(debugger::port)) {}
    ~TestDebugger() {
        vanish();
        close(listener_);
    }

    // The listener stays open, so the next player can connect and is accepted by the next
    // `receive`.
    void vanish() {
        if (socket_ >= 0) close(std::exchange(socket_, -1));
    }

    void sendBytes(std::span<const uint8_t> bytes) {
        // Accepts a waiting player first; otherwise there might be no socket to send to.
        receive();
        // Without the flag, sending to a closed connection would raise a signal that ends the test
        // program.
        EXPECT_EQ(::send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL), ssize_t(bytes.size()));
    }
    void send(Command command, const ByteWriter& body = {}) {
        ByteWriter frame;
        frame.writeU32(uint32_t(body.size()));
        frame.writeU32(uint32_t(command));
        frame.writeBytes(body.bytes());
        sendBytes(frame.bytes());
    }

    // What has come since the last call.
    std::vector<Message> take() {
        receive();
        std::vector<Message> messages;
        uint32_t header[2];
        while (bytes_.size() >= sizeof header) {
            std::memcpy(header, bytes_.data(), sizeof header);
            // A message that has come in part stays in `bytes_` until a later call finds the rest.
            if (bytes_.size() - sizeof header < header[0]) break;
            messages.push_back({Notice(header[1]), bytes_.substr(sizeof header, header[0])});
            bytes_.erase(0, sizeof header + header[0]);
        }
        return messages;
    }

  private:
    void receive() {
        if (socket_ < 0) {
            // Without this, accepting would block while no player has connected.
            fcntl(listener_, F_SETFL, O_NONBLOCK);
            socket_ = accept4(listener_, nullptr, nullptr, SOCK_NONBLOCK);
        }
        char piece[65536];
        // Ends when nothing more is there, at -1, or when the player has closed, at 0.
        for (ssize_t count; socket_ >= 0 && (count = recv(socket_, piece, sizeof piece, 0)) > 0;)
            bytes_.append(piece, size_t(count));
    }

    const int listener_;
    int socket_ = -1;
    std::string bytes_;
};
