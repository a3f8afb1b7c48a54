/*
 * Carries method calls between the movies of all players on this machine. connect() enters a name
 * in the shared exchange and takes a claim, by which other players can tell that the name's owner
 * still lives. send() encodes a message into pending_; service() takes one message for a listener
 * here into received_, posts the front of pending_, and then delivers the oldest received one and
 * tells the sender its status. The queues run in pairs: senders_[i] belongs to pending_[i] and
 * receivers_[i] to received_[i], so both of a pair must change together. The exchange is reached
 * through Locked, and delivery and status calls come after it has been released.
 */
#include "net/local/local_connection.h"

#include <algorithm>
#include <cassert>
#include <utility>

#include "foundation/clock.h"
#include "foundation/host_name.h"
#include "foundation/platform_path.h"
#include "foundation/strings/byte_text.h"
#include "memory/plain_account.h"
#include "memory/script_thread.h"
#include "net/amf/stream.h"
#include "net/streaming/net_endpoint.h"
#include "player/calls/local_connections.h"
#include "player/core/collections.h"
#include "player/core/player.h"
#include "security/kept_apart.h"
#include "security/scoped_context.h"
#include "security/security_manager.h"

namespace {

constexpr int kPatience = 1000;         // milliseconds, for calls of scripts; frames do not wait
constexpr size_t kMostWaiting = 10000;  // messages of one player, either way
constexpr std::string_view kLocalDomain = "localhost";

// The cast keeps the low 32 bits, so the count wraps. Compare two values by their unsigned
// difference, not by which is greater.
uint32_t ticks() {
    return uint32_t(readMicroseconds() * 60 / kTicksPerSecond);
}

// Of a name that somebody listens to.
uint64_t lifeNumber(std::string_view name, int sandbox) {
    // An FNV-1a hash. Letters are lowered because the exchange compares names without case: "Chat"
    // and "chat" must lead to the same claim. The sandbox goes into the start value, as the same
    // name may be listened to in two sandboxes, each with a claim of its own.
    uint64_t number = 0xCBF29CE484222325 + uint64_t(sandbox);
    for (const char c : name) number = (number ^ uint8_t(lowerAscii(c))) * 0x100000001B3;
    return number ^ LocalConnections::memoryKey;
}

// Tries to take the owner's claim: getting it means that nobody holds it. The claim is a temporary
// and is given back at the end of the statement, so a look does not make the name seem alive to
// the next one who asks.
bool isDead(std::string_view name, int sandbox) {
    return host::Claim::take(lifeNumber(name, sandbox)) != nullptr;
}

}  // namespace

// --- Messages: the target's name, the sender's domain, what the listener's protocol wants to know of the
// sender, the method's name, the arguments

struct LocalConnection::Header {
    static std::optional<Header> read(AmfDataReader& in);

    // The defaults describe the shortest form of a message, which has nothing between the domain
    // and the method; read() replaces what a longer form tells.
    std::string domain, method;
    int version = 6;
    int protocol = kWithSandbox;
    bool usesExactDomain = false, isSecure = true;
    int sandbox = DomainRecord::kLocalWithFile, movieVersion = 0;
    std::string path;  // of a localWithFile movie
};

namespace {

// The marker is consumed even if no text follows, so a caller that has other choices must ask
// isNextText() first.
std::optional<std::string> readText(AmfDataReader& in) {
    const Amf0Marker marker = in.readMarker();
    if (marker == Amf0Marker::kString) return std::string(in.readString());
    if (marker == Amf0Marker::kLongString) return std::string(in.readLongString());
    return std::nullopt;
}

bool isNextText(AmfDataReader in) {  // a copy
    const Amf0Marker marker = in.readMarker();
    return marker == Amf0Marker::kString || marker == Amf0Marker::kLongString;
}

// These two remember in `isWhole` whether it was one.
bool readFlag(AmfDataReader& in, bool& isWhole) {
    // With &= one wrong marker is remembered through all later reads, so that read() can go on and
    // check once at its end.
    isWhole &= in.readMarker() == Amf0Marker::kBoolean;
    return in.readU8();
}

int readInteger(AmfDataReader& in, bool& isWhole) {
    isWhole &= in.readMarker() == Amf0Marker::kNumber;
    return doubleToInt32(in.readDouble());
}

}  // namespace

