/*
 * Turns the syntax tree of one script into bytecode for the first script machine, in a single walk
 * that emits code as it goes. Statements call value() where they need a result and effect() where
 * they do not, and these descend through the expression kinds. Output gathers in one ActionWriter;
 * forward jumps are emitted first and landed once their target is reached. The state of the
 * innermost function, its registers and open loops, is swapped out while a nested function is
 * compiled. Stack balance is the rule that holds it together: value() adds one entry, and a
 * finished statement leaves none unless an intrinsic does so.
 */
#include "odc/ork1.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <utility>

#include "odc/actions.h"
#include "odc/form.h"

namespace odc {
namespace {

using Kind = NodeKind;

// One operator of the source and the action that computes it. With `negated` a Not follows: 3 <= 3
// runs Greater, which gives false, and Not makes it true. Negating, rather than swapping the
// operands, keeps them evaluated in the order of the source.
struct BinaryOp {
    std::string_view text;
    Op op;
    bool negated = false;
};
// operation() searches this table by the exact spelling and expects to find it, so an operator
// that the tree may carry needs a row here. "&&", "||" and "," are absent because binary() handles
// them itself before it gets to operation().
constexpr BinaryOp kBinary[] = {{"+", Op::Add2},
                                {"-", Op::Subtract},
                                {"*", Op::Multiply},
                                {"/", Op::Divide},
                                {"%", Op::Modulo},
                                {"&", Op::BitAnd},
                                {"|", Op::BitOr},
                                {"^", Op::BitXor},
                                {"<<", Op::BitLShift},
                                {">>", Op::BitRShift},
                                {">>>", Op::BitURShift},
                                {"==", Op::Equals2},
                                {"!=", Op::Equals2, true},
                                {"===", Op::StrictEquals},
                                {"!==", Op::StrictEquals, true},
                                {"<", Op::Less2},
                                {">", Op::Greater},
                                {"<=", Op::Greater, true},
                                {">=", Op::Less2, true},
                                {"instanceof", Op::InstanceOf}};

// What a function of the second form gets in registers when it uses the name, in the order in which the
// machine fills them from register 1 on. One that is not there always leaves its register to the next when it
// is missing.
struct Preload {
    std::string_view name;
    // Bits for the flags of DefineFunction2: `preload` puts the value into a register, `suppress`
    // keeps the machine from making it at all. A `suppress` of 0 adds no bit, so an unused "_root"
    // leaves the flags as they are.
    int preload, suppress;
    bool always;
};
// The order of the rows decides the register numbers that assignRegisters() hands out, so it must
// stay the order in which the machine fills them.
constexpr Preload kPreloads[] = {{"this", 0x1, 0x2, true},     {"arguments", 0x4, 0x8, true},
                                 {"super", 0x10, 0x20, false}, {"_root", 0x40, 0, true},
                                 {"_parent", 0x80, 0, false},  {"_global", 0x100, 0, true}};

// The register count is written as one byte in the function header, so it cannot be greater than
// this.
constexpr int kMaxRegisters = 255;

// Calls `visit` for a node and everything below it; a function inside is visited, but not its body.
void visitBody(const Node& node, const std::function<void(const Node&)>& visit) {
    // The node passed in is entered even when it is a function. That lets function() and
    // assignRegisters() look through a function's own body while nested ones show up as a single
    // node.
    visit(node);
    for (const auto* list : {&node.kids, &node.immediates})
        for (const NodePtr& kid : *list) {
            // Optional parts are null entries in the list, such as the else of an if that has
            // none.
            if (!kid) continue;
            if (kid->kind == Kind::Function) {
                visit(*kid);
            } else {
                visitBody(*kid, visit);
            }
        }
}

// Compiles one script and is then spent: finish() closes the code, and offsets, frames and
// registers belong to that single list of actions. Expression methods work on the machine's stack,
// so the order of their emit calls is the order of the operands there.
class Compiler {
  public:
    Compiler(int version, ListInformation* information) : version_(version), information_(information) {}

    Bytes compile(const Node& script) {
        statements(script);
        if (!information_) return code_.finish();
        const size_t end = code_.here();
        Bytes list = code_.finish();
        // Offsets were noted while the code had no pool in front, so they must be moved by its
        // size. finish() also adds one byte behind the code, hence the 1: with 40 bytes of code
        // and a list of 61, the pool takes 20 and an offset of 5 becomes 25.
        const size_t pool = list.size() - end - 1;  // it stands in front
        for (ListInformation::Line& line : information_->lines) line.offset += pool;
        for (ListInformation::Function& function : information_->functions) function.offset += pool;
        return list;
    }

