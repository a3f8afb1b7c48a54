/*
 * Keeps the connection between a player and its debugger and carries the messages both ways.
 * Outgoing messages gather in one buffer until flush() hands them to the socket; incoming bytes
 * become frames, which drain() dispatches. The player calls service() regularly, which makes the
 * automatic attempt to connect, handles commands and sends changed state. Polling the socket can
 * end the connection, so connection_ has to be tested again after a poll, a flush or a drain.
 * However a connection ends, detach() resets the state and lets waiting scripts go on.
 */
#include "debug/session/debugger_session.h"

#include <algorithm>

#include "debug/profiler/profiler_output.h"
#include "debug/session/connection.h"
#include "debug/vm2/player_debugger.h"
#include "foundation/clock.h"
#include "platform/host/clock.h"
#include "platform/host/net.h"
#include "player/core/debugging.h"
#include "player/core/player.h"
#include "security/storage/storage_state.h"
#include "vm1/ork1_machine.h"

using debugger::Notice;

// Made at first use and owned by the player; debug_calls::destroy() deletes it.
DebuggerSession& DebuggerSession::of(Player& player) {
    if (!player.debuggerSession) player.debuggerSession = new DebuggerSession(player);
    return *player.debuggerSession;
}

DebuggerSession::DebuggerSession(Player& player) : GCRootRegion(player.gc), player_(player) {}

DebuggerSession::~DebuggerSession() {
    if (connection_) end();
    // The movies' data can outlive the session, so their way back to it is cut.
    for (MovieDebugData* data : movies_) {
        if (data) data->session = nullptr;
    }
}

Ork1Machine& DebuggerSession::machine() const {
    return *player_.ork1;
}

// What the scripts' machine has to look after. Code that it has decoded before goes by the old rules.
void DebuggerSession::updateMachine(bool decodeAnew) {
    auto& debugging = machine().debugging;
    const bool attached = isAttached();
    const bool hasWorld = player_.rootMovie && !player_.rootMovie->usesOrk2();
    // A watch needs the stores even when squelch is on.
    const bool stores = attached && hasWorld && (!squelch_ || !watches_.empty());
    const bool reads = attached && std::ranges::any_of(watches_, [](const auto& watch) {
                           return watch.second.flags & debugger::kReads;
                       });
    // The new needs are compared with the old ones, so this must come before the assignments
    // below.
    decodeAnew |= stores != debugging.reportsStores || reads != debugging.reportsReads;
    debugging.reportsObjects = attached && hasWorld && !squelch_;
    debugging.reportsStores = stores;
    debugging.reportsReads = reads;
    if (!attached) {
        debugging.form = 0;
    } else if (decodeAnew) {
        // A new number for each decoding, and 0 is kept for no debugger. After 65535 the sum wraps
        // to 0 in 16 bits, and the maximum makes it 1.
        lastForm_ = std::max<uint16_t>(lastForm_ + 1, 1);
        debugging.form = lastForm_;
    }
    watchForLines();
}

// While nothing can stop the scripts, they look for commands only when the alarm has gone off.
void DebuggerSession::watchForLines() {
    constexpr int32_t kPeriod = 5;
    int32_t& attention = machine().debugging.attention;
    // Stopped first, so that an alarm set earlier does not write into the flag after it has been
    // worked out anew.
    alarm_.stop();
    attention = isAttached() && wantsStops();
    if (isAttached() && !attention) alarm_.start(kPeriod, &attention);
    if (ork2::PlayerDebugger* code = ork2::PlayerDebugger::of(player_)) code->update();
}

// --- Messages

DebuggerSession::Writer::Writer(DebuggerSession& session, Notice kind)
    : session_(session), start_((session.writeGone(), session.out_.size())) {
    // Room for the length, which the destructor fills in. Notices of gone objects were written
    // before start_ was taken, so it points at this field and not at theirs.
    session_.out_.writeU32(0);
    session_.out_.writeU32(uint32_t(kind));
}

// The length leaves out the header: a message that starts at 100 and ends at 120 has a body of 12
// bytes. Two writers must not be open at once, because the inner one would write into the outer
// one's body, and its flush could send and clear a message that is not finished.
DebuggerSession::Writer::~Writer() {
    constexpr size_t kHeader = 8, kPiece = 16384;
    session_.out_.overwriteU32(start_, uint32_t(session_.out_.size() - start_ - kHeader));
    if (session_.out_.size() >= kPiece) session_.flush();
}

