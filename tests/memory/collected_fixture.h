#pragma once

#include <cstdlib>
#include <functional>
#include <vector>

#include "memory/gc_object.h"
#include "memory/gc_stress.h"
#include "memory/member.h"
#include "memory/root_region.h"

// What the tests of the collector share: objects that tell when they die, and ways to make them without
// leaving their address on the stack.

struct Counted : GCRefCounted {
    explicit Counted(int* deaths = nullptr) : deaths(deaths) {}
    ~Counted() override {
        if (deaths) ++*deaths;
    }
    int* deaths;
    Member<Counted> next;
};

struct Plain : GCFinalizable {
    explicit Plain(std::function<void()> last = {}) : last(std::move(last)) {}
    ~Plain() override {
        if (last) last();
    }
    std::function<void()> last;
    Member<Counted> counted;
    Member<Plain> next;
};

struct Roots : GCRootRegion {
    explicit Roots(GC* gc) : GCRootRegion(gc) {}
    void* held[8] = {};
    uint32_t word = 0;
};

// Stress modes collect a thousand times as often: long tests do a hundredth of their work then.
inline int scaled(int n) {
    return getenv("ZINDO_GC") ? n / 100 : n;
}

// Runs `body` and then wipes the part of the stack that it used.
template <class Body>
__attribute__((noinline)) void runBody(Body& body) {
    body();
}
// Its frame keeps the body's clear of the first words of wipeStack's, which that does not write.
template <class Body>
__attribute__((noinline)) void runDeeper(Body& body) {
    char room[1024];
    asm volatile("" ::"r"(room) : "memory");
    runBody(body);
    asm volatile("" ::"r"(room) : "memory");
}
__attribute__((noinline)) inline void wipeStack() {
    volatile char old[65536];
    for (volatile char& c : old) c = 0;
}
template <class Body>
__attribute__((noinline)) void away(Body body) {
    runDeeper(body);
    wipeStack();
}
