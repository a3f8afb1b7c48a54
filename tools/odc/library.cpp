// Nothing that is written for a file or a folder holds an index of the KOB file, so it stays as it is when
// other classes change. The indexes stand in the one file that is all data.
#include "odc/library.h"

#include <algorithm>
#include <filesystem>
#include <set>

#include "odc/kob/program.h"

namespace odc {
namespace {

using namespace kob;
using Path = std::filesystem::path;

constexpr char kWritten[] = "// Written by odc.\n";

// In the order of Type::Kind.
constexpr std::string_view kPlainTypes[] = {"Atom", "int32_t", "uint32_t", "double",
                                            "bool", "String*", "Atom",     "void"};

// Those that OD3 takes as names.
constexpr std::string_view kCppKeywords[] = {
    "and",     "auto",      "bool",    "case",    "catch",    "char",     "class",    "concept",
    "const",   "continue",  "default", "delete",  "do",       "double",   "enum",     "explicit",
    "export",  "float",     "for",     "friend",  "goto",     "inline",   "int",      "long",
    "mutable", "namespace", "new",     "not",     "operator", "or",       "register", "requires",
    "short",   "signed",    "static",  "struct",  "switch",   "template", "throw",    "try",
    "union",   "unsigned",  "using",   "virtual", "volatile", "xor",      "self"};

// Keywords are looked up after "$" is replaced: "delete" gives "delete_". "self" is among them
// since each declared function already has a parameter of that name.
std::string identifier(std::string name) {
    std::ranges::replace(name, '$', '_');
    return std::ranges::count(kCppKeywords, name) ? name + "_" : name;
}

// "Vector$int" and "global_functions" give VectorIntNatives and GlobalFunctionsNatives.
std::string structName(const std::string& name) {
    std::string result;
    bool startsWord = true;
    for (char c : name) {
        if (c != '$' && c != '_') result += startsWord ? char(std::toupper(c)) : c;
        startsWord = c == '$' || c == '_';
    }
    return result + "Natives";
}

std::string besideSource(const SourceFile& file, const char* extension) {
    return Path(file.name).replace_extension(extension).string();
}

std::vector<SourceFile> readAll(const std::string& root, const std::vector<std::string>& names) {
    std::vector<SourceFile> files;
    for (const std::string& name : names) files.push_back(SourceFile::read(root, name));
    return files;
}

// Answers an empty text for a class without [Native]. Whether the attribute is there at all must
// be asked separately, as classStruct does.
std::string setting(const Class& defined, std::string_view key) {
    const Metadata* const native = defined.definition->attributes().find("Native");
    return native ? native->value(key) : "";
}

std::string includes(const std::set<std::string>& headers) {
    std::string text;
    for (const std::string& header : headers) text += "#include \"" + header + "\"\n";
    return text;
}

// Compiles the sources and writes the C++ that ties their native methods to the bytes. Writing the
// headers is what fills folders_, the rows and classIndexes_; the tables and the library file only
// print them, so they come last in write(). That is to be called once, as entries and classes are
// appended to what is there.
class LibraryWriter {
  public:
    explicit LibraryWriter(const LibrarySources& sources)
        : symbol_(sources.symbol),
          program_(readAll(sources.root, sources.files),
                   {sources.coreFiles.empty() ? Options::kCoreLibrary : Options::kLibrary}) {
        // Without core files the sources are the core itself. Otherwise the core is compiled
        // beside them, only to look up classes by name, and is not written. Its presence also
        // makes classStruct and library add the kClass constants.
        if (!sources.coreFiles.empty())
            core_.emplace(readAll(sources.root, sources.coreFiles), Options{Options::kCoreLibrary});
    }