  private:
    // What a break, continue or return has to get out of, outermost first.
    struct Frame {
        // leave() looks for the target of a break or continue here, and returnValue() counts the
        // ForIn frames, whose names still lie on the stack. Finally marks a try that such a jump
        // may not cross.
        enum Kind { Loop, ForIn, Switch, Finally } kind;
        std::vector<size_t> breaks = {}, continues = {};  // jumps to be landed
    };

    // What belongs to the function being compiled. The defaults serve the script outside of
    // functions and functions without registers of their own: no variable has a register, and 0
    // and 1 are scratch. Since such functions share these two numbers, a called one may overwrite
    // what its caller left there.
    struct Function {
        std::map<std::string, int, std::less<>> registers = {};  // variables that live in one
        int scratch[2] = {0, 1};                                 // never hold a value across a call
        std::vector<Frame> frames = {};
    };

    [[noreturn]] void fail(const std::string& text) { code_.fail(text); }

    // --- expressions

    void values(const std::vector<NodePtr>& kids, size_t first) {
        for (size_t i = first; i < kids.size(); i++) value(*kids[i]);
    }

    // Leaves one value on the stack.
    void value(const Node& n) {
        code_.line = n.line;
        switch (n.kind) {
            case Kind::Number:
                return code_.pushNumber(n.number);
            case Kind::String:
                return code_.pushString(n.text);
            case Kind::Constant:
                return code_.push(typedLiteral(n.text));
            case Kind::Name:
                return name(n.text);
            case Kind::Array:
                // Elements are pushed from last to first, then their count, so that the first
                // element lies directly below the count. For [7, 8] the stack receives 8, 7, 2.
                // Code inside the elements therefore runs from right to left.
                for (size_t i = n.kids.size(); i-- > 0;) value(*n.kids[i]);
                code_.pushNumber(double(n.kids.size()));
                return code_.emit(Op::InitArray);
            case Kind::Object:
                for (size_t i = n.kids.size(); i-- > 0;) {
                    code_.pushString(n.names[i]);
                    value(*n.kids[i]);
                }
                code_.pushNumber(double(n.kids.size()));
                return code_.emit(Op::InitObject);
            case Kind::Function:
                // A definition with a name stores the function under that name and leaves nothing
                // on the stack, which would break the promise of one value.
                if (!n.text.empty()) fail("a function used as a value has no name");
                return function(n);
            case Kind::Member:
            case Kind::Index:
                memberKey(n);
                return code_.emit(Op::GetMember);
            case Kind::Call:
                return call(n, Op::CallFunction, Op::CallMethod);
            case Kind::New:
                return call(n, Op::NewObject, Op::NewMethod);
            case Kind::Unary:
                return unary(n);
            case Kind::Binary:
                return binary(n);
            case Kind::Conditional:
                return choice(n, [this](const Node& branch) { value(branch); });
            case Kind::Assign:
                return assign(n, true);
            case Kind::Step:
                return step(n, true);
            case Kind::Intrinsic:
                return intrinsic(n);
            case Kind::Action:
                intrinsic(*n.kids[0]);
                // An action that leaves nothing gets an undefined in its place, so the surrounding
                // expression still finds its one value.
                return n.hasValue ? void() : code_.pushUndefined();
            default:
                fail("this has no value");
        }
    }

    // Runs an expression for what it does. Intrinsics leave exactly what their action leaves.
    void effect(const Node& n) {
        code_.line = n.line;
        // These kinds can do their work without producing a result, which saves a push and a Pop.
        // Whatever is not caught here goes through value(), and its one result is dropped.
        if (n.kind == Kind::Assign) return assign(n, false);
        if (n.kind == Kind::Step) return step(n, false);
        if (n.kind == Kind::Intrinsic) return intrinsic(n);
        if (n.kind == Kind::Action && !n.hasValue) return intrinsic(*n.kids[0]);
        // Neither side of a comma is wanted here, so both run for their effect; binary() keeps the
        // right one when a value is needed.
        if (n.kind == Kind::Binary && n.text == ",") {
            effect(*n.kids[0]);
            return effect(*n.kids[1]);
        }
        value(n);
        code_.emit(Op::Pop);
    }

    // The register that holds a variable, or -1.
    int registerOf(std::string_view name) const {
        const auto found = function_.registers.find(name);
        return found == function_.registers.end() ? -1 : found->second;
    }

