// What a debugger asks for. A field that is missing counts as 0 or as an empty text.
#include <array>

#include "debug/profiler/profiler_output.h"
#include "debug/session/debugger_session.h"
#include "debug/vm2/player_debugger.h"
#include "foundation/strings/byte_text.h"
#include "foundation/strings/number_text.h"
#include "net/io/xml_tokenizer.h"
#include "player/core/player.h"
#include "player/core/printing.h"
#include "player/core/rendering.h"
#include "player/movie/tag_reader.h"

using debugger::Command;
using debugger::Notice;

namespace {

// Turns a null from the reader into an empty text, so the handlers can pass the result on without
// a test.
const char* textIn(TagReader& body) {
    const char* text = body.readString();
    return text ? text : "";
}

}  // namespace

// One handler for each command, or a template for several alike. A handler takes its fields from
// the body in the order in which they were sent, and reading is what moves the body on. So a field
// of no use must still be read, and two reads must not stand as arguments of one call, where C++
// leaves their order open.
struct DebuggerSession::Commands {
    using Act = void (*)(DebuggerSession& session, TagReader& body);

    // --- The player
    template <Command command>
    static void control(DebuggerSession& session, TagReader&) {
        // Only queued here; runControls() carries it out during service().
        session.controls_.push_back(command);
    }
    static void quality(DebuggerSession& session, TagReader& body) {
        session.player_.setQuality(textIn(body));
    }
    static void exit(DebuggerSession& session, TagReader&) { session.onDebuggerLeft(); }
    // Has a meaning only while end() waits in waitForGoodbye(), which looks for this command
    // itself. At other times it changes nothing.
    static void exitSeen(DebuggerSession&, TagReader&) {}
    // Lets the next framePlayed() announce a frame again and makes service() return false until
    // then.
    static void nextFrame(DebuggerSession& session, TagReader&) { session.frameShown_ = false; }

    // --- Values
    static void setVariable(DebuggerSession& session, TagReader& body) {
        const int32_t id = body.readI32();
        // The message has name, type, value, while setVariable() takes the value before the type.
        // Declarators in one declaration are evaluated from left to right, so the order of these
        // reads is fixed.
        const char *name = textIn(body), *type = textIn(body);
        const char* value = textIn(body);
        session.setVariable(id, name, value, type);
    }
    static void setProperty(DebuggerSession& session, TagReader& body) {
        body.readI32();  // always that of the focus
        const uint16_t property = body.readU16();
        // Read in a statement of its own, because the type comes before the value in the message.
        const char* type = textIn(body);
        session.setFocusProperty(property, textIn(body), type);
    }
    static void focus(DebuggerSession& session, TagReader& body) { session.setFocus(body.readI32()); }
    template <uint32_t added>
    static void dump(DebuggerSession& session, TagReader& body) {
        const int32_t id = body.readI32();
        const char* name = textIn(body);
        // Here a missing field does not count as 0 but as kWithMembers. The template argument adds
        // its bit in any case: kDumpDeep sets bit 0, kDump adds nothing.
        const uint32_t flags = (body.atEnd() ? debugger::kWithMembers : body.readU32()) | added;
        // Code that stands still in the second machine answers for itself; otherwise the session
        // answers from the first machine.
        ork2::PlayerDebugger* code = session.stoppedCode();
        if (!code) return session.sendDump(id, name, flags);
        // The body is built apart and sent whole. A message that starts while the members are
        // being read then goes out ahead of this one and not into the middle of it.
        ByteWriter out;
        code->writeMember(out, uint32_t(id), name, flags);
        session.send(Notice::kMembers, out.bytes());
    }
    static void dumpFrame(DebuggerSession& session, TagReader& body) {
        const uint32_t index = body.readU32();
        ork2::PlayerDebugger* code = session.stoppedCode();
        // The same choice between the machines as in dump().
        if (!code) return session.sendFrameDump(index);
        ByteWriter out;
        code->writeFrame(out, index);
        session.send(Notice::kLocals, out.bytes());
    }
    static void constantPool(DebuggerSession& session, TagReader& body) {
        session.sendConstantPool(body.readU16());
    }

