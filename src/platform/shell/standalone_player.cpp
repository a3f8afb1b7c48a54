/*
 * Runs one movie in one window: it turns window events and timer ticks into calls on the core
 * player, and answers what the core asks of the platform. Nearly all event and timer entries first
 * put a Handler on the stack; its count tells closeWindow whether something here is still running,
 * and the last one to go calls rest(), which sets the timers anew. Sizes are kept in the window's
 * own units, and the screen density leads from them to pixels. When either changes, the surface is
 * released before the layout is done again. Failed loads are noted in logMessage and told to the
 * user from the two ticks by reportEnd.
 */
#include "platform/shell/standalone_player.h"

#include <algorithm>
#include <cmath>

#include "debug/session/debugger_session.h"
#include "foundation/clock.h"
#include "foundation/platform_path.h"
#include "foundation/strings/byte_text.h"
#include "foundation/strings/url_text.h"
#include "net/io/http_header_block.h"
#include "net/io/url_load.h"
#include "platform/host/dialog.h"
#include "platform/host/system.h"
#include "platform/shell/application.h"
#include "platform/shell/dialogs/dialogs.h"
#include "platform/shell/menus/menus.h"
#include "platform/shell/print/print_document.h"
#include "platform/shell/window_surface.h"
#include "player/calls/api.h"
#include "player/calls/events.h"
#include "player/calls/storage.h"
#include "player/calls/text.h"
#include "player/core/debugging.h"
#include "player/core/input.h"
#include "player/core/lifetime.h"
#include "player/core/messages.h"
#include "player/core/play_step.h"
#include "player/core/playback.h"
#include "player/core/rendering.h"
#include "player/core/script_run.h"
#include "player/core/stage_view.h"
#include "player/core/url_request.h"
#include "player/movie/damage.h"
#include "player/movie/movie.h"
#include "security/asker.h"
#include "security/asset_cache.h"
#include "security/scoped_context.h"

namespace {

constexpr int kDefaultWidth = 550, kDefaultHeight = 400;  // without a movie
// createWindow gives both to the host as limits. kLargest also caps the size a movie asks for.
constexpr int kSmallest = 60, kLargest = 4096;            // sides the user may give a window

std::string readableAddress(const Url& url) {
    PlatformPath path;
    return Url::fileUrlToPath(url.text.text(), path) ? path.utf8() : shownAddress(url.text.text());
}

}  // namespace

StandalonePlayer::StandalonePlayer(Application& application)
    : Player(&application.globals), application_(application) {
    baseUrl.assign(".");  // the movie's own address
    debugging.showScriptErrors = true;
    // An administrator who wants no cache wants the old one gone, too.
    if (globals->config.assetCacheSize == 0) AssetCache::of(*this).enforceLimit();
}

// closeWindow may have run before; a second call finds window_ null and skips the host.
StandalonePlayer::~StandalonePlayer() {
    closeWindow();
}

// --- Window

void StandalonePlayer::createWindow() {
    if (window_) return;
    const Rect& frame = rootMovie->frameRect;
    // An empty frame has no shape to go by, so the default size is taken.
    if (frame.isEmpty()) {
        width_ = kDefaultWidth;
        height_ = kDefaultHeight;
    } else {
        fitView(frame.width() / kTwipsPerPixel, frame.height() / kTwipsPerPixel, kLargest, kLargest);
    }
    window_ = host::openWindow(this, title().c_str(), width_, height_);
    // Set before the check, so that the core sees null, too, when no window could be opened.
    rendering.window = window_;
    if (!window_) return;
    rendering.screenDensity = host::density(window_);
    host::setSizeLimits(window_, kSmallest, kSmallest, kLargest, kLargest);
    // choosePresentationSurface clears needsShow_ and shows the window.
    lifetime.hasWindow = needsShow_ = true;
}

void StandalonePlayer::endDebugging() {
    // The worker's wait ends below even where no debugger is attached.
    if (debuggerSession && debuggerSession->isAttached()) debuggerSession->end();
    worker.endWait();
}

