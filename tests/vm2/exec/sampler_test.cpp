/*
 * Runs scripts with the sampler on and checks the records it leaves: allocations, deaths and
 * stacks taken by the timer. Each test starts the sampler of its machine's core, runs a script and
 * then reads the samples, from which stackOf makes a line of text. Samples outlive a pause but not
 * a stop, so they have to be read before stopSampling.
 */
#include "vm2/exec/sampler.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>

#include "tests/support/waiting.h"
#include "tests/vm2/support/test_machine.h"
#include "vm2/exec/env.h"

namespace ork2 {
namespace {

using Kind = SampleRecord::Kind;

// The innermost frame comes first. A frame without a method gives its label, and the space after
// each name lets a caller match a whole name, as "spin " does.
std::string stackOf(const Sampler& sampler, SampleRecord record) {
    std::string text;
    for (uint32_t i = 0; i < record.depth; ++i) {
        const SampleFrame frame = sampler.frameOf(record, i);
        text += (frame.method ? frame.method->name()->toUTF8() : frame.label) + ' ';
    }
    return text;
}

TEST(Sampler, NotesWhereObjectsAreMadeAndWhenTheyDie) {
    TestMachine machine;
    Sampler& sampler = *machine.core().sampler;
    sampler.startSampling();
    machine.run(
        "class Thing { var n:Number } var kept = new Thing; function make() { for (var i = 0; i < 50; i++) "
        "new Thing } make()");
    sampler.pauseSampling();
    // Made during the pause, so it must not be counted: one kept object and 50 from the loop give
    // 51.
    machine.run("new Thing");
    machine.core().gc->collect();

    std::map<uint64_t, SampleRecord> things;
    size_t deaths = 0;
    for (const SampleRecord& record : std::deque(sampler.getSamples())) {
        if (record.kind == Kind::kAllocation && record.vtable &&
            record.vtable->traits->name->equalsLatin1("Thing"))
            things[record.id] = record;
        // An object's allocation comes before its death in the list, so one pass can match the two
        // by id.
        if (record.kind != Kind::kDeallocation || !things.contains(record.id)) continue;
        ++deaths;
        EXPECT_GT(record.size, 0u);
        EXPECT_FALSE(things[record.id].object);
    }
    ASSERT_EQ(things.size(), 51u);
    // Lets up to nine of the 50 dropped objects go unreported.
    EXPECT_GT(deaths, 40u);
    // Ids rise in the order of allocation, so the first entry is the kept object and the last one
    // comes from the loop in make.
    EXPECT_TRUE(things.begin()->second.object->get());
    EXPECT_EQ(stackOf(sampler, things.rbegin()->second), "make global$init ");

    sampler.stopSampling();
    EXPECT_TRUE(sampler.getSamples().empty());
}

// Otherwise each would take the place of the last one.
TEST(Sampler, HearsOfAllThatCompiledLoopsMake) {
    TestMachine machine;
    machine.run(
        "class Thing { public var n:Number = 1 } function make() { for (var i = 0; i < 3000; i++) new "
        "Thing().n + "
        "({x: i}).x + (function() { return i; })() } make(); Object.prototype.make = make");
    Sampler& sampler = *machine.core().sampler;
    sampler.startSampling();
    // The run above took place before sampling began, so code prepared then must still report what
    // it makes.
    machine.run("Object.prototype.make()");
    std::map<std::string, int> made;
    for (const SampleRecord& record : std::deque(sampler.getSamples())) {
        if (record.kind == Kind::kAllocation && record.vtable && record.vtable->traits->name)
            ++made[record.vtable->traits->name->toUTF8()];
    }
    EXPECT_EQ(made["Thing"], 3000);
    EXPECT_EQ(made["Object"], 3000);
    EXPECT_EQ(made["Function-2"], 3000);
}

TEST(Sampler, TheTimerCatchesALoopThatCallsNothing) {
    TestMachine machine;
    Sampler& sampler = *machine.core().sampler;
    sampler.startSampling();
    auto isInLoop = [&](const SampleRecord& record) {
        return record.kind == Kind::kStack && stackOf(sampler, record).starts_with("spin ");
    };
    // A single run may end before the timer strikes, so the script is repeated until some sample
    // has spin as its innermost frame.
    EXPECT_TRUE(waitUntil([&] {
        machine.run("function spin() { for (var i:int = 0; i < 300000; i++) {} } spin()");
        return std::ranges::any_of(std::deque(sampler.getSamples()), isInLoop);
    }));
}

TEST(Sampler, StopsWhenItsRoomIsFullAndStaysOffWhenDisabled) {
    TestMachine machine;
    Sampler& sampler = *machine.core().sampler;
    // Leaves 20 for each of the 1000 objects. When it is used up the sampler drops its samples and
    // stops, while the script runs on to its end.
    sampler.room = 20000;
    sampler.startSampling();
    EXPECT_EQ(machine.run("for (var i = 0; i < 1000; i++) ({}); trace(i)"), "1000\n");
    EXPECT_FALSE(sampler.isRunning());
    EXPECT_TRUE(sampler.getSamples().empty());

    sampler.enabled = false;
    sampler.startSampling();
    EXPECT_FALSE(sampler.isRunning());
}

}  // namespace
}  // namespace ork2
