#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// The range of addresses below 2 GiB that holds everything whose address must fit a 32-bit word: collected
// blocks, the script thread's stack, generated code. It is reserved once, at program start, before any thread
// (runOnScriptThread does it).
//
// Collected blocks avoid the "low zone" (0x38000000 to 0x48000000 where the region reaches there): floats and
// the upper halves of doubles are numbers of that range and would keep blocks there alive by accident.
namespace region {

inline constexpr uint32_t kPageSize = 4096;

enum class Zone { kCollected, kLow };

// Ends the program with a message when no range is free. Further calls do nothing.
void reserve();

bool contains(const void* p);

struct Place {
    uintptr_t begin;
    size_t size;
};

// The collector scans memory that is full of addresses of code and of the C library's heap. Where the lower
// halves of these point, they would keep collected blocks alive by accident, and with them whatever they lead
// to. So blocks lie elsewhere as long as there is room. `places` take the place of those of the last call;
// what is in use there stays.
void keepClearOf(std::span<const Place> places);

// Whole pages, readable and writable, lowest address first; 0 when there is no run of that length. `zeroed`:
// the pages must read as zero, otherwise they hold anything.
uint32_t takePages(Zone zone, uint32_t count, bool zeroed);
void givePages(uint32_t address, uint32_t count);

// Pages without access for a mapping of the caller's own, from the low zone, else from the region's top down.
uint32_t takeAddresses(uint32_t count);
// Drops whatever is mapped there.
void giveAddresses(uint32_t address, uint32_t count);

// Pages that collected blocks may still take. The limit counts all players together; tests lower it.
uint32_t collectedPagesLeft();
uint32_t collectedPagesInUse();
void limitCollectedPages(uint32_t pages);

// Collected pages that the system has promised already, for when it refuses others. Once open they are taken
// like all free ones; keeping them again does nothing as long as they are kept.
void keepReserve(uint32_t count);
bool openReserve();  // false: none is kept
bool hasReserve();

// Gives the memory of free pages back to the system when it is out of proportion to the pages in use.
void trim();

}  // namespace region