    // Reads a variable from its register when it has one, otherwise by name at run time.
    // Undeclared names and names of outer functions take the second way.
    void name(const std::string& text) {
        const int r = registerOf(text);
        if (r >= 0) return code_.pushRegister(r);
        code_.pushString(text);
        code_.emit(Op::GetVariable);
    }

    // Pushes object and member name.
    void memberKey(const Node& n) {
        value(*n.kids[0]);
        if (n.kind == Kind::Member) {
            code_.pushString(n.text);
        } else {
            value(*n.kids[1]);
        }
    }

    // A function is called by name, as a member of an object, or, from any other expression, as the member
    // with the empty name, which is the value itself.
    void call(const Node& n, Op byName, Op ofObject) {
        const Node& callee = *n.kids[0];
        // Arguments go on the stack from last to first, stopping before kid 0, which is the
        // callee. f(a, b) becomes b, a, 2, "f", CallFunction.
        for (size_t i = n.kids.size(); --i > 0;) value(*n.kids[i]);
        code_.pushNumber(double(n.kids.size() - 1));
        // A variable in a register cannot be found by name, so its value is pushed and called
        // through the empty member name. "super" takes the same way.
        const bool isVariable =
            callee.kind == Kind::Name && callee.text != "super" && registerOf(callee.text) < 0;
        if (isVariable) {
            code_.pushString(callee.text);
        } else if (callee.kind == Kind::Member || callee.kind == Kind::Index) {
            memberKey(callee);
        } else {
            value(callee);
            code_.pushString("");
        }
        code_.emit(isVariable ? byName : ofObject);
    }

    // There is no action for a minus sign or "~" here: -x is computed as x * -1, and ~x as x ^ -1,
    // so ~5 gives -6.
    void unary(const Node& n) {
        const Node& operand = *n.kids[0];
        if (n.text == "delete") {
            // Delete takes an object and a member name, Delete2 a name alone. The operand itself
            // is not evaluated, as its value would be of no use for deleting.
            const bool isMember = operand.kind != Kind::Name;
            if (isMember) {
                memberKey(operand);
            } else {
                code_.pushString(operand.text);
            }
            return code_.emit(isMember ? Op::Delete : Op::Delete2);
        }
        value(operand);
        if (n.text == "!") return code_.emit(Op::Not);
        if (n.text == "+") return code_.emit(Op::ToNumber);
        if (n.text == "typeof") return code_.emit(Op::TypeOf);
        code_.pushNumber(-1);
        code_.emit(n.text == "-" ? Op::Multiply : Op::BitXor);
    }

    // Both operands are evaluated from left to right, except that "&&" and "||" may skip the right
    // one and "," drops the left one.
    void binary(const Node& n) {
        if (n.text == ",") {
            effect(*n.kids[0]);
            return value(*n.kids[1]);
        }
        value(*n.kids[0]);
        if (n.text == "&&" || n.text == "||") {
            // The copy is consumed by the test, so the left value itself is the result when the
            // jump is taken. For 0 && f() the copy is negated to true, the jump skips the call and
            // 0 remains; otherwise Pop makes room for the right value.
            code_.emit(Op::PushDuplicate);
            if (n.text == "&&") code_.emit(Op::Not);
            const size_t over = code_.jump(Op::If);
            code_.emit(Op::Pop);
            value(*n.kids[1]);
            return code_.land(over);
        }
        value(*n.kids[1]);
        operation(n.text);
    }

    // Emits the action for two operands already on the stack. assign() uses it too, with the
    // operator of a compound assignment.
    void operation(std::string_view text) {
        const BinaryOp& op = *std::find_if(std::begin(kBinary), std::end(kBinary),
                                           [text](const BinaryOp& o) { return o.text == text; });
        code_.emit(op.op);
        if (op.negated) code_.emit(Op::Not);
    }

    // A condition and what follows from it: kids 1 and, when there is one, 2.
    template <class Branch>
    void choice(const Node& n, Branch branch) {
        // The If action jumps on true, so the condition is negated to jump past the first branch.
        // `branch` is value() for a conditional expression, where both sides must leave one value,
        // and statement() for an if.
        value(*n.kids[0]);
        code_.emit(Op::Not);
        const size_t toElse = code_.jump(Op::If);
        branch(*n.kids[1]);
        if (!n.kids[2]) return code_.land(toElse);
        const size_t toEnd = code_.jump(Op::Jump);
        code_.land(toElse);
        branch(*n.kids[2]);
        code_.land(toEnd);
    }

