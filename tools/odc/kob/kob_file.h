// The KOB format: constants that exist once, and sections of entries that name them by index.
#pragma once

#include <map>
#include <optional>

#include "odc/ast.h"
#include "odc/writer.h"
#include "vm2/kob/format.h"

namespace odc {

using ork2::ConstantKind;
using ork2::TraitKind;

using Namespaces = std::vector<uint32_t>;

// Every function answers the index of its constant and adds it when it is new. Index 0 is never given out; as
// a namespace, a name or a type it means "any".
class Pool {
  public:
    uint32_t integer(int32_t value);
    uint32_t unsignedInteger(uint32_t value);
    uint32_t number(double value);
    uint32_t string(std::string_view text);

    uint32_t nameSpace(ConstantKind kind, std::string_view uri);
    uint32_t package(std::string_view name) { return nameSpace(ConstantKind::kPackageNamespace, name); }
    uint32_t newPrivateNamespace(std::string_view uri);  // another one each time

    // The name "*" is any name; without one the code gives it at run time.
    using Name = std::optional<std::string_view>;
    uint32_t qname(uint32_t ns, std::string_view name, bool isAttribute = false);
    uint32_t publicName(std::string_view name) { return qname(package(""), name); }
    uint32_t multiname(const Namespaces& set, Name name, bool isAttribute = false);
    uint32_t runtimeQName(Name name, bool isAttribute);
    uint32_t typeName(uint32_t generic, uint32_t parameter);

    void write(Writer* out) const;

  private:
    struct List {
        std::map<Bytes, uint32_t> indexes;
        Writer entries;
        uint32_t count = 1;

        uint32_t append(const Writer& entry);
        uint32_t intern(const Writer& entry);
    };

    uint32_t nameIndex(std::string_view name) { return name == "*" ? 0 : string(name); }

    List ints_, uints_, doubles_, strings_, namespaces_, sets_, multinames_;
};

// The start value of a slot or the default of a parameter.
struct StoredValue {
    uint32_t index = 0;  // 0: that of the type
    ConstantKind kind = ConstantKind::kUndefined;
};

struct Signature {
    enum Flag : uint8_t {
        kArguments = 0x01,
        kActivation = 0x02,
        kRest = 0x04,
        kDefaults = 0x08,
        kNative = 0x20,
        kSetsDefaultXmlNamespace = 0x40,
    };

    std::string name;
    uint32_t result = 0;
    std::vector<uint32_t> parameters;
    std::vector<StoredValue> defaults;  // of the last parameters
    uint8_t flags = 0;
};

struct Trait {
    uint32_t name;
    TraitKind kind;
    uint32_t target;  // the type, the method or the class
    StoredValue value = {};
    bool isFinal = false, isOverride = false;
    std::vector<uint32_t> metadata = {};
};
using Traits = std::vector<Trait>;

struct Handler {
    uint32_t from, to, target, type, variable;
};

struct Body {
    uint32_t maxStack = 0, registers = 0, maxScopes = 0;
    Bytes code;
    std::vector<Handler> handlers;
    Traits activation;
};

struct ClassEntry {
    uint32_t name = 0, base = 0, protectedNamespace = 0;
    uint8_t flags = 0;  // ork2::kClassSealed and so on
    std::vector<uint32_t> interfaces;
    uint32_t constructor = 0, initializer = 0;
    Traits instanceTraits, staticTraits;
};

class KobFile {
  public:
    Pool pool;

    uint32_t addMethod(const Signature& signature);
    void addBody(uint32_t method, const Body& body);
    uint32_t addMetadata(const Metadata& metadata);
    void addClass(const ClassEntry& entry);  // its base and interfaces first
    void addScript(uint32_t initializer, const Traits& traits);

    uint32_t methodCount() const { return methods_.count; }
    Bytes bytes() const;

  private:
    struct Section : Writer {
        uint32_t count = 0;
    };

    Section methods_, metadata_, instances_, scripts_, bodies_;
    Writer classes_;
};

}  // namespace odc
