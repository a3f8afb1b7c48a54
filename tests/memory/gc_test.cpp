/*
 * Tests the garbage collector as a whole: what keeps a block alive, the reaping of uncounted
 * objects, weak references, finalizers, observers, roots, lists, exhaustion and the stress modes,
 * and also the scopes that are undone before a jump. Most tests follow one path: objects are made
 * inside away(), so that the stack does not go on naming them, then a reap or a collection runs,
 * and destructors report through counters. The counters are mostly declared before the collector,
 * because objects still alive report when it ends.
 */
#include "memory/gc.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/resource.h>

#include <algorithm>
#include <csetjmp>
#include <cstring>
#include <fstream>
#include <memory>
#include <string>
#include <vector>

#include "memory/collected_list.h"
#include "memory/gc_observer.h"
#include "memory/region.h"
#include "memory/sanitizers.h"
#include "memory/unwind_scope.h"
#include "tests/memory/collected_fixture.h"

// Frames of the test library keep old words, so a test may demand that an object lives, but only of most of
// many that they die.

namespace {

// --- What keeps an object

using Hidden = HiddenRef<Counted>;
using Body = std::function<void()>;

// A way to hold an object, with the name that a failure shows. The object comes hidden, and the
// keepers unhide it only inside away(), so that their own frames are no second thing that names
// it.
struct Keeper {
    const char* name;
    // Keeps the object in one way only while `collecting` runs.
    void (*hold)(GC* gc, Hidden object, const Body& collecting);
};

// Calls f(context) with ~hidden in rbx, which every function leaves alone or saves.
extern "C" void callHoldingInRegister(uint64_t hidden, void (*f)(const void*), const void* context);
// hidden, f and context arrive in rdi, rsi and rdx. The complement is undone in rbx alone, so
// nothing here writes the plain value to memory. Pushing rbx saves the caller's value and also
// brings the stack to the 16-byte alignment that a call needs.
asm(R"(
    .text
callHoldingInRegister:
    pushq %rbx
    movq %rdi, %rbx
    notq %rbx
    movq %rdx, %rdi
    call *%rsi
    popq %rbx
    ret
)");

// Names the object by a 32-bit word that is off by kOffset. Blocks start at multiples of 8, so
// offsets 1, 4 and 7 only fill the three low bits, while 20 points further into the block.
// Deleting the region ends the hold, or the test could not see the object die afterwards.
template <uint32_t kOffset>
void holdByWord(GC* gc, Hidden object, const Body& collecting) {
    auto* roots = new Roots(gc);
    away([&] { roots->word = toWord(object.get()) + kOffset; });
    collecting();
    delete roots;
}

const Keeper kKeepers[] = {
    {"a pointer in a root region",
     [](GC* gc, Hidden object, const Body& collecting) {
         auto* roots = new Roots(gc);
         away([&] { roots->held[7] = object.get(); });
         collecting();
         delete roots;
     }},
    {"an argument array on the stack",
     [](GC* gc, Hidden object, const Body& collecting) {
         auto* arguments = static_cast<uint32_t*>(gc->calloc(4, 4, GC::kRecord));
         GCKeep keep(arguments);
         away([&] { arguments[3] = toWord(object.get()) | 6; });
         collecting();
         arguments[3] = 0;
     }},
    {"a register across a call",
     [](GC*, Hidden object, const Body& collecting) {
         uint64_t hidden = 0;
         away([&] { hidden = ~uint64_t{toWord(object.get())}; });
         callHoldingInRegister(
             hidden, [](const void* body) { (*static_cast<const Body*>(body))(); }, &collecting);
     }},
    {"an address inside it", holdByWord<20>},
    {"an atom with tag 1", holdByWord<1>},
    {"an atom with tag 4", holdByWord<4>},
    {"an atom with tag 7", holdByWord<7>},
};

TEST(Collector, KeepsWhatIsNamedInOneWayOnly) {
    GC gc;
    for (const Keeper& keeper : kKeepers) {
        SCOPED_TRACE(keeper.name);
        int released = 0;
        // Ten tries for each way: no object may die while it is held, but afterwards it is enough
        // that half of them go, for a stale word on the stack can save some.
        for (int i = 0; i < 10; ++i) {
            int deaths = 0;
            Hidden object;
            away([&] { object = Hidden(gcNew<Counted>(&gc, 0, &deaths)); });
            keeper.hold(&gc, object, [&] {
                wipeStack();
                gc.reapZeroCountTable();
                EXPECT_EQ(deaths, 0) << "in a reap";
                gc.collect();
                gc.collect();
                EXPECT_EQ(deaths, 0) << "in a collection";
            });
            wipeStack();
            gc.reapZeroCountTable();
            released += deaths;
            // A survivor may die in a later round, when this round's deaths is gone, so it must no
            // longer report there.
            if (!deaths) object.get()->deaths = nullptr;
        }
        EXPECT_GE(released, 5) << "something else kept the objects too";
    }
}

TEST(Collector, WhatNothingNamesDies) {
    int deaths = 0;
    GC gc;
    away([&] {
        for (int i = 0; i < 100; ++i) {
            auto* object = gcNew<Counted>(&gc, 0, &deaths);
            object->next = object;  // counted: only a collection finds it
            // The holder is not counted but counts its own object, so a reap can take neither. Of
            // the three objects that report in each round only the last is free at once, which
            // makes about 100 deaths after the reap and 300 after the collection.
            auto* holder = gcNew<Plain>(&gc, 0);
            holder->counted = gcNew<Counted>(&gc, 0, &deaths);
            *gcNew<HiddenRef<Plain>>(&gc, 0) = HiddenRef<Plain>(holder);
            gcNew<Counted>(&gc, 0, &deaths);
        }
    });
    gc.reapZeroCountTable();  // also by itself, when blocks run out
    EXPECT_GE(deaths, 95);
    gc.collect();
    EXPECT_GE(deaths, 295);
}

// Most numbers look like an address inside some long text. Those on the stack may keep a few of these.
TEST(Collector, PointersKeepALongTextAndNumbersDoNot) {
    constexpr uint32_t kTexts = std::size(decltype(Roots::held){}), kFewOfThem = 5, kPages = 2000;
    // kInside is well within the 8388608 bytes of a text. The other constant changes only bits
    // from 32 up, so the lower half of the word still looks like that inner address while the
    // whole does not.
    constexpr uint64_t kInside = 5'000'002, kHighHalfOfANumber = uint64_t{0x3FF1} << 32;
    const auto countKept = [](uint64_t added) {
        GC gc;
        const auto roots = std::make_unique<Roots>(&gc);
        away([&] {
            for (void*& held : roots->held) held = static_cast<char*>(gc.alloc(8 << 20, 0)) + added;
        });
        gc.collect();
        gc.collect();  // a poisoned block rests until then
        return gc.pagesInUse() / kPages;
    };
    EXPECT_EQ(countKept(0), kTexts);
    EXPECT_EQ(countKept(kInside), kTexts);
    EXPECT_LE(countKept(kInside + kHighHalfOfANumber), kFewOfThem);
}

// Every address of a block leads back to its start, whatever its size.
TEST(Collector, FindsTheBlockAroundAnyAddress) {
    GC gc;
    uint32_t last = 0;
    // Sizes up to 2100 are tried one by one, then in steps of 977; one that gets the same usable
    // size as the one before is skipped.
    for (uint32_t size = 1; size < 20000; size += size < 2100 ? 1 : 977) {
        auto* block = static_cast<char*>(gc.alloc(size, 0));
        GCKeep keep(block);
        ASSERT_GE(GC::blockSize(block), size);
        ASSERT_EQ(reinterpret_cast<uintptr_t>(block) % 8, 0u);
        uint32_t usable = GC::blockSize(block);
        if (usable == last) continue;
        last = usable;
        for (uint32_t i = 0; i < usable; i += 1 + i / 64) ASSERT_EQ(GC::findContainer(block + i), block);
        ASSERT_EQ(GC::findContainer(block + usable - 1), block);
        ASSERT_NE(GC::findContainer(block + usable), block);
    }
    int local;
    for (const void* outside : {static_cast<const void*>(&local), static_cast<const void*>(kKeepers),
                                static_cast<const void*>(nullptr), reinterpret_cast<const void*>(-8L)}) {
        EXPECT_FALSE(GC::isGCPointer(outside));
        EXPECT_EQ(GC::findContainer(outside), nullptr);
    }
}

TEST(Collector, AllocationsThatCannotBe) {
    GC gc;
    // The product is 2^32, which is 0 in 32 bits, and 0xFFFFFFF1 wraps when 15 or more is added to
    // it: both must fail rather than give a tiny block. A request for no bytes does get a block.
    EXPECT_EQ(gc.calloc(0x10000, 0x10000, 0), nullptr);
    EXPECT_EQ(gc.calloc(0xFFFFFFF1, 1, 0), nullptr);
    EXPECT_EQ(gc.alloc(0x7FFFFFFF, 0), nullptr);
    EXPECT_NE(gc.alloc(0, 0), nullptr);
}

// --- Counts

TEST(Counts, WordFollowsEveryChange) {
    GC gc;
    auto* object = gcNew<Counted>(&gc, 0);
    // The low byte is one more than the references counted, so a new object has 1. An object that
    // nothing counts stands in the zero count table, and it is the reap, not incrementRef(), that
    // takes a counted one out again.
    auto low = [&] { return object->countWord() & 0xFF; };
    auto inTable = [&] { return (object->countWord() & GCRefCounted::kInTable) != 0; };
    EXPECT_TRUE(low() == 1 && inTable());
    object->decrementRef();  // nothing to release
    EXPECT_TRUE(low() == 1 && inTable());
    object->incrementRef();
    EXPECT_TRUE(low() == 2 && inTable());
    gc.reapZeroCountTable();
    EXPECT_TRUE(low() == 2 && !inTable());
    object->decrementRef();
    EXPECT_TRUE(low() == 1 && inTable());

    // From 1, 253 increments lead to 254, the last value that still counts. The next makes 255,
    // which sticks: the object is permanent, and 300 decrements do not move it.
    for (int i = 0; i < 253; ++i) object->incrementRef();
    gc.reapZeroCountTable();
    EXPECT_EQ(object->countWord(), 254u);
    object->incrementRef();
    EXPECT_EQ(object->countWord(), GCRefCounted::kPermanent | 255);
    for (int i = 0; i < 300; ++i) object->decrementRef();
    EXPECT_EQ(object->countWord(), GCRefCounted::kPermanent | 255);
}

TEST(Counts, ReapTakesWholeChainsAndLeavesWhatIsCounted) {
    constexpr int kChains = 20;
    const int kLength = scaled(10000);
    int deaths = 0;
    GC gc;
    auto* holder = gcNew<Counted>(&gc, 0);
    auto* chains = new CollectedList<Member<Counted>>(&gc);
    GCRootRegion roots(&gc, chains, sizeof *chains);
    away([&] {
        for (int c = 0; c < kChains; ++c) {
            // Chain c begins as holder alone and grows at its head, so holder ends up counted once
            // by each of the 20 chains.
            chains->add(holder);
            for (int i = 0; i < kLength; ++i) {
                Counted* n = gcNew<Counted>(&gc, 0, &deaths);
                n->next = (*chains)[c];
                (*chains)[c] = n;
            }
        }
    });
    gc.reapZeroCountTable();
    EXPECT_EQ(deaths, 0);
    away([&] { delete chains; });
    gc.reapZeroCountTable();
    // A stale word on the stack can save the whole rest of a chain, so as much as five of the
    // twenty may stay.
    EXPECT_GE(deaths, kLength * kChains * 3 / 4);
    // The chains have given up their counts on holder, but this frame still names it, so the reap
    // must leave it.
    EXPECT_EQ(holder->deaths, nullptr);
}

// A destructor may make counted objects and store them: the reap that runs it must not take them too.
TEST(Counts, ObjectsBornInAReapSurviveIt) {
    constexpr int kParents = 20;
    int deaths = 0, parentDeaths = 0;
    GC gc;
    auto* roots = new Roots(&gc);
    auto** children = static_cast<Counted**>(gc.calloc(kParents, sizeof(void*), GC::kRecord));
    roots->held[0] = gcNew<Plain>(&gc, 0);
    struct Parent : Counted {
        Parent(int* deaths, int* childDeaths, Counted** child)
            : Counted(deaths), childDeaths(childDeaths), child(child) {}
        // Runs during the reap. The child is stored without a count, so it enters the table while
        // the reap is at work, and only the array names it.
        ~Parent() override { GC::writeBarrier(child, gcNew<Counted>(GC::of(this), 0, childDeaths)); }
        int* childDeaths;
        Counted** child;
    };
    away([&] {
        for (int i = 0; i < kParents; ++i) gcNew<Parent>(&gc, 0, &parentDeaths, &deaths, children + i);
    });
    // The reap runs inside away() because the destructors may leave the children's addresses on
    // the stack, which would save them from the second reap.
    away([&] { gc.reapZeroCountTable(); });
    EXPECT_GE(parentDeaths, kParents - 5);
    EXPECT_EQ(deaths, 0);
    for (int i = 0; i < kParents; ++i) children[i] = nullptr;
    away([&] { gc.reapZeroCountTable(); });
    EXPECT_GE(deaths, kParents - 10);
    delete roots;
}

// One dead object may let go of more than the reap has been through, and somebody may still name those.
TEST(Counts, WhatFallsDuringAReapStaysWhileItIsNamed) {
    constexpr int kChildren = 100;
    int childDeaths = 0, deaths = 0;
    GC gc;
    struct Parent : Counted {
        // Each child is counted by its Member and named a second time, uncounted, in names. When
        // the parent dies the counts go, and the names alone must save the children.
        Parent(int* deaths, int* childDeaths, Counted** names) : Counted(deaths) {
            for (Member<Counted>& child : children)
                child = *names++ = gcNew<Counted>(GC::of(this), 0, childDeaths);
        }
        Member<Counted> children[kChildren];
    };
    auto* roots = new Roots(&gc);
    auto** names = static_cast<Counted**>(gc.calloc(kChildren, sizeof(void*), GC::kRecord));
    roots->held[0] = names;
    away([&] {
        gcNew<Parent>(&gc, 0, &deaths, &childDeaths, names);
        for (int i = 0; i < kChildren; ++i) gcNew<Counted>(&gc, 0, &deaths);
    });
    away([&] { gc.reapZeroCountTable(); });
    EXPECT_GE(deaths, kChildren - 5);
    EXPECT_EQ(childDeaths, 0);
    for (int i = 0; i < kChildren; ++i) names[i] = nullptr;
    away([&] { gc.reapZeroCountTable(); });
    EXPECT_GE(childDeaths, kChildren - 5);
    delete roots;
}

TEST(Counts, AFullTableLosesNothing) {
    const int kMore = scaled(ZeroCountTable::kCapacity + 1000);
    int deaths = 0;
    GC gc;
    auto** all = static_cast<Counted**>(gc.calloc(kMore, sizeof(void*), GC::kRecord));
    away([&] {
        for (int i = 0; i < kMore; ++i) all[i] = gcNew<Counted>(&gc, 0, &deaths);
        // Every second object gets a count that nobody will give back, so reaps leave it and only
        // the collection can free it.
        for (int i = 0; i < kMore; i += 2) all[i]->incrementRef();
    });
    EXPECT_EQ(deaths, 0);
    for (int i = 0; i < kMore; ++i) all[i] = nullptr;
    away([&] { gc.collect(); });
    EXPECT_GE(deaths, kMore - 100);
}

// --- Weak references

TEST(WeakReferences, EmptyFromTheMomentTheTargetDies) {
    struct Way {
        const char* name;
        void (*end)(GC* gc, Plain* target);
    };
    // Three ends for the target: an explicit delete, a collection once nothing names it, and the
    // end of the collector, which nullptr stands for and gc.reset() carries out.
    const Way ways[] = {
        {"delete", [](GC*, Plain* p) { delete p; }},
        {"a collection", [](GC*, Plain*) {}},
        {"the end of the collector", nullptr},
    };
    for (const Way& way : ways) {
        SCOPED_TRACE(way.name);
        int emptied = 0, died = 0;
        auto gc = std::make_unique<GC>();
        auto* roots = new Roots(gc.get());
        auto* refs = static_cast<GCWeakRef**>(gc->calloc(20, sizeof(void*), GC::kRecord));
        roots->held[0] = refs;
        for (int i = 0; i < 20; ++i) {
            away([&] {
                // This runs while the target is being destroyed, and the reference has to read as
                // empty already then; in the end emptied must equal died.
                auto* target = gcNew<Plain>(gc.get(), 0, [&, refs, i] {
                    ++died;
                    emptied += !refs[i]->get();
                });
                GC::writeBarrier(&refs[i], GC::getWeakRef(target));
                gc->collect();
                EXPECT_EQ(GC::getWeakRef(target), refs[i]);
                EXPECT_EQ(refs[i]->get(), target);
                if (way.end) way.end(gc.get(), target);
            });
        }
        if (way.end) away([&] { gc->collect(); });
        if (!way.end) gc.reset();
        EXPECT_GE(died, 15);
        EXPECT_EQ(emptied, died);
        // Targets still alive report now, while the counters they refer to exist. roots goes after
        // the collector, which it may outlive.
        gc.reset();
        delete roots;
    }
}

TEST(WeakReferences, AreMadeAnewWhenTheOldOneDied) {
    GC gc;
    auto* target = gcNew<Plain>(&gc, 0);
    // Nobody keeps the reference that this makes, so the collection may free it. The target must
    // not hand out the dead one afterwards.
    away([&] { GC::getWeakRef(target); });
    gc.collect();
    EXPECT_EQ(GC::getWeakRef(target)->get(), target);
}

// --- Finalizers and observers

TEST(Sweep, FinalizersMayAllocateFreeAndDelete) {
    constexpr int kPairs = 20;
    int deaths[kPairs] = {}, parentDeaths = 0;
    GC gc;
    auto* roots = new Roots(&gc);
    auto* live = gcNew<Plain>(&gc, 0);
    roots->held[1] = live;
    away([&] {
        // Parent and child die in the same sweep, and the parent's finalizer deletes the child
        // whether or not the sweep has reached it yet. One counter for each child shows if any was
        // destroyed twice.
        for (int& childDeaths : deaths) {
            auto* child = gcNew<Plain>(&gc, 0, [&] { ++childDeaths; });
            auto* buffer = gc.alloc(100, 0);
            gcNew<Plain>(&gc, 0, [&, child, buffer] {
                ++parentDeaths;
                GC::free(buffer);
                delete child;  // also dead: must not be finalized twice
                GC::free(live);
                auto* born = gcNew<Counted>(&gc, 0, nullptr);
                live->counted = born;
                born->next = gcNew<Counted>(&gc, 0, nullptr);
            })->next = child;
        }
    });
    away([&] { gc.collect(); });
    away([&] { gc.collect(); });
    int children = 0;
    for (int n : deaths) {
        EXPECT_LE(n, 1);
        children += n;
    }
    EXPECT_GE(parentDeaths, kPairs - 5);
    EXPECT_GE(children, kPairs - 5);
    ASSERT_NE(live->counted, nullptr);
    ASSERT_NE(live->counted->next, nullptr);
    EXPECT_EQ(live->counted->next->countWord() & 0xFF, 2u);
    delete roots;
}

TEST(Sweep, ObserversMarkBeforeTheyPrune) {
    GC gc;
    struct Observer : GCObserver {
        using GCObserver::GCObserver;
        // revive is a plain pointer in plain memory, so the object lives only because it is marked
        // here in each collection; presweep() then sees the mark.
        void keepAlive() override {
            log += "keep ";
            if (revive) gcOf()->markOrQueue(nullptr, revive);
        }
        void presweep() override { log += revive && GC::isMarked(revive) ? "marked " : "unmarked "; }
        void postsweep() override { log += "post "; }
        GC* gcOf() const { return GC::of(revive); }
        std::string log;
        Counted* revive = nullptr;
    };
    auto first = std::make_unique<Observer>(&gc);  // plain memory: the collector does not see it
    auto second = std::make_unique<Observer>(&gc);
    int deaths = 0;
    away([&] {
        first->revive = gcNew<Counted>(&gc, 0, &deaths);
        first->revive->next = gcNew<Counted>(&gc, 0, &deaths);
        second->revive = first->revive->next;
    });
    first->log = second->log = "";
    gc.collect();
    // A collection that was under way is finished first.
    auto rounds = [](int n) { return n == 1 ? "keep marked post " : "keep marked post keep marked post "; };
    EXPECT_TRUE(first->log == rounds(1) || first->log == rounds(2)) << first->log;
    EXPECT_EQ(second->log, first->log);
    EXPECT_EQ(deaths, 0);
    first->revive = second->revive = nullptr;
    away([&] { gc.collect(); });
    EXPECT_EQ(deaths, 2);
    second.reset();
    first->log = "";
    gc.collect();
    EXPECT_EQ(first->log, "keep unmarked post ");
}

TEST(Marking, GoesOnWhenItsStackIsFull) {
    int deaths = 0;
    GC gc;
    // Ten entries against an array of 5000 objects, each with a next: the marking must find again
    // what did not fit on its stack.
    gc.markStack.limit = 10;
    auto* roots = new Roots(&gc);
    away([&] {
        auto** wide = static_cast<Counted**>(gc.calloc(5000, sizeof(void*), GC::kRecord));
        roots->held[0] = wide;
        for (int i = 0; i < 5000; ++i) {
            GC::writeBarrier(&wide[i], gcNew<Counted>(&gc, 0, &deaths));
            wide[i]->next = gcNew<Counted>(&gc, 0, &deaths);
        }
    });
    gc.collect();
    EXPECT_EQ(deaths, 0);
    delete roots;
}

// --- Roots

struct Other {
    virtual ~Other() = default;
    int number = 1;
};
// The root region is the second base, so its address is not where the allocation starts, and held
// lies behind it. The outer object owns the inner one.
struct SecondBase : Other, GCRootRegion {
    SecondBase(GC* gc, SecondBase* inner) : GCRootRegion(gc), inner(inner) {}
    ~SecondBase() override { delete inner; }
    using GCRootRegion::operator new;
    using GCRootRegion::operator delete;
    SecondBase* inner;
    Counted* held = nullptr;
};

TEST(Roots, AreRegisteredWholeWhereverTheBaseLies) {
    int deaths = 0;
    GC gc;
    // The memory for the outer object is allocated before the inner one is made, and its root
    // region is constructed after, so each region must find its own block although the two overlap
    // in time.
    auto* outer = new SecondBase(&gc, new SecondBase(&gc, nullptr));
    std::unique_ptr<Counted*[]> array(new Counted*[3]());
    GCRootRegion over(&gc, nullptr, 0);
    away([&] {
        outer->held = gcNew<Counted>(&gc, 0, &deaths);
        outer->inner->held = gcNew<Counted>(&gc, 0, &deaths);
        over.setRange(array.get(), array.get() + 3);
        array[2] = gcNew<Counted>(&gc, 0, &deaths);
    });
    gc.collect();
    gc.reapZeroCountTable();
    EXPECT_EQ(deaths, 0);
    over.clear();
    delete outer;
    away([&] { gc.collect(); });
    EXPECT_GE(deaths, 1);
}

TEST(Roots, MayOutliveTheCollector) {
    int deaths = 0;
    auto gc = std::make_unique<GC>();
    auto* roots = new Roots(gc.get());
    away([&] { roots->held[0] = gcNew<Counted>(gc.get(), 0, &deaths); });
    // Ending the collector destroys what is still rooted as well. The region is deleted afterwards
    // and must cope with a collector that is gone.
    gc.reset();
    EXPECT_EQ(deaths, 1);
    delete roots;
}

// --- Lists

TEST(CollectedList, KeepsElementsAndCountsWhileItMoves) {
    int deaths = 0;
    GC gc;
    struct Holder : GCFinalizable {
        explicit Holder(GC* gc) : list(gc) {}
        CollectedList<Member<Counted>> list;
    };
    auto* roots = new Roots(&gc);
    auto* holder = gcNew<Holder>(&gc, 0, &gc);
    roots->held[0] = holder;
    auto& list = holder->list;
    away([&] {
        for (int i = 0; i < 1000; ++i) ASSERT_TRUE(list.insert(i / 2, gcNew<Counted>(&gc, 0, &deaths)));
        for (int i = 0; i < 400; ++i) ASSERT_TRUE(list.add(list[0]));
    });
    gc.reapZeroCountTable();
    gc.collect();
    EXPECT_EQ(deaths, 0);
    // One count from the insert and 400 from the adds are more than the low byte takes, so list[0]
    // is permanent. The others have one reference each, which makes the word 2.
    EXPECT_EQ(list[0]->countWord(), GCRefCounted::kPermanent | 255);
    for (uint32_t i = 1; i < 1000; ++i) ASSERT_EQ(list[i]->countWord(), 2u) << i;
    away([&] {
        // Index 1 leaves list[0] and its copies at the end alone: 500 of the 999 singly held
        // objects go.
        for (int i = 0; i < 500; ++i) list.removeAt(1);
    });
    away([&] { gc.reapZeroCountTable(); });
    EXPECT_GE(deaths, 495);
    delete roots;
}

// --- No memory

TEST(Exhaustion, LargeRequestsFailAndSmallOnesLiveOnTheReserve) {
    static int stops;
    stops = 0;
    GC gc;
    gc.onReserveUsed = [](Player*) { ++stops; };
    region::limitCollectedPages((64 << 20) / region::kPageSize);
    constexpr uint32_t kMost = 100000;
    uint32_t count = 0;
    auto** held = static_cast<void**>(gc.calloc(kMost, sizeof(void*), GC::kRecord));
    GCRootRegion root(&gc, &held, sizeof held);
    auto hold = [&](uint32_t size) {
        void* block = gc.alloc(size, GC::kRecord);
        if (block && count < kMost) held[count++] = block;
        return block != nullptr;
    };
    while (hold(100000)) {
    }
    // 64 MiB has room for at most 671 requests of 100000 bytes. Large ones are refused at about
    // 560, which leaves a reserve for small ones.
    EXPECT_NEAR(count, 560, 30);
    EXPECT_EQ(stops, 0);
    for (int i = 0; i < 10000; ++i) ASSERT_TRUE(hold(40));
    while (!stops) ASSERT_TRUE(hold(4096));
    // Once the reserve is in use, 5000 bytes are refused while 40 still succeed, and the handler
    // has been called just once.
    EXPECT_FALSE(hold(5000));
    for (int i = 0; i < 30000; ++i) ASSERT_TRUE(hold(40));
    EXPECT_EQ(stops, 1);

    auto useUp = [&] {
        while (hold(2000)) {
        }
    };
    // The death test uses up the memory in a child process, so held and count are unchanged here.
    EXPECT_DEATH(useUp(), "out of memory");

    // What the script drops is there again.
    std::fill_n(held, kMost, nullptr);
    gc.collect();
    EXPECT_TRUE(hold(1000000));
    region::limitCollectedPages(UINT32_MAX);
}

#if !defined(ZINDO_ADDRESS_SANITIZER) && \
    !defined(ZINDO_THREAD_SANITIZER)  // which take all there is beforehand
TEST(Exhaustion, TheReserveIsThereWhenTheSystemRefusesMemory) {
    const char* const modes = getenv("ZINDO_GC");
    if (modes && std::strstr(modes, "verify")) GTEST_SKIP() << "the checks need memory of their own";
    static std::vector<GC*> stopped;
    GC large, small;
    large.onReserveUsed = [](Player*) { stopped.push_back(nullptr); };
    constexpr uint32_t kMost = 100000;
    auto** held = static_cast<void**>(large.calloc(kMost, sizeof(void*), GC::kRecord));
    GCRootRegion root(&large, &held, sizeof held);
    uint32_t count = 0;
    rlimit usual;
    getrlimit(RLIMIT_DATA, &usual);
    // The sixth number of statm is the size of the data in pages, so the limit lies `more` bytes
    // above what the process has now. With `more` at 0 the usual limit comes back.
    const auto limitData = [&](int64_t more) {
        int64_t pages = 0;
        std::ifstream statistics("/proc/self/statm");
        for (int i = 0; i < 6; ++i) statistics >> pages;
        const rlimit limit = {rlim_t(pages * 4096 + more), usual.rlim_max};
        ASSERT_EQ(setrlimit(RLIMIT_DATA, more ? &limit : &usual), 0);
    };
    limitData(20 << 20);
    auto hold = [&] { held[count++ % kMost] = large.alloc(1000, 0); };
    while (stopped.empty()) hold();
    // The system's refusal meets both collectors: small gets no large block, yet its small
    // requests go on succeeding along with those of large.
    EXPECT_FALSE(small.alloc(1 << 20, 0));
    for (int i = 0; i < 1000; ++i) {  // until its scripts have ended
        hold();
        ASSERT_TRUE(small.alloc(1000, 0));
    }
    EXPECT_EQ(stopped.size(), 1u);
    std::fill_n(held, kMost, nullptr);
    bool hasRoom = false;
    for (int i = 0; i < 2 && !hasRoom; ++i) {  // under stress, what is freed may rest until the next sweep
        large.collect();
        hasRoom = small.alloc(1 << 20, 0);
    }
    EXPECT_TRUE(hasRoom);
    limitData(0);
}
#endif

TEST(Exhaustion, WhatAnEndedCollectorHeldGoesBackToTheSystem) {
    constexpr size_t kSize = 64 << 20;
    void* block;
    {
        GC gc;
        block = gc.alloc(kSize, 0);
        std::memset(block, 1, kSize);
    }
    // block is used as a number only, its collector having ended. mincore needs a page-aligned
    // start, and its success shows that the range is still mapped: the pages go back without the
    // addresses being given up.
    const auto firstPage = reinterpret_cast<uintptr_t>(block) / region::kPageSize * region::kPageSize;
    std::vector<unsigned char> isResident(kSize / region::kPageSize);
    ASSERT_EQ(mincore(reinterpret_cast<void*>(firstPage), kSize, isResident.data()), 0);
    EXPECT_LT(std::ranges::count(isResident, 1), isResident.size() / 2);
}

TEST(Exhaustion, MemoryStaysLevelOverAMillionShortLives) {
    GC gc;
    auto round = [&] {
        Counted* ring = gcNew<Counted>(&gc, 0);
        for (int i = 0; i < scaled(100000); ++i) {
            static_cast<double*>(gc.allocFixed<8, 0>())[0] = i;
            gc.alloc(i % 700, GC::kRecord);
            gc.alloc(i % 100 ? 30 : 9000, i & 3);
            gcNew<Plain>(&gc, 0)->counted = ring;
            Counted* a = gcNew<Counted>(&gc, 0);
            // Two objects that count each other, so no reap can free them, and memory stays level
            // only if collections run.
            a->next = gcNew<Counted>(&gc, 0);
            a->next->next = a;
            GC::getWeakRef(a);
            if (i % 5000 == 0) gc.reapZeroCountTable();
        }
    };
    round();
    uint32_t before = gc.pagesInUse();
    for (int i = 0; i < 9; ++i) round();
    EXPECT_LT(gc.pagesInUse(), before * 3 / 2 + 2000);
    EXPECT_LT(gc.pagesInUse(), 6000u);
}

// --- Stress modes

class StressModes : public testing::Test {
  protected:
    static inline std::vector<std::string> reports;

