#pragma once

// Who hears of the collector's work.

class GC;

// Told when the collector begins and ends a piece of work; the second script machine's sampler shows these as
// frames of their own.
class GCWorkHook {
  public:
    virtual void enter(const char* label) = 0;  // "[mark]", "[sweep]" or "[reap]"
    virtual void leave() = 0;
    virtual void tick() = 0;  // when a page of small blocks or a large block is handed out

  protected:
    ~GCWorkHook() = default;
};

// Told of collections. Registered for life; the callbacks must not destroy observers.
class GCObserver {
  public:
    explicit GCObserver(GC* gc);
    virtual ~GCObserver();
    GCObserver(const GCObserver&) = delete;
    GCObserver& operator=(const GCObserver&) = delete;

    virtual void keepAlive() {}  // after marking: may mark more (GC::markOrQueue)
    virtual void presweep() {}   // then: may drop what GC::isMarked denies from tables of its own
    virtual void postsweep() {}
    virtual void text(const char*) {}

  private:
    friend class GC;
    GC* gc_;
    GCObserver* next_;
};
