// How a send flow comes by its session. Until then it is a user of each candidate, which keeps those trying.
#include <algorithm>
#include <utility>

#include "peer/flow/send_flow.h"
#include "peer/session/attempt.h"

namespace peer {

// May be called again with more addresses while no session is bound. With a target, one attempt
// probes every address; without one, each new address gets an attempt of its own.
bool SendFlow::connect(std::span<const PeerAddress> addresses, Milliseconds firstDelay, Milliseconds step) {
    if (!open_ || session_) return open_;
    SessionDirectory& sessions = instance_.sessions();
    // With a target the addresses only say where to ask: they may be a server's.
    PeerSession* existing = sessions.openByPeerId.find(target_);
    if (existing && !accepts(*existing)) existing = nullptr;
    for (const PeerAddress& address : addresses) {
        if (target_.empty() && !existing) existing = sessions.openByAddress.find(address);
    }
    if (existing) {
        bindSession(*existing);
        return true;
    }

    PeerSession* session = sessions.attemptsByPeerId.find(target_);
    if (!target_.empty()) {
        // An attempt under way is shared, unless the far side has already shown a certificate that
        // does not match the target.
        if (!session || (session->farCertificate() && !accepts(*session))) session = startAttempt();
        if (!session) return false;
        addCandidate(*session);
    }
    Milliseconds delay = firstDelay;
    for (const PeerAddress& address : addresses) {
        if (target_.empty()) {
            // An address tried before is skipped and uses up no delay: with firstDelay 0 and step
            // 200, two new ones around it wait 0 and 200.
            if (!triedAddresses_.insert(address).second) continue;
            if (!(session = startAttempt())) return false;
            addCandidate(*session);
        }
        session->attempt()->probeAddress(address, delay);
        delay += step;
    }
    return true;
}

PeerSession* SendFlow::startAttempt() {
    PeerSession& session = instance_.createSession();
    if (session.startAttempt(target_)) return &session;
    // Closing also drops the candidates gathered so far.
    close();
    return nullptr;
}

bool SendFlow::accepts(const PeerSession& session) const {
    if (std::ranges::count(candidates_, &session, &std::shared_ptr<PeerSession>::get)) return true;
    if (target_.empty()) return triedAddresses_.contains(session.path().address);
    return session.farCertificate() && discriminatorMatches(target_, *session.farCertificate());
}

void SendFlow::offerSession(PeerSession& offered, PeerSession* alternative) {
    if (!open_ || session_ || !accepts(offered)) return;
    // An offered session that is not open yet gives way to an acceptable alternative that is open
    // or keying.
    const bool prefersAlternative =
        alternative && !offered.isOpen() && accepts(*alternative) &&
        (alternative->isOpen() || alternative->state() == PeerSession::State::kKeying);
    PeerSession& chosen = prefersAlternative ? *alternative : offered;
    if (chosen.isOpen()) return bindSession(chosen);
    if (!chosen.attempt()) return;  // the flows that were asked before have left it
    // dropCandidatesBut() keeps only what is in the list already, so the chosen one is added
    // first.
    addCandidate(chosen);
    dropCandidatesBut(&chosen);
}

void SendFlow::bindSession(PeerSession& session) {
    // Counted as a user before the candidates go: this session may be one of them and must not
    // lose its last user in between.
    session.addUser();
    session_ = session.shared_from_this();
    id_ = session.flows().addSendFlow(shared_from_this());
    instance_.removePendingFlow(*this);
    dropCandidatesBut(nullptr);
    triedAddresses_.clear();
    checkReadyNotice();
}

void SendFlow::dropSession(PeerSession& session) {
    // Only the loss of the last candidate ends the flow; a session that is no candidate changes
    // nothing.
    if (std::erase(candidates_, session.shared_from_this()) && candidates_.empty()) reportClosed(0);
}

void SendFlow::addCandidate(PeerSession& session) {
    if (std::ranges::count(candidates_, &session, &std::shared_ptr<PeerSession>::get)) return;
    candidates_.push_back(session.shared_from_this());
    session.addUser();
}

void SendFlow::dropCandidatesBut(const PeerSession* kept) {
    std::vector<std::shared_ptr<PeerSession>> dropped;
    for (auto& candidate : std::exchange(candidates_, {}))
        (candidate.get() == kept ? candidates_ : dropped).push_back(candidate);
    // Users are released only after candidates_ has its new content, and `dropped` keeps the
    // sessions alive meanwhile.
    for (const auto& session : dropped) session->releaseUser();
}

}  // namespace peer
