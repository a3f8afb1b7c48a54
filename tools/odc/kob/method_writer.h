// Writes one method: its signature and its code.
//
// The verifier walks code once and wants equal types wherever paths meet. So every register keeps one type
// from the method's entry to its end: each store converts, and a register that is not "*" gets a first value
// at the entry. Statements leave the stack empty. Scope objects also live in registers, since a handler
// starts without scopes.
//
// Two kinds of type are in play. What the functions that write a value answer is *certain*: the verifier sees
// the same, and a conversion can be left out. What `expectedType` answers follows from declarations; it only
// chooses among instructions that convert by themselves.
#pragma once

#include <utility>

#include "odc/kob/assembler.h"
#include "odc/kob/program.h"
#include "odc/kob/tree.h"

namespace odc::kob {

class MethodWriter {
  public:
    // Each answers the method's index.
    static uint32_t method(Program* program, const Definition& definition);
    static uint32_t constructor(Program* program, const Class& owner);
    static uint32_t classInitializer(Program* program, const Class& owner);
    static uint32_t scriptInitializer(Program* program, const Script& script);

  private:
    using Kind = NodeKind;
    using Label = Assembler::Label;

    // In a register, or in a slot of the object that the register holds.
    struct Variable {
        Type type;
        uint32_t reg = 0;
        uint32_t slot = 0;  // from 1
    };

    struct Register {
        Type type;
        bool needsStart = true;
        bool isUsed = false;  // by the code so far
        bool isFree = false;  // a temporary one that may be taken again
    };

    // A break, continue or return on its way out.
    struct Exit {
        size_t depth;                // the count of enclosures that stay
        std::optional<Label> label;  // none: a return
        bool hasValue = false;
    };

    // What stands around the statement being written.
    struct Enclosure {
        enum Kind { kLabeled, kSwitch, kLoop, kWith, kTry, kCatch, kFinally };

        Kind kind;
        std::string name = {};      // the label, or the caught value
        Label end = {}, next = {};  // of break and continue; `end` of a finally is its block
        Variable variable =
            {};                 // the caught value; the object of a with; what a finally will return or throw
        uint32_t selector = 0;  // the register that tells a finally how to go on
        std::vector<Exit> exits = {};
        std::vector<std::pair<Label, Exit>> detours = {};  // exits that go on behind the try block
        bool labelsLoop = false;

        bool hasScope() const { return kind == kWith || (kind == kCatch && variable.slot != 0); }
    };

    // What a name that stands alone means. Neither field is set when a `with` may hide it.
    struct Meaning {
        std::optional<Variable> variable = {};
        bool isOuter = false;  // the variable belongs to a function around this one
        const Definition* definition = nullptr;
        bool isUncertain = false;
    };

    // Something that can be read and written.
    struct Reference {
        std::optional<Variable> variable = {};
        const Node* object = nullptr;  // null: the scopes
        Multiname name = {};
        const Node *lateNamespace = nullptr, *lateName = nullptr;
        Type type = {};  // expected

        bool isSuper() const { return object && isPlainName(*object, "super"); }
    };

    enum class Use { kValue, kEffect };
    using Producer = std::function<Type(const Type& wanted)>;  // writes a value

    MethodWriter(Program* program, const Scope& scope, const MethodWriter* outer = nullptr);

    // --- method_writer.cpp
    uint32_t function(const Node& function, const Attributes& attributes,
                      const std::function<void()>& opening);
    void sign(const Node& function);
    void declareVariables(const Node& function);
    void declareVariable(const std::string& name, const Type& type);
    void enterReceiver();
    void enterActivation();
    void describeRegisters(int line);
    void markFile();
    void markLine(int line);
    void startSlot(const Definition& definition);
    void createClass(const Class& defined);
    void createFunctions(const Script& script);
    void inUnit(const Scope& scope, const std::function<void()>& work);
    Bytes startRegisters();
    uint32_t finish(const Metadata* raw = nullptr);
    void pushFunction(const Node& function, const Attributes& attributes);
    uint32_t addFunction(const Node& function, const Attributes& attributes);

    uint32_t newRegister(const Type& type, bool needsStart = true);
    uint32_t takeTemporary(const Type& type);
    void release(uint32_t temporary) { registers_[temporary].isFree = true; }
    uint32_t saveInTemporary(const Type& certain, const Type& expected);
    uint32_t copyToTemporary(const Type& certain, const Type& expected);
    Type takeBack(uint32_t temporary);

