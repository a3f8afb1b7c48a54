/*
 * Has the host check a signed message against the configured root certificate and hands back its
 * content, or nothing when the check fails.
 */
#include "security/signed_message.h"

#include "foundation/file_system.h"
#include "foundation/player_globals.h"
#include "platform/host/signature.h"

std::optional<std::vector<uint8_t>> verifySignedMessage(PlayerGlobals& globals,
                                                        std::span<const uint8_t> message) {
    std::string outcome;
    // The host fills `outcome` during the check, so the log line below is written for messages
    // that fail as well.
    std::optional<std::vector<uint8_t>> content =
        host::verifySignedMessage(message, globals.config.codeSignRootCert, outcome);
    if (globals.config.codeSignLogFile)
        globals.writeLogFile("codesign.txt", outcome.c_str(), FileSystem::kAppend);
    return content;
}

std::optional<std::vector<uint8_t>> verifySignedMessage(PlayerGlobals& globals,
                                                        std::span<const uint8_t> message,
                                                        const Digest& digest) {
    std::optional<std::vector<uint8_t>> content = verifySignedMessage(globals, message);
    if (!content) return content;
    const std::string_view bytes(reinterpret_cast<const char*>(content->data()), content->size());
    // The digest is taken over the content that was unpacked, not over the signed message around
    // it.
    return Sha256::digest(bytes) == digest ? std::move(content) : std::nullopt;
}
