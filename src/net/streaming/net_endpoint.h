#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "memory/collected_list.h"
#include "memory/root_region.h"
#include "net/local/local_connection.h"
#include "net/rtmp/media_message.h"
#include "player/core/collections.h"
#include "player/movie/ends_with_movie.h"

class Player;
class RtmpChannel;

struct NetStatus {
    enum class Level { kByCode, kStatus, kError };

    bool isError() const;
    const char* level() const { return isError() ? "error" : "status"; }

    std::string code = {}, description = {}, details = {};
    Level rule = Level::kByCode;
    bool hasAllMembers = false;  // else scripts do not see an empty description or empty details
    uint32_t streamId = 0;       // of the connection's stream that it is about, which scripts see as `stream`
};

// A call of a script's method by a file, a server or a peer.
struct ClientCall {
    std::string_view name;
    std::span<const uint8_t> values;  // the arguments, AMF0
    bool isNameAmongValues = false;   // as the first: references in AMF3 may count it
};

// What connections and streams have in common: they are served once a frame while they have something to do,
// and tell their script object what has happened. Each script machine derives from both to do the telling.
//
// Nothing is told at once. Events wait in one list until the end of the endpoint's service, so no handler
// runs in the middle of anybody's work. Collected; the player holds those that are busy.
class NetEndpoint : public GCFinalizable, public EndsWithMovie {
  public:
    NetEndpoint(Player& player, Movie* maker) : EndsWithMovie(maker), player(player) {}

    // AMF0, or nothing when the client has no such method.
    using CallResult = std::optional<std::vector<uint8_t>>;

    Player& player;

  protected:
    void post(NetStatus status);
    void post(MediaMessage message);  // data or a command
    void dropEvents() { events_.clear(); }
    void dropMessages();  // not the statuses
    void keepServed();    // from the next frame on, until it is no longer busy

    virtual void onStatus(const NetStatus& status) = 0;
    virtual void onServerStatus(std::span<const uint8_t> values) = 0;  // AMF0: the second is the status
    virtual CallResult callClient(const ClientCall& call) = 0;
    virtual void onSharedObject(const MediaMessage& /*message*/) {}
    virtual void onAnswer(double /*number*/, bool /*isError*/, std::span<const uint8_t> /*values*/) {}
    virtual void sendAnswer(double /*number*/, const CallResult& /*result*/) {}

  private:
    friend struct StreamingState;

    virtual bool isBusy() const { return false; }
    virtual void service() {}
    virtual bool isBehind() const { return false; }  // the service has left what is there already
    virtual void sendCalls() {}
    virtual void stop() {}  // its movie or the player's goes
    void movieStopped() override;

    void deliverEvents();
    void deliverData(const MediaMessage& message);
    void deliverCommand(const MediaMessage& message);

    std::deque<std::variant<NetStatus, MediaMessage>> events_;
    bool isServed_ = false;
};

// What a player keeps for streaming. It goes with the player's movie.
struct StreamingState : GCRootRegion {
    static StreamingState& of(Player& player);  // made on first use

    explicit StreamingState(GC* gc) : GCRootRegion(gc), served(gc) {}
    ~StreamingState() override;
    void service();
    void sendCalls();

    CollectedList<Member<NetEndpoint>> served;
    uint32_t begun = 0;            // streams that have played
    GrowingPause untilCollection;  // that looks for hidden films nobody knows
    std::unique_ptr<LocalConnections> localConnections;
    std::vector<std::shared_ptr<RtmpChannel>> closing;  // until their threads have stopped

  private:
    void finishChannels();
};
