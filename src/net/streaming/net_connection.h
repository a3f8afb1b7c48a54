#pragma once

#include "foundation/clock.h"
#include "net/streaming/net_endpoint.h"
#include "security/context.h"

class NetStream;
class PeerConnection;
class RemotingHttpChannel;

// Who waits for the answer to a call. Each script machine has one that calls the script's object.
class CallResponder : public GCFinalizable {
  public:
    // AMF0: the second of the values is the answer.
    virtual void onAnswer(bool isError, std::span<const uint8_t> values) = 0;
};

// Where the streams of a script get their media from, and how it calls a server. Without an address, and with
// a web address, streams play files.
class NetConnection : public NetEndpoint {
  public:
    NetConnection(Player& player, Movie* maker);  // whose scripts make it
    ~NetConnection() override;

    // What a script gives along: AMF0 values, which may refer to the one object that stands before them, or
    // to two.
    struct Options {
        std::string proxyType = "none";
        std::vector<uint8_t> arguments = {}, argumentsBehindTwo = {};
    };
    // Null: no address. Any answer but kAllowed: the address cannot be used, or the caller may not.
    AccessStatus connect(const char* uri, SecurityContext* caller, Options options);
    void close();

    bool isConnected() const { return isConnected_; }
    bool isUsable() const { return isConnected_ || isRemoting(); }  // for streams and calls
    bool playsFiles() const { return state_ == State::kLocal || state_ == State::kRemoting; }
    bool isRemoting() const { return state_ == State::kRemoting; }
    const std::shared_ptr<RtmpChannel>& channel() const { return channel_; }  // null without a server
    uint32_t session() const { return session_; }  // changes whenever it closes; its streams then stop

    // `arguments`: AMF0 values, for a gateway one array of them. Null: nobody waits for an answer. False:
    // there is nobody to call.
    bool call(std::string_view name, CallResponder* responder, std::span<const uint8_t> arguments,
              uint32_t streamId = 0);
    uint32_t awaitAnswer(CallResponder* responder);  // the number of the call; 0 for null
    void sendCall(std::string_view name, uint32_t number, std::span<const uint8_t> arguments,
                  uint32_t streamId);
    void addHeader(std::string_view name, bool mustUnderstand,
                   std::span<const uint8_t> value);  // of a gateway
    void sendAnswer(double number, const CallResult& result, uint32_t streamId);
    // What holds values, in the form that the server understands.
    void sendValues(MediaMessage::Type plain, std::vector<uint8_t> values, uint32_t streamId);

    void addStream(NetStream& stream);  // for what comes with its id
    NetStream* findStream(uint32_t id);
    void report(NetStatus status) { post(std::move(status)); }
    void reportPeer(const char* code, uint32_t streamId);

    // The values that this side sends and understands: 3 with AMF3.
    virtual uint32_t objectEncoding() const { return 0; }
    virtual uint32_t mostPeers() = 0;  // that may play what this side publishes; asks the script's object
    MediaMessage messageOf(MediaMessage::Type plain, std::vector<uint8_t> values) const;

    // --- For the replies of a gateway
    struct RemotingCall {  // a header, or a body with its target
        std::string_view path, method;
        CallResponder* responder = nullptr;  // that the path names
        std::span<const uint8_t> values;     // the first belongs to it
        bool isBody = false;
    };
    struct Taken {
        size_t byteCount = 0;  // of the value; 0: it is cut short
        bool isHandled = false;
    };
    virtual Taken takeRemoting(const RemotingCall& call) = 0;
    void reportRemoting(NetStatus status);
    CallResponder* findResponder(double number);
    CallResponder* takeResponder(double number);

  private:
    enum class State { kClosed, kLocal, kRemoting, kServer };

    bool isBusy() const override;
    void service() override;
    bool isBehind() const override;
    void sendCalls() override;
    void stop() override { close(); }
    void onSharedObject(const MediaMessage& message) override;
    void onAnswer(double number, bool isError, std::span<const uint8_t> values) override;
    void sendAnswer(double number, const CallResult& result) override { sendAnswer(number, result, 0); }

    AccessStatus open(const char* uri, SecurityContext* caller, Options& options);
    void letGo();
    void endSession();
    void servePeers(PeerConnection& peers);
    void sendPeerInfo(PeerConnection& peers);
    void route(MediaMessage message);
    bool isHeldUp();
    template <class Work>
    void forEachStream(const Work& work);

    State state_ = State::kClosed;
    bool isConnected_ = false;
    uint32_t session_ = 0;
    Member<SecurityContext> context_;  // of the code that has connected it

    std::unique_ptr<RemotingHttpChannel> gateway_;
    std::shared_ptr<RtmpChannel> channel_;
    Moment connectStart_;
    double commandLevel_ = 0;  // the server's answer to objectEncoding()

    struct PendingCall {
        Member<CallResponder> responder;
        uint32_t number;
    };
    CollectedList<PendingCall> calls_;
    uint32_t lastCall_ = 0;
    static constexpr int kMostSharedObjectMessages = 16;  // of one service: what follows them waits
    int sharedObjectMessages_ = 0;
    CollectedList<Member<GCWeakRef>> streams_;
};
