/*
 * Runs an instance on real sockets in a single loop. Each turn of run() waits in poll and then
 * makes up to 16 passes, which run waiting jobs, take at most one datagram from each interface,
 * fire timers and let each interface that asked for it send one packet. Other threads leave jobs
 * under the mutex or set atomic flags, then write to the event descriptor to end the wait.
 * beginClosing stops the intake of jobs and closes the instance, whose shutdownComplete ends the
 * loop.
 */
#include "peer/core/io_thread.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>
#include <cassert>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "platform/host/clock.h"

namespace peer {
namespace {

constexpr uint32_t kHellosBeforeRelay = 2;
constexpr int kPassesForOneWait = 16;  // asking the system what is ready costs as much as a datagram

Milliseconds readClock() {
    return host::microseconds() / 1000;
}

}  // namespace

NetworkIoThread::NetworkIoThread(NetworkIoListener& listener)
    : listener_(listener), now_(readClock()), event_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

NetworkIoThread::~NetworkIoThread() {
    relay_.reset();
    instance_.reset();  // its listener may still post
    if (event_ >= 0) close(event_);
}

std::unique_ptr<NetworkIoThread> NetworkIoThread::create(NetworkIoListener& listener,
                                                         const CryptoAdapter& crypto) {
    std::unique_ptr<NetworkIoThread> loop(new NetworkIoThread(listener));
    const bool hasIpv4 = loop->ports_[kIpv4 - 1].socket.open(PeerAddress::any(PeerAddress::Family::kIpv4));
    const bool hasIpv6 = loop->ports_[kIpv6 - 1].socket.open(PeerAddress::any(PeerAddress::Family::kIpv6));
    loop->instance_ = PeerInstance::create(*loop, listener, crypto);
    if (loop->event_ < 0 || !(hasIpv4 || hasIpv6) || !loop->instance_) return nullptr;
    // addInterface numbers from 1 in the order of the calls, so this order must match the
    // Interface enum. The relay, added later by useRelay, becomes 3.
    loop->instance_->addInterface();  // kIpv4
    loop->instance_->addInterface();  // kIpv6
    return loop;
}

void NetworkIoThread::useRelay(std::vector<PeerAddress> serverAddresses, ByteView software) {
    if (relay_ || serverAddresses.empty()) return;
    relayServers_ = std::move(serverAddresses);
    instance_->addInterface(kHellosBeforeRelay);
    relay_.emplace(*instance_, static_cast<TurnClientListener&>(*this));
    relay_->setSoftware(software);
    restartRelay();
}

// Without a socket the allocation fails in its time, like one that is not answered.
void NetworkIoThread::restartRelay() {
    if (!relay_) return;
    relay_->start(relayServers_.front());  // releases the old allocation, through the old socket
    ports_[kRelay - 1].socket.open(PeerAddress::any(relayServers_.front().family()));
}

void NetworkIoThread::onAllocationFailed() {
    if (!listener_.onRelayFailed()) return;
    // The failed server goes to the end: A, B, C becomes B, C, A. The round goes on for as long as
    // the listener agrees, and a single address is simply tried again.
    std::rotate(relayServers_.begin(), relayServers_.begin() + 1, relayServers_.end());
    restartRelay();
}

void NetworkIoThread::sendTo(ByteView datagram, const Path& path) {
    if (path.interface == kRelay) {
        relay_->sendData(datagram, path.address);
    } else {
        ports_[path.interface - 1].socket.send(datagram, path.address);
    }
}

// The loop

bool NetworkIoThread::run() {
    thread_ = std::this_thread::get_id();
    bool sound = true;
    while (state_ != State::kClosed) {
        if (!wait()) {
            sound = false;
            // A failed wait closes the loop in the ordinary way: passes go on until the instance
            // reports that it is done.
            beginClosing();
        }
        int passes = 0;
        do runPass();
        while (isBusy() && ++passes < kPassesForOneWait);
        for (Port& port : ports_) port.socket.flush();
    }
    if (relay_) relay_->close();
    relay_.reset();
    instance_.reset();
    for (Port& port : ports_) port.socket.close();

    // Comes last, so that detachAndWait returns only when the sockets are closed and the instance
    // is gone.
    const std::lock_guard lock(mutex_);
    ended_ = true;
    progress_.notify_all();
    return sound;
}

bool NetworkIoThread::wait() {
    std::array<pollfd, 1 + kRelay> waits = {{{event_, POLLIN, 0}}};  // then one for each interface
    for (InterfaceId id = kIpv4; id <= kRelay; ++id)
        waits[id] = {ports_[id - 1].socket.descriptor(), POLLIN, 0};
    // With reading or writing unfinished, poll only looks and does not wait. timeUntilNextTimer is
    // likewise 0 while deferred calls are waiting.
    const int timeout = isBusy() ? 0 : int(instance_->timeUntilNextTimer());
    const bool sound = poll(waits.data(), waits.size(), timeout) >= 0 || errno == EINTR;
    signalled_ = waits[0].revents;
    for (InterfaceId id = kIpv4; id <= kRelay; ++id) {
        Port& port = ports_[id - 1];
        port.mayRead = waits[id].revents || port.socket.holdsReceived();
    }
    return sound;
}

bool NetworkIoThread::isBusy() const {
    return std::ranges::any_of(ports_, [](const Port& port) { return port.mayRead || port.wantsWrite; });
}

void NetworkIoThread::runPass() {
    now_ = readClock();
    if (detachWanted_) beginClosing();
    // Only wait() sets signalled_, so of the passes that follow one wait just the first runs jobs.
    if (std::exchange(signalled_, false)) runJobs();
    for (InterfaceId id = kIpv4; id <= kRelay; ++id) {
        if (ports_[id - 1].mayRead) receive(id);
    }
    instance_->runTimers();
    for (InterfaceId id = kIpv4; id <= kRelay; ++id) {
        bool& wantsWrite = ports_[id - 1].wantsWrite;
        if (wantsWrite) wantsWrite = instance_->onInterfaceWritable(id);
    }
}

void NetworkIoThread::receive(InterfaceId interface) {
    PeerAddress from;
    const auto datagram = ports_[interface - 1].socket.receive(from);
    ports_[interface - 1].mayRead = datagram.has_value();
    if (!datagram) return;
    if (interface == kRelay) {
        relay_->onDatagram(*datagram, from);
    } else {
        instance_->receivePacket(*datagram, {from, interface});
    }
}

// Those that are there: jobs that these post wait for the next pass.
void NetworkIoThread::runJobs() {
    eventfd_t count;
    // The read resets the count, so several signals are answered together. It comes before the
    // jobs are taken: a job posted after the swap signals anew and is not missed.
    eventfd_read(event_, &count);
    std::deque<std::function<void()>> jobs;
    {
        const std::lock_guard lock(mutex_);
        jobs.swap(jobs_);
    }
    // What was queued before a job is written before it: the job may close the flow.
    if (wakeWanted_.exchange(false) && state_ == State::kRunning) listener_.onWake();
    for (const auto& job : jobs) job();
}

void NetworkIoThread::beginClosing() {
    if (state_ != State::kRunning) return;
    state_ = State::kClosing;
    // Declared outside the scope of the lock, so that dropped jobs are destroyed with the mutex
    // free: what they captured may run code of its own.
    std::deque<std::function<void()>> dropped;
    {
        const std::lock_guard lock(mutex_);
        takesJobs_ = false;
        dropped.swap(jobs_);
        progress_.notify_all();
    }
    listener_.onClosing();
    instance_->close();
}

void NetworkIoThread::shutdownComplete() {
    beginClosing();  // where the application has closed the instance itself
    state_ = State::kClosed;
}

// Other threads

void NetworkIoThread::signal() const {
    eventfd_write(event_, 1);
}

void NetworkIoThread::wake() {
    // Only the first wake since the last runJobs signals; later ones share its onWake.
    if (!wakeWanted_.exchange(true)) signal();
}

void NetworkIoThread::post(std::function<void()> job) {
    const std::lock_guard lock(mutex_);
    if (!takesJobs_) return;
    jobs_.push_back(std::move(job));
    signal();
}

bool NetworkIoThread::call(std::function<void()> job) {
    std::unique_lock lock(mutex_);
    if (!takesJobs_) return false;
    // Waiting on the loop's own thread would never end, so the job runs at once. The mutex is
    // released before it, because the job may post.
    if (thread_ == std::this_thread::get_id()) {
        lock.unlock();
        job();
        return true;
    }
    bool done = false;
    // Capturing by reference holds because the caller waits until the job has run or was dropped.
    // A dropped job is destroyed without being called.
    jobs_.push_back([&] {
        job();
        const std::lock_guard guard(mutex_);
        done = true;
        progress_.notify_all();
    });
    signal();
    // The loop never begins to close while it has jobs in hand: this one has run by then, or never will.
    progress_.wait(lock, [&] { return done || !takesJobs_; });
    return done;
}

void NetworkIoThread::detach() {
    detachWanted_ = true;
    signal();
}

void NetworkIoThread::detachAndWait() {
    assert(std::this_thread::get_id() != thread_);
    detach();
    std::unique_lock lock(mutex_);
    // Only the end of run() sets ended_, so without a thread that runs the loop this waits
    // forever.
    progress_.wait(lock, [this] { return ended_; });
}

}  // namespace peer
