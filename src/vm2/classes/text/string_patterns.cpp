// The methods of String that take a pattern. Given a text, search and match compile it; replace and split
// take it letter by letter.

#include "vm2/classes/arrays/array.h"
#include "vm2/classes/heap_scratch.h"
#include "vm2/classes/text/regexp.h"
#include "vm2/classes/text/string.natives.h"
#include "vm2/classes/text/string_class.h"
#include "vm2/core/number_text.h"
#include "vm2/exec/native.h"

namespace ork2 {

namespace {

// A RegExp is returned as it is, so its `global` and `lastIndex` are the script's own and changes
// to them stay visible. Any other value is turned into text and compiled into a new object.
RegExpObject* toRegExp(NativeCall& call, Atom pattern) {
    if (RegExpObject* regExp = RegExpObject::from(call.core, pattern)) return regExp;
    String* source = call.core.string(pattern);
    auto* regExp = static_cast<RegExpObject*>(RegExpClass::of(call.toplevel()).newInstance());
    regExp->initialize(source, call.core.names.empty);
    return regExp;
}

Subject subjectOf(NativeCall& call, String* text) {
    return RegExpClass::of(call.toplevel()).subjectOf(text);
}

// --- match

// The texts up to the first empty match.
ArrayObject* matchAll(NativeCall& call, RegExpObject* regExp, const Subject& subject) {
    ArrayObject* result = ArrayObject::make(call.toplevel());
    // The search has to begin at the front, whatever `lastIndex` a script has left; the old value
    // is needed again after the loop.
    const int32_t before = std::exchange(regExp->lastIndex, 0);
    // `next` moves `lastIndex` on to each match's end, which drives the loop, so `regExp` has to
    // be global. An empty match would leave `lastIndex` in place and be found again forever, hence
    // it ends the loop.
    for (Match match; (match = regExp->next(subject)) && match.length();) {
        result->push(groupValue(call.core, subject, match, 0));
    }
    // For "aab" and a global /a/ with `lastIndex` 0 before, the last, failing search leaves 0
    // again, so scripts then read 1.
    if (regExp->lastIndex == before) ++regExp->lastIndex;
    return result;
}

// --- replace

// The group that the digits at the start of `text` name, and how many of them do; {0, 0} when none.
std::pair<uint32_t, size_t> groupReference(Text text, uint32_t groupCount) {
    const auto digit = [text](size_t at) {
        return at < text.size() ? MathUtils::digitValue(text[at]) : MathUtils::kNoDigit;
    };
    // `groupCount` includes group 0, the whole match, which digits cannot name.
    const auto isGroup = [groupCount](uint32_t number) { return number >= 1 && number < groupCount; };
    // `digitValue` has values for letters too, so 10 and above is no decimal digit.
    if (digit(0) >= 10) return {};
    // Two digits win if they name a group. With a count of 13, "12" is group 12; with a count of 3
    // it is group 1, and the "2" stays behind as plain text. "01" names group 1 and uses both
    // digits.
    if (digit(1) < 10 && isGroup(digit(0) * 10 + digit(1))) return {digit(0) * 10 + digit(1), 2};
    if (isGroup(digit(0))) return {digit(0), 1};
    return {};
}

// What a "$" and the text `behind` it stand for; takes from `behind` what it has used.
Text expandDollar(Text& behind, Text subject, Match match) {
    // A group that took no part has no range to cut, so it stands for nothing.
    const auto groupUnits = [&](uint32_t group) {
        return match.tookPart(group) ? subject.substr(match.start(group), match.length(group)) : Text();
    };
    // The unit is removed only if it is the wanted one, so the tests below can follow each other
    // on the same text.
    const auto take = [&behind](char16_t unit) {
        return behind.starts_with(unit) && (behind.remove_prefix(1), true);
    };
    if (take('$')) return u"$";
    if (take('&')) return groupUnits(0);
    if (take('`')) return subject.substr(0, match.start());
    if (take('\'')) return subject.substr(match.end());
    const auto [group, digits] = groupReference(behind, match.groupCount());
    behind.remove_prefix(digits);
    // A "$" before anything else stands for itself, and `behind` is left untouched.
    return digits ? groupUnits(group) : u"$";
}

// `replacement` is a view of its own that shrinks from the front, while the caller's stays whole.
// As `expandDollar` takes what it has used, the search goes on behind it: "$$1" gives "$1" and not
// group 1.
void appendExpanded(StringBuilder& out, Text replacement, Text subject, Match match) {
    for (size_t dollar; (dollar = replacement.find('$')) != Text::npos;) {
        out.append(replacement.substr(0, dollar));
        replacement.remove_prefix(dollar + 1);
        out.append(expandDollar(replacement, subject, match));
    }
    out.append(replacement);
}

// No search begins behind `lastStart`. appendReplacement(out, match) may run scripts.
template <class Append>
String* replaceMatches(RegExpObject* regExp, const Subject& subject, int64_t lastStart,
                       Append appendReplacement) {
    OrkCore& core = regExp->core();
    const Text text = subject.text->view();
    StringBuilder out(core.gc);
    bool found = false;
    uint32_t copied = 0;
    // `from` is where the next search begins, `copied` how far the text has been written out.
    // `found` is set only after a full round, since the break skips it, and it stops a RegExp that
    // is not global after one match.
    for (uint32_t from = 0; from <= lastStart && (regExp->global || !found); found = true) {
        // This searches through the pattern and not through `next`, so `lastIndex` is neither read
        // nor changed.
        const Match match = regExp->pattern().find(core, subject, from);
        if (!match) break;
        out.append(text.substr(copied, match.start() - copied));
        copied = match.end();
        // After an empty match the search must move on by a character or it would find the same
        // place again; `copied` stays, so that character is written in the next round. With "-"
        // for each empty match, "ab" becomes "-a-b-", or "-a-b" if no search may begin at the end.
        from = match.length() ? copied : subject.nextCharacter(copied);
        appendReplacement(out, match);
    }
    // Without a match no new string is built.
    return found ? out.append(text.substr(copied)).finish() : subject.text;
}

String* replaceWithString(RegExpObject* regExp, const Subject& subject, const String* replacement) {
    return replaceMatches(regExp, subject, subject.text->length(), [&](StringBuilder& out, Match match) {
        appendExpanded(out, replacement->view(), subject.text->view(), match);
    });
}

// function(match, group..., position, text). No search begins at the text's end.
String* replaceWithFunction(RegExpObject* regExp, const Subject& subject, ScriptObject* function) {
    constexpr uint32_t kBesidesGroups = 3;  // receiver, position and text
    OrkCore& core = regExp->core();
    // For an empty text this passes -1, so there is no search and no call. That needs the signed
    // 64-bit type.
    return replaceMatches(regExp, subject, int64_t{subject.text->length()} - 1,
                          [&](StringBuilder& out, Match match) {
                              const uint32_t groups = match.groupCount();
                              // With one group besides the whole match, `groups` is 2 and there
                              // are 5 places: receiver, match, group, position, text. The call is
                              // told 4, as the receiver does not count.
                              const HeapScratch<Atom> argv(core.gc, groups + kBesidesGroups);
                              // At least three places are asked for, so an empty scratch can only
                              // mean that the allocation failed.
                              if (argv.empty()) core.throwOutOfMemory();
                              argv[0] = Atom::undefined();
                              for (uint32_t group = 0; group < groups; ++group)
                                  argv[1 + group] = groupText(core, subject, match, group)->atom();
                              argv[1 + groups] = core.uintToAtom(match.start());
                              argv[2 + groups] = subject.text->atom();
                              out.append(core.string(function->call(int32_t(argv.size()) - 1, argv.data())));
                          });
}

// One of `replacement` and `function` is given. "$" means nothing here.
String* replaceFirst(OrkCore& core, String* text, String* wanted, String* replacement,
                     ScriptObject* function) {
    // Only the first occurrence is replaced, and the function is not called when there is none.
    const int32_t at = text->indexOf(wanted->view());
    if (at < 0) return text;
    if (function) {
        Atom argv[] = {Atom::undefined(), wanted->atom(), core.intToAtom(at), text->atom()};
        replacement = core.string(function->call(std::size(argv) - 1, argv));
    }
    StringBuilder out(core.gc);
    return out.append(text->view().substr(0, at))
        .append(replacement)
        .append(text->view().substr(at + wanted->length()))
        .finish();
}

// --- split

// What does not fit the limit is dropped.
struct Pieces {
    // A limit of 0 is full from the start, so nothing is ever added.
    bool full() const { return array->length() >= limit; }
    void add(Atom piece) const {
        // Each piece gives the core a chance to interrupt, as a long text can yield very many.
        array->core().checkInterrupt();
        if (!full()) array->push(piece);
    }
    void add(uint32_t start, uint32_t end) const {
        add(textBetween(array->core(), text, start, end)->atom());
    }

