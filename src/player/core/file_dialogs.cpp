/*
 * Lets the user pick files or a place to save on behalf of a script, in a dialog whose title names
 * the site that asks. Both public choosers fill in a host::FileDialog and hand it to runDialog,
 * which settles the starting folder, waits for the answer and remembers where it was found. The
 * title comes from siteLabel, which shortens the domain until its measured width fits. The
 * remembered folders are static, so all callers in the process share them.
 */
#include "player/core/file_dialogs.h"

#include <algorithm>
#include <filesystem>

#include "foundation/strings/utf.h"
#include "foundation/url.h"
#include "platform/host/dialog.h"
#include "platform/host/file.h"
#include "platform/host/font.h"
#include "platform/host/site_name.h"
#include "platform/host/system.h"
#include "security/context.h"

namespace {

// In the order of the user's language.
std::string prompt(const char* text, const SecurityContext& asking) {
    const std::string site = siteLabel(asking), language = host::language();
    // Japanese and Korean put the site first, so the caller's text follows it. In other languages
    // the text must bring its own space at the end, as "Save the file from " does.
    if (language == "ja") return site + " " + text;
    if (language == "ko") return site + text;
    return text + site;
}

int widthOf(const std::string& text) {
    constexpr int kSize = 13;
    // UTF-16 never needs more units than UTF-8 has bytes, so this size suffices; the resize then
    // cuts it to what was written.
    std::u16string letters(text.size(), u'\0');
    letters.resize(utf8ToUtf16(text.data(), text.size(), letters.data(), letters.size()));
    return host::layoutText(host::findFont("Helvetica"), kSize, 0, letters.data(), int(letters.size())).width;
}

std::vector<host::Filter> shownFilters(std::span<const FileFilter> filters) {
    std::vector<host::Filter> shown;
    for (const FileFilter& filter : filters) {
        host::Filter entry{filter.description.empty() ? filter.extensions : filter.description, {}};
        // "*.jpg;*.png" gives ".jpg" from the piece at 0 to 5, then ".png" from 6 to 11; at = 12
        // ends the loop.
        for (size_t at = 0; at <= filter.extensions.size();) {
            const size_t end = std::min(filter.extensions.find(';', at), filter.extensions.size());
            const size_t dot = filter.extensions.find('.', at);
            // The dot found may belong to a later piece or be npos; both fail this test, so a
            // piece without a dot adds nothing.
            if (dot < end) entry.endings.push_back(filter.extensions.substr(dot, end - dot));
            at = end + 1;
        }
        if (!entry.endings.empty()) shown.push_back(std::move(entry));
    }
    return shown;
}

bool isBlank(char16_t sign) {
    constexpr std::u16string_view kBlanks =
        u" \u00A0\u115F\u1160\u1680\u180E\u202F\u205F\u2800\u3000\u3164\uFEFF\uFFA0";
    return (sign >= 0x2000 && sign <= 0x200D) || kBlanks.find(sign) != kBlanks.npos;
}

// A long row of blanks would push the end of a name out of sight, which tells what the file is.
std::string withoutGaps(const std::string& name) {
    std::u16string signs(name.size(), u'\0');
    signs.resize(utf8ToUtf16(name.data(), name.size(), signs.data(), signs.size()));
    // Both neighbours must be blank, so double letters stay. Of a run the first blank is kept,
    // even when the blanks differ: "a", three blanks, "b" keeps one.
    const auto rest =
        std::ranges::unique(signs, [](char16_t a, char16_t b) { return isBlank(a) && isBlank(b); });
    signs.erase(rest.begin(), rest.end());
    return utf16ToUtf8Alloc(signs.c_str()).get();
}

// Unless the movie names a folder, it begins where the latest has ended. What is saved has a place of its
// own: people send their pictures from one folder and keep letters in another.
std::vector<std::string> runDialog(host::Window* window, host::FileDialog& dialog) {
    static std::string readFrom, savedTo;
    std::string& latest = dialog.kind == host::FileDialog::kSave ? savedTo : readFrom;
    std::error_code error;
    // An empty or vanished folder is no directory, so the home folder takes its place; with the
    // error code nothing is thrown.
    if (dialog.folder.empty())
        dialog.folder =
            std::filesystem::is_directory(latest, error) ? latest : host::folder(host::Folder::kHome);
    std::vector<std::string> chosen = host::runFileDialog(window, dialog);
    // Cancelling leaves the remembered folder as it was. After a folder dialog this is the folder
    // around the chosen one.
    if (!chosen.empty()) latest = std::filesystem::path(chosen[0]).parent_path();
    return chosen;
}

}  // namespace

std::string siteLabel(const SecurityContext& asking) {
    constexpr int kWidth = 245;  // pixels
    CharBuffer domain;
    asking.url().getDomain(domain, true);
    const std::vector<std::string> names = host::siteNamesToFit(domain.text());
    if (names[0] == "local" || names[0].empty()) return "localhost";
    const auto fits = [](const std::string& name) { return widthOf(name) <= kWidth; };
    // The search stops before the last name, so when no earlier one fits, the last is returned
    // unmeasured, however wide. The list must hold at least one name.
    return *std::find_if(names.begin(), names.end() - 1, fits);
}

std::vector<std::string> chooseFiles(host::Window* window, const SecurityContext& asking, Choose what,
                                     std::span<const FileFilter> filters, const std::string& start) {
    // Indexed by Choose, so the order must follow that enum.
    constexpr host::FileDialog::Kind kKinds[] = {host::FileDialog::kOpenOne, host::FileDialog::kOpenMany,
                                                 host::FileDialog::kFolder};
    host::FileDialog dialog;
    dialog.kind = kKinds[size_t(what)];
    dialog.title = prompt(what == Choose::kFiles ? "Choose files for " : "Choose a file for ", asking);
    if (what != Choose::kFolder) dialog.button = "Open";
    dialog.filters = shownFilters(filters);
    std::error_code error;
    // A folder is used as it is, a file gives the folder that it is in: "/a/b.txt" begins in "/a".
    // An empty start stays empty, which leaves the choice to runDialog.
    dialog.folder = std::filesystem::is_directory(start, error)
                        ? start
                        : std::filesystem::path(start).parent_path().string();
    return runDialog(window, dialog);
}

std::string chooseSavePath(host::Window* window, const SecurityContext& asking, const std::string& name) {
    host::FileDialog dialog;
    dialog.kind = host::FileDialog::kSave;
    dialog.title = prompt("Save the file from ", asking);
    dialog.name = withoutGaps(name);
    const std::vector<std::string> chosen = runDialog(window, dialog);
    return chosen.empty() ? "" : chosen[0];
}
