// Collects the definitions: first all names, then their namespaces, then bases and types, since each step may
// look at what any file declares in the step before.
#include "odc/kob/program.h"

#include <algorithm>

#include "odc/kob/tree.h"
#include "odc/parser.h"
#include "odc/source.h"
#include "vm2/core/core_classes.h"

namespace odc::kob {
namespace {

using Kind = NodeKind;

// Turns parsed source trees into linked definitions: files become units and scripts, their
// declarations become Definitions, and class bodies become Classes with members. The Program
// constructor runs the passes in order: addFile() collects names, assignNamespace() places them,
// resolveBases() and orderClasses() link and number the classes, and resolveTypes() finishes.
// Scopes, classes and definitions point at one another, which works because they are kept in
// deques, where appending moves no element. inFile() adds the name of the file to errors thrown
// inside it.
Definition::Kind functionKind(const Node& declaration, const Scope& scope) {
    if (!declaration.text.empty())
        return declaration.text == "get" ? Definition::kGetter : Definition::kSetter;
    // A function counts as a plain value only outside classes and packages, without an access word
    // and not native. Writing an access word there makes it a method.
    const bool isLoose = !scope.owner && !scope.unit->isPackage() && declaration.attributes.access.empty() &&
                         !declaration.attributes.isNative;
    return isLoose ? Definition::kFunctionValue : Definition::kMethod;
}

void refuseDuplicates(const std::vector<Definition*>& definitions) {
    std::map<std::tuple<std::string, uint32_t, bool>, Definition::Kind> seen;
    for (const Definition* d : definitions) {
        // Static and instance members may share a name, and so may definitions in different
        // namespaces. The namespaces must therefore be assigned before this runs.
        const auto [before, isNew] =
            seen.emplace(std::tuple(d->name, d->ns, d->attributes().isStatic), d->kind);
        // A getter and a setter may share a key in either order. Two getters do not pass, since
        // the larger kind is then not kSetter.
        const bool isPair = std::min(before->second, d->kind) == Definition::kGetter &&
                            std::max(before->second, d->kind) == Definition::kSetter;
        if (isNew || isPair) continue;
        inFile(*d->scope->unit->file, [d] { throw Error(d->node->line, d->name + " is defined twice"); });
    }
}

}  // namespace

void inFile(const SourceFile& file, const std::function<void()>& work) {
    try {
        work();
    } catch (Error& error) {
        // When calls are nested the innermost file wins, since a name that is already set is kept.
        // Errors in the main text stay without a name.
        if (error.file.empty() && !file.isMainText) error.file = file.name;
        throw;
    }
}

static SourceFile parse(const std::string& name, const std::string& text) {
    SourceFile file{name, nullptr};
    std::vector<Expectation> ignored;
    inFile(file, [&] {
        file.tree =
            Parser::parse(readTokens(checkedText(text), Language::kOd3, 1, false, &ignored), Language::kOd3);
    });
    return file;
}

SourceFile SourceFile::read(const std::string& folder, const std::string& name) {
    const auto text = readFile(folder, name);
    if (!text) throw std::runtime_error("cannot read " + name);
    return parse(name, *text);
}

SourceFile SourceFile::read(const std::string& folder, Words* line, std::vector<std::string>* inputs) {
    // The name joins the list before the file is read, so a file that cannot be read is listed as
    // well.
    const std::string& name = inputs->emplace_back(line->name("a file"));
    const auto text = readFile(folder, name);
    if (!text) line->fail("cannot read " + name);
    return parse(name, *text);
}

std::string Class::qualifiedName() const {
    const std::string& package = scope.unit->package();
    return package.empty() ? definition->name : package + ":" + definition->name;
}

Program::Program(std::vector<SourceFile> sources, Options how) : options(how), files(std::move(sources)) {
    for (const SourceFile& source : files) inFile(source, [&] { addFile(source); });

    // A definition may lie in a namespace that another one defines.
    for (bool namespaces : {true, false}) {
        for (Definition& d : definitions_)
            if ((d.kind == Definition::kNamespace) == namespaces)
                inFile(*d.scope->unit->file, [&] { assignNamespace(&d); });
    }
    // Has to wait for the namespaces assigned above, and has to precede resolveBases(), which
    // looks names up in the scopes that are opened here.
    for (Scope& scope : scopes_) {
        for (const NodePtr& statement : scope.unit->block->kids)
            if (statement->kind == Kind::Use) inFile(*scope.unit->file, [&] { use(*statement, &scope); });
    }
    for (Class& defined : declaredClasses_) resolveBases(&defined);
    orderClasses();
    for (Class* defined : classes) {
        Scope& scope = defined->scope;
        // Replaces the list that declareClass() made, which was copied before the use directives
        // of the surrounding scope had taken effect. The class's own namespaces come first, then
        // the static protected ones along the known bases, then those of the surrounding scope.
        scope.open = {defined->privateNamespace, defined->protectedNamespace};
        for (const Class* c = defined; c; c = c->base.known)
            scope.open.push_back(c->staticProtectedNamespace);
        std::ranges::copy(defined->definition->scope->open, std::back_inserter(scope.open));
        for (const NodePtr& statement : defined->node().kids)
            if (statement->kind == Kind::Use) inFile(*scope.unit->file, [&] { use(*statement, &scope); });
        refuseDuplicates(defined->members);
    }
    for (const Script& script : scripts) refuseDuplicates(script.definitions);
    // Comes last, since types are looked up in scopes whose open namespaces are complete only now.
    for (Definition& d : definitions_) resolveTypes(&d);
}

void Program::addFile(const SourceFile& source) {
    const uint32_t fileNamespace = pool.newPrivateNamespace("");
    const auto nextScript = [this] {
        return options.kind == Options::kCoreLibrary && !scripts.empty() ? &scripts[0]
                                                                         : &scripts.emplace_back();
    };
    // Null for the main text, where each unit asks for a script of its own. Packages are added
    // first, so the code outside them asks for its script after theirs.
    Script* const shared = source.isMainText ? nullptr : nextScript();
    for (const NodePtr& statement : source.tree->kids)
        if (statement->kind == Kind::Package)
            addUnit(source, statement.get(), fileNamespace, shared ? shared : nextScript());
    addUnit(source, source.tree.get(), fileNamespace, shared ? shared : nextScript());
}

void Program::addUnit(const SourceFile& source, Node* block, uint32_t fileNamespace, Script* script) {
    Unit& unit = units_.emplace_back(Unit{&source, block, fileNamespace});
    Scope& scope = scopes_.emplace_back(Scope{&unit, nullptr, {}});
    scope.open = {fileNamespace, internalNamespace(unit), pool.package(""),
                  pool.nameSpace(ConstantKind::kNamespace, ork2::kCoreNamespaceUri)};
    // A package sees its own members as if it imported them: a.b adds a.b.* to its imports.
    if (!unit.package().empty()) unit.imports.push_back(unit.package() + ".*");
    script->parts.push_back(&scope);

    for (NodePtr& declaration : liftVariables(block, Constants::kStay))
        block->kids.push_back(std::move(declaration));
    // Several units may share the script, and the classes of earlier ones have been declared
    // already, so the loop below starts here.
    const size_t first = script->definitions.size();
    for (const NodePtr& statement : block->kids) declare(*statement, scope, &script->definitions);
    visitBelow(*block, [&](const Node& node) {
        if (node.kind == Kind::Import) unit.imports.push_back(node.text);
    });
    for (size_t i = first; i < script->definitions.size(); i++) {
        Definition* const definition = script->definitions[i];
        globals_.emplace(definition->name, definition);
        if (definition->kind == Definition::kClass) declareClass(definition);
    }
    if (options.kind == Options::kLibrary) separateLaterClasses(script);
}

// A class that older movies do not have gets a script of its own: the one of its file could not store it.
void Program::separateLaterClasses(Script* script) {
    // Adding to `scripts` leaves the script being filtered in place, as appending to a deque moves
    // no element. The test reads `defined`, so declareClass() has to run before.
    std::erase_if(script->definitions, [this](Definition* definition) {
        const bool isLater = definition->defined && definition->attributes().find("Version");
        if (isLater) scripts.push_back({{}, {definition}});
        return isLater;
    });
}

void Program::declare(Node& statement, const Scope& scope, std::vector<Definition*>* into) {
    const auto add = [&](Definition::Kind kind, const std::string& name, const Node* type,
                         const Node* value) {
        into->push_back(&definitions_.emplace_back(Definition{kind, name, &statement, &scope, type, value}));
    };
    if (statement.kind == Kind::Var) {
        // names, types and kids run in parallel: var a = 1, b gives two definitions, of which the
        // second has no value.
        for (size_t i = 0; i < statement.names.size(); i++) {
            add(statement.text == "const" ? Definition::kConstant : Definition::kVariable, statement.names[i],
                statement.types[i].get(), statement.kids[i].get());
            // Keyed by the address of the value's node, so that slotStartedBy() can find the slot
            // later from the expression alone.
            if (statement.kids[i]) slotsByValue_[statement.kids[i].get()] = into->back();
        }
    } else if (statement.kind == Kind::Declare) {
        const Node& function = *statement.kids[0];
        add(functionKind(statement, scope), function.text, function.type.get(), &function);
    } else if (statement.kind == Kind::Namespace) {
        add(Definition::kNamespace, statement.text, nullptr, nullptr);
    } else if (statement.kind == Kind::Class || statement.kind == Kind::Interface) {
        add(Definition::kClass, statement.text, nullptr, nullptr);
    }
}

void Program::declareClass(Definition* definition) {
    Class& defined = declaredClasses_.emplace_back(Class{definition});
    definition->defined = &defined;
    // The scope must be filled before the namespaces are made, because qualifiedName() reads the
    // package through it.
    defined.scope = *definition->scope;
    defined.scope.owner = &defined;
    defined.privateNamespace = pool.newPrivateNamespace(defined.qualifiedName());
    defined.protectedNamespace = pool.nameSpace(ConstantKind::kProtectedNamespace, defined.qualifiedName());
    defined.staticProtectedNamespace =
        pool.nameSpace(ConstantKind::kStaticProtectedNamespace, defined.qualifiedName());
    defined.scope.open.push_back(defined.privateNamespace);

    for (const NodePtr& statement : defined.node().kids) {
        // A namespace in a class belongs to the class and not to its instances, whether or not
        // static is written.
        if (statement->kind == Kind::Namespace) statement->attributes.isStatic = true;
        if (statement->kind == Kind::Import) defined.scope.unit->imports.push_back(statement->text);
        declare(*statement, defined.scope, &defined.members);
    }
    const auto constructor = std::ranges::find_if(defined.members, [definition](const Definition* member) {
        return member->kind == Definition::kMethod && member->name == definition->name &&
               !member->attributes().isStatic;
    });
    if (constructor == defined.members.end()) return;
    defined.constructor = *constructor;
    // Once taken out, the constructor is reached through its own field, and refuseDuplicates()
    // does not see it among the members.
    defined.members.erase(constructor);
}

void Program::assignNamespace(Definition* definition) {
    const Scope& scope = *definition->scope;
    std::string access = definition->attributes().access;
    if (access.empty() && scope.owner && scope.owner->isInterface()) {
        // Movies call a library's interfaces by the names that most compilers give to members of interfaces.
        if (options.kind >= Options::kLibrary) {
            definition->ns = pool.nameSpace(ConstantKind::kNamespace, scope.owner->qualifiedName());
            return;
        }
        access = "public";
    }
    if (!scope.owner && !scope.unit->isPackage()) {
        // Outside packages, a name without an access word, or with internal, counts as private. A
        // class of the main text without an access word is public instead.
        if (access.empty() && definition->kind == Definition::kClass && scope.unit->file->isMainText)
            access = "public";
        if (access.empty() || access == "internal") access = "private";
    }
    if (access == "public" && !scope.owner) {
        definition->ns = pool.package(scope.unit->package());
    } else if (access == "protected" && scope.owner && definition->attributes().isStatic) {
        definition->ns = scope.owner->staticProtectedNamespace;
    } else if (const auto ns = namespaceOf(access.empty() ? "internal" : access, scope)) {
        definition->ns = *ns;
    } else {
        throw Error(definition->node->line, "no namespace is called " + access + " here");
    }
}

void Program::resolveBases(Class* defined) {
    const Scope& around = *defined->definition->scope;
    // The core library's own Object must not derive from itself, so it keeps an empty base, as an
    // interface that names none does.
    const bool isRoot = options.kind == Options::kCoreLibrary && defined->qualifiedName() == "Object";
    if (defined->node().type) {
        defined->base = typeOf(defined->node().type.get(), around);
    } else if (!defined->isInterface() && !isRoot) {
        defined->base = coreType("Object");
    }
    for (const NodePtr& type : defined->node().types)
        defined->interfaces.push_back(typeOf(type.get(), around));
}

void Program::resolveTypes(Definition* definition) {
    definition->type = definition->kind == Definition::kSetter ? Type{Type::kVoid}
                       : definition->kind == Definition::kNamespace
                           ? coreType("Namespace")
                           : typeOf(definition->typeNode, *definition->scope);
    // Relies on the order of Definition::Kind, in which the kinds that have a Function as their
    // value start at kFunctionValue.
    if (definition->kind < Definition::kFunctionValue) return;
    const Node& function = *definition->value;
    // hasRest counts as 1: for f(a, b, ...rest) there are three names, and two parameters are
    // recorded.
    for (size_t i = 0; i < function.names.size() - function.hasRest; i++)
        definition->parameters.push_back(typeOf(function.types[i].get(), *definition->scope));
}

void Program::orderClasses() {
    if (options.kind == Options::kCoreLibrary) {
        // The core classes take their indices from the table, whatever the order of the sources.
        // They go in before appendClass() is called, which then skips them.
        for (const CoreClassName& wanted : kCoreClassNames) {
            const auto found = std::ranges::find_if(declaredClasses_, [&](const Class& c) {
                return c.definition->name == wanted.name && c.scope.unit->package() == wanted.package;
            });
            if (found == declaredClasses_.end())
                throw std::runtime_error("the core library lacks the class " + std::string(wanted.name));
            found->index = uint32_t(classes.size());
            classes.push_back(&*found);
        }
    }
    for (Class& defined : declaredClasses_)
        inFile(*defined.scope.unit->file, [&] { appendClass(&defined, {}); });
}

// The parser of the machine resolves bases and interfaces at once, so they go first.
void Program::appendClass(Class* defined, std::vector<const Class*> waiting) {
    if (std::ranges::count(classes, defined)) return;
    // `waiting` is copied for each call, so it holds just the chain that led here. With A derived
    // from B and B from A, the chain is A, B when A comes up again.
    if (std::ranges::count(waiting, defined))
        throw Error(defined->node().line, defined->definition->name + " is derived from itself");
    waiting.push_back(defined);
    // A base without `known` sets no order here. The way through the definition gives a Class that
    // may be changed, as `known` is const.
    if (defined->base.known) appendClass(defined->base.known->definition->defined, waiting);
    for (const Type& interface : defined->interfaces)
        if (interface.known) appendClass(interface.known->definition->defined, waiting);
    // The index is the position in `classes`, so the known bases and interfaces appended above
    // have smaller ones.
    defined->index = uint32_t(classes.size());
    classes.push_back(defined);
}

const Definition* Program::slotStartedBy(const Node& value) const {
    const auto found = slotsByValue_.find(&value);
    // Nodes are compared by address, so an equal literal elsewhere in the sources gives null.
    return found == slotsByValue_.end() ? nullptr : found->second;
}

}  // namespace odc::kob
