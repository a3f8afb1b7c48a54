#pragma once

#include <cstdint>
#include <cstring>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "foundation/tick_clock.h"
#include "player/calls/debug.h"

class Movie;
class PagedFile;
class Player;

namespace ork2 {
class PlayerVmCore;
class ScriptProfiler;
}  // namespace ork2

// A profile: what the player and its scripts do, and when, for a file among the logs or for the debugger.
//
// It is a stream of chunks: the length of the body (u32), kChunk (u32), and the body, which is a row of whole
// records. A record is its tag and its fields. Numbers are little-endian; times are u64 microseconds of the
// player's clock. Texts are named once in each stream and then go by their number, which never changes. A
// number of n bytes is written with a tag that is n - 1 above the record's own.
class ProfilerOutput {
  public:
    static constexpr uint32_t kChunk = 27;
    enum class Tag : uint8_t {
        kHeader = 0x2E,  // u32 flags
        kMethodEntry =
            0x31,  // time, the type's and the method's name, both written as UTF-8 writes a character
        kMethodExit = 0x32,   // time
        kFile = 0x33,         // name; where the lines lie that follow
        kLine = 0x37,         // time, line in 1 to 4 bytes
        kSwitchedOn = 0x3B,   // time
        kSwitchedOff = 0x3C,  // time
        kName = 0x3D,         // name, its text with a 0 byte
        kMovie = 0x41,        // name of its address, u32 length, all its bytes
        kCodeUrl = 0x45,      // name of the address of the movie whose scripts run next
        kCatch = 0x50,        // like kMethodEntry; ends the calls inside that method
    };

    static ProfilerOutput& of(Player& player);  // made on first use

    explicit ProfilerOutput(Player& player);  // writes a file from now on if the configuration asks for one
    ~ProfilerOutput();

    bool isEnabled() const { return target_ != Target::kNone; }
    bool writesFile() const { return target_ == Target::kFile; }
    bool servesDebugger() const { return target_ == Target::kDebugger; }
    bool wantsLines() const { return collecting_; }
    uint32_t stream() const { return stream_; }

    void startForDebugger();
    void stopForDebugger();  // nothing is sent any more
    void setContentControl(bool on);
    bool contentControls() const { return debuggerContentControl_; }
    void close();  // all is written; what follows begins another stream
    void watchScripts(ork2::PlayerVmCore& core);

    // --- Records
    // What the records of a method say of it in one stream.
    class MethodName {
      public:
        MethodName() = default;
        MethodName(uint32_t typeName, uint32_t methodName) {
            add(typeName);
            add(methodName);
        }

        std::span<const uint8_t> bytes() const { return {bytes_, length_}; }

      private:
        friend class ProfilerOutput;
        void add(uint32_t id);  // as UTF-8 writes a character, carried on to 31 bits

        uint8_t bytes_[12], length_ = 0;
    };

    uint32_t nameId(std::string_view text);
    void writeHeader();
    void movieRegistered();  // one whose code is known: a file gets a header for each
    void writePlayerRecord(ProfileRecord record);
    void writeMovie(const Movie& movie);
    void writeCodeUrl(const char* url);
    void writeProfileSwitch(bool on);  // by a script; ignored unless scripts may
    void writeMethod(Tag tag, const MethodName& name) {
        uint8_t* const record = beginTimed(tag);
        std::memcpy(record + kTimed, name.bytes_, sizeof name.bytes_);
        buffer_.appendUpTo(record + kTimed + name.length_);
        if (buffer_.size() > kLarge) [[unlikely]]
            flush();
    }
    void writeMethodExit() { buffer_.appendUpTo(beginTimed(Tag::kMethodExit) + kTimed); }
    // Somebody else writes such records too, and moves `end`. It must outlive all that is written here.
    void shareEnd(uint8_t*& end) { buffer_.keepEndIn(end); }
    // Before a few of theirs, which may use all known names. Answers with the time.
    uint64_t beginRecords(uint32_t count) {
        if (allNamesIn_ != stream_) [[unlikely]]
            repeatNames();
        if (buffer_.size() > kLarge) [[unlikely]]
            flush();
        buffer_.makeRoomFor(count * Buffer::kPiece);
        return clock_.microseconds();
    }
    void writeFile(uint32_t name);
    void writeLine(uint32_t line);

    // What the debugger switches.
    bool frameTimes = false, renderTimes = false;

  private:
    enum class Target : uint8_t { kNone, kDebugger, kFile };
    class Record;
    struct Name {
        uint32_t id, stream;  // the last one that has its text
    };

    // The body of a chunk, with room for the header in front of it. Most records are small and written by
    // each call of a script, straight into the room behind the others.
    class Buffer {
      public:
        static constexpr size_t kHeader = 8, kPiece = 32;

        uint8_t* room() {  // for a piece
            if (*end_ >= last_) [[unlikely]]
                makeRoom(kPiece);
            return *end_;
        }
        void append(const void* data, size_t count);
        void appendUpTo(uint8_t* end) { *end_ = end; }  // of what fills the room
        size_t size() const { return *end_ ? size_t(*end_ - bytes_.data()) - kHeader : 0; }
        std::span<const uint8_t> chunk();  // with its header
        void clear();
        void keepEndIn(uint8_t*& place) {
            place = *end_;
            end_ = &place;
        }
        void makeRoomFor(size_t count) {
            if (!*end_ || count > size_t(last_ - *end_)) makeRoom(count);
        }

      private:
        void makeRoom(size_t count);

        std::vector<uint8_t> bytes_;  // also the room behind
        uint8_t* last_ = nullptr;     // where a piece can begin
        uint8_t* ownEnd_ = nullptr;   // of what is written
        uint8_t** end_ = &ownEnd_;
    };

    static constexpr size_t kLarge = 65536;                 // a chunk ends
    static constexpr size_t kTimed = 1 + sizeof(uint64_t);  // a tag and a time

    uint8_t* beginTimed(Tag tag) {
        uint8_t* const record = buffer_.room();
        const uint64_t time = clock_.microseconds();
        *record = uint8_t(tag);
        std::memcpy(record + 1, &time, sizeof time);
        return record;
    }
    void repeatNames();
    bool scriptsControl() const;
    void flushIfLarge();
    void flush();
    void beginFile();

    Player& player_;
    const uint64_t startTime_;
    TickClock clock_;
    Target target_ = Target::kNone;
    bool collecting_ = true;
    bool fileContentControl_ = false, debuggerContentControl_ = false;
    Buffer buffer_;
    uint32_t stream_ = 1, allNamesIn_ = 1;  // the last one that has got all known names at once
    std::unordered_map<std::string, Name> names_;
    std::string lastCodeUrl_;
    std::unique_ptr<PagedFile> file_;
    std::unique_ptr<ork2::ScriptProfiler> scripts_;
};
