#include "security/signed_message.h"

#include <algorithm>

#include "foundation/file_system.h"
#include "foundation/player_globals.h"
#include "peer/crypto/digests.h"
#include "platform/host/signature.h"

std::optional<std::vector<uint8_t>> verifySignedMessage(PlayerGlobals& globals,
                                                        std::span<const uint8_t> message) {
    std::string outcome;
    std::optional<std::vector<uint8_t>> content =
        host::verifySignedMessage(message, globals.config.codeSignRootCert, outcome);
    if (globals.config.codeSignLogFile)
        globals.writeLogFile("codesign.txt", outcome.c_str(), FileSystem::kAppend);
    return content;
}

std::optional<std::vector<uint8_t>> verifySignedMessage(PlayerGlobals& globals,
                                                        std::span<const uint8_t> message,
                                                        const std::array<uint8_t, 32>& digest) {
    std::optional<std::vector<uint8_t>> content = verifySignedMessage(globals, message);
    if (!content) return content;
    const peer::Digest found =
        peer::Sha256::digest({reinterpret_cast<const char*>(content->data()), content->size()});
    return std::ranges::equal(found.bytes, digest, {}, [](char byte) { return uint8_t(byte); })
               ? std::move(content)
               : std::nullopt;
}
