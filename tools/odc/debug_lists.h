// What a debugger has to know of a movie's action lists, and where these lie.
#pragma once

#include <map>
#include <vector>

#include "odc/ork1.h"

namespace odc {

// Where a list ends up is only known when the movie is complete. So the movie is built a second time, with
// the bytes of each list changed by a key of its own: where the two differ, the list lies.
class DebugLists {
  public:
    bool marks = false;                       // this is the second time
    std::map<std::string, Bytes> identities;  // of each movie that has one, by its file's name

    void add(const std::string& file, ListInformation information, Bytes* list);

    // The file for the debugger; empty for a movie without action lists. `twin` is the movie with marks.
    Bytes write(const std::string& file, const Bytes& movie, const Bytes& twin, const std::string& sourceName,
                std::string_view source) const;

  private:
    static uint8_t keyOf(size_t number) { return uint8_t(number % 255 + 1); }
    struct List {
        size_t size;
        ListInformation information;
    };
    std::map<std::string, std::vector<List>> lists_;
};

}  // namespace odc