    // Changes a variable or member: `change` turns the old value on the stack into the new one, or makes the
    // new one when the old is not wanted. `change` may call functions, so it runs while no scratch register
    // is in use.
    template <class Change>
    void update(const Node& target, bool wantsOld, Change change, bool keepNew) {
        // A register needs no name on the stack: read it if wanted, change, store. Storing leaves
        // the value on the stack, which is why it is popped when nobody asks for it.
        const int r = target.kind == Kind::Name ? registerOf(target.text) : -1;
        if (r >= 0) {
            if (wantsOld) code_.pushRegister(r);
            change();
            code_.storeRegister(r);
            if (!keepNew) code_.emit(Op::Pop);
            return;
        }
        if (target.kind == Kind::Name) {
            // The setting actions expect the name, or object and name, below the new value, so
            // these are pushed before `change` runs. For x += 2 the stack receives "x", then the
            // old x, then 2; Add2 and SetVariable finish it.
            code_.pushString(target.text);
            if (wantsOld) name(target.text);
        } else {
            memberKey(target);
            if (wantsOld) {
                // Copying object and key instead of compiling them again makes f().x += 1 call f
                // once. Both scratch registers are free again before `change` runs.
                copyTwo();
                code_.emit(Op::GetMember);
            }
        }
        change();
        // SetVariable and SetMember consume the value and give none back, so it is kept in a
        // register across them. This must come after `change`, whose calls could overwrite the
        // register.
        if (keepNew) code_.storeRegister(function_.scratch[0]);
        code_.emit(target.kind == Kind::Name ? Op::SetVariable : Op::SetMember);
        if (keepNew) code_.pushRegister(function_.scratch[0]);
    }

    // a b -> a b a b
    void copyTwo() {
        // Storing leaves the top in place, so each swap brings the other value up to be stored: b
        // is saved, a is saved, the second swap restores the order, and then both are pushed
        // again.
        code_.storeRegister(function_.scratch[1]);
        code_.emit(Op::StackSwap);
        code_.storeRegister(function_.scratch[0]);
        code_.emit(Op::StackSwap);
        code_.pushRegister(function_.scratch[0]);
        code_.pushRegister(function_.scratch[1]);
    }

    // The node's text is empty for a plain "=" and the bare operator for a compound one. Only the
    // latter needs the old value, so a plain assignment does not read its target.
    void assign(const Node& n, bool keep) {
        const bool compound = !n.text.empty();
        update(
            *n.kids[0], compound,
            [&] {
                value(*n.kids[1]);
                if (compound) operation(n.text);
            },
            keep);
    }

    // The value of x++ is the old one as a number, that of ++x the new one.
    void step(const Node& n, bool keep) {
        // A text that begins with 'x' marks the postfix form. When the result is not wanted, both
        // forms compile alike and nothing is saved.
        const bool keepOld = keep && n.text.starts_with('x');
        update(
            *n.kids[0], true,
            [&] {
                if (keepOld) {
                    // The conversion comes before the save, so that a variable holding the text
                    // "5" yields the number 5 from x++. update() is told not to keep the new
                    // value, and the saved one is pushed once the store is done.
                    code_.emit(Op::ToNumber);
                    code_.storeRegister(function_.scratch[0]);
                }
                code_.emit(n.text.find('+') != n.text.npos ? Op::Increment : Op::Decrement);
            },
            keep && !keepOld);
        if (keepOld) code_.pushRegister(function_.scratch[0]);
    }

    // --- intrinsics

    void intrinsic(const Node& n) {
        values(n.kids, 0);
        // Compiling the arguments has moved the line to theirs; faults from here on concern the
        // intrinsic itself.
        code_.line = n.line;
        if (n.text == "raw") {
            Writer bytes;
            for (const NodePtr& byte : n.immediates) operand('b', *byte, &bytes);
            return code_.raw(bytes.bytes);
        }
        const Action* action = findAction(n.text);
        if (!action) fail("no action is called " + n.text);
        const auto fields = fitForm(action->operands, n.immediates.size());
        if (!fields) fail("the operands behind ';' do not fit " + n.text);
        Writer operands;
        for (size_t i = 0; i < fields->size(); i++) operand((*fields)[i], *n.immediates[i], &operands);
        // Actions with a code below 0x80 consist of that one byte, with no length and no operands.
        // The others go out as a record with the operand bytes.
        if (uint8_t(action->op) < 0x80) return code_.emit(action->op);
        code_.record(action->op, operands.bytes);
    }

