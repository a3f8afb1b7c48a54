/*
 * Keeps for one movie a table of line starts ordered by offset, the files these belong to, and its
 * breakpoints in two forms: locations, as the debugger names them, and offsets, as running scripts
 * compare them. A debug file fills the table through takeInformation, bytecode through addFile.
 * The queries by offset are binary searches, so the order has to hold after each addition. The
 * movie's own file ids are exchanged for session-wide numbers before they get into a location.
 */
#include "debug/session/movie_debug_data.h"

#include <algorithm>

#include "debug/session/debugger_session.h"

MovieDebugData::MovieDebugData(DebuggerSession& session, Movie& movie) : session(&session), movie(movie) {}

MovieDebugData::~MovieDebugData() {
    if (session) session->movieGone(*this);
}

// The first question for an id draws a number from the session and the map keeps it, so files,
// lines and breakpoints agree whichever asks first.
uint32_t MovieDebugData::numberOf(uint32_t fileId) {
    const auto [known, isNew] = fileNumbers_.try_emplace(fileId);
    if (isNew) known->second = session->nextFileNumber();
    return known->second;
}

bool MovieDebugData::takeInformation(std::span<const uint8_t> bytes) {
    DebugInformation found;
    if (!found.read(bytes)) return false;
    fileBytes.assign(bytes.begin(), bytes.end());
    fileIdentity = found.identity;
    for (DebugInformation::File& file : found.files) {
        const bool isKnown = std::ranges::any_of(files, [&](const File& f) { return f.id == file.id; });
        if (!isKnown) files.push_back({std::move(file), numberOf(file.id)});
    }
    for (const auto& [file, line, offset] : found.lines)
        lines_.push_back({offset, line << 16 | (numberOf(file) & 0xFFFF)});
    std::ranges::stable_sort(lines_, {}, &Line::offset);
    for (DebugInformation::Registers& registers : found.registers)
        registers_.try_emplace(registers.offset, std::move(registers));
    // Has to come after the lines, because setBreakpoint refuses a location that is not among
    // them.
    for (uint32_t location : found.breakpoints)
        setBreakpoint((location & ~0xFFFFu) | (numberOf(location & 0xFFFF) & 0xFFFF));
    return true;
}

// Bytecode tells by itself when it reaches a line, so no offsets are known.
uint32_t MovieDebugData::addFile(std::string name, const std::set<uint32_t>& lines) {
    const uint32_t number = session->nextFileNumber();
    files.push_back({{number, 0, std::move(name), ""}, number});
    // kNone is the greatest offset there is, so appending these keeps the table in order.
    for (uint32_t line : lines) lines_.push_back({debugger::kNone, line << 16 | (number & 0xFFFF)});
    return number;
}

// --- Lines

size_t MovieDebugData::lineIndexAt(uint32_t offset) const {
    // With line starts at 10 and 20, offset 5 gives 0, 15 gives 1 and 20 gives 2; the entry before
    // the result is the line that holds the offset.
    return size_t(std::ranges::upper_bound(lines_, offset, {}, &Line::offset) - lines_.begin());
}

bool MovieDebugData::beginsLine(uint32_t offset) const {
    const size_t behind = lineIndexAt(offset);
    return behind && lines_[behind - 1].offset == offset;
}

uint32_t MovieDebugData::locationAt(uint32_t offset) const {
    const size_t behind = lineIndexAt(offset);
    return behind ? lines_[behind - 1].location : 0;
}

uint32_t MovieDebugData::lineStartBefore(uint32_t offset) const {
    const size_t behind = lineIndexAt(offset);
    return behind ? lines_[behind - 1].offset : debugger::kNone;
}

uint32_t MovieDebugData::lineStartBehind(uint32_t offset) const {
    const size_t behind = lineIndexAt(offset);
    return behind < lines_.size() ? lines_[behind].offset : debugger::kNone;
}

const DebugInformation::Registers* MovieDebugData::registersAt(uint32_t functionOffset) const {
    const auto found = registers_.find(functionOffset);
    return found == registers_.end() ? nullptr : &found->second;
}

// --- Breakpoints

bool MovieDebugData::setBreakpoint(uint32_t location) {
    // One line may start at several offsets, so the search goes on after the first match.
    bool found = false;
    for (const Line& line : lines_) {
        if (line.location != location) continue;
        breakOffsets_.insert(line.offset);
        found = true;
    }
    if (found) breakpoints_.insert(location);
    return found;
}

void MovieDebugData::clearBreakpoint(uint32_t location) {
    if (!breakpoints_.erase(location)) return;
    for (const Line& line : lines_) {
        if (line.location == location) breakOffsets_.erase(line.offset);
    }
}

void MovieDebugData::clearBreakpoints() {
    breakpoints_.clear();
    breakOffsets_.clear();
}
