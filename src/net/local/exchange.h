#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// The memory through which local connections of all players speak: room for one message, and the list of the
// names on which somebody listens. Players of other makers and versions may use it too, so its layout is
// fixed, and nothing in it is believed.
//
// All operations are for the holder of the memory's lock. Names compare without case. A name is only seen
// from sandboxes (DomainRecord::SandboxType) that may speak to the listener's; kLocalTrusted sees all.
class LocalExchange {
  public:
    static constexpr uint32_t kKey = 0x53414E44;
    static constexpr size_t kSize = 64528, kLongestMessage = 40960, kLongestName = 1023;

    // Memory that is new becomes an exchange; false: it is something else.
    static bool prepare(std::span<uint8_t> memory);
    explicit LocalExchange(std::span<uint8_t> memory);

    // --- Names
    static bool isSameName(std::string_view a, std::string_view b);
    int protocolOf(std::string_view name, int sandbox);  // 0: nobody listens
    bool addName(std::string_view name, int sandbox, int protocol);
    bool removeName(std::string_view name, int sandbox);
    // Those of players that have died go, and so does a message that nobody is left for.
    void dropNames(const std::function<bool(std::string_view name, int sandbox)>& isDead);

    void dropLostMessage();  // whose listeners have all gone: it is not for the next one of their name

    // --- The message. Ticks are sixtieths of a second.
    enum class Posted { kBusy, kSent, kNobodyListens, kOtherProtocol };
    Posted post(std::span<const uint8_t> message, int sandbox, int protocol, uint32_t now);
    std::span<const uint8_t> message();  // until it is taken
    bool isMessageFor(std::string_view name) { return isFor(message(), name); }
    static bool isFor(std::span<const uint8_t> message, std::string_view name);
    std::vector<uint8_t> takeMessage();
    // One that nobody takes for long goes, and so do the names that it was for.
    void dropStaleMessage(uint32_t now);

  private:
    struct Layout;
    struct Entry;

    std::vector<Entry> entries();
    std::string targetName() { return targetOf(message()); }
    static std::string targetOf(std::span<const uint8_t> message);
    void remove(const Entry& entry);

    Layout& layout_;
};
