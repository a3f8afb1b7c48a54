/*
 * Builds the profile's records in one buffer and sends them as chunks to a file or to the
 * debugger. Small records go through Record, longer contents are appended behind them, and flush()
 * puts the header in front, hands the chunk to the current target and empties the buffer. Texts
 * pass through nameId(), which writes a text itself only the first time in a stream. close()
 * flushes and then raises the stream number, so the next reader gets the texts again.
 */
#include "debug/profiler/profiler_output.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "api/integration/core.h"
#include "debug/profiler/paged_file.h"
#include "debug/profiler/script_profiler.h"
#include "debug/session/debugger_session.h"
#include "foundation/clock.h"
#include "foundation/file_system.h"
#include "foundation/player_globals.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "security/context.h"
#include "vm2/exec/sampler.h"

using debugger::Notice;

// A small record; it is in the buffer when this object goes.
class ProfilerOutput::Record {
  public:
    // The end moves only in the destructor, so nothing else may go into the buffer while a Record
    // lives. Its users make it a temporary that is gone at the semicolon.
    Record(Buffer& buffer, Tag tag) : buffer_(buffer), end_(buffer.room()) { *end_++ = uint8_t(tag); }
    // The tag tells how many bytes the number has.
    Record(Buffer& buffer, Tag tag, uint32_t number)
        : Record(buffer, Tag(uint8_t(tag) + sizeOf(number) - 1)) {
        add(&number, sizeOf(number));
    }
    Record(Buffer& buffer, Tag tag, uint64_t time, uint32_t number)
        : Record(buffer, Tag(uint8_t(tag) + sizeOf(number) - 1)) {
        this->time(time).add(&number, sizeOf(number));
    }
    ~Record() { buffer_.appendUpTo(end_); }
    Record(const Record&) = delete;
    Record& operator=(const Record&) = delete;

    Record& time(uint64_t microseconds) { return add(&microseconds, sizeof microseconds); }

  private:
    // The low bytes of the number are copied from its start in memory, which relies on a
    // little-endian machine.
    static uint32_t sizeOf(uint32_t number) {
        return number < 1 << 8 ? 1 : number < 1 << 16 ? 2 : number < 1 << 24 ? 3 : 4;
    }
    Record& add(const void* data, uint32_t count) {
        std::memcpy(end_, data, count);
        end_ += count;
        return *this;
    }

    Buffer& buffer_;
    uint8_t* end_;
};

void ProfilerOutput::Buffer::makeRoom(size_t count) {
    constexpr size_t kAtFirst = kLarge + 4096;  // most chunks need no more
    // The header's 8 bytes count as used from the start, so the first record lands behind the
    // place that chunk() fills in later. Resizing may move the bytes, which is why both the end
    // and last_ are set again.
    const size_t used = kHeader + size();
    bytes_.resize(std::max({kAtFirst, bytes_.size(), 2 * used, used + count + kPiece}));
    *end_ = bytes_.data() + used;
    last_ = bytes_.data() + bytes_.size() - kPiece;
}

void ProfilerOutput::Buffer::append(const void* data, size_t count) {
    makeRoomFor(count);
    *end_ = std::copy_n(static_cast<const uint8_t*>(data), count, *end_);
}

std::span<const uint8_t> ProfilerOutput::Buffer::chunk() {
    const uint32_t header[] = {uint32_t(size()), kChunk};
    static_assert(sizeof header == kHeader);
    std::memcpy(bytes_.data(), header, sizeof header);
    // This points into the buffer itself and holds only until the buffer grows or is cleared.
    return std::span(bytes_).first(kHeader + size());
}

void ProfilerOutput::Buffer::clear() {  // what a large movie has needed goes back
    constexpr size_t kUsual = 1 << 20;
    // With both pointers null, the next room() sees the end at last_ and allocates anew.
    if (bytes_.size() > kUsual) bytes_ = {}, last_ = nullptr;
    *end_ = bytes_.empty() ? nullptr : bytes_.data() + kHeader;
}

