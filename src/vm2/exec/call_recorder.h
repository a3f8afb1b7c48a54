#pragma once

#include <cstdint>

#include "vm2/core/core.h"
#include "vm2/exec/line_observer.h"

namespace ork2 {

// A LineObserver that writes a record of each call, and lets compiled code do so by itself: the calls of a
// busy script are so short that telling of one, and reading the clock for it, takes longer than the call.
//
// Code that is compiled while nobody else listens adds its records to the log. They get the time that the
// recorder has read last. After a few of them, two turns of a loop without any, or whatever C++ has done
// meanwhile, that may be old; then the code lets the recorder open the log again. While C++ runs, none is
// left.
class CallRecorder : public LineObserver {
  public:
    // A byte, the time, and what follows.
    struct Record {
        uint8_t tag;
        uint8_t length = 0;          // of what follows
        uint32_t following[3] = {};  // little-endian
    };
    struct Log {
        uint8_t* end = nullptr;  // where the next record begins
        uint64_t time = 0;       // microseconds
        // So many records have room there, and may have that time.
        struct Left {
            int32_t now = 0, afterTurn = 0;
        };
        Left left;
        int32_t callersLeft = 0;  // for the code to which a method has returned
    };

    static CallRecorder* alone(const OrkCore& core) {  // the only one who hears of calls, or null
        return core.hooks && !core.hooks->next ? dynamic_cast<CallRecorder*>(core.hooks) : nullptr;
    }

    // In low memory, where generated code can address the log.
    static void* operator new(size_t size) { return OrkCore::operator new(size); }
    static void operator delete(void* p) { OrkCore::operator delete(p); }

    virtual Record entryRecord(MethodInfo& method) = 0;
    virtual Record exitRecord() = 0;
    virtual bool openLog() = 0;  // for the record that comes now, and more; false: it is not wanted

    // Before a call by a native that has done next to nothing since a script has returned to it.
    void reopenLog() { log.left = {log.callersLeft, log.callersLeft}; }

    Log log;
};

}  // namespace ork2
