/*
 * Queues code of the first script machine for later and removes it again when its clip goes. An
 * entry is linked twice: in its queue, which sets the running order, and in a list of its
 * timeline, through which all its entries are found whatever queue they stand in. queueActions()
 * settles the rights and appends; popFront() unlinks an entry from both and frees it.
 * forgetTimeline() only empties the entries and clears the clip from the running contexts, which
 * form a stack through `previous`.
 */
#include "display/action_queue.h"

#include "display/display_list.h"
#include "player/core/player.h"
#include "player/core/rights.h"
#include "player/core/script_run.h"
#include "player/movie/movie.h"
#include "security/security_manager.h"
#include "vm1/object/code_cache.h"
#include "vm1/object/ork1_object.h"
#include "vm1/object/ork1_scope.h"

ActionEntry::ActionEntry() = default;
ActionEntry::~ActionEntry() = default;

// `next` is left alone, so a queue can be walked on while its entries are emptied.
void ActionEntry::clear() {
    code = nullptr;
    setTimeline(nullptr);
    event = -1;
}

void ActionEntry::setTimeline(Timeline* newTimeline) {
    // An entry without a predecessor is the first of its timeline's list, so there the head of the
    // list moves on instead.
    if (timeline) {
        (previousOfTimeline ? previousOfTimeline->nextOfTimeline : timeline->queuedActions) = nextOfTimeline;
        if (nextOfTimeline) nextOfTimeline->previousOfTimeline = previousOfTimeline;
    }
    timeline = newTimeline;
    previousOfTimeline = nullptr;
    // Joins the new list at its front, so that list runs from newest to oldest, unlike the queue.
    // With null the entry is in no list.
    nextOfTimeline = timeline ? timeline->queuedActions.get() : nullptr;
    if (nextOfTimeline) nextOfTimeline->previousOfTimeline = this;
    if (timeline) timeline->queuedActions = this;
}

// --- Queues

ActionQueue::ActionQueue() = default;

ActionQueue::~ActionQueue() {
    while (head) popFront();
}

void ActionQueue::append(ActionEntry* entry) {
    if (tail) {
        tail->next = entry;
    } else {
        head = entry;
    }
    tail = entry;
}

void ActionQueue::popFront() {
    ActionEntry* entry = head;
    if (!entry) return;
    head = entry->next;
    // Otherwise append() would link the next entry to the one freed below.
    if (!head) tail = nullptr;
    // Must precede the freeing, as it takes the entry out of its timeline's list.
    entry->clear();
    entry->next = nullptr;
    entry->codeMovie = nullptr;
    GC::free(entry);
}

void ActionQueue::clear() {
    // Drops the links without touching the entries; prependQueue() relies on that, since they then
    // belong to the other queue.
    head = nullptr;
    tail = nullptr;
}

void ActionQueue::prependQueue(ActionQueue* source) {
    if (source->isEmpty()) return;
    // Source a, b before c gives a, b, c, and the tail stays c. Only a receiver that was empty
    // takes over the source's tail.
    source->tail->next = head;
    head = source->head;
    if (!tail) tail = source->tail;
    source->clear();
}

void ActionQueue::neutralizeTimeline(Timeline* timeline) {
    const ClipActions* actions = timeline->clipActions;
    if (!actions) return;
    for (ActionEntry* entry = head; entry; entry = entry->next) {
        if (entry->timeline != timeline) continue;
        // The place where running would go on, which after suspend() is no longer the start of the
        // block.
        const uint8_t* code = entry->code ? entry->code + entry->readOffset : nullptr;
        if (!actions->ownsCode(code, entry->event)) entry->clear();
    }
}

// --- Contexts

Ork1ActionContext::Ork1ActionContext(Player* player, ActionQueue* drained)
    : previous(player->displayList.actions.currentContext), player(player), ownsQueue(!drained) {
    queue = drained ? drained : gcNew<ActionQueue>(player->gc, 0);
}

