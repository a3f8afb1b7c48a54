/*
 * Writes the bytecode for statements, from blocks and declarations to loops, switches and jumps.
 * statement() skips what cannot be reached and hands each kind to its own method. Loops, switches,
 * labels and `with` push an entry on enclosures_ while their body is written, and
 * breakOrContinue() and returnValue() use that stack to find their target and what must be left on
 * the way. branching_ is above zero inside code that may run more or less than once, which
 * variables() needs to know before it drops a start value. Pushes and pops of both must stay
 * balanced.
 */
#include <algorithm>

#include "odc/kob/method_writer.h"
#include "odc/kob/numbers.h"

namespace odc::kob {
namespace {

// A switch jumps by a table when it has this many cases, and the table is not much longer. Where the value
// may be no whole number, comparing it with fewer cases is faster than finding that out.
constexpr size_t kFewestTableCases = 4, kFewestForAnyValue = 20, kTableEntriesPerCase = 4;

bool isLoop(const Node& node) {
    using enum NodeKind;
    return node.kind == While || node.kind == DoWhile || node.kind == For || node.kind == ForIn;
}

}  // namespace

// A `use namespace` holds to the end of its block.
void MethodWriter::statements(const Node& block, size_t first) {
    // The first pass opens the namespaces for the whole block, so they also hold for statements
    // ahead of the `use`. Kids before first are skipped; switchCase() passes 1 to step over the
    // case value.
    const Namespaces open = scope_.open;
    for (size_t i = first; i < block.kids.size(); i++)
        if (block.kids[i]->kind == Kind::Use) program_.use(*block.kids[i], &scope_);
    for (size_t i = first; i < block.kids.size(); i++) statement(*block.kids[i]);
    scope_.open = open;
}

void MethodWriter::statement(const Node& node) {
    // With named labels or raw code a jump may arrive from anywhere, so nothing is dropped as
    // unreachable.
    if (!namedLabels_.empty() || isRaw_) code_.assumeReachable();
    // An import is recorded before the test for reachability, so one behind a return still counts.
    if (node.kind == Kind::Import) scope_.unit->imports.push_back(node.text);
    if (!code_.isReachable() || node.kind == Kind::Import || node.kind == Kind::Use) return;
    // A plain block runs as often as what surrounds it, so it leaves before branching_ is raised.
    if (node.kind == Kind::Block) return statements(node);
    markLine(node.line);
    switch (node.kind) {
        case Kind::Expression:
            return effect(*node.kids[0]);
        case Kind::Var:
            return variables(node);
        case Kind::Declare:
            // A nested function is stored under its own name like any other value, whether that
            // name is a register, a slot or a property.
            assign(reference(*makeNode(Kind::Name, node.line, node.kids[0]->text)), Use::kEffect,
                   [&](const Type&) {
                       pushFunction(*node.kids[0], node.attributes);
                       return Type();
                   });
            return;
        case Kind::Break:
        case Kind::Continue:
            return breakOrContinue(node);
        case Kind::Return:
            return returnValue(node);
        case Kind::Throw:
            value(*node.kids[0]);
            return code_.emit(Op::kThrow);
        case Kind::For:
            // The first part of a `for` runs exactly once, so it is written before branching_ is
            // raised and its variables can still lose their start value.
            if (node.kids[0]) statement(*node.kids[0]);
            break;
        default:
            break;
    }
    branching_++;
    switch (node.kind) {
        case Kind::If:
            ifElse(node);
            break;
        case Kind::While:
        case Kind::DoWhile:
            loop(node.kids[0].get(), *node.kids[1], nullptr, node.kind == Kind::While);
            break;
        case Kind::For:
            loop(node.kids[1].get(), *node.kids[3], node.kids[2].get(), true);
            break;
        case Kind::ForIn:
            forIn(node);
            break;
        case Kind::Labeled:
            labeled(node);
            break;
        case Kind::Switch:
            switchCase(node);
            break;
        case Kind::Try:
            node.kids[1] ? tryFinally(node) : tryCatch(node);
            break;
        case Kind::With:
            value(*node.kids[0]);
            withObject([&] { statement(*node.kids[1]); });
            break;
        default:
            throw Error(node.line, node.text + " cannot be defined here");
    }
    branching_--;
}

void MethodWriter::variables(const Node& node) {
    for (size_t i = 0; i < node.names.size(); i++) {
        // `var x;` writes nothing, so inside a loop x keeps its value from the round before.
        if (!node.kids[i]) continue;
        // A value that starts a slot is not an ordinary assignment. It needs code only if the
        // program has no start value for that slot.
        if (const Definition* const slot = program_.slotStartedBy(*node.kids[i])) {
            if (!program_.startValue(*slot)) startSlot(*slot);
            continue;
        }
        const Reference target = reference(*makeNode(Kind::Name, node.line, node.names[i]));
        assign(target, Use::kEffect, [&](const Type& wanted) {
            // The value is written before isUsed is tested: in `var x = x + 1` reading x sets the
            // mark, and the start value stays. The test must also come before the store, which
            // sets the mark itself.
            const Type certain = value(*node.kids[i], wanted);
            // Every path comes by here before it meets the register, so this is its first value.
            if (target.variable && branching_ == 0 && !registers_[target.variable->reg].isUsed)
                registers_[target.variable->reg].needsStart = false;
            return certain;
        });
    }
}

void MethodWriter::ifElse(const Node& node) {
    const Label otherwise = code_.newLabel(), end = code_.newLabel();
    branchIf(false, *node.kids[0], otherwise);
    statement(*node.kids[1]);
    // Without an else both labels fall on the same place, and the jump is not needed.
    if (node.kids[2]) code_.branch(Op::kJump, end);
    code_.bind(otherwise);
    if (node.kids[2]) statement(*node.kids[2]);
    code_.bind(end);
}

// The test stands behind the body: one branch a round.
void MethodWriter::loop(const Node* condition, const Node& body, const Node* step, bool testsFirst) {
    const Label head = code_.newLabel(), test = code_.newLabel();
    // A while or for jumps over the first round straight to the test; do-while falls into the
    // body. The order is body, next, step, test, branch to head, so `continue` still runs the
    // step.
    if (condition && testsFirst) code_.branch(Op::kJump, test);
    code_.bindLoopHead(head);
    loopAround(body, code_.newLabel(), [&] {
        if (step) statement(*step);
        code_.bind(test);
        // `for (;;)` has no test and goes back without one. Only a jump out of the body ends it.
        if (!condition) return code_.branch(Op::kJump, head);
        markLine(condition->line);
        branchIf(true, *condition, head);
    });
}

// `closing` writes what follows the body in each round; `continue` leads there.
void MethodWriter::loopAround(const Node& body, Label next, const std::function<void()>& closing) {
    const Label end = code_.newLabel();
    // The entry covers the body alone. The closing part is written after it is popped, when `next`
    // is already bound.
    enclosures_.push_back({.kind = Enclosure::kLoop, .end = end, .next = next});
    // Jumps from other lines arrive at a label, so the current line is forgotten and marked anew.
    line_ = 0;
    statement(body);
    enclosures_.pop_back();
    code_.bind(next);
    line_ = 0;
    closing();
    code_.bind(end);
}

void MethodWriter::forIn(const Node& node) {
    const Label head = code_.newLabel(), next = code_.newLabel();
    // HasNext2 changes both registers: it advances the index, and may replace the object by the
    // next one on its prototype chain. Both must therefore be temporaries of this loop, and they
    // are released only after it so that the body cannot take them.
    const uint32_t object = takeTemporary({}), index = takeTemporary({Type::kInt});
    valueAs(*node.kids[1], {});
    code_.setLocal(object);
    number(0);
    code_.setLocal(index);
    // The test comes first, so an object with nothing to list runs no round.
    code_.branch(Op::kJump, next);
    code_.bindLoopHead(head);

    const Node& target = *node.kids[0];
    const NodePtr declared =
        target.kind == Kind::Var ? makeNode(Kind::Name, node.line, target.names[0]) : nullptr;
    // The target may be any reference, such as a.b, and is evaluated again in each round. The
    // assignment stands ahead of the body, so a `continue` cannot skip it.
    assign(reference(declared ? *declared : target), Use::kEffect, [&](const Type&) {
        code_.getLocal(object);
        code_.getLocal(index);
        code_.emit(node.text == "each" ? Op::kNextValue : Op::kNextName);
        return Type();
    });
    loopAround(*node.kids[2], next, [&] {
        code_.emit(Op::kHasNext2, object, index);
        code_.branch(Op::kIfTrue, head);
    });
    release(object);
    release(index);
}

void MethodWriter::labeled(const Node& node) {
    // For `a: b: while (x)` both labels name the loop, so `continue a` is allowed as well. Labels
    // on anything else can only be left by `break`.
    const Node* inner = &node;
    while (inner->kind == Kind::Labeled) inner = inner->kids[0].get();
    const Label end = code_.newLabel();
    enclosures_.push_back(
        {.kind = Enclosure::kLabeled, .name = node.text, .end = end, .labelsLoop = isLoop(*inner)});
    statement(*node.kids[0]);
    enclosures_.pop_back();
    code_.bind(end);
}

void MethodWriter::switchCase(const Node& node) {
    const Label end = code_.newLabel();
    std::vector<Label> labels(1);  // by kid
    Label otherwise = end;
    // Kid 0 is the value switched on, so the cases start at 1 and labels[0] only keeps the indexes
    // equal. A case without a value is the default, and until one is met otherwise stays at end.
    for (size_t i = 1; i < node.kids.size(); i++) {
        labels.push_back(code_.newLabel());
        if (node.kids[i]->kids[0]) continue;
        if (otherwise != end) throw Error(node.kids[i]->line, "a switch has one default");
        otherwise = labels[i];
    }
    // jumpByTable() writes nothing before it returns false, so the comparing form can start
    // afresh.
    if (!jumpByTable(node, labels, otherwise)) jumpByComparing(node, labels, otherwise);
    enclosures_.push_back({.kind = Enclosure::kSwitch, .end = end});
    // The bodies are written in source order with no jump between them, so a case without `break`
    // runs on into the next.
    for (size_t i = 1; i < node.kids.size(); i++) {
        code_.bind(labels[i]);
        line_ = 0;
        statements(*node.kids[i], 1);
    }
    enclosures_.pop_back();
    code_.bind(end);
}

bool MethodWriter::jumpByTable(const Node& node, const std::vector<Label>& labels, Label otherwise) {
    const Type type = expectedType(*node.kids[0]);
    std::map<int64_t, Label> cases;
    for (size_t i = 1; i < node.kids.size(); i++) {
        const Node* const given = node.kids[i]->kids[0].get();
        if (!given) continue;
        const bool mayBeConstant = given->kind == Kind::Number || definitionOf(*given);
        const auto constant = mayBeConstant ? program_.constantOf(*given, scope_) : std::nullopt;
        if (!constant || constant->kind != Constant::kNumber || !isInt(constant->number)) return false;
        // The subject is converted to int below, where the uint 4294967295 becomes -1 and would
        // wrongly match a case of -1.
        if (type.kind == Type::kUint && constant->number < 0) return false;
        // Of two equal cases emplace keeps the first, which is also the one that comparing in
        // order would reach.
        cases.emplace(int64_t(constant->number), labels[i]);
    }
    // This also returns for a switch without cases, so the map is not empty when its first key is
    // read.
    if (cases.size() < (type.isWhole() ? kFewestTableCases : kFewestForAnyValue)) return false;
    const int64_t first = cases.begin()->first;
    // Cases 1, 2, 3 and 10 give a length of 10, within the limit of 4 * 4 = 16. With 20 in place
    // of 10 the length is 20, and the table is refused. The keys are 64 bits wide, so the
    // difference of two ints cannot overflow.
    const size_t length = size_t(cases.rbegin()->first - first + 1);
    if (length > cases.size() * kTableEntriesPerCase) return false;

    std::vector<Label> table(length, otherwise);
    for (const auto& [key, label] : cases) table[size_t(key - first)] = label;
    if (type.isWhole()) {
        valueAs(*node.kids[0], {Type::kInt});
    } else {
        // Only a whole number can equal a case. What is no number is not converted: that may run a valueOf.
        const uint32_t subject = saveInTemporary(value(*node.kids[0]), type);
        code_.getLocal(subject);
        code_.emit(Op::kIsType, program_.nameOf({Type::kNumber}));
        code_.branch(Op::kIfFalse, otherwise);
        // The value is compared with its own conversion to int: 2.5 becomes 2, differs and goes to
        // otherwise, as NaN does.
        code_.getLocal(subject);
        code_.getLocal(subject);
        code_.emit(Op::kConvertI);
        code_.branch(Op::kIfStrictNe, otherwise);
        convert(takeBack(subject), {Type::kInt});
    }
    // The first case moves to index 0: with cases from 10 to 13 a subject of 12 gives 2, and 9
    // gives -1, which lies outside the table and leads to otherwise. If the subtraction wraps, it
    // still gives each int its own result, so no stranger lands on a case.
    if (first != 0) {
        number(double(first));
        code_.emit(Op::kSubtractI);
    }
    code_.lookupSwitch(otherwise, table);
    return true;
}

// Case values are evaluated in source order and only until one matches. The jump to the default
// comes last, wherever the default stands.
void MethodWriter::jumpByComparing(const Node& node, const std::vector<Label>& labels, Label otherwise) {
    const uint32_t subject = saveInTemporary(value(*node.kids[0]), expectedType(*node.kids[0]));
    for (size_t i = 1; i < node.kids.size(); i++) {
        if (!node.kids[i]->kids[0]) continue;
        code_.getLocal(subject);
        value(*node.kids[i]->kids[0]);
        code_.branch(Op::kIfStrictEq, labels[i]);
    }
    code_.branch(Op::kJump, otherwise);
    // The bodies are written after this and do not need the subject, so they may reuse its
    // register.
    release(subject);
}

void MethodWriter::breakOrContinue(const Node& node) {
    const bool breaks = node.kind == Kind::Break;
    // The search runs from the innermost enclosure out. The first part passed to leave() is the
    // number of enclosures that stay entered, so i + 1 keeps the target itself and leaves all
    // inside it.
    for (size_t i = enclosures_.size(); i-- > 0;) {
        const Enclosure& around = enclosures_[i];
        if (node.text.empty()) {
            // A `continue` without a label passes over a switch and goes to the loop around it.
            if (around.kind == Enclosure::kLoop || (breaks && around.kind == Enclosure::kSwitch))
                return leave({i + 1, breaks ? around.end : around.next});
        } else if (around.kind == Enclosure::kLabeled && around.name == node.text) {
            if (breaks) return leave({i + 1, around.end});
            // A label that names no loop cannot be continued, so the search ends in the error
            // below.
            if (!around.labelsLoop) break;
            while (enclosures_[i].kind != Enclosure::kLoop) i++;
            // The label's entry lies below that of its loop, with at most further labels between:
            // for `a: b: for` the index climbs from a past b to the loop, whose next is the
            // target.
            return leave({i + 1, enclosures_[i].next});
        }
    }
    throw Error(node.line, !node.text.empty() ? "nothing that fits has the label " + node.text
                           : breaks           ? "break outside of a loop or switch"
                                              : "continue outside of a loop");
}

void MethodWriter::returnValue(const Node& node) {
    // The value is on the stack before the enclosures are left. The 0 leaves all of them, and the
    // last part says whether a value lies there.
    if (node.kids[0]) value(*node.kids[0], result_);
    leave({0, std::nullopt, node.kids[0] != nullptr});
}

// The object lies on the stack.
void MethodWriter::withObject(const std::function<void()>& inside) {
    const uint32_t object = saveInTemporary({}, {});
    code_.getLocal(object);
    code_.emit(Op::kPushWith);
    // While this entry stands, meaningOf() treats names as uncertain. It also records the register
    // of the object, which is why the temporary is held until the scope has been left.
    enclosures_.push_back({.kind = Enclosure::kWith, .variable = {{}, object}});
    inside();
    leaveScope(enclosures_.back());
    enclosures_.pop_back();
    release(object);
}

}  // namespace odc::kob
