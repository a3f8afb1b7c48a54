/*
 * Runs the queue of questions to the user and the one panel that shows them. Requests are added at
 * either end; at each tick, service() closes a panel that is answered or no longer first, and
 * otherwise keeps it in place, or opens one for the first request. The panel's movie sends its
 * answers to takeAnswer(), which passes them to the request and notes refusals; the panel itself
 * closes at the next tick. While shown_ is set, its request stays in the queue. The queue is
 * changed on the script thread.
 */
#include "security/storage/settings_manager.h"

#include <algorithm>
#include <cassert>
#include <utility>

#include "display/display_list.h"
#include "display/display_object.h"
#include "display/window_pixels.h"
#include "foundation/clock.h"
#include "foundation/player_globals.h"
#include "media/sound/mixer/media_state.h"
#include "memory/script_thread.h"
#include "platform/host/site_name.h"
#include "player/core/devices.h"
#include "player/core/stage_view.h"
#include "player/movie/movie.h"
#include "security/asker.h"
#include "security/scoped_context.h"
#include "security/security_manager.h"
#include "security/storage/product_request.h"
#include "security/storage/storage_state.h"
#include "vm1/ork1_machine.h"

// The panel's movie; made from panel.od2 by the build.
extern const unsigned char settingsPanel[];
extern const unsigned settingsPanelSize;

namespace {

constexpr int32_t kPanelLevel = Player::kLastMovieLevel + 1;
constexpr int32_t kPanelWidth = 215, kPanelHeight = 138;  // pixels

double nowMs() {
    return readMicroseconds() / 1000.0;
}

int32_t kilobytes(int64_t bytes) {
    // Rounds up, so that a single byte shows as 1 and not as nothing: 1024 bytes give 1, 1025 give
    // 2.
    return int32_t((bytes + 1023) / 1024);
}

// The settings of the root movie's site. The panel stores what the user changes, and tells which setting that
// was.
class SettingsRequest final : public PanelRequest {
  public:
    SettingsRequest(Player& player, SecurityContext& context)
        : PanelRequest(player, context, Topic::kSettings) {}

    void describe(Ork1Object& input) override {
        input.setNumberMemberByName("kcurrent", kilobytes(objects().bytesUsed(storageSites(*context))));
        // The panel's movie holds this same object as its "inputState", so what later answers
        // write into it reaches the open panel. It must be set before showDevices(), which writes
        // to it.
        input_ = &input;
        showDevices();
    }

    bool answer(Ork1Atom value) override {
        // The text names the setting that has changed, and the new value is read from the store.
        // The panel stays open after these; "ok", or anything that is no text, closes it.
        if (!value.isText()) return true;
        const OwnedText text = player.ork1->toCString(value);
        const std::string changed = text ? text.get() : "";
        SettingsManager& settings = StorageState::of(player).settings;
        MicrophoneList& microphones = MediaState::of(player).microphones;
        if (equalsNoCase(changed, "allow")) {
            settings.decideDevices(settings.store.site(*context).allowsDevices);
            showDevices();
        } else if (equalsNoCase(changed, "always")) {
            showDevices();
        } else if (equalsNoCase(changed, "defaultmicrophone")) {
            microphones.defaultDeviceChanged();
        } else if (equalsNoCase(changed, "defaultcamera")) {
            MediaState::of(player).cameras.defaultDeviceChanged();
        } else if (equalsNoCase(changed, "gain") || equalsNoCase(changed, "echosuppression")) {
            microphones.settingsChanged();
        } else if (equalsNoCase(changed, "klimit")) {
            keepLimit(settings.storageLimit(*context));
        }
        return equalsNoCase(changed, "ok");
    }

    bool isRefusal(Ork1Atom) override { return true; }  // he has seen enough of them

  private:
    SharedObjects& objects() { return StorageState::of(player).objects; }

