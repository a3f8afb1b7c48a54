/*
 * Carries a shared object's changes to the server and applies what the server sends back.
 * connect() asks for the use of the object; until the server accepts, sendChanges() holds changes
 * back and the other incoming events are passed over. Then changes go out one batch at a time:
 * sendChanges() sets awaitsAnswer_, and an event that counts as an answer makes applyEvents()
 * clear it. The object's memberStates tell which members are changed or sent, and they outlive the
 * connection. Connections come in through service(), apply() and detach(), which find their links
 * by walking the player's stored objects.
 */
#include "net/streaming/shared_object_link.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "foundation/clock.h"
#include "foundation/strings/byte_text.h"
#include "net/amf/ork2_markers.h"
#include "net/rtmp/rtmp_channel.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "security/scoped_context.h"
#include "security/storage/storage_state.h"

// Makes the link at the first call and gives the same one afterwards, so `maker` counts only in
// the call that makes it.
SharedObjectLink& SharedObjectLink::of(SharedObject& object, Movie* maker) {
    if (!object.link) object.link = gcNew<SharedObjectLink>(object.player.gc, 0, object, maker);
    return *object.link;
}

template <class Work>
static void forLinksOf(NetConnection& connection, const Work& work) {
    if (!connection.player.storage) return;
    StorageState::of(connection.player).objects.forEach([&](SharedObject& object) {
        SharedObjectLink* const link = object.link.get();
        if (link && link->connection() == &connection) work(object, *link);
    });
}

// --- What scripts ask for

bool SharedObjectLink::connect(NetConnection& connection, const std::optional<std::string>& parameter) {
    // The old connection is left first, so a connect that fails below leaves the link unconnected.
    closeNow();
    if (object_.isLocal() || !connection.channel()) return false;
    const char* const base = object_.owner->url().text.text();
    const auto own = parseConnectionUri(*object_.request.serverUri, base);
    auto pathOf = [](const std::string& application) { return application.substr(0, application.find('?')); };
    // Both applications are compared without their queries and regardless of case: "App/Room?x=1"
    // fits "app/room". If the object's own URI cannot be parsed, the test is skipped.
    if (own && !equalsNoCase(pathOf(own->application).c_str(),
                             pathOf(connection.channel()->request().uri.application).c_str())) {
        object_.sendStatus({"SharedObject.UriMismatch", true});
        return false;
    }
    // Has to be set before sendEvent(), as sendMessage() uses the connection without testing it.
    connection_ = &connection;
    keptObject_ = object_.scriptObject();
    sendEvent(object_.request.name + (parameter ? "?" + *parameter : ""), kUse);
    awaitsUse_ = awaitsAnswer_ = true;
    return true;
}

void SharedObjectLink::close() {
    // Closing at once would clear connection_ while later events of the same message may still
    // need it, so applyEvents() does it at its end.
    isApplying_ ? void(mustClose_ = true) : closeNow();
}

void SharedObjectLink::closeNow() {
    mustClose_ = false;
    if (!connection_) return;
    // The last changes have to go before the release. If an answer is still awaited nothing goes
    // out here, and the members stay marked for the next connection.
    sendChanges(true);
    sendEvent(object_.request.name, kRelease);
    forgetConnection();
}

// What the server has not confirmed is asked for again after the next connect.
void SharedObjectLink::forgetConnection() {
    connection_ = nullptr;
    keptObject_ = nullptr;
    for (auto& [name, state] : object_.memberStates) state = SharedObject::kChanged;
}

void SharedObjectLink::send(std::span<const uint8_t> values) {
    // A call waits for no answer, so it goes out even while changes are held back. Without a
    // connection it is dropped.
    if (connection_) sendEvent(object_.request.name, kCall, values);
}

void SharedObjectLink::setFps(double framesPerSecond) {
    constexpr double kMillisecondsPerSecond = 1000;
    sendInterval_.reset();
    // The negated test lets NaN in, which becomes an interval of 0. A rate of 25 gives 40 ms; 0
    // gives infinity, so that only forced sends go out; a negative rate leaves the interval unset.
    if (!(framesPerSecond < 0)) {
        sendInterval_ = framesPerSecond == 0          ? std::numeric_limits<double>::infinity()
                        : std::isnan(framesPerSecond) ? 0
                                                      : kMillisecondsPerSecond / framesPerSecond;
    }
    sendChanges(true);
}

// --- To the server

