/*
 * Tests the merging of three versions of a stored object: the one a movie last knew, the one it
 * holds now and the one that lies on the disk. fileOf() builds real object files from short texts,
 * mergeObjectFiles() joins them, and textOf() turns the results back into such texts for
 * comparison. Both encodings are tried for the file on the disk.
 */
#include "security/storage/object_merge.h"

#include <gtest/gtest.h>

#include <deque>
#include <sstream>

#include "security/storage/object_file.h"
#include "security/storage/stored_members.h"

namespace {

using Since = ObjectVersions::Since;
using Bytes = std::vector<uint8_t>;

// "a=1 b=[2]": a number, and an object with one in it.
Bytes fileOf(const std::string& text, bool isAmf3 = false) {
    // Members point into this list. A deque leaves its elements in place when others are added at
    // the end, while a vector could move them and leave the pointers dangling.
    std::deque<AmfValue> values;
    std::vector<StoredMember> members;
    std::istringstream in(text);
    for (std::string each; in >> each;) {
        // Names have one letter, so the third character tells the kind. In "b=[2]" the number
        // begins at index 3, and stod stops at the closing bracket.
        const bool isObject = each[2] == '[';
        const double number = std::stod(each.substr(isObject ? 3 : 2));
        const AmfValue* value =
            &values.emplace_back(AmfValue{.kind = AmfValue::Kind::kNumber, .number = number});
        // The initialiser still sees the old value, the number, and puts it into the object as
        // "n".
        if (isObject)
            value =
                &values.emplace_back(AmfValue{.kind = AmfValue::Kind::kObject, .members = {{"n", value}}});
        members.push_back({each.substr(0, 1), value, 0});
    }
    AmfDataWriter out;
    beginObjectFile(out, 7, "prefs");
    out.writeBytes(*storedData(members, isAmf3));
    endObjectFile(out, "long/path");
    return std::move(out.bytes);
}

std::string textOf(std::span<const uint8_t> data) {
    if (data.empty()) return {};
    const StoredMembers members(data);
    std::ostringstream out;
    for (const StoredMember& each : members.all) {
        const bool isObject = each.value->isObject();
        out << (out.tellp() ? " " : "") << each.name << (isObject ? "=[" : "=")
            << (isObject ? each.value->members.at(0).second : each.value)->number << (isObject ? "]" : "");
    }
    return out.str();
}

TEST(ObjectMerge, EachMemberIsAsWhoeverHasChangedItWantsIt) {
    // "known" is what the movie last read or wrote, "own" what it holds and "there" what lies on
    // the disk. "file" is to be written, and "changes" and "removed" are what the movie must take
    // over from the others. In the first row others have changed a and the movie b, so both stay.
    // Both have changed c, where the movie wins with 2, and so "changes" names a alone.
    const struct {
        const char *known, *own, *there;
        Since since;
        std::vector<std::string> leftOut;
        const char *file, *changes;
        std::vector<std::string> removed;
    } cases[] = {
        // Only others have changed something, only the movie has, or both.
        {"a=1 b=1 c=1", "a=1 b=2 c=2", "a=3 b=1 c=3", Since::kReplaced, {}, "a=3 b=2 c=2", "a=3", {}},
        {"", "a=1", "b=2", Since::kReplaced, {}, "b=2 a=1", "b=2", {}},
        // Somebody has removed it.
        {"a=1 b=1 c=1", "b=1 c=2", "a=1", Since::kReplaced, {}, "c=2", "", {"b"}},
        {"a=1 b=1", "b=1", "a=2 b=1", Since::kReplaced, {}, "b=1", "", {}},
        {"a=1 b=1 c=[1]", "a=1 b=2 c=[1]", "", Since::kRemoved, {}, "b=2", "", {"a"}},
        // The movie's scripts may hold its objects.
        {"a=[1] b=1", "a=[1] b=1", "a=[2] b=[2]", Since::kReplaced, {}, "a=[2] b=[2]", "b=[2]", {}},
        // What it could not write this time it has not removed.
        {"a=1 b=1", "b=2", "a=1 b=1", Since::kUntouched, {"a"}, "a=1 b=2", "", {}},
    };
    for (const auto& each : cases) {
        // The movie's own versions stay in AMF0 while the file on the disk changes its encoding,
        // so the second round compares values across the two.
        for (const bool isAmf3 : {false, true}) {
            const Bytes known = fileOf(each.known), own = fileOf(each.own),
                        there = fileOf(each.there, isAmf3);
            const auto merged = mergeObjectFiles({known, own, each.leftOut, there, each.since}, isAmf3);
            ASSERT_TRUE(merged) << each.there;
            const auto file = parseObjectFile(merged->file);
            ASSERT_TRUE(file) << each.there;
            EXPECT_EQ(textOf(file->data), each.file) << each.there;
            EXPECT_EQ(textOf(merged->changes), each.changes) << each.there;
            EXPECT_EQ(merged->removed, each.removed) << each.there;
            // What surrounds the members has to come through the merge as well: the word of the
            // server, the name and the shortened path.
            EXPECT_EQ(std::pair(file->serverWord, file->name), std::pair(7u, std::string_view("prefs")));
            EXPECT_EQ(shortenedPathIn(merged->file), "long/path");
        }
    }
}

TEST(ObjectMerge, AFileThatNobodyElseHasChangedOrThatIsDamagedIsWrittenAnew) {
    const Bytes known = fileOf("a=1"), own = fileOf("a=2"), damaged = {1, 2, 3};
    // No result means that there is nothing to merge with: the disk holds what the movie knew, it
    // holds three bytes that are no object file, or it holds nothing.
    EXPECT_FALSE(mergeObjectFiles({known, own, {}, known, Since::kUntouched}, true));
    EXPECT_FALSE(mergeObjectFiles({known, own, {}, damaged, Since::kReplaced}, true));
    EXPECT_FALSE(mergeObjectFiles({known, own, {}, {}, Since::kUntouched}, true));
}

}  // namespace
