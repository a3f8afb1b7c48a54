/*
 * Feeds a stream from an HTTP transfer of the host platform. poll() is called again and again: it
 * first hands the stream the status and headers, then the body in pieces, and finally the outcome
 * through endAnswer(). Between looks it rests until hasNews_ is raised or enough polls have
 * passed. Once the stream is closed, poll() just sees the request out, after which the source
 * removes itself. Calls into the stream may end or replace this source, so poll() checks after
 * them whether it may go on.
 */
#include "net/io/url_sources.h"
#include "platform/host/http.h"
#include "platform/host/http_news.h"
#include "player/core/url_request.h"

void UrlLoad::HttpSource::Close::operator()(host::HttpTransfer* transfer) const {
    host::closeHttp(transfer);
}

// The counter starts at the stream's id so that idle streams look at different polls: with id 7
// the 43rd quiet poll is the first to look.
UrlLoad::HttpSource::HttpSource(UrlLoad& stream, const host::HttpRequest& request)
    : Source(stream), transfer_(host::startHttp(request)), naps_(uint32_t(stream.id)) {
    if (transfer_) host::watchHttp(transfer_.get(), &hasNews_);
}

void UrlLoad::HttpSource::poll() {
    constexpr uint64_t kLongestMicroseconds = 2000;
    // The target may have lost its interest. Each look also moves the other transfers on: when they arrive
    // depends on how long the naps are.
    constexpr uint32_t kLongestNap = 50;
    constexpr uint32_t kPiece = 4096;  // scripts see in their progress events how large pieces are
    if (!hasNews_ && ++naps_ % kLongestNap) return;
    // Stays true on the early returns below, so that the next poll looks again at once.
    hasNews_ = true;
    if (stream_.closed) return finishSending();
    if (stream_.isBehindFile()) return;
    host::HttpTransfer* const transfer = transfer_.get();
    const LoadTarget& target = stream_.target();
    SentBody* const longBody = stream_.request_->longBody.get();
    const uint64_t start = readMicroseconds();
    int64_t sent = -1;
    while (stream_.source_.get() == this && !stream_.waiting_) {
        if (!target.isWanted()) return stream_.stop();
        // The state is taken before the body is read: bytes that came before the end are still
        // delivered before endAnswer().
        const host::HttpState state = host::pollHttp(transfer);
        bool moved = false;
        if (longBody) {
            moved = sent != std::exchange(sent, host::httpBytesSent(transfer));
            longBody->onSent(host::httpBytesDelivered(transfer));
        }
        if (stream_.hasResponse_) {
            if (!target.hasRoom()) return;
            uint8_t piece[kPiece];
            while (const int count = host::readHttp(transfer, piece, sizeof piece)) {
                if (!stream_.deliver(piece, uint32_t(count))) return;
                moved = true;
            }
        } else if (const int status = host::httpStatus(transfer)) {
            stream_.takeResponse(status, HttpHeaderBlock(host::httpHeaders(transfer).c_str()));
            // Back to the loop's conditions first, since the stream may have dropped this source
            // or begun to wait on seeing the headers.
            continue;
        }
        if (state != host::HttpState::kRunning) return stream_.endAnswer(state == host::HttpState::kEnded);
        // Before the answer, a short request can rest until there is news; an answer under way or
        // a long upload is looked at in each poll.
        hasNews_ = stream_.hasResponse_ || longBody;
        if (!moved || readMicroseconds() - start > kLongestMicroseconds) return;
    }
}

bool UrlLoad::HttpSource::goOnAlone() {
    hasNews_ = true;
    farewellStart_ = Moment::now();
    return !stream_.hasResponse_;
}

// A server that begins to answer has the whole request.
void UrlLoad::HttpSource::finishSending() {
    constexpr int32_t kLongest = 10000;
    const bool isUnderWay = host::pollHttp(transfer_.get()) == host::HttpState::kRunning;
    const bool isLate = millisecondsSince(farewellStart_) > kLongest;
    // Destroys this object, so nothing may follow it here.
    if (!isUnderWay || isLate || host::httpStatus(transfer_.get())) stream_.source_.reset();
}

std::string UrlLoad::HttpSource::problem() const {
    // The order must be that of HttpFailure, whose value is the index.
    constexpr const char* kFailures[] = {
        "",  // by HttpFailure
        ": there is no server of this name",
        ": the server refuses the connection",
        ": the server does not answer",
        ": the server cannot show that it is the one it claims to be",
        ": the connection has broken off",
        ": there is no network connection",
        ": the proxy that is set cannot be reached",
        ": the proxy wants a user name and a password, or others than those that are set",
        ": the proxy refuses to connect to the server"};
    constexpr int kProxyWantsLogin = 407;
    const int status = stream_.target().statusCode;
    if (status == kProxyWantsLogin) return kFailures[size_t(host::HttpFailure::kProxyWantsLogin)];
    if (status == 404 || status == 410) return ": the server has no such file";
    if (status == 401 || status == 403) return ": the server does not give it to everybody";
    if (status >= 400) return ": the server reports its error " + std::to_string(status);
    return kFailures[size_t(host::httpFailure(transfer_.get()))];
}