    // Writes one operand in the format that its field letter asks for: 'v' a typed value, 's' a
    // text, 'x' a text or a byte, 'i' a signed and 'w' an unsigned 16-bit number, and anything
    // else a byte.
    void operand(char field, const Node& n, Writer* out) {
        const bool isString = n.kind == Kind::String;
        if (field == 'v') return out->append(typedOperand(n).bytes);
        if (field == 's' || (field == 'x' && isString)) {
            if (!isString) fail("this operand must be a text");
            return out->text(n.text);
        }
        const double low = field == 'i' ? -32768 : 0;
        const double high = field == 'i' ? 32767 : field == 'w' ? 65535 : 255;
        // Comparing with the truncated number rejects fractions and also NaN, which equals
        // nothing; infinities fail the range check. After this the conversion to an integer is
        // exact.
        if (n.kind != Kind::Number || n.number != std::trunc(n.number) || n.number < low || n.number > high)
            fail("this operand must be a whole number from " + std::to_string(int(low)) + " to " +
                 std::to_string(int(high)));
        // Going through int32_t matters for negative numbers, as converting a negative double
        // directly to an unsigned type is undefined. -1 becomes 0xFFFFFFFF, whose low 16 bits are
        // its signed 16-bit form.
        const uint32_t number = uint32_t(int32_t(n.number));
        field == 'i' || field == 'w' ? out->u16(number) : out->u8(number);
    }

    // A value of Push: a literal, or float(x), register(n), constant(n) for the forms that have none.
    Writer typedOperand(const Node& n) {
        if (n.kind == Kind::Number) return typedNumber(n.number);
        if (n.kind == Kind::Constant) return typedLiteral(n.text);
        Writer w;
        if (n.kind == Kind::String) {
            w.u8(kString);
            w.text(n.text);
            return w;
        }
        // The three forms parse as ordinary calls with one number, so they are recognised by shape
        // and never compiled as calls. constant(255) takes the one-byte index and constant(256)
        // the two-byte one; constant(-1) goes to the byte form, where operand() rejects it.
        const bool isForm = n.kind == Kind::Call && n.kids.size() == 2 && n.kids[0]->kind == Kind::Name &&
                            n.kids[1]->kind == Kind::Number;
        const std::string form = isForm ? n.kids[0]->text : "";
        if (form == "float") {
            w.u8(kFloat);
            w.f32(n.kids[1]->number);
        } else if (form == "register" || (form == "constant" && n.kids[1]->number < 256)) {
            w.u8(form == "register" ? kRegister : kConstant8);
            operand('b', *n.kids[1], &w);
        } else if (form == "constant") {
            w.u8(kConstant16);
            operand('w', *n.kids[1], &w);
        } else {
            fail("Push takes literals, float(x), register(n) and constant(n)");
        }
        return w;
    }

    // --- statements

    void statements(const Node& list, size_t first = 0) {
        for (size_t i = first; i < list.kids.size(); i++) statement(*list.kids[i]);
    }

    void statement(const Node& n) {
        code_.line = n.line;
        // The offset is taken before the statement emits anything. A block is left out because it
        // has no code of its own, and the statements inside it record theirs.
        if (information_ && n.kind != Kind::Block) information_->lines.push_back({code_.here(), n.line});
        switch (n.kind) {
            case Kind::Expression:
                return effect(*n.kids[0]);
            case Kind::Declare:
                return function(*n.kids[0]);
            case Kind::Var:
                return variables(n);
            case Kind::Block:
                return statements(n);
            case Kind::If:
                return choice(n, [this](const Node& branch) { statement(branch); });
            case Kind::While:
            case Kind::DoWhile:
            case Kind::For:
                return loop(n);
            case Kind::ForIn:
                return forIn(n);
            case Kind::Switch:
                return switchCase(n);
            case Kind::Break:
            case Kind::Continue:
                return leave(n.kind == Kind::Break);
            case Kind::Return:
                return returnValue(n);
            case Kind::Throw:
                value(*n.kids[0]);
                return code_.emit(Op::Throw);
            case Kind::Try:
                return tryCatch(n);
            case Kind::With: {
                value(*n.kids[0]);
                // The length of the body is unknown yet, so two zero bytes hold its place. They
                // end the record, directly in front of `start`, which is why they are filled in at
                // start - 2.
                code_.record(Op::With, {0, 0});
                const size_t start = code_.here();
                statement(*n.kids[1]);
                return code_.setLength(start - 2, start, "this with block");
            }
            default:
                fail("this is no statement");
        }
    }

