#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <unordered_map>
#include <vector>

#include "foundation/machine_code/x64_assembler.h"
#include "shader/engine/op_list.h"

// Writes one loop over a strip for a run of records that need no call.
//
// The records are turned into values first: each is computed once, moves cost nothing, and what nobody reads
// is left out. Values live in registers; cells are read as they were before the loop, and written when
// nothing more reads them so.
class StripLoop {
  public:
    // Where the code finds things. The loop changes rax and the vector registers.
    struct Frame {
        x64::Reg strip, cells, usedBytes, constants;
        int32_t spillStart;  // from rbp downwards: a vector for each value that finds no register
        uint32_t cellBytes;
        bool isWide;  // AVX2, else SSE2
    };

    static bool takes(ShaderOpCode code, bool isWide);

    StripLoop(x64::Assembler& code, const Frame& frame, bool isMasked)
        : code_(code), frame_(frame), isMasked_(isMasked) {}

    void add(const ShaderOpRecord& record);
    // `isRead(cell)`: whether anything behind the loop reads it. Answers how many vectors it keeps in memory.
    template <class IsRead>
    int write(IsRead isRead) {
        for (const uint32_t cell : written_)
            if (const int value = current_[cell]; value != valueBefore(cell) && isRead(cell))
                results_.push_back({cell, value});
        return writeLoop();
    }

    static const void* constants();

  private:
    static constexpr int kNone = -1;
    static constexpr int kFirstScratch = 14, kSecondScratch = 15;  // registers for use within one record

    struct Value {
        ShaderOpCode code = ShaderOpCode::kConst;  // kConst: what a cell held before
        uint32_t cell = 0;
        int left = kNone, right = kNone, extra = kNone;
        int uses = 0;  // that are still to come
        int8_t reg = kNone;
        int spill = kNone;
    };
    struct Result {
        uint32_t cell;
        int value;
    };

    int valueOf(uint32_t cell);
    int valueBefore(uint32_t cell) const;
    void countUses();
    int writeLoop();

    x64::Operand cellAt(uint32_t cell) const;
    x64::Operand spillAt(int spill) const;
    void emit(x64::VectorOp op, int to, int left, x64::Operand right, int immediate = kNone);
    void emitPlain(x64::VectorOp op, int to, x64::Operand right, int immediate = kNone);
    void shiftToTruth(int reg);
    void load(int reg, x64::Operand from);
    void storeVector(x64::Operand to, int reg);
    void storeCell(uint32_t cell, int reg);

    int nextUse(int value) const;
    int takeRegister();
    int inRegister(int value);
    x64::Operand operand(int value);
    void compute(const Value& value, int to);
    void computeValue(int index);
    void release(int value);
    void storeResults(int value);
    void storeRest();

    x64::Assembler& code_;
    const Frame& frame_;
    const bool isMasked_;

    std::vector<Value> values_;
    std::unordered_map<uint32_t, int> before_;   // the values of cells before the loop
    std::unordered_map<uint32_t, int> current_;  // and after the records so far
    std::vector<uint32_t> written_;              // cells, in order
    std::vector<Result> results_;

    std::array<int, kFirstScratch> held_;  // the value in each register
    uint32_t pinned_ = 0;                  // registers that the current record uses
    int next_ = 0;                         // the first value that is still to be computed
    int spills_ = 0;
};
