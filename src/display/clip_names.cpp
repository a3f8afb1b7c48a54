/*
 * Finds the children of a container by name and decides which clip a script object leads to while
 * a clip waits to go. childrenNamed builds an index for a container when first asked;
 * addToChildNames and removeFromChildNames keep it up until rebuildChildIndex throws it away. A
 * script object whose timeline has been cleared is resolved by referredTo. takeBackReferences sets
 * that timeline again for a leaving clip, and returnReferences clears it where a successor exists.
 */
#include "display/clip_names.h"

#include <bitset>
#include <unordered_map>

#include "display/display_list.h"
#include "player/core/player.h"
#include "player/movie/timeline.h"
#include "vm1/object/ork1_object.h"
#include "vm1/object/ork1_string.h"

namespace {

// Keys 16 bytes apart fall on neighbouring bits: 0x12345670 / 16 is 0x1234567, and modulo 65536
// that leaves bit 0x4567.
constexpr uint32_t kAlignment = 16, kBits = 1 << 16;

// By the address of the name in lower case, which stays while an object has the name.
std::bitset<kBits> given;

uint32_t keyOf(Ork1Atom name) {
    return toWord(name.text()->lowerName());
}

bool isName(Ork1Atom name) {
    return name.plain().tag() == Ork1Atom::kName;
}

using ChildNames = std::unordered_multimap<uint32_t, DisplayObject*>;
// Plain pointers keep nothing alive, so a container has to be forgotten before its address can be
// used again.
std::unordered_map<const DisplayObject*, ChildNames> namesOfChildren;

// Null: the container has no index of names, or an old one.
ChildNames* currentNames(const DisplayObject* container) {
    // While the flag is set, additions and removals pass the names by; rebuildChildIndex drops
    // them before it clears the flag.
    if (!container || namesOfChildren.empty() || container->hasFlag(DisplayObject::kChildrenChanged))
        return nullptr;
    const auto found = namesOfChildren.find(container);
    return found == namesOfChildren.end() ? nullptr : &found->second;
}

void add(ChildNames& names, DisplayObject& child) {
    if (isName(child.name)) names.emplace(keyOf(child.name), &child);
}

bool isNamed(const DisplayObject& object, Ork1Atom name) {
    return isName(object.name) && keyOf(object.name) == keyOf(name);
}

void dropReferences(const DisplayObject& leaving) {
    leaving.timeline->state &= ~uint32_t{Timeline::kSeesItselfGo};
    Ork1Object* const object = leaving.timeline->scriptObject;
    if (object && object->getDisplayObject()) static_cast<Ork1ClipObject*>(object)->timeline = nullptr;
}

// References to a clip that waits for its handlers to see it go lead to the next one of its name, as they do
// once it has gone. Its own code gets it back when that runs.
void takeOverReferences(const DisplayObject& next) {
    findNamedChild(*next.parent, next.name, [&](const DisplayObject& old) {
        if (&old != &next && isNamed(old, next.name) && isLeaving(old)) dropReferences(old);
        return old.depth >= 0;
    });
}

DisplayObject* successorOf(const DisplayObject& leaving) {
    if (!leaving.parent || !isName(leaving.name)) return nullptr;
    return findNamedChild(*leaving.parent, leaving.name, [&](const DisplayObject& next) {
        // One that is leaving too is no successor, or references would move from one going clip to
        // another.
        return next.timeline && isNamed(next, leaving.name) && !isLeaving(next);
    });
}

// Of those that a script has renamed.
std::unordered_map<const DisplayObject*, std::string> firstNames;

}  // namespace

void keepFirstName(const DisplayObject& object) {
    // try_emplace keeps the first entry: after renaming from a to b to c it is still a. This has
    // to run while the object has its old name.
    if (!object.hasFlag(DisplayObject::kPlacedByScript)) firstNames.try_emplace(&object, firstName(object));
}

std::string firstName(const DisplayObject& object) {
    const auto kept = firstNames.empty() ? firstNames.end() : firstNames.find(&object);
    if (kept != firstNames.end()) return kept->second;
    const bool isGiven = isName(object.name) && !object.hasFlag(DisplayObject::kGeneratedName);
    return isGiven ? object.name.get().text()->utf8() : "";
}

void forgetFirstName(const DisplayObject& object) {
    if (!firstNames.empty()) firstNames.erase(&object);
}

bool isLeaving(const DisplayObject& clip) {
    return clip.hasOwnTimeline() && (clip.timeline->state & Timeline::kUnloadSent);
}

