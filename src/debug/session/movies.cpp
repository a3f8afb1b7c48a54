// The movies that a debugger sees, with their files, lines and breakpoints.
#include <algorithm>
#include <cstring>
#include <memory>

#include "debug/profiler/profiler_output.h"
#include "debug/session/debugger_session.h"
#include "debug/vm2/kob_debug_info.h"
#include "foundation/strings/byte_text.h"
#include "player/calls/load.h"
#include "player/core/load_target.h"
#include "player/core/player.h"
#include "player/core/url_request.h"
#include "player/movie/tag_reader.h"
#include "player/movie/tags.h"

using debugger::Notice;

namespace {

// The file beside the movie.
class DebugFileTarget final : public LoadTarget {
  public:
    DebugFileTarget(DebuggerSession& session, Movie& movie)
        : LoadTarget(movie.player->gc, NavigationKind::kData, false), session_(session), movie_(movie) {}

    bool onOpen() override {
        movie = &movie_;
        return true;
    }
    bool onProgress(const uint8_t* data, uint32_t count) override {
        constexpr size_t kLongest = 64 << 20;
        // The comma first runs onEnd, which drops what has been gathered and hands the session an
        // empty file, and then makes the answer false.
        if (bytes_.size() + count > kLongest) return onEnd(false), false;
        bytes_.insert(bytes_.end(), data, data + count);
        return true;
    }
    void onEnd(bool success) override {
        if (!success) bytes_.clear();  // then nothing is known, and the debugger still connects
        session_.takeDebugFile(movie_, bytes_);
    }

  private:
    DebuggerSession& session_;
    Movie& movie_;
    std::vector<uint8_t> bytes_;
};

// "movie.zmv?a=1" has "movie.zmx?a=1".
std::string debugFileOf(const std::string& movie) {
    constexpr size_t kEnding = 4;
    // Without a query find gives npos, which min turns into the length. In "movie.zmv?a=1" query
    // is 9, the ending is compared from 5 on, and the character at 8 becomes 'x'.
    const size_t query = std::min(movie.find('?'), movie.size());
    std::string file = movie;
    if (query >= kEnding && !movie.compare(query - kEnding, kEnding, ".zmv")) {
        file[query - 1] = 'x';
    } else {
        // Any other name gets the ending added before its query: "movie?a=1" becomes
        // "movie.zmx?a=1".
        file.insert(query, ".zmx");
    }
    return file;
}

uint32_t debugIdOf(const MovieDebugData& data) {
    // The first four bytes of the identity; 0 stands for none, and announceMovie then sends no
    // kMovie.
    uint32_t id = 0;
    if (data.identity) std::memcpy(&id, data.identity->data(), sizeof id);
    return id;
}

}  // namespace

// --- Movies that come

void DebuggerSession::readTag(Movie& movie, int tagCode, TagReader& body) {
    MovieDebugData& data = dataOf(movie);
    if (tagCode == kTagDebugId) {
        DebugInformation::Identity found;
        // A tag that is too short leaves the identity unset, and matchesMovie then has nothing to
        // object to.
        if (body.readBytes(found.data(), uint32_t(found.size())) == found.size()) data.identity = found;
    } else {
        if (tagCode == kTagEnableDebugging2) body.readU16();
        // A movie of the second machine may be but the loader of the one that is being worked on.
        const bool decides = movie.isRoot() || (player_.rootMovie->usesOrk2() && !hasTried_);
        // Once a debugger is attached, a movie that comes later does not replace the password.
        if (decides && !isAttached()) {
            const auto* const password = reinterpret_cast<const char*>(body.here());
            // The text ends at its 0 byte or, when it has none, with the tag.
            password_ = std::string(password, strnlen(password, body.remaining()));
            hasTried_ = false;
        }
    }
    // The tags come one by one, so the flag gathers over the calls. kTagEnableDebugging1 alone
    // does not set it.
    data.hasDebugFile |= tagCode != kTagEnableDebugging1;
    // A second tag of the same movie ends here when the first has already started the load or
    // marked the movie as debugged.
    if (!data.hasDebugFile || !isEnabled() || data.isDebugged || data.awaitsFile) return;
    if (movie.usesOrk2()) {
        data.isDebugged = true;  // its code says all by itself
    } else {
        loadDebugFile(data);
    }
    // Comes last, because holdsBack goes by the awaitsFile and isDebugged that the lines above
    // have just set.
    if (holdsBack(movie)) movie.startWithStep();
}

// So that breakpoints hold from its first action on.
bool DebuggerSession::holdsBack(const Movie& movie) const {
    const MovieDebugData* data = MovieDebugData::find(&movie);
    if (!data || !isEnabled() || !(data->awaitsFile || data->isDebugged)) return false;
    // Until a connection has been tried, a movie with debug information waits in any case; after
    // that only while a debugger is attached and the file is still on its way.
    return !hasTried_ || (isAttached() && data->awaitsFile);
}

