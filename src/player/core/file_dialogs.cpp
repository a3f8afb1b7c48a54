#include "player/core/file_dialogs.h"

#include <algorithm>
#include <filesystem>

#include "foundation/strings/utf.h"
#include "foundation/url.h"
#include "platform/host/dialog.h"
#include "platform/host/font.h"
#include "platform/host/site_name.h"
#include "platform/host/system.h"
#include "security/context.h"

namespace {

// In the order of the user's language.
std::string prompt(const char* text, const SecurityContext& asking) {
    const std::string site = siteLabel(asking), language = host::language();
    if (language == "ja") return site + " " + text;
    if (language == "ko") return site + text;
    return text + site;
}

int widthOf(const std::string& text) {
    constexpr int kSize = 13;
    std::u16string letters(text.size(), u'\0');
    letters.resize(utf8ToUtf16(text.data(), text.size(), letters.data(), letters.size()));
    return host::layoutText(host::findFont("Helvetica"), kSize, 0, letters.data(), int(letters.size())).width;
}

std::vector<host::Filter> shownFilters(std::span<const FileFilter> filters) {
    std::vector<host::Filter> shown;
    for (const FileFilter& filter : filters) {
        host::Filter entry{filter.description.empty() ? filter.extensions : filter.description, {}};
        for (size_t at = 0; at <= filter.extensions.size();) {
            const size_t end = std::min(filter.extensions.find(';', at), filter.extensions.size());
            const size_t dot = filter.extensions.find('.', at);
            if (dot < end) entry.endings.push_back(filter.extensions.substr(dot, end - dot));
            at = end + 1;
        }
        if (!entry.endings.empty()) shown.push_back(std::move(entry));
    }
    return shown;
}

}  // namespace

std::string siteLabel(const SecurityContext& asking) {
    constexpr int kWidth = 245;  // pixels
    CharBuffer domain;
    asking.url().getDomain(domain, true);
    const std::vector<std::string> names = host::siteNamesToFit(domain.text());
    if (names[0] == "local" || names[0].empty()) return "localhost";
    const auto fits = [](const std::string& name) { return widthOf(name) <= kWidth; };
    return *std::find_if(names.begin(), names.end() - 1, fits);
}

std::vector<std::string> chooseFiles(const SecurityContext& asking, Choose what,
                                     std::span<const FileFilter> filters, const std::string& start) {
    constexpr host::FileDialog::Kind kKinds[] = {host::FileDialog::kOpenOne, host::FileDialog::kOpenMany,
                                                 host::FileDialog::kFolder};
    host::FileDialog dialog;
    dialog.kind = kKinds[size_t(what)];
    dialog.title = prompt(what == Choose::kFiles ? "Choose files for " : "Choose a file for ", asking);
    if (what != Choose::kFolder) dialog.button = "Open";
    dialog.filters = shownFilters(filters);
    std::error_code error;
    dialog.folder = std::filesystem::is_directory(start, error)
                        ? start
                        : std::filesystem::path(start).parent_path().string();
    return host::runFileDialog(nullptr, dialog);
}

std::string chooseSavePath(const SecurityContext& asking, const std::string& name) {
    host::FileDialog dialog;
    dialog.kind = host::FileDialog::kSave;
    dialog.title = prompt("Save the file from ", asking);
    dialog.name = name;
    const std::vector<std::string> chosen = host::runFileDialog(nullptr, dialog);
    return chosen.empty() ? "" : chosen[0];
}
