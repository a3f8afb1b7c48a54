/*
 * Runs the forms behind the player's menu: opening a movie, writing the running one out as a
 * projector, and showing the version. Typed addresses and browsed files both end in openOrTell,
 * which reports a failure and lets the form come back. The projector gets its name, folder and
 * origin from the root movie's address, with separate answers for a local file and a network
 * movie. Forms run the event loop, so the code checks for quitting and holds on to what it needs
 * across them.
 */
#include "platform/shell/dialogs/dialogs.h"

#include <filesystem>

#include "foundation/host_name.h"
#include "foundation/platform_path.h"
#include "platform/host/dialog.h"
#include "platform/host/file.h"
#include "platform/host/site_name.h"
#include "platform/shell/application.h"
#include "platform/shell/projector.h"
#include "platform/shell/standalone_player.h"
#include "player/core/capabilities.h"
#include "player/movie/movie.h"
#include "security/asker.h"
#include "security/security_manager.h"
#include "vm1/object/ork1_object.h"

namespace {

namespace fs = std::filesystem;

bool dialogOpen = false;

// Keeps the flag up for one scope, so that every return from a form lowers it. The flag is no
// count: two of these must not overlap.
class OpenDialog {
  public:
    OpenDialog() { dialogOpen = true; }
    ~OpenDialog() { dialogOpen = false; }
};

void tell(StandalonePlayer& player, std::vector<host::Field> fields) {
    host::runForm(player.window(), "Zindo Player", fields, {"OK"});
}

std::vector<host::Field> problemWith(const char* what, const std::string& address,
                                     const std::string& problem) {
    return {{.value = what}, {.kind = host::Field::kAddress, .value = address}, {.value = problem}};
}

bool openOrTell(StandalonePlayer& asker, const std::string& movie) {
    std::string problem;
    if (asker.application().open(movie.c_str(), &problem)) return true;
    // A program that is quitting gets no further form to wait for; the result is false all the
    // same.
    if (!asker.application().isQuitting())
        tell(asker, problemWith("This movie cannot be played:", movie, problem));
    return false;
}

// Empty: it comes from the network.
std::string fileOfMovie(const StandalonePlayer& player) {
    PlatformPath path;
    return Url::fileUrlToPath(player.url.text.text(), path) ? path.native() : "";
}

// Empty for a network movie, since an empty path has an empty parent.
std::string folderOfMovie(const StandalonePlayer& player) {
    return fs::path(fileOfMovie(player)).parent_path();
}

// What was typed, without blanks around it and with the user's folder in place of "~".
std::string addressTyped(const std::string& text) {
    const size_t start = text.find_first_not_of(" \t"), end = text.find_last_not_of(" \t");
    if (start == text.npos) return "";
    // "  ~/a.zmv " has start 2 and end 8, which leaves the 7 characters "~/a.zmv".
    const std::string address = text.substr(start, end + 1 - start);
    // Only the "~" is cut off, so its slash joins the home folder to the rest. "~other/a.zmv"
    // stays as typed.
    return address == "~" || address.starts_with("~/") ? host::folder(host::Folder::kHome) + address.substr(1)
                                                       : address;
}

// True when a movie was opened.
bool browseForMovies(StandalonePlayer& asker) {
    // Static, so all windows share it until the program ends.
    static std::string lastFolder;  // where the next search begins
    if (lastFolder.empty()) lastFolder = folderOfMovie(asker);
    if (lastFolder.empty()) lastFolder = host::folder(host::Folder::kHome);
    host::FileDialog dialog;
    dialog.kind = host::FileDialog::kOpenMany;
    dialog.title = "Open Movie";
    dialog.button = "Open";
    dialog.folder = lastFolder;
    dialog.filters = {{"Movies", {".zmv"}}, {"All files", {".*"}}};
    dialog.askedBy = host::AskedBy::kUser;
    bool opened = false;
    for (const std::string& path : host::runFileDialog(asker.window(), dialog)) {
        // Noted before the movie is tried, so a file that fails to open still moves the next
        // search.
        lastFolder = fs::path(path).parent_path();
        // The |= tries each chosen file whatever came of the ones before; one success is enough to
        // close the form in askForMovie.
        opened |= openOrTell(asker, path);
    }
    return opened;
}

std::string nameOfMovie(const StandalonePlayer& player) {
    const std::string file = fileOfMovie(player);
    // "/films/intro.zmv" gives "intro".
    return file.empty() ? "Movie" : fs::path(file).stem().string();
}

std::string originOfMovie(const StandalonePlayer& player) {
    if (!isFromNetwork(player.securityContextOfRoot())) return "";
    const Url& url = player.rootMovie->url;
    const KnownSites::Place place = player.securityManager->sites.placeOf(url.host.text());
    // A place without nearby entries counts as far too, which keeps nearby[0] below from being
    // read in an empty list.
    const bool isFar = place.isPublic || place.nearby.empty();
    return (isFar ? kFarOrigin : place.nearby[0].toString()) + " " + shownAddress(url.text.text());
}

bool mayReplace(StandalonePlayer& player, const std::string& path) {
    std::vector<host::Field> fields = {{.value = "There is a file of this name already:"},
                                       {.kind = host::Field::kAddress, .value = path}};
    // Only the first button replaces; any other answer leaves the file alone.
    return host::runForm(player.window(), "Create Projector", fields, {"Replace", "Cancel"}) == 0;
}

}  // namespace

