#pragma once

#include <cstdint>

#include "memory/member.h"
#include "memory/root_region.h"
#include "vm1/object/ork1_atom.h"

// Code of the first script machine that waits to run, and the contexts it runs in.
//
// Code never runs where it is found: frame scripts, event handlers and the class set-up of new clips become
// entries of a queue. Entries whose clip goes away stay in their queue and do nothing, so whoever walks a
// queue never meets a dangling link. Everything here is collected.

class DisplayList;
class Movie;
class Ork1CodeCache;
struct Ork1ConstantPool;
struct Ork1Instruction;
class Ork1Object;
class Ork1ScopeNode;
struct Ork1TryBlock;
class Player;
class SecurityContext;
class Timeline;

// One block of code, or one event whose handler is to be called.
struct ActionEntry {
    static constexpr uint32_t kOpenEnd = 0x7FFFFFFF;

    ActionEntry();
    ~ActionEntry();

    uint32_t fileOffset = 0;        // of the next action, in the bytes of the movie that holds the code
    uint32_t startFileOffset = 0;   // of the first
    const uint8_t* code = nullptr;  // null: class set-up, an event, or an entry that lost its clip
    uint32_t readOffset = 0;        // from `code`: where running starts
    uint32_t lengthLimit = kOpenEnd;
    int32_t event = -1;  // number of the clip event; -1: plain code
    bool fromClonedContext = false;
    bool callersRights = false;  // a function of the class library, called with these
    Member<Timeline> timeline;
    Member<SecurityContext> securityContext;
    Member<Movie> codeMovie;              // owner of the code when it is not the timeline's movie
    Member<Ork1CodeCache> decoded;        // from when it begins to run
    Ork1Instruction* resumeAt = nullptr;  // collected; what stands at `readOffset`, if that is known
    Member<ActionEntry> next;
    Member<ActionEntry> nextOfTimeline, previousOfTimeline;  // in any queue

    void setTimeline(Timeline* newTimeline);
    // The block goes on there when its turn comes again.
    void suspend(uint32_t position, Ork1Instruction* instruction) {
        if (!code) return;
        fileOffset = startFileOffset + position;
        readOffset = position;
        GC::writeBarrier(&resumeAt, instruction);
    }
    void clear();  // from now on it runs nothing
};

class ActionQueue : public GCFinalizable {
  public:
    ActionQueue();
    ~ActionQueue() override;

    Member<ActionEntry> head, tail;
    bool closed = false;  // takes no more entries

    bool isEmpty() const { return !head; }
    void append(ActionEntry* entry);
    void popFront();
    void clear();
    void prependQueue(ActionQueue* source);  // source's entries run first; it is empty afterwards

    // Clears the timeline's entries, but for those of its own clip actions: they still have to run.
    void neutralizeTimeline(Timeline* timeline);
};

// One level of script execution: a queue that is being drained, or the body of a function that was called.
class Ork1ActionContext : public GCFinalizable {
  public:
    enum Kind : uint8_t { kFrame = 0, kCall = 1, kConstruct = 2 };

    // Becomes the context above the player's current one. It owns an empty queue unless it is given one that
    // it only drains (`ownsQueue` is then cleared).
    explicit Ork1ActionContext(Player* player, ActionQueue* drained = nullptr);
    ~Ork1ActionContext() override;

    Member<Ork1ActionContext> previous;
    Member<ActionQueue> queue;
    Member<Timeline> targetOverride;  // what SetTarget chose; counts while targetOverridden is set
    Member<Timeline> target;          // the timeline of the entry that runs
    Member<Ork1Object> activation;    // local variables; made on demand
    Member<Ork1ConstantPool> constantPool;
    Member<Ork1Object> function;  // whose body runs; null for frame scripts
    Player* player;
    Member<Ork1ScopeNode> scopeChain;   // innermost first
    Ork1TryBlock* tryBlocks = nullptr;  // innermost first

    // Of a function.
    ActionEntry body;                       // in no queue, nor among the entries of its timeline
    Member<Ork1ScopeNode> activationScope;  // kept, with its object, for the next call that gets the context
    Ork1Atom* registers = nullptr;          // on the machine's register stack
    Ork1Atom* arguments = nullptr;
    uint32_t argumentCount = 0;
    uint32_t stackDepth = 0;  // of the operand stack, when the code begins
    uint8_t version = 0;      // of the movie whose code runs
    Kind kind = kFrame;
    uint8_t registerCount = 0;  // 0: the four registers of the run
    bool legacyRules = false;   // frame script of version 4 or below
    bool ownsQueue = true;      // then local functions and variables go into the activation
    bool targetOverridden = false;
    bool countsAsFrame = false;  // of the debugger's call stack

    // The clip that the code is for; null: it has gone.
    Timeline* ownClip() const { return function ? body.timeline.get() : target.get(); }
    // When a function has lost it, the movie that was around it; null: that has gone, too.
    Timeline* ownClipOrMovie() const;
    Ork1Object* ensureActivation();
    void releaseFrameState();
};

// What the first script machine has to do on a stage: the code that waits, and the contexts that run. Plain
// memory, and a root region.
struct Ork1Actions : GCRootRegion {
    explicit Ork1Actions(GC* gc);

    // What scripts are queued for. Lower numbers run first, between two entries of a higher one.
    enum Queue { kInitQueue = 0, kConstructQueue = 1, kMainQueue = 2, kDeferredQueue = 3, kQueueCount };
    Member<ActionQueue> actionQueues[kQueueCount];
    Member<Ork1ActionContext> currentContext;
    int32_t contextDepth = 0;

    void makeQueues(GC* gc);  // empty ones
    void pushActionContext(Ork1ActionContext* context) {
        ++contextDepth;
        currentContext = context;
    }
};