    // What holds for this movie, whatever other windows of the site may do.
    void showDevices() {
        SettingsManager& settings = StorageState::of(player).settings;
        const bool remembers = settings.store.site(*context).remembersDevices;
        // Comes before areDevicesAllowed() is asked, so that the panel shows the state after the
        // remembered answer has been applied.
        settings.recallDevices();
        input_->setMemberByName("allowsDevices", Ork1Atom::boolean(settings.areDevicesAllowed()));
        input_->setMemberByName("remembersDevices", Ork1Atom::boolean(remembers));
    }

    // What is above the site's limit goes.
    void keepLimit(StorageLimit limit) {
        const std::vector<std::string> sites = storageSites(*context);
        // Usage equal to the limit is still within it. Above it, everything of these sites is
        // given up, not just the excess, and the usage is then measured anew for the panel.
        if (limit.isUnlimited() || objects().bytesUsed(sites) <= limit.bytes) return;
        objects().deleteSites(sites);
        input_->setNumberMemberByName("kcurrent", kilobytes(objects().bytesUsed(sites)));
    }

    Member<Ork1Object> input_;
};

}  // namespace

std::string siteNamesForPanel(const std::string& site) {
    // The scheme is taken off before the names are made to fit and put back before each: "https:"
    // and the names "a.example.org" and "example.org" give "https:a.example.org" and
    // "https:example.org", on two lines.
    const size_t schemeEnd = site.starts_with("http:") || site.starts_with("https:") ? site.find(':') + 1 : 0;
    std::string lines;
    for (const std::string& name : host::siteNamesToFit(site.substr(schemeEnd)))
        lines += (lines.empty() ? "" : "\n") + site.substr(0, schemeEnd) + name;
    return lines;
}

// --- The queue

bool SettingsManager::showSettings(int32_t page, const SecurityContext* asker) {
    assert(script_thread::isCurrent());
    SecurityContext* const root = player_.securityContextOfRoot();
    if (page == kSettingsSite) {
        if (isFromNetwork(asker) && !takePage(player_, asker)) return false;
        const std::string address =
            player_.globals->settingsSiteUrl + "/go/player_settings_" + player_.globals->language;
        // In force until the return, so the page opens with the player's rights and not with those
        // of the script that asked.
        const AllRights rights(player_);
        return player_.openUrlInWindow(address.c_str(), "_blank");
    }
    // Just the first request counts. Any other kind may be interrupted: it moves back one place,
    // and its panel opens again when the settings are closed.
    const PanelRequest* const first = requests_.empty() ? nullptr : requests_.front().get();
    if (!root || dynamic_cast<const SettingsRequest*>(first) || dynamic_cast<const ProductRequest*>(first))
        return false;  // an installation is not interrupted
    // Asked last, as a yes forgets the refusal. The user himself is not held back by having closed
    // the settings before.
    if (asker && !mayAskAbout(PanelRequest::Topic::kSettings, *root)) return false;
    if (page != kLastPage) store.put("panel", player_.ork1->integer(page));
    auto request = std::make_unique<SettingsRequest>(player_, *root);
    request->isExpected = !asker;
    add(std::move(request), true);
    return true;
}

void SettingsManager::add(std::unique_ptr<PanelRequest> request, bool isUrgent) {
    assert(script_thread::isCurrent());
    // An urgent request does not close the shown panel here; service() finds at the next tick that
    // another is first.
    requests_.insert(isUrgent ? requests_.begin() : requests_.end(), std::move(request));
}