    // --- Stops
    template <Step step>
    static void move(DebuggerSession& session, TagReader&) {
        // kContinue goes through at any time. The other steps need scripts that stand still, in
        // either machine, to have a place to step from.
        if (step == Step::kContinue || session.stoppedIn_ || session.stoppedCode()) session.step(step);
    }
    static void pause(DebuggerSession& session, TagReader&) { session.requestStop(Reason::kRequest); }
    static void setBreakpoint(DebuggerSession& session, TagReader& body) {
        // The first number is read only to get past it; the second is the location.
        body.readU32();
        session.setBreakpoint(body.readU32());
    }
    static void clearBreakpoint(DebuggerSession& session, TagReader& body) {
        body.readU32();
        const uint32_t location = body.readU32();
        // The location goes to all movies, as the message is not used to pick one out. Entries of
        // the list can be null.
        for (MovieDebugData* data : session.movies_) {
            if (data) data->clearBreakpoint(location);
        }
    }
    static void clearBreakpoints(DebuggerSession& session, TagReader&) {
        for (MovieDebugData* data : session.movies_) {
            if (data) data->clearBreakpoints();
        }
    }
    static void stopState(DebuggerSession& session, TagReader&) { session.sendStopState(); }
    template <bool isLong, bool sets>
    static void watch(DebuggerSession& session, TagReader& body) {
        // The short form has an unsigned 16-bit id, so it reaches 65535 and cannot be negative;
        // the long form has a signed 32-bit one.
        const int32_t id = isLong ? body.readI32() : body.readU16();
        const char* name = textIn(body);
        // The commands that remove a watch carry neither field, so nothing is read for them and
        // both count as 0.
        const uint16_t flags = sets ? body.readU16() : 0, extra = sets ? body.readU16() : 0;
        // The answer keeps the form of the question, short or long.
        session.setWatch(id, name, flags, extra, isLong ? Notice::kWatchLong : Notice::kWatch);
    }

    // --- Switches and options
    static void squelch(DebuggerSession& session, TagReader& body) {
        session.squelch_ = body.readU32();
        // Must follow the assignment, as the machine's reports depend on the switch. With squelch
        // on and no watches, stores are no longer reported; with one watch they still are. False
        // means that code is decoded anew only if such a change calls for it.
        session.updateMachine(false);
        // The temporary writer ends with this statement, and its destructor fills in the length.
        // The answer is the value now in force.
        Writer(session, Notice::kSquelch)->writeU32(session.squelch_);
    }
    static void echoFlag(DebuggerSession& session, TagReader& body) {
        session.echoedFlag_ = body.readU32();
        Writer(session, Notice::kEchoedFlag)->writeU32(session.echoedFlag_);
    }
    static void getOption(DebuggerSession& session, TagReader& body) { session.sendOption(textIn(body)); }
    static void setOption(DebuggerSession& session, TagReader& body) {
        // The name comes first in the message, so it is read before the call below reads the
        // value.
        const char* name = textIn(body);
        session.setOption(name, textIn(body));
    }

    // --- The profiler
    static void profile(DebuggerSession& session, TagReader& body) {
        ProfilerOutput& output = ProfilerOutput::of(session.player_);
        // Anything but 0 starts a profile. The header must come before the movie record, and the
        // root movie is written here because it was loaded before the profile began.
        if (body.readU32()) {
            output.startForDebugger();
            output.writeHeader();
            output.writeMovie(*session.player_.rootMovie);
        }
        // Tells whether the output serves the debugger now, which need not be the value that was
        // asked for.
        Writer(session, Notice::kProfiling)->writeU32(output.servesDebugger());
    }
    static void contentControl(DebuggerSession& session, TagReader& body) {
        ProfilerOutput& output = ProfilerOutput::of(session.player_);
        output.setContentControl(body.readU32());
        // Read back from the output and not repeated from the message.
        Writer(session, Notice::kContentControl)->writeU32(output.contentControls());
    }
    // Heap profiles have no records of their own.
    static void heapProfiling(DebuggerSession& session, TagReader& body) {
        const bool on = body.readU32();
        Writer(session, Notice::kHeapProfiling)->writeU32(on);
    }
    template <bool ProfilerOutput::*flag, Notice reply>
    static void profileFlag(DebuggerSession& session, TagReader& body) {
        // The flag is a bool, so a request with 5 stores true and is answered with 1.
        const bool on = ProfilerOutput::of(session.player_).*flag = body.readU32();
        Writer(session, reply)->writeU32(on);
    }