void StandalonePlayer::closeWindow() {
    // Timers go first, as their ticks use the window; the surface goes before the window that it
    // draws in.
    removeWindowTimers();
    endDebugging();
    releaseSurface();
    lifetime.hasWindow = false;
    if (window_) host::closeWindow(window_);
    window_ = rendering.window = nullptr;
    fullScreen.keepScreenOn();
    // With no handler, script or call of this player on the stack, all is done. Otherwise this
    // returns into code that is still running, so its scripts must be stopped.
    if (!isBusy() && !scriptRun.scriptDepth && !api_calls::isRunning(*this)) return;
    // A script has led here, or a dialog of one. Nothing of the movie goes on.
    scriptRun.abortScripts = true;
    api_calls::abortScripts(*this);
    markBadContent();
}

// The loaded movie's address comes first, then what the user has given, then the program's name.
std::string StandalonePlayer::title() const {
    return url.hasText() ? readableAddress(url) : !address.empty() ? address : "Zindo Player";
}

// What is too large keeps its shape.
void StandalonePlayer::fitView(int32_t width, int32_t height, int32_t maxWidth, int32_t maxHeight) {
    // Only shrinks: 8192 by 2048 with a limit of 4096 on both sides becomes 4096 by 1024, while
    // 300 by 200 stays. A side of zero or less counts as 1, so the picture has a shape to fit and
    // the view is at least 1 by 1.
    if (width > maxWidth || height > maxHeight) {
        const host::Box fitted =
            fitPicture(std::max(width, 1), std::max(height, 1), maxWidth, maxHeight).place;
        width = fitted.w;
        height = fitted.h;
    }
    width_ = std::max(width, 1);
    height_ = std::max(height, 1);
}

void StandalonePlayer::setWindowTitleAndSize(int32_t width, int32_t height) {
    // In full screen the request is dropped, not kept for later.
    if (!window_ || fullScreen.isOn()) return;
    const host::ViewRange range = host::viewRange(window_);
    fitView(width, height, std::min(range.maxWidth, kLargest), std::min(range.maxHeight, kLargest));
    // The upper limit keeps the shape, the lower one is applied to each side alone and may change
    // it. With at most 4000 and at least 60, a wish for 8000 by 100 is first 4000 by 50, then 4000
    // by 60.
    width_ = std::max(width_, range.minWidth);
    height_ = std::max(height_, range.minHeight);
    // The new size is already in width_ and height_, so a resized() that reports the same numbers
    // while the surface is still there returns at once.
    host::setViewSize(window_, width_, height_);
    host::setTitle(window_, title().c_str());
    releaseSurface();
    recalcLayout();
}

// Who starts a projector has chosen to, and it may keep Escape for itself. A site's movie is no program of
// his.
bool StandalonePlayer::isUsersProgram() const {
    return application_.playsOwnMovie() && !isFromNetwork(securityContextOfRoot());
}

Rect StandalonePlayer::windowRect() const {
    if (!window_) return Rect();
    // Where only a part of the stage fills the screen, the movie is laid out in that part's own
    // size. moviePoint brings the mouse into the same measure.
    if (showsPartFullScreen()) {
        return Rect{0, stageView.fullScreenSourceRect.width(), 0, stageView.fullScreenSourceRect.height()};
    }
    return Rect{0, width_, 0, height_};
}

Rect StandalonePlayer::screenRect() const {
    // A Box is a corner and a size, a Rect is left, right, top, bottom: a screen of 1280 by 1024
    // at 1920, 0 becomes 1920, 3200, 0, 1024.
    const host::Box screen = host::screenBox(window_);
    return Rect{screen.x, screen.x + screen.w, screen.y, screen.y + screen.h};
}

host::Box StandalonePlayer::picture() const {
    // At a density of 2, a view of 550 by 400 is 1100 by 800 pixels.
    return {0, 0, width_ * rendering.screenDensity, height_ * rendering.screenDensity};
}

RasterTarget* StandalonePlayer::choosePresentationSurface(int32_t width, int32_t height) {
    std::unique_ptr<RasterTarget> surface = presentation_.makeSurface(width, height);
    // The window has waited for this since createWindow, so that it does not stand there without a
    // picture.
    if (needsShow_) {
        needsShow_ = false;
        host::showWindow(window_);
    }
    // The caller becomes the owner of the surface.
    return surface.release();
}

