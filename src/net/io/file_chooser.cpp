/*
 * Lets a script's object ask the user for files without stopping the script. ask() puts a question
 * into the player's NetworkState and starts a timer, which opens the dialog from the event loop
 * and leaves the paths in the question. serviceAll() finds them there in a later frame and calls
 * onChosen(). Questions and the list of busy choosers refer to a chooser through its shared
 * handle, which the destructor sets to null.
 */
#include "net/io/file_chooser.h"

#include <utility>

#include "net/io/network_state.h"
#include "platform/host/loop.h"
#include "player/core/player.h"
#include "player/core/rendering.h"
#include "player/core/user_action.h"
#include "security/context.h"

// A dialog that a player has open, or is about to open.
struct FileQuestion {
    // From the event loop, so no script waits for the user.
    void open() {
        if (!*chooser) return;
        paths = dialog((*chooser)->player_.rendering.window, *(*chooser)->asking_);
        isAnswered = true;
    }

    const std::shared_ptr<FileChooser*> chooser;
    const FileChooser::Dialog dialog;
    FileChooser::Paths paths = {};
    bool isAnswered = false;
};

namespace {

struct Opening {
    static void open(void* argument) {
        // Takes back the ownership that ask() gave to the timer. Stopping the timer makes this a
        // single call.
        const std::unique_ptr<Opening> opening(static_cast<Opening*>(argument));
        host::stopTimer(opening->timer);
        // lock() keeps the question alive while its dialog is open, even if the player lets go of
        // it meanwhile.
        if (const std::shared_ptr<FileQuestion> question = opening->question.lock()) question->open();
    }

    const std::weak_ptr<FileQuestion> question;  // gone with its movie
    host::Timer* timer = nullptr;
};

}  // namespace

FileChooser::FileChooser(Player& player) : player_(player), handle_(std::make_shared<FileChooser*>(this)) {}

FileChooser::~FileChooser() {
    *handle_ = nullptr;
}

// --- Dialogs

bool FileChooser::browse(SecurityContext& asking, Choose what, std::vector<FileFilter> filters) {
    return ask(asking,
               [what, filters = std::move(filters)](host::Window* window, const SecurityContext& context) {
                   return chooseFiles(window, context, what, filters);
               });
}

// It tells the user who wants his files. What works for several movies at once may have no name.
bool FileChooser::ask(SecurityContext& asking, Dialog dialog) {
    std::shared_ptr<FileQuestion>& question = NetworkState::of(player_).question;
    // beginDialog() comes last, so it is not called for a question that is refused anyway. Its
    // counterpart endDialog() follows in serviceAll() once there is an answer.
    if (question || !asking.url().hasText() || !beginDialog(player_, asking)) return false;
    question.reset(new FileQuestion{handle_, std::move(dialog)});
    asking_ = &asking;
    isAsking_ = true;
    stayAlive();
    auto* const opening = new Opening{question};
    opening->timer = host::startTimer(0, 1, Opening::open, opening);
    return true;
}

// --- Busy ones

void FileChooser::stayAlive() {
    // A hold means that the handle is in the list already, so it is not added twice.
    if (hold_) return;
    hold_ = std::make_unique<HeldObject>(player_.gc, scriptObject());
    NetworkState::of(player_).choosers.push_back(handle_);
}

void FileChooser::stop() {
    isAsking_ = false;
    hold_.reset();
}

void FileChooser::serviceAll(Player& player) {
    NetworkState* const state = player.network;
    if (!state) return;
    if (state->question && state->question->isAnswered) {
        // Taken out before onChosen() runs, so that the handler can ask the next question at once.
        const std::shared_ptr<FileQuestion> question = std::exchange(state->question, nullptr);
        endDialog(player, question->paths.empty());
        if (FileChooser* const chooser = *question->chooser) {
            chooser->isAsking_ = false;
            chooser->onChosen(question->paths);
        }
    }
    // Goes through a copy: service() may lead to stayAlive(), which appends to the list and would
    // invalidate the iterators.
    for (const auto& chooser : std::vector(state->choosers)) {
        if (*chooser) (*chooser)->service();
    }
    std::erase_if(state->choosers, [](const auto& handle) {
        FileChooser* const chooser = *handle;
        if (chooser && chooser->isBusy()) return false;
        if (chooser) chooser->hold_.reset();
        return true;
    });
}
