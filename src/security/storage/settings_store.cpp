/*
 * Keeps the player's own settings in stored objects: one for all sites, and one for each site that
 * is asked about. Both kinds come from open(), which remembers them in open_ and lets a known one
 * look first whether its file was replaced. On the first use in this player, global() and ofSite()
 * fill in what has no value yet, and a new site takes part of its defaults from the global object.
 * get(), put() and site() work under the player's own rights, so it does not matter which movie's
 * code is running.
 */
#include "security/storage/settings_store.h"

#include <cassert>

#include "foundation/strings/byte_text.h"
#include "memory/script_thread.h"
#include "security/scoped_context.h"
#include "security/security_manager.h"
#include "security/storage/storage_state.h"
#include "vm1/builtins/net/shared_object.h"
#include "vm1/ork1_machine.h"

namespace {

constexpr const char *kFolder = "/support/vovadidevid/sys", *kGlobalName = "settings";
constexpr int32_t kNamesVersion = 8;  // whatever movie runs, the settings have one spelling

// Settings are the player's own, whichever movie makes it ask for them.
class PlayersOwn {
  public:
    explicit PlayersOwn(Player& player) : rights_(player, player.securityManager->builtinContext()) {}

  private:
    ExactRights rights_;
};

// A key without a record gives undefined, so callers treat "never stored" and "stored as
// undefined" alike.
Ork1Atom memberOf(Ork1Object& object, const char* key) {
    const Ork1Property* const record =
        object.findRecordCaseSensitive(object.player().ork1->makeName(key, kNamesVersion));
    return record ? record->value.get().plain() : Ork1Atom::undefined();
}

// A stored null counts as missing too, so setMissing() replaces it with the default.
bool isMissing(Ork1Atom value) {
    return value.isUndefined() || value.isNull();
}

void setMember(Ork1Object& object, const char* key, Ork1Atom value) {
    object.putMember(object.player().ork1->makeName(key, kNamesVersion), value);
}

}  // namespace

Ork1SharedObject& SettingsStore::open(const std::string& name) {
    assert(script_thread::isCurrent());
    // This adds an empty entry for a new name. So global() and ofSite() must ask open_ whether
    // they are first before they call open(), not after. The reference stays good while other
    // names are added, because a std::map does not move its entries.
    Ork1SharedObject*& settings = open_[name];
    if (settings) {
        settings->reloadIfReplaced();
        return *settings;
    }
    SecurityContext& own = *player_.securityManager->builtinContext();
    Ork1Object* const object = player_.ork1->newObject();
    settings = gcNew<Ork1SharedObject>(player_.gc, 0, *object, own);
    // The shared object does not keep its script object alive, and nothing else here holds it.
    // Without this entry the collector could take it while open_ still points to the record.
    kept_.add(object);
    StorageState::of(player_).objects.open(*settings, {.name = name, .localPath = kFolder});
    return *settings;
}

// Saves once after all defaults are in, and only if one was needed, so opening complete settings
// does not touch the file.
void SettingsStore::setMissing(Ork1SharedObject& settings, std::initializer_list<Default> defaults) {
    bool wasSet = false;
    for (const Default& each : defaults) {
        if (!isMissing(memberOf(settings.data(), each.key))) continue;
        setMember(settings.data(), each.key, each.value);
        wasSet = true;
    }
    if (wasSet) settings.flush(false);
}

// --- All sites

Ork1SharedObject& SettingsStore::global() {
    const bool isFirst = !open_.contains(kGlobalName);
    Ork1SharedObject& settings = open(kGlobalName);
    if (!isFirst) return settings;
    Ork1Machine& machine = *player_.ork1;
    const Ork1Atom off = Ork1Atom::boolean(false), on = Ork1Atom::boolean(true), empty = machine.text("");
    setMissing(settings, {{"gain", machine.integer(50)},
                          {"echosuppression", off},
                          {"defaultmicrophone", empty},
                          {"defaultcamera", empty},
                          {"defaultklimit", machine.integer(100)},
                          {"defaultalways", off},
                          {"crossdomainAllow", off},
                          {"crossdomainAlways", off},
                          {"secureCrossDomainCacheSize", machine.integer(-1)},
                          {"allowThirdPartyLSOAccess", on},
                          {"trustedPaths", Ork1Atom::rawObject(machine.newObject())},
                          {"safefullscreen", off},
                          {"debuggerLocalhost", on},
                          {"debuggerMachine", empty},
                          {"debuggerDontShow", on}});
    return settings;
}