void StandalonePlayer::invalidateRect(const Rect& pixels) {
    if (rendering.presentationSurface) {
        rendering.presentationSurface->blitRect(pixels.xmin, pixels.ymin, pixels.width(), pixels.height());
        rendering.presentationSurface->present();
    }
}

void StandalonePlayer::gpuBlendLog(const char* line) {
    const Configuration& config = globals->config;
    if (config.logGpu) globals->writeLogFile(config.gpuLogOutputFileName.c_str(), line, FileSystem::kAppend);
}

// What changes while nobody sees it is painted once the window is back. Scripts notice nothing.
void StandalonePlayer::updateWindow() {
    if (isSeen_) return Player::updateWindow();
    // Scripts still get their render event, and the request is cleared as if the window had been
    // painted. seen() refreshes it on return.
    event_calls::render(*this);
    playback.updateRequested = false;
}

void StandalonePlayer::fillView(uint32_t rgb) {
    if (window_) host::fill(window_, picture(), rgb);
}

// --- Timers

void StandalonePlayer::installWindowTimers(int32_t tickMicroseconds, int32_t caretMilliseconds) {
    // Stops timers that may still run, else their pointers would be overwritten and nobody could
    // stop them.
    removeWindowTimers();
    if (!window_) return;
    // The timers hold a bare pointer to the player, so they must be stopped before it goes; the
    // destructor does so through closeWindow.
    auto frame = [](void* player) { static_cast<StandalonePlayer*>(player)->frameTick(); };
    auto caret = [](void* player) { static_cast<StandalonePlayer*>(player)->caretTick(); };
    // The division is done in double and keeps fractions: 41667 microseconds are 41.667
    // milliseconds.
    frameTimer_ = host::startTimer(0, tickMicroseconds / 1000.0, frame, this);
    caretTimer_ = host::startTimer(0, caretMilliseconds, caret, this);
    caretPeriod_ = caretMilliseconds;
    // Tells rest() that the timer runs at full pace; if nobody writes, it puts the timer off at
    // its next turn.
    caretBlinks_ = true;
}

void StandalonePlayer::removeWindowTimers() {
    // Goes through the addresses of the members, so that each is null afterwards and a second call
    // does nothing.
    for (host::Timer** timer : {&frameTimer_, &caretTimer_}) {
        if (*timer) host::stopTimer(*timer);
        *timer = nullptr;
    }
}

// Each event may have changed what is due next.
void StandalonePlayer::rest() {
    // The core still believes the mouse to be inside. frameTick has to tell it, so the timer may
    // not rest until then.
    const bool waitsForLeave = mouseHasLeft_ && devices.mouseInside;
    const bool mayRest = application_.restNetwork() && !waitsForLeave;
    if (frameTimer_) host::restTimer(frameTimer_, mayRest ? restsUntil(*this) : 0);
    const bool blinks = writtenField();
    // The timer is touched only when writing begins or ends: a field that gets the focus brings
    // back the caret's period, one that loses it puts the tick off for good. Without a timer,
    // caretBlinks_ is left as it was.
    if (caretTimer_ && std::exchange(caretBlinks_, blinks) != blinks)
        host::delayTimer(caretTimer_, blinks ? caretPeriod_ : host::kForever);
}

void StandalonePlayer::frameTick() {
    Handler handler(*this);
    pollStreams();
    if (mouseHasLeft_) mouseLeave();  // during a dialog the movie was deaf to that
    // A frame has been played to its end here, so from now on a failure no longer makes the
    // program give up the window.
    if (rootMovie->currentFrame >= 0 && !rootMovie->playhead().isInFrame) isUntried = false;
    // The window stays and shows the last picture, but its user must know why.
    const std::string end = whyItEnds(), movie = end.empty() ? "" : title();
    // Reason and title were read before this, while badContent was still set. Only once playFrame
    // has cleared it is the end reported, so a tick that leaves it set tells nothing yet.
    playFrame();
    if (!end.empty() && !playback.badContent) reportEnd(movie, end);
    // The graphics card has failed, or cannot do what the movie wants now.
    if (rendering.presentationSurface &&
        (!rendering.presentationSurface->isValid() || presentation_.isOutdated())) {
        // The old surface must go first, so that the refresh has to ask for a new one.
        releaseSurface();
        refreshWindow();
    }
    fullScreen.keepScreenOn();
}

