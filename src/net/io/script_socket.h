#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "foundation/clock.h"
#include "memory/member.h"
#include "net/io/held_object.h"
#include "player/movie/ends_with_movie.h"
#include "security/context.h"

class Player;
class SocketBase;

// A script's connection to a server. The server is first asked whether it lets the movie in. The socket
// objects of both script machines derive from it.
//
// Nothing waits for the network, and no handler runs inside a call of the script's. A handler may close the
// socket and connect it again. How soon an answer comes would tell a movie which machines of the user's
// network there are; so a refusal is told only when the time for the connection is over.
//
// A part of a collected object, which stays alive until the connection has ended.
class ScriptSocket : public EndsWithMovie {
  public:
    ScriptSocket(Player& player, Movie* maker) : EndsWithMovie(maker), player_(player) {}

    // Milliseconds for a connection: what a script asks for, if that makes sense.
    static int32_t usableTimeout(uint32_t asked);
    static std::string hostOfMovie(const SecurityContext& context);  // empty: it came from no host

    // An earlier connection ends without a word. `host` is a name or an address. The server must let in both
    // who asks and who hears the answers.
    void connect(SecurityContext& asker, SecurityContext& listener, const std::string& host, int32_t port,
                 int32_t timeout);
    void send(std::span<const uint8_t> bytes);  // dropped when there is no connection, and none is being made
    void close();                               // without a word
    void giveUp();  // on a connection that is on the way: it has failed, which is told as ever

    bool isOpen() const { return handle_ != nullptr; }  // or on the way
    bool isConnected() const { return state_ == kConnected; }
    void reportTimeout();  // if there is one; asked once a frame

  protected:
    ~ScriptSocket() { close(); }  // an object that is gone hears nothing

    int32_t timeLeft() const;                      // for the connection
    uint32_t attempt() const { return attempt_; }  // another number once this connection is over

    virtual const void* scriptObject() const = 0;
    virtual void onConnected() = 0;
    // Asked when the connection has failed, but not when the server's policy forbids it.
    virtual bool hearsFailureAtOnce() const { return false; }
    virtual void onFailed(bool refused) = 0;  // refused: by the server's policy, or it has none
    virtual void onData(std::span<const uint8_t> bytes) = 0;
    virtual bool hasRoom() const { return true; }  // else the sender waits
    virtual void onClosed() = 0;                   // by the peer

  private:
    class Permission;
    class Connection;
    using Handle = std::shared_ptr<ScriptSocket*>;  // holds null once the attempt is over

    void movieStopped() override { close(); }

    enum State { kAsking, kSearching, kConnecting, kConnected, kFailed };

    void begin();
    void ask(bool looksUpAgain);
    void open(const Permission& permission);
    void fail();
    SocketBase* connection() const;

    Player& player_;
    Handle handle_;
    std::shared_ptr<const HeldObject> hold_;  // while it is open
    State state_ = kFailed;
    Member<SecurityContext> context_;   // for which it is asked
    Member<SecurityContext> listener_;  // and then for this
    std::string host_;
    int32_t port_ = 0, connectionId_ = 0;
    uint32_t attempt_ = 0;
    Moment start_;
    int32_t timeout_ = 0;  // milliseconds
};
