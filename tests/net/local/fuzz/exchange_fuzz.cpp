// Memory that another player has filled with anything: the first half of the input lies in its message, the
// second half in its names.
#include <algorithm>
#include <memory>
#include <string>

#include "net/local/exchange.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    constexpr size_t kLength = 12, kMessage = 16, kNames = kMessage + LocalExchange::kLongestMessage;
    // Four bytes go to the length and at least one has to remain: with size 5 the rest is 1 byte,
    // the message gets 0 of it and the names get 1, so names.back() below has something to read.
    if (size < 5) return 0;
    const std::unique_ptr<uint8_t[]> block(new uint8_t[LocalExchange::kSize]());
    const std::span memory(block.get(), LocalExchange::kSize);
    LocalExchange::prepare(memory);
    std::copy_n(data, 4, &memory[kLength]);
    const std::span<const uint8_t> rest(data + 4, size - 4), message = rest.first(rest.size() / 2),
                                                             names = rest.subspan(message.size());
    std::copy_n(message.begin(), std::min(message.size(), LocalExchange::kLongestMessage), &memory[kMessage]);
    // Repeats the last byte of the names up to the end of the block, so that even a short input
    // reaches that far; the copy after it lays the names themselves over the front.
    std::fill(memory.begin() + kNames, memory.end(), names.back());
    std::copy_n(names.begin(), std::min(names.size(), memory.size() - kNames), &memory[kNames]);

    LocalExchange exchange(memory);
    const std::string name(names.begin(), names.begin() + ptrdiff_t(std::min<size_t>(names.size(), 3)));
    exchange.isMessageFor(name);
    // The bytes of the length serve again as choices, and & 3 keeps the sandbox within 0 to 3.
    exchange.addName(name, data[0] & 3, 3);
    exchange.protocolOf(name, data[1] & 3);
    exchange.post(message.first(std::min(message.size(), LocalExchange::kLongestMessage)), data[2] & 3, 3, 1);
    if (data[3] & 1) exchange.dropStaleMessage(100000);
    if (data[3] & 2) exchange.dropNames([&](std::string_view each, int) { return each.size() % 2 == 1; });
    exchange.removeName(name, data[1] & 3);
    exchange.takeMessage();
    return 0;
}
