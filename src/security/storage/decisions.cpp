/*
 * Decides what a movie may do with devices, storage, other sites and local files. Each decision
 * first looks at what is settled by the administrator, the store or an earlier answer, and only
 * then queues a request for the panel. A request describes itself to the panel and later passes
 * the answer on: to the state of the devices, to the waiting flush of an object or to a domain
 * record. The answer about devices belongs to the site of the root movie, whichever movie asks.
 */
#include <algorithm>
#include <array>
#include <utility>

#include "foundation/platform_path.h"
#include "foundation/player_globals.h"
#include "foundation/strings/byte_text.h"
#include "media/sound/mixer/media_state.h"
#include "security/scoped_context.h"
#include "security/storage/storage_state.h"
#include "vm1/ork1_machine.h"

// What the user's settings, the administrator's and the answers in the panel allow.

namespace {

// --- Questions

class DevicesRequest final : public PanelRequest {
  public:
    DevicesRequest(Player& player, SecurityContext& context)
        : PanelRequest(player, context, Topic::kDevices) {}

    void describe(Ork1Object&) override {
        StorageState::of(player).settings.store.put("panel",
                                                    Ork1Atom::smallInteger(SettingsManager::kPrivacy));
    }

    // The panel has stored what the user has said. Without it, other windows keep what he has said there.
    bool answer(Ork1Atom value) override {
        StorageState::of(player).settings.decideDevices(!isRefusal(value));
        return true;
    }

    // Only a value that converts to 1 allows: 0 or 2 refuses.
    bool isRefusal(Ork1Atom value) override { return player.ork1->toInt32(value) != 1; }

    // A remembered refusal makes the question needless, but a remembered permission alone does
    // not: that counts only once the devices are allowed in this player.
    bool isSettled() override {
        const SettingsStore::Site site = StorageState::of(player).settings.store.site(*context);
        return StorageState::of(player).settings.areDevicesAllowed() ||
               (site.remembersDevices && !site.allowsDevices);
    }
};

class StorageRequestPanel final : public PanelRequest {
  public:
    StorageRequestPanel(Player& player, SecurityContext& context, int64_t objectBytes, uint32_t objectId)
        : PanelRequest(player, context, Topic::kStorage), objectId_(objectId) {
        need(objectBytes);
    }

    bool isFor(uint32_t objectId) const { return objectId_ == objectId; }
    int64_t objectBytes() const { return objectBytes_; }
    // The size only grows: after 3000, a call with 2000 leaves it at 3000. The total for the site
    // is counted anew each time.
    void need(int64_t objectBytes) {
        objectBytes_ = std::max(objectBytes_, objectBytes);
        countOthers();
    }

    void describe(Ork1Object& input) override {
        constexpr int64_t kKilobyte = 1024;
        countOthers();
        const int64_t used = StorageState::of(player).objects.bytesUsed(storageSites(*context));
        StorageState::of(player).settings.store.put("panel",
                                                    Ork1Atom::smallInteger(SettingsManager::kStorage));
        // Both figures are rounded up to whole kilobytes: 1024 bytes give 1 and 1025 give 2, so
        // the panel does not show less than is needed.
        input.setNumberMemberByName("kcurrent", double((used + kKilobyte - 1) / kKilobyte));
        input.setNumberMemberByName("krequest", double((neededBytes_ + kKilobyte - 1) / kKilobyte));
    }

    // The panel has stored the limit that the user wants.
    bool answer(Ork1Atom) override {
        // The answer's value is not looked at. The flush is finished with the bytes that are
        // needed, whether or not the user has granted them.
        StorageState::of(player).objects.finishFlush(objectId_, neededBytes_);
        return true;
    }

    // Judged by the limit that holds now, not by the answer, so the panel must have stored the new
    // limit before this is asked. A limit of exactly the needed size is enough.
    bool isRefusal(Ork1Atom) override {
        const StorageLimit limit = StorageState::of(player).settings.storageLimit(*context);
        return !limit.isUnlimited() && limit.bytes < neededBytes_;
    }

    // No answer would help against the administrator's limit.
    bool isSettled() override {
        countOthers();
        const StorageLimit most = administratorsLimit(*player.globals);
        // A question is worth asking only if the present limit is too small, is not final, the
        // administrator's limit leaves room, and the topic may be raised. With an administrator's
        // limit of 1024000 bytes and a need of 1100000, the third test fails and nobody is asked.
        const bool needsAnswer = isRefusal({}) &&
                                 !StorageState::of(player).settings.storageLimit(*context).isFinal &&
                                 (most.isUnlimited() || neededBytes_ <= most.bytes) &&
                                 StorageState::of(player).settings.mayAskAbout(topic, *context);
        // This test has an effect: when no question is needed, it finishes the flush itself,
        // because no answer from the panel will come to do so.
        if (!needsAnswer) answer({});
        return !needsAnswer;
    }

