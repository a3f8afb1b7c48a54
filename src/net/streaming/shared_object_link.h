#pragma once

#include <optional>
#include <string>

#include "net/streaming/net_connection.h"
#include "security/storage/shared_object.h"

// The way between a stored object and the server that shares it. The server has the master copy: changes are
// requests, which it confirms or overrules. While an answer is awaited, further changes gather.
//
// A message has the object's name (2 + n bytes), version (4), flags (4) and a word of the server's (4), then
// events: type (1), length (4), content.
//
// Only its object refers to it. While they are connected it keeps the script object, whose handlers may be
// all that a movie has of it; but not beyond that movie.
class SharedObjectLink : public GCFinalizable, public EndsWithMovie {
  public:
    SharedObjectLink(SharedObject& object, Movie* maker) : EndsWithMovie(maker), object_(object) {}
    static SharedObjectLink& of(SharedObject& object, Movie* maker);  // made on first use

    // False: it cannot be used through this connection. `parameter` is for the server.
    bool connect(NetConnection& connection, const std::optional<std::string>& parameter);
    void close();  // by a script; inside a message it waits for the end of that
    void send(
        std::span<const uint8_t> values);  // a handler's name and its arguments, to all who use the object
    void setFps(double framesPerSecond);   // how often changes may be sent

    NetConnection* connection() const { return connection_; }
    // For a collection that is going on: scripts reach the connection, whose messages call the handlers.
    bool isHeard() const { return keptObject_ && GC::isMarked(connection_.get()); }

    // --- For connections
    static void service(NetConnection& connection);  // sends what is due
    static void apply(NetConnection& connection, const MediaMessage& message);
    static void detach(NetConnection& connection);

  private:
    enum Event : uint8_t {
        kUse = 1,
        kRelease = 2,
        kValue = 4,
        kAccepted = 5,
        kCall = 6,
        kStatus = 7,
        kCleared = 8,
        kRemoved = 9,
        kUseAccepted = 11,
    };

    void movieStopped() override { keptObject_ = nullptr; }
    uint32_t flags() const;
    void sendMessage(const std::string& name, std::span<const uint8_t> events);
    void sendEvent(const std::string& name, Event type, std::span<const uint8_t> content = {});
    void sendChanges(bool isForced);
    void closeNow();
    void forgetConnection();

    void applyEvents(std::span<const uint8_t> events);
    void applyEvent(Event type, AmfDataReader content);
    void takeCall(AmfDataReader& content);
    void takeValue(AmfDataReader& content);
    void confirm(const std::string& name);
    void takeRemoval(const std::string& name);
    void takeStatus(AmfDataReader& content);

    SharedObject& object_;
    Member<NetConnection> connection_;
    Member<GCRefCounted> keptObject_;
    bool awaitsUse_ = true, awaitsAnswer_ = false;
    std::optional<double> sendInterval_;  // milliseconds; none: the movie's frame period
    double lastSendTime_ = 0;
    bool isApplying_ = false, mustClose_ = false;
    // What the events of one message have brought
    bool isAnswered_ = false, mustNotify_ = false;
};
