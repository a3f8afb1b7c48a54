// The life of a session: opening, staying alive, closing.
#include "peer/session/session.h"

#include <algorithm>

#include "peer/core/handshake.h"
#include "peer/session/attempt.h"

namespace peer {
namespace {

// The first two pace repeats while nothing else happens, of a keepalive and of a close request.
// The third is how long a session closed by its far end stays to acknowledge repeats: if that end
// also asks every 5000 ms, 19000 ms covers three more requests.
constexpr Milliseconds kKeepaliveRetry = 5000, kCloseRequestPeriod = 5000, kFarCloseLinger = 19'000;
constexpr Milliseconds kLateKeyingTime = 1000, kUnprovenTime = 95'000;

}  // namespace

// The idle timer reads isProven_ when it fires, not here: a session whose far end never used the
// keys is aborted, a proven one says goodbye and waits for the acknowledgement.
PeerSession::PeerSession(PeerInstance& instance)
    : instance_(instance),
      limits_(instance.settings.sessionDefaults),
      lastSendTime_(instance.now()),
      idleTimer_(instance.timers(),
                 [this] { close(isProven_ ? CloseReason::kGraceful : CloseReason::kAbort); }),
      keepaliveTimer_(instance.timers(), [this] { onKeepaliveTimer(); }),
      closeRequestTimer_(instance.timers(), [this] { queueChunk(ChunkType::kCloseRequest, {}); }),
      closeWaitTimer_(instance.timers(), [this] { finishClosing(State::kClosed); }) {}

PeerSession::~PeerSession() = default;

// Failing here leaves a session without keys, so close() ends it as kAbandoned and unregisters it
// before false is returned.
bool PeerSession::startAttempt(ByteView target) {
    const auto tag = instance_.crypto().randomBytes(SessionAttempt::kTagSize);
    if (!tag) {
        close(CloseReason::kAbort);
        return false;
    }
    initiator_ = true;
    state_ = State::kOpening;
    attempt_ = std::make_shared<SessionAttempt>(*this, target, *tag);
    return true;
}

// The attempt may be further up the call stack, because onPacket calls into it, so its last share
// goes to the instance instead of being dropped here. attempt_ is null afterwards, which makes a
// second call harmless.
void PeerSession::endAttempt() {
    if (!attempt_) return;
    attempt_->stop();
    instance_.keepUntilIdle(std::move(attempt_));
}

// path_ has to be set before open(), which files the session under its address, and open() has to
// set farId_ before sendRIKeying() uses it. The answer is stored because absorbKeying() sends the
// same one again.
void PeerSession::acceptKeying(SessionId initiator, const PeerCertificate& certificate, ByteView component,
                               CryptoAdapter::Answer answer, const Path& path) {
    path_ = path;
    farCertificate_ = certificate;
    initiatorComponent_ = component;
    keyingAnswer_ = join({littleEndian32(id_), field(answer.component), CryptoAdapter::kSignature});
    open(std::make_shared<SessionKeys>(std::move(answer.keys)), initiator);
    // With an idle limit of 60000 ms this waits 60000, with 300000 only 95000. takePlace() grants
    // the full limit once the keys have been used.
    idleTimer_.schedule(std::min(limits_.idleLimit, kUnprovenTime));
    sendRIKeying();
}

bool PeerSession::absorbKeying(SessionId initiator, ByteView component) {
    // When both ends called at once, the far end's keying may come after the answer that made it void. One
    // that is meant will come again.
    if (initiator_) return instance_.now() < openedAt_ + kLateKeyingTime;
    // The same id with the same component is a repeat, so the stored answer goes out again and no
    // second session arises. Anything else is a new call.
    if (initiator != farId_ || component != initiatorComponent_) return false;
    sendRIKeying();
    return true;
}

void PeerSession::sendRIKeying() {
    instance_.handshake().queueChunk({ChunkType::kRIKeying, keyingAnswer_, path_, farId_});
}

// It may send from now on.
void PeerSession::open(std::shared_ptr<SessionKeys> keys, SessionId farId) {
    keys_ = std::move(keys);
    farId_ = farId;
    state_ = State::kOpen;
    openedAt_ = instance_.now();
    instance_.sessions().unprovenByAddress.add(path_.address, *this);
}

// The far end holds the keys of its certificate. When it has called, an older session with it ends, and an
// own attempt to open one; somebody else at that address stays.
void PeerSession::takePlace() {
    endAttempt();
    SessionDirectory& sessions = instance_.sessions();
    sessions.unprovenByAddress.remove(path_.address, *this);
    isProven_ = true;
    if (PeerSession* old = initiator_ ? nullptr : sessions.openByAddress.find(path_.address)) {
        // A different fingerprint means another peer already holds this address, and the newcomer
        // gives way. With the same one the older session is closed, which runs listeners that may
        // close this one too.
        if (old->farCertificate_->fingerprint != farCertificate_->fingerprint)
            return close(CloseReason::kAbort);
        old->close(CloseReason::kAbort);
    }
    if (!isOpen()) return;  // a listener of the old session has closed it
    sessions.openByAddress.add(path_.address, *this);
    sessions.openByPeerId.add(farCertificate_->discriminator(), *this);
    if (userCount_ == 0) idleTimer_.schedule(limits_.idleLimit);
    keepaliveTimer_.schedule(limits_.keepaliveInterval, kKeepaliveRetry);

    // Only an attempt in kKeying has a certificate to compare, so its state is checked before the
    // certificate is dereferenced.
    PeerSession* const rival = initiator_ ? nullptr : instance_.handshake().findAttemptTo(path_.address);
    if (!rival || rival->state() != State::kKeying ||
        rival->farCertificate_->fingerprint != farCertificate_->fingerprint)
        return;
    // The waiting flows must have this session before the rival closes, since close() drops the
    // rival from them.
    instance_.offerSessionToPendingFlows(*rival, this);
    rival->close(CloseReason::kAbort);
}

void PeerSession::addUser() {
    ++userCount_;
    idleTimer_.cancel();
}

void PeerSession::releaseUser() {
    if (--userCount_ > 0) return;
    // An attempt nobody waits for is given up only while it is unanswered; in kKeying it runs on.
    if (state_ == State::kOpening) close(CloseReason::kAbort);
    if (isOpen()) idleTimer_.schedule(limits_.idleLimit);
}

void PeerSession::setLimits(const SessionLimits& limits) {
    // Moves the due time by the difference: due at 100000 with a limit of 60000 becomes 130000
    // with 90000. limits_ is replaced last because both comparisons need the old values.
    if (idleTimer_.isRunning()) idleTimer_.setDue(idleTimer_.due() - limits_.idleLimit + limits.idleLimit);
    if (isOpen() && limits.keepaliveInterval != limits_.keepaliveInterval)
        keepaliveTimer_.setDue(instance_.now());
    limits_ = limits;
}

void PeerSession::onKeepaliveTimer() {
    const Milliseconds now = instance_.now();
    // With an interval of 30000 and a last send at 10000, firing at 30000 moves the timer to
    // 40000. If the retransmission timer is armed, an answer is already being watched for, and it
    // moves to 60000.
    const Milliseconds due = (transmission_.isTimerArmed() ? now : lastSendTime_) + limits_.keepaliveInterval;
    if (now < due) return keepaliveTimer_.setDue(due);
    probePath();
}

void PeerSession::probePath() {
    if (isOpen()) transmission_.sendKeepalive();
}

// A session that is already closing ignores further polite requests, but an abort, an
// acknowledgement or another reason still finishes it.
void PeerSession::close(CloseReason reason) {
    const State before = state_;
    const bool ending = before == State::kClosing || before == State::kFarClosing;
    if (before == State::kAbandoned || before == State::kClosed) return;
    if (ending && (reason == CloseReason::kGraceful || reason == CloseReason::kFarRequest)) return;

    // Comes before state_ changes, because leaveIndices() removes the entries only while the
    // session is open.
    leaveIndices();
    transmission_.stop();
    if (!keys_) {
        finishClosing(State::kAbandoned);
    } else if (reason == CloseReason::kGraceful) {
        state_ = State::kClosing;
        closeRequestTimer_.schedule(0, kCloseRequestPeriod);
        closeWaitTimer_.schedule(limits_.closeWait);
    } else if (reason == CloseReason::kFarRequest) {
        state_ = State::kFarClosing;
        closeWaitTimer_.schedule(kFarCloseLinger);
    } else {
        // The far end takes an unasked kCloseAck as the end and sends nothing back. In kFarClosing
        // it has already been sent one.
        if (reason == CloseReason::kAbort && before != State::kFarClosing)
            queueChunk(ChunkType::kCloseAck, {});
        finishClosing(State::kClosed);
    }
    // Listeners come last, and find the session as it will stay.
    instance_.dropSessionFromPendingFlows(*this);
    flows_.closeAll();
}

void PeerSession::leaveIndices() {
    endAttempt();
    idleTimer_.cancel();
    keepaliveTimer_.cancel();
    if (!isOpen()) return;
    instance_.sessions().unprovenByAddress.remove(path_.address, *this);
    instance_.sessions().openByAddress.remove(path_.address, *this);
    instance_.sessions().openByPeerId.remove(farCertificate_->discriminator(), *this);
}

void PeerSession::finishClosing(State state) {
    state_ = state;
    closeRequestTimer_.cancel();
    closeWaitTimer_.cancel();
    instance_.unregisterSession(*this);
}

}  // namespace peer
