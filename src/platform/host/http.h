#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

// Transfers by http, https and ftp. Nothing blocks, and nothing happens but in `pollHttp`. A transfer stays
// on the thread that started it; those of one thread share their connections, of which a server gets a few at
// a time, and the others wait in their order. What changes something at the server, as a post does, is sent
// once. Redirects are the caller's matter: it must check where they lead.
namespace host {

// A body that is read as it goes out, from a file for example.
class HttpBody {
  public:
    virtual ~HttpBody() = default;
    virtual int64_t size() const = 0;
    virtual int read(int64_t at, void* buffer, int size) = 0;  // how many; 0: not yet, -1 ends the transfer
};

struct HttpRequest {
    std::string url;
    std::vector<std::string> headers;  // "Name: value"
    bool post = false;
    std::string body;
    HttpBody* longBody = nullptr;  // in its place; must live until `closeHttp`
    // Gets the server's address, which only a proxy may know, before anything is sent. False ends the
    // transfer.
    std::function<bool(const std::string& address)> mayReach = nullptr;
};

// A body that is cut short has failed. So has a transfer whose server is gone; one that is there may be
// silent for some minutes.
enum class HttpState { kRunning, kEnded, kFailed };

enum class HttpFailure {
    kNone,
    kUnknownHost,
    kRefused,
    kSilent,
    kUntrusted,
    kBroken,
    kOffline,          // this machine is in no network
    kNoProxy,          // it cannot be reached
    kProxyWantsLogin,  // for plain http it is the status 407 instead
    kProxyRefuses,
};

struct HttpTransfer;

HttpTransfer* startHttp(const HttpRequest& request);  // null: it cannot be asked for
void closeHttp(HttpTransfer* transfer);               // at any time

// Moves the transfers of this thread on. Bytes may still wait to be read when it has ended.
HttpState pollHttp(HttpTransfer* transfer);

HttpFailure httpFailure(HttpTransfer* transfer);  // why it has failed

// 0 and empty until the response's header is complete; ftp has the status 200 and no fields.
int httpStatus(HttpTransfer* transfer);
std::string httpHeaders(HttpTransfer* transfer);  // the status line and the fields, one a line

// Bytes of the body that are there now. When 64 KiB lie unread, the sender waits.
int readHttp(HttpTransfer* transfer, void* buffer, int size);

// Of the request's body: what has been handed to this system, and what the server's has got.
int64_t httpBytesSent(HttpTransfer* transfer);
int64_t httpBytesDelivered(HttpTransfer* transfer);

}  // namespace host
