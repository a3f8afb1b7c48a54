// The code that writes records of calls into the log of who wants them (vm2/exec/call_recorder.h).
#include "vm2/exec/call_recorder.h"
#include "vm2/jit/x64/generator.h"

namespace ork2::jit {

using namespace x64;

Generator::Label Generator::openingLog(Label opened, Label unwanted) {
    const ColdSection cold(as_);
    const Label start = as_.newLabel();
    as_.bind(start);
    registers_.saveAroundColdCall();
    as_.movImm(kRdi, toWord(mir_.recorder));
    callRoutine(Routine::kOpenLog);
    registers_.restoreAfterColdCall();
    as_.testImm(kRax, true);
    as_.jump(Cond::kNotEqual, opened);
    as_.jump(unwanted);
    return start;
}

// One that another method has taken in only runs while the recorder listens alone.
void Generator::recordCall(const MirInstruction& record) {
    CallRecorder& recorder = *mir_.recorder;
    const CallRecorder::Log& log = recorder.log;
    const CallEvent event = record.callEvent();
    const Label opened = as_.newLabel();
    Label done;
    if (event == CallEvent::kWhole) {
        done = as_.newLabel();
    } else {
        const SlowPath others = slowPath(record);
        leaveIfWatched(others.start);
        done = others.done;
    }
    as_.mov(Width::k32, kRcx, inMemory(&log.left.now));
    as_.aluImm(Alu::kSub, Width::k32, kRcx, 1);
    as_.jump(Cond::kSign, openingLog(opened, done));
    as_.store(Width::k32, inMemory(&log.left.now), kRcx);
    as_.store(Width::k32, inMemory(&log.left.afterTurn), kRcx);

    as_.bind(opened);
    as_.mov(Width::k64, kRax, inMemory(&log.end));
    as_.mov(Width::k64, kRdx, inMemory(&log.time));
    int32_t size = 0;
    const auto write = [&](const CallRecorder::Record& written) {
        constexpr int32_t kTime = 1, kFollowing = kTime + sizeof log.time,
                          kWord = sizeof written.following[0];
        as_.storeImm(Width::k32, at(kRax, size), written.tag);
        as_.store(Width::k64, at(kRax, size + kTime), kRdx);
        for (int32_t done = 0; done < written.length; done += kWord)
            as_.storeImm(Width::k32, at(kRax, size + kFollowing + done),
                         static_cast<int32_t>(written.following[done / kWord]));
        size += kFollowing + written.length;
    };
    if (event != CallEvent::kExit) write(recorder.entryRecord(*record.method()));
    if (event != CallEvent::kEntry) write(recorder.exitRecord());
    as_.aluImm(Alu::kAdd, Width::k64, kRax, size);
    as_.store(Width::k64, inMemory(&log.end), kRax);
    if (event == CallEvent::kExit) {
        as_.mov(Width::k32, kRcx, inMemory(&log.left.now));
        as_.store(Width::k32, inMemory(&log.callersLeft), kRcx);
        as_.storeImm(Width::k64, inMemory(&log.left), 0);
    }
    as_.bind(done);
}

}  // namespace ork2::jit
