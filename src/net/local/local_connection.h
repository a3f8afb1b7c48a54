#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "memory/collected_list.h"
#include "memory/root_region.h"
#include "net/amf/stream.h"
#include "net/local/exchange.h"
#include "platform/host/loop.h"
#include "platform/host/shared_memory.h"
#include "player/movie/ends_with_movie.h"
#include "security/context.h"

class LocalConnections;

// A script's end of the connection between all players of this machine: it listens under a name, sends to
// names, or both. Each script machine derives from it for the calls of scripts.
class LocalConnection : public GCFinalizable, public EndsWithMovie {
  public:
    // What the listener's player understands decides how a message begins.
    enum Protocol { kNobody = 0, kWithoutRights = 1, kWithDomain = 2, kWithSandbox = 3, kNewest = 4 };

    LocalConnection(Player& player, Movie* maker, Protocol protocol)  // `maker`: whose scripts make it
        : EndsWithMovie(maker), player(player), protocol_(protocol) {}
    ~LocalConnection() override { close(); }

    // `name` as a script gives it. False: it is taken, or it cannot be a listener's.
    bool connect(std::string_view name);
    bool close();  // false: it did not listen
    bool isListening() const { return all_; }

    // A message is written for the protocol of whoever listens to its target now.
    int protocolOf(std::string_view target) const;
    AmfDates datesFor(int protocol) const { return datesIn(protocol, context().version); }
    // `arguments`: AMF0 values, the last argument first. The message goes out in one of the next frames, and
    // onStatus tells whether somebody listens. False: it cannot be sent.
    bool send(std::string_view target, int protocol, std::string_view method,
              std::span<const uint8_t> arguments);

    static bool isReservedMethod(std::string_view name);
    std::string domain(bool exact) const;  // by which others know this movie
    using EndsWithMovie::maker;

    Player& player;

  private:
    friend class LocalConnections;
    struct Header;

    void movieStopped() override { close(); }
    virtual SecurityContext& context() const = 0;
    virtual void onStatus(bool isSent) = 0;
    // Nothing: the script has no such method.
    virtual std::optional<bool> askScript(const char* hook, const std::string& domain) = 0;
    virtual void call(const std::string& method, std::span<const uint8_t> arguments, AmfDates dates) = 0;

    // Of the values in a message. Each machine gets them as it counts; but players that know no second one
    // send what the first one writes.
    static AmfDates datesIn(int protocol, int senderVersion) {
        return protocol >= kNewest && senderVersion >= 9 ? AmfDates::kNumbered : AmfDates::kWithoutNumbers;
    }
    bool isSecure() const;
    std::string fullName(std::string_view name) const;
    std::vector<uint8_t> encode(std::string_view target, std::string_view method, int listener,
                                std::span<const uint8_t> arguments) const;
    void deliver(std::span<const uint8_t> message);
    bool isKeptFrom(const Header& header) const;
    bool isMessageForMe(LocalExchange& exchange) const;
    bool sandboxesAllow(const Header& header) const;
    bool mayDeliver(Header& header);

    const Protocol protocol_;
    LocalConnections* all_ = nullptr;    // while it listens
    std::string name_;                   // in full
    int sandbox_ = 0;                    // in which it listens
    std::unique_ptr<host::Claim> life_;  // shows others that the name is not a dead player's
};

// What a player keeps for them, as a part of its StreamingState. The listeners are not held: they close when
// their script objects die.
class LocalConnections : public GCRootRegion {
  public:
    static LocalConnections& of(Player& player);  // made on first use
    static std::span<LocalConnection* const> listening(const Player& player);
    explicit LocalConnections(GC* gc);
    ~LocalConnections() override;

    static inline uint32_t memoryKey = LocalExchange::kKey;  // tests speak among themselves

    void service();  // once a frame: takes a message for a listener, sends one
    // More wait than the next frame will send, as when others have had a turn. Then it is called in between,
    // too: two players that answer each other must both be quicker for a while.
    bool isBehind() const { return pending_.size() > 1 || !received_.empty(); }

    void beginWait();
    void endWait();

  private:
    friend class LocalConnection;
    struct Pending {
        std::vector<uint8_t> message;
        int protocol;  // for which it was written
    };

    // The exchange for one operation; false when it cannot be had: others keep it for longer than these
    // milliseconds, or there is none.
    class Locked {
      public:
        Locked(LocalConnections& owner, int milliseconds);
        ~Locked();
        explicit operator bool() const { return exchange_.has_value(); }
        bool isBusy() const { return isBusy_; }
        LocalExchange* operator->() { return &*exchange_; }
        LocalExchange& operator*() { return *exchange_; }

      private:
        host::SharedMemory* memory_;
        bool isBusy_ = false;
        std::optional<LocalExchange> exchange_;
    };

    void add(LocalConnection& listener);
    HiddenRef<const void> holderOf(const std::string& name) const;  // in this player
    void enterNamesAgain(LocalExchange& exchange);
    bool fetch(LocalExchange& exchange);
    void deliverNext();
    LocalExchange::Posted postNext(LocalExchange& exchange);
    LocalConnection* sendNext(LocalExchange& exchange, bool* isSent);
    LocalConnection* dropNext();
    void sendRest();

    GC* const gc_;
    std::unique_ptr<host::SharedMemory> memory_;
    std::vector<LocalConnection*> listeners_;
    std::deque<Pending> pending_;
    CollectedList<Member<LocalConnection>> senders_;    // of pending_
    std::deque<std::vector<uint8_t>> received_;         // messages, to be delivered
    CollectedList<Member<LocalConnection>> receivers_;  // of received_
    uint32_t taken_ = 0;                                // messages
    uint32_t latestLook_ = 0;                           // whether all names are there; in ticks
    int waits_ = 0;
    host::Timer* fetching_ = nullptr;  // meanwhile
};
