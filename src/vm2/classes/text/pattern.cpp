#include "vm2/classes/text/pattern.h"

#define PCRE2_CODE_UNIT_WIDTH 16
#include <pcre2.h>

#include <algorithm>
#include <cstdio>
#include <new>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "foundation/clock.h"
#include "foundation/patience.h"
#include "vm2/core/core.h"
#include "vm2/core/number_text.h"
#include "vm2/core/unicode_utils.h"

namespace ork2 {

namespace {

// The library refuses what is longer. Only comments could make a pattern so long that it has room for.
constexpr size_t kLongestPattern = 1 << 20;

// What the library works with. There is one script thread, and no search runs inside another.
class Workspace {
  public:
    static Workspace& get() {
        static Workspace workspace;
        return workspace;
    }

    // False when there is no memory.
    bool makeRoomFor(uint32_t groups) {
        constexpr uint32_t kUsualGroups = 32;
        if (results && groups <= room_) return true;
        dropResults();
        room_ = std::max(groups, kUsualGroups);
        results = pcre2_match_data_create(room_, nullptr);
        return results;
    }

    void dropResults() {
        pcre2_match_data_free(results);
        results = nullptr;
    }

    pcre2_compile_context* const compiling = countedCompiling();
    pcre2_match_context* const matching = pcre2_match_context_create(nullptr);
    pcre2_match_data* results = nullptr;

  private:
    static constexpr uint32_t kHeapLimitKiB = 256 << 10;
    static constexpr size_t kStackStart = 32 << 10, kStackLimit = 4 << 20;

    Workspace() {
        pcre2_set_newline(compiling, PCRE2_NEWLINE_LF);
        pcre2_set_max_pattern_length(compiling, kLongestPattern);
        pcre2_set_heap_limit(matching, kHeapLimitKiB);
        pcre2_jit_stack_assign(matching, nullptr, stack_);
        const auto ask = [](pcre2_callout_block*, void*) {
            return patience::isLost() ? PCRE2_ERROR_CALLOUT : 0;
        };
        pcre2_set_callout(matching, ask, nullptr);
    }
    ~Workspace() {
        dropResults();
        pcre2_match_context_free(matching);
        pcre2_compile_context_free(compiling);
        pcre2_jit_stack_free(stack_);
    }

    // What is compiled belongs to the movie.
    static pcre2_compile_context* countedCompiling() {
        pcre2_general_context* const memory = pcre2_general_context_create(
            [](size_t size, void*) { return ::operator new(size, std::nothrow); },
            [](void* block, void*) { ::operator delete(block); }, nullptr);
        pcre2_compile_context* const context = pcre2_compile_context_create(memory);
        pcre2_general_context_free(memory);
        return context;
    }

    pcre2_jit_stack* const stack_ = pcre2_jit_stack_create(kStackStart, kStackLimit, nullptr);
    uint32_t room_ = 0;
};

// Each step of the library may read the whole text, so this many alone take a moment.
constexpr size_t kReadsInAMoment = 1 << 28;
constexpr uint32_t kMostSteps = 10'000'000;

constexpr char16_t kReplacement = 0xFFFD;  // for half a pair

bool splitsPair(Text units, size_t at) {
    return at < units.size() && UnicodeUtils::isLowSurrogate(units[at]);
}

uint32_t libraryOptions(uint8_t options) {
    return PCRE2_UTF | PCRE2_NEVER_BACKSLASH_C | PCRE2_USE_OFFSET_LIMIT |
           (options & Pattern::kIgnoreCase ? PCRE2_CASELESS : 0) |
           (options & Pattern::kMultiline ? PCRE2_MULTILINE : 0) |
           (options & Pattern::kDotAll ? PCRE2_DOTALL : 0) |
           (options & Pattern::kExtended ? PCRE2_EXTENDED : 0);
}

constexpr size_t kEscapeLength = 6;  // of "\uXXXX"

// The unit that such an escape names at this place.
std::optional<char16_t> escapedUnit(Text source, size_t at) {
    constexpr int kBase = 16;
    if (source.size() < at + kEscapeLength || source[at] != '\\' || source[at + 1] != 'u') return {};
    int unit = 0;
    for (const char16_t digit : source.substr(at + 2, kEscapeLength - 2)) {
        if (MathUtils::digitValue(digit) >= kBase) return {};
        unit = unit * kBase + MathUtils::digitValue(digit);
    }
    return char16_t(unit);
}

using Ranges = std::vector<std::pair<char16_t, char16_t>>;

// In order, and none touches the next.
Ranges merged(Ranges ranges) {
    std::ranges::sort(ranges);
    Ranges result;
    for (const auto& [first, last] : ranges) {
        const bool goesOn = !result.empty() && first <= result.back().second + 1;
        goesOn ? void(result.back().second = std::max(result.back().second, last))
               : void(result.emplace_back(first, last));
    }
    return result;
}

// An escaped half of a pair, or a class of nothing else: [\ud800-\udbff].
struct Halves {
    static Halves at(Text source, size_t start, bool (*isHalf)(uint32_t)) {
        Halves found;
        size_t at = start;
        const auto take = [&]() -> std::optional<char16_t> {
            const std::optional<char16_t> unit = escapedUnit(source, at);
            if (!unit || !isHalf(*unit)) return {};
            at += kEscapeLength;
            return unit;
        };
        const auto next = [&] { return at < source.size() ? source[at] : u'\0'; };
        found.isClass = next() == '[';
        at += found.isClass;
        while (const std::optional<char16_t> first = take()) {
            const bool isRange = found.isClass && next() == '-';
            at += isRange;
            const std::optional<char16_t> last = isRange ? take() : first;
            if (!last || *last < *first) return {};
            found.ranges.emplace_back(*first, *last);
            if (!found.isClass) break;
        }
        if (found.ranges.empty() || (found.isClass && next() != ']')) return {};
        found.ranges = merged(std::move(found.ranges));
        found.length = at + found.isClass - start;
        return found;
    }

