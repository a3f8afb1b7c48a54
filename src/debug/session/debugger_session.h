#pragma once

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "debug/session/byte_writer.h"
#include "debug/session/frame_reader.h"
#include "debug/session/movie_debug_data.h"
#include "debug/session/protocol.h"
#include "foundation/clock.h"
#include "foundation/time_task.h"
#include "memory/root_region.h"
#include "player/calls/debug.h"
#include "vm1/object/ork1_atom.h"

class ActionFrame;
class DebuggerConnection;
class Ork1ActionContext;
class Ork1Function;
class Ork1Machine;
class Ork1Object;
struct Ork1Property;
namespace ork2 {
class KobDebugInfo;
class PlayerDebugger;
}  // namespace ork2

// The player's end of a remote debugger: who watches its movies, stops their scripts and changes their
// values.
//
// It exists from the first movie on that allows debugging. All of it runs on the script thread. A script that
// has been stopped waits inside stop(), where commands go on arriving; one that runs looks for commands at
// the beginning of a line, but no more often than every few milliseconds. The peer is not trusted to make
// sense, to read what it is sent, or to stay.
class DebuggerSession : public GCRootRegion {
  public:
    static DebuggerSession& of(Player& player);  // made on first use

    explicit DebuggerSession(Player& player);
    ~DebuggerSession();

    // --- debugger_session.cpp: the connection
    bool isEnabled() const { return password_.has_value(); }  // the movie allows it
    bool isAttached() const { return connection_; }
    bool isEvaluating() const { return evaluating_ > 0; }
    void toggle();              // the user's command: ends the session, or looks for a debugger
    bool connect(bool byUser);  // true when there is a debugger then
    void end();
    bool service();  // in each play step; true: the movie stands still
    void framePlayed();
    void drain();  // carries out what has arrived
    void flush();
    void resumed();

    // A message without a body, or with one that was written aside.
    void send(debugger::Notice kind, std::span<const uint8_t> body = {});
    // One that is written at once, and complete when the writer goes. No script may run meanwhile.
    class Writer {
      public:
        Writer(DebuggerSession& session, debugger::Notice kind);
        ~Writer();
        Writer(const Writer&) = delete;
        Writer& operator=(const Writer&) = delete;
        ByteWriter* operator->() { return &session_.out_; }
        ByteWriter& bytes() { return session_.out_; }

      private:
        DebuggerSession& session_;
        const size_t start_;
    };

    // --- movies.cpp
    void readTag(Movie& movie, int tagCode, TagReader& body);
    bool holdsBack(const Movie& movie) const;
    void takeDebugFile(Movie& movie, std::span<const uint8_t> bytes);
    void movieStopped(Movie& movie);
    void movieGone(MovieDebugData& data);
    void readCode(ork2::KobDebugInfo& code);
    void codeLoaded(Movie& movie, ork2::KobDebugInfo& code);
    uint32_t nextFileNumber() { return nextFileNumber_++; }

    // --- stops.cpp
    bool beginsLine(const uint8_t* action) const;
    bool reachLine();
    void poll();
    void fault(debug_calls::Fault fault, const char* text);
    void targetMissing(Timeline* base, const char* path);
    void checkWatch(Ork1Object* holder, Ork1Atom name, Ork1Atom value, uint16_t access);
    void requestStop(debugger::StopReason reason);
    void resetStepping();
    std::optional<bool> mayGoOn();

    // --- world.cpp: objects and clips
    void objectMade(Ork1Object& object);
    void objectDestroyed(Ork1Object& object);
    void announceClip(DisplayObject& object);
    void clipRemoved(DisplayObject& object);
    void listStarted(Timeline& clip);
    void sendSnapshot();
    void trace(const char* text);
    void logError(const char* text);

    // --- variables.cpp
    void reportVariable(int32_t id, const char* name, Ork1Atom value, uint32_t flags);
    void reportMember(Ork1Object& object, Ork1Atom name, Ork1Atom value, uint16_t attributes);
    void reportMembers(Ork1Object& object);
    void reportAccessors(Ork1Object& object);
    void memberDeleted(Ork1Object& object, Ork1Atom name);

  private:
    friend class DebuggerConnection;
    friend class ork2::PlayerDebugger;
    using Reason = debugger::StopReason;

    // Scripts that run for the debugger: they do not stop, and must end soon.
    class Evaluation;

    Ork1Machine& machine() const;
    void updateMachine(bool decodeAnew = true);
    void watchForLines();
    void writeGone();
    bool connectTo(const std::string& host);
    void detach();
    void onDebuggerLeft();  // by itself
    void sendInitialState();
    void waitForReader(size_t room);
    void waitForGoodbye();

    // commands.cpp
    void dispatch(FrameReader::Frame& frame);
    void dispatchTag(const std::string& tag);
    void control(debugger::Command command);
    void runControls();
    struct Commands;

    // options.cpp
    void sendOption(const char* name);
    void setOption(const char* name, const char* value);
    struct Options;