    std::map<std::string, std::string> write() {
        const Bytes bytes = writeProgram(&program_);
        // A row stands at the index of its method or class. Methods that are not native and
        // classes without [Native] keep "nullptr", so the arrays have no gaps.
        methodRows_.resize(program_.file.methodCount(), "nullptr");
        classRows_.resize(program_.classes.size(), "nullptr");
        std::map<std::string, std::string> texts;
        for (const SourceFile& file : program_.files)
            inFile(file, [&] { texts[besideSource(file, ".natives.h")] = header(file); });
        // Needs all headers done, since each adds its entries to its folder.
        for (const auto& [path, folder] : folders_)
            texts[(Path(path) / "natives.cpp").string()] = tables(folder);
        texts[symbol_ + ".cpp"] = library(bytes);
        return texts;
    }

  private:
    struct Folder {
        std::string name;  // as part of an identifier
        std::set<std::string> headers;
        // Their order is part of the output: the rows refer to entries and classes by position, so
        // these lists may only grow at the end.
        std::vector<std::string> entries, classes;
    };

    // The header of one source, while it is written.
    struct Header {
        Folder& folder;
        std::set<std::string> types = {};
    };

    // --- C++ types

    const Class* classOf(const Type& type) const {
        if (type.known || type.kind != Type::kNamed) return type.known;
        std::string name = type.text;
        // A type with an element is found under a joined name: "Vector" of kInt becomes
        // "Vector$int", and elements other than int, uint and Number share "$object".
        if (type.element) {
            const Type::Kind kind = type.element->kind;
            name += kind == Type::kInt      ? "$int"
                    : kind == Type::kUint   ? "$uint"
                    : kind == Type::kNumber ? "$double"
                                            : "$object";
        }
        for (const Class* candidate : (core_ ? *core_ : program_).classes)
            if (candidate->definition->name == name) return candidate;
        return nullptr;
    }

    // The class that [Native] names under this key; `plain` when it names none.
    static std::string nativeType(const Class& defined, std::string_view key, const std::string& plain,
                                  Header* header) {
        // Besides answering the name, this records it for a forward declaration and its header for
        // the folder's natives.cpp. When [Native] names no header, the one beside the class's own
        // source is taken. With `plain` nothing is recorded.
        const std::string type = setting(defined, key), declaredIn = setting(defined, "header");
        if (type.empty()) return plain;
        header->types.insert(type);
        header->folder.headers.insert(declaredIn.empty() ? besideSource(*defined.scope.unit->file, ".h")
                                                         : declaredIn);
        return type;
    }

    // The nearest class up the chain of bases with an "instance" setting decides: if B extends A
    // and only A names AObject, B gives AObject too. Without any, and for an unknown class, it is
    // ScriptObject.
    std::string instanceType(const Class* defined, Header* header) const {
        while (defined && setting(*defined, "instance").empty()) defined = classOf(defined->base);
        return defined ? nativeType(*defined, "instance", "", header) : "ScriptObject";
    }

    std::string cppType(const Type& type, Header* header) const {
        if (type.kind != Type::kNamed) return std::string(kPlainTypes[type.kind]);
        // "Namespace" bypasses the lookup and is its own C++ type.
        return (type.text == "Namespace" ? type.text : instanceType(classOf(type), header)) + "*";
    }

    // Other sources may name types from elsewhere. A native's must be known, to become those of C++.
    void checkType(const Type& type, const Node* place) const {
        // Needed before cppType, which would quietly make a ScriptObject of an unknown name. The
        // element is checked by itself, as it has a name of its own.
        if (type.element) checkType(*type.element, place);
        if (type.kind == Type::kNamed && !classOf(type))
            throw Error(place->line, "no class is called " + type.text);
    }

    std::string receiverType(const Definition& native, Header* header) {
        const Class* const owner = native.scope->owner;
        // A static method receives the class object, an instance method the type of its class, and
        // a function outside of classes a ScriptObject.
        if (!owner) return "ScriptObject*";
        if (native.attributes().isStatic) return nativeType(*owner, "cls", "ClassClosure", header) + "*";
        return cppType(program_.typeOf(*owner), header);
    }

    // --- headers