std::string StandalonePlayer::whyItEnds() const {
    // Where the user is closing anyway, no reason is given.
    if (!playback.badContent || host::isCloseAsked()) return {};
    const std::string damage = damageThatEnds(*rootMovie);
    // A file that breaks off looks damaged, too. If its load has failed with a known problem, that
    // is the true reason and is told instead.
    const bool isCut = breaksOff(*rootMovie) && rootMovie->hasFailed() && !loadProblem_.empty();
    if (!damage.empty() && isCut) return "It cannot be loaded" + loadProblem_ + ".";
    if (!damage.empty()) return "It is damaged: " + damage + ".";
    return playback.lacksMemory ? "There is not enough memory for it." : "";  // it has ended itself
}

// All of it is there. One that takes the place of another may lack frames: other levels play above it.
static bool hasNoFrame(const StandalonePlayer& player) {
    const Movie& movie = *player.rootMovie;
    // Only with the header read, the stream at its end and no import pending is a count of zero
    // frames final.
    const bool isRead = movie.headerRead() && movie.hasEnded() && !movie.isImporting();
    return player.isUntried && isRead && !movie.framesLoaded() && !player.playback.badContent &&
           damageThatEnds(movie).empty();
}

// An address that has answered with no movie, or not at all.
static bool hasNoMovie(const StandalonePlayer& player) {
    // A load that fails after the header does not count here; whyItEnds deals with that one.
    return (player.rootMovie->hasFailed() && !player.rootMovie->headerRead()) || hasNoFrame(player);
}

bool StandalonePlayer::hasFailedUntold() const {
    // True from the failure until networkTick has reported it.
    return hasNoMovie(*this) && !endReported_;
}

void StandalonePlayer::networkTick() {
    Handler handler(*this);
    pollStreams();
    if (!hasNoMovie(*this)) {
        // There is a movie again, or one still on its way, so the next failure will be told anew.
        endReported_ = false;
    } else if (!endReported_) {
        // Set before the report, so that a tick that comes while it is being shown does not repeat
        // it.
        endReported_ = true;
        // One that another movie has asked for has not given the window its name.
        const std::string damage = damageThatEnds(*rootMovie);
        reportEnd(rootMovie->url.hasText() ? readableAddress(rootMovie->url) : title(),
                  rootMovie->isOtherContent() ? "It is no movie."
                  : !damage.empty()           ? "It is damaged: " + damage + "."
                  : rootMovie->hasFailed()    ? "It cannot be loaded" + loadProblem_ + "."
                                              : "It is damaged: it has no frame.");
    }
}

void StandalonePlayer::reportEnd(const std::string& movie, const std::string& reason) {
    if (!window_) return;
    application_.reportProblem(movie, reason);
    // The tick that reports has a Handler of its own, which makes 1. A second one means that
    // another event is still being handled, such as a menu choice with its dialog open. This is
    // read after the report, as things may have changed by then.
    const bool isInUse = handlers_ > 1;  // the user is about to open another movie there
    if (startsProgram && isUntried && !isInUse) application_.giveUp(*this);
}

void StandalonePlayer::logMessage(MessageKind kind, Message message, const char* a, const char* b,
                                  const char* c) {
    // Here b must not be null, since a string cannot be assigned from null. It is put right behind
    // "It cannot be loaded", so it has to bring its own space.
    if (message == Message::kLoadFailed) loadProblem_ = b;
    Player::logMessage(kind, message, a, b, c);
}

void StandalonePlayer::caretTick() {
    constexpr double kInactiveMs = 1000;
    Handler handler(*this);
    const Moment now = Moment::now();
    // The time since the last change decides, not the tick: with a period of 500, a caret shown
    // anew 200 ms ago by typing stays. A period of zero or less means no blinking.
    if (host::caretMs() > 0 && now - lastCaretActivity_ > host::caretMs()) {
        blinkCaret();
        lastCaretActivity_ = now;
    }
    // In an inactive window the next tick comes later. caretBlinks_ is asked so that a timer put
    // off for good is not woken by this.
    if (caretTimer_ && caretBlinks_ && !host::isActive(window_)) host::delayTimer(caretTimer_, kInactiveMs);
}

