#include <algorithm>
#include <utility>

#include "foundation/clock.h"
#include "foundation/player_globals.h"
#include "net/io/host_lookup.h"
#include "net/io/socket_base.h"
#include "player/core/messages.h"
#include "security/policy_file_manager.h"

// Policy files that a server sends over a socket. They hold for the address that they came from, since a name
// may lead to another machine the next time.

class PolicyFileManager::SocketLoad final : public SocketBase {
  public:
    SocketLoad(PolicyFileManager& manager, const File& file)
        : SocketBase(manager.player_), manager_(manager), file_(file) {}

    void end(const std::string* reply, Message error = Message::kNone) {
        const File file = std::exchange(file_, {}).lock();
        close(true);
        shutdown();  // the question needs no farewell
        if (file) manager_.socketPolicyDone(file, reply, error);
    }

  private:
    void onConnect(bool failed) override {
        static constexpr uint8_t kRequest[] = "<policy-file-request/>";  // with its 0
        const File file = file_.lock();
        if (failed || !file) return end(nullptr);
        file->isFromThisMachine = address().isLoopback() || address().isLinkLocal() || isPeerThisMachine();
        manager_.socketConnected(*file, address());
        if (file->state == PolicyFile::kSuperseded) return end(nullptr);
        send(kRequest);
    }
    void onData(std::span<const uint8_t> bytes) override {
        constexpr size_t kLongest = 20480;
        const bool first = reply_.empty();
        reply_.append(bytes.begin(), bytes.end());
        if (reply_.size() > kLongest) return end(nullptr, Message::kPolicyReplyTooLong);
        if (first && !PolicyFile::looksLikePolicy(reply_.c_str()))
            return end(nullptr, Message::kPolicyInvalidDocument);
        if (reply_.find('\0') != reply_.npos) end(&reply_);
    }
    void onClose() override { end(nullptr); }

    PolicyFileManager& manager_;
    std::weak_ptr<PolicyFile> file_;
    std::string reply_;
};

PolicyFileManager::File PolicyFileManager::addSocketFile(DomainRecord& record, const std::string& host,
                                                         int32_t port, const IpAddress& address, bool named) {
    File file = add(record, "xmlsocket://" + host + ':' + std::to_string(port), named);
    file->host = host;
    file->port = port;
    file->address = address;
    file->isMaster = port == masterSocketPort;
    return file;
}

PolicyFileManager::File PolicyFileManager::findSocketFile(const std::string& host, int32_t port,
                                                          const IpAddress& address) const {
    for (const File& file : policies_) {
        if (file->port != port || file->host != host || file->state == PolicyFile::kSuperseded) continue;
        if (file->address.kind == IpAddress::kNone || file->address == address) return file;
    }
    return nullptr;
}

// The master file comes first; once it has ended, those that movies have named. Gives the master file.
PolicyFileManager::File PolicyFileManager::prepareSocketFiles(LoadRequest& request, DomainRecord& record,
                                                              const std::string& host, bool first) {
    IpAddress& address = request.targetAddress;
    if (address.kind == IpAddress::kNone && !request.looksUpAgain) {
        address = record.peerAddress;
        request.usesKnownAddress = address.kind != IpAddress::kNone;
    } else if (first) {
        std::erase_if(policies_, [&](const File& file) {
            return file->host == host && file->address.kind == IpAddress::kNone &&
                   file->state == PolicyFile::kFailed;
        });
    }
    const auto named = std::ranges::find(socketPolicyUrls_, host, &UrlParts::host);
    const int32_t namedPort = named == socketPolicyUrls_.end() ? 0 : named->port;
    File master = findSocketFile(host, masterSocketPort, address);
    if (!master)
        master = addSocketFile(record, host, masterSocketPort, address, namedPort == masterSocketPort);
    if (master->isPending() || !namedPort || findSocketFile(host, namedPort, address)) return master;

    const File file = addSocketFile(record, host, namedPort, address, true);
    if (record.socketMetaPolicy.value != MetaPolicy::kAll) {
        file->state = PolicyFile::kRefused;
        file->log(Player::kError, Message::kPolicyNotPermitted,
                  metaPolicyName(record.socketMetaPolicy.value));
    }
    return master;
}

