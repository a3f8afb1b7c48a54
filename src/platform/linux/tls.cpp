/*
 * Runs the client side of TLS over a socket with OpenSSL. startTls takes a connection from one
 * shared context and ties it to the host that the certificate must name. continueTls is then
 * repeated while it asks for reading or writing, and once it answers kSecured, readTls and
 * writeTls carry the data. SSL_get_error also looks at the thread's error queue, so the functions
 * whose results go through failure empty that queue first; an old entry would make a mere wait
 * look like a fault.
 */
#include "platform/host/tls.h"

#include <arpa/inet.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <signal.h>

#include <algorithm>
#include <climits>
#include <memory>

namespace host {

struct Tls {
    // SSL_set_fd does not hand over the socket: it is still open after this, and closing it
    // remains with the caller.
    ~Tls() { SSL_free(ssl); }

    SSL* ssl = nullptr;
    bool secured = false;
};

namespace {

SSL_CTX* clientContext() {
    static SSL_CTX* const context = [] {
        signal(SIGPIPE, SIG_IGN);  // OpenSSL writes to sockets as to files
        SSL_CTX* const made = SSL_CTX_new(TLS_client_method());
        if (!made) return made;
        SSL_CTX_set_default_verify_paths(made);
        SSL_CTX_set_verify(made, SSL_VERIFY_PEER, nullptr);
        // Partial writes let writeTls answer with what has gone out so far. The other mode allows
        // a write to be repeated from a buffer at another place, as long as the bytes are the
        // same.
        SSL_CTX_set_mode(made, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
        return made;
    }();
    return context;
}

bool isAddress(const std::string& host) {
    unsigned char bytes[16];
    return inet_pton(AF_INET, host.c_str(), bytes) == 1 || inet_pton(AF_INET6, host.c_str(), bytes) == 1;
}

TlsHandshake certificateFault(long result) {
    switch (result) {
        // No fault was found in a certificate, so the handshake broke for another reason.
        case X509_V_OK:
            return TlsHandshake::kFailed;
        case X509_V_ERR_CERT_HAS_EXPIRED:
            return TlsHandshake::kExpired;
        case X509_V_ERR_HOSTNAME_MISMATCH:
        case X509_V_ERR_IP_ADDRESS_MISMATCH:
            return TlsHandshake::kOtherHost;
        case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT:
        case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT_LOCALLY:
        case X509_V_ERR_UNABLE_TO_VERIFY_LEAF_SIGNATURE:
        case X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT:
        case X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN:
        case X509_V_ERR_CERT_UNTRUSTED:
            return TlsHandshake::kUnknownSigner;
        case X509_V_ERR_CERT_REVOKED:
            return TlsHandshake::kRevoked;
        default:
            return TlsHandshake::kBadCertificate;
    }
}

// OpenSSL takes lengths as int. A larger size is cut to INT_MAX, and the count returned tells the
// caller how far it came.
int lengthOf(size_t size) {
    return int(std::min(size, size_t(INT_MAX)));
}

int failure(const Tls& tls, int result) {
    switch (SSL_get_error(tls.ssl, result)) {
        case SSL_ERROR_WANT_READ:
            return kTlsNeedsRead;
        case SSL_ERROR_WANT_WRITE:
            return kTlsNeedsWrite;
        // The other side has announced its end: for a reader that is the end of the data.
        case SSL_ERROR_ZERO_RETURN:
            return 0;
        default:
            return kTlsFailed;
    }
}

}  // namespace

Tls* startTls(int socket, const std::string& host) {
    SSL_CTX* const context = clientContext();
    auto tls = std::make_unique<Tls>();
    if (!context || !(tls->ssl = SSL_new(context)) || !SSL_set_fd(tls->ssl, socket)) return nullptr;
    // An address is compared with the certificate's IP entries, and is not sent as the server
    // name, which may only be a host name.
    if (isAddress(host)) {
        if (!X509_VERIFY_PARAM_set1_ip_asc(SSL_get0_param(tls->ssl), host.c_str())) return nullptr;
    } else if (!SSL_set1_host(tls->ssl, host.c_str()) || !SSL_set_tlsext_host_name(tls->ssl, host.c_str())) {
        return nullptr;
    }
    SSL_set_connect_state(tls->ssl);
    return tls.release();
}

void endTls(Tls* tls) {
    ERR_clear_error();
    // OpenSSL forbids a shutdown before the handshake is done. One call sends the closing notice
    // and does not wait for the answer.
    if (tls->secured) SSL_shutdown(tls->ssl);
}

void closeTls(Tls* tls) {
    endTls(tls);
    delete tls;
}

TlsHandshake continueTls(Tls* tls) {
    ERR_clear_error();
    const int result = SSL_do_handshake(tls->ssl);
    if (result == 1) {
        tls->secured = true;
        return TlsHandshake::kSecured;
    }
    const int why = failure(*tls, result);
    if (why == kTlsNeedsRead) return TlsHandshake::kNeedsRead;
    if (why == kTlsNeedsWrite) return TlsHandshake::kNeedsWrite;
    return certificateFault(SSL_get_verify_result(tls->ssl));
}

int readTls(Tls* tls, void* buffer, size_t size) {
    ERR_clear_error();
    const int count = SSL_read(tls->ssl, buffer, lengthOf(size));
    return count > 0 ? count : failure(*tls, count);
}

int writeTls(Tls* tls, const void* bytes, size_t size) {
    if (!size) return 0;
    ERR_clear_error();
    const int count = SSL_write(tls->ssl, bytes, lengthOf(size));
    if (count > 0) return count;
    const int why = failure(*tls, count);
    // A 0 from failure would look like a write of no bytes, which a caller might repeat forever.
    return why ? why : kTlsFailed;
}

}  // namespace host