std::string shownAddress(const char* address) {
    UrlParts parts;
    if (!splitUrl(address, parts)) return address;
    parts.user.clear();
    parts.host = host::shownSiteName(parts.host);
    return parts.joined();
}

bool isDialogOpen() {
    return dialogOpen;
}

void askForMovie(StandalonePlayer& player) {
    // In the order of the buttons below, as the form answers with a button's index.
    enum { kBrowse, kCancel, kOpen };
    const OpenDialog open;
    std::vector<host::Field> fields(1);
    fields[0].kind = host::Field::kRequired;
    fields[0].label = "Movie file or address";
    while (!player.application().isQuitting()) {
        const int answer = host::runForm(player.window(), "Open Movie", fields,
                                         {"Browse...", "Cancel", "Open"}, host::AskedBy::kUser);
        // Ends on Cancel or once a movie is open. After a failure, or a file dialog that opened
        // nothing, the form returns with the typed text still in fields.
        if (answer == kBrowse ? browseForMovies(player)
                              : answer != kOpen || openOrTell(player, addressTyped(fields[0].value))) {
            return;
        }
    }
}

void askForProjector(StandalonePlayer& player) {
    host::FileDialog dialog;
    dialog.kind = host::FileDialog::kSave;
    dialog.title = "Create Projector";
    dialog.askedBy = host::AskedBy::kUser;
    dialog.folder = folderOfMovie(player);
    dialog.name = projectorPath(nameOfMovie(player));
    const std::vector<std::string> chosen = host::runFileDialog(player.window(), dialog);
    // The shared pointer keeps the bytes alive while mayReplace runs the event loop; origin and
    // file are copied before it for the same reason.
    const std::shared_ptr<MovieBytes> movie = player.rootMovie->bytes;  // the movie may end in a dialog
    const std::string origin = originOfMovie(player), file = fileOfMovie(player);
    if (chosen.empty() || !movie) return;
    const std::string path = projectorPath(chosen[0]);
    // The file dialog has asked only about the name that it was given.
    std::error_code error;
    // With the error argument exists does not throw, and a path that cannot be looked up counts as
    // free.
    if (path != chosen[0] && fs::exists(path, error) && !mayReplace(player, path)) return;
    const std::string problem = writeProjector(path, {movie->data(), movie->size()}, origin, file);
    if (!problem.empty()) tell(player, problemWith("The projector cannot be written:", path, problem));
}

void showAbout(StandalonePlayer& player) {
    const OpenDialog open;
    tell(player, {{.value = std::string("Zindo Player ") + kPlayerVersion}});
}