    // movies.cpp
    void loadDebugFile(MovieDebugData& data);
    bool allHaveArrived() const;
    void noteLoadedMovies();
    MovieDebugData& dataOf(Movie& movie);
    MovieDebugData* dataAt(uint32_t index) const;  // null: there is none
    uint32_t indexOf(const MovieDebugData* data) const;
    void announceMovie(MovieDebugData& data, size_t firstFile = 0);
    void sendBreakpoints(const MovieDebugData& data);
    void sendMovieRecords(uint32_t index);
    void checkIdentities();
    void setBreakpoint(uint32_t location);
    void sendMovieBytes(uint32_t index);
    void sendDebugBytes(uint32_t index);

    // stops.cpp
    struct StackLevel {
        uint32_t location;
        int32_t id;
        std::string text;
    };
    enum class Step { kInto, kOut, kOver, kContinue, kResumeStep };
    void step(Step step);
    bool wantsStops() const;
    bool stopsAt(const MovieDebugData& data, uint32_t offset);
    struct Place;  // in the code of a movie
    Place placeOf(const uint8_t* action) const;
    Place placeOf(const Ork1ActionContext& context) const;
    Place runningPlace() const;
    bool stop(const Place& place);
    void stopForFault();
    int32_t thisIdOf(const Ork1ActionContext& context) const;
    void sendStopReport(const Place& place);
    void writeStopReport(uint32_t location, int32_t id, const char* stack,
                         const std::vector<StackLevel>& levels);
    void reportThrown(const char* text, std::span<const uint8_t> data);
    ork2::PlayerDebugger* stoppedCode() const;  // of the second machine; null: it is not stopped
    void sendStopState();
    int32_t holderEndingWith(uint16_t half, const char* name);  // 0: there is none, or several
    void setWatch(int32_t number, const char* name, uint16_t flags, uint16_t extra, debugger::Notice reply);

    // variables.cpp
    Ork1Object* objectOf(int32_t id) const;  // null: there is none
    int32_t idOf(const Ork1Object* object) const;
    int32_t idOfValue(Ork1Atom value) const;
    std::string textOf(Ork1Atom value) const;
    Ork1Atom typedValue(const char* text, const char* type) const;
    void writeMember(ByteWriter& out, int32_t parent, const char* name, uint32_t flags, Ork1Atom value);
    void writeProperty(ByteWriter& out, const Ork1Property& property, Ork1Object* holder, int32_t parent);
    void setVariable(int32_t id, const char* name, const char* value, const char* type);

    // dumps.cpp
    struct Registers;
    Registers registersOf(const Ork1ActionContext* context) const;
    Ork1Atom* findRegister(const char* name) const;  // of the running function; null: it has none
    bool findTarget(int32_t id, const char* name, uint32_t flags, Ork1Atom* target);
    void sendDump(int32_t id, const char* name, uint32_t flags);
    void writeMembers(ByteWriter& out, Ork1Object& object, uint32_t flags, int32_t parent);
    void writeClipProperties(ByteWriter& out, Timeline& clip, int32_t parent);
    void sendFrameDump(uint32_t index);
    void writeFrame(ByteWriter& out, uint32_t index, const Ork1ActionContext& context);
    void sendConstantPool(uint32_t index);

    // world.cpp
    void sendObjects();
    void announceTree(DisplayObject& object);
    void sendMenuState();
    void sendFocusProperties();
    void setFocus(int32_t id);
    void setFocusProperty(uint32_t property, const char* value, const char* type);

    Player& player_;
    std::optional<std::string> password_;  // that the root movie names: the debugger's user has to know it

    // --- Connection
    DebuggerConnection* connection_ = nullptr;  // the player's registry deletes it
    FrameReader in_;
    ByteWriter out_;
    bool hasTried_ = false;
    bool draining_ = false;
    std::vector<int32_t> gone_;  // objects that the debugger has still to hear of
    bool frameShown_ = false;    // and the debugger has not asked for the next one
    std::vector<debugger::Command> controls_;

    // --- Options and switches of the debugger; they outlive the connection
    struct {
        bool breakOnFault = false, notifyOnFailure = false, enumerateOverride = false;
        bool movieRecords = false, invokeSetters = false, consoleErrors = false;
        bool noTimeLimit = false, noTimeLimitDialog = false;
    } options_;
    bool squelch_ = false, echoedFlag_ = true;

    // --- Movies, in the order in which they came; null: gone
    std::vector<MovieDebugData*> movies_;
    uint32_t nextFileNumber_ = 1;
    bool identityWarned_ = false;

    // --- Stops
    TimeTask alarm_;
    Moment lastPoll_;
    uint16_t lastForm_ = 0;
    bool stopRequested_ = false;
    Reason reason_ = Reason::kNone;
    int32_t depthTarget_ = 0, previousDepthTarget_ = 0;  // 0: at any depth
    MovieDebugData* stoppedIn_ = nullptr;
    int evaluating_ = 0;
    struct Watch {
        uint16_t flags, extra;
    };
    // By the object that has the member and its name, or by the object itself and no name.
    std::map<std::pair<int32_t, std::string>, Watch> watches_;

    // --- World
    bool reporting_ = false;
    int32_t lastTarget_ = debugger::kNoObject;
    uint32_t lastMenu_[2] = {};
    int32_t focus_ = 0;
    static constexpr uint32_t kProperties = 22;
    Ork1Atom focusProperties_[kProperties];
};

// The script's function that runs there. Null: none, or one of the player's own.
const Ork1Function* functionOf(const Ork1ActionContext* context);
