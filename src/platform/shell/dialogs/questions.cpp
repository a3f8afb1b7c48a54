/*
 * Puts the player's questions and messages before the user and turns the index of the pressed
 * button into an answer. The forms go through ask, which brackets them with beginModal and
 * endModal; the path browser calls the host directly. Fields are passed by reference, so what was
 * typed or ticked is read from them afterwards. Some answers outlast the form, in the settings
 * store or in the debugging switches.
 */
#include <filesystem>
#include <utility>

#include "foundation/platform_path.h"
#include "foundation/player_globals.h"
#include "platform/host/dialog.h"
#include "platform/shell/standalone_player.h"
#include "player/core/debugging.h"
#include "security/storage/storage_state.h"

// What the core asks the user, or tells him. The movie waits until he has answered.

int StandalonePlayer::ask(std::vector<host::Field>& fields, const std::vector<std::string>& buttons,
                          const char* title) {
    setCursor(kArrow);
    // Must stay paired with endModal, so no return may come between them.
    beginModal();
    const int answer = host::runForm(window_, title, fields, buttons);
    endModal();
    return answer;
}

bool StandalonePlayer::askAbortScript() {
    std::vector<host::Field> fields(1);
    fields[0].value = "A script of this movie has been running for a long time.";
    return ask(fields, {"Go On", "Stop"}) != 0;  // also when the program ends
}

// The answer is kept, whatever the user has chosen about being asked.
std::string StandalonePlayer::askDebuggerHost() {
    // Indexes into the fields below, where 0 is the question itself. A field put in between shifts
    // them.
    enum { kHere = 1, kElsewhere = 2, kName = 3, kSilent = 4 };
    SettingsStore& settings = StorageState::of(*this).settings.store;
    const bool isLocal = settings.isOn("debuggerLocalhost");
    std::vector<host::Field> fields = {
        {host::Field::kText, "", "Where is the debugger running?", false},
        {host::Field::kRadio, "This computer", "", isLocal},
        {host::Field::kRadio, "Another machine:", "", !isLocal},
        {host::Field::kInput, "Name or address", settings.text("debuggerMachine"), false},
        {host::Field::kCheck, "Do not ask again", "", settings.isOn("debuggerDontShow")}};
    const bool isGiven = ask(fields, {"Cancel", "OK"}) == 1;
    // Stored ahead of the early return, so the tick counts even with "Cancel".
    settings.put("debuggerDontShow", Ork1Atom::boolean(fields[kSilent].on));
    if (!isGiven) return {};
    settings.put("debuggerLocalhost", Ork1Atom::boolean(fields[kHere].on));
    // Kept even when "This computer" is chosen, so that the name stands in the form next time.
    settings.put("debuggerMachine", fields[kName].value.c_str());
    return fields[kHere].on ? "localhost" : fields[kName].value;
}

void StandalonePlayer::showDebuggerMissing() {
    std::vector<host::Field> fields(1);
    fields[0].value = "No debugger answers there, or only that of another user of this computer.";
    ask(fields, {"OK"});
}

// One at a time, and until the user has had enough. All errors stand in the trace output.
void StandalonePlayer::showScriptError(const char* text) {
    static bool isShown = false;
    // The order matters: with messages turned off, isShown is left alone, whereas the other way
    // round it would be set here and not cleared. An error that comes while the form is open is
    // dropped, not queued. The flag is static, so this holds across all players.
    if (!debugging.showScriptErrors || std::exchange(isShown, true)) return;
    std::vector<host::Field> fields(2);
    fields[0].value = "A script of this movie has failed:";
    fields[1].kind = host::Field::kLongText;
    fields[1].value = text;
    // "No More Messages" is button 0; any other answer keeps the messages on.
    debugging.showScriptErrors = ask(fields, {"No More Messages", "OK"}) != 0;
    isShown = false;
}

// Only explains how to allow the operation: nothing is changed here and no answer goes back.
void StandalonePlayer::showLocalSecurityDialog(const char* path, const char* other, bool otherIsLocal) {
    FileSystem& files = globals->files();
    // Names the user's own list only where the configuration lets users trust movies, else the
    // administrator's.
    PlatformPath list =
        globals->config.allowUserLocalTrust ? userTrustFolder(files) : administratorTrustFolder(files);
    list.appendComponent("movies");
    // "/films/old/a.zmv" gives the line "/films/old".
    const std::string folder = std::filesystem::path(path).parent_path();
    std::vector<host::Field> fields = {
        {.value = "The player has stopped an operation that may be unsafe. This movie on your computer:"},
        {.kind = host::Field::kAddress, .value = path},
        {.value = otherIsLocal ? "tries to talk to this local movie:"
                               : "tries to talk to this place on the network:"},
        {.kind = host::Field::kAddress, .value = other},
        {.value = "To allow that to all movies in its folder, add this line to this file, which you may have "
                  "to make, and start the player again:"},
        {.kind = host::Field::kLongText, .value = "Line: " + folder + "\nFile: " + list.utf8()}};
    ask(fields, {"OK"}, "Zindo Player Security");
}

CharBuffer StandalonePlayer::browseForPath(bool folder, const char* start) {
    host::FileDialog dialog;
    dialog.kind = folder ? host::FileDialog::kFolder : host::FileDialog::kOpenOne;
    dialog.folder = start;
    const std::vector<std::string> chosen = host::runFileDialog(window_, dialog);
    // A cancelled dialog gives an empty path.
    return CharBuffer::fromCString(chosen.empty() ? "" : chosen[0].c_str());
}