// For id 300 one byte follows: the mark is 0xC0, 300 >> 6 is 4, so the first byte is 0xC4, and the
// low six bits, 44, give 0xAC. An id takes six bytes at most, so two of them fit into the 12 of
// bytes_.
void ProfilerOutput::MethodName::add(uint32_t id) {
    constexpr uint32_t kLimits[] = {0x80, 0x800, 0x10000, 0x200000, 0x4000000};
    uint32_t following = 0;
    while (following < std::size(kLimits) && id >= kLimits[following]) ++following;
    const uint32_t mark = following ? 0xFF00u >> (following + 1) & 0xFF : 0;
    bytes_[length_++] = uint8_t(mark | id >> 6 * following);
    while (following--) bytes_[length_++] = uint8_t(0x80 | (id >> 6 * following & 0x3F));
}

ProfilerOutput& ProfilerOutput::of(Player& player) {
    if (!player.profilerOutput) player.profilerOutput = new ProfilerOutput(player);
    return *player.profilerOutput;
}

ProfilerOutput::ProfilerOutput(Player& player) : player_(player), startTime_(readMicroseconds()) {
    const Configuration& config = player.globals->config;
    if (!config.profilingOutputFileEnable) return;
    target_ = Target::kFile;
    fileContentControl_ = config.profileFunctionEnable;
    // If scripts control the file's content, lines are held back until writeProfileSwitch(true).
    collecting_ = !fileContentControl_;
    frameTimes = config.frameProfilingEnable;
    renderTimes = config.rendererProfilingEnable;
}

// Defined here because the unique_ptr members need the complete PagedFile and ScriptProfiler,
// which the header only declares.
ProfilerOutput::~ProfilerOutput() = default;

// --- Where it goes

void ProfilerOutput::startForDebugger() {
    close();  // also what a debugger that was suddenly gone has not read, and names that nobody has asked for
    // Set after close(), so that what was waiting for a file still goes there.
    target_ = Target::kDebugger;
    collecting_ = true;
    frameTimes = renderTimes = false;
    if (player_.ork2) watchScripts(*player_.ork2);
}

// The scripts are still watched: one of their calls may be what has found the debugger gone.
void ProfilerOutput::stopForDebugger() {
    // A profile that goes to a file is left running.
    if (!servesDebugger()) return;
    target_ = Target::kNone;
    frameTimes = renderTimes = false;
    buffer_.clear();
}

void ProfilerOutput::setContentControl(bool on) {
    debuggerContentControl_ = on;
    collecting_ = !on;
}

bool ProfilerOutput::scriptsControl() const {
    return writesFile() ? fileContentControl_ : servesDebugger() && debuggerContentControl_;
}

// The sampler tells of the same scripts, and only one of the two shall slow them down.
void ProfilerOutput::watchScripts(ork2::PlayerVmCore& core) {
    if (isEnabled() && !scripts_ && !core.sampler->enabled)
        scripts_ = std::make_unique<ork2::ScriptProfiler>(core, *this);
}

void ProfilerOutput::close() {
    flush();
    file_.reset();
    // Without this, the new stream would lack the address of the scripts if they are still those
    // of the same movie.
    lastCodeUrl_.clear();
    // From here each known name owes its text again, while its number stays.
    ++stream_;
}

void ProfilerOutput::flushIfLarge() {
    if (buffer_.size() > kLarge) flush();
}

void ProfilerOutput::flush() {
    // Keeps chunks with an empty body out of the stream.
    if (!buffer_.size()) return;
    const std::span<const uint8_t> chunk = buffer_.chunk();
    if (servesDebugger()) {
        DebuggerSession* session = player_.debuggerSession;
        auto send = [session](const void* data, uint32_t count) {
            DebuggerSession::Writer out(*session, Notice::kProfile);
            out->writeU32(count);
            out->writeBytes({static_cast<const uint8_t*>(data), count});
        };
        // The first message may find the debugger gone, which empties the buffer.
        if (session && session->isAttached()) send(chunk.data(), Buffer::kHeader);
        // The size is asked again because clear() may have released the memory that the chunk
        // points to.
        if (session && session->isAttached() && buffer_.size())
            send(chunk.data() + Buffer::kHeader, uint32_t(chunk.size() - Buffer::kHeader));
    } else if (writesFile()) {
        // The file is made at the first flush that has something to write, so a player that
        // records nothing leaves none.
        if (!file_) beginFile();
        // Half a chunk would spoil all that follows.
        if (file_ && !file_->write(chunk)) target_ = Target::kNone;
    }
    buffer_.clear();
}

