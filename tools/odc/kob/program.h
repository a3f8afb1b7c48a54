// What the OD3 sources of one KOB file define, and what a name means at some place in them.
//
// The tool knows these sources only. A name that they do not define goes into the file with the namespaces
// that are open at its place, and the machine resolves it. What is known here serves to order the classes, to
// work out constants and to choose tighter code; it never refuses a program for its types.
#pragma once

#include <deque>
#include <functional>

#include "odc/kob/kob_file.h"
#include "odc/words.h"

namespace odc::kob {

struct Class;
struct Script;

struct Type {
    enum Kind { kAny, kInt, kUint, kNumber, kBoolean, kString, kObject, kVoid, kNamed };

    Kind kind = kAny;
    uint32_t name = 0;      // its multiname; that of a type up to kVoid may be left out
    std::string text = {};  // of kNamed: its name without the package
    const Class* known = nullptr;
    std::shared_ptr<const Type> element = {};  // of a Vector

    bool isWhole() const { return kind == kInt || kind == kUint; }
    bool isNumeric() const { return isWhole() || kind == kNumber; }
    bool isPrimitive() const { return kind >= kInt && kind <= kString; }
    bool operator==(const Type& other) const {
        return kind == other.kind && (kind != kNamed || name == other.name);
    }
};

struct Constant {
    enum Kind { kUndefined, kNull, kBoolean, kNumber, kString };

    Kind kind;
    double number = 0;  // also of a Boolean
    std::string text = {};
};

struct SourceFile {
    static SourceFile read(const std::string& folder, const std::string& name);
    // What a #source line names; it joins the `inputs`.
    static SourceFile read(const std::string& folder, Words* line, std::vector<std::string>* inputs);

    std::string name;
    NodePtr tree;
    // The text of a test or movie may hold many packages; each is a script of its own, as if it had its own
    // file. The classes outside them are public.
    bool isMainText = false;
};

// A package block, or what a file holds outside of packages.
struct Unit {
    const SourceFile* file;
    Node* block;
    uint32_t fileNamespace;
    std::vector<std::string> imports = {};

    bool isPackage() const { return block->kind == NodeKind::Package; }
    const std::string& package() const { return block->text; }
};

// A place in the sources.
struct Scope {
    Unit* unit = nullptr;
    const Class* owner = nullptr;
    Namespaces open;
};

struct Definition {
    enum Kind { kVariable, kConstant, kNamespace, kClass, kFunctionValue, kMethod, kGetter, kSetter };

    Kind kind;
    std::string name;
    const Node* node;  // the statement, which has the attributes
    const Scope* scope;
    const Node* typeNode = nullptr;
    const Node* value = nullptr;  // of a variable or constant; the Function of a function
    Class* defined = nullptr;     // of a class

    uint32_t ns = 0;
    Type type = {};  // of a function: its result
    std::vector<Type> parameters = {};
    std::optional<uint32_t> method = {};  // its index, once it is written

    const Attributes& attributes() const { return node->attributes; }
    bool isSlot() const { return kind == kVariable || kind == kConstant; }
};

struct Class {
    Definition* definition;
    Scope scope = {};  // inside it
    uint32_t privateNamespace = 0, protectedNamespace = 0, staticProtectedNamespace = 0;
    Type base = {};  // kAny: it has none
    std::vector<Type> interfaces = {};
    Definition* constructor = nullptr;
    std::vector<Definition*> members = {};
    uint32_t index = 0;

    const Node& node() const { return *definition->node; }
    bool isInterface() const { return node().kind == NodeKind::Interface; }
    std::string qualifiedName() const;  // "package:Name"
};

struct Script {
    std::vector<const Scope*> parts;  // of its units; none when it only makes one class
    std::vector<Definition*> definitions;
};

struct Options {
    enum Kind {
        kProgram,
        kMovie,        // the packages of the player are imported
        kLibrary,      // its own packages are imported
        kCoreLibrary,  // the same, all in one script, and the classes in the order of core_classes.def
    };

    Kind kind = kProgram;
    bool debug = false;  // write files, lines and the names of registers
};

class Program {
  public:
    // The script of the last file is the one that runs when the program is loaded.
    Program(std::vector<SourceFile> files, Options options);
    Program(const Program&) = delete;

    const Options options;
    const std::vector<SourceFile> files;
    KobFile file;
    Pool& pool = file.pool;
    std::deque<Script> scripts;
    std::vector<Class*> classes;  // by index

    // --- names.cpp

    // The namespaces in which a name that stands alone is looked for.
    Namespaces namespacesFor(const std::string& name, const Scope& scope);
    const Definition* findGlobal(const std::string& name, const Scope& scope);
    const Definition* findMember(const Class& owner, const std::string& name, bool isStatic,
                                 const Scope& scope) const;
    // A member of the class around, else a global.
    const Definition* find(const std::string& name, const Scope& scope);
    // The package that an expression spells, a.b, when it is imported or defined here.
    std::optional<std::string> packageOf(const Node& expression, const Scope& scope) const;
    // "public" and the like, "*", or a namespace that is defined by a constant.
    std::optional<uint32_t> namespaceOf(const std::string& name, const Scope& scope);
    // The one that the base has; for a base from elsewhere, one for each package that it may lie in.
    Namespaces protectedNamespacesOfBase(const Class& derived);
    uint32_t internalNamespace(const Unit& unit);
    uint32_t namespaceValue(const Definition& definition);
    void use(const Node& directive, Scope* scope);

    Type typeOf(const Node* type, const Scope& scope);
    Type typeOf(const Class& defined);
    Type coreType(const std::string& name);
    uint32_t nameOf(const Type& type);
    uint32_t nameOf(const Definition& definition) { return pool.qname(definition.ns, definition.name); }

    // --- constants.cpp

    std::optional<Constant> constantOf(const Node& expression, const Scope& scope, int depth = 0);
    // Nothing when the type cannot hold the value as it is.
    std::optional<StoredValue> store(const Constant& value, const Type& type);
    // Of a slot. Nothing when it takes code.
    std::optional<StoredValue> startValue(const Definition& definition);

    // The variable or constant that this expression gives its first value, if it is a slot of a class or
    // script.
    const Definition* slotStartedBy(const Node& value) const;

  private:
    // --- program.cpp
    void addFile(const SourceFile& source);
    void addUnit(const SourceFile& source, Node* block, uint32_t fileNamespace, Script* script);
    void separateLaterClasses(Script* script);
    void declare(Node& statement, const Scope& scope, std::vector<Definition*>* into);
    void declareClass(Definition* definition);
    void assignNamespace(Definition* definition);
    void resolveBases(Class* defined);
    void resolveTypes(Definition* definition);
    void orderClasses();
    void appendClass(Class* defined, std::vector<const Class*> waiting);

    const Definition* namedConstant(const Node& expression, const Scope& scope);

    uint32_t libraryNamespace_ = 0;
    std::deque<Unit> units_;
    std::deque<Scope> scopes_;
    std::deque<Definition> definitions_;
    std::deque<Class> declaredClasses_;
    std::multimap<std::string, const Definition*> globals_;
    std::map<const Node*, const Definition*> slotsByValue_;
};

// Errors of `work` are said to lie in this file, unless they name one.
void inFile(const SourceFile& file, const std::function<void()>& work);

// Writes all methods, classes and scripts.
Bytes writeProgram(Program* program);

struct CoreClassName {
    std::string_view package, name;
};
constexpr CoreClassName kCoreClassNames[] = {
#define CORE_CLASS(Name, package, name) {package, name},
#include "vm2/core/core_classes.def"
#undef CORE_CLASS
};

}  // namespace odc::kob