// The form is found by looking for the method's name, the first text after the domain. Text at
// once: version 6. Two flags before it: 7. Two numbers more: 8. Yet another number: 9. A message
// cut short goes down the same path and is refused by the check at the end. On success `in` stands
// at the first argument, which deliver() relies on.
std::optional<LocalConnection::Header> LocalConnection::Header::read(AmfDataReader& in) {
    Header header;
    bool isWhole = true;
    const std::optional<std::string> target = readText(in), domain = readText(in);
    if (!target || !domain) return std::nullopt;
    header.domain = *domain;
    if (!isNextText(in)) {
        header.version = 7;
        header.usesExactDomain = readFlag(in, isWhole);
        header.isSecure = readFlag(in, isWhole);
    }
    if (header.version == 7 && !isNextText(in)) {
        header.version = 8;
        header.sandbox = readInteger(in, isWhole);
        header.movieVersion = readInteger(in, isWhole);
        // The path is there for this sandbox alone. It is text too, so if it were not read here it
        // would be taken for the method's name.
        if (header.sandbox == DomainRecord::kLocalWithFile) header.path = readText(in).value_or("");
        if (!isNextText(in)) {
            header.version = 9;
            header.protocol = kNewest;
            readInteger(in, isWhole);
        }
    }
    const std::optional<std::string> method = readText(in);
    if (!isWhole || !method || in.failed()) return std::nullopt;
    header.method = *method;
    return header;
}

// Must write exactly what Header::read() expects, in the same order, since the fields have no
// names. For listener 1 that is target, domain, method, arguments; for 2 two flags come before the
// method; for 3 also sandbox, version and perhaps a path; for 4 one number more.
std::vector<uint8_t> LocalConnection::encode(std::string_view target, std::string_view method, int listener,
                                             std::span<const uint8_t> arguments) const {
    const SecurityContext& own = context();
    AmfDataWriter out;
    const auto writeFlag = [&](bool value) {
        out.writeMarker(Amf0Marker::kBoolean);
        out.writeU8(value);
    };
    out.writeStringValue(target);
    // Listeners from kWithDomain on get the exact domain, together with the flag that tells
    // whether the sender insists on it. mayDeliver() shortens it again where neither side does.
    out.writeStringValue(domain(listener >= kWithDomain));
    if (listener >= kWithDomain) {
        writeFlag(own.usesExactDomain());
        writeFlag(isSecure());
    }
    if (listener >= kWithSandbox) {
        out.writeNumberValue(own.sandboxType());
        out.writeNumberValue(own.version);
        PlatformPath path;
        if (own.sandboxType() == DomainRecord::kLocalWithFile) {
            Url::fileUrlToPath(own.url().text.text(), path);
            out.writeStringValue(path.utf8());
        }
    }
    // The reader throws the value away; that a number stands here is what makes it version 9 with
    // the newest protocol.
    if (listener >= kNewest) out.writeNumberValue(0);
    out.writeStringValue(method);
    out.writeBytes(arguments);
    // `bytes` is a member, which a plain return would copy.
    return std::move(out.bytes);
}

// --- Names

bool LocalConnection::isReservedMethod(std::string_view name) {
    // Only the script's name is lowered in the comparison, so the entries here must be in lower
    // case to match at all.
    constexpr std::string_view kReserved[] = {
        "connect", "send", "close", "domain", "allowdomain", "allowinsecuredomain", "onstatus"};
    return std::ranges::any_of(
        kReserved, [&](std::string_view each) { return std::ranges::equal(each, name, {}, {}, lowerAscii); });
}

