#pragma once

#include <cstddef>
#include <string>

// The client's side of TLS over a connected socket that does not block. The certificate must come from an
// authority that the system trusts and must name the host. Any thread, but one at a time for each `Tls`.
namespace host {

struct Tls;

Tls* startTls(int socket, const std::string& host);  // null: TLS is not available
void endTls(Tls* tls);    // tells the peer that no more will be written; reading goes on
void closeTls(Tls* tls);  // tells the peer; the socket stays open

enum class TlsHandshake {
    kSecured,
    kNeedsRead,   // go on when the socket can be read,
    kNeedsWrite,  // or written
    kFailed,
    kExpired,  // the certificate
    kOtherHost,
    kUnknownSigner,
    kRevoked,
    kBadCertificate,
};
TlsHandshake continueTls(Tls* tls);

// How many bytes were read or written, or why none: the first two ask for another try when the socket can be
// read or written, for a write with the same bytes.
constexpr int kTlsNeedsRead = -1, kTlsNeedsWrite = -2, kTlsFailed = -3;
int readTls(Tls* tls, void* buffer, size_t size);  // 0: the peer has ended it
int writeTls(Tls* tls, const void* bytes, size_t size);

}  // namespace host
