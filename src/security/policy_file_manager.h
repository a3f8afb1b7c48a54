#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "security/load_request.h"
#include "security/policy_file.h"

class LoadTarget;

// Finds, loads and keeps the policy files of one player, and decides the requests that go to other sites.
//
// A host's master file is "/crossdomain.xml", for sockets what its port 843 sends; movies may name more.
// Files are loaded from the play step. A request waits at one file at a time and is checked again when that
// has ended. Answers run scripts, which may bring new requests: so lists are taken off before they are
// walked, and whoever works on a file holds a share of it.
class PolicyFileManager {
  public:
    explicit PolicyFileManager(Player& player) : player_(player) {}

    // --- policy_file_manager.cpp
    void addPolicyFileUrl(const char* url, SecurityContext& context);
    void checkRequest(std::unique_ptr<LoadRequest> request);
    void serviceAll();  // once a frame
    void clear();       // waiting requests go without an answer

    int32_t masterSocketPort = 843;
    std::map<std::string, MetaPolicy> httpMetaPolicies;  // by the address of a server's master file

  private:
    using File = std::shared_ptr<PolicyFile>;
    using Request = std::unique_ptr<LoadRequest>;
    class HttpLoad;
    class SocketLoad;

    File add(DomainRecord& record, const std::string& url, bool named);
    File findByUrl(const std::string& url) const;
    void forgetOtherPlaces(const LoadRequest& request, const DomainRecord& record, const UrlParts& target);
    void decide(Request request, DomainRecord& record, const UrlParts& target);
    void refuse(Request request, const UrlParts& target, bool byLoadedFile);
    void checkWaiting(File file);

    // --- policy_http.cpp
    void startHttpLoad(const File& file);
    void onHttpPolicyLoaded(const File& file, const LoadTarget& load,
                            const std::string* body);  // null: failed
    void acceptWithoutHeaders(PolicyFile& file);
    PolicyFile::State judgeResponse(PolicyFile& file, const LoadTarget& load, const std::string& body);
    void finishPolicyFile(const File& file);

    // --- policy_socket.cpp
    File addSocketFile(DomainRecord& record, const std::string& host, int32_t port, const IpAddress& address,
                       bool named);
    File findSocketFile(const std::string& host, int32_t port, const IpAddress& address) const;
    File prepareSocketFiles(LoadRequest& request, DomainRecord& record, const std::string& host, bool first);
    std::shared_ptr<const HostLookup> lookUp(const PolicyFile& file) const;
    void serviceSocketFile(const File& file);
    void socketConnected(PolicyFile& file, const IpAddress& address);
    void socketPolicyDone(const File& file, const std::string* reply, Message error);

    Player& player_;
    std::vector<File> policies_;              // newest first
    std::vector<UrlParts> socketPolicyUrls_;  // that movies have named, one for a host
    bool hasWarnedOfHeaders_ = false;         // that a reply lacked
};

// The form in which policy files and their requests are compared: no user, default port or fragment, the host
// in lower case, no dot segments. False: it is no URL.
bool splitPolicyUrl(const char* url, UrlParts& parts);
std::string masterPolicyUrl(UrlParts url);
std::string policyDirectoryOf(const std::string& url);  // what a file covers begins so
