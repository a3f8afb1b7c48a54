/*
 * Checks the containers and the random number helpers. The hash table is driven beside a std::map
 * as a model, and its text variants are tested for case folding and key ownership. Further tests
 * cover a list that clears the pointers aimed at it, a packed table that must unpack to its rows,
 * and the noise generator with its seeds.
 */
#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <map>
#include <random>
#include <string>

#include "foundation/back_pointer_list.h"
#include "foundation/hash_table.h"
#include "foundation/noise.h"
#include "foundation/packed_table.h"
#include "foundation/strings/byte_text.h"

TEST(HashTable, BehavesLikeAMap) {
    HashTable table(3);
    std::map<HashTable::Word, HashTable::Word> model;
    std::mt19937 random(5);
    for (int i = 0; i < 20000; i++) {
        // Just 600 different keys, multiples of 8 from 0 to 4792, so 20000 rounds often overwrite
        // a key or remove an absent one.
        HashTable::Word key = random() % 600 * 8, value = random();
        if (random() % 3) {
            table.insert(key, value);
            model[key] = value;
        } else {
            table.remove(key);
            model.erase(key);
        }
        ASSERT_EQ(table.count(), model.size());
    }
    for (HashTable::Word key = 0; key < 4800; key += 8) {
        // The 1 must still be there after a failed lookup, which may not write to the caller's
        // variable.
        HashTable::Word value = 1;
        ASSERT_EQ(table.lookup(key, &value), model.count(key) == 1);
        ASSERT_EQ(value, model.count(key) ? model[key] : 1);
    }
}

TEST(HashTable, CallbackMayRemoveItsEntry) {
    HashTable table(127, 1);
    for (HashTable::Word key = 0; key < 500; key++) table.insert(key, key);
    struct Visit {
        HashTable& table;
        int count = 0;
    } visit{table};
    table.forEach(
        [](HashTable::Word value, void* context) {
            Visit& v = *static_cast<Visit*>(context);
            v.count++;
            // Key and value are the same number, so the callback can remove its own entry. The
            // walk must still reach the remaining ones: 500 visits, 250 entries left.
            if (value % 2) v.table.remove(value);
        },
        &visit);
    EXPECT_EQ(visit.count, 500);
    EXPECT_EQ(table.count(), 250u);
}

TEST(HashTable, TextKeysAndTheirOwner) {
    using Word = HashTable::Word;
    StringHashTable folded(15, StringHashTable::kOwnsKeys), exact(15, StringHashTable::kCaseSensitive);
    Word value = 0;
    // release() hands the copy to the table, which frees it because of kOwnsKeys.
    folded.insert(Word(copyString("Name").release()), 1);
    folded.insert(Word(copyString("NAME").release()), 2);  // the surplus key is freed
    EXPECT_EQ(folded.count(), 1u);
    EXPECT_TRUE(folded.lookup(Word("name"), &value) && value == 2);
    // A literal may serve as a key here because this table was made without kOwnsKeys.
    exact.insert(Word("Name"), 1);
    EXPECT_FALSE(exact.lookup(Word("name")));

    ByteKeyTable records(15);
    // A key starts with its total length, these four bytes included: "ab" gives 6, then the two
    // letters.
    auto record = [](const char* text) {
        uint32_t length = uint32_t(4 + strlen(text));
        char* key = new char[length];
        memcpy(key, &length, 4);
        memcpy(key + 4, text, length - 4);
        return Word(key);
    };
    // The second "a" is a separate allocation with equal bytes, so it must meet the first one:
    // three entries, not four.
    for (const char* text : {"a", "ab", "b", "a"}) records.insert(record(text), 7);
    EXPECT_EQ(records.count(), 3u);
}

TEST(BackPointerList, LeavesNoPointerBehind) {
    struct Holder {
        BackPointerList* source;
    };
    // Declared outside the block, so the holders outlive the list and its destructor can still
    // clear their pointers.
    Holder a, b, c;
    {
        BackPointerList list;
        for (Holder* h : {&a, &b, &c, &a}) {
            h->source = &list;
            list.addUnique(h, &h->source);
        }
        list.remove(&b);
        // Removing an object that is no longer listed must do nothing.
        list.remove(&b);
        EXPECT_EQ(b.source, nullptr);
        std::string order;
        list.forEach([&](void* object) { order += object == &a ? 'a' : 'c'; });
        // The newest entry comes first, and adding a again neither moved nor doubled it.
        EXPECT_EQ(order, "ca");
    }
    EXPECT_TRUE(!a.source && !c.source);
}

TEST(PackedTable, GivesBackItsRowsAndKeepsEvenColumnsShort) {
    struct Row {
        uint32_t constant, even, any;
        auto operator<=>(const Row&) const = default;
    };
    std::mt19937 random(5);
    for (const size_t count : {0, 1, 2, 3, 300, 3000}) {
        std::vector<Row> rows;
        for (size_t i = 0; i < count; ++i) {
            // Steps of every length, some of them two or more times
            const uint32_t step = uint32_t(random()) >> random() % 32;
            // About half the rows repeat the previous step: after 5 and 8 comes 2 * 8 - 5 = 11.
            // Unsigned arithmetic lets larger steps wrap.
            rows.push_back({0xFFFFFFFF, uint32_t(0x80000000 - 7 * i),
                            i && random() % 2 ? 2 * rows[i - 1].any - rows[i > 1 ? i - 2 : 0].any : step});
        }
        EXPECT_EQ(PackedTable(rows).unpack(), rows) << count;
        // With this column constant too, the size must stay below 100 even for 3000 rows.
        for (Row& row : rows) row.any = 0;
        EXPECT_LT(PackedTable(rows).size(), 100u);
    }
}

TEST(Noise, FollowsItsRecurrence) {
    // From the definition of the generator: one step of the register, then the hash.
    RandomState state{1};
    int32_t number = randomNext(&state);
    EXPECT_EQ(state.value, 0x48000000u);
    // The register value is multiplied by 71 before hashing, and the mask clears the sign bit, so
    // the number is not negative.
    EXPECT_EQ(number, int32_t(noiseHash(0x48000000u * 71) & 0x7FFFFFFF));

    RandomState unseeded, other;
    // Two states without a given value must not start with the same number.
    EXPECT_NE(randomNext(&unseeded), randomNext(&other));
    int seen[10] = {};
    for (int i = 0; i < 10000; i++) seen[randomInt(10, &unseeded)]++;
    // 10000 draws over ten values average 1000 each; the wide tolerance leaves room for chance, as
    // the seed differs between runs.
    for (int count : seen) EXPECT_NEAR(count, 1000, 250);
    EXPECT_EQ(randomInt(0, &unseeded), 0);
}

TEST(Noise, SeedsFillWhatIsAskedForAndNeverRepeat) {
    std::array<uint8_t, 20> first{}, second{};
    // One byte less than the arrays hold is requested, so the last one must keep its zero.
    ASSERT_TRUE(fillRandomSeed(first.data(), 19) && fillRandomSeed(second.data(), 19));
    EXPECT_NE(first, second);
    EXPECT_EQ(first[19] | second[19], 0);
}
