/*
 * Downloads a sound for a Sound object and passes its bytes on as they arrive. loadSound() puts a
 * new LoadedSound in place of the old one, checks the URL and submits a request whose load target
 * feeds that sound and calls the script's onID3 and onLoad. Replacing a sound abandons it, and its
 * load target then stops taking data and calls no more handlers.
 */
#include <memory>

#include "media/sound/mixer/mp3_movie.h"
#include "net/io/content_request.h"
#include "player/core/load_target.h"
#include "player/core/player.h"
#include "player/core/url_request.h"
#include "player/movie/movie.h"
#include "security/security_manager.h"
#include "vm1/builtins/media/sound.h"
#include "vm1/ork1_machine.h"
#include "vm1/requester.h"

// Sound.loadSound
namespace {

class SoundTarget final : public LoadTarget {
  public:
    SoundTarget(Player& player, LoadedSound& sound)
        : LoadTarget(player.gc, NavigationKind::kMedia, false), requester_(player), sound_(sound) {}

    bool onOpen() override { return !sound_.isAbandoned(); }

    // Its tags can come before its first frame, and whose they are decides who may read them.
    void onResponse() override {
        sound_.level->url = url;
        sound_.level->securityContext = requester_.player.securityManager->contextForData(url);
    }

    void onContentLength(int64_t length) override { sound_.setLength(length); }
    bool isWanted() const override { return !sound_.isAbandoned(); }
    bool hasRoom() const override { return sound_.hasRoom(); }

    bool onProgress(const uint8_t* data, uint32_t count) override {
        if (sound_.isAbandoned()) return false;
        // Data that the sound rejects ends the load as a failure at once: onLoad gets false, and
        // the returned false asks for no more.
        if (!sound_.take({data, count})) {
            onEnd(false);
            return false;
        }
        if (sound_.id3.take({data, count})) tell("onID3", true);
        return true;
    }

    void onEnd(bool success) override {
        if (sound_.isAbandoned()) return;
        // The script hears the verdict of finish(), which can differ from the success of the
        // transfer. A tag completed only at the end is still reported before onLoad.
        const bool isLoaded = sound_.finish(success);
        if (success && sound_.id3.finish()) tell("onID3", true);
        tell("onLoad", isLoaded);
    }

  private:
    void tell(const char* handler, bool argument) {
        // Checked again for each handler, because an onID3 handler may itself have called
        // loadSound() and so abandoned this sound before onLoad is due.
        if (sound_.isAbandoned()) return;
        {
            // The handler runs on behalf of the requester; the scope is closed before queued
            // scripts run, so that they do not inherit it.
            const Requester::Scope scope(requester_);
            requester_.player.ork1->callHandler(sound_.soundObject(), handler, {Ork1Atom::boolean(argument)});
        }
        requester_.player.runQueuedScripts();
    }

    const Requester requester_;
    LoadedSound& sound_;
};

}  // namespace

void loadSound(const SoundCall& sound) {
    if (!sound.call.argumentCount) return;
    Player& player = sound.call.player;
    Ork1Machine& machine = sound.call.machine();
    const OwnedText url = machine.toCString(sound.call.arguments[0]);
    // Only a call with exactly two arguments can ask for a stream.
    const bool isStream = sound.call.argumentCount == 2 && machine.toBoolean(sound.call.arguments[1]);
    Movie* const level = url ? Movie::create(&player) : nullptr;
    const SoundListener listener{&sound.object, sound.state.position, sound.target};
    LoadedSound* const loaded =
        level ? gcNew<LoadedSound>(player.gc, 0, *level, Requester(player, sound.call.clip).movie(), listener,
                                   isStream)
              : nullptr;
    // The old sound is given up only after this point, so a failure to create the new one leaves
    // it untouched.
    if (!loaded) return;
    if (sound.state.loaded) sound.state.loaded->abandon();
    sound.state.loaded = loaded;
    // This id makes character() look for the sound in the loaded movie's dictionary.
    sound.state.soundId = kLoadedSoundId;
    *sound.state.position = 0;
    addSoundAccessors(sound.object);

    SecurityContext* const caller = sound.call.asker();
    if (caller &&
        checkUrlNavigation(url.get(), *caller, player, NavigationKind::kMedia) != AccessStatus::kAllowed) {
        // By now the old sound is gone: a refused URL leaves the object with an empty loaded
        // sound, and onLoad(false) runs before loadSound() returns.
        return machine.callHandler(&sound.object, "onLoad", {Ork1Atom::boolean(false)});
    }
    auto request = std::make_unique<UrlRequest>(player, caller);
    request->url.assign(url.get());
    request->loadTarget = std::make_unique<SoundTarget>(player, *loaded);
    submitContentRequest(player, std::move(request), sound.state.checkPolicyFile);
}
