/*
 * Calls the members of the second script machine's builtin and player classes with receivers and
 * arguments that mostly fit their declared types. `begin` plays a movie and lists these members
 * through its class tables; then each turn of the test takes one of them and `callOne` finds or
 * makes a receiver, makes the arguments and performs the call. The movie's class `Upset` supplies
 * values whose conversions run script against the receiver, which it knows as `victim`. Objects
 * that come back go to `known`, an array shared with `Upset.others`, and serve as receivers and
 * arguments later. All pointers into the machine belong to the current movie, so `begin` has to
 * run again when it is gone.
 */
#include <vector>

#include "api/integration/enter.h"
#include "api/integration/toplevel.h"
#include "player/movie/movie.h"
#include "tests/player/hostile/hostile_calls.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/core/domain.h"
#include "vm2/core/pool.h"

namespace {

using namespace ork2;

// What C++ cannot make as easily: values that run scripts, and what these do to the object of the call.
constexpr const char* kScript = R"(#movie 10 200x200 50
#box square 40 40 FF0000
#clip ball
#place square - 1
#frame
#end
#place ball placed 1
#place square - 2 50 50
package {
public class Upset {
    public static var victim:*, others:Array, seed:int = 1, depth:int = 0;
    public static function below(count:int):int {
        seed = Number(seed) * 16807 % 2147483647;
        return seed % count;
    }
    public static function act(...rest):* {
        if (depth > 2) return 0;
        ++depth;
        try {
            var v:* = victim;
            switch (below(16)) {
                case 0: v.parent.removeChild(v); break;
                case 1: v.dispose(); break;
                case 2: v.length = 0; break;
                case 3: v.length = 100000; break;
                case 4: v.clear(); break;
                case 5: v.close(); break;
                case 6: v.stop(); break;
                case 7: v.unload(); break;
                case 8: v.text = ""; break;
                case 9: v.splice(0, 5); break;
                case 10: v.removeChildAt(0); break;
                case 11: v.setChildren(<a/>); break;
                case 12: v.releaseLineCreationData(); break;
                case 13: v.dispatchEvent(new Event("enterFrame")); break;
                case 14: throw new Error("upset");
                case 15: if (!below(30)) fscommand("quit"); break;
            }
        } finally {
            --depth;
        }
        return below(3) - 1;
    }
    public static function make(kind:int):* {
        switch (kind) {
            case 0: return new Upset();
            case 1: return act;
            case 2: return [new Upset(), 1, [new Upset()], "a", null];
            case 3: var round:Array = [1]; round.push(round); return round;
            case 4: var object:Object = {a: 1, x: new Upset(), toString: act, valueOf: act, toJSON: act}; object.self = object; return object;
            case 5: return new UpsetProxy();
            case 6: return <a b="c"><d>e</d><d/>f</a>;
            case 7: return /(a*)*b/g;
            case 8: var sparse:Array = []; sparse[1000000000] = 1; return sparse;
            case 9: return new Vector.<*>(5);
        }
        return others ? others[below(others.length)] : null;
    }
    public function toString():String { act(); return "upset"; }
    public function valueOf():Object { return act(); }
    public function get x():Number { return act(); }
    public function get length():int { return act(); }
    public function get width():Number { return act(); }
}
}
package {
dynamic public class UpsetProxy extends Proxy {
    override proxy function getProperty(name:*):* { return Upset.act(); }
    override proxy function setProperty(name:*, value:*):void { Upset.act(); }
    override proxy function callProperty(name:*, ...rest):* { return Upset.act(); }
    override proxy function hasProperty(name:*):Boolean { return true; }
    override proxy function nextNameIndex(index:int):int { return index < 3 ? index + 1 : 0; }
    override proxy function nextName(index:int):String { Upset.act(); return String(index); }
    override proxy function nextValue(index:int):* { return Upset.act(); }
}
}
stop();
)";

