#pragma once

#include "memory/gc_page.h"

// Reaps look into the plain records that the stack and the roots lead to, because argument arrays and
// temporaries keep no counts on what they hold. A record whose fields all keep counts, as Members do, need
// not be looked into: there are thousands in every script machine.
namespace counting_record {

constexpr uint8_t kState = 64;  // beside those of GCPage::State

inline void* note(void* block) {
    GCPage::of(block)->stateOf(block) |= kState;
    return block;
}

}  // namespace counting_record
