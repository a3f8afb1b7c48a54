/*
 * These tests check the tables that the machine looks names and properties up in: hash tables,
 * their weak kinds, interned strings and the scripts of a domain. Some compare exact order and
 * capacity, one compares thousands of random steps with a std::map, and others run the collector
 * and count what is left. Garbage is made in functions that are not inlined, so that their frames
 * are gone before the collector looks at the stack.
 */
#include "vm2/core/tables.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>
#include <span>

#include "tests/vm2/support/test_machine.h"
#include "vm2/core/domain.h"
#include "vm2/exec/toplevel.h"

namespace ork2 {
namespace {

// nextIndex returns 0 behind the last entry, which ends the loop; otherwise its result is the
// place to read and to go on from.
std::vector<int32_t> keysInOrder(const Hashtable& table) {
    std::vector<int32_t> keys;
    for (int32_t i = 0; (i = table.nextIndex(i, &i));) keys.push_back(table.keyAt(i).intValue());
    return keys;
}

TEST(Hashtable, IntegerKeysLieInTheOrderThatScriptsKnow) {
    TestMachine machine;
    auto* table = gcNew<HeapHashtable>(machine.core().gc, 0);
    auto add = [&](int32_t key) { table->add(Atom::fromSmallInt(key), Atom::null()); };
    for (int32_t key : {9, 1, 17, 6, -1, 4})
        add(key);  // 1 and 17 collide with 9, and go 8, 9, 10 ... pairs on
    // In eight pairs, 9, 1 and 17 share the remainder 1, while -1 has the remainder 7 and so comes
    // last, although it was added before 4.
    EXPECT_EQ(keysInOrder(*table), (std::vector{9, 1, 17, 4, 6, -1}));

    // The key is there already, so the count stays at six.
    add(4);  // no reason to grow
    EXPECT_EQ(table->capacity(), 8u);
    table->remove(Atom::fromSmallInt(9));
    add(8);  // takes the room of the removed one
    EXPECT_EQ(table->capacity(), 8u);
    // This is the seventh live key, one more than eight pairs take, so the table doubles.
    add(24);
    EXPECT_EQ(table->capacity(), 16u);
}

TEST(Hashtable, AgreesWithAMapThroughAddingRemovingAndHiding) {
    TestMachine machine;
    OrkCore& core = machine.core();
    ScriptObject* owner = machine.toplevel().newObject(0);
    Hashtable& table = owner->getTable();
    // Odd numbers become small integers, such as 192 for 3, and even ones become interned strings
    // of large numbers. As n stays below 1500, n << 20 never reaches bit 31, so no two keys are
    // equal. The low bits are alike in all keys of a kind, which is hard on the hashing.
    auto keyOf = [&](uint32_t n) {
        return n % 2 ? Atom::fromSmallInt(int32_t(n) * 64) : core.internUint(n << 20 | 1u << 31)->atom();
    };

    struct Property {
        uint32_t value;
        bool enumerable = true;
    };
    std::map<uint32_t, Property> model;
    // The fixed seed makes each run take the same steps, so a failure can be repeated.
    std::mt19937 random(1);
    for (uint32_t step = 0; step < 6000; ++step) {
        const uint32_t n = random() % 1500;
        const Atom key = keyOf(n);
        if (const uint32_t action = random() % 5; action == 0) {
            // Removing returns the old value, or undefined if there was none; erase returns the
            // number of entries removed, so both sides say whether the key was missing.
            ASSERT_EQ(table.remove(key).isUndefined(), !model.erase(n));
        } else if (action == 1) {
            // Hiding a missing key must not create it, so the model changes only if it has the
            // key.
            table.setAtomPropertyIsEnumerable(key, false);
            if (model.contains(n)) model[n].enumerable = false;
        } else {
            table.add(key, core.intToString(int32_t(step))->atom());
            // Adding over a hidden key leaves it hidden; only after a removal does the key start
            // as enumerable again.
            model[n].value = step;
        }
    }
    // The value strings are held by the table alone, so a collection here shows whether it keeps
    // them alive.
    core.gc->collect();

    size_t enumerable = 0;
    for (const auto& [n, property] : model) {
        ASSERT_EQ(core.number(table.get(keyOf(n))), property.value);
        ASSERT_EQ(table.getAtomPropertyIsEnumerable(keyOf(n)), property.enumerable);
        enumerable += property.enumerable;
    }
    // Half of the keys are strings, so only the number of entries means anything here, not the
    // integers read from them.
    EXPECT_EQ(keysInOrder(table).size(), enumerable);
    // The table is part of its owner, and the code above names only the table; this keeps the
    // owner alive to the end.
    GCKeep keep(owner);
}

[[gnu::noinline]] void addGarbage(Toplevel& toplevel, WeakKeyHashtable& byKey, WeakValueHashtable& byValue,
                                  int32_t count) {
    for (int32_t i = 1; i <= count; ++i) {
        // Nothing else refers to the new objects, so each should leave its table at the next
        // collection. The keys of byValue start at 1, because 0 belongs to the kept value.
        byKey.add(toplevel.newObject()->atom(), Atom::null());
        byValue.add(Atom::fromSmallInt(i), toplevel.newObject()->atom());
    }
}

TEST(Hashtable, WeakTablesKeepOnlyWhatOthersKeep) {
    constexpr int32_t kCount = 200, kStale = 10;  // the stack may still name a few
    TestMachine machine;
    GC* gc = machine.core().gc;
    auto* byKey = gcNew<WeakKeyHashtable>(gc, 0);
    auto* byValue = gcNew<WeakValueHashtable>(gc, 0);
    const Atom kept = machine.toplevel().atom();
    byKey->add(kept, Atom::fromSmallInt(7));
    byValue->add(Atom::fromSmallInt(0), kept);
    addGarbage(machine.toplevel(), *byKey, *byValue, kCount);
    gc->collect();

    int32_t keys = 0, values = 0;
    for (int32_t i = 0; (i = byKey->nextIndex(i, &i));) keys += byKey->keyAt(i).isObject();
    for (int32_t i = 0; i <= kCount; ++i) values += byValue->get(Atom::fromSmallInt(i)).isObject();
    EXPECT_LT(keys, kStale);
    EXPECT_LT(values, kStale);
    EXPECT_EQ(byKey->get(kept), Atom::fromSmallInt(7));
    EXPECT_EQ(byValue->get(Atom::fromSmallInt(0)), kept);
}

[[gnu::noinline]] void internGarbage(OrkCore& core, std::span<GCWeakRef*> seen) {
    // The weak references let the test ask later which strings have died without keeping them
    // alive.
    for (size_t i = 0; i < seen.size(); ++i) seen[i] = GC::getWeakRef(core.internInt(int32_t(1000000 + i)));
}

TEST(Interning, OneStringForEachTextAsLongAsItLives) {
    TestMachine machine;
    OrkCore& core = machine.core();
    // The last two bytes are one character in UTF-8, U+00E9, so the same text can be given below
    // as UTF-16.
    const std::string longText = std::string(300, 'a') + "\xC3\xA9";
    String* kept = core.internStringUTF8(longText);
    GCWeakRef* seen[5000];  // on the stack, where the collector finds them
    internGarbage(core, seen);
    core.gc->collect();

    // The pointers are compared, not the letters: all ways of interning must find the one string
    // that outlived the collection.
    EXPECT_EQ(core.internChars(std::u16string(300, u'a') + u'\xE9'), kept);
    EXPECT_EQ(core.internString(core.newString(longText)), kept);
    EXPECT_EQ(core.internStringUTF8("length"), core.names.length);
    EXPECT_LT(std::ranges::count_if(seen, [](const GCWeakRef* ref) { return ref->get() != nullptr; }), 20);
}

TEST(Domain, TheRootAnswersFirstAndASetMayBeAmbiguous) {
    TestMachine machine;
    OrkCore& core = machine.core();
    Namespace* other = core.internNamespace(core.newNamespace(core.names.uri));
    NamespaceSet* both = NamespaceSet::make(core, 2);
    both->set(0, core.publicNamespace);
    both->set(1, other);
    Multiname name(both);
    name.setName(core.names.length);
    EXPECT_EQ(name.format(core)->toUTF8(), "{public,uri}::length");

    // Any two methods serve as scripts.
    MethodInfo *first = core.traits.array->init, *second = core.traits.error->init;
    auto *parent = gcNew<Domain>(core.gc, 0, nullptr), *child = gcNew<Domain>(core.gc, 0, parent);
    child->namedScripts.add(name.name, core.publicNamespace, first);
    child->namedScripts.add(name.name, other, first);
    // Both namespaces lead to the same script, so there is nothing to choose between.
    EXPECT_EQ(child->getNamedScript(name).value, first);
    child->namedScripts.add(name.name, other, second);
    EXPECT_TRUE(child->getNamedScript(name).ambiguous);
    // The parent is asked before the child, so its answer stands although the child alone would be
    // ambiguous.
    parent->namedScripts.add(name.name, other, second);
    EXPECT_EQ(child->getNamedScript(name).value, second);
}

}  // namespace
}  // namespace ork2