// A public member of a type, or of the global object of a script.
struct Member {
    // The type that declares the member. With no holder and no function, `callOne` looks for an
    // instance of it.
    const Traits* type;
    ScriptObject* holder;  // null: one of the type's instances
    // Null for a prototype's function, which is called directly and not looked up by name.
    const Multiname* name;
    TraitKind kind;
    // Null for a slot, which has no signature to make arguments from.
    MethodInfo* method;
    ScriptObject* function = nullptr;  // of a prototype: it takes any receiver
};

// Holds what was found in the current movie and the means to make values for it. Nothing here may
// be used before the first `begin`.
class SecondMachine : public HostileCalls {
  protected:
    // Up to this many objects are collected; after that a new one takes the place of a random old
    // one, so an old movie's objects do not pile up.
    static constexpr uint32_t kRemembered = 300;

    // The lists are emptied before they are filled because they point into the movie that `play`
    // has just replaced. `upset` has to be found before `known` is made, as `known` is stored in
    // it at once.
    void begin() {
        play(kScript, odc::Language::kOd3);
        context = PlayerCodeContext::of(*player->rootMovie);
        top = &context->toplevel();
        classes.clear();
        members.clear();
        enter([&] {
            upset = top->getClassByName(*context->domainEnv, top->core().internStringUTF8("Upset"));
            known = ArrayObject::make(*top);
            set(upset, "others", known->atom());
            // Two pools are searched: the machine's own classes and the player's classes as the
            // first movie sees them. The test movie's own classes are not called.
            for (ConstantPool* pool : {top->vm().builtinPool, &top->vm().playerPool(*top->firstMovie)})
                listMembers(*pool);
            // The stage gives `known` a first object, if there is one, so that early calls can
            // already find a receiver.
            if (top->vm().stage) remember(top->vm().stage->atom());
        });
    }
    // The window is asked about first, since the later questions go through its movie. The last
    // one compares contexts: a root movie with another context would leave `top`, `classes` and
    // `members` pointing to the old one.
    bool isPlaying() const {
        return host::window(0) && player->rootMovie->headerRead() && top->vm().canRunScripts() &&
               PlayerCodeContext::ifMade(*player->rootMovie) == context;
    }

    // Runs `body` as script code of this movie's context and swallows what it throws. Errors are
    // the usual answer to odd arguments, and one must end only the current call and not the test.
    template <class Body>
    void enter(Body body) {
        enterScripts(top->vm(), nullptr, context, [&] { tryScript(top->core(), Catch::kSwallow, body); });
    }

    // Goes through the normal public property path, as an assignment in a script would.
    void set(ScriptObject* object, const char* name, Atom value) {
        top->setPublicProperty(object->atom(), top->core().internStringUTF8(name), value);
    }

    // Leaves out private and internal names and those without a namespace. Protected ones pass,
    // because calls are made through the type's own table.
    static bool isReachable(const Namespace* ns) {
        return ns && ns->kind() != Namespace::Kind::kPrivate && ns->kind() != Namespace::Kind::kInternal;
    }
    // For a class this adds the class itself as a member of its script's global object, then its
    // prototype's functions, its static members and its instance members. A class with 2 static
    // and 3 instance members and no prototype functions gives 6 entries if all are reachable.
    void listMembers(ConstantPool& pool) {
        for (MethodInfo* script : pool.scripts) {
            const Traits* global = script->declaringTraits;
            for (const TraitEntry& entry : global->entries()) {
                const Multiname& name = pool.multiname(entry.name);
                // A name that no script in the library defines has no global object to be read
                // from and is passed over.
                ScriptEnv* env = const_cast<ScriptEnv*>(top->libraryEnv->getNamedScriptEnv(name).value);
                if (!env || !isReachable(name.getNamespace())) continue;
                ScriptObject* object = env->global();
                add(pool, global, object, entry);
                if (entry.kind != TraitKind::kClass) continue;
                // The trait only describes the class; the closure, needed to construct and to
                // reach static members, is the value stored in the global object.
                const Atom found = top->getproperty(object->atom(), name, object->vtable);
                if (!found.isObject()) continue;
                auto* type = static_cast<ClassClosure*>(found.object());
                if (!type->ivtable()) continue;
                classes.push_back(type);
                if (type->prototype) addFunctions(*type->prototype);
                // Static members have the closure as their holder, whereas instance members below
                // get null and need an instance for each call.
                for (const TraitEntry& each : type->traits()->entries())
                    add(pool, type->traits(), type, each);
                // An interface has no instances of its own, and its methods are reached through
                // the classes that have them.
                if (type->instanceTraits()->isInterface()) continue;
                for (const TraitEntry& each : type->instanceTraits()->entries())
                    add(pool, type->instanceTraits(), nullptr, each);
            }
        }
    }
    // `entry.subject` is used as an index into the pool's methods only when the entry is not a
    // slot. The pool keeps ownership of the method.
    void add(ConstantPool& pool, const Traits* type, ScriptObject* holder, const TraitEntry& entry) {
        const Multiname& name = pool.multiname(entry.name);
        if (!isReachable(name.getNamespace())) return;
        MethodInfo* method = entry.isSlot() ? nullptr : pool.methods[entry.subject].get();
        members.push_back({type, holder, &name, entry.kind, method});
    }