void DebuggerSession::send(Notice kind, std::span<const uint8_t> body) {
    Writer(*this, kind)->writeBytes(body);
}

// Objects go whenever memory is asked for, so also while a message is being written.
void DebuggerSession::writeGone() {
    if (gone_.empty()) return;
    // Written by hand, 12 bytes for each object. A Writer would call this method again from its
    // constructor.
    std::vector<int32_t> gone;
    gone.swap(gone_);
    for (int32_t id : gone) {
        out_.writeU32(sizeof id);
        out_.writeU32(uint32_t(Notice::kObjectGone));
        out_.writeInt32(id);
    }
}

void DebuggerSession::flush() {
    constexpr size_t kMostUnsent = 16 << 20;
    writeGone();
    // With nobody connected the messages are dropped, so the buffer does not grow.
    if (!connection_) return out_.clear();
    connection_->send(out_.bytes());
    out_.clear();
    connection_->poll();
    if (connection_ && connection_->unsent() > kMostUnsent) waitForReader(kMostUnsent);
}

// A debugger that does not read is given up: the movie plays on.
void DebuggerSession::waitForReader(size_t room) {
    constexpr int kPatience = 5000;
    // About five seconds in steps of one millisecond. The poll may also end the connection, which
    // ends the wait.
    for (int waited = 0; connection_ && connection_->unsent() > room && waited < kPatience; ++waited) {
        host::sleepMs(1);
        connection_->poll();
    }
    if (connection_ && connection_->unsent() > room) detach();
}

// --- Connecting

// The time limit is the player's own: a host that is switched off would keep it for minutes.
bool DebuggerSession::connectTo(const std::string& host) {
    constexpr int kPatience = 5000, kPause = 2;
    auto* connection = new DebuggerConnection(*this, player_);
    connection->connect(host, debugger::port);
    for (int waited = 0; waited < kPatience && connection->state() != SocketBase::kConnected &&
                         connection->state() != SocketBase::kClosed;
         waited += kPause) {
        connection->poll();
        if (connection->state() != SocketBase::kConnected) host::sleepMs(kPause);
    }
    // Another user of this machine may have been the first to wait there, and would see all that movies hold.
    const bool isStrangers = connection->isPeerThisMachine() && !host::isOwnListener(debugger::port);
    if (connection->state() != SocketBase::kConnected || isStrangers) {
        // Cuts the link to the session before closing, so a failed attempt is not taken for a
        // debugger that left.
        connection->leave();
        return false;
    }
    connection_ = connection;
    in_ = {};
    out_.clear();
    updateMachine();
    return true;
}

bool DebuggerSession::connect(bool byUser) {
    static constexpr const char* kThisComputer = "127.0.0.1";
    static bool isAsking = false;  // some player is
    // The automatic attempt is made once in a session; the user may ask again at any time.
    if (connection_ || (hasTried_ && !byUser)) return connection_;
    hasTried_ = true;
    if (!isEnabled()) return false;
    SettingsStore& settings = StorageState::of(player_).settings.store;
    if (!byUser) {
        const std::string machine =
            settings.isOn("debuggerLocalhost") ? kThisComputer : settings.text("debuggerMachine");
        if (!machine.empty()) connectTo(machine);
    }
    if (!connection_ && !isAsking && (byUser || !settings.isOn("debuggerDontShow"))) {
        isAsking = true;
        // Asks until a connection stands or the answer is empty, which means giving up.
        for (std::string host; !connection_ && !(host = player_.askDebuggerHost()).empty();) {
            if (!connectTo(host == "localhost" ? kThisComputer : host)) player_.showDebuggerMissing();
        }
        isAsking = false;
    }
    if (!connection_) {
        // Scripts may be waiting for the outcome, so they are let go when there is no debugger.
        player_.resumeFromDebugger(false);
        return false;
    }
    focus_ = 0;
    std::ranges::fill(lastMenu_, 0);
    sendInitialState();
    for (Movie* movie = player_.rootMovie; movie; movie = movie->nextLevel) {
        // Movies already marked as debugged were announced by sendInitialState(); the others of
        // the first machine get their file looked for now.
        if (movie->headerRead() && !movie->usesOrk2() && !dataOf(*movie).isDebugged)
            loadDebugFile(dataOf(*movie));
    }
    if (!player_.debugging.workerBusy) player_.requestDebuggerBreak();
    flush();
    // Not simply true, as the flush may have lost the connection.
    return connection_;
}

