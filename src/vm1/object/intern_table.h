#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "memory/gc.h"
#include "memory/gc_observer.h"
#include "vm1/object/ork1_string.h"

// The strings that serve as names: the same text is always the same string.
//
// Holds them weakly. A name that nothing else holds disappears with the next collection, so a name that was
// looked up must be kept on the stack or in a field before anything else is allocated.
class Ork1InternTable final : private GCObserver {
  public:
    explicit Ork1InternTable(Player& player);
    ~Ork1InternTable() override;

    // The name for the units, or null when there is no memory. A new one is a legacy string when asked.
    Ork1String* intern(const char16_t* units, uint32_t length, bool legacy);
    // The name for the text of a string, which can become the name itself.
    Ork1String* intern(Ork1String* string);

    // Names of integers are asked for again and again: here they are found without their text. Null: not
    // kept.
    Ork1String* nameOfIndex(uint32_t index) const {
        return index < indexNames_.size() ? fromWord<Ork1String>(indexNames_[index]) : nullptr;
    }
    void keepNameOfIndex(uint32_t index, Ork1String* name);

  private:
    void presweep() override;

    struct Slot {
        uint32_t word;  // address of the string; 0: empty
        uint32_t hash;
    };
    Slot* find(const char16_t* units, uint32_t length, uint32_t hash);
    Slot* freeSlot(uint32_t hash);
    static uint32_t hashOf(const char16_t* units, uint32_t length);
    void enter(Ork1String* string, uint32_t hash);
    void resize(uint32_t slotCount);

    Player& player_;
    std::unique_ptr<Slot[]> slots_;
    uint32_t mask_ = 0, count_ = 0;
    std::vector<uint32_t> indexNames_;  // addresses, by integer; 0: not kept
};