void StandalonePlayer::handleEvents() {
    host::handleEvents(5);
}

// --- Mouse

// What the user does in the settings panel gives no movie any right.
bool StandalonePlayer::movieHears() const {
    return !storage_calls::panel(*this);
}

void StandalonePlayer::setCursor(Cursor cursor) {
    // Indexed by the core's Cursor, so the order must match that enumeration. kNoChange has no
    // place here and is turned away below.
    constexpr host::Cursor kCursors[] = {host::Cursor::kArrow, host::Cursor::kArrow,
                                         host::Cursor::kHand,  host::Cursor::kOpenHand,
                                         host::Cursor::kText,  host::Cursor::kHidden};
    if (cursor == kNoChange || cursor == cursor_ || !window_) return;
    cursor_ = cursor;
    host::setCursor(window_, kCursors[cursor]);
}

// Where the view shows a part of the stage, in that part's own pixels.
Point StandalonePlayer::moviePoint(int x, int y) const {
    if (!showsPartFullScreen()) return {x, y};
    const Rect& part = stageView.fullScreenSourceRect;
    const host::Box screen = picture(),
                    place = fitPicture(part.width(), part.height(), screen.w, screen.h).place;
    // From screen pixels to the part's pixels, rounded to the nearest. If a part 400 wide is shown
    // 1440 wide from pixel 240 on, then at density 1 an x of 960 gives (960 - 240) * 400 / 1440 =
    // 200. Points beside the picture give values outside of the part.
    auto map = [this](int at, int start, int shown, int size) {
        return static_cast<int32_t>(
            std::lrint(double(at * rendering.screenDensity - start) * size / std::max(shown, 1)));
    };
    return {map(x, place.x, place.w, part.width()), map(y, place.y, place.h, part.height())};
}

// The way back from moviePoint, but into the window's units and not pixels, so the density plays
// no role.
host::Box StandalonePlayer::viewBox(const Rect& box) const {
    if (!showsPartFullScreen()) return {box.xmin, box.ymin, box.width(), box.height()};
    const Rect& part = stageView.fullScreenSourceRect;
    const host::Box place = fitPicture(part.width(), part.height(), width_, height_).place;
    // Multiplies in 64 bits, as the product may not fit an int. 100 of a part 400 wide, shown 1440
    // wide, gives 360; fractions are cut off. Only positions get the picture's offset added, sizes
    // are merely scaled.
    auto map = [](int at, int shown, int size) { return int(int64_t{at} * shown / std::max(size, 1)); };
    return {place.x + map(box.xmin, place.w, part.width()), place.y + map(box.ymin, place.h, part.height()),
            map(box.width(), place.w, part.width()), map(box.height(), place.h, part.height())};
}

