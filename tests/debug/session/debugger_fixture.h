#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <span>
#include <string>

#include "debug/session/debugger_session.h"
#include "foundation/player_globals.h"
#include "odc/odc.h"
#include "platform/headless/headless.h"
#include "platform/shell/file_system.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "tests/debug/session/test_debugger.h"
#include "tests/support/waiting.h"

using PeerMessage = TestDebugger::Message;

inline ByteWriter bodyOf(std::initializer_list<uint32_t> words,
                         std::initializer_list<const char*> texts = {}) {
    ByteWriter body;
    for (uint32_t word : words) body.writeU32(word);
    for (const char* text : texts) body.writeCString(text);
    return body;
}

// A player with a movie that allows debugging, and the debugger. Whenever a script waits, `onWait` gets what
// the debugger has been sent, and lets it answer.
class DebuggedPlayer : public Player {
  public:
    using Player::Player;

    void show(const std::string& script, const std::string& head = "#tag 64 00 00 \"secret\" 00\n") {
        const bool isOrk2 = form.starts_with("#movie 9");
        odc::Bytes information;
        const odc::Movie movie =
            isOrk2 ? odc::buildMovie(form + head + script, ".", odc::Language::kOd3, "script.od3")
                   : odc::buildDebugMovie(form + head + script, &information, ".", odc::Language::kOd2,
                                          "script.od2");
        Movie* root = openLevel(0);
        root->setTotalBytes(int32_t(movie.bytes.size()));
        root->pushData(movie.bytes.data(), uint32_t(movie.bytes.size()));
        root->loadComplete(true);
        if (debuggerSession && !isOrk2) debuggerSession->takeDebugFile(*root, information);
    }
    void handleEvents() override {
        if (onWait) onWait(peer->take());
    }
    std::string askDebuggerHost() override { return std::exchange(askedHost, {}); }

    TestDebugger* peer = nullptr;
    std::string askedHost;  // the user's answer, given once
    std::string form = "#movie 8 100x100 20\n";
    std::function<void(std::vector<PeerMessage> messages)> onWait;
};

class DebuggerTest : public testing::Test {
  protected:
    DebuggerTest() {
        globals.init(files);
        globals.traceSinkContext = &trace;
        globals.traceSink = [](void* to, const char* text) { *static_cast<std::string*>(to) += text; };
        DebuggerTest::anew();
    }
    ~DebuggerTest() override { host::useRealClock(false); }

    // Another player, with nothing traced and no debugger yet.
    virtual void anew() {
        player = std::make_unique<DebuggedPlayer>(&globals);
        player->peer = &peer;
        peer.vanish();
        trace.clear();
    }

    void play(int frames = 1) {
        for (; frames > 0; --frames) {
            host::step(1000);
            player->playFrame();
        }
    }

    // What the player answers while the scripts are stopped.
    PeerMessage ask(Command command, const ByteWriter& body) {
        peer.take();
        peer.send(command, body);
        player->debuggerSession->drain();
        const std::vector<PeerMessage> answers = peer.take();
        return answers.empty() ? PeerMessage() : answers.back();
    }

    // Why the scripts are stopped. On a busy machine an answer can take its time.
    debugger::StopReason stopReason() {
        auto reason = debugger::StopReason::kNone;
        peer.send(Command::kStopState);
        const auto isAnswered = [&] {
            player->debuggerSession->drain();
            const std::vector<PeerMessage> answers = peer.take();
            const auto answer = std::ranges::find(answers, Notice::kStopState, &PeerMessage::kind);
            if (answer != answers.end()) reason = debugger::StopReason(answer->word(0) & 0xFFFF);
            return answer != answers.end();
        };
        EXPECT_TRUE(waitUntil(isAnswered));
        return reason;
    }

    // Plays the script with a breakpoint in that line (0: none). At each stop `act` answers with commands.
    // The result is the lines in which the script has stopped.
    std::string stops(const std::string& script, uint32_t breakpoint, std::function<void(int stop)> act) {
        std::string lines;
        int count = 0;
        // Code of the second machine tells of its stop after connecting, and of others when more code comes.
        bool started = player->form.starts_with("#movie 9");
        const auto start = [&] {
            if (breakpoint) peer.send(Command::kSetBreakpoint, bodyOf({0, breakpoint << 16 | 1}));
            peer.send(Command::kContinue);
        };
        player->onWait = [&](const std::vector<PeerMessage>& messages) {
            if (!std::exchange(started, true)) return start();
            for (const PeerMessage& message : messages) {
                if (message.kind != Notice::kStop) continue;
                if (stopReason() == debugger::StopReason::kStart) return start();
                lines += std::to_string(message.word(0) >> 16) + " ";
                act(count++);
            }
        };
        player->show(script);
        play();
        return lines;
    }

    // A command for each stop, and the lines in which the script, which traces 7, then stops.
    struct Steps {
        uint32_t breakpoint;
        std::vector<Command> commands;
        const char* lines;
    };
    void expectSteps(const std::string& script, std::span<const Steps> cases) {
        for (const Steps& c : cases) {
            SCOPED_TRACE(c.lines);
            anew();
            const auto lines =
                stops(script, c.breakpoint, [&](int stop) { peer.send(c.commands.at(size_t(stop))); });
            EXPECT_EQ(lines, c.lines);
            EXPECT_EQ(trace, "7\n");
        }
    }

    PlatformFileSystem files;
    PlayerGlobals globals;
    std::string trace;
    TestDebugger peer;
    std::unique_ptr<DebuggedPlayer> player;
};

// "NAME=VALUE" for each member with a number or a text; with classes also "NAME:CLASS" for each object.
inline std::string valuesIn(const PeerMessage& dump, size_t at, bool withClasses = false) {
    std::string found;
    while (at + 4 < dump.body.size()) {
        const std::string name = dump.text(at + 4);
        at += 4 + name.size() + 1;
        const uint32_t type = dump.word(at) & 0xFFFF;
        at += 6;
        if (type == 0 || type == 2) {
            const std::string value = dump.text(at);
            found += name + "=" + value + " ";
            at += value.size() + 1;
        } else if (type == 1) {
            ++at;
        } else if (type == 3 || type == 4) {
            const bool isObject = int32_t(dump.word(at)) != -1;
            if (isObject && withClasses) found += name + ":" + dump.text(at + 12) + " ";
            at += isObject ? 12 + dump.text(at + 12).size() + 1 : 4;
        }
    }
    return found;
}
