/*
 * Picks the stretches of code in which variables are worth a register, and ranks the variables of
 * each. Loops are found by their jumps back, and one that has another loop's head inside is left
 * out. Without any loop, a method that makes no call may count as one stretch, for its doubles
 * alone.
 */
#include "vm2/jit/mir/loops.h"

#include <algorithm>
#include <map>

namespace ork2::jit {

namespace {

// From each label that is jumped back to, to the last such jump.
std::map<Ref, Ref> findLoops(const Mir& mir) {
    std::map<Ref, Ref> loops;
    for (Ref ref = 1; ref < mir.end(); ++ref) {
        // A later jump replaces an earlier one: with jumps from @30 and @40 back to @10, the loop
        // is 10 to 40.
        if (mir.goesBack(ref)) loops[mir.targetOf(mir[ref])] = ref;
    }
    return loops;
}

std::vector<Loop::Variable> busiestVariables(const Mir& mir, const Liveness& liveness, Ref first, Ref last) {
    struct Tally {
        Kind kind = Kind::kNone;
        bool mixed = false;
        uint32_t uses = 0, defs = 0;
        // One that a turn of the loop hands to the next gains most: through memory each turn would wait for
        // it.
        uint32_t weight() const { return defs ? 2 * (uses + defs) : uses; }
    };
    std::map<uint32_t, Tally> tallies;
    for (Ref ref = first; ref <= last; ++ref) {
        const MirInstruction& record = mir[ref];
        if (liveness.isDead(ref) || (record.op != MirOp::kUse && record.op != MirOp::kDef)) continue;
        const Kind kind = record.op == MirOp::kUse ? record.kind : mir[record.in[0]].kind;
        Tally& tally = tallies[record.variable()];
        // Once set, this stays set, so comparing each kind with just the one before is enough.
        tally.mixed |= tally.kind != Kind::kNone && tally.kind != kind;
        tally.kind = kind;
        ++(record.op == MirOp::kUse ? tally.uses : tally.defs);
    }

    std::vector<Loop::Variable> variables;
    for (const auto& [number, tally] : tallies) {
        if (tally.uses && !tally.mixed) variables.push_back({number, tally.kind});
    }
    // 3 uses without a def weigh 3; 1 use and 1 def weigh 4 and go first. Equal weights stay in
    // order of variable number, as the map gave them.
    std::ranges::stable_sort(variables, std::greater(), [&](auto v) { return tallies[v.number].weight(); });
    return variables;
}

// A method that neither loops nor calls keeps its fractions in registers all the same.
std::vector<Loop> wholeMethod(const Mir& mir, const Liveness& liveness) {
    Ref first = 0;
    for (Ref ref = mir.end() - 1; ref > 0; --ref) {
        if (liveness.isDead(ref)) continue;
        if (mir[ref].op == MirOp::kCall || mir[ref].op == MirOp::kCallMethod) return {};
        // The walk goes backwards, so what remains in the end is the earliest block.
        if (mir[ref].op == MirOp::kBlock) first = ref;
    }
    if (!first) return {};
    const Ref last = mir.end() - 1;
    Loop whole{first, last, busiestVariables(mir, liveness, first, last)};
    std::erase_if(whole.variables, [](Loop::Variable variable) { return variable.kind != Kind::kDouble; });
    return whole.variables.empty() ? std::vector<Loop>() : std::vector{std::move(whole)};
}

}  // namespace

std::vector<Loop> findInnermostLoops(const Mir& mir, const Liveness& liveness) {
    const std::map<Ref, Ref> all = findLoops(mir);
    std::vector<Loop> innermost;
    for (auto loop = all.begin(); loop != all.end(); ++loop) {
        const auto [first, last] = *loop;
        const auto next = std::next(loop);
        // Heads come in ascending order, so a look at the next one is enough. Of 10 to 50 and 20
        // to 30, the first is passed over because 20 <= 50. That also keeps the results from
        // overlapping.
        if (next != all.end() && next->first <= last) continue;
        innermost.push_back({first, last, busiestVariables(mir, liveness, first, last)});
    }
    return all.empty() ? wholeMethod(mir, liveness) : innermost;
}

}  // namespace ork2::jit