    Ranges ranges;
    size_t length = 0;  // 0: there is none
    bool isClass = false;
};

void appendCode(std::u16string& pattern, uint32_t code) {
    char text[sizeof "\\x{10ffff}"];
    pattern.append(text, text + std::snprintf(text, sizeof text, "\\x{%x}", code));
}

// What may stand for pairs here is one letter there.
void appendPairs(std::u16string& pattern, const Halves& high, const Halves& low) {
    std::vector<std::pair<uint32_t, uint32_t>> codes;
    for (const auto& [firstHigh, lastHigh] : high.ranges) {
        for (uint32_t half = firstHigh; half <= lastHigh; ++half) {
            for (const auto& [firstLow, lastLow] : low.ranges) {
                const uint32_t first = UnicodeUtils::codeOfPair(char16_t(half), firstLow),
                               last = UnicodeUtils::codeOfPair(char16_t(half), lastLow);
                const bool goesOn = !codes.empty() && codes.back().second + 1 == first;
                goesOn ? void(codes.back().second = last) : void(codes.emplace_back(first, last));
            }
        }
    }
    const bool isClass = high.isClass || low.isClass;
    if (isClass) pattern += '[';
    for (const auto& [first, last] : codes) {
        appendCode(pattern, first);
        if (first == last) continue;
        pattern += '-';
        appendCode(pattern, last);
    }
    if (isClass) pattern += ']';
}

// Scripts write a letter as \uXXXX, the library as \x{XXXX}. Half a pair is what searched texts have in its
// place. The result ends where it has become too long.
std::u16string withLibraryEscapes(Text source) {
    std::u16string result;
    for (size_t at = 0, taken; at < source.size() && result.size() <= kLongestPattern; at += taken) {
        const Halves high = Halves::at(source, at, UnicodeUtils::isHighSurrogate),
                     low = Halves::at(source, at + high.length, UnicodeUtils::isLowSurrogate);
        if (high.length && low.length) {
            appendPairs(result, high, low);
            taken = high.length + low.length;
        } else if (const std::optional<char16_t> unit = escapedUnit(source, at)) {
            appendCode(result, UnicodeUtils::isSurrogate(*unit) ? kReplacement : *unit);
            taken = kEscapeLength;
        } else {
            taken = source[at] == '\\' ? 2 : 1;
            result += source.substr(at, taken);
        }
    }
    return result;
}

// Scripts write two things that the library refuses: an escaped letter without a meaning, which is that
// letter, and a hyphen beside a class as in [\w-.], which is a hyphen.
pcre2_code* compileLeniently(std::u16string source, uint32_t options) {
    constexpr int kMostMends = 256;
    pcre2_compile_context* context = Workspace::get().compiling;
    uint32_t extra = 0;
    for (int mends = 0; mends < kMostMends; ++mends) {
        pcre2_set_compile_extra_options(context, extra);
        int error = 0;
        size_t at = 0;
        pcre2_code* code =
            pcre2_compile(PCRE2_SPTR(source.data()), source.size(), options, &error, &at, context);
        if (code) return code;
        const bool isUnknown =
            error == PCRE2_ERROR_UNKNOWN_ESCAPE || error == PCRE2_ERROR_UNSUPPORTED_ESCAPE_SEQUENCE;
        if (isUnknown && !extra) {
            extra = PCRE2_EXTRA_BAD_ESCAPE_IS_LITERAL;
            continue;
        }
        // The library stops at the hyphen, behind it, or behind the class that follows it.
        const size_t hyphen = source.rfind('-', at);
        if (error != PCRE2_ERROR_CLASS_INVALID_RANGE || hyphen == source.npos) break;
        const bool stoppedBehindClass = hyphen == at && at >= 3 && source.substr(at - 3, 2) == u"-\\";
        source.insert(stoppedBehindClass ? at - 3 : hyphen, 1, '\\');
    }
    return nullptr;
}

// The library refuses \K in a lookaround, but not in a group that a lookaround calls. The match may then
// start behind its end or before the search did, which no caller could cut out or go on from.
Match ifInOrder(Match match, uint32_t from) {
    return from <= match.start() && match.start() <= match.end() ? match : Match();
}

template <class T>
T patternInfo(const pcre2_code* code, uint32_t what) {
    T value{};
    pcre2_pattern_info(code, what, &value);
    return value;
}

// Answers its size; 0 where there is none, as for a pattern that forbids it.
size_t makeMachineCode(pcre2_code* code) {
    return pcre2_jit_compile(code, PCRE2_JIT_COMPLETE) ? 0 : patternInfo<size_t>(code, PCRE2_INFO_JITSIZE);
}

// Each group that is called, as by (?1) or (?&name), gets machine code of its own with all that lies in it:
// of nested ones a thousand times the pattern's size.
bool callsManyGroups(Text units) {
    constexpr int kMany = 100;
    int calls = 0;
    const auto count = [&](Text start, Text next) {
        for (size_t at = 0; (at = units.find(start, at)) != Text::npos;) {
            at += start.size();
            at += at < units.size() && (units[at] == '+' || units[at] == '-');
            calls += at < units.size() && next.find(units[at]) != Text::npos;
        }
    };
    count(u"(?", u"0123456789R&");
    count(u"(?P", u">");
    count(u"\\g", u"<'");
    return calls > kMany;
}

}  // namespace

String* wellFormed(String* text) {
    if (text->isWellFormed()) return text;
    String* copy = String::fromChars(text->gc(), text->view());
    for (uint32_t at = 0; at < copy->length(); ++at) {
        if (UnicodeUtils::isPairAt(copy->view(), at)) {
            ++at;
        } else if (UnicodeUtils::isSurrogate(copy->getCharAt(at))) {
            copy->getBuffer()[at] = kReplacement;
        }
    }
    return copy;
}

uint32_t Subject::nextCharacter(uint32_t at) const {
    return at + 1 + splitsPair(units, at + 1);
}

Pattern::Pattern(String* text, uint8_t optionBits) : source(text), options(optionBits) {
    constexpr uint32_t kSearchesBeforeMachineCode = 10;
    const Text units = wellFormed(text)->view();
    const auto contains = [units](Text part) { return units.find(part) != Text::npos; };
    // The library looks for a last required character behind the first one, even where that first one was
    // only looked ahead at: (?=a)b?a would not match "a".
    const uint32_t startOptions = contains(u"(?=") ? PCRE2_NO_START_OPTIMIZE : 0;
    libraryOptions_ = libraryOptions(options) | startOptions;
    code_ = compileLeniently(withLibraryEscapes(units), libraryOptions_);
    if (!code_) return;

    groupCount_ = 1 + patternInfo<uint32_t>(code_, PCRE2_INFO_CAPTURECOUNT);
    if (contains(u"(?P<")) namedGroupCount_ = patternInfo<uint32_t>(code_, PCRE2_INFO_NAMECOUNT);
    dependsOnStart_ = contains(u"\\G");
    // Machine code leaves other values in groups that such constructs have abandoned.
    constexpr Text kAtomic[] = {u"*+", u"++", u"?+", u"(?>"};
    if (std::ranges::none_of(kAtomic, contains) && !callsManyGroups(units))
        searchesUntilMachineCode_ = kSearchesBeforeMachineCode;
}

Pattern::~Pattern() {
    pcre2_code_free(code_);
    pcre2_code_free(askingCode_);
}

Pattern::NamedGroup Pattern::namedGroup(uint32_t index) const {
    const auto* entry = patternInfo<const char16_t*>(code_, PCRE2_INFO_NAMETABLE) +
                        index * patternInfo<uint32_t>(code_, PCRE2_INFO_NAMEENTRYSIZE);
    return {entry + 1, entry[0]};
}

void Pattern::considerMachineCode(size_t subjectLength) {
    constexpr size_t kLongSubject = 1000;
    if (!searchesUntilMachineCode_ || (--searchesUntilMachineCode_ && subjectLength < kLongSubject)) return;
    searchesUntilMachineCode_ = 0;
    machineCode_.resize(int64_t(makeMachineCode(code_)));
}

int Pattern::search(Text units, size_t from, size_t lastStart) {
    Workspace& workspace = Workspace::get();
    if (!workspace.makeRoomFor(groupCount_)) throwOutOfMemory(GC::of(this));
    pcre2_set_offset_limit(workspace.matching, lastStart);
    const auto run = [&](const pcre2_code* code, size_t steps) {
        pcre2_set_match_limit(workspace.matching, uint32_t(std::min<size_t>(steps, kMostSteps)));
        const auto with = [&](auto match, uint32_t flags) {
            return match(code, PCRE2_SPTR(units.data()), units.size(), from, flags, workspace.results,
                         workspace.matching);
        };
        const int found = machineCode_.bytes() ? with(pcre2_jit_match, 0) : PCRE2_ERROR_JIT_STACKLIMIT;
        return found != PCRE2_ERROR_JIT_STACKLIMIT ? found
                                                   : with(pcre2_match, PCRE2_NO_UTF_CHECK | PCRE2_NO_JIT);
    };
    const size_t steps = kReadsInAMoment / (units.size() + 1);
    const int found = run(code_, steps);
    if (found != PCRE2_ERROR_MATCHLIMIT || steps >= kMostSteps) return found;
    // It takes longer. Code that asks after each step is many times slower.
    if (!askingCode_) {
        askingCode_ = compileLeniently(withLibraryEscapes(wellFormed(source)->view()),
                                       libraryOptions_ | PCRE2_AUTO_CALLOUT);
        if (machineCode_.bytes() && askingCode_)
            machineCode_.resize(machineCode_.bytes() + int64_t(makeMachineCode(askingCode_)));
    }
    return askingCode_ ? run(askingCode_, kMostSteps) : found;
}

// The library's limit of steps counts anew for each starting position, so a hopeless pattern over a long text
// would run for hours. The positions are tried in blocks that double while they take no longer than a moment.
Match Pattern::find(OrkCore& core, const Subject& subject, uint32_t from) {
    constexpr size_t kFirstBlock = 256;
    constexpr uint64_t kMoment = 100'000;  // microseconds
    const Text units = subject.units;
    if (!code_ || from > units.size() || splitsPair(units, from)) return {};
    considerMachineCode(units.size());

    size_t block = std::clamp<size_t>(kReadsInAMoment / (units.size() + 1), 1, kFirstBlock);
    if (dependsOnStart_) block = units.size();
    for (size_t first = from;;) {
        core.checkInterrupt();
        size_t lastStart = std::min(units.size(), first + block);
        lastStart += splitsPair(units, lastStart + 1);
        const uint64_t start = readMicroseconds();
        const int groups = search(units, first, lastStart);
        if (groups > 0) {
            const size_t* offsets = pcre2_get_ovector_pointer(Workspace::get().results);
            return ifInOrder(Match({offsets, size_t(groups) * 2}), from);
        }
        if (groups == PCRE2_ERROR_HEAPLIMIT) Workspace::get().dropResults();  // they hold that heap
        if (groups == PCRE2_ERROR_CALLOUT) {
            core.attention |= OrkCore::kInterruptDue;
            core.checkInterrupt();
        }
        if (groups != PCRE2_ERROR_NOMATCH || lastStart == units.size()) return {};
        const uint64_t time = readMicroseconds() - start;
        block = time < kMoment ? block * 2 : std::max<size_t>(block * kMoment / time, 1);
        first = lastStart + 1;
    }
}

}  // namespace ork2
