/*
 * Calls the natives of the first script machine on odd receivers with odd arguments and checks
 * that most of these calls start. The C++ loop chooses a class number, a method number and a seed
 * and hands them to the movie's `attempt`, which derives the receiver and the arguments from that
 * seed. Some arguments run script when a native converts them, and that script changes or removes
 * the object of the running call. Results stay in `known` for later calls, so one movie serves
 * many calls and is replaced early when its script no longer answers.
 */
#include <span>

#include "player/movie/movie.h"
#include "tests/player/hostile/hostile_calls.h"
#include "vm1/builtins/library.h"
#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"

namespace {

// `attempt` calls one native. What it calls it on and with comes from `known`, where every result lands too.
constexpr const char* kScript = R"( 200x200 50
#box square 40 40 FF0000
#clip ball
#place square - 1
#text inner 2 0 0 50 20
#end
#button knob square square square square
#end
#place ball placed 1
#place knob knob 2 50 50
#text field 3 0 100 100 50 shown
stop();
var begun, seed, victim, native, depth = 0, known = [], longText = "0123456789abcdef";
while (longText.length < 70000) longText += longText;
function below(count) {
    seed = seed * 16807 % 2147483647;
    return seed % count;
}
function upset() {
    if (depth > 3) return;
    depth++;
    var kind = below(12);
    if (kind == 0) victim.removeMovieClip();
    if (kind == 1) victim.removeTextField();
    if (kind == 2) victim.dispose();
    if (kind == 3) for (var name in victim) delete victim[name];
    if (kind == 4) victim.length = below(3) * 1000000;
    if (kind == 5) native.apply(victim, [odd(), odd(), odd()]);
    if (kind == 6) unloadMovieNum(0);
    if (kind == 7) _root.createEmptyMovieClip("placed", 1);
    if (kind == 8) victim.close();
    if (kind == 9) victim.removeNode();
    if (kind == 10) victim.__proto__ = known[below(known.length)];
    if (kind == 11 && !below(20)) fscommand("quit");
    depth--;
}
function evil(answer) {
    var made = {};
    made.valueOf = made.toString = function() { upset(); return answer; };
    made.addProperty("x", made.valueOf, made.valueOf);
    made.addProperty("length", made.valueOf, made.valueOf);
    return made;
}
function list() {
    var made = [], count = below(6);
    for (var i = 0; i < count; i++) made.push(odd());
    return made;
}
function odd() {
    var plain = [undefined, null, true, false, 0, -1, 1, 2, 3, 7, 0.5, 100, 255, 65536, 1000000, 2147483647, -2147483648,
                 4294967295, 1e300, -1e300, 5e-324, NaN, Infinity, 0 - Infinity, "", "a", "0", "-1", "placed", "_root", "_level0.field",
                 "ball", "/:shown", "knob", "_parent", "\uD800", "NaN", "1e999", "<a b='c'>d</a>", "<", "a=b&c=d", "calls.zmv",
                 "http://127.0.0.1:1/x", "file:///none", "%%%", "FF0000", "..", longText];
    var kind = below(10);
    if (kind < 5) return plain[below(plain.length)];
    if (kind == 5) return evil(plain[below(plain.length)]);
    if (kind == 6 && depth < 3) {
        depth++;
        var made = list();
        depth--;
        if (!below(4)) made.push(made);
        if (!below(8)) made.length = plain[below(20)];
        return made;
    }
    if (kind == 7) return function() { upset(); return below(3) - 1; };
    if (kind == 8) {
        var made = {x: below(100), y: below(100), width: below(100), height: below(100), a: 1, d: 1, ra: 50, aa: 50};
        made.self = made;
        return made;
    }
    return known[below(known.length)];
}
function attempt(classNumber, method, constructs, newSeed) {
    begun = seed = newSeed;
    depth = 0;
    victim = known[below(known.length)];
    if (!below(10)) victim = odd();
    native = constructs ? ODconstructor(classNumber, method) : ODnative(classNumber, method);
    var result, count = below(9);
    if (!constructs) {
        var values = [];
        while (values.length < count) values.push(odd());
        result = native.apply(victim, values);
    } else if (count < 2) {
        result = new native();
    } else if (count < 4) {
        result = new native(odd());
    } else {
        result = new native(odd(), odd(), odd(), odd(), odd(), odd());
    }
    if (result == undefined || typeof result == "number" || typeof result == "boolean") return;
    if (known.length < 90) known.push(result); else known[30 + below(60)] = result;
}
known = [this, placed, knob, field, placed.inner, {}, [3, 1, 2], new Sound(placed), new XML("<a b='c'>d<e/></a>"), new Date(),
         new Color(placed), new TextFormat("_sans", 12), new LoadVars(), new XMLSocket(), new NetConnection(), new LocalConnection(),
         new MovieClipLoader(), new ContextMenu(), new PrintJob(), new TextField.StyleSheet(), new Function(), String, MovieClip.prototype,
         new zindo.display.BitmapData(50, 50), new zindo.geom.Transform(placed), new zindo.geom.ColorTransform(),
         new zindo.filters.BlurFilter(), new zindo.filters.GradientGlowFilter(), new zindo.net.FileReference(), SharedObject.getLocal("a")];
known.push(new NetStream(known[14]), getTextSnapshot(), Camera.get(), Microphone.get(), TextField.prototype, XML.prototype);
ODSetPropFlags(this, null, 3);
)";