// Outside the remote sandbox all movies share one domain. For a remote one the result can be
// empty; fullName() and send() then refuse.
std::string LocalConnection::domain(bool exact) const {
    const SecurityContext& own = context();
    if (own.sandboxType() != DomainRecord::kRemote) return std::string(kLocalDomain);
    return domainOfUrl(own.origin->url().text.text(), exact);
}

bool LocalConnection::isSecure() const {
    return matchPrefixNoCase(context().url().text.text(), "https:");
}

// Empty: there is none.
std::string LocalConnection::fullName(std::string_view name) const {
    // A name with an underscore in front belongs to no domain, and one with a colon already says
    // which. With the domain example.com, "chat" becomes "example.com:chat", while "_chat" and
    // "other.com:chat" stay as they are.
    if (name.empty() || name.starts_with('_') || name.find(':') != name.npos) return std::string(name);
    const std::string own = domain(false);
    return own.empty() ? own : own + ":" + std::string(name);
}

// --- Listening

// The collector sees the stack: whom these two have looked at must not stay there with connect().
[[gnu::noinline]] void LocalConnections::add(LocalConnection& listener) {
    listeners_.push_back(&listener);
}

[[gnu::noinline]] HiddenRef<const void> LocalConnections::holderOf(const std::string& name) const {
    const auto found = std::ranges::find_if(listeners_, [&](const LocalConnection* each) {
        return equalsNoCase(each->name_.c_str(), name.c_str());
    });
    return found == listeners_.end() ? HiddenRef<const void>() : HiddenRef<const void>(*found);
}

bool LocalConnection::connect(std::string_view name) {
    assert(script_thread::isCurrent());
    // A colon would let a script listen under the name of another domain, as fullName() leaves
    // such names alone. A zero character would end the name early where it is compared through
    // c_str().
    if (isListening() || name.find(':') != name.npos || name.find('\0') != name.npos) return false;
    const std::string wanted = fullName(name);
    // The limit is for the full name: the domain and its colon count towards the 1023 bytes.
    if (wanted.empty() || wanted.size() > LocalExchange::kLongestName) return false;

    // Must be set before add() runs, which enters the name and forms the claim with it. close()
    // later removes the name from this same sandbox.
    sandbox_ = context().sandboxType();
    const AllRights rights(player);
    LocalConnections& all = LocalConnections::of(player);
    // Takes the lock anew on each call and gives it back on return. The collections between the
    // attempts must run without it, since a listener that dies in them calls close(), which locks
    // the exchange itself.
    const auto add = [&] {
        LocalConnections::Locked exchange(all, kPatience);
        if (!exchange) return false;
        // Has to come before addName(): once the name is in the list again, a message left for its
        // former owner would seem to have a listener.
        exchange->dropLostMessage();
        if (!exchange->addName(wanted, sandbox_, protocol_)) {
            // If the name is taken, only entries of that name are looked at, as no other would
            // help. If the list is full, any dead entry makes room, so all are.
            const bool isTaken = exchange->protocolOf(wanted, sandbox_);  // or there is no room
            exchange->dropNames([&](std::string_view each, int sandbox) {
                return (!isTaken || LocalExchange::isSameName(each, wanted)) &&
                       isDead(each, sandbox);  // each look costs
            });
            if (!exchange->addName(wanted, sandbox_, protocol_)) return false;
        }
        // Taken while the lock is still held. Otherwise another player could find the name without
        // a claim, think it dead and drop it.
        life_ = host::Claim::take(lifeNumber(wanted, sandbox_));
        return true;
    };
    // A script object that nobody needs any more may still have the name.
    bool isAdded = add();
    if (!isAdded) {
        player.gc->reapZeroCountTable();
        isAdded = add();
    }
    // Only a holder in this player can be helped by a collection. If a script still needs that
    // object, it survives, the last attempt fails and connect() returns false.
    const HiddenRef<const void> holder = isAdded ? HiddenRef<const void>() : all.holderOf(wanted);
    if (holder) {
        collections::collectNow(player, holder);
        isAdded = add();
    }
    if (!isAdded) return false;
    // Set after success only: all_ is what isListening() goes by, and close() expects a listener
    // with all_ set to be in listeners_.
    name_ = wanted;
    all_ = &all;
    all.add(*this);
    return true;
}

