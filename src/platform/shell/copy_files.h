#pragma once

#include <filesystem>
#include <string>
#include <system_error>

// What happens when there is something of that name already. kNumber takes "Report 1.txt" up to
// "Report 9.txt".
enum class OnClash { kFail, kReplace, kNumber };

// Copies a file or a whole folder into `folder`, with its permissions, times and the symbolic links in it,
// under its own name or another. A link as the source stands for what it leads to. A copy that fails leaves
// nothing behind, and what it was to replace is there again.
std::error_code copyFileSystemObject(const std::filesystem::path& source, const std::filesystem::path& folder,
                                     OnClash onClash, const std::string& newName = {},
                                     std::filesystem::path* copy = nullptr);