uint32_t SharedObjectLink::flags() const {
    enum { kHasFile = 1, kIsKeptByServer = 2, kIsLocal = 4, kIsSecure = 8 };
    return (object_.hasFile() ? kHasFile : 0) | (object_.request.isKeptByServer ? kIsKeptByServer : 0) |
           (object_.isLocal() ? kIsLocal : 0) | (object_.request.isSecure ? kIsSecure : 0);
}

void SharedObjectLink::sendMessage(const std::string& name, std::span<const uint8_t> events) {
    AmfDataWriter message;
    const bool mayHoldAmf3 = connection_->objectEncoding() > 2;
    // The leading zero byte goes with the AMF3 message type. apply() turns such a message away if
    // it starts with anything else.
    if (mayHoldAmf3) message.writeU8(0);
    message.writeString(name);
    message.writeU32(object_.serverVersion);
    message.writeU32(flags());
    message.writeU32(object_.serverWord);
    message.writeBytes(events);
    const auto type = mayHoldAmf3 ? MediaMessage::kAmf3SharedObject : MediaMessage::kSharedObject;
    if (connection_->channel()) connection_->channel()->sendMessage(type, std::move(message.bytes));
}

void SharedObjectLink::sendEvent(const std::string& name, Event type, std::span<const uint8_t> content) {
    BigEndianWriter event;
    event.writeU8(type);
    event.writeU32(uint32_t(content.size()));
    event.writeBytes(content);
    sendMessage(name, event.bytes);
}

void SharedObjectLink::sendChanges(bool isForced) {
    if (!connection_ || awaitsAnswer_) return;
    const double now = double(readMicroseconds()) / 1000;
    // With a last send at 1000 ms and an interval of 40, a call at 1030 returns and one at 1040
    // goes on. The time is noted even if there turns out to be nothing to write.
    if (!isForced && lastSendTime_ + sendInterval_.value_or(object_.player.rootMovie->framePeriod) > now)
        return;
    lastSendTime_ = now;
    const SharedObject::Use use(object_);
    const CalleeRights rights(object_.player, object_.owner);
    const std::vector<uint8_t> events = object_.writeChanges();
    // Has to return before awaitsAnswer_ is set: with nothing sent, no answer would come to clear
    // it, and later changes would be stuck.
    if (events.empty()) return;
    sendMessage(object_.request.name, events);
    awaitsAnswer_ = true;
}

void SharedObjectLink::service(NetConnection& connection) {
    forLinksOf(connection, [](SharedObject&, SharedObjectLink& link) { link.sendChanges(false); });
}

void SharedObjectLink::detach(NetConnection& connection) {
    forLinksOf(connection, [](SharedObject&, SharedObjectLink& link) { link.forgetConnection(); });
}

// --- From the server

void SharedObjectLink::apply(NetConnection& connection, const MediaMessage& message) {
    constexpr uint32_t kToCompare = 2 | 8;  // whether the server keeps it, whether it is secure
    const bool mayHoldAmf3 = message.mayHoldAmf3();
    if (mayHoldAmf3 && (connection.objectEncoding() < 3 || message.payload.empty() || message.payload[0]))
        return;
    AmfDataReader in(message.values());
    const std::string name(in.readString());
    const uint32_t version = in.readU32(), flags = in.readU32(), word = in.readU32();
    if (in.failed()) return;
    SharedObjectLink* found = nullptr;
    // If several links fit, the first one met takes the message. Its events are applied after the
    // walk, so nothing they set off runs while the objects are being iterated.
    forLinksOf(connection, [&](SharedObject& object, SharedObjectLink& link) {
        const bool isIt = equalsNoCase(object.request.name.c_str(), name.c_str()) &&
                          (link.flags() & kToCompare) == (flags & kToCompare);
        if (isIt && !found) found = &link;
    });
    if (!found) return;
    found->object_.serverVersion = version;
    found->object_.serverWord = word;
    found->applyEvents(in.readRest());
}

void SharedObjectLink::applyEvents(std::span<const uint8_t> events) {
    const SharedObject::Use use(object_);
    isAnswered_ = mustNotify_ = false;
    isApplying_ = true;
    object_.noteChangedObjects();
    for (AmfDataReader in(events); in.remaining();) {
        const auto type = Event(in.readU8());
        const uint32_t length = in.readU32();
        // A cut-off event ends the loop, but the events before it stay applied and the steps below
        // still run.
        if (in.failed() || length > in.remaining()) break;
        const AmfDataReader content(in.readBytes(length));
        // Tested anew for each event, so those that follow an acceptance in the same message are
        // applied.
        if (!awaitsUse_ || type == kUseAccepted) applyEvent(type, content);
    }
    // Comes before tellSync(), so changes forced out during that call are no longer held back.
    if (isAnswered_) awaitsAnswer_ = false;
    object_.tellSync(mustNotify_);
    // Cleared only after tellSync(), so that a close() during it is still put off until the next
    // step.
    isApplying_ = false;
    if (mustClose_) closeNow();
}