    // --- Movies
    static void movieBytes(DebuggerSession& session, TagReader& body) {
        session.sendMovieBytes(body.readU16());
    }
    static void debugBytes(DebuggerSession& session, TagReader& body) {
        session.sendDebugBytes(body.readU16());
    }
    static void movieRecords(DebuggerSession& session, TagReader& body) {
        session.sendMovieRecords(body.readU16());
    }

    // --- Only for the second machine
    static void functions(DebuggerSession& session, TagReader& body) {
        const uint32_t file = body.readU32();
        const int32_t line = body.readI32();
        ByteWriter out;
        if (const ork2::PlayerDebugger* code = ork2::PlayerDebugger::of(session.player_)) {
            code->writeFunctions(out, file, line);
        } else {
            // A player without the second machine's debugger still answers: the file as it was
            // asked for, then 0.
            out.writeU32(file);
            out.writeU32(0);
        }
        session.send(Notice::kFunctions, out.bytes());
    }
    static ork2::PlayerDebugger::TypedText typedText(TagReader& body) {
        // The type is sent before the text but is the second member of the result, so it needs a
        // variable of its own.
        const char* type = textIn(body);
        return {textIn(body), type};
    }
    static void call(DebuggerSession& session, TagReader& body) {
        constexpr uint32_t kConstructs = 1;
        ork2::PlayerDebugger* code = session.stoppedCode();
        // The call needs a stopped frame to run in. With nothing stopped the request ends here,
        // without an answer.
        if (!code) return;
        const uint32_t flags = body.readU32(), frame = body.readU32();
        const auto target = typedText(body);
        const char* name = textIn(body);
        std::vector<ork2::PlayerDebugger::TypedText> arguments;
        // The count is the sender's word, so the end of the body stops the loop as well: a count
        // of 1000 with two arguments behind it gives two.
        for (uint32_t left = body.readU32(); left && !body.atEnd(); --left)
            arguments.push_back(typedText(body));
        ByteWriter out;
        // Bit 0 of the flags chooses construction instead of a plain call.
        code->callFunction(out, frame, target, name, arguments, flags & kConstructs);
        session.send(Notice::kCalled, out.bytes());
    }
    static void reportCaught(DebuggerSession& session, TagReader& body) {
        ork2::PlayerDebugger* code = ork2::PlayerDebugger::of(session.player_);
        // Without the second machine's debugger there is nothing to switch and no answer.
        if (!code) return;
        const bool on = body.readU8();
        code->reportCaught(on);
        Writer(session, Notice::kReportsCaught)->writeU8(on);
    }
    static void evaluateOperator(DebuggerSession& session, TagReader& body) {
        ork2::PlayerDebugger* code = session.stoppedCode();
        if (!code) return;
        ByteWriter out;
        // The first number goes back unchanged at the head of the answer, before the result.
        out.writeU32(body.readU32());
        const uint8_t selector = body.readU8();
        // Left before right, each as type and text; the order of declarators keeps the reads in
        // step with the message.
        const auto left = typedText(body), right = typedText(body);
        code->evaluateOperator(out, selector, left, right);
        session.send(Notice::kOperator, out.bytes());
    }
    // Answers with the index and zeros, 2 + 2 + 4 + 4 = 12 bytes of body, so the debugger gets a
    // reply of the usual kind of framing and not silence.
    static void notServed(DebuggerSession& session, TagReader& body) {
        const uint16_t index = body.readU16();
        Writer out(session, Notice::kNotServed);
        out->writeU16(index);
        out->writeU16(0);
        out->writeU32(0);
        out->writeU32(0);
    }

