#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "foundation/clock.h"
#include "memory/plain_account.h"
#include "platform/host/closing.h"
#include "platform/host/dialog.h"
#include "platform/host/loop.h"
#include "platform/host/window.h"
#include "platform/shell/full_screen.h"
#include "platform/shell/presentation.h"
#include "platform/shell/window_keys.h"
#include "player/calls/events.h"
#include "player/core/context_menu.h"
#include "player/core/devices.h"
#include "player/core/player.h"

class Application;

// The player of one window: hands it what the user does, and the timers that play the movie.
//
// Belongs to the Application. Its window may close while one of its handlers runs, a script's call of a
// dialog for example; the player itself goes only when none does.
class StandalonePlayer final : public Player, private host::WindowEvents {
  public:
    explicit StandalonePlayer(Application& application);
    ~StandalonePlayer() override;

    // A window of the movie's size; it shows with its first picture.
    void createWindow();
    void closeWindow();
    void endDebugging();  // scripts that a debugger has stopped go on, and are not stopped again
    bool isBusy() const { return handlers_ > 0; }
    bool hasFailedUntold() const;  // its movie could not be loaded, and the user has yet to hear of it
    const std::string& loadProblem() const { return loadProblem_; }

    Application& application() { return application_; }
    host::Window* window() const { return window_; }
    host::Box view() const { return {0, 0, width_, height_}; }  // what the stage is shown in
    // The same in the screen's own pixels.
    host::Box picture() const;
    std::string title() const;
    void fillView(uint32_t rgb);
    void resized(int width, int height, bool live) override;
    bool isSeen() const { return isSeen_; }

    bool movieHears() const;              // false: the user is in the settings panel
    DisplayObject* writtenField() const;  // null: the user writes in none
    bool isUsersProgram() const;

    // Commands of the Edit menu: to those who listen to them, and to the text field with the focus.
    bool mayEdit(event_calls::EditCommand command);
    void edit(event_calls::EditCommand command);

    // The one opened last, and where; null once its choice was made.
    std::unique_ptr<ContextMenu> contextMenu;
    int clickedX = 0, clickedY = 0;

    FullScreen fullScreen{*this};

    std::string address;  // of the movie, as the user has given it; empty: there is none to play
    // No frame of a movie has played here yet. Where none can, the window goes if the program was started
    // with it.
    bool isUntried = true, startsProgram = false;

    bool trapsAllKeys = false;  // shortcuts belong to the movie, and of the menus only Quit works

    // --- What the core asks of the platform
    void installWindowTimers(int32_t tickMicroseconds, int32_t caretMilliseconds) override;
    void removeWindowTimers() override;
    void setWindowTitleAndSize(int32_t width, int32_t height) override;
    bool isFullScreen() const override { return fullScreen.isOn(); }
    Rect windowRect() const override;
    void updateWindow() override;
    RasterTarget* choosePresentationSurface(int32_t width, int32_t height) override;
    void invalidateRect(const Rect& pixels) override;
    void gpuBlendLog(const char* line) override;
    void setCursor(Cursor cursor) override;
    void restartCaretBlink() override;
    bool isKeyDown(int32_t scriptKeyCode) const override;
    std::span<const TextKeyBinding> textKeyBindings() const override;
    int32_t doubleClickTime() const override;
    Rect screenRect() const override;
    void handleEvents() override;
    bool askAbortScript() override;
    std::string askDebuggerHost() override;
    void showDebuggerMissing() override;
    void showScriptError(const char* text) override;
    CharBuffer browseForPath(bool folder, const char* start) override;
    void networkTick();  // from the application's timer, which also runs before a movie has its own
    void logMessage(MessageKind kind, Message message, const char* a, const char* b, const char* c) override;
    void showLocalSecurityDialog(const char* path, const char* other, bool otherIsLocal) override;
    bool handleFSCommand(const char* command, const char* arguments) override;
    void openUrlInBrowser(const UrlRequest& request) override;
    std::unique_ptr<PrintSession> choosePrinter(PageRange* pages) override;

  private:
    // Counts the handlers that are on the stack.
    class Handler {
      public:
        explicit Handler(StandalonePlayer& player, bool userAction = false, uint32_t modifiers = 0)
            : player_(player),
              before_(player.devices.inUserAction),
              modifiersBefore_(std::exchange(player.keys_.eventModifiers, modifiers)),
              account_(player.gc),
              work_(player.window_, !player.trapsAllKeys) {
            ++player_.handlers_;
            player_.devices.inUserAction = userAction;
        }
        ~Handler() {
            player_.devices.eventHandled(before_);
            player_.keys_.eventModifiers = modifiersBefore_;
            if (--player_.handlers_ == 0) player_.rest();
        }

      private:
        StandalonePlayer& player_;
        bool before_;
        uint32_t modifiersBefore_;
        const PlainAccount::Scope account_;
        const host::WorkingWindow work_;
    };

    void fitView(int32_t width, int32_t height, int32_t maxWidth, int32_t maxHeight);

    void key(const host::KeyInput& input) override;
    std::optional<host::WritingPlace> writingPlace() const override;
    host::CommandKeys commandKeys() const override { return keys_.commandKeys(); }
    void mouse(const host::MouseInput& input) override;
    void activated(bool on) override;
    void seen(bool on) override;
    void screenFilled(bool on) override;
    void closeRequested() override;
    void menuOpening(int menu) override;
    void menuChosen(int menu, int item, int command) override;

    Point moviePoint(int x, int y) const;
    host::Box viewBox(const Rect& box) const;
    void findPointer();

    // The movie waits for the answer, the number of a button.
    int ask(std::vector<host::Field>& fields, const std::vector<std::string>& buttons,
            const char* title = "Zindo Player");
    void reportEnd(const std::string& movie, const std::string& reason);
    std::string whyItEnds() const;  // empty: it does not, or has done so itself

    void frameTick();
    void caretTick();
    void rest();  // until something is due

    Application& application_;
    Presentation presentation_{*this};
    int handlers_ = 0;
    host::Timer* frameTimer_ = nullptr;

    host::Window* window_ = nullptr;
    int width_ = 0, height_ = 0;  // of its view
    bool needsShow_ = false;      // until the first picture is there
    bool isSeen_ = true;          // not minimised

    host::Timer* caretTimer_ = nullptr;
    int caretPeriod_ = 0;       // milliseconds
    bool caretBlinks_ = false;  // the timer runs at that pace, as somebody may write
    Moment lastCaretActivity_;  // it was shown or hidden

    Cursor cursor_ = kNoChange;  // that the window has; kNoChange: nobody knows
    bool mouseHasLeft_ = false;  // the movie hears it with each tick: during a dialog it was deaf to that

    WindowKeys keys_{*this};

    bool endReported_ = false;  // the user has heard that the movie could not be loaded
    std::string loadProblem_;   // of the last load that has failed: the end of a sentence
};