void DebuggerSession::loadDebugFile(MovieDebugData& data) {
    static constexpr const char* kResource = "res://RESOURCE_ID_";
    const std::string address = data.movie.url.text.text();
    // Such a movie has no file beside it, so it goes on at once with no bytes, as after a failed
    // load.
    if (address.empty() || matchPrefixNoCase(address.c_str(), kResource))
        return takeDebugFile(data.movie, {});
    // Set before the load starts, because takeDebugFile clears it; in the other order, an answer
    // that came at once would leave the movie waiting for good.
    data.awaitsFile = true;
    // The player itself reads it, not the movie, which may be shut out of its own folder.
    auto request = std::make_unique<UrlRequest>(player_, nullptr);
    request->url.assign(debugFileOf(address).c_str());
    request->loadTarget = std::make_unique<DebugFileTarget>(*this, data.movie);
    load_calls::start(player_, std::move(request));
}

void DebuggerSession::takeDebugFile(Movie& movie, std::span<const uint8_t> bytes) {
    MovieDebugData& data = dataOf(movie);
    // Cleared even if the information is refused, or allHaveArrived would wait for this movie
    // without end.
    data.awaitsFile = false;
    if (!data.takeInformation(bytes)) return;
    data.isDebugged = true;
    identityWarned_ = false;
    if (player_.profilerOutput) player_.profilerOutput->movieRegistered();
    // Without a debugger the information is just kept.
    if (!isAttached()) return;
    updateMachine();
    // The option is asked first, so recordSent stays false while it is off and the records can
    // still go out later.
    if (options_.movieRecords && !std::exchange(data.recordSent, true)) sendMovieRecords(indexOf(&data));
    // The files go first, since the locations of the breakpoints contain their numbers; kFilesDone
    // closes the list. Only then is the player asked to break.
    announceMovie(data);
    sendBreakpoints(data);
    send(Notice::kFilesDone);
    checkIdentities();
    reason_ = Reason::kStart;
    player_.requestDebuggerBreak();
}

void DebuggerSession::readCode(ork2::KobDebugInfo& code) {
    MovieDebugData& data = dataOf(*code.movie);
    code.read(data);
    data.isDebugged |= !code.sources().empty();
}

// Code that comes while a debugger is there waits for its breakpoints.
void DebuggerSession::codeLoaded(Movie& movie, ork2::KobDebugInfo& code) {
    MovieDebugData& data = dataOf(movie);
    // Counted before reading, so that only the files behind this index are announced, and none of
    // them twice.
    const size_t known = data.files.size();
    readCode(code);
    if (data.files.size() == known) return;
    announceMovie(data, known);
    reason_ = Reason::kStart;
    player_.requestDebuggerBreak();
}

// A movie that names no debug file is only debugged when the user wants it.
bool DebuggerSession::allHaveArrived() const {
    const auto isDebugged = [](const MovieDebugData* data) { return data && data->isDebugged; };
    const auto hasArrived = [](const MovieDebugData* data) {
        // An emptied place counts as arrived, and so does a movie that has failed; otherwise
        // either would hold up the others for good.
        return !data || (!data->awaitsFile && (data->movie.hasEnded() || data->movie.hasFailed()));
    };
    return std::ranges::any_of(movies_, isDebugged) && std::ranges::all_of(movies_, hasArrived);
}

MovieDebugData& DebuggerSession::dataOf(Movie& movie) {
    if (!movie.attachment) {
        // The movie owns the data, while movies_ has a bare pointer to it, which movieGone sets to
        // null when the data is destroyed. The position in movies_ is the index that the debugger
        // gets to see.
        auto data = std::make_unique<MovieDebugData>(*this, movie);
        movies_.push_back(data.get());
        movie.attachment = std::move(data);
    }
    return *MovieDebugData::find(&movie);
}

// Others than debugged ones get a place in the list, too.
void DebuggerSession::noteLoadedMovies() {
    for (Movie* movie : player_.loadedMovies) {
        const bool isComplete = movie->hasEnded() && movie->contentKind == Movie::kMovie;
        if (!isComplete || movie->attachment) continue;
        MovieDebugData& data = dataOf(*movie);
        if (options_.movieRecords && !std::exchange(data.recordSent, true)) sendMovieRecords(indexOf(&data));
    }
}

// --- Movies that go

void DebuggerSession::movieStopped(Movie& movie) {
    MovieDebugData* data = MovieDebugData::find(&movie);
    if (!data) return;
    if (data->isDebugged && isAttached()) {
        // Files and breakpoints have to be named before the reset below, which destroys the data
        // that lists them.
        for (const MovieDebugData::File& file : data->files)
            Writer(*this, Notice::kFileGone)->writeU32(file.number);
        if (!data->breakpoints().empty()) {
            Writer out(*this, Notice::kBreakpointsGone);
            out->writeU32(uint32_t(data->breakpoints().size()));
            for (uint32_t location : data->breakpoints()) out->writeU32(location);
        }
    }
    movie.attachment.reset();
}