    ArrayObject* array;
    String* text;
    uint32_t limit;
};

void splitAtText(Pieces pieces, Text separator) {
    const Text text = pieces.text->view();
    // An empty separator would be found at `start` again and again without moving on, so it has
    // its own loop. It cuts by units, which splits a surrogate pair in two.
    if (separator.empty()) {
        for (uint32_t at = 0; at < text.size() && !pieces.full(); ++at) pieces.add(at, at + 1);
        return;
    }
    uint32_t start = 0;
    // "a,b," at "," gives 0 to 1, then 2 to 3, and behind the loop the empty piece from 4 to 4.
    for (int32_t at; !pieces.full() && (at = pieces.text->indexOf(separator, int32_t(start))) >= 0;) {
        pieces.add(start, uint32_t(at));
        start = uint32_t(at + separator.size());
    }
    pieces.add(start, uint32_t(text.size()));
}

// The groups of each match become pieces too. An empty match ends the splitting, but an empty source splits
// into characters.
void splitAtPattern(Pieces pieces, Pattern& pattern) {
    OrkCore& core = pieces.array->core();
    // Positions are found in `subject` but cut from `pieces.text`, so both must agree unit for
    // unit.
    const Subject subject = RegExpClass::of(pieces.array->toplevel()).subjectOf(pieces.text);
    const uint32_t length = subject.text->length();
    uint32_t start = 0;
    if (pattern.source->empty()) {
        while (start < length && !pieces.full()) {
            const uint32_t first = std::exchange(start, subject.nextCharacter(start));
            pieces.add(first, start);
        }
        return;
    }
    // Only matches with a length get past the condition, so `start` grows each round. "a1b2" split
    // at /(\d)/ gives "a", "1", "b", "2" and a last empty piece.
    for (Match match; !pieces.full() && (match = pattern.find(core, subject, start)) && match.length();
         start = match.end()) {
        pieces.add(start, match.start());
        for (uint32_t group = 1; group < match.groupCount(); ++group)
            pieces.add(groupValue(core, subject, match, group));
    }
    pieces.add(start, length);
}

}  // namespace

// The search starts at 0 and ignores both `global` and `lastIndex`.
int32_t StringNatives::search(NativeCall& call, String* self, Atom pattern) {
    RegExpObject* regExp = toRegExp(call, pattern);
    const Match match = regExp->pattern().find(call.core, subjectOf(call, self), 0);
    return match ? int32_t(match.start()) : -1;
}

ArrayObject* StringNatives::match(NativeCall& call, String* self, Atom pattern) {
    RegExpObject* regExp = toRegExp(call, pattern);
    // Without a match, a global RegExp gives an empty array, the other kind null.
    return regExp->global ? matchAll(call, regExp, subjectOf(call, self)) : regExp->exec(self);
}

String* StringNatives::replace(NativeCall& call, String* self, Atom pattern, Atom replacement) {
    OrkCore& core = call.core;
    ScriptObject* function = core.istype(replacement, core.traits.function) ? replacement.object() : nullptr;
    // `text` is null exactly when there is a function, which `replaceFirst` relies on to tell the
    // two apart. The replacement is converted before the pattern is.
    String* text = function ? nullptr : core.string(replacement);
    RegExpObject* regExp = RegExpObject::from(core, pattern);
    if (!regExp) return replaceFirst(core, self, core.string(pattern), text, function);
    const Subject subject = subjectOf(call, self);
    return function ? replaceWithFunction(regExp, subject, function)
                    : replaceWithString(regExp, subject, text);
}

ArrayObject* StringNatives::split(NativeCall& call, String* self, Atom separator, uint32_t limit) {
    const Pieces pieces{ArrayObject::make(call.toplevel()), self, limit};
    // An empty text is its own single piece, whatever the separator; with a limit of 0, `add`
    // drops it and the array stays empty.
    if (self->empty() || pieces.full()) {
        pieces.add(self->atom());
    } else if (RegExpObject* regExp = RegExpObject::from(call.core, separator)) {
        splitAtPattern(pieces, regExp->pattern());
    } else {
        splitAtText(pieces, call.core.string(separator)->view());
    }
    return pieces.array;
}

}  // namespace ork2
