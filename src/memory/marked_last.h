#pragma once

#include <vector>

class GC;

// Collected blocks that marking looks into last, when it has found all that is reached without them: first
// into those that others reach, as these may lead to more. They stay as long as this object does, with all
// that they name.
class GCMarkedLast {
  public:
    explicit GCMarkedLast(std::vector<const void*> blocks);  // at least one; all of one collector
    virtual ~GCMarkedLast();
    GCMarkedLast(const GCMarkedLast&) = delete;
    GCMarkedLast& operator=(const GCMarkedLast&) = delete;

  protected:
    // Whether others reach it, as GC::isMarked tells now. No is asked again when more is marked. Changes no
    // reference.
    virtual bool isReached() = 0;
    // Whether it still does something when nobody reaches it, so that others may be reached by it.
    virtual bool goesOnAlone() { return false; }

  private:
    friend class GC;
    static void beginMarking(GC* gc);
    static bool lookIntoReached(GC* gc);  // false: there are none any more
    static void lookIntoOthers(GC* gc);
    void lookIntoBlocks();

    const std::vector<const void*> blocks_;
    bool isMarking_ = false;
};
