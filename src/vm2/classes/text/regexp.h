#pragma once

#include <array>
#include <optional>

#include "vm2/classes/text/pattern.h"
#include "vm2/core/object.h"

namespace ork2 {

class ArrayObject;

class RegExpObject : public ScriptObject {
  public:
    RegExpObject(VTable* vtable, ScriptObject* delegate) : ScriptObject(vtable, delegate, 0) {}

    static RegExpObject* from(OrkCore& core, Atom value);  // null for what is no RegExp

    // Without flags, the letters behind a second slash in the source are taken for them.
    void initialize(String* source, String* flags);
    void initialize(RegExpObject& model);

    Pattern& pattern();  // "(?:)" where no constructor has run

    // A global one starts at `lastIndex`, and leaves there the match's end, or 0.
    Match next(const Subject& subject);
    ArrayObject* exec(String* text);  // the groups with `index` and `input`, or null

    Atom call(int32_t argc, Atom* argv) override;

    bool global = false;
    int32_t lastIndex = 0;

  private:
    Member<Pattern> pattern_;
};

class RegExpClass final : public ClassClosure {
  public:
    explicit RegExpClass(VTable* vtable);

    static RegExpClass& of(const Toplevel& toplevel);

    Pattern* compile(String* source, uint8_t options);
    Subject subjectOf(String* text);
    ArrayObject* resultOf(const Pattern& pattern, const Subject& subject, Match match) const;

    Atom call(int32_t argc, Atom* argv) override;

  private:
    static constexpr size_t kRecentPatterns = 64;

    Pattern* compileText(String* source, uint8_t options);
    std::optional<Text> mendedUnits(Text part) const;  // if it is the last text, or a piece of it

    // A literal makes a new RegExp each time it is reached, mostly of the same string.
    std::array<Member<Pattern>, kRecentPatterns> literals_, recent_;
    const Member<String> indexName_, inputName_;
    // The last text that is not well-formed, and its copy: scripts search one text from place to place, or
    // cut off what they have read.
    Member<GCWeakRef> malformed_, mended_;
};

// Undefined for a group that took no part.
Atom groupValue(OrkCore& core, const Subject& subject, Match match, uint32_t group);
// Empty for such a group.
String* groupText(OrkCore& core, const Subject& subject, Match match, uint32_t group);

}  // namespace ork2