    static StorageLimit administratorsLimit(const PlayerGlobals& globals) {
        constexpr std::array<int64_t, 6> kBytes = {
            StorageLimit::kUnlimited, 0, 10240, 102400, 1024000, 10240000};
        // The setting is an index into the table of bytes: 3 gives 102400. The remainder keeps any
        // other value inside the table.
        return {kBytes[size_t(globals.config.localStorageLimit) % kBytes.size()]};
    }

  private:
    // The site's other objects may have been saved while this one waited for its question.
    void countOthers() {
        const std::span<SharedObject* const> objects = StorageState::of(player).objects.all();
        const auto object = std::ranges::find(objects, objectId_, &SharedObject::id);
        // Starts again from the object's own size, so that repeated counts do not add up. If the
        // object is gone by now, that size is all that remains.
        neededBytes_ = objectBytes_;
        if (object == objects.end()) return;
        const StoredFile& file = (*object)->file;
        neededBytes_ += storageUsed(*player.globals, file.siteFolders, file.existing);
    }

    // The largest size that was asked for this object.
    int64_t objectBytes_ = 0;
    int64_t neededBytes_ = 0;  // of the whole site
    const uint32_t objectId_;
};

class DomainRequest final : public PanelRequest {
  public:
    DomainRequest(Player& player, SecurityContext& context, const char* source, const char* target)
        : PanelRequest(player, context, Topic::kDomains),
          record_(context.domainRecord()),
          source_(source),
          target_(target) {}

    void describe(Ork1Object& input) override {
        input.setStringMemberByName("domain", source_.c_str());
        input.setStringMemberByName("accessorDomain", siteNamesForPanel(source_).c_str());
        input.setStringMemberByName("providerDomain", siteNamesForPanel(target_).c_str());
    }

    bool answer(Ork1Atom value) override {
        const Choice choice = choiceOf(value);
        // With "always", both settings are stored, and askLegacyDomainMatch() answers from them
        // next time without a question. The record is decided in either case.
        if (choice.isForAlways) {
            StorageState::of(player).settings.store.put("crossdomainAlways", Ork1Atom::boolean(true));
            StorageState::of(player).settings.store.put("crossdomainAllow", Ork1Atom::boolean(choice.allows));
        }
        record_->decide(choice.allows);
        return true;
    }

    bool isRefusal(Ork1Atom value) override { return !choiceOf(value).allows; }

  private:
    struct Choice {
        bool allows, isForAlways;
    };

    Choice choiceOf(Ork1Atom value) const {
        // "always_allow" gives permission for good, "allow" only for this record, and any other
        // word refuses. The prefix matches in any case, but the rest must be exactly "allow". A
        // value that is no text refuses too; the test for it keeps a string from being built from
        // null.
        const OwnedText text = value.isText() ? player.ork1->toCString(value) : nullptr;
        const char* const always = matchPrefixNoCase(text.get(), "always_");
        return {text && std::string(always ? always : text.get()) == "allow", always != nullptr};
    }

    const Member<DomainRecord> record_;
    // Copies, because the answer can come long after the caller's strings are gone.
    const std::string source_, target_;
};

}  // namespace

// --- Camera and microphone

void SettingsManager::recallDevices() {
    SecurityContext* const root = player_.securityContextOfRoot();
    // Fills in only what is undecided, so a stored answer does not override one given in this
    // player or a question that is still open.
    if (!root || devices_ != Devices::kUndecided) return;
    const SettingsStore::Site site = store.site(*root);
    if (site.remembersDevices) devices_ = site.allowsDevices ? Devices::kAllowed : Devices::kDenied;
}

bool SettingsManager::isMuted(SecurityContext* asker, bool mayAsk) {
    SecurityContext* const root = player_.securityContextOfRoot();
    if (!asker || !root) return true;
    const PlayerGlobals& globals = *player_.globals;
    // Stands before the test for trust: the administrator's ban holds for trusted movies as well,
    // unless their host is excepted.
    if (globals.config.avHardwareDisable && !globals.isAVHardwareEnabledDomain(asker->url().host.text()))
        return true;
    if (asker->isTrusted()) return false;
    const ScopedSecurityWarnings quiet(player_, false);
    // The permission is the root movie's, so only a movie with access to the root may share in it.
    if (!asker->canAccess(root)) return true;
    recallDevices();
    // `mayAsk` is tested before mayAskAbout(), so a mere query does not reach that call. The state
    // becomes kAsking before the request is added; later calls then add no second one, and they
    // report muted until the answer comes.
    if (devices_ == Devices::kUndecided && mayAsk && mayAskAbout(PanelRequest::Topic::kDevices, *root)) {
        devices_ = Devices::kAsking;
        add(std::make_unique<DevicesRequest>(player_, *root), false);
    }
    return devices_ != Devices::kAllowed;
}