void ProfilerOutput::beginFile() {
    PlatformPath folder;
    if (!player_.globals->getLogsFolder(folder)) return;
    FileSystem& files = player_.globals->files();
    PlatformPath path;
    for (double time = std::floor(getTimeSince1970Ms() + 0.5);; ++time) {  // another player's may be there
        path = folder;
        // The name holds whole milliseconds, and each name already taken moves it on by one.
        path.appendComponent(("zindoprof_" + std::to_string(int64_t(time)) + ".dat").c_str());
        if (!files.exists(path)) break;
    }
    if (PlatformFileWriter* const file = files.openForWrite(path, FileSystem::kReplace))
        file_ = std::make_unique<PagedFile>(file);
}

// --- Records

uint32_t ProfilerOutput::nameId(std::string_view text) {
    // The number is the count of names known before, so the first is 0. Streams begin at 1, so a
    // new entry with stream 0 cannot pass for one already written.
    auto [entry, isNew] = names_.try_emplace(std::string(text), Name{uint32_t(names_.size()), 0});
    Name& name = entry->second;
    if (name.stream == stream_) return name.id;
    name.stream = stream_;
    Record(buffer_, Tag::kName, name.id);
    // One more than the size takes the closing 0 byte along.
    buffer_.append(entry->first.c_str(), entry->first.size() + 1);
    return name.id;
}

void ProfilerOutput::repeatNames() {
    // Every text is already in the map, so nameId() inserts nothing while the loop walks over it.
    for (const auto& [text, name] : names_) nameId(text);
    allNamesIn_ = stream_;
}

void ProfilerOutput::writeHeader() {
    constexpr uint32_t kVersion = 0x08000000, kContentControls = 1;
    const uint32_t flags = kVersion | (scriptsControl() ? kContentControls : 0);
    Record(buffer_, Tag::kHeader);
    buffer_.append(&flags, sizeof flags);
}

void ProfilerOutput::movieRegistered() {
    if (writesFile()) writeHeader();
}

void ProfilerOutput::writePlayerRecord(ProfileRecord record) {
    const bool isRender = record == ProfileRecord::kRenderBegin || record == ProfileRecord::kRenderEnd;
    if (!isEnabled() || !(isRender ? renderTimes : frameTimes)) return;
    const SecurityContext* context = player_.currentMovie ? player_.currentMovie->securityContext : nullptr;
    if (!isRender && context && context->isTrusted()) return;
    // The value of a ProfileRecord is itself the tag. Frame times count from the creation of this
    // object, render times are the clock's own.
    Record(buffer_, Tag(record)).time(clock_.microseconds() - (isRender ? 0 : startTime_));
    flushIfLarge();
}

void ProfilerOutput::writeMovie(const Movie& movie) {
    // Asked for first, because nameId() may write a record of its own, which must not land inside
    // the movie's.
    const uint32_t url = nameId(movie.url.text.text());
    const std::span<const uint8_t> bytes =
        movie.bytes ? std::span<const uint8_t>(movie.bytes->data(), movie.bytes->size())
                    : std::span<const uint8_t>();
    Record(buffer_, Tag::kMovie, url);
    const auto length = uint32_t(bytes.size());
    buffer_.append(&length, sizeof length);
    buffer_.append(bytes.data(), length);
    // Flushing comes after the whole record, so a movie far larger than kLarge still lies in a
    // single chunk.
    flushIfLarge();
}

void ProfilerOutput::writeCodeUrl(const char* url) {
    // An address is written only when it differs from the last one in this stream.
    if (!isEnabled() || lastCodeUrl_ == url) return;
    lastCodeUrl_ = url;
    Record(buffer_, Tag::kCodeUrl, nameId(url));
}

void ProfilerOutput::writeProfileSwitch(bool on) {
    if (!scriptsControl()) return;
    collecting_ = on;
    Record(buffer_, on ? Tag::kSwitchedOn : Tag::kSwitchedOff).time(clock_.microseconds());
}

void ProfilerOutput::writeFile(uint32_t name) {
    Record(buffer_, Tag::kFile, name);
}

void ProfilerOutput::writeLine(uint32_t line) {
    Record(buffer_, Tag::kLine, clock_.microseconds(), line);
    flushIfLarge();
}
