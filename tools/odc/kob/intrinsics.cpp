// %mnemonic(values; operands): any instruction, written directly.
#include <algorithm>

#include "odc/kob/method_writer.h"
#include "odc/kob/numbers.h"

namespace odc::kob {
namespace {

// One row of the table that intrinsic() searches. The operand string holds one letter for an
// operand, so its length is the count that instruction() demands, and its letters choose the
// reading in operand().
struct Instruction {
    Op op;
    std::string_view mnemonic, operands;
};
constexpr Instruction kInstructions[] = {
#define OPCODE(code, Name, mnemonic, operands, mayThrow) {Op::k##Name, mnemonic, operands},
#include "vm2/kob/opcodes.def"
};

// A constant written as anything but a number literal ends in the error. operand() also uses this
// as its last resort, so a name it could not resolve is reported with this same message.
uint32_t wholeNumber(const Node& node) {
    if (node.kind != NodeKind::Number) throw Error(node.line, "this operand must be a number");
    return uint32_t(toInt(node.number));
}

}  // namespace

// The values go first, from left to right, so the last one lies on top of the stack when the
// instruction runs. Only then is the name told apart: "raw" puts down bytes, "target" and "label"
// with exactly one operand bind a named label, and what remains must be in the table.
Type MethodWriter::intrinsic(const Node& node, Use use) {
    for (const NodePtr& kid : node.kids) value(*kid);
    const auto found = std::ranges::find(kInstructions, node.text, &Instruction::mnemonic);
    if (node.text == "raw") {
        for (const NodePtr& byte : node.immediates) code_.raw(uint8_t(wholeNumber(*byte)));
    } else if ((node.text == "target" || node.text == "label") && node.immediates.size() == 1) {
        const Label label = namedLabel(*node.immediates[0]);
        node.text == "label" ? code_.bindLoopHead(label) : code_.bind(label);
    } else if (found != std::end(kInstructions)) {
        instruction(node, found->op, found->operands);
    } else {
        throw Error(node.line, "no opcode is called " + node.text);
    }
    // An expression must leave one value behind. Where the instruction has no result, undefined is
    // pushed in its place, so that the surrounding code finds the stack as deep as it expects.
    if (use == Use::kValue && found != std::end(kInstructions) && !hasResult(found->op)) literal("undefined");
    return {};
}

void MethodWriter::instruction(const Node& node, Op op, std::string_view operands) {
    const std::vector<NodePtr>& given = node.immediates;
    // A switch has no fixed number of operands: its first label is handed over apart from the list
    // of cases, and at least one case must follow, hence two or more.
    if (op == Op::kLookupSwitch ? given.size() < 2 : given.size() != operands.size())
        throw Error(node.line, "the operands behind ';' do not fit " + node.text);
    // The signature has to announce what the code does. These instructions can be written by hand,
    // past enterActivation(), so the flags are set here as well.
    if (op == Op::kDxns || op == Op::kDxnsLate) signature_.flags |= Signature::kSetsDefaultXmlNamespace;
    if (op == Op::kNewActivation) signature_.flags |= Signature::kActivation;

    if (op == Op::kLookupSwitch) {
        std::vector<Label> cases;
        for (size_t i = 1; i < given.size(); i++) cases.push_back(namedLabel(*given[i]));
        code_.lookupSwitch(namedLabel(*given[0]), cases);
    } else if (op == Op::kDebug) {
        // The register is written one lower than debugRegister() takes it: a written 0 means
        // register 1. describeRegisters() passes the register number itself.
        code_.debugRegister(operand(*given[1], 's').index, wholeNumber(*given[2]) + 1,
                            wholeNumber(*given[3]));
    } else if (operands == "j") {
        code_.branch(op, namedLabel(*given[0]));
    } else {
        const Multiname first = given.empty() ? Multiname() : operand(*given[0], operands[0]);
        code_.emit(op, first, given.size() < 2 ? 0 : operand(*given[1], operands[1]).index);
    }
}

// A number stands for itself, also as an index, but where the operand is a constant number.
Multiname MethodWriter::operand(const Node& node, char form) {
    // These two forms always go through the pool: a written 5 becomes the index of the constant 5,
    // not index 5.
    if (form == 'i') return {pool_.integer(int32_t(wholeNumber(node)))};
    if (form == 'u') return {pool_.unsignedInteger(wholeNumber(node))};
    if (form == 'd' && node.kind == Kind::Number) return {pool_.number(node.number)};
    if (node.kind == Kind::String) {
        if (form == 's') return {pool_.string(node.text)};
        if (form == 'm') return {pool_.publicName(node.text)};
        if (form == 'n') return {pool_.nameSpace(ConstantKind::kNamespace, node.text)};
    }
    // The function is compiled on the spot. Its method is in the file before the instruction that
    // names it is emitted.
    if (form == 'f' && node.kind == Kind::Function) return {addFunction(node, {})};
    if (form == 'm' && node.kind == Kind::ApplyType) return {program_.typeOf(&node, scope_).name};
    if (form == 'm' && node.kind == Kind::Name) {
        Reference unused;
        return propertyName(node, &unused);
    }
    // An array literal, whose contents are not looked at, stands for a name given at run time and
    // sought in the open namespaces.
    if (form == 'm' && node.kind == Kind::Array) return {pool_.multiname(scope_.open, {}), 1};
    // Only a variable with slot 0 has a register of its own. A captured one lives in the
    // activation, so its name falls through to the error at the end.
    if (form == 'r' && isPlainName(node)) {
        if (const auto variable = reference(node).variable; variable && variable->slot == 0) {
            registers_[variable->reg].isUsed = true;
            return {variable->reg};
        }
    }
    const Definition* const known = definitionOf(node);
    if (form == 'c' && known && known->defined) return {known->defined->index};
    if (form == 'f' && known && known->method) return {*known->method};
    return {wholeNumber(node)};
}

// The first mention creates the label, whether it is a jump or the target, and later mentions get
// the same one. Jumps forward therefore work, and the line of the first mention is kept for
// checkNamedLabels().
MethodWriter::Label MethodWriter::namedLabel(const Node& name) {
    if (!isPlainName(name)) throw Error(name.line, "this operand must be the name of a label");
    if (!namedLabels_.contains(name.text)) {
        namedLabels_[name.text] = {code_.newLabel(), name.line};
        branching_++;  // from here on any statement may be skipped
    }
    return namedLabels_[name.text].first;
}

// finish() calls this before the code is closed, since a label may be bound as late as the last
// statement.
void MethodWriter::checkNamedLabels() {
    for (const auto& [name, use] : namedLabels_)
        if (!code_.isBound(use.first)) throw Error(use.second, "no %target or %label is called " + name);
}

}  // namespace odc::kob
