#pragma once

#include <cstdint>

#include "foundation/strings/byte_text.h"
#include "memory/member.h"
#include "vm1/object/ork1_atom.h"

class Player;

// A text of the first script machine: UTF-16, never changed once it is made.
//
// Joining copies nothing: the result links its left part and shares the characters of the right one, and
// becomes flat when its characters are first asked for. Texts of movies below version 6 are `legacy`: they
// stand for bytes of the system's old encoding, and above 127 they never equal a Unicode text. The player's
// empty string stands for every empty result.
class Ork1String final : public GCFinalizable {
  public:
    Ork1String() = default;  // empty; made by the functions below

    // Longest text. Joining beyond it fails, and with it the script.
    static constexpr uint32_t kMaxLength = 0x0FFFFFFF;

    // --- Makers; all answer the player's empty string for an empty text, and when there is no memory
    static Ork1String* fromCString(Player& player, const char* text, int32_t movieVersion);  // null: empty
    static Ork1String* fromUtf16(Player& player, const char16_t* units, int32_t movieVersion);
    static Ork1String* fromUtf16Length(Player& player, const char16_t* units, uint32_t count,
                                       int32_t movieVersion);  // ends at a 0 unit
    static Ork1String* copyOf(GC* gc, const char16_t* units, uint32_t length,
                              bool legacy);                          // null: no memory
    static Ork1String* concat(Ork1String* left, Ork1String* right);  // null: too long, or no memory
    Ork1String* substring(int32_t start, int32_t end);               // end -1: to the end. Clamps nothing
    Ork1String* toUpperCase();
    Ork1String* toLowerCase();

    // --- Readers
    uint32_t length() const { return length_; }
    bool isLegacy() const { return legacy_; }
    const char16_t* chars() {  // with a 0 unit behind them
        if (left_) flatten();
        return chars_;
    }
    double charCodeAt(int32_t index);  // behind the end NaN, in a legacy text 0
    const char* utf8();                // kept with the string; never null
    OwnedText toUtf8Copy();            // null for an empty string
    OwnedText toCStringCopy();         // the same in the string's own encoding

    // Three-way. An empty string comes after all others.
    static int32_t compare(Ork1String* a, Ork1String* b);
    int32_t compareUtf16(const char16_t* units, bool legacy);
    bool rangeEquals(int32_t start, int32_t end, Ork1String* other);

    // --- Names. What a lookup by name would have to find out each time stays with the interned string.
    Ork1String* lowerName() { return lowerName_ ? lowerName_.get() : toLowerCaseInterned(); }
    struct NameInfo {
        bool known = false;
        bool isSpecial = false;     // "__proto__", "__resolve" or an event handler: stores have side effects
        bool isPlain = false;       // no path, and its member means nothing to the machine
        bool hasSeparator = false;  // ".", ":" or "/": it is a path
        int8_t clipProperty = -1;   // "_x" and so on
        int8_t event = -1;          // "onLoad" and so on
        int32_t arrayIndex = -1;    // of an element's name
    };
    const NameInfo& nameInfo(Player& player) { return info_.known ? info_ : findNameInfo(player); }
    bool isKnownAsPlain() const { return info_.isPlain; }

    // What the records of its members hold: its address, or for the name of an element elementKey().
    uint32_t key() const { return key_; }
    static constexpr uint32_t elementKey(int32_t index) { return uint32_t(index) << 1 | 1; }
    // One or two of 32, the same whatever the case of the letters; none when it is not interned.
    uint32_t nameBits() const { return nameBits_; }
    static constexpr uint32_t kElementBit = 1;
    bool isInterned() const { return nameBits_; }
    void becomeInterned();  // for the intern table

  private:
    static Ork1String* make(GC* gc, uint32_t length, bool legacy);  // with room for its units
    void flatten();
    template <char16_t (*map)(char16_t)>
    Ork1String* mapped();
    Ork1String* toLowerCaseInterned();
    const NameInfo& findNameInfo(Player& player);

    uint32_t length_ = 0;  // of the whole text, the left part included
    uint32_t key_ = toWord(this);
    Member<Ork1String> left_;
    char16_t* chars_ = nullptr;  // collected
    OwnedText utf8_;             // plain memory
    Member<Ork1String> lowerName_;
    NameInfo info_;
    bool legacy_ = false;
    uint32_t nameBits_ = 0;

  public:
    // Number of the record that the name had in the object it was last found in: members of like objects have
    // like places. A guess, to be checked.
    uint32_t recordHint = 0;
};

inline bool Ork1Atom::isNonEmptyName() const {
    const Ork1Atom value = plain();
    return value.tag() == kName && value.text()->length() != 0;
}
