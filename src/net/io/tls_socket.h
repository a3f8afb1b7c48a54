#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <span>
#include <string>

#include "platform/host/tls.h"

// One TCP connection of threads that may wait for the network: in the clear, then under TLS if they ask for
// it. A proxy's tunnel is first spoken with in the clear.
//
// One thread connects and secures; then one may receive while another sends. Any thread may close it, which
// ends the calls that wait. It connects once.
//
// The system takes little more than what the line carries: what waits there can no longer be left out, and
// whoever speaks over a slow line would be heard ever later.
class TlsSocket {
  public:
    enum Result {  // the first refusal of a certificate tells
        kSecured = 0,
        kUnavailable = 1,
        kNotConnected = 2,
        kFailed = 3,
        kExpired = 5,
        kOtherHost = 6,
        kUnknownSigner = 7,
        kRevoked = 8,
        kBadCertificate = 9,
    };

    TlsSocket();
    TlsSocket(const TlsSocket&) = delete;
    ~TlsSocket();  // no thread is inside any more

    bool connect(const std::string& host, int32_t port);  // gives up after 15 silent seconds
    Result handshake(const std::string& host);            // whose name the certificate must hold

    int32_t receive(std::span<uint8_t> buffer);  // waits for some bytes; -1: it has ended
    bool send(std::span<const uint8_t> bytes);   // waits until the system has them all; false: it has ended
    void handOver();    // on any thread, once connected: now the system takes all, and delivers it by itself
    void endSending();  // no more will be sent; what was, arrives if the rest is received until its end
    void close();

  private:
    bool waitFor(int16_t events);
    bool waitAfter(int result);
    int readNow(std::span<uint8_t> buffer);
    int writeNow(std::span<const uint8_t> bytes);

    int descriptor_ = -1;
    std::atomic<bool> closed_ = false;
    int closing_;      // an event, raised with it
    std::mutex lock_;  // one call at a time into `tls_`
    host::Tls* tls_ = nullptr;
};