// Where a host sends no master file, its others are asked for at the same addresses: a second look-up may
// take as long again, and lead to another machine.
std::shared_ptr<const HostLookup> PolicyFileManager::lookUp(const PolicyFile& file) const {
    if (file.address.kind != IpAddress::kNone) return HostLookup::start(file.address.toString(), file.port);
    const File master = findSocketFile(file.host, masterSocketPort, file.address);
    const bool isKnown = master && master->lookup && (!master->lookup->hasEnded() || master->lookup->first());
    return isKnown ? master->lookup : HostLookup::start(file.host, file.port);
}

void PolicyFileManager::serviceSocketFile(const File& file) {
    constexpr int kMostLoads = 16;       // so many that silent servers keep no other waiting
    constexpr int32_t kPatience = 2999;  // milliseconds, with files that no movie has named
    if (file->state == PolicyFile::kNew) {
        if (std::ranges::count_if(policies_, [](const File& each) { return each->connection; }) >= kMostLoads)
            return;
        auto* socket = new SocketLoad(*this, file);
        file->state = PolicyFile::kLoading;
        file->connection = socket->id;
        file->since = Moment::now();
        file->lookup = lookUp(*file);
        socket->connect(file->lookup, file->port);
    } else if (file->state == PolicyFile::kLoading) {
        // The server's time begins when its address is known.
        if (!file->lookup->hasEnded()) file->since = Moment::now();
        if (file->fromLoadPolicyFile || millisecondsSince(file->since) <= kPatience) return;
        file->log(Player::kWarning, Message::kPolicyTimedOut);
        if (RegisteredStream* socket = player_.globals->streams.find(file->connection)) socket->abandon();
    } else if (file->state == PolicyFile::kArrived) {
        file->state = PolicyFile::kAccepted;
        checkWaiting(file);
    }
}

void PolicyFileManager::socketConnected(PolicyFile& file, const IpAddress& address) {
    if (file.address.kind != IpAddress::kNone) return;
    for (const Request& request : file.waitingRequests) request->targetAddress = address;
    if (file.record.peerAddress != address) {
        file.record.peerAddress = address;
        file.record.socketMetaPolicy = {};
    }
    const bool isKnown = std::ranges::any_of(policies_, [&](const File& other) {
        return other->host == file.host && other->port == file.port && other->address == address;
    });
    file.address = address;
    if (isKnown) file.state = PolicyFile::kSuperseded;
}

void PolicyFileManager::socketPolicyDone(const File& file, const std::string* reply, Message error) {
    file->connection = 0;
    if (file->state == PolicyFile::kSuperseded) return checkWaiting(file);
    const bool isValid = reply && file->parse(reply->c_str());
    MetaPolicy& policy = file->metaPolicy();
    if (policy.value == MetaPolicy::kUnset) policy = {MetaPolicy::kAll, MetaPolicy::kByDefault};

    file->state = PolicyFile::kRefused;
    if (reply && file->isMaster && policy.value == MetaPolicy::kNoFile) {
        if (file->hasGrants()) file->log(Player::kError, Message::kPolicyGrantsOfNoFile);
    } else if (isValid) {
        file->state = PolicyFile::kArrived;
        return file->log(Player::kInformation, Message::kPolicyFileCounts);
    } else if (error == Message::kPolicyReplyTooLong) {
        file->log(Player::kError, Message::kPolicyReplyTooLong);
    } else if (reply || error != Message::kNone) {
        file->log(file->fromLoadPolicyFile ? Player::kError : Player::kWarning,
                  Message::kPolicyInvalidDocument);
    } else {
        file->state = PolicyFile::kFailed;
        file->since = Moment::now();
        if (file->fromLoadPolicyFile) file->log(Player::kError, Message::kPolicyLoadFailed);
    }
    checkWaiting(file);
}
