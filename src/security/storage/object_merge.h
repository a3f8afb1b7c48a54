#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

// One stored object, and two who have changed it since they last agreed: a movie that wants to write its
// file, and whoever has written that meanwhile, another window, the other script machine or another version.
// Each member stays as the one who has changed it wants it; where both have, the movie wins, unless
// it yields.

struct ObjectVersions {
    std::span<const uint8_t>
        known;  // the file as the movie would have written it when it last read or wrote it
    std::span<const uint8_t> own;               // the file that it wants to write now
    std::span<const std::string> leftOut = {};  // members that it could not write, and so has not changed
    std::span<const uint8_t> there;             // the file as it is
    // What others have done with that. A file that nobody has touched may still hold what the movie cannot
    // read, or wrote in another encoding. One that was made anew after the user had deleted it gets all that
    // the movie has beside what others have written.
    enum class Since : uint8_t { kUntouched, kReplaced, kRemoved, kMadeAnew } since = Since::kUntouched;
    bool yields = false;
};

struct MergedObject {
    std::vector<uint8_t> file;  // to be written
    bool hasData;
    // What others have changed and the movie's data show from now on. Scripts may hold the objects in the
    // data, and go on to change them: so only simple values are replaced.
    std::vector<uint8_t> changes;      // as data of a stored object; empty: none
    std::vector<std::string> removed;  // names of members
};

// Nothing: the movie's own file is the right one, as nobody else has changed anything, or has left what
// cannot be taken apart. `readsAmf3`: the movie can take changes in that encoding.
std::optional<MergedObject> mergeObjectFiles(const ObjectVersions& versions, bool readsAmf3);