Ork1ActionContext::~Ork1ActionContext() {
    // In a sweep the queue is dead as well, and may be gone already.
    if (ownsQueue && queue && !GC::of(this)->sweeping()) delete queue.get();
    queue = nullptr;
    tryBlocks = nullptr;
    scopeChain = nullptr;
    constantPool = nullptr;
    releaseFrameState();
    target = targetOverride = nullptr;
}

Timeline* Ork1ActionContext::ownClipOrMovie() const {
    // A function whose clip has gone falls back on the movie found through its scope chain.
    return function && !body.timeline ? Ork1ScopeNode::movieAround(scopeChain) : ownClip();
}

void Ork1ActionContext::releaseFrameState() {
    function = nullptr;
    activation = nullptr;
    target = nullptr;
}

// --- What a stage has to do

Ork1Actions::Ork1Actions(GC* gc) : GCRootRegion(gc) {}

void Ork1Actions::makeQueues(GC* gc) {
    for (Member<ActionQueue>& queue : actionQueues) queue = gcNew<ActionQueue>(gc, 0);
}

SecurityContext* DisplayList::rightsOfCode(SecurityContext* own, const Timeline* timeline) const {
    if (!own && timeline && timeline->scriptObject) own = timeline->scriptObject->securityContext;
    // Code that belongs to a context cloned for the built-in classes runs with the rights of who uses it, as
    // enterSecurityContext() has it.
    SecurityContext* const current = player->rights.asker;
    if (!own || !own->isClone || player->scriptRun.settingUpGlobals || !current) return own;
    // Within one domain the asker's context is taken from version 7 on; an asker of version 6
    // leaves the code its own.
    if (current->domainRecord() == own->domainRecord()) return current->version >= 7 ? current : own;
    return player->securityManager->contextForWork(*own, *current);
}

void DisplayList::queueActions(ActionQueue* queue, const uint8_t* code, uint32_t fileOffset,
                               Timeline* timeline, int32_t event, SecurityContext* securityContext,
                               Movie* codeMovie, uint32_t lengthLimit) {
    if (queue->closed) return;
    // Clip events are dropped for movies up to version 5, while plain code, with event -1, still
    // gets through.
    if (timeline && event != -1 && getMovieVersion(timeline->movie) <= 5) return;
    SecurityContext* const rights = rightsOfCode(securityContext, timeline);
    if (!rights) return;

    auto* entry = gcNew<ActionEntry>(player->gc, 0);
    if (!entry) return;
    entry->code = code;
    // Both are equal until suspend() moves `fileOffset` on.
    entry->fileOffset = entry->startFileOffset = fileOffset;
    entry->lengthLimit = lengthLimit;
    entry->event = event;
    // Also set when the context handed in was exchanged for another.
    entry->fromClonedContext = rights->isClone || (securityContext && rights != securityContext);
    entry->setTimeline(timeline);
    entry->securityContext = rights;
    entry->codeMovie = codeMovie;
    queue->append(entry);
    player->scriptRun.actionsPending = true;
}

void DisplayList::popActionContext() {
    Ork1ActionContext* context = actions.currentContext;
    if (!context) return;
    --actions.contextDepth;
    // The context stops being the current one before its destructor runs.
    actions.currentContext = context->previous;
    delete context;
    if (!actions.currentContext && !player->worker.isCurrentThread()) player->gc->reapZeroCountTable();
}

// Each clear() takes the entry off the timeline's list, which is what ends this loop.
void DisplayList::forgetTimeline(Timeline* timeline) {
    while (ActionEntry* entry = timeline->queuedActions) entry->clear();
    for (Ork1ActionContext* context = actions.currentContext; context; context = context->previous) {
        if (context->targetOverride == timeline) {
            context->targetOverride = nullptr;
            context->targetOverridden = false;
        }
        if (context->target == timeline) context->target = nullptr;
        // A function body is never in the timeline's list, so the loop above misses it, and its
        // fields are reset directly.
        if (context->body.timeline == timeline) {
            context->body.code = nullptr;
            context->body.timeline = nullptr;
        }
    }
    timelines.remove(timeline);
    loadingMovies.remove(static_cast<Movie*>(timeline));
    soundStreamTimelines.remove(timeline);
}