// Climbs as long as the parents are leaving too. Without `begins` just the innermost gets its
// reference back, and no mark is set.
void takeBackReferences(const DisplayObject& leaving, bool begins) {
    for (const DisplayObject* at = &leaving; at && isLeaving(*at); at = at->parent) {
        Timeline& clip = *at->timeline;
        if (clip.scriptObject) static_cast<Ork1ClipObject&>(*clip.scriptObject).timeline = &clip;
        if (!begins) return;
        clip.state |= Timeline::kSeesItselfGo;
    }
}

bool seesItselfGo(const DisplayObject& clip) {
    return clip.timeline->state & Timeline::kSeesItselfGo;
}

void returnReferences(const DisplayObject& leaving) {
    for (const DisplayObject* at = &leaving; at && isLeaving(*at); at = at->parent) {
        at->timeline->state &= ~uint32_t{Timeline::kSeesItselfGo};
        if (successorOf(*at)) dropReferences(*at);
    }
}

DisplayObject& referredTo(DisplayObject& clip) {
    Ork1Object* const object = clip.timeline->scriptObject;
    if (!object || object->getDisplayObject() || !isLeaving(clip)) return clip;
    if (DisplayObject* const next = successorOf(clip)) return *next;
    // No clip of that name follows any more, so the object leads to the leaving one again.
    static_cast<Ork1ClipObject*>(object)->timeline = clip.timeline;
    return clip;
}

void setClipName(DisplayObject& object, Ork1Atom name) {
    // The index key comes from the current name, so the entry has to go before the name changes.
    removeFromChildNames(object);
    object.name = name;
    if (!isName(name)) return;
    given.set(keyOf(name) / kAlignment % kBits);
    addToChildNames(object);
    if (object.parent && object.player().displayList.removalsPending) takeOverReferences(object);
}

// Bits are never cleared and names can share one: true means perhaps, false that setClipName has
// not been given this name.
bool mayNameClip(Ork1Atom name) {
    return given[keyOf(name) / kAlignment % kBits];
}

void addToChildNames(DisplayObject& child) {
    if (ChildNames* const names = currentNames(child.parent)) add(*names, child);
}

void removeFromChildNames(DisplayObject& child) {
    ChildNames* const names = currentNames(child.parent);
    if (!names || !isName(child.name)) return;
    const uint32_t key = keyOf(child.name);
    for (auto i = names->find(key); i != names->end() && i->first == key; ++i) {
        if (i->second == &child) {
            // Others of the same name stay. The erased iterator can't be advanced, hence the
            // return.
            names->erase(i);
            return;
        }
    }
}

void forgetChildNames(const DisplayObject& container) {
    if (!namesOfChildren.empty()) namesOfChildren.erase(&container);
}

NamedChildren childrenNamed(DisplayObject& container, Ork1Atom name) {
    // Comes before the entry is made: rebuilding erases the container's names, and `names` would
    // dangle.
    if (container.hasFlag(DisplayObject::kChildrenChanged)) container.rebuildChildIndex();
    const auto [place, isNew] = namesOfChildren.try_emplace(&container);
    ChildNames& names = place->second;
    if (isNew) {
        for (DisplayObject* child = container.firstChild; child; child = child->nextSibling)
            add(names, *child);
    }
    constexpr size_t kFew = 8;
    const uint32_t key = keyOf(name);
    const auto first = names.find(key);
    NamedChildren named{0, first == names.end() ? nullptr : first->second, {}};
    // Stops at 9, which stands for any number above kFew.
    for (auto each = first; each != names.end() && each->first == key && named.count <= kFew; ++each)
        ++named.count;
    if (named.count < 2 || named.count > kFew) return named;
    // By their depths, unless the second machine has added one: that stands anywhere.
    for (auto each = first; named.inOrder.size() < named.count; ++each) named.inOrder.push_back(each->second);
    std::ranges::sort(named.inOrder, {}, &DisplayObject::depth);
    const auto isAnywhere = [](const DisplayObject* a, const DisplayObject* b) {
        return a->depth == b->depth || a->depth == DisplayObject::kScriptListDepth ||
               b->depth == DisplayObject::kScriptListDepth;
    };
    // After sorting, a child at kScriptListDepth is in some adjacent pair, so looking at
    // neighbours is enough. Ordinary depths 3, 5, 9 keep the list; 3, 5, 5 empty it, while count
    // stays 3.
    if (std::ranges::adjacent_find(named.inOrder, isAnywhere) != named.inOrder.end()) named.inOrder.clear();
    return named;
}
