#include "security/security_manager.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "foundation/host_name.h"
#include "foundation/player_globals.h"
#include "player/calls/ork1.h"
#include "player/core/lifetime.h"
#include "player/core/messages.h"
#include "player/core/permissions.h"
#include "player/core/player.h"
#include "security/load_request.h"
#include "security/settings.h"

using enum DomainRecord::SandboxType;

namespace {

constexpr int32_t kUnknownVersion = 5;

Url urlOf(const std::string& text) {
    Url url;
    url.set(text.c_str());
    return url;
}

// Where the host of "scheme://host/" begins, and where the text behind its "/" does. False: it has no such
// form.
bool findHost(const std::string& url, size_t& host, size_t& path) {
    const size_t colon =
        url.find_first_not_of("abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789");
    if (colon == 0 || colon == url.npos || url[colon] != ':') return false;
    host = url.find_first_not_of('/', colon + 1);
    path = url.find('/', host);
    return path++ != url.npos;
}

}  // namespace

SecurityManager::~SecurityManager() {
    for (SecurityContext* context : contexts_) context->manager = nullptr;
    for (DomainRecord* record : records_) {
        record->manager = nullptr;
        record->pendingRequests.clear();
    }
}

// --- Sandboxes and domains

bool SecurityManager::isUrlTrusted(const char* url) {
    PlayerGlobals& globals = *player.globals;
    return globals.trustLevelOfUrl(url) == Configuration::kAllow ||
           (globals.config.allowUserLocalTrust && !player.lifetime.closing && isTrustedPath(player, url));
}

DomainRecord::SandboxType SecurityManager::sandboxTypeForUrl(const Url& url, int32_t version,
                                                             Requested requested) {
    const bool enforced = player.globals->getOptionFlags().lock();
    if (url.scheme != Url::kLocal) return kRemote;
    if (!enforced || isUrlTrusted(url.text.text())) return kLocalTrusted;
    if (requested == kNetworkSandbox) return kLocalWithNetwork;
    // Only the administrator lets all local movies that are older than the sandboxes do everything.
    const bool isOldAndFree =
        version <= 7 && player.globals->config.localFileLegacyAction == Configuration::kAllow;
    return isOldAndFree ? kLocalTrusted : kLocalWithFile;
}

DomainRecord* SecurityManager::findOrCreateDomainRecord(const Url& url, DomainRecord::SandboxType type,
                                                        bool exact) {
    for (DomainRecord* record : records_) {
        if (record->sandboxType != type || record->exact != exact || !record->matchesUrl(url)) continue;
        if (!exact || record->secure == isHttps(url.text.text())) return record;
    }
    return addRecord(url, type, exact);
}

DomainRecord* SecurityManager::addRecord(const Url& url, DomainRecord::SandboxType type, bool exact) {
    auto* record = gcNew<DomainRecord>(player.gc, 0, this, url, type, exact);
    if (record) records_.push_back(record);
    return record;
}

DomainRecord* SecurityManager::domainRecordForHost(const char* hostOrUrl) {
    CharBuffer text = CharBuffer::fromCString(hostOrUrl);
    normalizeAllowedDomain(text);
    const Url url = urlOf(text.text());
    if (url.host.isEmpty() || (url.scheme != Url::kWeb && url.scheme != Url::kFtp)) return nullptr;
    return findOrCreateDomainRecord(url, kRemote, true);
}

// --- The registry of contexts

SecurityContext* SecurityManager::find(const Url& url, bool skipData) const {
    for (SecurityContext* context : contexts_) {
        if (context->isClone || context->isForSeveral() || context->isTrusted()) continue;
        if (skipData && context->dataOnly) continue;
        if (context->url_.text.equalsBuffer(url.text)) return context;
    }
    return nullptr;
}

SecurityContext* SecurityManager::add(const Url& url, int32_t version, bool usesOrk2, DomainRecord* exact,
                                      DomainRecord* legacy) {
    auto* context = exact ? gcNew<SecurityContext>(player.gc, 0, this, url, version, usesOrk2) : nullptr;
    if (!context) return nullptr;
    context->setRecords(exact, legacy);
    contexts_.push_back(context);
    return context;
}

SecurityContext* SecurityManager::create(const Url& url, int32_t version, bool usesOrk2,
                                         Requested requested) {
    const DomainRecord::SandboxType type = sandboxTypeForUrl(url, version, requested);
    DomainRecord* exact = findOrCreateDomainRecord(url, type, true);
    DomainRecord* legacy = version < 7 ? findOrCreateDomainRecord(url, type, false) : nullptr;
    return add(url, version, usesOrk2, exact, legacy);
}

// While all code is of one domain no access can be refused, and the script machine need not ask.
void SecurityManager::noteScripts(const SecurityContext& context) {
    forgetLatestWork();
    if (!context.isClone) {
        for (DomainRecord* site : {context.exactRecord.get(), context.legacyRecord.get()})
            if (site) site->hasSentCode = true;
    }
    if (!firstScriptDomain_) firstScriptDomain_ = context.exactRecord;
    if (context.exactRecord == firstScriptDomain_) return;
    ork1_calls::domainsDiffer(player, true);
    areSitesMixed_ |= !context.isTrusted();
}