void SettingsManager::service() {
    assert(script_thread::isCurrent());
    followOtherWindows();
    // An answered request leaves the queue before the panel closes, because closePanel() gives the
    // focus back only if the queue is empty. One that was merely overtaken stays and is shown
    // again later. Either way the code goes on below, so the next panel can open in the same tick.
    if (shown_ && (isAnswered_ || requests_.front().get() != shown_)) {
        if (isAnswered_) std::erase_if(requests_, [&](const auto& each) { return each.get() == shown_; });
        closePanel();
    }
    if (shown_) {
        letSee();
        placePanel();
        player_.updateWindow();  // it is as quick as the mouse, however slow the movie is
        return;
    }
    // Scripts that hear of it may add others, which wait for the next tick.
    for (size_t i = 0, left = requests_.size(); left > 0 && i < requests_.size(); --left) {
        PanelRequest* const request = requests_[i].get();
        if (request->isSettled()) {
            // Sought by its address and not by `i`: scripts that ran in isSettled() may have put
            // an urgent request in front and moved the others.
            std::erase_if(requests_, [&](const auto& each) { return each.get() == request; });
        } else {
            ++i;
        }
    }
    if (requests_.empty()) return;
    if (const std::optional<Point> place = panelPlace()) return showPanel(*requests_.front());
    // Taken out of the queue before it is answered, so that scripts which hear of it and add
    // requests find the queue in order. The local pointer keeps it alive until the answer is done.
    const std::unique_ptr<PanelRequest> unasked = std::move(requests_.front());
    requests_.pop_front();
    unasked->answer(Ork1Atom::undefined());
}

void SettingsManager::takeAnswer(Ork1Atom value) {
    // After the final answer the panel stays until the next tick; whatever it sends in between is
    // dropped.
    if (!shown_ || isAnswered_) return;
    // Noted before answer() runs, since that may tell the movie at once, and a script that asks
    // again right there must already find the refusal.
    if (shown_->isRefusal(value))
        refusals[{shown_->topic, SettingsStore::nameOf(*shown_->context)}] = nowMs();
    isAnswered_ = shown_->answer(value);
}

// More than a query: when it lets a refused topic through, it forgets the refusal, so it should be
// called last, just before asking. After a refusal at 5000 ms, a click at 5400 is too early, while
// one at 6200 passes and clears the entry.
bool SettingsManager::mayAskAbout(PanelRequest::Topic topic, SecurityContext& context) {
    constexpr double kDoubleClickMs = 1000;  // the second click on "Deny" is none in the movie
    const auto refusal = refusals.find({topic, SettingsStore::nameOf(context)});
    if (refusal == refusals.end()) return true;
    if (!player_.devices.currentAction().isFor(&context) || nowMs() - refusal->second < kDoubleClickMs)
        return false;
    refusals.erase(refusal);
    return true;
}

// --- The panel

bool SettingsManager::takesInput() const {
    constexpr double kTimeToSeeMs = 600;
    return seenMs_ >= kTimeToSeeMs;
}

bool SettingsManager::takesKeys() const {
    return takesInput() || (shown_ && shown_->isExpected);
}

// A long tick counts for little: whatever was pressed while a script kept the player busy is heard before the
// next one.
void SettingsManager::letSee() {
    constexpr double kLongestTickMs = 100;
    const double now = nowMs();
    const bool tookInput = takesInput();
    // After a script of three seconds the tick counts as 100 ms, so the panel needs at least six
    // ticks to reach the 600 ms.
    seenMs_ += std::min(now - std::exchange(lastTick_, now), kLongestTickMs);
    // Told once, when the time is reached: the mouse may have been resting over the panel all
    // along and now has a new target.
    if (takesInput() && !tookInput) player_.mouseTargetChanged();
}

const DisplayObject* SettingsManager::panel() const {
    const Movie* const movie = shown_ ? player_.findLevel(kPanelLevel) : nullptr;
    return movie ? movie->displayObject.get() : nullptr;
}

std::optional<Point> SettingsManager::panelPlace() const {
    const Rect window = player_.windowRect();
    if (player_.stageView.windowMode != WindowMode::kPlain || window.width() < kPanelWidth ||
        window.height() < kPanelHeight)
        return std::nullopt;
    // A window of 600 by 400 gives 192 and 131: the integer division keeps the panel on whole
    // pixels.
    return Point{(window.width() - kPanelWidth) / 2, (window.height() - kPanelHeight) / 2};
}

