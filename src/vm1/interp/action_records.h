#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "vm1/object/ork1_atom.h"

class Ork1Machine;
struct Ork1ConstantPool;

// The bytes of one action. Codes from 0x80 on have a length and operands.
struct ActionRecord {
    uint8_t code = 0;  // 0: the list ends
    const uint8_t* operands = nullptr;
    uint32_t operandLength = 0;  // as much as there is
    uint32_t next = 0;           // position of the record behind it, which may lie behind the list

    // False: the list ends.
    bool read(const uint8_t* data, uint32_t position, uint32_t end) {
        code = 0;
        next = position;
        if (position >= end) return false;
        const uint32_t start = position + (data[position] < 0x80 ? 1 : 3);
        next = start;
        if (start > end) return false;
        code = data[position];
        operands = data + start;
        const uint32_t length = code < 0x80 ? 0 : data[start - 2] | data[start - 1] << 8;
        operandLength = std::min(length, end - start);
        next += length;
        return code;
    }
};

// Reads the values of a Push one by one. One of an unknown type, or one that does not fit, ends them.
class PushedValues {
  public:
    PushedValues(Ork1Machine& machine, const uint8_t* operands, uint32_t length, Ork1ConstantPool* pool,
                 int32_t version)
        : machine_(machine), at_(operands), end_(operands + length), pool_(pool), version_(version) {}

    enum Kind { kEnd, kConstant, kRegister, kEndlessText };
    Kind next();

    Ork1Atom constant;
    uint8_t registerNumber = 0;

  private:
    template <class T>
    T take() {
        T value;
        std::memcpy(&value, at_, sizeof value);
        at_ += sizeof value;
        return value;
    }
    Ork1Atom pooled(uint32_t index) const;

    Ork1Machine& machine_;
    const uint8_t *at_, *end_;
    Ork1ConstantPool* pool_;
    int32_t version_;
};