void StandalonePlayer::mouse(const host::MouseInput& input) {
    const bool isDown = input.kind == host::MouseInput::kDown, isUp = input.kind == host::MouseInput::kUp;
    uint32_t modifiers = input.modifiers;
    // Menus take the releases of other buttons.
    if (input.button == 1 && isDown) keys_.latchModifiers(WindowKeys::kPrimaryButton, modifiers);
    // Modifiers noted at the press are added to the release, so a click keeps them even if the
    // user lets go of the key first.
    if (input.button == 1 && isUp) modifiers |= keys_.releaseModifiers(WindowKeys::kPrimaryButton);
    // Only pressing and releasing count as the user's action; moving, scrolling and leaving do
    // not. The modifiers must be complete by now, as the Handler hands them on.
    Handler handler(*this, movieHears() && (isDown || isUp), modifiers);
    // Any other mouse event takes the mark back, as the mouse is here again.
    mouseHasLeft_ = input.kind == host::MouseInput::kLeave;
    devices.mouseDelay = input.age;
    const ScopedFlag movesOn(devices.mouseMovesOn, input.moreMoves);
    const Point at = moviePoint(input.x, input.y);
    // All this comes before the movie hears of the press, so that its handlers already find the
    // click noted.
    if (input.kind == host::MouseInput::kDown) {
        fullScreen.userActs();
        devices.doubleClickReach = std::max(Devices::kLeastDoubleClickReach, host::doubleClickPixels());
        beginClick(*this, at, input.button == 1);
        noteUse(*this);
    }
    switch (input.kind) {
        case host::MouseInput::kMove:
            mouseMove(at.x, at.y);
            break;
        case host::MouseInput::kDown:
            if (input.button == 1) mouseDown(at.x, at.y);
            if (input.button == 2) {
                contextClick(at.x, at.y);
                // The menu gets the window's own coordinates, not those mapped into the movie.
                openContextMenuByMouse(*this, input.x, input.y, input.modifiers & host::kAlt);
            }
            break;
        case host::MouseInput::kUp:
            if (input.button == 1) mouseUp(at.x, at.y);
            break;
        case host::MouseInput::kWheel:
            mouseWheel(input.wheel, at.x, at.y);
            break;
        case host::MouseInput::kLeave:
            mouseLeave();
            break;
    }
    // The event may have changed what lies under the mouse, or moved it.
    setCursor(updateCursor());
}

// --- Keys

void StandalonePlayer::key(const host::KeyInput& input) {
    uint32_t modifiers = input.modifiers;
    // Repeats of a held key are left out, so what was noted at the first press stays until the
    // release.
    if (input.down && !input.repeat) keys_.latchModifiers(input.key, modifiers);
    if (!input.down) modifiers |= keys_.releaseModifiers(input.key);
    Handler handler(*this, movieHears(), modifiers);
    keys_.handle(input);
}

bool StandalonePlayer::isKeyDown(int32_t scriptKeyCode) const {
    // Other keys are asked for only while this window is active, so a movie does not learn what is
    // typed in other programs.
    return keys_.isModifierDown(scriptKeyCode) ||
           (window_ && host::isActive(window_) && isKeyHeld(scriptKeyCode));
}

DisplayObject* StandalonePlayer::writtenField() const {
    DisplayObject* const field = focusedTextField();
    // A focused field that takes no input counts as none; rest() then lets the caret's timer
    // sleep.
    return field && text_calls::isInput(*field) ? field : nullptr;
}

std::optional<host::WritingPlace> StandalonePlayer::writingPlace() const {
    DisplayObject* const field = writtenField();
    if (!field) return {};
    const auto [caret, behind] = text_calls::caretPlace(*field);
    // Both boxes come in the movie's measure and are mapped to the view, where the host needs
    // them.
    return host::WritingPlace{field, viewBox(caret), text_calls::isPassword(*field), viewBox(behind)};
}

// --- Menus

void StandalonePlayer::menuOpening(int menu) {
    Handler handler(*this);
    updateMenu(menu, *this);
}

void StandalonePlayer::menuChosen(int menu, int item, int command) {
    // A choice from a menu counts as the user's action, unlike the mere opening above.
    Handler handler(*this, true);
    fullScreen.userActs();
    // Numbers from kMovieContextMenu on are the movie's context menu, where the command decides.
    // Below are the other menus, where the item's place does, and the choice is treated like a
    // key.
    if (menu >= kMovieContextMenu) {
        beginMenuChoice(*this);
        noteUse(*this);
        chooseContextItem(command, *this);
    } else {
        beginKey(*this);
        chooseMenuItem(menu, item, *this);
        endAction(*this);
    }
}

bool StandalonePlayer::mayEdit(event_calls::EditCommand command) {
    // The command's bit lies one above its number: cut, 0, is bit 1 and select all, 4, is bit 5.
    // Either a listener or the text field is enough.
    return event_calls::hearsEdit(*this, command) || (editMenuState() >> (int(command) + 1) & 1);
}

void StandalonePlayer::edit(event_calls::EditCommand command) {
    // In the order of EditCommand, whose number is the index; a new command needs its key here.
    constexpr KeyEvent::SpecialKey kKeys[] = {KeyEvent::kCutCommand, KeyEvent::kCopyCommand,
                                              KeyEvent::kPasteCommand, KeyEvent::kClearCommand,
                                              KeyEvent::kSelectAllCommand};
    event_calls::edit(*this, command);
    deliverKeyToFocus({.key = kKeys[size_t(command)], .isSpecialKey = true});
}