    void SetUp() override {
        const char* modes = getenv("ZINDO_GC");
        if (modes) old = modes;
        // reports is static because this lambda captures nothing. usual was read when the fixture
        // was built, before the function is replaced here.
        GCStress::report = [](const char* message) { reports.push_back(message); };
        reports.clear();
    }
    void TearDown() override {
        old.empty() ? unsetenv("ZINDO_GC") : setenv("ZINDO_GC", old.c_str(), 1);
        GCStress::report = usual;
    }
    static bool reported(const char* what) {
        for (const std::string& r : reports) {
            if (r.find(what) != r.npos) return true;
        }
        return false;
    }

    std::string old;
    void (*usual)(const char*) = GCStress::report;
};

TEST_F(StressModes, TellMissingBarriersAndCounts) {
    struct Careless : GCFinalizable {
        Counted* uncounted = nullptr;
        Careless* unbarred = nullptr;
    };
    // The same work runs once with the right calls and once without, and the reports must appear
    // in the second case alone, so a check that fires each time fails as well.
    for (bool careful : {true, false}) {
        SCOPED_TRACE(careful);
        reports.clear();
        setenv("ZINDO_GC", "small,verify", 1);
        {
            GC gc;
            auto* roots = new Roots(&gc);
            // Marking takes longer than one allocation, and looks at `holder` first.
            roots->held[1] = gcNew<Careless>(&gc, 0);
            for (int i = 0; i < 50; ++i) {
                auto* more = gcNew<Careless>(&gc, 0);
                more->unbarred = static_cast<Careless*>(roots->held[1]);
                roots->held[1] = more;
            }
            roots->held[2] = gcNew<Careless>(&gc, 0);
            for (int i = 0; i < 3000; ++i) {
                away([&] {
                    auto* holder = static_cast<Careless*>(roots->held[2]);
                    auto* fresh = gcNew<Careless>(&gc, 0);
                    if (careful) {
                        GC::writeBarrier(&holder->unbarred, fresh);
                    } else {
                        // If holder has been marked already, the collector does not learn of
                        // fresh, which is what verify reports.
                        holder->unbarred = fresh;
                    }
                });
            }
            EXPECT_EQ(reported("missing barrier"), !careful);
            delete roots;
        }
        setenv("ZINDO_GC", "reap=1", 1);
        {
            GC gc;
            auto* roots = new Roots(&gc);
            auto* holder = gcNew<Careless>(&gc, 0);
            roots->held[0] = holder;
            away([&] {
                if (careful) {
                    // writeBarrierRC() counts the object as well; writeBarrier() does not, and the
                    // reap then meets an object that a block names without a count.
                    GC::writeBarrierRC(&holder->uncounted, gcNew<Counted>(&gc, 0));
                } else {
                    GC::writeBarrier(&holder->uncounted, gcNew<Counted>(&gc, 0));
                }
            });
            away([&] { gc.reapZeroCountTable(); });
            EXPECT_EQ(reported("uncounted reference"), !careful);
            delete roots;
        }
    }
}

struct Side {
    virtual ~Side() = default;
    int number = 7;
};
// Side is the second base, so a Member<Side> holds an address inside the block, not its start. The
// destructor clears number, so that a holder left with a dead object does not read 7.
struct TwoBases : GCFinalizable, Side {
    ~TwoBases() override { number = 0; }
};
struct SideHolder : GCFinalizable {
    Member<Side> side;
    Member<SideHolder> next;
};

TEST_F(StressModes, BarriersSeeWhatLiesInsideABlock) {
    setenv("ZINDO_GC", "small,verify", 1);
    GC gc;
    auto* roots = new Roots(&gc);
    away([&] {
        for (int i = 0; i < 50; ++i) {
            auto* holder = gcNew<SideHolder>(&gc, 0);
            holder->next = static_cast<SideHolder*>(roots->held[0]);
            roots->held[0] = holder;
        }
    });
    for (int i = 0; i < 3000; ++i) {
        away([&] {
            auto* holder = static_cast<SideHolder*>(roots->held[0]);
            for (int k = i % 50; k; --k) holder = holder->next;
            ASSERT_TRUE(!holder->side || holder->side->number == 7);
            holder->side = gcNew<TwoBases>(&gc, 0);
        });
    }
    EXPECT_TRUE(reports.empty()) << reports.front();
    delete roots;
}

// A number may end in the address of a block, and nobody tells the collector of numbers.
TEST_F(StressModes, NumbersNameNothing) {
    struct Numbers : GCFinalizable {
        uint64_t number = 0;
        Member<Numbers> next;
    };
    setenv("ZINDO_GC", "small,verify", 1);
    for (const uint64_t upper : {0x5555u, 0x3FDBCB7Bu, 0xFFFE0000u, 0xFFFDFFFFu}) {
        reports.clear();
        GC gc;
        auto* roots = new Roots(&gc);
        for (int i = 0; i < 50; ++i) {
            auto* holder = gcNew<Numbers>(&gc, 0);
            holder->next = static_cast<Numbers*>(roots->held[0]);
            roots->held[0] = holder;
        }
        for (int i = 0; i < 3000; ++i) {
            away([&] {
                auto* fresh = gcNew<Numbers>(&gc, 0);
                // No barrier is called here: the lower half is the address of a block, the upper
                // half makes the whole a number, and verify must not take it for a missing
                // barrier.
                static_cast<Numbers*>(roots->held[0])->number = upper << 32 | toWord(fresh);
            });
        }
        EXPECT_TRUE(reports.empty()) << std::hex << upper << ": " << reports.front();
        delete roots;
    }
}

TEST_F(StressModes, PoisonFillsFreedBlocksAndRestsThem) {
    setenv("ZINDO_GC", "poison", 1);
    GC gc;
    auto* block = static_cast<char*>(gc.alloc(32, 0));
    GC::free(block);
#ifndef ZINDO_ADDRESS_SANITIZER
    EXPECT_EQ(static_cast<uint8_t>(*static_cast<volatile char*>(block)), 0xDD);
#else
    EXPECT_DEATH(*static_cast<volatile char*>(block) = 1, "use-after-poison");
#endif
    // The freed block rests: none of the next 1000 requests of its size may get it back.
    for (int i = 0; i < 1000; ++i) ASSERT_NE(gc.alloc(32, 0), block);
}

// --- Errors that jump

TEST(UnwindScope, JumpsUndoNewestFirst) {
    // Static, so that the destructor of the local struct can reach it and its value is sure after
    // the jump.
    static std::string log;
    log.clear();
    struct Named : UnwindScope {
        explicit Named(std::string name) : name(std::move(name)) {}
        ~Named() override { log += name; }
        std::string name;  // would leak when it were jumped over
    };
    Named outer("outer, which is long enough for a block of its own ");
    jmp_buf frame;
    UnwindScope* mark = UnwindScope::top();
    if (!setjmp(frame)) {
        Named first("first, which is long enough for a block of its own ");
        { Named done("done "); }
        Named second("second ");
        // longjmp() is not relied on to destroy what it skips, so undoTo() has to do it first,
        // back to outer, which was on top when mark was taken. done has left by itself earlier and
        // must not be undone twice.
        UnwindScope::undoTo(mark);
        longjmp(frame, 1);
    }
    EXPECT_EQ(log, "done second first, which is long enough for a block of its own ");
    EXPECT_EQ(UnwindScope::top(), &outer);
}

}  // namespace
