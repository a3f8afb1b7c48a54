// The frame of a method: signature, variables, registers, and the code of initializers.
#include "odc/kob/method_writer.h"

#include <algorithm>
#include <cmath>

namespace odc::kob {
namespace {

// Only a call whose callee is the plain name counts. A method called through super has another
// node as its callee and does not replace the call of the base constructor.
bool callsSuper(const Node& constructor) {
    bool found = false;
    visitBelow(constructor, [&found](const Node& node) {
        found |= node.kind == NodeKind::Call && isPlainName(*node.kids[0], "super");
    });
    return found;
}

// A rest parameter or a parameter with this very name takes the place of the arguments object, and
// then none is asked for.
bool usesArguments(const Node& function) {
    bool found = false;
    visitBelow(function, [&found](const Node& node) { found |= isPlainName(node, "arguments"); });
    return found && !function.hasRest && !std::ranges::count(function.names, "arguments");
}

// What the program has taken out of the statements of a class or script.
bool isDefinition(const Node& node) {
    using enum NodeKind;
    return node.kind == Declare || node.kind == Class || node.kind == Interface || node.kind == Namespace ||
           node.kind == Package;
}

}  // namespace

MethodWriter::MethodWriter(Program* program, const Scope& scope, const MethodWriter* outer)
    : program_(*program), pool_(program->pool), scope_(scope), outer_(outer) {
    // The receiver must be the first register made, as it is register 0 throughout. Parameters
    // follow from 1, which leaves 0 free to mean "no register" for a variable.
    newRegister({}, false);  // the receiver
}

uint32_t MethodWriter::method(Program* program, const Definition& definition) {
    MethodWriter writer(program, *definition.scope);
    const Class* const owner = definition.scope->owner;
    if (owner && !definition.attributes().isStatic) writer.receiver_ = program->typeOf(*owner);
    writer.result_ = definition.type;
    return writer.function(*definition.value, definition.attributes(), [&] { writer.enterReceiver(); });
}

uint32_t MethodWriter::constructor(Program* program, const Class& owner) {
    MethodWriter writer(program, owner.scope);
    writer.receiver_ = program->typeOf(owner);
    const NodePtr plain = makeNode(Kind::Function, owner.node().line);
    // A class without a constructor gets an empty one. For an interface it has no body, because
    // function() rejects a body there.
    plain->hasBody = !owner.isInterface();
    const Node& function = owner.constructor ? *owner.constructor->value : *plain;
    const Attributes attributes = owner.constructor ? owner.constructor->attributes() : Attributes();

    std::vector<const Definition*> started;
    // Collects the instance slots whose start value cannot stand in the trait and has to be
    // computed by code.
    for (const Definition* member : owner.members)
        if (member->isSlot() && !member->attributes().isStatic && !program->startValue(*member))
            started.push_back(member);
    // A native constructor has no code in the file, so there is nowhere to compute these values.
    if (attributes.isNative && !started.empty())
        throw Error(started[0]->node->line, "beside a native constructor a start value must be a constant");

    // The slots are filled before the base constructor runs, so methods it calls already find them
    // set. The call of the base is added only if there is a base and the constructor does not
    // contain one itself.
    return writer.function(function, attributes, [&] {
        writer.enterReceiver();
        for (const Definition* slot : started) writer.startSlot(*slot);
        if (owner.base.kind == Type::kAny || callsSuper(function)) return;
        writer.code_.getLocal(0);
        writer.code_.emit(Op::kConstructSuper, 0);
    });
}

uint32_t MethodWriter::classInitializer(Program* program, const Class& owner) {
    MethodWriter writer(program, owner.scope);
    writer.markFile();
    writer.enterReceiver();
    writer.captured_ = capturedNames(owner.node());
    // A var directly in the class is a property and gets no register. Those nested in other
    // statements, such as in a loop, are variables of the initializer.
    for (const NodePtr& statement : owner.node().kids)
        if (statement->kind != Kind::Var && !isDefinition(*statement)) writer.declareVariables(*statement);
    writer.enterActivation();
    for (const NodePtr& statement : owner.node().kids) {
        // Instance variables are skipped here because constructor() or their traits start them;
        // static ones run as ordinary statements, in source order.
        const bool isOfInstances = statement->kind == Kind::Var && !statement->attributes.isStatic;
        if (!isOfInstances && !isDefinition(*statement)) writer.statement(*statement);
    }
    return writer.finish();
}

// Functions, classes, statements; but the core library cannot make a function before it has its classes.
uint32_t MethodWriter::scriptInitializer(Program* program, const Script& script) {
    // A script made of definitions alone has no parts, so the scope comes from its first
    // definition. One of the two lists must have an entry.
    MethodWriter writer(program, script.parts.empty() ? *script.definitions[0]->scope : *script.parts[0]);
    const bool isCore = program->options.kind == Options::kCoreLibrary;
    writer.markFile();
    writer.enterReceiver();
    if (!isCore) writer.createFunctions(script);
    // The order is that of the program's class list, not of the script. createClass() fetches the
    // bases by name at run time, so a base must have been created before the classes derived from
    // it.
    for (const Class* defined : program->classes)
        if (std::ranges::count(script.definitions, defined->definition))
            writer.inUnit(*defined->definition->scope, [&] { writer.createClass(*defined); });
    if (isCore) writer.createFunctions(script);
    for (const Scope* part : script.parts) {
        writer.inUnit(*part, [&] {
            for (const NodePtr& statement : part->unit->block->kids)
                if (!isDefinition(*statement)) writer.statement(*statement);
        });
    }
    return writer.finish();
}

// scope_ is not put back afterwards: code that follows goes on in the scope of the last unit.
void MethodWriter::inUnit(const Scope& scope, const std::function<void()>& work) {
    scope_ = scope;
    inFile(*scope.unit->file, work);
}

void MethodWriter::createFunctions(const Script& script) {
    for (const Definition* definition : script.definitions) {
        if (definition->kind != Definition::kFunctionValue) continue;
        inUnit(*definition->scope, [&] {
            // Register 0, here the object that holds the script's definitions, lies below the
            // function as the target of the property.
            code_.getLocal(0);
            pushFunction(*definition->value, definition->attributes());
            code_.emit(Op::kSetProperty, program_.nameOf(*definition));
        });
    }
}

// The bases are scopes of the class, so that it sees their statics.
void MethodWriter::createClass(const Class& defined) {
    // Walks up from the class and puts each base in front, so the list runs from the root down.
    // For C over B over A, where A has no base, it is A, B.
    std::vector<uint32_t> bases;
    for (const Class* c = &defined; c && c->base.kind != Type::kAny; c = c->base.known)
        bases.insert(bases.begin(), program_.nameOf(c->base));
    code_.getLocal(0);
    for (uint32_t base : bases) {
        code_.emit(Op::kGetLex, base);
        // The direct base is needed twice, once as a scope and once as the value that kNewClass
        // takes from the stack. With no base, null takes that place.
        if (base == bases.back()) code_.emit(Op::kDup);
        code_.emit(Op::kPushScope);
    }
    if (bases.empty()) code_.emit(Op::kPushNull);
    code_.emit(Op::kNewClass, defined.index);
    // Undoes exactly the scopes pushed above. What remains on the stack is the receiver from the
    // start and the new class, which kInitProperty uses up.
    for (size_t i = 0; i < bases.size(); i++) code_.emit(Op::kPopScope);
    code_.emit(Op::kInitProperty, program_.nameOf(*defined.definition));
}

void MethodWriter::startSlot(const Definition& definition) {
    markLine(definition.node->line);
    code_.getLocal(0);
    value(*definition.value, definition.type);
    code_.emit(Op::kInitProperty, program_.nameOf(definition));
}

// The inner writer knows this one as its outer writer and is finished first, so an inner function
// gets a lower method index than the one around it. It pushes no receiver scope, hence the empty
// opening.
uint32_t MethodWriter::addFunction(const Node& node, const Attributes& attributes) {
    MethodWriter inner(&program_, scope_, this);
    inner.result_ = program_.typeOf(node.type.get(), scope_);
    return inner.function(node, attributes, [] {});
}

void MethodWriter::pushFunction(const Node& node, const Attributes& attributes) {
    code_.emit(Op::kNewFunction, addFunction(node, attributes));
}

// `opening` writes what comes before the parameters can be seen.
uint32_t MethodWriter::function(const Node& node, const Attributes& attributes,
                                const std::function<void()>& opening) {
    // Must be known before the variables are declared, since it decides which of them get no
    // register.
    captured_ = capturedNames(node);
    sign(node);
    const bool isAbstract = attributes.isNative || (scope_.owner && scope_.owner->isInterface());
    if (node.hasBody == isAbstract)
        throw Error(node.line, node.text + (isAbstract ? " cannot have a body" : " needs a body"));
    if (attributes.isNative) signature_.flags |= Signature::kNative;
    // Without a body the signature is the whole method; no code, registers or handlers are
    // written.
    if (isAbstract) return program_.file.addMethod(signature_);

    const Metadata* const raw = attributes.find("Raw");
    isRaw_ = raw != nullptr;
    // The register must come directly behind those of the parameters, before a variable takes the
    // next one, because the machine puts the object there on entry. It needs no start value for
    // the same reason.
    if (usesArguments(node)) {
        signature_.flags |= Signature::kArguments;
        parameters_.emplace_back(newRegister(program_.coreType("Array"), false), "arguments");
    }
    // Parameters enter first, so a var with the name of a parameter finds it there and shares its
    // register and type.
    for (const auto& [reg, name] : parameters_) variables_[name] = {registers_[reg].type, reg};
    declareVariables(node);
    // A raw method writes its own beginning: it gets no debug marks, and the opening, with its
    // receiver scope, is left out.
    if (!isRaw_) {
        markFile();
        describeRegisters(node.line);
        markLine(node.line);
        opening();
    }
    // Comes after the opening, so the activation lies above the receiver on the scope stack and
    // start values cannot see the parameters.
    enterActivation();
    statements(node);
    return finish(raw);
}

void MethodWriter::sign(const Node& function) {
    signature_.name = function.text;
    signature_.result = program_.nameOf(result_);
    for (size_t i = 0; i < function.names.size(); i++) {
        const bool isRest = function.hasRest && i + 1 == function.names.size();
        const Type type =
            isRest ? program_.coreType("Array") : program_.typeOf(function.types[i].get(), scope_);
        parameters_.emplace_back(newRegister(type, false), function.names[i]);
        // The rest parameter has a register but is not listed in the signature; the flag alone
        // announces it.
        if (isRest) {
            signature_.flags |= Signature::kRest;
            break;
        }
        signature_.parameters.push_back(program_.nameOf(type));
        // Parameters before the first default pass here. After it each one needs its own: in (a, b
        // = 1, c) the parameter c has none, so nothing can be stored and the error is thrown.
        if (!function.immediates[i] && signature_.defaults.empty()) continue;
        const auto given =
            function.immediates[i] ? program_.constantOf(*function.immediates[i], scope_) : std::nullopt;
        const auto stored = given ? program_.store(*given, type) : std::nullopt;
        if (!stored)
            throw Error(function.line, function.names[i] + " needs a constant of its type as default");
        signature_.defaults.push_back(*stored);
    }
}

void MethodWriter::declareVariables(const Node& code) {
    // Variables are declared for the whole code before a statement is written, so one can be used
    // above its var.
    visitBelow(code, [this](const Node& node) {
        if (node.kind == Kind::Declare) declareVariable(node.kids[0]->text, {});
        if (node.kind != Kind::Var) return;
        for (size_t i = 0; i < node.names.size(); i++)
            declareVariable(node.names[i], program_.typeOf(node.types[i].get(), scope_));
    });
}

// A captured one gets its slot when the activation is made.
void MethodWriter::declareVariable(const std::string& name, const Type& type) {
    // The first declaration wins; a repeated one keeps its register and type. A captured variable
    // gets 0 as register until enterActivation() replaces it.
    if (!variables_.contains(name))
        variables_[name] = {type, captured_.contains(name) ? 0 : newRegister(type)};
}

void MethodWriter::enterReceiver() {
    code_.getLocal(0);
    code_.emit(Op::kPushScope);
    // beginHandler() pushes these scopes again from their registers, in this order, so whatever is
    // pushed on entry has to be noted here.
    entryScopes_.push_back(0);
}

void MethodWriter::enterActivation() {
    variablesAreVisible_ = true;
    for (auto& [name, variable] : variables_) {
        if (!captured_.contains(name)) continue;
        // The activation is made at the first captured variable, so a method without any has none.
        if (activation_ == 0) {
            signature_.flags |= Signature::kActivation;
            activation_ = newRegister({}, false);
            code_.emit(Op::kNewActivation);
            code_.emit(Op::kDup);
            code_.setLocal(activation_);
            code_.emit(Op::kPushScope);
            entryScopes_.push_back(activation_);
        }
        const uint32_t ns = *program_.namespaceOf("internal", scope_);
        body_.activation.push_back({pool_.qname(ns, name), TraitKind::kSlot, program_.nameOf(variable.type)});
        // A register other than 0 means a parameter, whose value the machine has left there and
        // which must be copied into the slot. If the parameter in register 2 is the first captured
        // variable, it moves to slot 1 and register 2 is read once more below.
        const uint32_t parameter = std::exchange(variable.reg, activation_);
        // Taken after the trait was added, so slots count from 1. writeTraits() leaves the
        // numbering to the machine, so the order of the traits must match these numbers.
        variable.slot = uint32_t(body_.activation.size());
        if (parameter == 0) continue;
        code_.getLocal(activation_);
        code_.getLocal(parameter);
        code_.emit(Op::kSetSlot, variable.slot);
    }
}

void MethodWriter::markFile() {
    if (program_.options.debug) code_.emit(Op::kDebugFile, pool_.string(scope_.unit->file->name));
}

void MethodWriter::markLine(int line) {
    // A line is marked only when it changes. line_ is set back to 0 at the start of a handler, so
    // the mark is repeated there.
    if (program_.options.debug && !isRaw_ && std::exchange(line_, line) != line)
        code_.emit(Op::kDebugLine, uint32_t(line));
}

void MethodWriter::describeRegisters(int line) {
    if (!program_.options.debug) return;
    for (const auto& [name, variable] : variables_)
        if (variable.reg != 0 && variable.reg <= UINT8_MAX)
            code_.debugRegister(pool_.string(name), variable.reg, uint32_t(line));
}

// The first values of typed registers. They are known last and stand first.
Bytes MethodWriter::startRegisters() {
    // The finished body is set aside so that the usual methods write into an empty assembler; the
    // last line swaps it back and hands out the start code. This must wait until the body is done,
    // because temporaries still add registers.
    Assembler rest = std::exchange(code_, {});
    for (uint32_t r = 0; r < registers_.size(); r++) {
        const Type& type = registers_[r].type;
        // Parameters and the like are already filled, and an untyped register begins as undefined,
        // which is right for it. Whole numbers get 0, other numbers NaN, booleans false and the
        // remaining types null.
        if (!registers_[r].needsStart || type.kind == Type::kAny) continue;
        convert(type.isNumeric() ? number(type.isWhole() ? 0 : NAN, type)
                                 : literal(type.kind == Type::kBoolean ? "false" : "null"),
                type);
        code_.setLocal(r);
    }
    return std::exchange(code_, std::move(rest)).finish();
}

uint32_t MethodWriter::finish(const Metadata* raw) {
    checkNamedLabels();
    if (!raw) code_.emit(Op::kReturnVoid);
    body_.code = startRegisters();
    // Handlers were noted with offsets from the start of the body, and the start code now stands
    // before it. If that takes 4 bytes, a range from 10 to 20 becomes 14 to 24.
    const uint32_t shift = uint32_t(body_.code.size());
    for (Handler& handler : body_.handlers)
        for (uint32_t* offset : {&handler.from, &handler.to, &handler.target}) *offset += shift;
    std::ranges::copy(code_.finish(), std::back_inserter(body_.code));

    // For a raw method its metadata overrules what was counted, key by key. Base 0 lets the text
    // be hexadecimal: "0x10" gives 16.
    const auto setting = [raw](std::string_view key, size_t counted) {
        const std::string given = raw ? raw->value(key) : "";
        return uint32_t(given.empty() ? counted : std::strtoul(given.c_str(), nullptr, 0));
    };
    // The start code is not part of this count. It holds one value at a time, so at least 1 is
    // needed even if the body uses no stack.
    body_.maxStack = setting("stack", std::max(code_.maxDepth(), 1u));
    body_.registers = setting("locals", registers_.size());
    body_.maxScopes = setting("scopes", code_.maxScopes());
    signature_.flags = uint8_t(setting("flags", signature_.flags));
    // The signature goes out last, because flags may be added to it while the statements are
    // written.
    const uint32_t index = program_.file.addMethod(signature_);
    program_.file.addBody(index, body_);
    return index;
}

// needsStart is false for registers that are filled on entry or directly after they are made;
// startRegisters() passes over them.
uint32_t MethodWriter::newRegister(const Type& type, bool needsStart) {
    registers_.push_back({type, needsStart});
    return uint32_t(registers_.size()) - 1;
}

uint32_t MethodWriter::takeTemporary(const Type& type) {
    // A register keeps one type for the whole method, so a free one is reused only for an equal
    // type. It still holds its old value, so the caller must set it first.
    const auto free =
        std::ranges::find_if(registers_, [&](const Register& r) { return r.isFree && r.type == type; });
    if (free == registers_.end()) return newRegister(type);
    free->isFree = false;
    return uint32_t(free - registers_.begin());
}

uint32_t MethodWriter::saveInTemporary(const Type& certain, const Type& expected) {
    // A known type is kept, even if another is expected. Otherwise only a primitive expectation is
    // converted to at once: for an unknown value an expected int gives an int register, while an
    // expected Array leaves it untyped.
    const Type type = certain.kind != Type::kAny ? certain : expected.isPrimitive() ? expected : Type();
    const uint32_t temporary = takeTemporary(type);
    convert(certain, type);
    code_.setLocal(temporary);
    return temporary;
}

uint32_t MethodWriter::copyToTemporary(const Type& certain, const Type& expected) {
    // The original stays on the stack for the caller, and the copy is used up by the store.
    code_.emit(Op::kDup);
    return saveInTemporary(certain, expected);
}

Type MethodWriter::takeBack(uint32_t temporary) {
    code_.getLocal(temporary);
    // The value is on the stack by now, so the register may be handed out again at once.
    release(temporary);
    return registers_[temporary].type;
}

}  // namespace odc::kob
