// A KOB file put together field by field, for what no compiler writes.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "vm2/kob/format.h"
#include "vm2/kob/opcodes.h"

namespace ork2 {

// Numbers as a file has them: seven bits to a byte.
struct Fields : std::vector<uint8_t> {
    Fields() = default;
    template <class... Parts>
    Fields(const Parts&... parts) {
        (append(parts), ...);
    }

    void append(const Fields& more) { insert(end(), more.begin(), more.end()); }
    void append(Op op) { push_back(uint8_t(op)); }
    template <class Number>
    void append(Number number) requires std::is_scalar_v<Number> {
        auto rest = uint32_t(number);
        for (; rest >= 0x80; rest >>= 7) push_back(uint8_t(rest | 0x80));
        push_back(uint8_t(rest));
    }
};

inline Fields rawBytes(std::string_view bytes) {
    Fields fields;
    fields.assign(bytes.begin(), bytes.end());
    return fields;
}

// Entries behind their count.
struct Section {
    Section(std::initializer_list<Fields> entries = {}) : entries(entries) {}

    uint32_t add(const Fields& entry) {
        entries.push_back(entry);
        return uint32_t(entries.size()) - 1;
    }
    operator Fields() const {
        Fields all(entries.size());
        for (const Fields& entry : entries) all.append(entry);
        return all;
    }

    std::vector<Fields> entries;
};

// Without additions it has one script, which does nothing. The helpers answer indexes.
struct HandMadeKob {
    static constexpr uint32_t kPublic = 1;  // namespace

    HandMadeKob() { ns(ConstantKind::kPackageNamespace, ""); }

    uint32_t string(std::string_view text) { return strings.add({text.size(), rawBytes(text)}); }
    uint32_t number(double value) {
        return doubles.add(rawBytes({reinterpret_cast<const char*>(&value), sizeof value}));
    }
    uint32_t ns(ConstantKind kind, std::string_view uri) { return namespaces.add({kind, string(uri)}); }
    uint32_t name(std::string_view text, uint32_t in = kPublic) {
        return names.add({ConstantKind::kQName, in, string(text)});
    }

    // `signature`: count and types of the parameters behind the return type, name, flags, and what those call
    // for.
    uint32_t declare(const Fields& signature = {0, 0, 0, 0}) { return methods.add(signature); }
    uint32_t method(const Fields& code = {Op::kReturnVoid}, const Fields& signature = {0, 0, 0, 0}) {
        const uint32_t index = declare(signature);
        bodies.add({index, 8, 8, 0, 8, code.size(), code, 0, 0});
        return index;
    }

    // The script defines it; its base is a core class or one that has been added before.
    uint32_t addClass(std::string_view text, std::string_view base, const Section& members = {},
                      uint8_t flags = 0, const Section& interfaces = {}) {
        const uint32_t className = name(text), baseName = base.empty() ? 0 : name(base);
        const uint32_t init = flags & kClassInterface ? declare() : method();
        const uint32_t index =
            instances.add({className, baseName, flags, Fields(interfaces), init, Fields(members)});
        classes.append({method(), 0});
        globals.add({className, TraitKind::kClass, 0, index});
        const Fields baseClass = baseName ? Fields{Op::kGetLex, baseName} : Fields{Op::kPushNull};
        if (baseName) code.append({baseClass, Op::kPushScope});
        code.append({Op::kGetLocal0, baseClass, Op::kNewClass, index, Op::kInitProperty, className});
        if (baseName) code.append(Op::kPopScope);
        return index;
    }

    // Lets the script trace what the code leaves on the stack.
    void trace(const Fields& value) {
        code.append({Op::kFindPropStrict, name("trace"), value, Op::kCallPropVoid, name("trace"), 1});
    }

    Fields bytes() const {
        HandMadeKob all = *this;
        all.scripts.add(
            {all.method({Op::kGetLocal0, Op::kPushScope, code, Op::kReturnVoid}), Fields(globals)});
        Fields file{kKobMinorVersion, 0, kKobMajorVersion, 0};
        for (const Section* section : {&all.ints, &all.uints, &all.doubles, &all.strings, &all.namespaces,
                                       &all.sets, &all.names, &all.methods, &all.metadata, &all.instances}) {
            file.append(Fields(*section));
        }
        return {file, classes, Fields(all.scripts), Fields(all.bodies)};
    }

    // The lists of constants count an entry 0 that has no bytes.
    Section ints{Fields()}, uints{Fields()}, doubles{Fields()}, strings{Fields()}, namespaces{Fields()},
        sets{Fields()}, names{Fields()};
    Section methods, metadata, instances, scripts, bodies;
    Fields classes;
    Section globals;  // the members of the last script,
    Fields code;      // and its code
};

}  // namespace ork2