    // --- As they are sent
    static constexpr struct {
        // A command is served by having a row here; the order of the rows has no effect as long as
        // no command stands twice.
        Command command;
        Act act;
    } kRows[] = {
        {Command::kZoomIn, control<Command::kZoomIn>},
        {Command::kZoomOut, control<Command::kZoomOut>},
        {Command::kActualSize, control<Command::kActualSize>},
        {Command::kShowAll, control<Command::kShowAll>},
        {Command::kQuality, quality},
        {Command::kPlay, control<Command::kPlay>},
        {Command::kLoop, control<Command::kLoop>},
        {Command::kRewind, control<Command::kRewind>},
        {Command::kForward, control<Command::kForward>},
        {Command::kBack, control<Command::kBack>},
        {Command::kPrint, control<Command::kPrint>},
        {Command::kSetVariable, setVariable},
        {Command::kSetProperty, setProperty},
        {Command::kExit, exit},
        {Command::kFocus, focus},
        {Command::kContinue, move<Step::kContinue>},
        {Command::kPause, pause},
        {Command::kSetBreakpoint, setBreakpoint},
        {Command::kClearBreakpoint, clearBreakpoint},
        {Command::kClearBreakpoints, clearBreakpoints},
        {Command::kStepOver, move<Step::kOver>},
        {Command::kStepInto, move<Step::kInto>},
        {Command::kStepOut, move<Step::kOut>},
        {Command::kNextFrame, nextFrame},
        {Command::kSquelch, squelch},
        {Command::kDump, dump<0>},
        {Command::kDumpFrame, dumpFrame},
        {Command::kGetOption, getOption},
        {Command::kSetOption, setOption},
        {Command::kWatch, watch<false, true>},
        {Command::kUnwatch, watch<false, false>},
        {Command::kStepContinue, move<Step::kResumeStep>},
        {Command::kMovieBytes, movieBytes},
        {Command::kDebugBytes, debugBytes},
        {Command::kDumpDeep, dump<1>},
        {Command::kStopState, stopState},
        {Command::kNotServed, notServed},
        {Command::kNotServedEither, notServed},
        {Command::kMovieRecords, movieRecords},
        {Command::kConstantPool, constantPool},
        {Command::kFunctions, functions},
        {Command::kEchoFlag, echoFlag},
        {Command::kProfile, profile},
        {Command::kFrameTimes, profileFlag<&ProfilerOutput::frameTimes, Notice::kFrameTimes>},
        {Command::kExitSeen, exitSeen},
        {Command::kContentControl, contentControl},
        {Command::kHeapProfiling, heapProfiling},
        {Command::kRenderTimes, profileFlag<&ProfilerOutput::renderTimes, Notice::kRenderTimes>},
        {Command::kCall, call},
        {Command::kWatchLong, watch<true, true>},
        {Command::kUnwatchLong, watch<true, false>},
        {Command::kReportCaught, reportCaught},
        {Command::kOperator, evaluateOperator},
    };
};

// Looks for the row of the frame's kind. A kind without a row is passed over, and later frames are
// still handled. The reader covers exactly this frame's body, so a handler that asks for too much
// does not run into the next one.
void DebuggerSession::dispatch(FrameReader::Frame& frame) {
    for (const auto& row : Commands::kRows) {
        if (uint32_t(row.command) != frame.kind) continue;
        TagReader body(frame.body.data(), 0, uint32_t(frame.body.size()));
        return row.act(*this, body);
    }
}

// --- The older form

