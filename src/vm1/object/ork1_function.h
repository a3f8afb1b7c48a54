#pragma once

#include <memory>
#include <span>

#include "foundation/strings/char_buffer.h"
#include "vm1/object/code_cache.h"
#include "vm1/object/ork1_object.h"
#include "vm1/object/ork1_scope.h"

class Movie;

// What the code of a movie can reach: all that has arrived. Not the first byte, which is no code: every
// address in there counts as one of the movie.
std::span<const uint8_t> reachOfCode(const Movie& movie);

// A function of a script: where its definition lies, and the surroundings it was defined in.
//
// Its body stays in the movie's bytes, which the function keeps, or in a copy that it owns.
class Ork1Function final : public Ork1Object {
  public:
    explicit Ork1Function(Player& player);
    ~Ork1Function() override;
    bool isFunction() const override { return true; }

    // What an action that defines a function hands over. The header has been found complete.
    struct Definition {
        const uint8_t* header;  // from the parameter count on
        const uint8_t* body;    // behind the record
        uint32_t bodySize;
        uint32_t position;  // of the body in the movie
        bool hasRegisters;
        Movie* movie;  // whose bytes these are, or null
        Ork1ConstantPool* constantPool;
        Ork1ScopeNode* scopeChain;
        Ork1CodeCache* decoded;  // of the code around it
    };
    bool define(const Definition& definition);  // false: no memory

    enum PreloadFlag : uint16_t {
        kPreloadThis = 0x001,
        kSuppressThis = 0x002,
        kPreloadArguments = 0x004,
        kSuppressArguments = 0x008,
        kPreloadSuper = 0x010,
        kSuppressSuper = 0x020,
        kPreloadRoot = 0x040,
        kPreloadParent = 0x080,
        kPreloadGlobal = 0x100,
        kPreloads = 0x1D5,  // all of them
    };

    // The body's first instruction, once it has run outside all blocks under that version; else null.
    Ork1Instruction* startFor(int32_t version) const { return version == startVersion_ ? start_ : nullptr; }
    void setStart(Ork1Instruction* start, int32_t version) {
        GC::writeBarrier(&start_, start);
        startVersion_ = version;
    }

    // Read once from the definition, so that calls need not.
    struct Parameter {
        uint8_t registerNumber;  // 0: a member of the activation
        Ork1Atom name;           // interned
    };

    const uint8_t* body = nullptr;
    std::shared_ptr<const void> movieCode;  // that the body lies in
    std::unique_ptr<uint8_t[]> ownCode;
    std::span<const uint8_t> reach;  // the bytes around the body that its code may use
    Member<Ork1ConstantPool> constantPool;
    Member<Ork1ScopeNode> scopeChain;
    Member<Ork1CodeCache> decoded;
    uint32_t bodyPosition = 0;  // of the first action
    uint32_t bodySize = 0;
    uint16_t preloadFlags = 0;
    uint8_t registerCount = 0;
    bool hasRegisters = false;  // made by the second form of definition
    bool needsActivation = true;
    uint8_t instanceMembers = 0;  // of the object that it has constructed last
    uint32_t parameterCount = 0;
    Parameter* parameters = nullptr;  // collected
    CharBuffer parameterText;         // for the debugger
    AtomMember1 ownerName = Ork1Atom::undefined();

  private:
    int32_t startVersion_ = 0;
    Ork1Instruction* start_ = nullptr;  // collected
};
