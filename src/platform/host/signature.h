#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace host {

// The content of a signed message (PKCS #7, DER) whose signer the root certificate vouches for. Nothing of
// any other message comes out. `rootCertificate`: the path of a DER file. `outcome` gets a line for a log.
std::optional<std::vector<uint8_t>> verifySignedMessage(std::span<const uint8_t> message,
                                                        const std::string& rootCertificate,
                                                        std::string& outcome);

}  // namespace host
