#pragma once

#include <cstdint>
#include <unordered_map>

#include "memory/gc_object.h"
#include "vm1/object/instructions.h"

// What has been decoded from action bytes: stretches of instructions and constant pools. Collected.
//
// Places are addresses, so a cache is only used for bytes that live as long as its user does: a movie has one
// for its data, which the functions defined there share.
class Ork1CodeCache final : public GCFinalizable {
  public:
    // The first instruction of the stretch, which is decoded if need be. Null: no memory.
    Ork1Instruction* instructionsAt(Ork1Machine& machine, const Ork1StretchStart& place);

    Ork1ConstantPool* findPool(const uint8_t* operands) const;  // null: that action has not run yet
    void addPool(const uint8_t* operands, Ork1ConstantPool* pool);

    // What is known of a function's body. Closures are made again and again, and their code never changes.
    enum class Body : uint8_t { kUnseen, kPlain, kMakesLocals };
    Body& bodyAt(const uint8_t* start, uint16_t size);

  private:
    Ork1Stretch** slotFor(const Ork1StretchStart& place) const;
    Ork1Stretch* find(const Ork1StretchStart& place) const { return capacity_ ? *slotFor(place) : nullptr; }
    void add(Ork1Stretch* stretch);
    bool makeRoom();

    Ork1Stretch** slots_ = nullptr;  // collected
    uint32_t capacity_ = 0, count_ = 0;
    std::unordered_map<uint64_t, Body> bodies_;  // by address and size
};
