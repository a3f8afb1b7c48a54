/*
 * Gives scripts their regular expressions: it turns a source and flags into a shared compiled
 * pattern, searches with it and builds result arrays. Each search takes its text through
 * subjectOf, which supplies well-formed units, and then through next, which keeps lastIndex up to
 * date. Results are cut from the original text at the positions found in the well-formed one. The
 * class object holds two caches of patterns and remembers the last text that had to be mended.
 */
#include "vm2/classes/text/regexp.h"

#include "vm2/classes/arrays/array.h"
#include "vm2/classes/text/regexp.natives.h"
#include "vm2/classes/text/string_class.h"
#include "vm2/core/unicode_utils.h"
#include "vm2/exec/native.h"

namespace ork2 {

namespace {

// From the second slash on that no backslash precedes.
Text flagsInside(Text source) {
    // In /a\/b/gi the slash at 0 is the first, the one at 3 is escaped, and the one at 5 is the
    // second, so "/gi" comes back. The leading slash does no harm, as the caller only looks for
    // letters.
    int slashes = 0;
    for (size_t at = 0; at < source.size(); ++at) {
        if (source[at] == '/' && (at == 0 || source[at - 1] != '\\') && ++slashes == 2)
            return source.substr(at);
    }
    return {};
}

Atom argumentAt(Rest args, size_t index) {
    return index < args.size() ? args[index] : Atom::undefined();
}

}  // namespace

// Positions fit the original because mending replaces one unit by one unit. A group that took no
// part gives an empty string here; groupValue tells it apart as undefined.
String* groupText(OrkCore& core, const Subject& subject, Match match, uint32_t group) {
    if (!match.tookPart(group)) return core.names.empty;
    return textBetween(core, subject.text, match.start(group), match.end(group));
}

Atom groupValue(OrkCore& core, const Subject& subject, Match match, uint32_t group) {
    return match.tookPart(group) ? groupText(core, subject, match, group)->atom() : Atom::undefined();
}

// --- Instances

RegExpObject* RegExpObject::from(OrkCore& core, Atom value) {
    const bool isRegExp = value.isObject() && value.object()->traits()->isSubtypeOf(core.traits.regExp);
    return isRegExp ? static_cast<RegExpObject*>(value.object()) : nullptr;
}

// Null flags mean that none were given, and only then are they sought inside the source. An empty
// string means no flags at all. Unknown and repeated letters have no effect.
void RegExpObject::initialize(String* source, String* flags) {
    const Text letters = flags ? flags->view() : flagsInside(source->view());
    const auto option = [letters](char16_t letter, uint8_t bit) {
        return letters.find(letter) != Text::npos ? bit : 0;
    };
    // This one stays out of the pattern's options, so objects with and without "g" can share a
    // pattern.
    global = option('g', true);
    pattern_ = RegExpClass::of(toplevel())
                   .compile(source, option('i', Pattern::kIgnoreCase) | option('m', Pattern::kMultiline) |
                                        option('s', Pattern::kDotAll) | option('x', Pattern::kExtended));
}

// Shares the compiled pattern instead of compiling again. lastIndex is not taken over.
void RegExpObject::initialize(RegExpObject& model) {
    global = model.global;
    pattern_ = &model.pattern();
}

Pattern& RegExpObject::pattern() {
    // An object that was never initialized gets a pattern that matches the empty string, and its
    // global becomes false.
    if (!pattern_) initialize(core().newString(u"(?:)"), nullptr);
    return *pattern_;
}

Match RegExpObject::next(const Subject& subject) {
    // A negative lastIndex turns into a huge unsigned start, which lies behind the text and so
    // finds nothing.
    const Match match = pattern().find(core(), subject, global ? lastIndex : 0);
    // With /a/g over "ba a" lastIndex goes 2, 4 and, when nothing more is found, back to 0.
    // Without "g" it is neither read nor changed.
    if (global) lastIndex = match ? int32_t(match.end()) : 0;
    return match;
}

ArrayObject* RegExpObject::exec(String* text) {
    RegExpClass& type = RegExpClass::of(toplevel());
    const Subject subject = type.subjectOf(text);
    const Match match = next(subject);
    // The result must be built before any other search, which would overwrite the offsets that
    // match points to.
    return match ? type.resultOf(pattern(), subject, match) : nullptr;
}

Atom RegExpObject::call(int32_t argc, Atom* argv) {
    return Atom::fromObject(exec(argc ? core().string(argv[1]) : core().names.empty));
}

// --- The class

RegExpClass::RegExpClass(VTable* vtable)
    : ClassClosure(vtable),
      indexName_(core().internStringUTF8("index")),
      inputName_(core().internStringUTF8("input")) {
    // The prototype is a RegExpObject itself, so the natives can work on it as on any instance.
    setPrototype(newScriptObject<RegExpObject>(ivtable(), toplevel().objectPrototype()));
}

RegExpClass& RegExpClass::of(const Toplevel& toplevel) {
    return *toplevel.builtinClass<RegExpClass>(CoreClass::kRegExp);
}

Pattern* RegExpClass::compile(String* source, uint8_t options) {
    // The first cache goes by the String's address, so a literal that runs again is found without
    // hashing its text. An equal text in another String misses here but can still find the shared
    // pattern in compileText.
    Member<Pattern>& literal = literals_[(toWord(source) / sizeof(String) + options) % kRecentPatterns];
    if (!literal || literal->options != options || literal->source != source)
        literal = compileText(source, options);
    return literal;
}

Pattern* RegExpClass::compileText(String* source, uint8_t options) {
    // The second cache goes by content. A source that does not compile is kept as well, so it is
    // not compiled anew each time. A collision simply replaces the entry.
    Member<Pattern>& entry = recent_[(std::hash<Text>()(source->view()) + options) % kRecentPatterns];
    if (!entry || entry->options != options || !entry->source->equals(source)) {
        entry = gcNew<Pattern>(gc(), 0, source, options);
    }
    return entry;
}

// Finds the mended units for a text that lies within the last malformed one, so that slices of a
// long text need no copy of their own. Empty means that the caller has to mend the text itself.
std::optional<Text> RegExpClass::mendedUnits(Text part) const {
    // Both are held weakly and either may be gone. Checking this before comparing addresses keeps
    // memory that was used again from passing for the old text.
    const auto* const whole = malformed_ ? static_cast<const String*>(malformed_->get()) : nullptr;
    const auto* const mended = whole ? static_cast<const String*>(mended_->get()) : nullptr;
    if (!mended) return {};
    // For a part that lies before the whole, the subtraction wraps to a huge number, which the
    // next check turns away.
    const size_t start = (toWord(part.data()) - toWord(whole->getData())) / sizeof(char16_t);
    if (start > whole->length() || part.size() > whole->length() - start) return {};
    const Text units = mended->view().substr(start, part.size());
    // A slice may begin or end in the middle of a pair: with a pair at units 4 and 5, one that
    // starts at 5 begins with a lone low half, which the library must not see.
    const bool cutsPairs = !units.empty() && (UnicodeUtils::isLowSurrogate(units.front()) ||
                                              UnicodeUtils::isHighSurrogate(units.back()));
    return cutsPairs ? std::nullopt : std::optional(units);
}

Subject RegExpClass::subjectOf(String* text) {
    if (const std::optional<Text> units = mendedUnits(text->view())) return {text, *units};
    String* const copy = wellFormed(text);
    // Only a text that needed a copy is remembered, and it replaces the one before.
    if (copy != text) {
        malformed_ = GC::getWeakRef(text);
        mended_ = GC::getWeakRef(copy);
    }
    return {text, copy->view()};
}

// A group's name goes straight into the table: one that is called "length" must not cut the result.
ArrayObject* RegExpClass::resultOf(const Pattern& pattern, const Subject& subject, Match match) const {
    // Groups behind the last one that took part get no element: (a)|(b) gives two elements over
    // "a", but three over "b", with undefined in the middle.
    ArrayObject* result = ArrayObject::makeOpen(toplevel(), match.groupCount());
    for (uint32_t group = 0; group < match.groupCount(); ++group)
        result->startElement(group, Value::of(groupValue(core(), subject, match, group)));
    Hashtable& properties = result->getTable();
    // Makes room for index, input and the named groups before anything is added; one named group
    // gives 2 * (2 + 1) = 6.
    properties.initialize(2 * (2 + pattern.namedGroupCount()), Hashtable::Keys::kPropertyNames);
    properties.add(indexName_->atom(), core().uintToAtom(match.start()));
    properties.add(inputName_->atom(), subject.text->atom());
    for (uint32_t i = 0; i < pattern.namedGroupCount(); ++i) {
        const auto [name, group] = pattern.namedGroup(i);
        // A named group that took no part is an empty string here, though its numbered element is
        // undefined.
        properties.add(core().internChars(name)->atom(), groupText(core(), subject, match, group)->atom());
    }
    return result;
}

Atom RegExpClass::call(int32_t argc, Atom* argv) {
    const Rest args(argv + 1, argc);
    // A plain call with a RegExp and no flags hands back that same object, whereas construction
    // makes a new one.
    const bool isOneAlready =
        RegExpObject::from(core(), argumentAt(args, 0)) && argumentAt(args, 1).isUndefined();
    return isOneAlready ? args[0] : construct(argc, argv);
}

// --- Natives

void RegExpNatives::constructor(NativeCall& call, RegExpObject* self, Rest args) {
    OrkCore& core = call.core;
    const Atom source = argumentAt(args, 0), flags = argumentAt(args, 1);
    if (RegExpObject* model = RegExpObject::from(core, source)) {
        // A model brings its own flags, so others beside it are an error. An explicit undefined
        // counts as not given.
        if (!flags.isUndefined()) call.toplevel().throwTypeError(ErrorId::kRegExpFlags);
        return self->initialize(*model);
    }
    String* text = source.isUndefined() ? core.names.empty : core.string(source);
    // The null pointer makes initialize look for flags in the text, so "/a/i" alone ignores case.
    self->initialize(text, flags.isUndefined() ? nullptr : core.string(flags));
}

String* RegExpNatives::get_source(NativeCall&, RegExpObject* self) {
    return self->pattern().source;
}

bool RegExpNatives::get_global(NativeCall&, RegExpObject* self) {
    return self->global;
}

// Like the other option getters, it goes through pattern(), which supplies a pattern where there
// is none yet.
bool RegExpNatives::get_ignoreCase(NativeCall&, RegExpObject* self) {
    return self->pattern().options & Pattern::kIgnoreCase;
}

bool RegExpNatives::get_multiline(NativeCall&, RegExpObject* self) {
    return self->pattern().options & Pattern::kMultiline;
}

bool RegExpNatives::get_dotall(NativeCall&, RegExpObject* self) {
    return self->pattern().options & Pattern::kDotAll;
}

bool RegExpNatives::get_extended(NativeCall&, RegExpObject* self) {
    return self->pattern().options & Pattern::kExtended;
}

int32_t RegExpNatives::get_lastIndex(NativeCall&, RegExpObject* self) {
    return self->lastIndex;
}

void RegExpNatives::set_lastIndex(NativeCall&, RegExpObject* self, int32_t value) {
    self->lastIndex = value;
}

Atom RegExpNatives::exec(NativeCall& call, RegExpObject* self, String* text) {
    return Atom::fromObject(self->exec(orNullText(call.core, text)));
}

// Moves lastIndex just as exec does, but builds no result array.
bool RegExpNatives::test(NativeCall& call, RegExpObject* self, String* text) {
    return bool(self->next(RegExpClass::of(call.toplevel()).subjectOf(orNullText(call.core, text))));
}

}  // namespace ork2