void SettingsManager::decideDevices(bool allows) {
    // The new state must stand before the lists are told, since they may ask for it in response.
    devices_ = allows ? Devices::kAllowed : Devices::kDenied;
    MediaState::of(player_).cameras.privacyChanged();
    MediaState::of(player_).microphones.privacyChanged();
}

// "Deny" in one window of a site holds in all of them.
void SettingsManager::followOtherWindows() {
    SecurityContext* const root = player_.securityContextOfRoot();
    if (!root || !areDevicesAllowed()) return;
    const bool allows = store.site(*root).allowsDevices;
    // Only a change from allowed to not allowed counts. Where the site's store never held a
    // permission, one given for this player alone stays in force.
    if (std::exchange(didSiteAllow_, allows) && !allows) decideDevices(false);
}

bool SettingsManager::askAboutDevicesAgain(SecurityContext& asker) {
    SecurityContext* const root = player_.securityContextOfRoot();
    // Whether a question may be asked is tested before the refusal is dropped; otherwise the
    // refusal would be lost for nothing.
    if (devices_ != Devices::kDenied || !root || !mayAskAbout(PanelRequest::Topic::kDevices, *root))
        return false;
    devices_ = Devices::kUndecided;
    isMuted(&asker, true);
    // isMuted() first recalls the site's stored answer. If that is a refusal, the state is kDenied
    // again and no question was added, hence the test.
    return devices_ == Devices::kAsking;
}

// --- Storage

StorageLimit SettingsManager::storageLimit(SecurityContext& context) {
    const StorageLimit most = StorageRequestPanel::administratorsLimit(*player_.globals);
    // For a trusted context the user's limit for the site is not consulted.
    if (context.isTrusted()) return most.bytes ? most : StorageLimit{StorageLimit::kUnlimited};
    const StorageLimit wanted = store.site(context).limit;
    // The smaller of the two, with unlimited as the largest: 102400 from the administrator and
    // 10240 from the user give 10240, while an unlimited wish gives 102400.
    return most.isUnlimited() || (!wanted.isUnlimited() && most.bytes > wanted.bytes) ? wanted : most;
}

// One question for each object is enough, however often it is saved until the user answers.
void SettingsManager::requestStorage(SecurityContext& context, int64_t objectBytes, uint32_t objectId) {
    mayAskAbout(PanelRequest::Topic::kStorage, context);  // when the question is due, its click is over
    for (const auto& each : requests_) {
        auto* const request = dynamic_cast<StorageRequestPanel*>(each.get());
        if (!request || !request->isFor(objectId)) continue;
        // A waiting request grows to the new size, but the one on show keeps the figures that the
        // user is reading. If 5000 bytes are on show and 8000 are needed now, a second request is
        // added below.
        if (request != shown_) request->need(objectBytes);
        if (request->objectBytes() >= objectBytes) return;
    }
    add(std::make_unique<StorageRequestPanel>(player_, context, objectBytes, objectId), false);
}

// --- Other sites and local movies

void SettingsManager::askLegacyDomainMatch(SecurityContext& context, const char* source, const char* target) {
    if (store.isOn("crossdomainAlways"))
        return context.domainRecord()->decide(store.isOn("crossdomainAllow"));
    if (!mayAskAbout(PanelRequest::Topic::kDomains, context)) return context.domainRecord()->decide(false);
    add(std::make_unique<DomainRequest>(player_, context, source, target), false);
}

const std::vector<std::string>& SettingsManager::trustedPaths() {
    if (trustedPaths_) return *trustedPaths_;
    // Set before reading, so that an empty list is kept as well and the store is read only once.
    trustedPaths_.emplace();
    const Ork1Atom paths = store.get("trustedPaths");
    for (uint32_t i = 0; paths.isObject() && i < paths.object()->count; ++i) {
        const Ork1Property& record = paths.object()->records[i];
        PlatformPath path;
        // The paths are the names of the members, written as file URLs; names that do not convert
        // are passed over.
        if (!record.isEmpty() && !(record.attributes() & kDontEnumerate) &&
            Url::fileUrlToPath(record.name()->utf8(), path)) {
            trustedPaths_->push_back(path.utf8());
        }
    }
    return *trustedPaths_;
}

bool SettingsManager::isTrustedPath(const char* url) {
    PlatformPath path;
    if (!Url::fileUrlToPath(url, path)) return false;
    const std::string file = path.utf8();
    return std::ranges::any_of(trustedPaths(), [&](const std::string& trusted) {
        // The slash keeps a trusted folder from covering its neighbours: "/home/a" covers
        // "/home/a/x" but not "/home/ab". The index is valid because the file's path is longer
        // than the trusted one here.
        return file == trusted || (file.starts_with(trusted) && file[trusted.size()] == '/');
    });
}
