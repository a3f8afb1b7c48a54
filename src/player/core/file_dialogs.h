#pragma once

#include <span>
#include <string>
#include <vector>

class SecurityContext;

namespace host {
struct Window;
}

// Dialogs in which a script has the user choose files. Each names the site that asks. They run the event loop
// until the user answers, and the movie plays on meanwhile: call them from no script. They belong to the
// movie's own window, wherever the user works.

struct FileFilter {
    std::string description;
    std::string extensions;  // "*.jpg;*.png"; what has no "." does not count, ".*" is every file
};

enum class Choose { kFile, kFiles, kFolder };

// Absolute paths; none when the user cancels. `start`: a file or folder to begin with, or empty.
std::vector<std::string> chooseFiles(host::Window* window, const SecurityContext& asking, Choose what,
                                     std::span<const FileFilter> filters = {}, const std::string& start = {});
// Empty: cancelled.
std::string chooseSavePath(host::Window* window, const SecurityContext& asking, const std::string& name);

// What a dialog calls the site of a movie: its domain, or "localhost". Of a long name the end is shown, which
// is the part that its owner cannot choose freely.
std::string siteLabel(const SecurityContext& asking);
