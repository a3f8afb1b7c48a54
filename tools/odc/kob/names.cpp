// Names, namespaces and types as they are seen from a place in the sources.
#include <algorithm>

#include "odc/kob/program.h"
#include "odc/kob/tree.h"
#include "vm2/core/core_classes.h"

namespace odc::kob {
namespace {

// A movie may use names from these without an import; see namespacesFor. packageOf also takes them
// for packages.
constexpr std::string_view kPlayerPackages[] = {
    "zindo.accessibility", "zindo.desktop", "zindo.display", "zindo.errors", "zindo.events",
    "zindo.external",      "zindo.filters", "zindo.geom",    "zindo.media",  "zindo.net",
    "zindo.printing",      "zindo.system",  "zindo.text",    "zindo.ui",     "zindo.utils",
    "zindo.text.engine",   "zindo.xml"};

// The namespaces that the two libraries define.
constexpr std::pair<std::string_view, std::string_view> kLibraryNamespaces[] = {
    {"core", ork2::kCoreNamespaceUri}, {"proxy", "zindo.utils.proxy"}};

// In the order of Type::Kind.
constexpr std::string_view kBuiltinTypes[] = {"*",       "int",    "uint",   "Number",
                                              "Boolean", "String", "Object", "void"};

// "a.b.C" is {"a.b", "C"}.
std::pair<std::string, std::string> splitName(const std::string& dotted) {
    // An import of a whole package splits the same way: "a.b.*" is {"a.b", "*"}.
    const size_t dot = dotted.rfind('.');
    if (dot == dotted.npos) return {"", dotted};
    return {dotted.substr(0, dot), dotted.substr(dot + 1)};
}

const CoreClassName* findCoreClass(std::string_view name) {
    const auto found = std::ranges::find(kCoreClassNames, name, &CoreClassName::name);
    return found == std::end(kCoreClassNames) ? nullptr : found;
}

void addOnce(uint32_t ns, Namespaces* set) {
    if (!std::ranges::count(*set, ns)) set->push_back(ns);
}

// Answers "" as soon as one link of the chain is not a plain name, such as a call, an attribute or
// a qualified name; the empty text passes up through the recursion.
std::string dottedText(const Node& node) {
    if (isPlainName(node)) return node.text;
    if (node.kind != NodeKind::Member || node.qualifier || node.isAttribute) return "";
    const std::string start = dottedText(*node.kids[0]);
    return start.empty() ? "" : start + "." + node.text;
}

}  // namespace

// Collects each namespace in which the name may be found from this scope: the open ones, the
// packages of fitting imports, and that of a core class. The set can hold several candidates, and
// a multiname made from it leaves the choice to the run time.
Namespaces Program::namespacesFor(const std::string& name, const Scope& scope) {
    Namespaces set = scope.open;
    for (const std::string& import : scope.unit->imports) {
        // Importing a.b.C opens a.b for the name C alone, while a.b.* opens it for every name.
        const auto [package, imported] = splitName(import);
        if (imported == "*" || imported == name) addOnce(pool.package(package), &set);
    }
    const CoreClassName* const coreClass = findCoreClass(name);
    if (coreClass) addOnce(pool.package(coreClass->package), &set);

    bool isDefined = false;
    for (auto [at, end] = globals_.equal_range(name); at != end; ++at) {
        const Definition& global = *at->second;
        // In a library, public globals of its other packages are found without an import.
        if (options.kind >= Options::kLibrary && global.attributes().access == "public" && global.ns != 0)
            addOnce(global.ns, &set);
        isDefined |= std::ranges::count(set, global.ns) != 0;
    }
    // The last resort, for names that nothing explains so far. If the name is defined within reach
    // or is a core class, the player's packages stay out, so they cannot make it ambiguous.
    if (options.kind == Options::kMovie && !isDefined && !coreClass)
        for (std::string_view package : kPlayerPackages) addOnce(pool.package(package), &set);
    return set;
}

const Definition* Program::findGlobal(const std::string& name, const Scope& scope) {
    const Namespaces set = namespacesFor(name, scope);
    for (auto [at, end] = globals_.equal_range(name); at != end; ++at)
        if (std::ranges::count(set, at->second->ns)) return at->second;
    return nullptr;
}

// Goes up through the bases as far as they are known, so null does not prove that there is no such
// member: a base from elsewhere may have it.
const Definition* Program::findMember(const Class& owner, const std::string& name, bool isStatic,
                                      const Scope& scope) const {
    for (const Class* c = &owner; c; c = c->base.known) {
        for (const Definition* member : c->members) {
            if (member->name != name || member->attributes().isStatic != isStatic) continue;
            // Protected members are looked for in the protected namespace of the class being
            // searched, as a base has a different one from the class that the code stands in.
            if (std::ranges::count(scope.open, member->ns) ||
                (scope.owner && member->ns == c->protectedNamespace))
                return member;
        }
    }
    return nullptr;
}

// Null means that the name cannot be settled here, not that it is undefined. Members come before
// globals.
const Definition* Program::find(const std::string& name, const Scope& scope) {
    if (!scope.owner) return findGlobal(name, scope);
    const Definition* const ofInstance = findMember(*scope.owner, name, false, scope);
    const Definition* const ofClass = findMember(*scope.owner, name, true, scope);
    if (ofInstance && ofClass) return nullptr;  // which one it is depends on the method
    if (ofInstance || ofClass) return ofInstance ? ofInstance : ofClass;

    // A base from elsewhere may have a member that hides a global variable or function.
    const Class* root = scope.owner;
    while (root->base.known) root = root->base.known;
    const Definition* const global = findGlobal(name, scope);
    // Object has a kind of its own, so a chain that ends there is known in full. A root whose base
    // is kNamed extends a class that these sources do not define, and a global variable "score"
    // might be a member of that one. Globals of other kinds, such as classes, are still answered.
    const bool mayBeHidden =
        global && root->base.kind == Type::kNamed &&
        (global->kind == Definition::kVariable || global->kind >= Definition::kFunctionValue);
    return mayBeHidden ? nullptr : global;
}

// After an import of a.b.C, "a.b" is a package but "a" alone is not. Variables of the same name
// are not considered.
std::optional<std::string> Program::packageOf(const Node& expression, const Scope& scope) const {
    const std::string text = dottedText(expression);
    if (text.empty()) return {};
    const auto isImported = [&text](const std::string& import) { return splitName(import).first == text; };
    const auto isDefined = [&text](const Unit& unit) { return unit.package() == text; };
    if (std::ranges::any_of(scope.unit->imports, isImported) || std::ranges::any_of(units_, isDefined) ||
        std::ranges::count(kPlayerPackages, text))
        return text;
    return {};
}

std::optional<uint32_t> Program::namespaceOf(const std::string& name, const Scope& scope) {
    // 0 stands for any namespace and is a valid answer; only an empty optional means that the name
    // is unknown.
    if (name == "*") return 0;
    if (name == "public") return pool.package("");
    if (name == "internal") return internalNamespace(*scope.unit);
    if (name == "private") return scope.owner ? scope.owner->privateNamespace : scope.unit->fileNamespace;
    if (name == "protected" && scope.owner) return scope.owner->protectedNamespace;
    // Definitions in the sources come before the library's names, so a movie can have its own
    // namespace called "proxy". Outside a class, "protected" also gets here and is looked up like
    // any other name.
    if (const Definition* const found = find(name, scope); found && found->kind == Definition::kNamespace)
        return namespaceValue(*found);
    for (const auto& [known, uri] : kLibraryNamespaces)
        if (name == known) return pool.nameSpace(ConstantKind::kNamespace, uri);
    return {};
}

// With a base from elsewhere, its package may be unclear, so this answers candidates. For the base
// MovieClip and an import of zindo.display.Sprite they are "MovieClip" and
// "zindo.display:MovieClip".
Namespaces Program::protectedNamespacesOfBase(const Class& derived) {
    if (derived.base.known) return {derived.base.known->protectedNamespace};
    if (!derived.node().type) return {};
    const auto [named, name] = splitName(derived.node().type->text);
    Namespaces set = {
        pool.nameSpace(ConstantKind::kProtectedNamespace, named.empty() ? name : named + ":" + name)};
    for (const std::string& import : derived.scope.unit->imports)
        addOnce(pool.nameSpace(ConstantKind::kProtectedNamespace, splitName(import).first + ":" + name),
                &set);
    return set;
}

// A movie could name the internal namespace of any package, so a library has a private one in their place.
uint32_t Program::internalNamespace(const Unit& unit) {
    if (options.kind < Options::kLibrary)
        return pool.nameSpace(ConstantKind::kInternalNamespace, unit.package());
    // Made at the first use and then shared by all units, so "internal" in a library reaches
    // across its packages.
    if (libraryNamespace_ == 0) libraryNamespace_ = pool.newPrivateNamespace("");
    return libraryNamespace_;
}

// A namespace without a value of its own gets one from the place of its definition: `secret` in
// the package a.b becomes "a.b:secret". It depends on the definition alone, so every use arrives
// at the same text.
uint32_t Program::namespaceValue(const Definition& definition) {
    if (!definition.node->names.empty())
        return pool.nameSpace(ConstantKind::kNamespace, definition.node->names[0]);
    const Scope& scope = *definition.scope;
    return pool.nameSpace(
        ConstantKind::kInternalNamespace,
        (scope.owner ? scope.owner->qualifiedName() : scope.unit->package()) + ":" + definition.name);
}

void Program::use(const Node& directive, Scope* scope) {
    // Looked up with what is open so far, so an earlier directive can make the namespace of a
    // later one visible.
    const auto ns = namespaceOf(directive.text, *scope);
    if (!ns) throw Error(directive.line, "no namespace is called " + directive.text + " here");
    addOnce(*ns, &scope->open);
}

Type Program::typeOf(const Node* type, const Scope& scope) {
    if (!type) return {};
    if (type->kind == NodeKind::ApplyType) {
        Type vector = typeOf(type->kids[0].get(), scope);
        // The declaration of the bare class does not describe the type with its element, so the
        // link to it is cut. The element goes through typeOf itself, which allows a vector of
        // vectors.
        vector.known = nullptr;
        vector.element = std::make_shared<Type>(typeOf(type->type.get(), scope));
        vector.name = pool.typeName(vector.name, nameOf(*vector.element));
        return vector;
    }
    const auto [package, name] = splitName(type->text);
    if (!package.empty()) {
        // A dotted name says its package, so only a class in just that package counts; otherwise
        // an exact name is made without a known class.
        for (auto [at, end] = globals_.equal_range(name); at != end; ++at)
            if (at->second->defined && at->second->ns == pool.package(package))
                return typeOf(*at->second->defined);
        return {Type::kNamed, pool.qname(pool.package(package), name), name};
    }
    // The order decides: builtin types cannot be replaced, but a visible class of the sources goes
    // before a core class of the same name. What is left becomes a multiname with all the
    // candidates.
    if (std::ranges::count(kBuiltinTypes, name)) return coreType(name);
    if (const Definition* const found = findGlobal(name, scope); found && found->defined)
        return typeOf(*found->defined);
    if (findCoreClass(name)) return coreType(name);
    return {Type::kNamed, pool.multiname(namespacesFor(name, scope), name), name};
}

Type Program::typeOf(const Class& defined) {
    const std::string& name = defined.definition->name;
    // When the sources themselves define String outside a package, it must still be the builtin
    // kind. A String in a package is an ordinary named class.
    if (std::ranges::count(kBuiltinTypes, defined.qualifiedName())) return coreType(name);
    return {Type::kNamed, nameOf(*defined.definition), name, &defined};
}

// The name must be in kBuiltinTypes or kCoreClassNames, which typeOf checks before it calls. A
// builtin's place in the table is its kind: "uint" is at 2 and becomes Type::Kind(2).
Type Program::coreType(const std::string& name) {
    const auto builtin = std::ranges::find(kBuiltinTypes, name);
    if (builtin != std::end(kBuiltinTypes)) return {Type::Kind(builtin - kBuiltinTypes)};
    return {Type::kNamed, pool.qname(pool.package(findCoreClass(name)->package), name), name};
}

uint32_t Program::nameOf(const Type& type) {
    // The type "*" is written as name 0. A kNamed type brings its own name, as the table has none
    // for it.
    if (type.kind == Type::kAny) return 0;
    return type.kind == Type::kNamed ? type.name : pool.publicName(kBuiltinTypes[type.kind]);
}

}  // namespace odc::kob