// The reader covers the bytes of one event, so content left unread does not shift the next one.
// Types without a case, kUse and kRelease among them, are ignored.
void SharedObjectLink::applyEvent(Event type, AmfDataReader content) {
    switch (type) {
        case kValue:
            return takeValue(content);
        case kAccepted:
            isAnswered_ = true;
            mustNotify_ |= !content.remaining();
            while (content.remaining()) confirm(std::string(content.readString()));
            return;
        case kCall:
            return takeCall(content);
        case kStatus:
            return takeStatus(content);
        case kCleared:
            object_.clearFromServer();
            // Changes still pending are given up with the members, so they are not sent after the
            // clearing.
            object_.memberStates.clear();
            isAnswered_ = mustNotify_ = true;
            return;
        case kRemoved:
            return takeRemoval(std::string(content.readString()));
        case kUseAccepted:
            awaitsUse_ = false;
            isAnswered_ = mustNotify_ = true;
            return;
        default:
            return;
    }
}

// Not by the names of what a movie does with the object, or hears of the player about it.
void SharedObjectLink::takeCall(AmfDataReader& content) {
    constexpr const char* kOwnMethods[] = {"connect", "send",      "flush",       "close",
                                           "getSize", "setFps",    "onSync",      "onStatus",
                                           "data",    "deleteAll", "getDiskUsage"};
    // Taken through a copy of the reader before the marker is read: an AMF3 call hands on
    // everything, its name included, the other form only what follows the name.
    const std::span<const uint8_t> all = AmfDataReader(content).readRest();
    const Amf0Marker marker = content.readMarker();
    // Some players of the second machine write the name as they write the arguments.
    const bool isAmf3 = marker == Amf0Marker::kSwitchToAmf3 && connection_->objectEncoding() >= 3 &&
                        content.readU8() == uint8_t(ork2::Amf3Marker::kString);
    if (marker != Amf0Marker::kString && !isAmf3) return;
    // The low bit of an AMF3 string length marks an inline string, so a value of 11 means 5 bytes.
    const std::string name(isAmf3 ? asText(content.readBytes(content.readU29() >> 1)) : content.readString());
    const auto isName = [&](const char* own) { return equalsNoCase(own, name.c_str()); };
    if (std::ranges::none_of(kOwnMethods, isName))
        object_.callHandler({name, isAmf3 ? all : content.readRest(), isAmf3});
}

// A change of this side that it comes upon is overruled.
void SharedObjectLink::takeValue(AmfDataReader& content) {
    const std::string name(content.readString());
    const auto state = object_.memberStates.find(name);
    const bool isOverruled = state != object_.memberStates.end() && state->second;
    // Only a change that was already sent makes this an answer; one that is merely noted has not
    // reached the server.
    if (isOverruled && state->second & SharedObject::kSent) isAnswered_ = true;
    if (isOverruled) object_.memberStates.erase(state);
    object_.takeFromServer(name, content.readRest(), isOverruled ? "reject" : "change");
}

void SharedObjectLink::confirm(const std::string& name) {
    const auto state = object_.memberStates.find(name);
    if (state == object_.memberStates.end()) return;
    // Equality means sent and not touched since. With the changed bit also set, the confirmation
    // is for an older value, so the member stays marked for the next batch.
    if (state->second == SharedObject::kSent) {
        object_.memberStates.erase(state);
        object_.confirmChange(name);
    } else if (state->second & SharedObject::kSent) {  // it has changed again
        state->second = SharedObject::kChanged;
    }
}

void SharedObjectLink::takeRemoval(const std::string& name) {
    const auto state = object_.memberStates.find(name);
    // Read before removeFromServer(), and the erase at the end goes by name, so the iterator is
    // not used after that call.
    const bool wasSent = state != object_.memberStates.end() && state->second & SharedObject::kSent;
    if (!object_.removeFromServer(name)) return;
    isAnswered_ |= wasSent;
    object_.memberStates.erase(name);
}

void SharedObjectLink::takeStatus(AmfDataReader& content) {
    const std::string code(content.readString()), level(content.readString());
    // An error counts as an answer too; otherwise changes would stay held back after it.
    isAnswered_ = true;
    object_.sendStatus({code.c_str(), equalsNoCase(level.c_str(), "error")});
}
