#include "player/core/file_dialogs.h"

#include <filesystem>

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
    const std::u16string letters(text.begin(), text.end());  // names of hosts are ASCII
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
    std::string label = host::shownSiteName(domain.text());
    if (label == "local" || label.empty()) return "localhost";
    const std::string whole = label;
    while (widthOf(label) > kWidth) {
        const size_t dot = label.find('.', label.starts_with("...") ? 3 : 0);
        if (dot == label.npos) return "..." + whole.substr(whole.size() - std::min<size_t>(whole.size(), 30));
        label = "..." + label.substr(dot + 1);
    }
    return label;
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
