// The listeners of one dispatcher for one type and phase.
#pragma once

#include <optional>
#include <span>

#include "memory/collected_list.h"
#include "memory/word.h"
#include "security/context.h"
#include "vm2/core/object.h"
#include "vm2/core/tables.h"

class Movie;

namespace ork2 {

class PlayerCodeContext;
class PlayerToplevel;

// Stands for a function without keeping it alive. Of a bound method it is the receiver that counts, because
// the closure itself is made anew whenever it is needed.
class WeakClosureObject final : public ScriptObject {
  public:
    using ScriptObject::ScriptObject;

    // Null for a method of a primitive value, which has nothing to let go of.
    static WeakClosureObject* make(PlayerToplevel& toplevel, ScriptObject* function);

    ScriptObject* referent() const { return static_cast<ScriptObject*>(referent_->get()); }  // null: gone
    bool matchesListener(const ScriptObject* function) const;
    Atom key() const;  // the one of every function that matches
    Toplevel* taker() const;
    Atom call(int32_t argc, Atom* argv) override;
    MethodEnv* getMethodEnv() const override;

  private:
    Member<GCWeakRef> referent_;
    // Null for a plain function. The receiver's class keeps it, and it would keep the receiver's movie.
    HiddenRef<MethodEnv> method_;
    Member<GCWeakRef> taker_;  // of a method of the class library; null for any other
};

class WeakClosureClass final : public ClassClosure {
  public:
    using ClassClosure::ClassClosure;

    Atom call(int32_t, Atom*) override { return Atom::null(); }
    Atom construct(int32_t, Atom*) override { return Atom::null(); }
};

struct Listener {
    const WeakClosureObject& wrapper() const { return static_cast<const WeakClosureObject&>(*function); }
    bool isAlive() const { return !isWeak || wrapper().referent(); }
    bool matches(const ScriptObject* other) const {
        return isWeak ? wrapper().matchesListener(other) : function == other;
    }
    // The global object of its own movie. Null for one that has gone.
    Atom receiver() const;
    // A function of the class library hears the event for whoever has added it, too. Null for any other.
    PlayerCodeContext* contextOfCall() const;
    // Whose code gets the event: the class library's works for its taker. Null for one that has gone, and
    // where there is only one site.
    Toplevel* hearer() const;

    Member<ScriptObject> function;
    Member<SecurityContext> securityContext;  // of the code that has added it
    HiddenRef<Movie> ownerMovie;              // of that code too; only compared
    int32_t priority;
    bool isWeak;
    Atom key = {};  // of the function, since it was added to a list
};

// In the order of calling: by falling priority, then as they were added. While a dispatch reads a list, its
// owner changes a copy.
class ListenerList final : public GCFinalizable {
  public:
    explicit ListenerList(uint32_t ticket);
    ~ListenerList() override;

    ListenerList* copy();
    // False when no listener matches the function. When true, look: for the function and for dead listeners.
    bool mayHold(const ScriptObject* function);
    void insert(Listener listener);
    std::optional<uint32_t> placeOf(const ScriptObject* function) const;
    void removeAt(uint32_t place) { listeners_.removeAt(place); }
    template <class Predicate>
    void removeIf(Predicate unwanted) {
        for (uint32_t i = listeners_.size(); i--;) {
            if (unwanted(listeners_[i])) listeners_.removeAt(i);
        }
    }

    std::span<const Listener> all() { return {listeners_.begin(), listeners_.end()}; }
    std::span<const Listener> withPriority(int32_t priority);

    const uint32_t ticket;  // of the dispatcher's entry in a broadcast list, or 0
    uint32_t readers = 0;

  private:
    CollectedList<Listener> listeners_;
    // The keys of a long list's listeners, and of some that have left. They are gathered anew, while the
    // owner looks through the list, whenever there are `reviewAt_` of them; 0: not yet.
    Hashtable keys_ = {};
    uint32_t reviewAt_ = 0;
};

}  // namespace ork2