    void variables(const Node& n) {
        for (size_t i = 0; i < n.names.size(); i++) {
            const int r = registerOf(n.names[i]);
            const Node* first = n.kids[i].get();
            // A declaration without a value emits nothing for a register variable, so "var x;"
            // inside a loop leaves what x held from the turn before.
            if (r >= 0 && !first) continue;
            // DefineLocal expects the name below the value, so it goes first; DefineLocal2 takes
            // the name alone.
            if (r < 0) code_.pushString(n.names[i]);
            if (first) value(*first);
            if (r >= 0) {
                code_.storeRegister(r);
                code_.emit(Op::Pop);
            } else {
                code_.emit(first ? Op::DefineLocal : Op::DefineLocal2);
            }
        }
    }

    // while, do and for: a condition? at the top or at the end, and a step? before the next turn.
    void loop(const Node& n) {
        // A for has the kids start, condition, step and body, and the first three may be null;
        // while and do have condition and body. For "for (;;)" no exit jump is made, so `out`
        // stays empty and just a break or return ends the loop.
        const bool isFor = n.kind == Kind::For;
        const Node* condition = n.kids[isFor ? 1 : 0].get();
        if (isFor && n.kids[0]) statement(*n.kids[0]);
        const size_t top = code_.here();
        std::vector<size_t> out;
        if (condition && n.kind != Kind::DoWhile) {
            value(*condition);
            code_.emit(Op::Not);
            out.push_back(code_.jump(Op::If));
        }
        function_.frames.push_back({Frame::Loop});
        statement(*n.kids[isFor ? 3 : 1]);
        const Frame frame = popFrame();
        // A continue lands behind the body but before the step of a for and the condition of a do,
        // so both still run. In a while it meets the jump back to the top.
        code_.land(frame.continues);
        if (isFor && n.kids[2]) statement(*n.kids[2]);
        if (n.kind == Kind::DoWhile) {
            value(*condition);
            code_.jumpBack(Op::If, top);
        } else {
            code_.jumpBack(Op::Jump, top);
        }
        code_.land(out);
        code_.land(frame.breaks);
    }

    // Takes the frame off before its jumps are landed, so that code following the body no longer
    // counts as inside the loop.
    Frame popFrame() {
        Frame frame = std::move(function_.frames.back());
        function_.frames.pop_back();
        return frame;
    }

    // The names lie on the stack above an undefined end mark.
    void forIn(const Node& n) {
        const Node& target = *n.kids[0];
        if (target.kind != Kind::Var && target.kind != Kind::Name) fail("for-in needs a variable");
        const std::string& variable = target.kind == Kind::Var ? target.names[0] : target.text;
        const int r = registerOf(variable), current = function_.scratch[0];
        value(*n.kids[1]);
        code_.emit(Op::Enumerate2);
        const size_t top = code_.here();
        // The name is saved and then used up by the comparison. Null equals undefined under
        // Equals2, so the end mark ends the loop, and by then it has been removed as well. The
        // register is read again before the body runs, so the body may reuse it.
        code_.storeRegister(current);
        code_.pushNull();
        code_.emit(Op::Equals2);
        const size_t end = code_.jump(Op::If);
        if (r < 0) code_.pushString(variable);
        code_.pushRegister(current);
        if (r >= 0) {
            code_.storeRegister(r);
            code_.emit(Op::Pop);
        } else {
            code_.emit(target.kind == Kind::Var ? Op::DefineLocal : Op::SetVariable);
        }
        function_.frames.push_back({Frame::ForIn});
        statement(*n.kids[2]);
        const Frame frame = popFrame();
        code_.land(frame.continues);
        code_.jumpBack(Op::Jump, top);
        // After a break the remaining names still lie on the stack and must go. The normal exit
        // lands behind this, because its comparison has already removed the end mark; dropping
        // there would eat values that belong to other code.
        if (!frame.breaks.empty()) {
            code_.land(frame.breaks);
            dropNames();
        }
        code_.land(end);
    }

    // Drops the names that a for-in has not reached, and their end mark.
    void dropNames() {
        // Each turn removes one entry by comparing it with null and goes on while they differ.
        // With two names left it takes three turns, the last of which removes the mark.
        const size_t top = code_.here();
        code_.pushNull();
        code_.emit(Op::Equals2);
        code_.emit(Op::Not);
        code_.jumpBack(Op::If, top);
    }