// Its place stays empty: the numbers of the others do not change.
void DebuggerSession::movieGone(MovieDebugData& data) {
    // Asked for before the place is emptied, since the search would not find the data afterwards.
    const uint32_t index = indexOf(&data);
    if (stoppedIn_ == &data) stoppedIn_ = nullptr;
    if (index < movies_.size()) movies_[index] = nullptr;
    // The place is null by now, so the record consists of the index and a 0 and tells that the
    // movie is gone.
    if (isAttached() && options_.movieRecords) sendMovieRecords(index);
}

// --- What is said about them

MovieDebugData* DebuggerSession::dataAt(uint32_t index) const {
    return index < movies_.size() ? movies_[index] : nullptr;
}

uint32_t DebuggerSession::indexOf(const MovieDebugData* data) const {
    constexpr uint32_t kNoMovie = 0xFFFF;
    // A null pointer must not be searched for: it would match the emptied place of a movie that
    // has gone.
    const auto found = data ? std::ranges::find(movies_, data) : movies_.end();
    return found == movies_.end() ? kNoMovie : uint32_t(found - movies_.begin());
}

void DebuggerSession::announceMovie(MovieDebugData& data, size_t firstFile) {
    const uint32_t index = indexOf(&data);
    if (const uint32_t id = debugIdOf(data)) {
        Writer out(*this, Notice::kMovie);
        out->writeU32(id);
        out->writeU32(index);
    }
    // With five files and firstFile 3, only the last two are sent.
    for (const MovieDebugData::File& file : std::span(data.files).subspan(firstFile)) {
        Writer out(*this, Notice::kFile);
        out->writeU32(file.number);
        out->writeU32(file.attributes);
        out->writeCString(file.name.c_str());
        out->writeCString(file.source.c_str());
        out->writeU32(index);
    }
}

void DebuggerSession::sendBreakpoints(const MovieDebugData& data) {
    Writer out(*this, Notice::kBreakpoints);
    out->writeU32(uint32_t(data.breakpoints().size()));
    for (uint32_t location : data.breakpoints()) out->writeU32(location);
}

void DebuggerSession::checkIdentities() {
    const bool allMatch = std::ranges::all_of(
        movies_, [](const MovieDebugData* data) { return !data || data->matchesMovie(); });
    // Warned of once, until takeDebugFile takes another file and resets the flag. The exchange
    // runs only on a mismatch, so a match does not use up the warning.
    if (!allMatch && !std::exchange(identityWarned_, true)) send(Notice::kWrongIdentity);
}

void DebuggerSession::sendMovieRecords(uint32_t wanted) {
    constexpr uint32_t kAll = 0xFFFF;
    // 0xFFFF asks for the whole list from 0 on, any other number for the one record at that index.
    const uint32_t first = wanted == kAll ? 0 : wanted;
    const uint32_t count = wanted == kAll ? uint32_t(movies_.size()) : 1;
    Writer out(*this, Notice::kMovieRecords);
    out->writeU16(uint16_t(count));
    for (uint32_t index = first; index < first + count; ++index) {
        const MovieDebugData* data = dataAt(index);
        out->writeU32(index);
        out->writeU32(data ? toWord(&data->movie) : 0);
        // The record of an empty place ends here, so whoever reads it has to look at the address
        // before going on.
        if (!data) continue;
        const Movie& movie = data->movie;
        out->writeU8(data->fileBytes.empty());
        out->writeU8(movie.usesOrk2());
        out->writeU16(0);
        out->writeU32(movie.bytes ? movie.bytes->size() : 0);
        out->writeU32(uint32_t(data->fileBytes.size()));
        out->writeU32(debugIdOf(*data));
        for (int i = 0; i < 3; ++i) out->writeU32(0);
        out->writeCString("");
        out->writeCString(movie.url.text.text());
        out->writeCString("");
        out->writeU32(0);
    }
}

void DebuggerSession::sendMovieBytes(uint32_t index) {
    const MovieDebugData* data = dataAt(index);
    const MovieBytes* bytes = data ? data->movie.bytes.get() : nullptr;
    // An index without a movie is answered too, with an empty body.
    send(Notice::kMovieBytes, bytes ? std::span(bytes->data(), bytes->size()) : std::span<const uint8_t>());
}

void DebuggerSession::sendDebugBytes(uint32_t index) {
    const MovieDebugData* data = dataAt(index);
    send(Notice::kDebugBytes, data ? std::span<const uint8_t>(data->fileBytes) : std::span<const uint8_t>());
}

void DebuggerSession::setBreakpoint(uint32_t location) {
    // The search ends with the first movie that has the line, as files are numbered over all
    // movies.
    const bool isSet = std::ranges::any_of(
        movies_, [location](MovieDebugData* data) { return data && data->setBreakpoint(location); });
    if (!isSet && !options_.notifyOnFailure) return;
    Writer out(*this, Notice::kBreakpoints);
    // The same form as in sendBreakpoints: a count, here 1 or 0, and the location if there is one.
    // A failure gets here only if the debugger has asked to be notified.
    out->writeU32(isSet);
    if (isSet) out->writeU32(location);
}
