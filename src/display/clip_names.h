#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "display/display_object.h"
#include "vm1/object/ork1_atom.h"

// The first machine looks for every name in a clip among its children, too. Most names never belonged to a
// display object, and this spares the search for them.
void setClipName(DisplayObject& object, Ork1Atom name);

// Before a script gives it another one: the timeline still tells its objects apart by the names it gave them.
void keepFirstName(const DisplayObject& object);
std::string firstName(const DisplayObject& object);  // empty: the player has made one up, or there is none
void forgetFirstName(const DisplayObject& object);

// A clip that only waits for its handlers to see it go leaves its name to the next one. They have it back.
bool isLeaving(const DisplayObject& clip);
// Its code runs. When that begins, names mean it, too, and what it leaves in; when it goes on after a call,
// it may itself have made the next one.
void takeBackReferences(const DisplayObject& leaving, bool begins);
bool seesItselfGo(const DisplayObject& clip);         // names mean it
void returnReferences(const DisplayObject& leaving);  // its code has run
// Where references to the clip lead: to that next one, or to itself again when that one has gone first.
DisplayObject& referredTo(DisplayObject& clip);

// Whether a display object may have the name, the case of letters aside. Never wrongly false.
bool mayNameClip(Ork1Atom name);

// Containers with many children also have an index of their names, once a search has been long. It lives as
// long as their childIndex is up to date.
void addToChildNames(DisplayObject& child);
void removeFromChildNames(DisplayObject& child);
void forgetChildNames(const DisplayObject& container);

// Which children of the container have the name, the case of letters aside. A few, as when one leaves and the
// next one has come, are told in their order.
struct NamedChildren {
    size_t count;  // more than a few aren't all counted
    DisplayObject* any;
    std::vector<DisplayObject*> inOrder;
};
NamedChildren childrenNamed(DisplayObject& container, Ork1Atom name);

// The first child that fits. Only children that have the name, the case of letters aside, may fit.
template <class Fits>
DisplayObject* findNamedChild(DisplayObject& container, Ork1Atom name, Fits fits) {
    constexpr int kNear = 16;  // with so many children before it, an index is worth while
    int steps = 0;
    for (DisplayObject* child = container.firstChild; child; child = child->nextSibling) {
        if (++steps == kNear && name.plain().tag() == Ork1Atom::kName) {
            const NamedChildren named = childrenNamed(container, name);
            if (named.count <= 1) return named.any && fits(*named.any) ? named.any : nullptr;
            const auto found = std::ranges::find_if(named.inOrder, [&](auto* each) { return fits(*each); });
            if (!named.inOrder.empty()) return found == named.inOrder.end() ? nullptr : *found;
        }
        if (fits(*child)) return child;
    }
    return nullptr;
}
