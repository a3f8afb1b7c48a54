/*
 * Merges three versions of one stored object, member by member: what the file holds now, what the
 * movie knew of it and what it wants to write. Members found there come first, then those that
 * only the movie has; comparing with the known version tells who has changed each. The result is
 * written with the movie's own header and unread rest, and the values that the movie has to take
 * over are gathered beside it.
 */
#include "security/storage/object_merge.h"

#include <algorithm>

#include "security/storage/object_file.h"
#include "security/storage/stored_members.h"

std::optional<MergedObject> mergeObjectFiles(const ObjectVersions& versions, bool readsAmf3) {
    using Since = ObjectVersions::Since;
    static constexpr uint8_t kNoMembers[sizeof(AmfDataForm)] = {};
    const auto& [knownFile, ownFile, leftOut, thereFile, since, yields] = versions;
    if (leftOut.empty() && std::ranges::equal(thereFile, knownFile)) return std::nullopt;
    const std::optional<ObjectFile> there = parseObjectFile(thereFile), known = parseObjectFile(knownFile),
                                    own = parseObjectFile(ownFile);
    if ((!there && since != Since::kRemoved) || !known || !own) return std::nullopt;
    const StoredMembers theirs(there ? there->data : kNoMembers), before(known->data), mine(own->data);
    const bool keepsRest = since == Since::kUntouched && !own->unread.empty();  // of what could not be read
    if (!(theirs.isWhole || keepsRest) || !before.isWhole || !mine.isWhole) return std::nullopt;

    const auto isObject = [](const StoredMember* member) { return member && member->value->isObject(); };
    MergedObject merged;
    std::vector<StoredMember> all, changes;
    AmfStandIns standIns;  // for objects that members share, whoever has written these
    for (const StoredMember& each : theirs.all) {
        const StoredMember* const ours = mine.find(each.name);
        const StoredMember* const old = before.find(each.name);
        // With 1 known, 1 own and 2 there, the movie has changed nothing: 2 stays and, if others
        // have touched the file, goes into the changes. With 3 as its own, 3 is written, unless it
        // yields.
        if (std::ranges::count(leftOut, each.name) || isSameValue(ours, old) ||
            (yields && !isSameValue(&each, old))) {
            const bool isSame = isSameValue(ours, &each, &standIns);
            all.push_back(isSame ? *ours : each);
            if (since != Since::kUntouched && !isObject(ours) && !isSame) changes.push_back(each);
        } else if (ours) {
            all.push_back(*ours);
        }
    }
    for (const StoredMember& each : mine.all) {
        if (theirs.find(each.name)) continue;
        // Absent there but unchanged since it was known, it has been deleted by others and goes
        // here too. What the movie has added or changed stays.
        if (since == Since::kMadeAnew || !isSameValue(&each, before.find(each.name))) {
            all.push_back(each);
        } else if (!isObject(&each)) {
            merged.removed.push_back(each.name);
        }
    }
    const bool isAmf3 = mine.isAmf3() || (theirs.isAmf3() && !before.isAmf3());
    const auto data = storedData(all, isAmf3, nullptr, &standIns),
               taken = storedData(changes, isAmf3 && readsAmf3);
    if (!data || !taken) return std::nullopt;
    AmfDataWriter out;
    beginObjectFile(out, own->serverWord, std::string(own->name));
    out.writeBytes(*data);
    endObjectFile(out, shortenedPathIn(ownFile), own->unread);
    merged.file = std::move(out.bytes);
    merged.hasData = !all.empty() || !own->unread.empty();
    if (!changes.empty()) merged.changes = *taken;
    return merged;
}
