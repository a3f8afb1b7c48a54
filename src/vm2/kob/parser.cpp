/*
 * Reads a KOB file from front to back with a single cursor and fills a ConstantPool from it. Each
 * section may refer only to what the earlier ones have put in the pool, so the order of the calls
 * in `parse` is that of the file and cannot change. Signatures, metadata and code are checked for
 * shape and remembered by position, to be read again later. Names reach the domain only after the
 * last section has passed, and faults leave through `in_.fail`, which does not return.
 */
#include "vm2/kob/parser.h"

#include <algorithm>
#include <cassert>

#include "memory/script_thread.h"
#include "vm2/core/domain.h"
#include "vm2/exec/dynamic_profiler.h"
#include "vm2/exec/toplevel.h"
#include "vm2/kob/native_library.h"
#include "vm2/kob/sections.h"

namespace ork2 {
namespace {

// Both entry points end here; `natives` is null for a movie's code, which makes any native method
// in it a fault. While a dynamic profiler runs, parsing is booked under `kDecode`, and the opcode
// it interrupted is put back afterwards.
ConstantPool* decodeKob(OrkCore& core, Toplevel* toplevel, Domain* domain, std::span<const uint8_t> kob,
                        const NativeLibrary* natives, CodeOf of) {
    const Op interrupted = core.dynamicProfiler ? core.dynamicProfiler->current() : Op{};
    if (core.dynamicProfiler) core.dynamicProfiler->mark(Op::kDecode);
    auto* pool = gcNew<ConstantPool>(core.gc, 0, core, domain, kob, of);
    KobParser(*pool, toplevel, natives).parse();
    if (core.dynamicProfiler) core.dynamicProfiler->resume(interrupted);
    return pool;
}

}  // namespace

ConstantPool* parseKobFile(Toplevel& toplevel, Domain* domain, std::span<const uint8_t> kob, CodeOf of) {
    assert(script_thread::isCurrent());
    return decodeKob(toplevel.core(), &toplevel, domain, kob, nullptr, of);
}

ConstantPool* parseLibrary(OrkCore& core, Toplevel* toplevel, Domain* domain, const NativeLibrary& library) {
    return decodeKob(core, toplevel, domain, library.kob, &library, CodeOf::kLibrary);
}

// `anyName_` is what index 0 stands for wherever a multiname is read, so such reads give a
// reference and never null.
KobParser::KobParser(ConstantPool& pool, Toplevel* toplevel, const NativeLibrary* natives)
    : pool_(pool),
      core_(*pool.core),
      toplevel_(toplevel),
      natives_(natives),
      in_(pool, 0, toplevel),
      out_(core_.console),
      anyName_(core_.publicNamespace, core_.names.asterisk, true) {}

void KobParser::parse() {
    // Asked once, before anything is parsed, so that both steps for the core library below depend
    // on the same answer.
    const bool isCoreLibrary = !core_.traits.classType;
    parseVersion();
    measure(Section::kPool, [&] { parseCpool(); });
    measure(Section::kMethods, [&] { parseMethodInfos(); });
    parseMetadataInfos();
    measure(Section::kInstances, [&] { parseInstanceInfos(); });
    // Needs the instance types just read, and runs before any class is parsed.
    if (isCoreLibrary) core_.initBuiltinTraits(pool_);
    measure(Section::kClasses, [&] { parseClassInfos(); });
    if (isCoreLibrary) core_.initBuiltinClassTraits(pool_);
    measure(Section::kScripts, [&] { parseScriptInfos(); });
    measure(Section::kBodies, [&] { parseMethodBodies(); });

    // Last, so that a broken file leaves nothing in the domain. The entry script comes first, as in
    // prepareScripts: a name must lead the verifier and the running code to the same script.
    if (!pool_.scripts.empty()) declareDefinitions(pool_.scripts[pool_.scripts.size() - 1]);
    // The last script comes round a second time here, which changes nothing, because names already
    // present are kept.
    for (MethodInfo* script : pool_.scripts) declareDefinitions(script);
}

void KobParser::parseVersion() {
    // Two little-endian halves, minor first: 10 00 2E 00 is minor 16, major 46. Both must match
    // exactly.
    const auto bytes = in_.take(4);
    const int32_t minor = bytes[0] | bytes[1] << 8, major = bytes[2] | bytes[3] << 8;
    if (pool_.verbose) out_.format("major=%d minor=%d\n", major, minor);
    if (major != kKobMajorVersion || minor != kKobMinorVersion) in_.fail(ErrorId::kNotKobFile, major, minor);
}

uint32_t KobParser::beginSection(const char* countLabel) {
    const uint32_t count = in_.count();
    // Taken behind the count, so the first item of a section is listed at offset 0.
    sectionStart_ = in_.position();
    if (pool_.verbose && countLabel) out_.format("%s=%d\n", countLabel, count);
    return count;
}

// --- Methods

void KobParser::parseMethodInfos() {
    const uint32_t count = beginSection("method_count");
    reserve(pool_.methods, count);
    for (uint32_t i = 0; i < count; ++i) pool_.methods.add(parseMethodInfo(i));
}

// Makes the method from its header alone. Type names are looked up here only to check their
// indexes and list them; nothing is resolved.
MethodInfo* KobParser::parseMethodInfo(uint32_t index) {
    beginItem();
    const uint32_t paramCount = in_.count();
    // Points at the return type, with the parameter types right behind it, so the signature can be
    // read again from here.
    const uint32_t signaturePos = in_.position();
    const Multiname& returnType = readMultiname();
    if (pool_.verbose) {
        out_.format("    %d:method[%d]\n        returnType=", itemOffset_, index).writeMultiname(&returnType);
        out_.format("\n        param_count=%d\n", paramCount);
    }
    for (uint32_t i = 1; i <= paramCount; ++i) {
        const Multiname& type = readMultiname();
        if (pool_.verbose) out_.format("            paramType[%d]=", i).writeMultiname(&type).write("\n");
    }
    const uint32_t nameIndex = in_.u30();
    const uint8_t flags = in_.u8();
    if (pool_.verbose) {
        out_.format("        name_index=%d", nameIndex);
        // The index is still unchecked at this point, hence the test before the string is fetched
        // for the listing.
        if (nameIndex && nameIndex < pool_.strings.size())
            out_.format(" \"%S\"", pool_.strings[nameIndex].get());
        out_.format("\n        flags=%d\n", flags);
    }

    MethodInfo* method = makeMethod(index, flags, nameIndex);
    method->id = int32_t(index);
    // Added rather than assigned, to keep what `makeMethod` has already set.
    method->flags |= flags;
    method->paramCount = int32_t(paramCount);
    method->signaturePos = signaturePos;
    if (method->is(MethodInfo::kHasOptional)) {
        const uint32_t optionalCount = in_.u30();
        // A method that claims optional parameters must have at least one, and no more than its
        // parameters: with two parameters, 1 or 2.
        if (!optionalCount || optionalCount > paramCount) in_.fail(ErrorId::kCorruptKob);
        method->optionalCount = int32_t(optionalCount);
        for (uint32_t i = 0; i < optionalCount; ++i) {
            // The default's index and its kind byte are stepped over without a check of what they
            // refer to.
            in_.u30();
            in_.u8();
        }
    }
    if (method->is(MethodInfo::kHasParamNames)) {
        for (uint32_t i = 0; i < paramCount; ++i) in_.u30();
    }
    return method;
}

// The file's native flag alone picks the type of the object, and `parseMethodBody` relies on that
// for its cast.
MethodInfo* KobParser::makeMethod(uint32_t index, uint8_t flags, uint32_t nameIndex) {
    if (flags & MethodInfo::kNative) {
        const Entry* entry =
            natives_ && index < natives_->methods.size() ? natives_->methods[index] : nullptr;
        // Reached by a movie's code, which has no table, and by a library method whose entry is
        // null or beyond the table.
        if (!entry) in_.fail(ErrorId::kNativeInLoadedCode);
        auto* method = gcNew<NativeMethod>(core_.gc, 0, &pool_, *entry);
        method->flags = MethodInfo::kAbstract;
        return method;
    }
    auto* method = gcNew<BytecodeMethod>(core_.gc, 0, &pool_);
    // Index 0 passes as a method without a name.
    method->setNaming(MethodInfo::Naming::kFunction, checkIndex(nameIndex, pool_.strings.size()));
    return method;
}

// --- Metadata

void KobParser::parseMetadataInfos() {
    const uint32_t count = beginSection("metadata_count");
    for (uint32_t i = 0; i < count; ++i) {
        // The position is that of the entry's name, where a MetadataReader starts. Both lists grow
        // together, so one metadata index fits either.
        pool_.metadata.push_back(in_.position());
        annotations_.push_back(parseMetadataInfo());
    }
}

KobParser::Annotation KobParser::parseMetadataInfo() {
    String* name = pool_.strings[checkNonZeroIndex(in_.u30(), pool_.strings.size())];
    Annotation annotation;
    if (name->view() == u"NeedsDxns") annotation.methodFlags = MethodInfo::kNeedsDxns;
    if (name->view() == u"VerboseVerify") annotation.methodFlags = MethodInfo::kVerboseVerify;
    // The name alone decides, whatever its arguments, and only in a builtin pool; in a movie the
    // same metadata has no effect here.
    if (pool_.isBuiltin && name->view() == u"Version") annotation.since = Since::kVersion10;

    if (pool_.verbose) out_.format("    %S", name);
    const uint32_t itemCount = in_.count();
    for (uint32_t i = 0; i < itemCount; ++i) {
        // Key before value, as in the file. The indexes are not checked; a MetadataReader gives an
        // empty text for one out of range.
        const uint32_t key = in_.u30(), value = in_.u30();
        if (pool_.verbose) out_.format("%c%d,%d", i ? ' ' : '(', key, value);
    }
    if (pool_.verbose) out_.write(itemCount ? ")\n" : "\n");
    return annotation;
}

// --- Bodies

void KobParser::parseMethodBodies() {
    const uint32_t count = beginSection("bodies_count");
    for (uint32_t i = 0; i < count; ++i) parseMethodBody();
}

void KobParser::parseMethodBody() {
    beginItem();
    MethodInfo* method = checkMethodIndex(in_.u30());
    MethodBody body{};
    // The fields stand in the order of the file, so this list must not be rearranged.
    for (uint32_t* field :
         {&body.maxStack, &body.localCount, &body.initScopeDepth, &body.maxScopeDepth, &body.codeLength}) {
        *field = in_.u30();
    }
    // There must be more locals than parameters: two parameters need at least three locals.
    if (body.localCount <= uint32_t(method->paramCount)) in_.fail(ErrorId::kCorruptKob);
    if (!body.codeLength) in_.fail(ErrorId::kInvalidCodeLength, body.codeLength);
    body.codePos = in_.position();
    // Steps over the code, which also proves that all of it lies within the file.
    in_.take(body.codeLength);
    if (pool_.verbose) {
        out_.format(
            "    %d:method[%d] max_stack=%d local_count=%d init_scope_depth=%d max_scope_depth=%d "
            "code_length=%d",
            itemOffset_, method->id, body.maxStack, body.localCount, body.initScopeDepth, body.maxScopeDepth,
            body.codeLength);
    }
    if (parseHandlers()) method->flags |= MethodInfo::kHasExceptions;

    // Must come before the cast below, since a native method is no BytecodeMethod.
    if (method->is(MethodInfo::kNative)) in_.fail(ErrorId::kNativeWithBody, method);
    if (method->declaringTraits && method->declaringTraits->isInterface())
        in_.fail(ErrorId::kInterfaceWithBody, method);
    auto* bytecode = static_cast<BytecodeMethod*>(method);
    // A method's first body is never replaced; a second one is a fault.
    if (bytecode->hasBody()) in_.fail(ErrorId::kDuplicateBody, method);
    bytecode->body = body;

    // Peeks at the number of traits. With none and no activation needed, the cursor is already
    // past the section. Otherwise it goes back, so that `parseTraits` finds the count; a method
    // that needs an activation gets a type even with no traits.
    const uint32_t traitsPos = in_.position();
    if (!in_.u30() && !method->is(MethodInfo::kNeedActivation)) return;
    in_.seek(traitsPos);
    method->activationTraits = parseTraits({.ns = core_.publicNamespace,
                                            .name = core_.internString(method->name()),
                                            .flags = Traits::kFinal | Traits::kActivation,
                                            .nativeSize = sizeof(ScriptObject)});
}

// Only checks them: the verifier makes the table.
uint32_t KobParser::parseHandlers() {
    const uint32_t count = in_.count();
    if (pool_.verbose) out_.format(" exception_count=%d\n", count);
    for (uint32_t i = 0; i < count; ++i) {
        const uint32_t from = in_.u30(), to = in_.u30(), target = in_.u30();
        const Multiname& type = readMultiname();
        // Index 0 yields `anyName_` itself, so the listing compares addresses to print "(none)"
        // for a handler without a variable.
        const Multiname& name = readMultiname();
        if (!pool_.verbose) continue;
        out_.format("            exception[%d] from=%d to=%d target=%d type=", i, from, to, target);
        out_.writeMultiname(&type).write(" name=");
        (&name == &anyName_ ? out_.write("(none)") : out_.writeMultiname(&name)).write("\n");
    }
    return count;
}

// The first definition of a name stays.
void KobParser::declareDefinitions(MethodInfo* script) {
    Domain& domain = *pool_.domain;
    for (const TraitEntry& entry : script->declaringTraits->entries()) {
        String* name = pool_.multiname(entry.name).name;
        Namespace* ns = pool_.multiname(entry.name).getNamespace();
        // Private names stay with the pool and never enter the domain's tables.
        if (ns->isPrivate()) {
            pool_.privateScripts.addIfAbsent(name, ns, script, entry.since);
            continue;
        }
        // A slot is entered if this table lacks its name. Other kinds are first looked up through
        // the domain and left out if a script is found.
        if (entry.isSlot() || !domain.getNamedScript(pool_.multiname(entry.name)))
            domain.namedScripts.addIfAbsent(name, ns, script, entry.since);
        if (entry.kind == TraitKind::kClass)
            domain.namedTraits.addIfAbsent(name, ns, pool_.instanceTraits[entry.subject], entry.since);
    }
}

// --- Indexes

uint32_t KobParser::checkIndex(uint32_t index, size_t count) const {
    return index ? checkNonZeroIndex(index, count) : 0;
}

uint32_t KobParser::checkNonZeroIndex(uint32_t index, size_t count) const {
    // The size includes entry 0, so a list of size 5 takes indexes 1 to 4.
    if (!index || index >= count) in_.fail(ErrorId::kPoolIndexRange, index, uint32_t(count));
    return index;
}

String* KobParser::readString() {
    const uint32_t index = checkIndex(in_.u30(), pool_.strings.size());
    return index ? pool_.strings[index].get() : nullptr;
}

Namespace* KobParser::readNamespace() {
    const uint32_t index = checkIndex(in_.u30(), pool_.namespaces.size());
    return index ? pool_.namespaces[index].get() : nullptr;
}

const Multiname& KobParser::multinameAt(uint32_t index) const {
    return checkIndex(index, pool_.multinames.size()) ? pool_.multinames[index] : anyName_;
}

// For places that need one definite name: index 0, an unqualified multiname, and one lacking its
// name or namespace are all faults.
uint32_t KobParser::readQNameIndex() {
    const uint32_t index = checkNonZeroIndex(in_.u30(), pool_.multinames.size());
    const Multiname& name = pool_.multinames[index];
    if (!name.isQualified() || !name.name || !name.getNamespace())
        in_.fail(ErrorId::kPoolEntryWrongType, index);
    return index;
}

MethodInfo* KobParser::checkMethodIndex(uint32_t index) const {
    // Methods count from 0 and have no "none" entry, so 0 is an ordinary index here.
    if (index >= pool_.methods.size()) in_.fail(ErrorId::kMethodIndexRange, index, pool_.methods.size());
    return pool_.methods[index];
}

}  // namespace ork2
