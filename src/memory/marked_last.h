#pragma once

#include <vector>

class GC;

// Collected blocks that marking looks into last, when it has found all that is reached without them. They
// stay as long as this object does, with all that they name.
class GCMarkedLast {
  public:
    explicit GCMarkedLast(std::vector<const void*> blocks);  // at least one; all of one collector
    virtual ~GCMarkedLast();
    GCMarkedLast(const GCMarkedLast&) = delete;
    GCMarkedLast& operator=(const GCMarkedLast&) = delete;

  protected:
    virtual void othersMarked() = 0;  // now GC::isMarked tells what else is reached; changes no reference

  private:
    friend class GC;
    static void beginMarking(GC* gc);
    static void finishMarking(GC* gc);
    void lookIntoBlocks();

    const std::vector<const void*> blocks_;
    bool isMarking_ = false;
};
