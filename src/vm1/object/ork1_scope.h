#pragma once

#include <cstdint>

#include "memory/member.h"
#include "vm1/object/clip_handle.h"
#include "vm1/object/ork1_atom.h"
#include "vm1/object/ork1_object.h"

// A link of the chain of objects in which the first script machine looks up variables, innermost first.
//
// A clip is named through its handle, so a clip that takes the place of an old one takes its place here too.
// The object of a With or catch block leaves the chain when the code leaves the block.
class Ork1ScopeNode final : public GCRefCounted {
  public:
    static constexpr uint32_t kMaxLength = 16;

    // In front of `next`, which is the answer when it is full already, or when there is no memory.
    static Ork1ScopeNode* create(Ork1Object* object, Ork1ScopeNode* next, const uint8_t* rangeStart = nullptr,
                                 const uint8_t* rangeEnd = nullptr);

    Ork1Object* resolve() const { return clip_ ? clip_->resolve() : object_.get(); }        // null: gone
    Ork1Object* plainObject() const { return object_; }                                     // null for a clip
    Ork1Object* heldObject() const { return clip_ ? clip_->heldObject() : object_.get(); }  // as it is
    // Around the first clip of the chain, which has gone: the movie that the code still belongs to, or null.
    static Movie* movieAround(const Ork1ScopeNode* chain);
    Ork1ScopeNode* next() const { return next_; }
    uint32_t length() const { return length_; }  // of the chain from here on
    const uint8_t* rangeStart() const { return rangeStart_; }
    const uint8_t* rangeEnd() const { return rangeEnd_; }

    // For a link that no chain leads to.
    void placeBefore(Ork1ScopeNode* next) {
        next_ = next;
        length_ = next ? next->length_ + 1 : 1;
    }

    // The chain without the blocks that code at the address has left.
    static Ork1ScopeNode* popExpired(Ork1ScopeNode* chain, const uint8_t* address) {
        while (chain && chain->rangeStart_ && (address < chain->rangeStart_ || address >= chain->rangeEnd_)) {
            chain = chain->next_;
        }
        return chain;
    }

    Ork1ScopeNode(Ork1Object* object, Ork1ScopeNode* next) : object_(object) { placeBefore(next); }
    ~Ork1ScopeNode() override = default;

  private:
    Member<Ork1Object> object_;
    Member<ClipHandle> clip_;  // null for objects that are no clip
    Member<Ork1ScopeNode> next_;
    const uint8_t* rangeStart_ = nullptr;  // in the bytes of the code; null for frames and functions
    const uint8_t* rangeEnd_ = nullptr;
    uint32_t length_ = 1;
};

// The texts that code names by their number; `count` atoms follow the record.
struct Ork1ConstantPool {
    uint32_t count = 0;
    Ork1Atom* atoms() { return reinterpret_cast<Ork1Atom*>(this + 1); }
};