    static std::string memberName(const Definition& native, const std::vector<const Definition*>& others) {
        if (native.scope->owner && native.scope->owner->constructor == &native) return "constructor";
        // The names must differ, since "&Owner::name" in the entry has to mean one function. A
        // static getter size beside an instance getter size becomes "static_get_size", the other
        // "get_size"; a getter and a method of one name do not clash.
        const bool isShared =
            native.attributes().isStatic && std::ranges::any_of(others, [&](const Definition* other) {
                return !other->attributes().isStatic && other->name == native.name &&
                       other->kind == native.kind;
            });
        const char* const accessor = native.kind == Definition::kGetter   ? "get_"
                                     : native.kind == Definition::kSetter ? "set_"
                                                                          : "";
        return identifier((isShared ? "static_" : "") + (accessor + native.name));
    }

    std::string declaration(const Definition& native, const std::string& name, Header* header) {
        const Node& function = *native.value;
        checkType(native.type, native.typeNode);
        for (size_t i = 0; i < native.parameters.size(); i++)
            checkType(native.parameters[i], function.types[i].get());
        std::string text = "    static " + (name == "constructor" ? "void" : cppType(native.type, header)) +
                           " " + name + "(NativeCall&, " + receiverType(native, header) + " self";
        // A name beyond the parameters is the one that collects the rest. Outside a class,
        // add(a:int, ...more):void gives "static void add(NativeCall&, ScriptObject* self, int32_t
        // a, Rest more);".
        for (size_t i = 0; i < function.names.size(); i++)
            text += ", " + (i < native.parameters.size() ? cppType(native.parameters[i], header) : "Rest") +
                    " " + identifier(function.names[i]);
        return text + ");\n";
    }

    // Declares the natives among these, and gives each its row.
    std::string declarations(const std::string& owner, std::vector<const Definition*> definitions,
                             Header* header) {
        // Must come before memberName, which is to compare with natives only. Null can come from
        // classStruct, which adds the constructor unchecked.
        std::erase_if(definitions,
                      [](const Definition* d) { return !d || !d->method || !d->attributes().isNative; });
        Folder& folder = header->folder;
        std::string text;
        for (const Definition* native : definitions) {
            const std::string name = memberName(*native, definitions);
            text += declaration(*native, name, header);
            // The size before the push is the index of the new entry: the third native in folder
            // a/b gets "&entries_a_b[2]".
            methodRows_[*native->method] =
                "&entries_" + folder.name + "[" + std::to_string(folder.entries.size()) + "]";
            folder.entries.push_back("native<&" + owner + "::" + name + ">");
        }
        return text;
    }

    std::string classStruct(const Class& defined, Header* header) {
        const std::string name = structName(defined.definition->name);
        Folder& folder = header->folder;
        // The attribute alone gives a class its row, even when it sets no types; then it is
        // ClassClosure with the instance type found up its bases.
        if (defined.definition->attributes().find("Native")) {
            classRows_[defined.index] =
                "&classes_" + folder.name + "[" + std::to_string(folder.classes.size()) + "]";
            folder.classes.push_back("nativeClass<" + nativeType(defined, "cls", "ClassClosure", header) +
                                     ", " + instanceType(&defined, header) + ">");
        }
        std::vector<const Definition*> members(defined.members.begin(), defined.members.end());
        members.push_back(defined.constructor);
        std::string text = declarations(name, members, header);
        // With a core, even a class without natives gets a struct, to hold kClass. The definition
        // with the index is gathered for the library file.
        if (core_) {
            text = "    static const ApiClass kClass;\n" + text;
            classIndexes_ += "const ApiClass " + name + "::kClass{" + std::to_string(defined.index) + "};\n";
        }
        return text.empty() ? "" : "\nstruct " + name + " {\n" + text + "};\n";
    }

