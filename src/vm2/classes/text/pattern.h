#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "memory/member.h"
#include "memory/plain_account.h"
#include "vm2/core/string.h"

// Regular expressions over the machine's own text, by PCRE2's 16-bit library. Positions are those of scripts.

struct pcre2_real_code_16;

namespace ork2 {

class OrkCore;

// The library needs well-formed UTF-16: the text itself, or a copy with U+FFFD in the place of lone
// surrogates.
String* wellFormed(String* text);

// A text that is being searched, in its well-formed copy. Results are cut from the original.
struct Subject {
    uint32_t nextCharacter(uint32_t at) const;  // behind a whole pair

    String* const text;
    const Text units;
};

// Where the groups lie, up to the last one that took part; group 0 is the whole match. Empty for no match. It
// is valid until the next search with any pattern, so not beyond a call of a script.
class Match {
  public:
    Match() = default;
    explicit Match(std::span<const size_t> offsets) : offsets_(offsets) {}

    explicit operator bool() const { return !offsets_.empty(); }
    uint32_t groupCount() const { return uint32_t(offsets_.size() / 2); }
    bool tookPart(uint32_t group) const { return group < groupCount() && offsets_[2 * group] != SIZE_MAX; }
    uint32_t start(uint32_t group = 0) const { return uint32_t(offsets_[2 * group]); }
    uint32_t end(uint32_t group = 0) const { return uint32_t(offsets_[2 * group + 1]); }
    uint32_t length(uint32_t group = 0) const { return end(group) - start(group); }

  private:
    std::span<const size_t> offsets_;
};

// A compiled source. It never changes, so RegExp objects share it. One that did not compile matches nothing.
class Pattern final : public GCRefCounted {
  public:
    enum Option : uint8_t { kIgnoreCase = 1, kMultiline = 2, kDotAll = 4, kExtended = 8 };

    struct NamedGroup {
        Text name;
        uint32_t group;
    };

    Pattern(String* source, uint8_t options);
    ~Pattern() override;

    // The first match that starts at `from` or later. A long search lets the script's time limit strike.
    Match find(OrkCore& core, const Subject& subject, uint32_t from);

    // Only a source that writes a group as (?P<name>...) has any.
    uint32_t namedGroupCount() const { return namedGroupCount_; }
    NamedGroup namedGroup(uint32_t index) const;

    const Member<String> source;
    const uint8_t options;

  private:
    void considerMachineCode(size_t subjectLength);
    int search(Text units, size_t from, size_t lastStart);

    pcre2_real_code_16* code_ = nullptr;
    pcre2_real_code_16* askingCode_ = nullptr;  // the same, for searches that take long; or null
    uint32_t libraryOptions_ = 0;
    uint32_t groupCount_ = 0, namedGroupCount_ = 0;
    uint32_t searchesUntilMachineCode_ = 0;  // 0: it has it, or never will
    PlainAccount::Share machineCode_;        // empty: it has none
    bool dependsOnStart_ = false;            // \G: the search cannot be split
};

}  // namespace ork2