    // Finds functions stored as plain dynamic properties of a prototype, which no trait lists.
    // Positions in the table count from 1 up to and including its capacity, and an empty table is
    // not walked at all.
    void addFunctions(ScriptObject& prototype) {
        const Hashtable& table = prototype.getTable();
        for (uint32_t i = 1; table.count() && i <= table.capacity(); ++i) {
            const Atom value = table.valueAt(int32_t(i));
            if (value.isObject() && value.object()->getMethodEnv())
                members.push_back(
                    {prototype.traits(), nullptr, nullptr, TraitKind::kMethod, nullptr, value.object()});
        }
    }

    // Numbers, strings and other values that are not objects are dropped, since they can be made
    // anew at any time.
    void remember(Atom value) {
        if (!value.isObject()) return;
        if (known->length() < kRemembered) return known->push(value);
        known->setUintProperty(pick(kRemembered), value);
    }

    // An instance of the type or of one below it: one that is known, or a new one, on which a constructor may
    // have run or not.
    Atom instanceOf(const Traits* type, int depth) {
        // Without the check for an empty array `pick` would divide by 0.
        const uint32_t count = known->length(), from = count ? pick(count) : 0;
        // Three times in four a known object is tried first. The search starts at a random place
        // and wraps round, so with 5 objects and a start at 3 the order is 3, 4, 0, 1, 2 and the
        // early ones are not preferred.
        if (pick(4)) {
            for (uint32_t i = 0; i < count; ++i) {
                const Atom value = known->getUintProperty((from + i) % count);
                if (value.isObject() && value.object()->traits()->isSubtypeOf(type)) return value;
            }
        }
        // `classes` must not be empty here. The same wrapping search finds a class that can stand
        // for the type, which may be an interface or a base class.
        const uint32_t first = pick(classes.size());
        for (uint32_t i = 0; i < classes.size(); ++i) {
            ClassClosure* each = classes[(first + i) % classes.size()];
            if (each->instanceTraits()->isInterface() || !each->instanceTraits()->isSubtypeOf(type)) continue;
            // The greater depth reaches the constructor's own arguments and ends the recursion
            // there. The result is remembered even if later steps of the call fail.
            const Atom made = construct(each, depth + 1);
            remember(made);
            return made;
        }
        // No listed class fits. As a receiver this makes `callOne` give up; as an argument it is
        // passed as it is.
        return Atom::null();
    }
    // Three times in four the constructor is run with made arguments. If it was not run or threw,
    // an instance is made without it, so natives also meet objects whose fields were never set.
    // The inner `tryScript` keeps a failing constructor from ending the call that needed the
    // object. The result can still be null.
    Atom construct(ClassClosure* type, int depth) {
        Atom made = Atom::null();
        if (pick(4)) {
            tryScript(top->core(), Catch::kSwallow, [&] {
                Atom argv[kMost + 1];
                const int argc = arguments(type->instanceTraits()->init, argv, depth);
                made = top->op_construct(type->atom(), argc, argv);
            });
        }
        if (made.isNull() && !type->instanceTraits()->is(Traits::kFinal))  // a subclass may skip it
            tryScript(top->core(), Catch::kSwallow, [&] { made = type->newInstance()->atom(); });
        return made;
    }

