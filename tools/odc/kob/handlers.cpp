// try, catch and finally, and the ways out of a statement.
//
// A finally block is written once. Whoever enters it notes in a register how things go on behind it.
#include "odc/kob/method_writer.h"

#include <algorithm>

namespace odc::kob {
namespace {

constexpr size_t kGoesOn = 0, kThrowsAgain = 1, kFirstExit = 2;

}  // namespace

void MethodWriter::tryCatch(const Node& node) {
    enclosures_.push_back({.kind = Enclosure::kTry});
    const uint32_t from = code_.here();
    statement(*node.kids[0]);
    const uint32_t to = code_.here();
    const Enclosure block = std::move(enclosures_.back());
    enclosures_.pop_back();
    if (from == to) return;
    const Label end = code_.newLabel();
    for (const auto& [start, exit] : block.detours) {
        code_.branch(Op::kJump, end);
        code_.bind(start);
        leave(exit);
    }
    for (size_t i = 2; i < node.kids.size(); i++) {
        code_.branch(Op::kJump, end);
        catchClause(*node.kids[i], from, to);
    }
    code_.bind(end);
}

void MethodWriter::catchClause(const Node& clause, uint32_t from, uint32_t to) {
    Variable caught{program_.typeOf(clause.type.get(), scope_)};
    const bool isCaptured = capturedNames(clause).contains(clause.text);
    const uint32_t name =
        isCaptured ? pool_.qname(*program_.namespaceOf("internal", scope_), clause.text) : 0;
    beginHandler(from, to, program_.nameOf(caught.type), name);
    if (isCaptured) {
        caught.reg = newRegister({});
        caught.slot = 1;
        code_.emit(Op::kNewCatch, uint32_t(body_.handlers.size()) - 1);
        code_.emit(Op::kDup);
        code_.setLocal(caught.reg);
        code_.emit(Op::kDup);
        code_.emit(Op::kPushScope);
        code_.emit(Op::kSwap);
        code_.emit(Op::kSetSlot, caught.slot);
    } else {
        caught.reg = takeTemporary(caught.type);
        convert({}, caught.type);
        code_.setLocal(caught.reg);
    }
    enclosures_.push_back({.kind = Enclosure::kCatch, .name = clause.text, .variable = caught});
    statement(*clause.kids[0]);
    if (isCaptured && !code_.isReachable()) {
        // No path runs it, but the handlers around must find it in their range.
        code_.assumeReachable();
        code_.emit(Op::kKill, caught.reg);
        code_.assumeReachable(false);
    }
    leaveScope(enclosures_.back());
    enclosures_.pop_back();
    if (!isCaptured) release(caught.reg);
}

void MethodWriter::beginHandler(uint32_t from, uint32_t to, uint32_t type, uint32_t variable) {
    body_.handlers.push_back({from, to, code_.here(), type, variable});
    code_.beginHandler();
    line_ = 0;
    for (uint32_t scope : entryScopes_) {
        code_.getLocal(scope);
        code_.emit(Op::kPushScope);
    }
    for (const Enclosure& around : enclosures_) {
        if (!around.hasScope()) continue;
        code_.getLocal(around.variable.reg);
        code_.emit(around.kind == Enclosure::kWith ? Op::kPushWith : Op::kPushScope);
    }
}

void MethodWriter::tryFinally(const Node& node) {
    enclosures_.push_back({.kind = Enclosure::kFinally,
                           .end = code_.newLabel(),
                           .variable = {{}, takeTemporary({})},
                           .selector = takeTemporary({Type::kInt})});
    const uint32_t from = code_.here();
    tryCatch(node);
    const Enclosure finally = std::move(enclosures_.back());
    enclosures_.pop_back();
    const bool goesOn = code_.isReachable();
    select(finally, kGoesOn);

    beginHandler(from, code_.here(), 0, 0);
    convert({}, {});
    code_.setLocal(finally.variable.reg);
    select(finally, kThrowsAgain);

    code_.bind(finally.end);
    statement(*node.kids[1]);
    const size_t ways = kFirstExit + finally.exits.size();
    for (size_t way = kThrowsAgain; way < ways && code_.isReachable(); way++) {
        const Label other = code_.newLabel();
        if (goesOn || way + 1 < ways) {
            code_.getLocal(finally.selector);
            number(double(way));
            code_.branch(Op::kIfNe, other);
        }
        if (way == kThrowsAgain || finally.exits[way - kFirstExit].hasValue)
            code_.getLocal(finally.variable.reg);
        way == kThrowsAgain ? code_.emit(Op::kThrow) : leave(finally.exits[way - kFirstExit]);
        code_.bind(other);
    }
    release(finally.variable.reg);
    release(finally.selector);
}

void MethodWriter::select(const Enclosure& finally, size_t way) {
    number(double(way));
    code_.setLocal(finally.selector);
    code_.branch(Op::kJump, finally.end);
}

// The value of a return lies on the stack. The first finally on the way takes the exit over.
void MethodWriter::leave(const Exit& exit) {
    if (!exit.label && !std::ranges::count(enclosures_, Enclosure::kFinally, &Enclosure::kind))
        return code_.emit(exit.hasValue ? Op::kReturnValue : Op::kReturnVoid);
    for (size_t i = enclosures_.size(); i-- > exit.depth;) {
        Enclosure& around = enclosures_[i];
        if (around.kind == Enclosure::kTry && killsScope(exit, i)) {
            around.detours.emplace_back(code_.newLabel(), exit);
            return code_.branch(Op::kJump, around.detours.back().first);
        }
        leaveScope(around);
        if (around.kind != Enclosure::kFinally) continue;
        if (exit.hasValue) {
            convert({}, {});
            code_.setLocal(around.variable.reg);
        }
        around.exits.push_back(exit);
        return select(around, kFirstExit + around.exits.size() - 1);
    }
    code_.branch(Op::kJump, *exit.label);
}

// Whether the exit, from this enclosure to where it is taken over, leaves a catch scope. A try block must not
// hold the code for that: its handlers need the scope, and would find it killed.
bool MethodWriter::killsScope(const Exit& exit, size_t from) const {
    for (size_t i = from; i-- > exit.depth && enclosures_[i].kind != Enclosure::kFinally;)
        if (enclosures_[i].kind == Enclosure::kCatch && enclosures_[i].hasScope()) return true;
    return false;
}

// The type of a catch scope has no name, so its register is the one that changes its type, and is killed.
void MethodWriter::leaveScope(const Enclosure& enclosure) {
    if (!enclosure.hasScope()) return;
    code_.emit(Op::kPopScope);
    if (enclosure.kind == Enclosure::kCatch) code_.emit(Op::kKill, enclosure.variable.reg);
}

}  // namespace odc::kob
