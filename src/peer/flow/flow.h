#pragma once

#include "peer/core/instance.h"
#include "peer/flow/statistics.h"

// A flow carries messages one way inside a session. They travel as numbered fragments in user data chunks:
//   flags, flow id, sequence number, its distance from the forward number, [options, 0], data
// The forward number tells the receiver to wait for nothing up to it. A chunk that carries the next fragment
// of the same flow leaves the three numbers out.
namespace peer {

enum FragmentFlag : uint8_t {
    kFinalFragment = 0x01,  // of the flow
    kAbandonedFragment = 0x02,
    kMoreFollows = 0x10,  // of the message
    kMorePrecedes = 0x20,
    kHasOptions = 0x80,
};

enum FlowOption : uint16_t {
    kMetadataOption = 0x00,
    kReturnFlowOption = 0x0a,
    kFirstIgnorableOption = 0x2000,
};

constexpr size_t kKibibyte = 1024;  // the unit of buffers in acknowledgements

// What the two ends of a flow have in common. Addresses, round trips, nonces and limits are the session's.
class Flow {
  public:
    virtual ~Flow() = default;

    PeerSession* session() const { return session_.get(); }  // none while a send flow waits for one
    FlowStatistics& statistics() { return statistics_; }
    double currentRatio() const { return statistics_.ratio(instance_.now(), quietRatio()); }

    PeerInstanceListener& listener() const { return *listener_; }
    void setListener(PeerInstanceListener& listener) { listener_ = &listener; }

    void* context = nullptr;  // the application's

  protected:
    explicit Flow(PeerInstance& instance)
        : instance_(instance), statistics_(instance.now()), listener_(&instance.listener()) {}

    virtual double quietRatio() const { return 1; }
    void account(uint64_t bytes, uint64_t good, uint64_t bad) {
        statistics_.account(bytes, good, bad, instance_.now(), quietRatio());
    }

    PeerInstance& instance_;
    std::shared_ptr<PeerSession> session_;
    FlowStatistics statistics_;

  private:
    PeerInstanceListener* listener_;
};

}  // namespace peer
