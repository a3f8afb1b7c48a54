/*
 * Keeps a list of listeners' names and room for a single message in a block of memory that the
 * caller provides. prepare() sets up a fresh block before a LocalExchange is laid over it; all
 * lasting state is in the block, and entries() parses the list anew for each operation. post()
 * puts a message in the free place and looks for a listener by the name at its start;
 * takeMessage() frees the place again. dropNames() and dropStaleMessage() clear away listeners and
 * messages that would otherwise block it.
 */
#include "net/local/exchange.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "foundation/strings/byte_text.h"
#include "net/amf/stream.h"
#include "security/kept_apart.h"

namespace {

// Behind a name stand its protocol and its sandbox plus 1, each as one character behind this.
constexpr std::string_view kField = "::";
// The mark, the character and the zero byte behind them: 4 bytes.
constexpr size_t kFieldSize = kField.size() + 2;
constexpr uint32_t kStaleTicks = 5000;
constexpr int kOldProtocol = 1;  // of a name without fields, which everybody sees

}  // namespace

bool LocalExchange::isSameName(std::string_view a, std::string_view b) {
    return std::ranges::equal(a, b, {}, lowerAscii, lowerAscii);
}

// Lies directly over the block, so the order and sizes of the members are a format that all users
// of the same memory must share. The constructor asserts the offsets.
struct LocalExchange::Layout {
    uint32_t initialized, alwaysOne, stamp, length;
    uint8_t message[kLongestMessage];
    char names[23552];  // each with a zero byte; an empty one ends the list
};

// `name` is a view into the list itself, so it goes wrong once remove() has moved the bytes under
// it.
struct LocalExchange::Entry {
    size_t start, end;  // in `names`, with the fields
    std::string_view name;
    int protocol = kOldProtocol;
    std::optional<int> sandbox = {};

    bool matches(std::string_view wanted, int from) const {
        // A name without a sandbox can be found from anywhere. Otherwise the same name may stand
        // in the list twice, for sandboxes that are kept apart.
        return isSameName(name, wanted) && (!sandbox || !areKeptApart(*sandbox, from));
    }
};

// The block must be aligned for the Layout and hold all of it. Zero in `initialized` marks a fresh
// block; with a value other than 0 and 1 the block is left as it is and the answer is false.
bool LocalExchange::prepare(std::span<uint8_t> memory) {
    auto& layout = *reinterpret_cast<Layout*>(memory.data());
    if (!layout.initialized) {
        layout.initialized = layout.alwaysOne = 1;
        layout.names[0] = 0;
        layout.stamp = layout.length = 0;
    }
    return layout.initialized == 1;
}

LocalExchange::LocalExchange(std::span<uint8_t> memory) : layout_(*reinterpret_cast<Layout*>(memory.data())) {
    static_assert(offsetof(Layout, message) == 16 && offsetof(Layout, names) == 40976 &&
                  sizeof(Layout) == kSize);
}

// --- Names

// A list without an end is emptied.
std::vector<LocalExchange::Entry> LocalExchange::entries() {
    std::vector<Entry> found;
    const std::string_view all(layout_.names, sizeof layout_.names);
    size_t position = 0;
    const auto text = [&]() -> std::optional<std::string_view> {
        const size_t end = all.find('\0', position);
        return end == all.npos ? std::nullopt : std::optional(all.substr(position, end - position));
    };
    // Moves on only if the next text is a field. If it is not, it stays in place and is read as
    // the next name.
    const auto field = [&]() -> std::optional<int> {
        const std::optional<std::string_view> next = text();
        if (!next || next->size() + 1 != kFieldSize || !next->starts_with(kField)) return std::nullopt;
        position += kFieldSize;
        return next->back() - '0';
    };
    for (;;) {
        const std::optional<std::string_view> name = text();
        if (!name) {
            layout_.names[0] = 0;
            return {};
        }
        if (name->empty()) return found;
        // For "chat", "::3", "::2" and their zero bytes: start is 0, end is 13, the protocol is 3
        // and the sandbox 1.
        Entry entry{.start = position, .end = 0, .name = *name};
        position += name->size() + 1;
        if (const std::optional<int> protocol = field()) {
            entry.protocol = *protocol;
            if (const std::optional<int> sandbox = field()) entry.sandbox = *sandbox - 1;
        }
        entry.end = position;
        found.push_back(entry);
    }
}

// The first match counts. 0 means that nobody listens, so no listener may have it as its protocol.
int LocalExchange::protocolOf(std::string_view name, int sandbox) {
    for (const Entry& entry : entries()) {
        if (entry.matches(name, sandbox)) return entry.protocol;
    }
    return 0;
}

