// The parser behind parser.h, a function for each section of the file: the constants in constants.cpp,
// classes, scripts and their members in classes.cpp, the rest in parser.cpp.
//
// A fault jumps out of it, so all that it builds hangs on the pool.
#pragma once

#include "memory/unwind_scope.h"
#include "vm2/core/core.h"
#include "vm2/core/pool.h"
#include "vm2/kob/parser.h"
#include "vm2/kob/static_profiler.h"

namespace ork2 {

class KobParser final : UnwindScope {
  public:
    KobParser(ConstantPool& pool, Toplevel* toplevel, const NativeLibrary* natives);

    void parse();

  private:
    using Section = StaticProfiler::Section;

    // What is known of a type before its members are read.
    struct TypeHead {
        Traits* base = nullptr;
        Namespace* ns = nullptr;
        String* name = nullptr;
        Namespace* protectedNs = nullptr;
        uint32_t flags = 0;
        uint32_t nativeSize = 0;
        uint32_t interfaceCount = 0;
        bool isScript = false;
    };
    // What metadata says to the parser.
    struct Annotation {
        Since since = Since::kAlways;
        uint32_t methodFlags = 0;
    };

    void parseVersion();
    void parseMethodInfos();
    MethodInfo* parseMethodInfo(uint32_t index);
    MethodInfo* makeMethod(uint32_t index, uint8_t flags, uint32_t nameIndex);
    void parseMetadataInfos();
    Annotation parseMetadataInfo();
    void parseMethodBodies();
    void parseMethodBody();
    uint32_t parseHandlers();
    void declareDefinitions(MethodInfo* script);

    void parseCpool();
    template <class List, class Read>
    void parseConstants(Section section, List& list, Read read);
    Namespace* parseNamespace(uint32_t index);
    NamespaceSet* parseNamespaceSet(uint32_t index);
    void parseMultinames();
    ConstantKind parseMultiname(uint32_t index);
    PrintWriter& listConstant(const char* list, uint32_t index, ConstantKind kind);

    void parseInstanceInfos();
    Traits* parseInstanceInfo(uint32_t index);
    Traits* parseBase(const Multiname& className);
    uint32_t countInterfaces(const Multiname& className);
    void addInterfaces(Traits& type, uint32_t listPos);
    void parseClassInfos();
    void parseScriptInfos();
    void bindInitializer(MethodInfo* init, Traits* type, MethodInfo::Naming naming);
    const NativeClass* nativeClass(uint32_t index) const;

    Traits* parseTraits(const TypeHead& head);
    void parseTrait(Traits& type, bool isScript, uint32_t maxSlotId);  // 0: the file's ids are ignored
    Annotation parseTraitMetadata();
    void bindSlot(Traits& type, TraitEntry& entry, uint32_t slotId, uint32_t maxSlotId);
    void checkClassTrait(const TraitEntry& entry, bool isScript);
    void bindMethod(Traits& type, TraitEntry& entry, uint32_t methodFlags);
    void listTrait(const TraitEntry& entry, uint32_t fileId, bool isFinal);

    // Indexes, read and checked. 0 gives null, and as a name "*".
    uint32_t checkIndex(uint32_t index, size_t count) const;
    uint32_t checkNonZeroIndex(uint32_t index, size_t count) const;
    String* readString();
    Namespace* readNamespace();
    const Multiname& readMultiname() { return multinameAt(in_.u30()); }
    const Multiname& multinameAt(uint32_t index) const;
    uint32_t readQNameIndex();
    MethodInfo* checkMethodIndex(uint32_t index) const;

    template <class List>
    void reserve(List& list, uint32_t count) {
        if constexpr (std::is_void_v<decltype(list.reserve(count))>) {
            list.reserve(count);
        } else if (!list.reserve(count)) {
            core_.throwOutOfMemory();
        }
    }

    template <class Parse>
    void measure(Section section, Parse parse) {
        const uint32_t start = in_.position();
        parse();
        if (core_.staticProfiler) core_.staticProfiler->countSection(section, in_.position() - start);
    }

    // The verbose listing gives each item's offset in its section.
    uint32_t beginSection(const char* countLabel);
    void beginItem() { itemOffset_ = in_.position() - sectionStart_; }

    ConstantPool& pool_;
    OrkCore& core_;
    Toplevel* const toplevel_;
    const NativeLibrary* const natives_;
    KobReader in_;
    PrintWriter& out_;
    const Multiname anyName_;
    std::vector<Annotation> annotations_;  // by metadata index
    uint32_t sectionStart_ = 0, itemOffset_ = 0;
};

}  // namespace ork2
