#include "platform/host/system.h"

#include <glib.h>

#include <filesystem>
#include <fstream>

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

// By the first word of the command line: only the owner can see which file a process runs.
bool isRunning(const std::string& program) {
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator("/proc", error)) {
        std::ifstream file(entry.path() / "cmdline");
        std::string command;
        std::getline(file, command, '\0');
        const std::string name = command.substr(command.rfind('/') + 1);
        if (!name.empty() && g_ascii_strcasecmp(name.c_str(), program.c_str()) == 0) return true;
    }
    return false;
}

}  // namespace host
