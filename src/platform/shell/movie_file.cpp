#include "platform/shell/movie_file.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <memory>

#include "platform/host/file.h"
#include "player/movie/content_kind.h"
#include "vm1/object/ork1_object.h"

std::string problemOfFile(const std::string& path) {
    std::error_code error;  // no path, or a start folder that has been deleted
    const std::filesystem::path absolute = std::filesystem::absolute(path, error);
    const std::string found = error ? "" : host::existingPath(absolute);
    if (found.empty()) return "There is no such file.";
    if (std::filesystem::is_directory(found, error)) return "It is a folder.";
    if (!std::filesystem::is_regular_file(found, error)) return "It is a pipe or device. Save it as a file.";
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(found.c_str(), "rb"), std::fclose);
    if (!file) return errno == EACCES ? "You may not read it." : std::strerror(errno);
    uint8_t head[8];
    const size_t count = std::fread(head, 1, sizeof head, file.get());
    return contentKindOf(head, uint32_t(count)) == MovieThread::kNothing ? "It is no movie." : "";
}
