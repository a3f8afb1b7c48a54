/*
 * Holds what a movie's context knows of itself: its address, the record that counts, how its
 * settings are kept and whom it lets in. Up to version 7, settings and named domains live in the
 * site's records, so its movies share them; later movies keep their own. Those paths read the
 * records, so setRecords() has to come first.
 */
#include "security/context.h"

#include <algorithm>
#include <cstring>

#include "foundation/host_name.h"
#include "security/security_manager.h"

SecurityContext::SecurityContext(SecurityManager* manager, const Url& url, int32_t version, bool usesOrk2)
    : manager(manager), version(version), usesOrk2(usesOrk2), url_(url), exactSettings_(version > 7) {
    origin = this;
}

SecurityContext::~SecurityContext() {
    if (manager) manager->unregisterContext(this);
}

const SecurityContext& SecurityContext::root() const {
    const SecurityContext* context = this;
    // A context for several takes the caller's side if its address is the caller's, otherwise the
    // owner's. From there the climb ends at the loader that was not itself made from bytes.
    if (isForSeveral() && url_.hasText())
        context = strcmp(caller->url_.text.text(), url_.text.text()) ? owner.get() : caller.get();
    while (context->parent) context = context->parent;
    return *context;
}

const Url& SecurityContext::rootUrl() const {
    return root().url_;
}

const Url& SecurityContext::url() const {
    const SecurityContext& context = root();
    return context.alternateUrl.hasText() ? context.alternateUrl : context.url_;
}

const char* SecurityContext::sandboxTypeName() const {
    // The sandbox type is the index, so the order must follow DomainRecord::SandboxType.
    constexpr const char* kNames[] = {"remote", "localWithFile", "localWithNetwork", "localTrusted"};
    return kNames[sandboxType()];
}

void SecurityContext::setRecords(DomainRecord* exact, DomainRecord* legacy) {
    exactRecord = exact;
    legacyRecord = legacy;
    record_ = usesExactDomain() || !legacy ? exact : legacy;
}

bool SecurityContext::asks(const DomainRecord& site) const {
    // The caller may itself be for several, so this goes down the whole chain of calls.
    return caller ? owner->asks(site) || caller->asks(site) : record_ == &site || exactRecord == &site;
}

bool SecurityContext::exactSettings() const {
    return version > 7 ? exactSettings_ : record_->legacyExactSettings;
}

void SecurityContext::setExactSettings(bool value) {
    // Once locked, a new value is dropped without a word.
    if (!isExactSettingsLocked()) (version > 7 ? exactSettings_ : record_->legacyExactSettings) = value;
}

bool SecurityContext::isExactSettingsLocked() const {
    return version > 7 ? exactSettingsLocked_ : record_->legacyExactSettingsLocked;
}

void SecurityContext::lockExactSettings() {
    (version > 7 ? exactSettingsLocked_ : record_->legacyExactSettingsLocked) = true;
}

CharBuffer SecurityContext::settingsDomain() {
    // Locks before it reads the setting, so that a movie cannot store under one domain and then
    // switch to the other. Trusted content locks nothing and never goes by the exact domain.
    if (!isTrusted()) lockExactSettings();
    CharBuffer domain;
    rootUrl().getDomain(domain, !isTrusted() && exactSettings());
    return domain;
}

void SecurityContext::allowDomain(const char* domain, bool insecure) {
    AllowListEntry entry;
    entry.insecure = insecure;
    entry.wildcard = std::strcmp(domain, "*") == 0;
    if (!entry.wildcard) {
        CharBuffer text = CharBuffer::fromCString(domain);
        normalizeAllowedDomain(text);
        Url parsed;
        parsed.set(text.text());
        entry.domain = DomainName::ofUrl(parsed);
    }
    if (manager) manager->forgetLatestWork();
    // Movies do this in every frame.
    auto add = [&](AllowList& list) {
        if (std::find(list.begin(), list.end(), entry) == list.end()) list.push_back(entry);
    };
    // A wildcard opens only this movie, whatever its version. A domain named by a version 7 movie
    // goes into the records and so opens the other old movies of its site too.
    if (entry.wildcard || version > 7) return add(allowList);
    add(exactRecord->allowList);
    if (legacyRecord) add(legacyRecord->allowList);
}
