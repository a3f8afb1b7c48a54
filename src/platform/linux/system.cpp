#include "platform/host/system.h"

#include <glib.h>

namespace host {

std::string language() {
    std::string name = g_get_language_names()[0];  // such as "pt_BR.UTF-8"
    name.resize(std::min(name.find_first_of(".@"), name.size()));
    const std::string language = name.substr(0, name.find('_'));
    if (language == "C" || language == "POSIX" || language.empty()) return "en";
    if (language != "zh") return language;
    const bool traditional = name == "zh_TW" || name == "zh_HK" || name == "zh_MO";
    return traditional ? "zh-TW" : "zh-CN";
}

std::string normalizeUnicodeString(const std::string& text) {
    if (!g_utf8_validate_len(text.data(), text.size(), nullptr)) return text;
    g_autofree char* composed = g_utf8_normalize(text.c_str(), -1, G_NORMALIZE_NFC);
    return composed;
}

int launch(const std::vector<std::string>& command) {
    std::vector<char*> arguments;
    for (const std::string& word : command) arguments.push_back(const_cast<char*>(word.c_str()));
    arguments.push_back(nullptr);
    GPid process = 0;
    const bool runs = !command.empty() && g_spawn_async(nullptr, arguments.data(), nullptr, G_SPAWN_DEFAULT,
                                                        nullptr, nullptr, &process, nullptr);
    return runs ? process : 0;
}

}  // namespace host
