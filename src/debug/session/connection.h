#pragma once

#include "debug/session/debugger_session.h"
#include "net/io/socket_base.h"

// The socket of a session, which it outlives: the player's registry deletes it.
class DebuggerConnection final : public SocketBase {
  public:
    DebuggerConnection(DebuggerSession& session, Player& player) : SocketBase(player), session_(&session) {}

    void leave() {  // the session wants to hear no more of it
        session_ = nullptr;
        close(true);
    }

  protected:
    void onConnect(bool) override {}
    void onData(std::span<const uint8_t> bytes) override {
        if (session_) session_->in_.add(bytes);
    }
    void onClose() override {
        if (session_) session_->onDebuggerLeft();
    }

  private:
    DebuggerSession* session_;
};
