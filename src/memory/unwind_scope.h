#pragma once

// Script errors jump over C++ frames with longjmp, which runs no destructor. What must still be undone there
// (a lock, a container, a changed setting) belongs in an object that derives from UnwindScope: before it
// jumps, the thrower calls undoTo(mark) with the chain's top as it was where the jump lands, and the
// destructors of all scopes above it run, newest first.
//
// Only for local variables of the script thread.
class UnwindScope {
  public:
    static UnwindScope* top() { return newest_; }

    static void undoTo(UnwindScope* mark) {
        while (newest_ != mark) newest_->~UnwindScope();
    }

    // For a jump that lands in the frame in which this address lies.
    static void undoInside(const void* frame) {
        while (newest_ && static_cast<const void*>(newest_) < frame) newest_->~UnwindScope();
    }

    UnwindScope(const UnwindScope&) = delete;
    UnwindScope& operator=(const UnwindScope&) = delete;

  protected:
    UnwindScope() : previous_(newest_) { newest_ = this; }
    virtual ~UnwindScope() { newest_ = previous_; }

  private:
    static inline UnwindScope* newest_ = nullptr;
    UnwindScope* previous_;
};