bool LocalConnection::close() {
    assert(script_thread::isCurrent());
    if (!isListening()) return false;
    // Cleared first, so that a second call, as from the destructor after movieStopped(), finds
    // nothing to do.
    LocalConnections& all = *std::exchange(all_, nullptr);
    std::erase(all.listeners_, this);
    LocalConnections::Locked exchange(all, kPatience);
    // Given up even if the lock could not be had. The name then stays in the list and the result
    // is false, but without its claim it counts as dead, and the next player that needs it can
    // drop it.
    life_ = nullptr;
    return exchange && exchange->removeName(name_, sandbox_);
}

void LocalConnection::deliver(std::span<const uint8_t> message) {
    const CalleeRights rights(player, &context());
    AmfDataReader in(message);
    // The message has left the exchange by now, so one that cannot be read or is refused is simply
    // lost; the sender is not told.
    std::optional<Header> header = Header::read(in);
    if (header && sandboxesAllow(*header) && mayDeliver(*header))
        call(header->method, in.readRest(), datesIn(header->protocol, header->movieVersion));
}

// Forms before version 8 do not name the sender's sandbox, and the default in the header must not
// be taken for it.
bool LocalConnection::isKeptFrom(const Header& header) const {
    return header.version >= 8 && areKeptApart(header.sandbox, context().sandboxType());
}

// Two movies that are kept apart may have the same name: each hears its own kind.
bool LocalConnection::isMessageForMe(LocalExchange& exchange) const {
    if (!exchange.isMessageFor(name_)) return false;
    AmfDataReader in(exchange.message());
    const std::optional<Header> header = Header::read(in);
    // A message that cannot be read is accepted, so that it leaves the exchange and deliver()
    // drops it. One from a sandbox kept apart from ours is left to a listener of the same name
    // that the sender can see; if there is none, we take it, and sandboxesAllow() refuses it with
    // a question to the user where one side is remote.
    return !header || !isKeptFrom(*header) || !exchange.protocolOf(name_, header->sandbox);
}

// The sandboxes decide first: even the question would tell a script something.
bool LocalConnection::sandboxesAllow(const Header& header) const {
    const SecurityContext& own = context();
    if (!isKeptFrom(header)) return true;
    SecurityManager& manager = *player.securityManager;
    // The question concerns whichever side is local: the sender's path if we are remote, our own
    // URL if the sender is. Whatever comes of it, this message is refused.
    if (own.sandboxType() == DomainRecord::kRemote) {
        manager.askLocalTrust(header.path.c_str(), own.url().host.text(), false, header.movieVersion,
                              own.version);
    } else if (header.sandbox == DomainRecord::kRemote) {
        manager.askLocalTrust(own.url().text.text(), header.domain.c_str(), false, own.version,
                              header.movieVersion);
    }
    return false;
}

// Then the script, if it has a method for that.
bool LocalConnection::mayDeliver(Header& header) {
    using enum DomainRecord::SandboxType;
    const SecurityContext& own = context();
    const bool isFromLocal = header.domain == kLocalDomain;
    // Exact domains count as soon as one side insists on them. This choice also decides how the
    // sender's domain is shortened and what it is compared with below.
    const bool areBothOld = !header.usesExactDomain && !own.usesExactDomain();
    const bool isInsecure =
        !areBothOld && isSecure() && !header.isSecure && !(own.version < 8 && isFromLocal);
    // From version 7 on the message holds the exact domain. It is shortened here in the way of
    // domain(false), so that the script's hook and the comparison at the end see the same form.
    if (areBothOld && header.version >= 7 && !isFromLocal) header.domain = domainOfHost(header.domain, false);

    const char* const hook = isInsecure && own.usesExactDomain() ? "allowInsecureDomain" : "allowDomain";
    const std::optional<bool> answer = askScript(hook, header.domain);
    // The script's answer is final, both ways; the rules below are for scripts without such a
    // method.
    if (answer) return *answer;
    if (header.version < 8 && isFromLocal) return true;
    // A version 6 message has only the short domain, which cannot satisfy a side that insists on
    // the exact one.
    if (isInsecure || (!areBothOld && header.version == 6)) return false;
    // Older forms from "localhost" have been let in above, so what is left of them is remote.
    // Across sandboxes only a trusted local sender passes; within one local sandbox everybody
    // does; two remote movies need the same domain.
    const int sender = header.version < 8 ? int(kRemote) : header.sandbox;
    if (sender != own.sandboxType()) return sender == kLocalTrusted;
    return sender != kRemote || equalsNoCase(domain(!areBothOld).c_str(), header.domain.c_str());
}

