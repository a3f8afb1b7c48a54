// Commands of a debugger in any order and with any bodies, while a script of either machine is stopped and in
// between. The first byte chooses the machine; the rest is a row of commands, each with the fields that
// Input::command() reads.
#include "memory/script_thread.h"
#include "tests/debug/session/debugger_fixture.h"

namespace {

// run() indexes this with isOrk2, so the order counts. Both scripts call f() with an object and
// store into its x, which gives commands locals, members and accessors to work on.
constexpr const char* kScripts[] = {
    R"(var o = {x: 1, text: "five"};
o.addProperty("twice", function() { return this.x * 2; }, function(v) { this.x = v; });
function f(a, b) {
    var local = a + 1;
    b.x = local;
    return local;
}
trace(f(1, o) + f(2, this));
#frame
trace(f(3, _root));
)",
    R"(class Holder { public var x:* = 1; private var y:XML = <a><b/></a>; public function get z():int { return 2; } }
function f(a:int, b:Holder):int {
    var local:Number = a + 1;
    b.x = local;
    return local;
}
trace(f(1, new Holder()));
#frame
trace(f(2, new Holder()));
)"};

// Mixes names from the scripts above with words that are not in them, so that lookups can both hit
// and miss. Input picks by remainder, so adding or removing an entry changes what stored inputs
// mean.
constexpr const char* kTexts[] = {"",
                                  "o",
                                  "x",
                                  "a",
                                  "b",
                                  "this",
                                  "local",
                                  "f",
                                  "y",
                                  "z",
                                  "number",
                                  "string",
                                  "object",
                                  "boolean",
                                  "null",
                                  "12",
                                  "true",
                                  "twice",
                                  "_root",
                                  "verbose",
                                  "astrace",
                                  "console_errors",
                                  "break_on_fault",
                                  "invoke_setters",
                                  "::",
                                  "@",
                                  "uri@12::x",
                                  "constructor",
                                  "enumerate_override",
                                  "zmv_load_messages",
                                  "getter_timeout",
                                  "NaN"};

// Reads the bytes once from front to back without owning them, so they must outlive it. Past the
// end byte() gives 0, which lets a command that is cut short still be completed.
class Input {
  public:
    explicit Input(std::span<const uint8_t> bytes) : bytes_(bytes) {}

    bool isEmpty() const { return at_ >= bytes_.size(); }
    uint8_t byte() { return isEmpty() ? 0 : bytes_[at_++]; }

    Command command(std::span<const uint32_t> objects, ByteWriter& body) {
        enum Field { kText, kWord, kObject, kSmallWord, kShort, kByte, kEnd };
        const uint8_t kind = byte();
        // Of the eight remainders 6 and 7 end the body. The bytes 5, 3, 9, 6 make command 5 with
        // the single 32-bit word 9. A field number that is the very last byte is dropped, as no
        // value follows it.
        for (int field = byte() % 8; field < kEnd && !isEmpty(); field = byte() % 8) {
            const uint8_t value = byte();
            if (field == kText) body.writeCString(kTexts[value % std::size(kTexts)]);
            if (field == kWord) body.writeU32(value | byte() << 8 | byte() << 16 | uint32_t(byte()) << 24);
            // Prefers numbers the player has sent itself, since an arbitrary word would hardly
            // ever name an existing object.
            if (field == kObject) body.writeU32(objects.empty() ? 0 : objects[value % objects.size()]);
            if (field == kSmallWord) body.writeU32(value);
            if (field == kShort) body.writeU16(value);
            if (field == kByte) body.writeU8(value);
        }
        return Command(kind % 64);
    }

  private:
    const std::span<const uint8_t> bytes_;
    size_t at_ = 0;
};

class Session final : public DebuggerTest {
  public:
    void run(Input input) {
        const bool isOrk2 = input.byte() & 1;
        anew();
        if (isOrk2) player->form = "#movie 9 100x100 20\n#debug\n";
        std::vector<uint32_t> objects;
        // A kPrint still uses up its bytes but is not sent.
        auto sendNext = [&] {
            ByteWriter body;
            const Command command = input.command(objects, body);
            if (command != Command::kPrint) peer.send(command, body);
        };
        // Learns first, so that the next command can already name objects from these messages.
        // Once the input is used up it clears the breakpoints and continues, or the script would
        // stay stopped. The handler refers to locals of run() and must not be called after it
        // returns.
        player->onWait = [&](const std::vector<PeerMessage>& messages) {
            learn(messages, objects);
            if (!input.isEmpty()) return sendNext();
            peer.send(Command::kClearBreakpoints);
            peer.send(Command::kContinue);
        };
        player->show(kScripts[isOrk2]);
        for (int frame = 0; frame < 3; ++frame) {
            play();
            // A command may have ended the session, and then there is nobody left to talk to.
            if (!player->debuggerSession->isAttached()) break;
            learn(peer.take(), objects);
            if (!input.isEmpty()) sendNext();
            peer.send(Command::kNextFrame);
        }
        peer.vanish();  // the player would wait until the end of a profile has been read
        anew();
    }

  private:
    // Only makes the class concrete for GoogleTest; the fuzzer calls run() directly.
    void TestBody() override {}

    // Whatever may be the number of an object.
    static void learn(const std::vector<PeerMessage>& messages, std::vector<uint32_t>& objects) {
        constexpr uint32_t kLowest = 0x10000;
        // Input picks an object with a single byte, so entries past 256 could not be reached.
        constexpr size_t kMost = 256;
        for (const PeerMessage& message : messages) {
            const bool isDump = message.kind == Notice::kMembers || message.kind == Notice::kLocals;
            // Moves on by one byte, not four, because a number in a dump may start anywhere: a
            // body of 10 bytes is read as seven overlapping words. In other messages only the
            // first word is looked at.
            for (size_t at = 0; at + 4 <= message.body.size() && objects.size() < kMost; ++at) {
                if (message.word(at) >= kLowest) objects.push_back(message.word(at));
                if (!isDump) break;
            }
        }
    }
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    runOnScriptThread([=] {
        // Built by the first input and kept for all later ones, which is why run() calls anew() at
        // both its start and its end.
        static Session session;
        session.run(Input({data, size}));
    });
    return 0;
}