void DebuggerSession::sendInitialState() {
    constexpr uint8_t kProtocol = 4;
    {
        // The block closes this message before the next one begins.
        Writer out(*this, Notice::kVersion);
        out->writeU32(uint32_t(player_.movieVersion()));
        out->writeU8(kProtocol);
    }
    auto sendAttribute = [this](const char* name, const char* value) {
        Writer out(*this, Notice::kAttribute);
        out->writeCString(name);
        out->writeCString(value);
    };
    sendAttribute("movie", player_.url.text.text());
    sendAttribute("password", password_->c_str());
    sendSnapshot();
    for (MovieDebugData* data : movies_) {
        if (data && data->isDebugged) announceMovie(*data);
    }
    // A second pass, so that all movies are announced before the first breakpoint is sent.
    for (MovieDebugData* data : movies_) {
        if (data && data->isDebugged) sendBreakpoints(*data);
    }
    send(Notice::kFilesDone);
    checkIdentities();
}

void DebuggerSession::toggle() {
    connection_ ? end() : void(connect(true));
}

void DebuggerSession::end() {
    ProfilerOutput* profile = player_.profilerOutput;
    const bool hasProfile = profile && profile->servesDebugger();
    // Closed before the goodbye, so the end of the profile goes out ahead of it.
    if (hasProfile) profile->close();
    send(Notice::kBye);
    flush();
    if (hasProfile) waitForGoodbye();
    detach();
}

// The end of a profile must still be read. The debugger says so, or closes the connection.
void DebuggerSession::waitForGoodbye() {
    constexpr int kPatience = 2000;
    for (int waited = 0; connection_ && waited < kPatience; ++waited) {
        connection_->poll();
        // Frames other than the awaited one are taken out and dropped, as the session is ending.
        // The wait lasts about two seconds at most.
        while (std::optional<FrameReader::Frame> frame = in_.next()) {
            if (frame->tag.empty() && frame->kind == uint32_t(debugger::Command::kExitSeen)) return;
        }
        if (connection_) host::sleepMs(1);
    }
}

void DebuggerSession::onDebuggerLeft() {
    player_.debugging.showScriptErrors = false;  // whoever debugs has seen enough of them
    detach();
}

// Scripts that wait go on without a debugger.
void DebuggerSession::detach() {
    // connection_ is emptied before the socket closes, so nothing that runs during the closing
    // finds the old connection there.
    if (DebuggerConnection* old = std::exchange(connection_, nullptr)) old->leave();
    if (player_.profilerOutput) player_.profilerOutput->stopForDebugger();
    in_ = {};
    out_.clear();
    gone_.clear();
    controls_.clear();
    frameShown_ = stopRequested_ = false;
    reason_ = Reason::kNone;
    depthTarget_ = previousDepthTarget_ = 0;
    stoppedIn_ = nullptr;
    // Comes after connection_ is empty, so the machine's reports are switched off. The scripts go
    // on last, when no trace of a stop or step is left to hold them.
    updateMachine();
    player_.resumeFromDebugger(false);
}

// --- While the player runs

void DebuggerSession::drain() {
    // A command can run scripts, and a drain from within them would handle later commands in the
    // middle of this one.
    if (draining_ || !connection_) return;
    draining_ = true;
    connection_->poll();
    while (std::optional<FrameReader::Frame> frame = in_.next()) {
        frame->tag.empty() ? dispatch(*frame) : dispatchTag(frame->tag);
    }
    // Once the stream no longer splits into frames, the place where the next one starts is lost,
    // so the connection is given up.
    if (in_.isBroken()) detach();
    flush();
    draining_ = false;
    // The commands may have set or cleared breakpoints and watches, so the need to stop at lines
    // is worked out again.
    watchForLines();
}

bool DebuggerSession::service() {
    if (!connection_ && !hasTried_ && isEnabled() && allHaveArrived()) connect(false);
    if (!connection_) return false;
    noteLoadedMovies();
    drain();
    // After the drain, so controls that have just arrived run in the same call.
    runControls();
    if (connection_) sendMenuState();
    if (connection_) sendFocusProperties();
    flush();
    // True from the announcement of a frame until kNextFrame arrives.
    return connection_ && frameShown_;
}

void DebuggerSession::framePlayed() {
    // One notice for each kNextFrame; frames played before the debugger asks again are not
    // announced.
    if (std::exchange(frameShown_, true)) return;
    send(Notice::kFrame);
    flush();
}

void DebuggerSession::resumed() {
    send(Notice::kResumed);
}