// --- Sending

int LocalConnection::protocolOf(std::string_view name) const {
    // Stays so as well when the exchange cannot be had. The result is therefore never kNobody, and
    // the caller can pass it to send() as it is.
    int listener = kNobody;
    if (LocalConnections::Locked exchange(LocalConnections::of(player), kPatience); exchange)
        listener = exchange->protocolOf(fullName(name), context().sandboxType());
    // One that begins to listen meanwhile must learn whose message it is.
    return listener == kNobody ? int(kWithSandbox) : listener;
}

bool LocalConnection::send(std::string_view name, int protocol, std::string_view method,
                           std::span<const uint8_t> arguments) {
    const std::string target = fullName(name);
    // The domain is asked for separately because fullName() returns names with an underscore or a
    // colon without looking at it.
    if (target.empty() || target.size() > LocalExchange::kLongestName || method.empty() ||
        isReservedMethod(method) || domain(false).empty())
        return false;
    // One message goes out in a frame. A script that sends more than that for long has to hear of it.
    LocalConnections& all = LocalConnections::of(player);
    if (all.pending_.size() >= kMostWaiting) return false;
    std::vector<uint8_t> message = encode(target, method, protocol, arguments);
    // The size includes the header, so a long target or path leaves less of the 40960 bytes for
    // arguments. senders_ is extended first: if that fails, pending_ is untouched and the two
    // still match.
    if (message.size() > LocalExchange::kLongestMessage || !all.senders_.add(this)) return false;
    all.pending_.push_back({std::move(message), protocol});
    return true;
}

// --- The player's part

LocalConnections& LocalConnections::of(Player& player) {
    std::unique_ptr<LocalConnections>& all = StreamingState::of(player).localConnections;
    if (!all) all = std::make_unique<LocalConnections>(player.gc);
    return *all;
}

// Without shared memory memory_ is null, and Locked then yields neither an exchange nor isBusy().
LocalConnections::LocalConnections(GC* gc)
    : GCRootRegion(gc),
      gc_(gc),
      memory_(host::SharedMemory::open(memoryKey, LocalExchange::kSize)),
      senders_(gc),
      receivers_(gc) {}

LocalConnections::~LocalConnections() {
    // The timer goes first, as its callback uses this object. Each close() takes its listener out
    // of listeners_, which is what ends the loop. sendRest() still needs memory_ and senders_, so
    // it runs before the members are destroyed.
    if (fetching_) host::stopTimer(fetching_);
    while (!listeners_.empty()) listeners_.back()->close();
    sendRest();
}

// What scripts have sent in their last frames: the player or its movie goes, and nobody hears how that ends.
void LocalConnections::sendRest() {
    constexpr int kPauseMs = 5, kLongestMs = 2000;
    // Each round counts as 5 ms, whether it sleeps or sends, so there are at most 2000 / 5 = 400
    // rounds and the player's end is not held up for longer than about two seconds.
    for (int waited = 0; memory_ && !pending_.empty() && waited < kLongestMs; waited += kPauseMs) {
        if (Locked exchange(*this, 0); exchange && postNext(*exchange) != LocalExchange::Posted::kBusy) {
            dropNext();
            continue;
        }
        sleepMilliseconds(kPauseMs);
    }
}

