/*
 * Keeps the folder in a function-local static, so that threads racing to the first call make just
 * one and its destructor runs at a normal exit.
 */
#include "platform/linux/temporary_folder.h"

#include <stdlib.h>
#include <unistd.h>

#include <filesystem>

namespace host {
namespace {

struct TemporaryFolder {
    std::string path;
    pid_t owner = getpid();

    TemporaryFolder() {
        std::error_code error;
        std::filesystem::path parent = std::filesystem::temp_directory_path(error);
        if (error) parent = "/tmp";
        std::string name = parent / "zindo-XXXXXX";
        // mkdtemp writes the random letters into name itself. When it fails, path stays empty, and
        // the destructor then removes nothing.
        if (mkdtemp(name.data())) path = name;
    }

    ~TemporaryFolder() {
        if (path.empty() || getpid() != owner) return;  // a forked child leaves it to its parent
        std::error_code error;
        std::filesystem::remove_all(path, error);
    }
};

}  // namespace

const std::string& temporaryFolder() {
    static const TemporaryFolder folder;
    return folder.path;
}

}  // namespace host