    // The value lies on the stack until a case is found.
    void switchCase(const Node& n) {
        value(*n.kids[0]);
        std::vector<size_t> toStub, toBody;
        size_t defaultCase = 0;  // 0 is the value: no default
        for (size_t i = 1; i < n.kids.size(); i++) {
            if (!n.kids[i]->kids[0]) {
                code_.line = n.kids[i]->line;
                if (defaultCase != 0) fail("a switch has one default");
                defaultCase = i;
                continue;
            }
            code_.emit(Op::PushDuplicate);
            value(*n.kids[i]->kids[0]);
            code_.emit(Op::StrictEquals);
            toStub.push_back(code_.jump(Op::If));
        }
        code_.emit(Op::Pop);
        const size_t toDefault = code_.jump(Op::Jump);
        // A match arrives with the value still on the stack, while a body that runs on from the
        // previous one arrives without it. The stubs drop the value before entering a body, so
        // both ways meet with equal stacks.
        for (size_t from : toStub) {
            code_.land(from);
            code_.emit(Op::Pop);
            toBody.push_back(code_.jump(Op::Jump));
        }
        function_.frames.push_back({Frame::Switch});
        size_t next = 0;
        for (size_t i = 1; i < n.kids.size(); i++) {
            // `next` counts the cases with a test, as toBody has no entry for the default. With
            // case 1, default, case 2, the bodies land toBody[0], toDefault and toBody[1].
            code_.land(i == defaultCase ? toDefault : toBody[next++]);
            statements(*n.kids[i], 1);
        }
        if (defaultCase == 0) code_.land(toDefault);
        code_.land(popFrame().breaks);
    }

    void leave(bool isBreak) {
        // Searches from the innermost frame outwards. A switch catches a break but lets a continue
        // pass to the loop around it. A loop inside a try with finally is found before the Finally
        // frame, so jumps that stay within the try are allowed.
        for (size_t i = function_.frames.size(); i-- > 0;) {
            Frame& frame = function_.frames[i];
            if (frame.kind == Frame::Finally)
                fail("break and continue cannot leave a try that has a finally");
            if (frame.kind == Frame::Switch && !isBreak) continue;
            (isBreak ? frame.breaks : frame.continues).push_back(code_.jump(Op::Jump));
            return;
        }
        fail(isBreak ? "break outside of a loop or switch" : "continue outside of a loop");
    }

    // Names of the loops around must not stay below the result: the caller would find them.
    void returnValue(const Node& n) {
        n.kids[0] ? value(*n.kids[0]) : code_.pushUndefined();
        const auto& frames = function_.frames;
        const auto open = std::count_if(frames.begin(), frames.end(),
                                        [](const Frame& f) { return f.kind == Frame::ForIn; });
        if (open > 0) {
            // The result lies on top of the names, so it waits in a register while each open
            // for-in is cleared down to its mark. dropNames() makes no call and uses no register,
            // so the result survives.
            code_.storeRegister(function_.scratch[0]);
            code_.emit(Op::Pop);
            for (int i = 0; i < open; i++) dropNames();
            code_.pushRegister(function_.scratch[0]);
        }
        code_.emit(Op::Return);
    }

    // The kids are the body, the finally block or null, and optionally the catch, whose text names
    // its variable. The operands are a flag byte, three 16-bit lengths for try, catch and finally,
    // and then the variable as a register number or a name.
    void tryCatch(const Node& n) {
        const Node *caught = n.kids.size() > 2 ? n.kids[2].get() : nullptr, *finally = n.kids[1].get();
        const int r = caught ? registerOf(caught->text) : -1;
        Writer operands;
        // Bit 1 says that there is a catch, 2 a finally, and 4 that the caught value goes into a
        // register instead of a named variable.
        operands.u8((caught ? 1 : 0) | (finally ? 2 : 0) | (r >= 0 ? 4 : 0));
        for (int i = 0; i < 3; i++) operands.u16(0);
        r >= 0 ? operands.u8(uint32_t(r)) : operands.text(caught ? caught->text : "");
        code_.record(Op::Try, operands.bytes);
        size_t start = code_.here();
        // Finds the first length, one byte past the flags. With a register the operands take 8
        // bytes: if the body starts at 100 they start at 92, and the lengths lie at 93, 95 and 97.
        const size_t lengths = start - operands.bytes.size() + 1;
        if (finally) function_.frames.push_back({Frame::Finally});
        statement(*n.kids[0]);
        if (caught) {
            // The jump past the catch block is emitted before the length is set, so it counts as
            // part of the try block and runs when nothing was thrown.
            const size_t over = code_.jump(Op::Jump);
            code_.setLength(lengths, start, "this try block");
            start = code_.here();
            statement(*caught->kids[0]);
            code_.setLength(lengths + 2, start, "this catch block");
            code_.land(over);
        } else {
            code_.setLength(lengths, start, "this try block");
        }
        if (!finally) return;
        start = code_.here();
        statement(*finally);
        code_.setLength(lengths + 4, start, "this finally block");
        // The frame stays open until here, so a break or continue may not leave the catch or the
        // finally block either.
        function_.frames.pop_back();
    }

