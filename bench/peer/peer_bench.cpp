// The cipher and key agreement against OpenSSL, a transfer against ENet (which does not encrypt), and what
// idle sessions cost. All in processor time.
#include <enet/enet.h>
#include <openssl/bn.h>
#include <openssl/evp.h>

#include <cstdio>
#include <ctime>

#include "bench/measure.h"
#include "tests/peer/sockets/endpoint.h"

namespace {

using namespace peer;
using test::Endpoint;

// 100,000,000 / 1100 gives 90,909 messages.
constexpr size_t kMessageSize = 1100, kMessageCount = 100'000'000 / kMessageSize;

// std::clock counts the processor time of all threads in the process, so the work of the threads
// behind a transfer is included, while waiting costs nothing.
template <typename Work>
double microseconds(int times, Work work) {
    const std::clock_t start = std::clock();
    for (int i = 0; i < times; ++i) work();
    return double(std::clock() - start) * 1e6 / CLOCKS_PER_SEC / times;
}

void measureCipher() {
    const Bytes key(16, 'k');
    // 1024 bytes are 64 whole AES blocks, so no padding is needed. Both sides encrypt the text in
    // place, each time over the output of the time before.
    Bytes text(1024, 't');
    const AesCipher cipher = AesCipher::create(key).value();
    AesCipher::Block chain{};
    EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
    EVP_EncryptInit(context, EVP_aes_128_cbc(), asBytes(key).data(), asBytes(key).data());
    auto* bytes = reinterpret_cast<uint8_t*>(text.data());
    printRatio("AES-128-CBC, 1 KB, OpenSSL; us",
               microseconds(200'000, [&] { cipher.encryptCbc(chain, text); }),
               microseconds(200'000, [&] { EVP_Cipher(context, bytes, bytes, unsigned(text.size())); }), 1.3);
    EVP_CIPHER_CTX_free(context);
}

void measureAgreement(const DhGroup& group) {
    const Bytes privateKey(group.privateKeySize, '\xa7');
    const DiffieHellman agreement(group, privateKey);
    // The far key is the agreement's own public key, which saves making a second pair. OpenSSL
    // computes the same power, farKey to the privateKey modulo the prime, in its constant-time
    // form.
    const Bytes farKey = agreement.publicKey();
    const auto big = [](ByteView bytes) {
        return BN_bin2bn(asBytes(bytes).data(), int(bytes.size()), nullptr);
    };
    BIGNUM *result = BN_new(), *base = big(farKey), *exponent = big(privateKey), *prime = big(group.prime());
    BN_CTX* context = BN_CTX_new();
    printRatio("key agreement, group " + std::to_string(group.id) + ", OpenSSL; us",
               microseconds(300, [&] { agreement.sharedSecret(farKey); }),
               microseconds(
                   300, [&] { BN_mod_exp_mont_consttime(result, base, exponent, prime, context, nullptr); }),
               3);
    for (BIGNUM* number : {result, base, exponent, prime}) BN_free(number);
    BN_CTX_free(context);
}

void transfer() {
    const Bytes message(kMessageSize, 'm');
    size_t written = 0, read = 0;
    std::promise<void> done;
    // Declared after what their callbacks refer to, so the endpoints are destroyed before the
    // message, the counters and the promise.
    Endpoint sender, receiver;
    // A message that write refuses is not counted. The result is also false once the last message
    // is written, which ends the sending.
    sender.ready = [&](SendFlow& flow) { return flow.write(message) && ++written < kMessageCount; };
    receiver.received = [&](RecvFlow&, ByteView) {
        // The count equals kMessageCount just once, which matters because a second set_value would
        // throw.
        if (++read == kMessageCount) done.set_value();
    };
    sender.connect(receiver.name(), test::loopback(receiver.port));
    sender.start(), receiver.start();
    done.get_future().wait();
}

void transferByEnet() {
    constexpr size_t kAhead = 120;  // messages: as much as a flow's buffer
    // Port 0 lets the system choose one; ENet stores it in server->address, where the client
    // connects below.
    ENetAddress address = {htonl(INADDR_LOOPBACK), 0};
    ENetHost* server = enet_host_create(&address, 1, 1, 0, 0);
    ENetHost* client = enet_host_create(nullptr, 1, 1, 0, 0);
    // Raised by the receiving thread and read by the sending loop, for its pace and for its end.
    std::atomic<size_t> read = 0;
    std::thread receiver([&] {
        for (ENetEvent event; read < kMessageCount;) {
            // The wait of 1 ms lets the loop look at the count again even when nothing arrives.
            if (enet_host_service(server, &event, 1) > 0 && event.type == ENET_EVENT_TYPE_RECEIVE)
                enet_packet_destroy(event.packet), ++read;
        }
    });
    ENetPeer* far = enet_host_connect(client, &server->address, 1, 0);
    const Bytes message(kMessageSize, 'm');
    ENetEvent event;
    for (size_t written = 0; read < kMessageCount; enet_host_service(client, &event, 1)) {
        // Nothing is queued before the connection stands, which the enet_host_service call in the
        // outer loop brings about. After that the sender stays at most 120 messages ahead: with 50
        // read it stops at 170.
        for (; far->state == ENET_PEER_STATE_CONNECTED && written < std::min(kMessageCount, read + kAhead);
             ++written) {
            enet_peer_send(far, 0,
                           enet_packet_create(message.data(), message.size(), ENET_PACKET_FLAG_RELIABLE));
        }
    }
    // The thread uses server until it has read everything, so it must end before the host is
    // destroyed.
    receiver.join();
    enet_host_destroy(client);
    enet_host_destroy(server);
}

void measureIdleSessions() {
    constexpr int kSessions = 200;
    std::atomic<int> opened = 0;
    Endpoint server;
    server.start();
    std::deque<Endpoint> clients(kSessions);
    for (Endpoint& client : clients) {
        // Counts the session as opened and returns false without writing, so the flow stays idle.
        client.ready = [&](SendFlow&) { return ++opened, false; };
        client.connect(server.name(), test::loopback(server.port));
        client.start();
    }
    while (opened < kSessions) std::this_thread::sleep_for(std::chrono::milliseconds(50));
    const auto serverMilliseconds = [&] {
        timespec time{};
        // The thread clock shows only the thread that asks, so it is read on the server's loop,
        // which leaves the clients' cost out. time is a local variable, so this relies on call
        // returning after the function has run.
        server.loop->call([&] { clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time); });
        return double(time.tv_sec) * 1e3 + double(time.tv_nsec) / 1e6;
    };
    const double before = serverMilliseconds();
    std::this_thread::sleep_for(std::chrono::seconds(6));
    std::printf("%d idle sessions: %.2f ms in 6 s\n", kSessions, serverMilliseconds() - before);
}

}  // namespace

int main() {
    measureCipher();
    for (const int id : {2, 5, 14}) measureAgreement(*DhGroup::find(id));
    // ENet has to be initialized before its first host is created.
    enet_initialize();
    printRatio("100 MB over loopback, ENet; us", microseconds(1, transfer), microseconds(1, transferByEnet),
               1.5);
    measureIdleSessions();
}