    std::string header(const SourceFile& file) {
        const std::string path = Path(file.name).parent_path().string();
        Header header{folders_[path]};
        header.folder.name = path;
        std::ranges::replace(header.folder.name, '/', '_');
        header.folder.headers.insert(besideSource(file, ".natives.h"));

        std::string structs;
        std::vector<const Definition*> functions;
        for (const Script& script : program_.scripts) {
            for (const Definition* definition : script.definitions) {
                if (definition->scope->unit->file != &file) continue;
                functions.push_back(definition);
                if (definition->defined) structs += classStruct(*definition->defined, &header);
            }
        }
        // Functions outside of classes go into a struct named after the file.
        const std::string name = structName(Path(file.name).stem().string());
        if (const std::string text = declarations(name, functions, &header); !text.empty())
            structs += "\nstruct " + name + " {\n" + text + "};\n";

        std::string text =
            kWritten + std::string("#pragma once\n\n#include \"vm2/exec/native.h\"\n\nnamespace ork2 {\n\n");
        // Only now are the types complete, as classStruct and declarations add to them.
        for (const std::string& type : header.types) text += "class " + type + ";\n";
        return text + structs + "\n}  // namespace ork2\n";
    }

    // --- tables

    static std::string array(const std::string& declaration, const std::vector<std::string>& rows) {
        // C++ has no arrays of size zero, so an empty one is left out, here and in externArray.
        if (rows.empty()) return "";
        std::string text = "\n" + declaration + "[] = {\n";
        for (const std::string& row : rows) text += "    " + row + ",\n";
        return text + "};\n";
    }

    static std::string externArray(const std::string& declaration, size_t count) {
        return count == 0 ? "" : "extern const " + declaration + "[" + std::to_string(count) + "];\n";
    }

    static std::string tables(const Folder& folder) {
        // "extern" gives the constants external linkage, which constexpr would otherwise deny
        // them; library() declares the same arrays in another file.
        return kWritten + includes(folder.headers) + "\nnamespace ork2 {\n" +
               array("extern constexpr Entry entries_" + folder.name, folder.entries) +
               array("extern constexpr NativeClass classes_" + folder.name, folder.classes) +
               "\n}  // namespace ork2\n";
    }

    std::string library(const Bytes& bytes) const {
        std::set<std::string> headers = {"vm2/kob/native_library.h"};
        // The definitions of kClass need the structs, which these headers declare.
        if (core_)
            for (const SourceFile& file : program_.files) headers.insert(besideSource(file, ".natives.h"));
        std::string text = kWritten + includes(headers) + "\nnamespace ork2 {\n\n";
        for (const auto& [path, folder] : folders_)
            text += externArray("Entry entries_" + folder.name, folder.entries.size()) +
                    externArray("NativeClass classes_" + folder.name, folder.classes.size());
        text += "\n" + classIndexes_ + "\nconstexpr uint8_t kBytes[] = {" + byteList(bytes) + "};\n" +
                array("constexpr const Entry* kMethods", methodRows_) +
                array("constexpr const NativeClass* kClasses", classRows_);
        // An empty kClasses was not written, so "{}" takes its place.
        return text + "\nextern constexpr NativeLibrary " + symbol_ + "{kBytes, kMethods, " +
               (classRows_.empty() ? "{}" : "kClasses") + "};\n\n}  // namespace ork2\n";
    }

    const std::string symbol_;
    Program program_;
    std::optional<Program> core_;
    std::map<std::string, Folder> folders_;
    std::vector<std::string> methodRows_, classRows_;
    // One definition of kClass for each class, gathered by classStruct; empty without a core.
    std::string classIndexes_;
};

}  // namespace

std::map<std::string, std::string> buildLibrary(const LibrarySources& sources) {
    return LibraryWriter(sources).write();
}

std::string byteList(const Bytes& bytes) {
    constexpr size_t kBytesPerLine = 24;
    std::string text;
    // A line break precedes bytes 0, 24, 48 and so on: 25 bytes take two lines. The comma behind
    // the last one is allowed in an initializer list.
    for (size_t i = 0; i < bytes.size(); i++)
        text += (i % kBytesPerLine == 0 ? "\n" : "") + std::to_string(bytes[i]) + ',';
    return text + '\n';
}

}  // namespace odc