void SettingsManager::showPanel(PanelRequest& request) {
    SecurityContext* const own = player_.securityManager->builtinContext();
    // Holds to the end of the method, so that the level is opened, filled and run under the
    // player's own context, whatever script was active.
    const ExactRights playersOwn(player_, own);
    Ork1Machine& machine = *player_.ork1;
    const std::string site = SettingsStore::nameOf(*request.context);
    store.site(*request.context);  // the panel finds all settings there
    Movie* const movie = player_.openLevel(kPanelLevel, own);
    Ork1Object* const input = machine.newPlainObject();
    // shown_ is not set yet, so the request stays first in the queue and is tried again at the
    // next tick.
    if (!movie || !input) return;
    shown_ = &request;
    isAnswered_ = false;
    // Both clocks start anew; otherwise the time since an earlier panel would count as time in
    // which the user has seen this one.
    lastTick_ = nowMs();
    putOffInput();
    player_.saveFocusForPanel();

    constexpr uint32_t kPanelNatives = 2107, kAnswer = 98;
    input->setStringMemberByName("domain", site.c_str());
    input->setStringMemberByName("site", siteNamesForPanel(site).c_str());
    input->setMemberByName("isGenuine", Ork1Atom::boolean(SettingsStore::isGenuine(*request.context)));
    input->setNumberMemberByName("mode", int(request.topic));
    request.describe(*input);
    // The input and the function for answers are in place before the movie gets its data, so its
    // first script finds them.
    movie->scriptObject->setMemberByName("inputState", Ork1Atom::rawObject(input));
    movie->scriptObject->setMemberByName(
        "AlertResponse", machine.objectAtom(machine.createNativeFunction(kPanelNatives, kAnswer)));
    movie->url.set(player_.globals->internalUrlPrefix.c_str());
    movie->initialUrl = movie->url;
    movie->rights = Movie::Rights::kPlayers;
    // The movie is built into the player: length, data and end of loading come in one go, and its
    // scripts can run before this method returns.
    movie->setTotalBytes(int32_t(settingsPanelSize));
    movie->pushData(settingsPanel, settingsPanelSize);
    movie->loadComplete(true);
    placePanel();
    player_.runQueuedScripts();
    player_.updateWindow();  // the movie may be paused
    player_.mouseTargetChanged();
}

void SettingsManager::closePanel() {
    shown_ = nullptr;
    player_.closeLevel(kPanelLevel);
    // With more requests waiting, the next panel follows, and the movie below does not get the
    // focus for a moment in between.
    if (requests_.empty()) player_.restoreFocusAfterPanel();
    player_.mouseTargetChanged();
}

// In its natural size in the middle of the window, however the stage lies there.
void SettingsManager::placePanel() {
    const std::optional<Point> place = panelPlace();
    const Movie* const movie = shown_ ? player_.findLevel(kPanelLevel) : nullptr;
    if (!place || !movie || !movie->displayObject) return;
    // A panel that has moved lies under the mouse in a new way, so the user gets the time to see
    // it again.
    if (place_ != place) putOffInput();
    place_ = place;
    Matrix toPixels, toStage, matrix;
    player_.displayList.pixelMatrix(&toPixels);
    // A stage scaled to nothing has no inverse; the panel then keeps its last matrix.
    if (!toPixels.invert(&toStage)) return;
    toStage.keepsRest = true;  // it lies on whole pixels, however much the stage is enlarged
    // The wanted place is set up in pixels of the picture, then the inverse of the stage's matrix
    // cancels what the stage will apply: at double size, the panel gets half the scale.
    const double density = pictureDensity(player_), scale = density / kTwipsPerPixel;
    matrix.set(scale, 0, 0, scale, place->x * density, place->y * density, true);
    matrix.concatFloat(toStage, &matrix, true);
    // This runs at each tick while the panel shows; without the test it would be redrawn each
    // time. The tolerance absorbs rounding from the inversion.
    if (matrix.nearlyEqualFloat(movie->displayObject->matrix, 1e-6)) return;
    // Invalidated before and after the move, so that both the area it leaves and the one it takes
    // are redrawn.
    movie->displayObject->invalidate();
    movie->displayObject->setMatrix(matrix);
    movie->displayObject->invalidate();
}