void DebuggerSession::dispatchTag(const std::string& text) {
    // Tags that become queued controls. A row with an id also needs that value in the ID
    // attribute: TOGGLE with ID "PLAY" queues kPlay, while TOGGLE without an ID matches no row.
    static constexpr struct {
        const char *tag, *id;
        Command command;
    } kControls[] = {
        {"ZOOMIN", nullptr, Command::kZoomIn},      {"ZOOMOUT", nullptr, Command::kZoomOut},
        {"ZOOM100", nullptr, Command::kActualSize}, {"HOME", nullptr, Command::kShowAll},
        {"FORWARD", nullptr, Command::kForward},    {"BACK", nullptr, Command::kBack},
        {"REWIND", nullptr, Command::kRewind},      {"PRINT", nullptr, Command::kPrint},
        {"TOGGLE", "PLAY", Command::kPlay},         {"TOGGLE", "LOOP", Command::kLoop},
    };
    XmlToken<char> token;
    // One token is taken from the text; if there is none, the text is ignored.
    if (XmlTokenizer<char>(text.c_str(), {}).next(&token) != XmlResult::kToken) return;
    // Null when the attribute is missing, which differs from an empty one. The pointer leads into
    // the token, so the token must stay as it is while the values are in use.
    auto value = [&token](const char* name) -> const char* {
        const std::string* found = token.attribute(name);
        return found ? found->c_str() : nullptr;
    };
    // A missing number counts as 0.
    auto number = [&](const char* name) { return value(name) ? parseDecimalInt(value(name)) : 0; };
    auto is = [&](const char* name) { return equalsNoCase(token.text.c_str(), name); };

    for (const auto& [tag, id, command] : kControls) {
        // Tags, and the ID compared here, match in upper or lower case alike.
        if (is(tag) && (!id || (value("ID") && equalsNoCase(value("ID"), id))))
            return controls_.push_back(command);
    }
    const char *content = value("VALUE"), *type = value("TYPE"), *name = value("NAME");
    // Tags that act at once and are not queued. One that lacks a needed attribute falls through
    // all the branches and does nothing; SETPROPERTY, for example, needs VALUE and TYPE, but
    // without an ID it means property 0.
    if (is("EXIT")) {
        onDebuggerLeft();
    } else if (is("TOGGLE") && value("ID") && equalsNoCase(value("ID"), "HIGHQUALITY")) {
        // A toggle between two settings: quality 2 becomes "low", and any other value becomes
        // "high".
        player_.setQuality(player_.rendering.quality == 2 ? "low" : "high");
    } else if (is("SETQUALITY") && content) {
        player_.setQuality(content);
    } else if (is("SETPROPERTY") && content && type) {
        setFocusProperty(uint32_t(number("ID")), content, type);
    } else if (is("SETVARIABLE") && content && type && name) {
        setVariable(number("OBJECT"), name, content, type);
    } else if (is("SETFOCUS")) {
        setFocus(number("OBJECT"));
    }
}

// --- Commands to the player, which move the movie and so wait for the next play step

void DebuggerSession::runControls() {
    std::vector<Command> waiting;
    // The list is taken away before it is run. A control that is queued meanwhile waits for the
    // next call, and a detach() that clears controls_ does not disturb the loop.
    waiting.swap(controls_);
    for (Command command : waiting) control(command);
}

void DebuggerSession::control(Command command) {
    // Factors with 0x10000 as one, so 0.5 and 2. Zooming in takes the half, as it is a rectangle
    // that is scaled: less of the movie then fills the same room.
    constexpr int32_t kHalf = 0x8000, kDouble = 0x20000;
    Movie* root = player_.rootMovie;
    switch (command) {
        case Command::kZoomIn:
            return player_.zoomRect(kHalf, nullptr);
        case Command::kZoomOut:
            return player_.zoomRect(kDouble, nullptr);
        case Command::kActualSize:
            return player_.showActualSize();
        case Command::kShowAll:
            return player_.showAll();
        case Command::kPlay:
            // One command both ways: a movie that plays is stopped, and one that stands still is
            // started.
            return root->state & Timeline::kPlaying ? root->stop() : root->play();
        case Command::kLoop:
            // Flips the one bit and leaves the rest of the state alone.
            root->state ^= Timeline::kLoop;
            return;
        case Command::kRewind:
            return player_.gotoFrameAndRun(0);
        case Command::kForward:
            // Counted from the frame at the time of running, not of queueing: from frame 4, two of
            // these in the queue ask for 5 and then for the one after the frame reached.
            return player_.gotoFrameAndRun(root->currentFrame + 1);
        case Command::kBack:
            return player_.gotoFrameAndRun(root->currentFrame - 1);
        case Command::kPrint:
            return printMovie(player_, nullptr, kOfferAllFrames);
        // Commands that are not controls do not get into the queue; the switch just needs an end
        // for them.
        default:
            return;
    }
}