LocalExchange::Posted LocalConnections::postNext(LocalExchange& exchange) {
    // pending_ must not be empty. Dead names are dropped before posting: one with the target's
    // name would pass for a listener, and one that the message in place is for would keep that
    // place taken.
    const Pending& next = pending_.front();
    // Only those that it is for, or the one that still has its place.
    exchange.dropNames([&](std::string_view name, int sandbox) {
        return (exchange.isMessageFor(name) || LocalExchange::isFor(next.message, name)) &&
               isDead(name, sandbox);
    });
    return exchange.post(next.message, senders_[0]->context().sandboxType(), next.protocol, ticks());
}

// Ends in one of three ways. No memory: false, not busy. Lock not had in time: false and busy,
// with memory_ cleared so that the destructor does not unlock. Locked: true if the memory is an
// exchange, and if not, false with the lock held until the destructor.
LocalConnections::Locked::Locked(LocalConnections& owner, int milliseconds) : memory_(owner.memory_.get()) {
    if (!memory_) return;
    if (!memory_->lock(milliseconds)) {
        memory_ = nullptr;
        isBusy_ = true;
    } else if (LocalExchange::prepare(memory_->bytes)) {
        exchange_.emplace(memory_->bytes);
    }
}

LocalConnections::Locked::~Locked() {
    if (memory_) memory_->unlock();
}

// Answers who has sent it, and whether it goes to a listener. Null: the place is taken.
LocalConnection* LocalConnections::sendNext(LocalExchange& exchange, bool* isSent) {
    const LocalExchange::Posted result = postNext(exchange);
    // Nothing has been removed yet, so the same message is tried again at the next call.
    if (result == LocalExchange::Posted::kBusy) return nullptr;
    // No longer held by senders_: the caller must keep it in a Member before anything can collect
    // it.
    LocalConnection* const sender = dropNext();
    *isSent = result == LocalExchange::Posted::kSent ||
              (result == LocalExchange::Posted::kOtherProtocol && sender->context().version < 9);
    return sender;
}

// Answers whose message it was.
LocalConnection* LocalConnections::dropNext() {
    LocalConnection* const sender = senders_[0];
    senders_.removeAt(0);
    pending_.pop_front();
    return sender;
}

// Another player that has waited for this one for too long has taken them from the list.
void LocalConnections::enterNamesAgain(LocalExchange& exchange) {
    constexpr uint32_t kBetweenLooks = 60;
    const uint32_t now = ticks();
    // The unsigned difference survives the wrap: from 0xFFFFFFF0 to 0x2C it is 60, one second.
    // While received_ is full nothing is entered, or the name that fetch() has just removed would
    // come back at once.
    if (now - latestLook_ < kBetweenLooks || received_.size() >= kMostWaiting) return;
    latestLook_ = now;
    for (const LocalConnection* each : listeners_)
        exchange.addName(each->name_, each->sandbox_, each->protocol_);  // unless it is there
}

// Whoever sends more than this player can keep is told that nobody listens.
bool LocalConnections::fetch(LocalExchange& exchange) {
    // Dropping a stale message can take names of this player along, so the look at the names comes
    // after it.
    exchange.dropStaleMessage(ticks());
    enterNamesAgain(exchange);
    LocalConnection* receiver = nullptr;
    // No break: if several listeners match, the last one gets the message.
    for (LocalConnection* const each : listeners_) {
        if (each->isMessageForMe(exchange)) receiver = each;
    }
    // If the receiver cannot be noted, the message stays in the exchange and both lists keep their
    // length.
    if (!receiver || !receivers_.add(receiver)) return false;
    received_.push_back(exchange.takeMessage());
    // With the 10000th message the name goes from the list, though the object still counts as
    // listening. enterNamesAgain() puts it back once deliverNext() has made room.
    if (received_.size() >= kMostWaiting) exchange.removeName(receiver->name_, receiver->sandbox_);
    return true;
}

