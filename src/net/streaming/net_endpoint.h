#pragma once

#include <deque>
#include <memory>
#include <string>
#include <variant>

#include "memory/collected_list.h"
#include "memory/root_region.h"
#include "net/local/local_connection.h"
#include "net/rtmp/media_message.h"

class Player;

struct NetStatus {
    bool isError() const;
    const char* level() const { return isError() ? "error" : "status"; }

    std::string code;
    std::string description = {}, details = {};  // scripts do not see empty ones
};

// What connections and streams have in common: they are served once a frame while they have something to do,
// and tell their script object what has happened. Each script machine derives from both to do the telling.
//
// Nothing is told at once. Events wait in one list until the end of the endpoint's service, so no handler
// runs in the middle of anybody's work. Collected; the player holds those that are busy.
class NetEndpoint : public GCFinalizable {
  public:
    explicit NetEndpoint(Player& player) : player(player) {}

    Player& player;

  protected:
    void post(NetStatus status);
    void post(MediaMessage data);
    void dropEvents() { events_.clear(); }
    void keepServed();  // from the next frame on, until it is no longer busy

  private:
    friend struct StreamingState;

    virtual bool isBusy() const { return false; }
    virtual void service() {}
    virtual void stop() {}  // the player's movie goes

    virtual void onStatus(const NetStatus& status) = 0;
    virtual void onData(std::span<const uint8_t> /*values*/) {}  // AMF0: a handler's name, its arguments

    void deliverEvents();

    std::deque<std::variant<NetStatus, MediaMessage>> events_;
    bool isServed_ = false;
};

// What a player keeps for streaming. It goes with the player's movie.
struct StreamingState : GCRootRegion {
    static StreamingState& of(Player& player);  // made on first use

    explicit StreamingState(GC* gc) : GCRootRegion(gc), served(gc) {}
    ~StreamingState() override;
    void service();

    CollectedList<Member<NetEndpoint>> served;
    std::unique_ptr<LocalConnections> localConnections;
};

// A file or a server names the handlers of its data. It must not reach the methods of the stream itself.
bool mayCallFromOutside(std::string_view lowerCaseName);
