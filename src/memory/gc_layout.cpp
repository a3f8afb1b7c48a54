#include "memory/gc_layout.h"

#include <tuple>

namespace {

// An explicit instantiation may name private members, so the header that everybody includes need not know of
// this.
constexpr auto privateMembers();

template <auto... members>
struct Reveal {
    friend constexpr auto privateMembers() { return std::tuple(members...); }
};

template struct Reveal<&GC::freeLists, &GC::listOf, &ZeroCountTable::entries, &ZeroCountTable::count,
                       &ZeroCountTable::openSize>;

}  // namespace

GCLayout::GCLayout(const GC& gc, uint32_t blockSize) {
    const auto [freeLists, listOf, tableEntries, count, size] = privateMembers();
    const auto offsetOf = [&](const auto& field) {
        return static_cast<int32_t>(reinterpret_cast<const char*>(&field) -
                                    reinterpret_cast<const char*>(&gc));
    };
    firstFree = offsetOf((gc.*freeLists)[listOf(size_classes::classOf(blockSize), GC::countedObject)]);
    entries = offsetOf(gc.zeroCounts.*tableEntries);
    entryCount = offsetOf(gc.zeroCounts.*count);
    openSize = offsetOf(gc.zeroCounts.*size);
}