// Goes through global() on each call, which picks up a file that another player has replaced. A
// key that was never set and has no default gives undefined.
Ork1Atom SettingsStore::get(const char* key) {
    const PlayersOwn rights(player_);
    return memberOf(global().data(), key);
}

bool SettingsStore::isOn(const char* key) {
    return player_.ork1->toBoolean(get(key));
}

int32_t SettingsStore::number(const char* key) {
    return player_.ork1->toInt32(get(key));
}

std::string SettingsStore::text(const char* key) {
    const OwnedText text = player_.ork1->toCString(get(key));
    return text ? text.get() : "";
}

void SettingsStore::put(const char* key, Ork1Atom value) {
    const PlayersOwn rights(player_);
    // Fetched before the change, so that the new value goes on top of what others have saved by
    // now.
    Ork1SharedObject& settings = global();
    setMember(settings.data(), key, value);
    settings.flush(false);
}

void SettingsStore::put(const char* key, const char* text) {
    put(key, player_.ork1->text(text, kNamesVersion));
}

// --- Single sites

// All movies on this computer are the site "local". A host of that name has its other spelling.
std::string SettingsStore::nameOf(SecurityContext& context) {
    const std::string name = context.settingsDomain().text();
    const bool isHost = context.rootUrl().scheme != Url::kLocal;
    // A host called "Local" becomes "Local.", which names the same host in DNS but cannot collide
    // with the settings of local movies.
    return isHost && equalsNoCase(name.c_str(), "local") ? name + "." : name;
}

Ork1SharedObject& SettingsStore::ofSite(SecurityContext& context) {
    const std::string site = nameOf(context), name = site + "/" + kGlobalName;
    const bool isFirst = !open_.contains(name);
    Ork1SharedObject& settings = open(name);
    if (!isFirst) return settings;
    // The defaults are copied when the site is first seen. A later change of "defaultklimit"
    // therefore does not reach a site that already has its "klimit".
    setMissing(settings, {{"allow", Ork1Atom::boolean(false)},
                          {"always", get("defaultalways")},
                          {"klimit", get("defaultklimit")}});

    // The panel lists the sites.
    Ork1SharedObject& all = global();
    Ork1Atom sites = memberOf(all.data(), "domains");
    if (!sites.isObject()) {
        sites = Ork1Atom::rawObject(player_.ork1->newObject());
        setMember(all.data(), "domains", sites);
    }
    // A site that is already listed keeps its value, and the global file is written only for a new
    // one.
    if (isMissing(memberOf(*sites.object(), site.c_str()))) {
        setMember(*sites.object(), site.c_str(), Ork1Atom::boolean(true));
        all.flush(false);
    }
    return settings;
}

bool SettingsStore::isGenuine(SecurityContext& context) {
    const Url& movie = context.rootUrl();
    return movie.scheme == Url::kLocal || isHttps(movie.text.text());
}

SettingsStore::Site SettingsStore::site(SecurityContext& context) {
    const PlayersOwn rights(player_);
    Ork1Machine& machine = *player_.ork1;
    Ork1Object& settings = ofSite(context).data();
    // In 64 bits, because the largest 32-bit number of kilobytes would overflow when multiplied by
    // 1024 below.
    const int64_t kilobytes = machine.toInt32(memberOf(settings, "klimit"));
    const bool isFinal =
        kilobytes == StorageLimit::kNever || machine.toBoolean(memberOf(settings, "keepslimit"));
    const bool allows = machine.toBoolean(memberOf(settings, "allow"));
    // A "yes" for a movie that is not genuine has its own key, so a permanent "yes" under "always"
    // does not cover it. A "no" is looked up under "always" for both kinds.
    const char* const remembers = allows && !isGenuine(context) ? "alwayshttp" : "always";
    return {.allowsDevices = allows,
            .remembersDevices = machine.toBoolean(memberOf(settings, remembers)),
            .limit = {kilobytes < 1 ? kilobytes : kilobytes * 1024, isFinal}};
}