    // --- statements.cpp
    void statements(const Node& block, size_t first = 0);
    void statement(const Node& node);
    void variables(const Node& node);
    void ifElse(const Node& node);
    void loop(const Node* condition, const Node& body, const Node* step, bool testsFirst);
    void loopAround(const Node& body, Label next, const std::function<void()>& closing);
    void forIn(const Node& node);
    void labeled(const Node& node);
    void switchCase(const Node& node);
    bool jumpByTable(const Node& node, const std::vector<Label>& labels, Label otherwise);
    void jumpByComparing(const Node& node, const std::vector<Label>& labels, Label otherwise);
    void breakOrContinue(const Node& node);
    void returnValue(const Node& node);
    void withObject(const std::function<void()>& inside);

    // --- handlers.cpp
    void tryCatch(const Node& node);
    void tryFinally(const Node& node);
    void catchClause(const Node& clause, uint32_t from, uint32_t to);
    void beginHandler(uint32_t from, uint32_t to, uint32_t type, uint32_t variable);
    void select(const Enclosure& finally, size_t way);
    void leave(const Exit& exit);
    bool killsScope(const Exit& exit, size_t from) const;
    void leaveScope(const Enclosure& enclosure);

    // --- expressions.cpp. `wanted` is what the value will be converted to; it need not be that yet.
    Type value(const Node& node, const Type& wanted = {});
    void valueAs(const Node& node, const Type& type) { convert(value(node, type), type); }
    void effect(const Node& node);
    void convert(const Type& certain, const Type& to);
    Type number(double value, const Type& wanted = {});
    Type literal(const std::string& word);
    Type object(const Node& node);
    Type vector(const Node& node);
    Type functionValue(const Node& node);
    void classValue(const Node* type);
    Type call(const Node& node, Use use);
    Type construct(const Node& node);
    uint32_t arguments(const Node& call, const Definition* callee);
    Type filter(const Node& node);

    // --- operators.cpp
    Type unary(const Node& node, const Type& wanted);
    Type binary(const Node& node, const Type& wanted);
    Type operate(const Node& node, const Type& wanted, const Producer& left);
    Type logical(const Node& node, const Producer& left);
    Type conditional(const Node& node, const Type& wanted);
    void branchIf(bool holds, const Node& condition, Label to);
    bool isExactOnInts(const Node& operation);
    bool staysWhole(const Node& node);
    Type expectedType(const Node& node);
    Type expectedResult(const Node& operation);
    Type expectedCallType(const Node& node);

    // --- references.cpp
    Meaning meaningOf(const std::string& name) const;
    const Definition* definitionOf(const Node& node);
    std::optional<std::string> packageOf(const Node& node) const;
    Type expectedPropertyType(const Node& node);
    Reference reference(const Node& node);
    Multiname propertyName(const Node& node, Reference* reference);
    void pushHolder(const Reference& reference, Op find);
    void pushNameParts(const Reference& reference, std::vector<uint32_t>* copies = nullptr);
    Type load(const Reference& reference);
    void store(const Reference& reference);
    Type read(const Node& node);
    Type assign(const Reference& target, Use use, const Producer& produce);
    Type assignment(const Node& node, Use use);
    void modify(const Reference& target, const std::function<Type(const Type& loaded)>& change);
    Type step(const Node& node, Use use);
    Type remove(const Node& node);

    // --- intrinsics.cpp
    Type intrinsic(const Node& node, Use use);
    void instruction(const Node& node, Op op, std::string_view operands);
    Multiname operand(const Node& node, char form);
    Label namedLabel(const Node& name);
    void checkNamedLabels();

    Program& program_;
    Pool& pool_;
    Scope scope_;
    const MethodWriter* const outer_;
    Assembler code_;
    Signature signature_;
    Type result_, receiver_;
    Body body_;

    std::vector<Register> registers_;
    std::map<std::string, Variable> variables_;
    Names captured_;
    std::vector<std::pair<uint32_t, std::string>> parameters_;  // as they arrive: register, name
    std::vector<uint32_t> entryScopes_;  // the registers of the receiver and the activation
    uint32_t activation_ = 0;
    bool variablesAreVisible_ = false;
    bool isRaw_ = false;

    std::vector<Enclosure> enclosures_;
    int branching_ = 0;  // the count of statements around this one that may skip or repeat it
    std::map<std::string, std::pair<Label, int>> namedLabels_;  // with the line of the first use
    int line_ = 0;                                              // the last one that the code names
};

}  // namespace odc::kob