void StandalonePlayer::restartCaretBlink() {
    // Counts the period from now, so the caret stays visible for a whole one after each key typed.
    lastCaretActivity_ = Moment::now();
    showCaret();
}

int32_t StandalonePlayer::doubleClickTime() const {
    return host::doubleClickMs();
}

// --- The window's other events

// The view may have moved under a mouse that stands still.
void StandalonePlayer::findPointer() {
    int x = 0, y = 0;
    // Without an answer from the host the last known position stays.
    if (!host::pointer(window_, &x, &y)) return;
    devices.mousePixels = moviePoint(x, y);
    devices.mousePosition = {wholePixelsToTwips(devices.mousePixels.x),
                             wholePixelsToTwips(devices.mousePixels.y)};
}

void StandalonePlayer::resized(int width, int height, bool) {
    Handler handler(*this);
    const int density = host::density(window_);
    // The same size and density again need no work while there is a surface. Without one, the
    // window is still painted anew.
    if (width == width_ && height == height_ && density == rendering.screenDensity &&
        rendering.presentationSurface)
        return;
    rendering.screenDensity = density;
    width_ = width;
    height_ = height;
    releaseSurface();
    // Needs the new size and density, as moviePoint maps with them.
    findPointer();
    recalcLayout();
    refreshWindow();
}

void StandalonePlayer::activated(bool on) {
    Handler handler(*this);
    cursor_ = kNoChange;  // another program may have changed it
    devices.isElsewhere = !on;
    setActive(on);
}

void StandalonePlayer::seen(bool on) {
    Handler handler(*this);
    // Set before the refresh, since updateWindow paints only while it is true.
    isSeen_ = on;
    fullScreen.keepScreenOn();
    if (on) refreshWindow();
}

// The user's own doing, as Escape is.
void StandalonePlayer::screenFilled(bool on) {
    Handler handler(*this);
    fullScreen.setForUser(on);
}

void StandalonePlayer::closeRequested() {
    // The application decides what happens to the window; nothing is closed here.
    application_.close(*this);
}

void StandalonePlayer::openUrlInBrowser(const UrlRequest& request) {
    const OwnedText address(escapeNonAsciiCopy(addressInUtf8(request.url.text(), request.asker).get()));
    // Built from a pointer range, not as a C string, so zero bytes in the posted data are kept.
    const std::string body(request.postData.get(), request.postData.get() + request.postLength);
    const std::string type =
        HttpHeaderBlock(request.headers.text(), HttpHeaderBlock::kWithContentType).getValue("Content-Type");
    // No address could be made of the request: that counts as impossible, and the host is not
    // asked.
    const host::Opening opening =
        address ? host::openUrl(address.get(), body, type) : host::Opening::kImpossible;
    if (opening == host::Opening::kDone) return;
    logMessage(kError, Message::kLoadFailed, request.url.text(), " in a browser", nullptr);
    // Other failures are only logged. Where a program is missing, the user gets to see the
    // address.
    if (opening != host::Opening::kNoProgram) return;
    std::vector<host::Field> fields = {{.value = "This computer has no program that opens this address:"},
                                       {.kind = host::Field::kAddress, .value = request.url.text()}};
    ask(fields, {"OK"});
}

std::unique_ptr<PrintSession> StandalonePlayer::choosePrinter(PageRange* pages) {
    setCursor(kArrow);
    beginModal();
    const host::AskedBy askedBy = pages->isForUser ? host::AskedBy::kUser : host::AskedBy::kMovie;
    host::PrintJob* const job = host::choosePrinter(window_, pages->first, pages->last, askedBy);
    // Ended before the job is looked at, so that a cancelled dialog ends the modal state, too.
    endModal();
    if (!job) return nullptr;
    // The range goes both ways: it came in as the proposal and goes back as what the user has
    // chosen.
    pages->first = job->firstPage;
    pages->last = job->lastPage;
    return PrintDocument::begin(*this, job);
}