    // Counts arguments without the receiver, so an array for them needs 13 places.
    static constexpr int kMost = 12;
    // Fills `argv` from 1 on and returns the count; place 0 is null until the caller puts a
    // receiver there. With 2 required and 3 optional parameters and a rest parameter, the count is
    // 2 to 8.
    int arguments(MethodInfo* method, Atom* argv, int depth) {
        argv[0] = Atom::null();
        if (!method) return 0;
        // Has to come first, as the counts, types and representations below are read from the
        // signature.
        method->resolveSignature(top);
        int count = method->requiredCount();
        if (method->optionalCount) count += int(pick(size_t(method->optionalCount) + 1));
        if (method->takesExtraArguments()) count += int(pick(4));
        // Now and then the count ignores the signature and lies between 0 and 11, to try too few
        // and too many arguments.
        if (pick(30) == 0) count = int(pick(kMost));
        count = std::min(count, kMost);
        // Arguments past the declared parameters have no type, and `Rep::kAtom` leads them to
        // `anything`.
        for (int i = 1; i <= count; ++i)
            argv[i] = argument(i <= method->paramCount ? method->paramType(i) : nullptr,
                               i <= method->paramCount ? method->paramRep(i) : Rep::kAtom, depth);
        return count;
    }
    Atom argument(const Traits* type, Rep rep, int depth) {
        // One argument in twelve ignores the declared type, so conversions and type errors are
        // tried as well.
        if (pick(12) == 0) return anything();
        switch (rep) {
            case Rep::kInt:
            case Rep::kUint:
            case Rep::kNumber:
                return number();
            case Rep::kBoolean:
                return Atom::fromBool(pick(2));
            case Rep::kString:
                return text();
            case Rep::kObject:
                // Objects need constructors, which need arguments, and so on. A receiver made at
                // depth 0 has constructor arguments of depth 1, theirs have depth 2 and the next
                // 3, where objects become null and the chain ends.
                return pick(8) == 0 || depth > 2 ? Atom::null() : instanceOf(type, depth);
            default:
                return anything();
        }
    }
    Atom number() {
        constexpr double kOdd[] = {0,          -1,          0.5,        -0.0,     255,       256,      65535,
                                   65536,      1e6,         1e7,        1e300,    -1e300,    5e-324,   NAN,
                                   INFINITY,   -INFINITY,   8191,       4096,     0.01,      -1000,    1e9,
                                   2147483647, -2147483648, 4294967295, 16777216, 268435455, 536870912};
        // Two numbers in three are small ones from 0 to 11, which often are usable indexes, sizes
        // or counts; the rest come from the table.
        return top->toAtom(pick(3) ? double(pick(12)) : kOdd[pick(std::size(kOdd))]);
    }
    Atom text() {
        constexpr const char* kOdd[] = {"",
                                        "a",
                                        "0",
                                        "-1",
                                        "NaN",
                                        "1e999",
                                        "<a b='c'>d</a>",
                                        "<",
                                        "a=b&c=d",
                                        "calls.zmv",
                                        "http://127.0.0.1:1/x",
                                        "file:///none",
                                        "%%%",
                                        "..",
                                        "x.y::Z",
                                        "Vector.<int>",
                                        "\xF0\x9F\x98\x80",
                                        "[",
                                        "(a*)*b",
                                        "utf-8",
                                        "gb2312",
                                        "<p align='left'><b>x</b><img src='ball'></p>"};
        const auto& strings =
            top->vm().playerPool(*top->firstMovie).strings;  // names of events and choices among them
        // Half of the texts come from the pool, where index 0 is left out. Of the others one in
        // twenty is the text of 70000 characters, about one in forty of all.
        if (pick(2)) return strings[1 + pick(strings.size() - 1)]->atom();
        if (pick(20) == 0) return top->toAtom(std::string_view(longText));
        return top->toAtom(kOdd[pick(std::size(kOdd))]);
    }
    Atom anything() {
        switch (pick(6)) {
            case 0:
                return pick(2) ? Atom::null() : Atom::undefined();
            case 1:
                return number();
            case 2:
                return text();
            case 3:
                return classes[pick(classes.size())]->atom();
            default:
                // Picks 4 and 5 both arrive here, a third of all values. `make` has cases for 0 to
                // 9; with 10 or 11 it falls through to an object from `others`.
                return top->callMethod(upset->atom(), top->core().internStringUTF8("make"),
                                       int32_t(pick(12)));
        }
    }