SecurityContext* SecurityManager::builtinContext() {
    if (builtin_) return builtin_;
    const Url url = urlOf(player.globals->internalUrlPrefix);
    const auto known = std::ranges::find_if(records_, &DomainRecord::trusted);
    DomainRecord* record = known == records_.end() ? addRecord(url, kRemote, true) : *known;
    if (record) record->trusted = true;
    return builtin_ = add(url, 7, false, record, nullptr);
}

SecurityContext* SecurityManager::contextForOwnMovie() {
    SecurityContext* const context = builtinContext();
    if (context) noteScripts(*context);
    return context;
}

SecurityContext* SecurityManager::contextForMovie(const Url& url, int32_t version, bool usesOrk2,
                                                  Requested requested) {
    SecurityContext* context = find(url, true);
    if (!context) {
        context = create(url, version, usesOrk2, requested);
    } else {
        const DomainRecord::SandboxType other =
            requested == kFileSandbox ? kLocalWithNetwork : kLocalWithFile;
        if (context->version != version || context->usesOrk2 != usesOrk2 || context->sandboxType() == other) {
            return nullptr;
        }
    }
    if (context) noteScripts(*context);
    return context;
}

SecurityContext* SecurityManager::contextForData(const Url& url, int32_t version) {
    if (SecurityContext* known = find(url, false)) return known;
    SecurityContext* context = create(url, version ? version : kUnknownVersion, false, kFileSandbox);
    if (context) context->dataOnly = true;
    return context;
}

SecurityContext* SecurityManager::contextForImportedMovie(SecurityContext& loader, const Url& url,
                                                          bool dataOnly) {
    constexpr size_t kShortestScheme = 5;  // with its colon and slashes
    const std::string own = loader.url_.text.text(), imported = url.text.text();
    size_t ownHost, ownPath, host, path;
    if (!findHost(own, ownHost, ownPath) || ownPath < kShortestScheme) return nullptr;
    if (!findHost(imported, host, path) || host < kShortestScheme) return nullptr;
    const Url madeUp = urlOf(own.substr(0, ownPath) + "[[IMPORT]]/" + imported.substr(host));
    if (SecurityContext* known = find(madeUp, false)) return known;
    SecurityContext* context = add(madeUp, loader.version, true, loader.exactRecord, nullptr);
    if (!context) return nullptr;
    context->alternateUrl = url;
    context->dataOnly = dataOnly;
    return context;
}

SecurityContext* SecurityManager::contextForDynamicMovie(SecurityContext& loader, bool dataOnly,
                                                         bool usesOrk2) {
    const std::string madeUp =
        std::string(loader.url_.text.text()) + "/[[DYNAMIC]]/" + std::to_string(dynamicCounter_++);
    SecurityContext* context = add(urlOf(madeUp), loader.version, usesOrk2, loader.exactRecord, nullptr);
    if (!context) return nullptr;
    context->parent = &loader;
    context->dataOnly = dataOnly;
    return context;
}

SecurityContext* SecurityManager::cloneContext(SecurityContext& source) {
    SecurityContext* clone =
        add(source.url_, source.version, source.usesOrk2, source.exactRecord, source.legacyRecord);
    if (!clone) return nullptr;
    clone->isClone = true;
    clone->origin = &source;
    noteScripts(*clone);
    return clone;
}

void SecurityManager::unregisterContext(SecurityContext* context) {
    std::erase(contexts_, context);
    if (context == builtin_) builtin_ = nullptr;
    forgetLatestWork();
}

void SecurityManager::unregisterRecord(DomainRecord* record) {
    std::erase(records_, record);
}

DomainRecord* SecurityManager::domainWithGlobal(size_t index) const {
    for (DomainRecord* record : records_) {
        if (record->globalObject && index-- == 0) return record;
    }
    return nullptr;
}

void SecurityManager::forgetMovies() {
    for (SecurityContext* context : contexts_) context->manager = nullptr;
    contexts_.clear();
    sites.clear();
    builtin_ = nullptr;
    forgetLatestWork();
    firstScriptDomain_ = nullptr;
    areSitesMixed_ = false;
    ork1_calls::domainsDiffer(player, false);
    for (DomainRecord* record : records_) {
        record->hasSentCode = false;
        record->globalObject = nullptr;
        record->clipClasses = nullptr;
        record->securityDomainObject = nullptr;
        record->allowList.clear();
        record->legacyExactSettings = record->exact;
        record->legacyExactSettingsLocked = false;
        record->socketMetaPolicy = {};
        record->peerAddress = {};
        record->pendingRequests.clear();
    }
}

void SecurityManager::reportViolation(Message reason, const Url& accessor, const Url& target) {
    if (!player.permissions.reportSandboxViolations) return;
    player.logMessage(Player::kError, Message::kSandboxViolation);
    player.logMessage(Player::kError, reason, accessor.text.text(), target.text.text());
}