void LocalConnections::deliverNext() {
    // Receiver and message are taken out of both queues before the script runs, since it may close
    // connections or change the queues. The Member keeps the receiver alive meanwhile. One that
    // has closed since the message was fetched gets nothing.
    const Member<LocalConnection> receiver = receivers_[0];
    const std::vector<uint8_t> message = std::move(received_.front());
    receivers_.removeAt(0);
    received_.pop_front();
    if (receiver->isListening()) receiver->deliver(message);
}

void LocalConnections::beginWait() {
    constexpr double kBetweenMessages = 10;  // milliseconds
    // Only fetches, so that the place in the exchange becomes free for others; no script is called
    // from the timer. The lock is not waited for, as the next tick tries again.
    const auto fetchNext = [](void* connections) {
        auto& all = *static_cast<LocalConnections*>(connections);
        const PlainAccount::Scope work(all.gc_);
        if (Locked exchange(all, 0); exchange) all.fetch(*exchange);
    };
    // Counted even when no timer is started, so that each endWait() has its match. Only the
    // outermost wait starts one.
    if (waits_++ || listeners_.empty()) return;
    fetching_ = host::startTimer(kBetweenMessages, kBetweenMessages, fetchNext, this);
}

void LocalConnections::endWait() {
    // After two beginWait() calls the first endWait() goes from 2 to 1 and returns; the second
    // reaches 0 and stops the timer. A count of 0 at the start is possible when the connections
    // were made during the wait.
    if (!waits_ || --waits_ || !fetching_) return;
    host::stopTimer(std::exchange(fetching_, nullptr));
}

// Scripts run after the lock has been given back: other players do not wait for them.
void LocalConnections::service() {
    assert(script_thread::isCurrent());
    // Players that talk to each other all the time would never leave the place free for others.
    constexpr int kTakenForATurn = 8;
    // Spares a player that has nothing to do the lock.
    if (listeners_.empty() && pending_.empty() && received_.empty()) return;
    // Keeps the sender alive while deliverNext() runs a script, as dropNext() has already taken it
    // out of senders_.
    Member<LocalConnection> sender;
    bool isSent = false;
    {
        Locked exchange(*this, 0);
        // Messages received earlier wait as well; nothing is lost, as the queues are unchanged.
        if (exchange.isBusy()) return;
        if (exchange) {
            // Counts only messages really taken. After the 8th, 16th and so on this player does
            // not post in the same turn, and the place it has just emptied is left to others.
            const bool leavesTurn = fetch(*exchange) && ++taken_ % kTakenForATurn == 0;
            if (!pending_.empty() && !leavesTurn) sender = sendNext(*exchange, &isSent);
        } else if (!pending_.empty()) {
            sender = dropNext();  // where players have no place to meet, nobody listens
        }
    }
    if (!received_.empty()) deliverNext();
    if (sender) sender->onStatus(isSent);
}

// The span looks into the list itself: it holds only until the next connect() or close() in this
// player.
std::span<LocalConnection* const> LocalConnections::listening(const Player& player) {
    if (!player.streaming || !player.streaming->localConnections) return {};
    return player.streaming->localConnections->listeners_;
}

// Does not go through of(), which would create the shared part for players whose scripts use no
// connections.
void local_connection_calls::service(Player& player) {
    if (player.streaming && player.streaming->localConnections) player.streaming->localConnections->service();
}

bool local_connection_calls::isBehind(const Player& player) {
    return player.streaming && player.streaming->localConnections &&
           player.streaming->localConnections->isBehind();
}

// One call moves at most one message each way, so a player may still be behind afterwards.
void local_connection_calls::catchUp(Player& player) {
    if (isBehind(player)) service(player);
}

void local_connection_calls::beginWait(Player& player) {
    if (player.streaming && player.streaming->localConnections)
        player.streaming->localConnections->beginWait();
}

void local_connection_calls::endWait(Player& player) {
    if (player.streaming && player.streaming->localConnections) player.streaming->localConnections->endWait();
}
