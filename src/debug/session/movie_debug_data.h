#pragma once

#include <map>
#include <optional>
#include <set>

#include "debug/session/debug_information.h"
#include "player/movie/movie.h"

class DebuggerSession;

// What a debugger knows about a movie. It goes with the movie.
//
// Files have numbers of their own in each movie's debug information, and one over all movies in what goes to
// the debugger; "location" always means the latter.
class MovieDebugData final : public MovieAttachment {
  public:
    MovieDebugData(DebuggerSession& session, Movie& movie);
    ~MovieDebugData() override;

    static MovieDebugData* find(const Movie* movie) {  // null: nothing is known about it
        return movie ? static_cast<MovieDebugData*>(movie->attachment.get()) : nullptr;
    }

    bool takeInformation(std::span<const uint8_t> bytes);  // false: refused
    // One that bytecode names, with the lines that have code; the answer is its number.
    uint32_t addFile(std::string name, const std::set<uint32_t>& lines);
    bool matchesMovie() const { return !fileIdentity || !identity || *fileIdentity == *identity; }

    // --- Lines, by offsets in the movie
    bool beginsLine(uint32_t offset) const;
    uint32_t locationAt(uint32_t offset) const;       // 0 before the first line
    uint32_t lineStartBefore(uint32_t offset) const;  // or at it; debugger::kNone: there is none
    uint32_t lineStartBehind(uint32_t offset) const;
    const DebugInformation::Registers* registersAt(uint32_t functionOffset) const;  // null: it names none

    bool setBreakpoint(uint32_t location);  // false: no line is there
    void clearBreakpoint(uint32_t location);
    void clearBreakpoints();
    bool breaksAt(uint32_t offset) const { return breakOffsets_.contains(offset); }
    const std::set<uint32_t>& breakpoints() const { return breakpoints_; }

    DebuggerSession* session;  // null once it is gone
    Movie& movie;
    bool isDebugged = false;    // it has its debug information, be it empty
    bool hasDebugFile = false;  // as its tags say
    bool awaitsFile = false;    // which is being loaded
    bool recordSent = false;
    std::optional<DebugInformation::Identity> identity, fileIdentity;
    std::vector<uint8_t> fileBytes;
    struct File : DebugInformation::File {
        uint32_t number;  // over all movies
    };
    std::vector<File> files;

  private:
    uint32_t numberOf(uint32_t fileId);
    size_t lineIndexAt(uint32_t offset) const;  // of the first line behind it

    struct Line {
        uint32_t offset, location;
    };
    std::vector<Line> lines_;  // by offset
    std::map<uint32_t, uint32_t> fileNumbers_;
    std::map<uint32_t, DebugInformation::Registers> registers_;
    std::set<uint32_t> breakpoints_, breakOffsets_;
};