    // Performs one call, read or write, depending on the kind of member. What it returns is
    // remembered, so later calls meet objects in states that no constructor leaves.
    void callOne(const Member& member) {
        Atom argv[kMost + 1];
        if (member.function) {
            const int argc = int(pick(5));
            for (int i = 0; i <= argc; ++i) argv[i] = anything();
            // The loop above has already put some value in the receiver's place; half the time an
            // instance of a listed class replaces it.
            if (pick(2)) argv[0] = instanceOf(classes[pick(classes.size())]->instanceTraits(), 0);
            set(upset, "victim", argv[0]);
            return remember(member.function->call(argc, argv));
        }
        const Atom receiver = member.holder ? member.holder->atom() : instanceOf(member.type, 0);
        if (!receiver.isObject()) return;
        // The victim is set before the arguments are made, because making them can already run
        // `Upset.act`. The script's seed is set anew from 1 upwards, since from 0 its generator
        // would stay at 0.
        VTable* table = receiver.object()->vtable;
        set(upset, "victim", receiver);
        set(upset, "seed", top->toAtom(int32_t(1 + pick(1 << 30))));
        switch (member.kind) {
            case TraitKind::kMethod: {
                const int argc = arguments(member.method, argv, 0);
                // Only now, because `arguments` writes null to this place.
                argv[0] = receiver;
                return remember(top->callproperty(receiver, *member.name, argc, argv, table));
            }
            case TraitKind::kSetter:
                // A setter needs exactly one value. When the random count is 0, `argv[1]` has not
                // been written and gets undefined.
                if (!arguments(member.method, argv, 0)) argv[1] = Atom::undefined();
                return top->setproperty(receiver, *member.name, argv[1], table);
            case TraitKind::kClass:
                return remember(construct(
                    static_cast<ClassClosure*>(top->getproperty(receiver, *member.name, table).object()), 0));
            case TraitKind::kSlot:
                // The value is chosen without regard to the slot's type, so the assignment has to
                // convert or refuse it.
                return top->setproperty(receiver, *member.name, anything(), table);
            default:
                return remember(top->getproperty(receiver, *member.name, table));
        }
    }

    PlayerCodeContext* context = nullptr;
    PlayerToplevel* top = nullptr;
    ArrayObject* known = nullptr;  // `Upset` keeps it alive
    ClassClosure* upset = nullptr;
    std::vector<ClassClosure*> classes;
    std::vector<Member> members;
    // Made once for the test, as building it for each call would be slow.
    const std::string longText = std::string(70000, 'x');
};

TEST_F(SecondMachine, NoNativeFalls) {
    constexpr int kCallsInOneMovie = 500;
    for (int i = 0; i < calls; ++i) {
        // The first turn always begins a movie, so `isPlaying` is not asked while `top` and
        // `context` are still null.
        if (i % kCallsInOneMovie == 0 || !isPlaying()) begin();
        // Checked inside the loop because the members are known only after `begin`.
        ASSERT_GE(size_t(calls), members.size());  // each at least once
        // The reference points into `members` and holds until the next `begin` clears it.
        const Member& member = members[i < int(members.size()) ? size_t(i) : pick(members.size())];
        if (shows)
            std::fprintf(
                stderr, "%d: %s %s%s\n", i, member.type->format()->toUTF8().c_str(),
                member.kind == TraitKind::kSetter ? "set " : "",
                (member.name ? member.name->format(top->core()) : member.function->format(top->core()))
                    ->toUTF8()
                    .c_str());
        enter([&] { callOne(member); });
        // Outside `enter`, so that frames and events run as they do in normal play and not within
        // a script call.
        if (pick(8) == 0) goOn();
    }
}

}  // namespace