    // --- functions

    // Defines a function; one without a name stays on the stack. Its variables live in registers unless the
    // code inside must find them by name.
    void function(const Node& n) {
        // A nested function starts with fresh registers and no frames, so a break inside it cannot
        // reach a loop around it. The outer state returns at the end.
        Function outer = std::exchange(function_, {});
        bool hasRegisters = version_ >= 6;
        visitBody(n, [&](const Node& inner) {
            // A nested function looks up outer variables by name, and inside a with block a name
            // may mean a member of the object. Registers are invisible to such lookups, so one of
            // either makes all variables of this function named ones.
            if (inner.kind == Kind::With || (inner.kind == Kind::Function && &inner != &n))
                hasRegisters = false;
        });
        const int flags = hasRegisters ? assignRegisters(n) : 0;

        Writer header;
        header.text(n.text);
        header.u16(uint32_t(n.names.size()));
        if (hasRegisters) {
            // The count is one more than the highest register in use, which is the second scratch
            // register.
            header.u8(uint32_t(function_.scratch[1] + 1));
            header.u16(uint32_t(flags));
        }
        for (const std::string& parameter : n.names) {
            if (hasRegisters) header.u8(uint32_t(registerOf(parameter)));
            header.text(parameter);
        }
        // Holds the place of the body's length, filled in at start - 2 when the body is done.
        // Since it ends the header, `start` must be taken directly after the record.
        header.u16(0);
        code_.record(hasRegisters ? Op::DefineFunction2 : Op::DefineFunction, header.bytes);
        const size_t start = code_.here();
        if (information_ && hasRegisters) information_->functions.push_back({start, function_.registers});
        statements(n);
        // The body has moved the line on; a complaint about the function's length should point to
        // where it begins.
        code_.line = n.line;
        code_.setLength(start - 2, start, "this function");
        function_ = std::move(outer);
    }

    // Gives the variables of a function registers and returns its flags.
    int assignRegisters(const Node& n) {
        // Parameters come first, then variables of var and catch. Names that are used but not
        // declared here get no register, unless they are among the preloads.
        std::vector<std::string> locals = n.names, used;
        visitBody(n, [&](const Node& inner) {
            if (inner.kind == Kind::Var) locals.insert(locals.end(), inner.names.begin(), inner.names.end());
            if (inner.kind == Kind::Catch) locals.push_back(inner.text);
            if (inner.kind == Kind::Name) used.push_back(inner.text);
        });
        int next = 1, flags = 0;
        bool certain = true;  // the next preload surely comes into the next register
        // A function of a and b that uses just "this" gets the flags 0x1 | 0x8 | 0x20 = 0x29,
        // "this" in register 1, a and b in 2 and 3, and scratch register 4. A local of the same
        // name hides a preload, which then counts as unused.
        for (const Preload& p : kPreloads) {
            const bool isUsed = std::find(used.begin(), used.end(), p.name) != used.end() &&
                                std::find(locals.begin(), locals.end(), p.name) == locals.end();
            if (!isUsed) {
                // Once a preload may be absent, later ones that are used get neither flag nor
                // register, since their number would depend on the call. They are read by name
                // instead.
                flags |= p.suppress;
            } else if (certain) {
                flags |= p.preload;
                function_.registers.emplace(p.name, next++);
                certain = p.always;
            }
        }
        // A name declared twice keeps its first register, as emplace() then inserts nothing and
        // `next` stays.
        for (const std::string& local : locals)
            if (function_.registers.emplace(local, next).second) next++;
        // Leaves `next` at 254 or less, so that the count in the header, which includes the second
        // scratch register, fits in a byte.
        if (next >= kMaxRegisters) fail("this function has more than 250 variables");
        function_.scratch[1] = next;
        return flags;
    }

    // Decides whether functions may have registers: from 6 on they can be written as
    // DefineFunction2.
    const int version_;
    // Belongs to the caller. Its offsets are final only after compile() has added the size of the
    // pool.
    ListInformation* const information_;  // null: nobody wants it
    ActionWriter code_;
    Function function_;
};

}  // namespace

// Makes a new Compiler for each script, so no state carries over from one to the next.
// `information` may be null; otherwise it receives the offsets of statements and of functions that
// have registers.
Bytes compileActions(const Node& script, int version, ListInformation* information) {
    return Compiler(version, information).compile(script);
}

}  // namespace odc