// The pair of numbers by which the script asks `ODnative` or `ODconstructor` for a function.
struct Native {
    uint32_t classNumber, method;
};

// Keeps the order of the class tables and adds the number 9999 to each class, so a class with 3
// rows gives 4 entries.
std::vector<Native> allNatives() {
    constexpr uint32_t kUnknown = 9999;  // some classes answer to every number
    std::vector<Native> all;
    for (const Ork1NativeClass* each : nativeClasses()) {
        for (const Ork1NativeMethod& row : each->methods) all.push_back({each->number, row.method});
        all.push_back({each->number, kUnknown});
    }
    return all;
}

TEST_F(HostileCalls, NoNativeOfTheFirstMachineFalls) {
    const std::vector<Native> natives = allNatives();
    // The first round of the loop has to reach the end of the list; a smaller ZINDO_CALLS fails
    // here instead of leaving natives out unnoticed.
    ASSERT_GE(size_t(calls), natives.size());  // each at least once
    constexpr int kCallsInOneMovie = 200;
    bool isWhole = false;
    int begun = 0;
    for (int i = 0; i < calls; ++i) {
        // A new movie starts with a fresh `known` and undoes what earlier calls did to the script.
        // Its first line is joined from two parts: if 1 is picked, `#movie 7` is followed by `
        // 200x200 50` from the script.
        if (i % kCallsInOneMovie == 0 || !isWhole)
            play("#movie " + std::to_string(6 + pick(3)) + kScript, odc::Language::kOd2);
        // The first round goes through the list in order, then chance decides. With 900 natives,
        // call 899 takes the last entry and call 900 is the first random one.
        const Native native = natives[i < int(natives.size()) ? size_t(i) : pick(natives.size())];
        const Ork1Atom constructs = Ork1Atom::boolean(pick(4) == 0);
        // Must not be 0: `below` multiplies the seed by 16807, so from 0 it would return 0
        // forever. The largest value, 268435456, is still under the modulus 2147483647.
        const int32_t seed = 1 + int32_t(pick(1 << 28));
        // Printing draws no random number, so a run that shows its calls makes the same ones.
        if (shows)
            std::fprintf(stderr, "%d: %s(%u, %u) %d\n", i, constructs.isTrue() ? "new " : "",
                         native.classNumber, native.method, seed);
        Ork1Machine& machine = *player->ork1;
        machine.callHandler(player->rootMovie->scriptObject, "attempt",
                            {machine.number(native.classNumber), machine.number(native.method), constructs,
                             machine.number(seed)});
        // A call may have ended the movie, or spoiled its script.
        Ork1Object* const root = host::window(0) ? player->rootMovie->scriptObject.get() : nullptr;
        Ork1Atom last;
        // `attempt` stores its seed in `begun` before it does anything else. Finding this seed
        // there means that the call started and that the script can still be read; an older seed
        // means that it never got that far.
        isWhole =
            root && machine.getMemberByName(root, "begun", &last) && last == Ork1Atom::smallInteger(seed);
        begun += isWhole;
        if (pick(8) == 0) goOn();
        // The movie may have run on in `goOn`, so the window and the root's object are asked for
        // again. If either is gone, the next turn plays a new movie before it uses them.
        isWhole = isWhole && host::window(0) && player->rootMovie->scriptObject;
    }
    // Of 4000 calls more than 3000 have to start. Without this bound the test would also pass with
    // a script that never runs.
    EXPECT_GT(begun, calls * 3 / 4);
}

}  // namespace
