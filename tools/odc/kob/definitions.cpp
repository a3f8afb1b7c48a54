// Definitions as traits, classes and scripts of the file.
#include "odc/kob/method_writer.h"

namespace odc::kob {
namespace {

// Metadata of these two names stays out of the file; writeTrait passes the rest on.
bool isForTheTool(const Metadata& metadata) {
    return metadata.name == "Native" || metadata.name == "Raw";
}

Trait writeTrait(Program* program, Definition* definition) {
    // Indexed by Definition::Kind, so the entries must stand in the order of its enumerators.
    static constexpr TraitKind kByKind[] = {TraitKind::kSlot,   TraitKind::kConst, TraitKind::kConst,
                                            TraitKind::kClass,  TraitKind::kSlot,  TraitKind::kMethod,
                                            TraitKind::kGetter, TraitKind::kSetter};
    const Attributes& attributes = definition->attributes();
    Trait trait{program->nameOf(*definition), kByKind[definition->kind], 0};
    if (definition->isSlot()) {
        trait.target = program->nameOf(definition->type);
        // A start value that cannot stand in the trait is left out here, and the slot gets an
        // empty StoredValue.
        trait.value = program->startValue(*definition).value_or(StoredValue());
    } else if (definition->kind == Definition::kNamespace) {
        trait.value = {program->namespaceValue(*definition), ConstantKind::kNamespace};
    } else if (definition->kind == Definition::kClass) {
        trait.target = definition->defined->index;
    } else if (definition->kind != Definition::kFunctionValue) {
        // Slots, namespaces, classes and function values are sorted out by now, so what remains
        // has a method. Writing it yields the index, which is noted in the definition as well as
        // in the trait.
        definition->method = trait.target = MethodWriter::method(program, *definition);
        // Static methods count as final even without the attribute.
        trait.isFinal = attributes.isFinal || attributes.isStatic;
        trait.isOverride = attributes.isOverride;
    }
    for (const Metadata& metadata : attributes.metadata)
        if (!isForTheTool(metadata)) trait.metadata.push_back(program->file.addMetadata(metadata));
    return trait;
}

void writeClass(Program* program, const Class& defined) {
    const Attributes& attributes = defined.definition->attributes();
    ClassEntry entry;
    entry.name = program->nameOf(*defined.definition);
    entry.base = program->nameOf(defined.base);
    entry.protectedNamespace = defined.protectedNamespace;
    // A class that is not dynamic is sealed. Interfaces get kClassInterface in place of
    // kClassHasProtectedNs, never both.
    entry.flags = uint8_t((attributes.isDynamic ? 0 : ork2::kClassSealed) |
                          (attributes.isFinal ? ork2::kClassFinal : 0) |
                          (defined.isInterface() ? ork2::kClassInterface : ork2::kClassHasProtectedNs));
    for (const Type& interface : defined.interfaces) entry.interfaces.push_back(program->nameOf(interface));
    // Static members go to the class, the others to its instances, both in the order of `members`.
    for (Definition* member : defined.members)
        (member->attributes().isStatic ? entry.staticTraits : entry.instanceTraits)
            .push_back(writeTrait(program, member));
    entry.constructor = MethodWriter::constructor(program, defined);
    // The writer is asked for a constructor even when the class declares none; then there is no
    // definition to note it in.
    if (defined.constructor) defined.constructor->method = entry.constructor;
    entry.initializer = MethodWriter::classInitializer(program, defined);
    program->file.addClass(entry);
}

}  // namespace

Bytes writeProgram(Program* program) {
    for (const Class* defined : program->classes)
        inFile(*defined->scope.unit->file, [&] { writeClass(program, *defined); });
    for (const Script& script : program->scripts) {
        Traits traits;
        // Each definition is written under the file of its own scope, not under one file for the
        // whole script.
        for (Definition* definition : script.definitions)
            inFile(*definition->scope->unit->file,
                   [&] { traits.push_back(writeTrait(program, definition)); });
        program->file.addScript(MethodWriter::scriptInitializer(program, script), traits);
    }
    return program->file.bytes();
}

}  // namespace odc::kob