bool LocalExchange::addName(std::string_view name, int sandbox, int protocol) {
    const std::vector<Entry> known = entries();
    // The end of the last entry is where the empty name stands that closes the list; the new entry
    // overwrites it.
    const size_t end = known.empty() ? 0 : known.back().end;
    if (protocolOf(name, sandbox)) return false;
    std::string added(name);
    // The name must be neither empty nor hold a zero byte, as either would end it early for
    // entries(). The sandbox is stored plus 1, which entries() takes off again.
    for (const int value : {protocol, sandbox + 1}) (added += '\0').append(kField) += char('0' + value);
    // One zero byte ends the last field, the other closes the list. "chat" takes 14 bytes in all,
    // and the next name will overwrite the last of them.
    added.append(2, '\0');
    if (added.size() > sizeof layout_.names - end) return false;
    std::ranges::copy(added, layout_.names + end);
    return true;
}

void LocalExchange::remove(const Entry& entry) {
    // Moves down everything behind the entry, the closing zero byte included. Entries in front
    // keep their positions, but those behind it that were parsed before are now out of date.
    std::copy(layout_.names + entry.end, std::end(layout_.names), layout_.names + entry.start);
}

bool LocalExchange::removeName(std::string_view name, int sandbox) {
    for (const Entry& entry : entries()) {
        if (!entry.matches(name, sandbox)) continue;
        remove(entry);
        return true;
    }
    return false;
}

void LocalExchange::dropNames(const std::function<bool(std::string_view name, int sandbox)>& isDead) {
    const std::vector<Entry> known = entries();
    for (size_t i = known.size(); i--;) {  // from the end, so that the others stay where they are
        // Names without a sandbox stay, since isDead() cannot be asked about them.
        if (known[i].sandbox && isDead(known[i].name, *known[i].sandbox)) remove(known[i]);
    }
    dropLostMessage();
}

void LocalExchange::dropLostMessage() {
    // A message whose listener is gone would keep the only place occupied.
    if (!message().empty() && !protocolOf(targetName(), DomainRecord::kLocalTrusted)) layout_.length = 0;
}

// --- The message

// Empty when the place is free. A length that cannot be frees it.
std::span<const uint8_t> LocalExchange::message() {
    // Read once, so that the test and the result go by the same value.
    const uint32_t length = layout_.length;
    if (length > kLongestMessage) layout_.length = 0;
    return {layout_.message, length > kLongestMessage ? 0 : length};
}

std::string LocalExchange::targetOf(std::span<const uint8_t> message) {
    AmfDataReader reader(message);
    const Amf0Marker marker = reader.readMarker();
    const std::string_view name = marker == Amf0Marker::kString       ? reader.readString()
                                  : marker == Amf0Marker::kLongString ? reader.readLongString()
                                                                      : std::string_view();
    // A copy, which outlives the message. A message that does not start with a string, or has too
    // long a name, gives an empty one, which no entry can match.
    return std::string(name.size() > kLongestName ? std::string_view() : name);
}

LocalExchange::Posted LocalExchange::post(std::span<const uint8_t> bytes, int sandbox, int protocol,
                                          uint32_t now) {
    if (!message().empty()) return Posted::kBusy;
    // The bytes must fit into kLongestMessage; the caller sees to that.
    std::ranges::copy(bytes, layout_.message);
    layout_.stamp = now;
    // Has to be set before the listener is looked up, because a length of 0 means that there is no
    // message to take the target from.
    layout_.length = uint32_t(bytes.size());
    const int listener = protocolOf(targetName(), sandbox);
    if (!listener) layout_.length = 0;
    // With kOtherProtocol the message stays in its place; it is withdrawn only if nobody listens.
    return !listener ? Posted::kNobodyListens : listener == protocol ? Posted::kSent : Posted::kOtherProtocol;
}

bool LocalExchange::isFor(std::span<const uint8_t> message, std::string_view name) {
    return !message.empty() && isSameName(targetOf(message), name);
}

std::vector<uint8_t> LocalExchange::takeMessage() {
    const std::span<const uint8_t> bytes = message();
    std::vector<uint8_t> taken(bytes.begin(), bytes.end());
    layout_.length = 0;
    return taken;
}

void LocalExchange::dropStaleMessage(uint32_t now) {
    // Unsigned subtraction stays right when the clock wraps: from 0xFFFFFF00 to 0x100 are 0x200
    // ticks. At exactly 5000 the message may still wait.
    if (message().empty() || now - layout_.stamp <= kStaleTicks) return;
    // A listener that has left its message for so long loses its name. Several entries may match,
    // so this repeats until none does, and it comes before the length is cleared because the
    // target is read from the message.
    while (removeName(targetName(), DomainRecord::kLocalTrusted)) {
    }
    layout_.length = 0;
}
