/*
 * Gives every character of a paragraph a level, even for left to right and odd for right to left.
 * resolveBidiLevels lets explicitLevels follow the embedding codes, then cuts the text into runs
 * of equal level and sets a sor and an eor, always kL or kR, around each. The steps rewrite a run
 * in place and must go in the order weak, brackets, neutral, since each relies on the classes that
 * the one before leaves. The two bounds also keep the scans inside the run.
 */
#include "fonts/unicode/bidi.h"

#include <algorithm>

namespace fonts {
namespace {

using enum BidiClass;

constexpr int kMaxLevel = 61;

BidiClass directionOf(int level) {
    return level & 1 ? kR : kL;
}

// X1 to X9.
std::vector<uint8_t> explicitLevels(std::span<BidiClass> classes, uint8_t paragraphLevel) {
    struct Embedding {
        uint8_t level;
        bool overrides;
    };
    std::vector<Embedding> stack = {{paragraphLevel, false}};
    std::vector<uint8_t> levels;
    size_t overflow = 0;
    for (BidiClass& c : classes) {
        const int level = stack.back().level;
        if (c == kRLE || c == kRLO || c == kLRE || c == kLRO) {
            // The next odd level for right to left, the next even one for left to right: from 1,
            // RLE gives (1 + 1) | 1 = 3 and LRE gives (1 + 2) & ~1 = 2.
            const int raised = c == kRLE || c == kRLO ? (level + 1) | 1 : (level + 2) & ~1;
            if (raised <= kMaxLevel) {
                stack.push_back({uint8_t(raised), c == kRLO || c == kLRO});
            } else {
                // An embedding too deep is only counted, so that its PDF lowers the count and does
                // not close an outer embedding.
                ++overflow;
            }
            c = kBN;
        } else if (c == kPDF) {
            if (overflow) {
                --overflow;
            } else if (stack.size() > 1) {
                // A PDF that closes nothing is ignored. The paragraph's own entry must stay, as
                // back() is read for each character.
                stack.pop_back();
            }
            c = kBN;
        } else if (stack.back().overrides) {
            c = directionOf(level);
        }
        levels.push_back(stack.back().level);
    }
    return levels;
}

// Gives each longest sequence of `isMember` the class that `resolve(before, after)` names.
template <typename IsMember, typename Resolve>
void resolveSequences(std::span<BidiClass> run, IsMember isMember, Resolve resolve) {
    for (size_t i = 1; i + 1 < run.size(); ++i) {
        if (!isMember(run[i])) continue;
        const size_t start = i;
        while (isMember(run[i])) ++i;
        std::fill(&run[start], &run[i], resolve(run[start - 1], run[i]));
    }
}

// W1 to W7. `run` is a level run between its sor and its eor.
void resolveWeak(std::span<BidiClass> run) {
    for (size_t i = 1; i < run.size(); ++i)
        if (run[i] == kNSM) run[i] = run[i - 1];
    BidiClass strong = run[0];
    for (BidiClass& c : run) {
        // `strong` has to see kAL before it becomes kR: AL EN turns into R AN, while R EN stays.
        if (c == kL || c == kR || c == kAL) strong = c;
        if (c == kEN && strong == kAL) c = kAN;
        if (c == kAL) c = kR;
    }
    for (size_t i = 1; i + 1 < run.size(); ++i) {
        const BidiClass number = run[i - 1];
        // Only a single separator between numbers of one kind joins them: EN CS EN becomes EN EN
        // EN, but in EN CS CS EN neither separator has a number on both sides.
        const bool separates =
            run[i] == kCS ? number == kEN || number == kAN : run[i] == kES && number == kEN;
        if (separates && run[i + 1] == number) run[i] = number;
    }
    resolveSequences(
        run, [](BidiClass c) { return c == kET; },
        [](BidiClass before, BidiClass after) { return before == kEN || after == kEN ? kEN : kON; });
    // The sor comes first and sets `strong` anew. Numbers after kL become kL, so in a
    // left-to-right run they stay at its level and are not raised by two.
    for (BidiClass& c : run) {
        if (c == kL || c == kR) strong = c;
        if (c == kES || c == kCS) c = kON;
        if (c == kEN && strong == kL) c = kL;
    }
}

// The closing bracket that ends what this one opens; 0 for other characters.
char32_t closingBracket(char32_t c) {
    constexpr char32_t kOldAngle = 0x2329, kAngle = 0x3008;  // two codes of one sign
    return Unicode::lineBreakClass(c) != LineBreakClass::kOP || Unicode::mirror(c) == c ? 0
           : c == kOldAngle ? Unicode::mirror(kAngle)
                            : Unicode::mirror(c);
}

// N0: both brackets of a pair take one direction. `text` and `originals` are as long as `run`.
void resolveBrackets(std::span<BidiClass> run, std::span<const char32_t> text,
                     std::span<const BidiClass> originals, int level) {
    constexpr size_t kMaxOpen = 63;
    constexpr char32_t kOldClosingAngle = 0x232A, kClosingAngle = 0x3009;
    std::vector<std::pair<char32_t, size_t>> open;
    std::vector<std::pair<size_t, size_t>> pairs;
    for (size_t i = 1; i + 1 < run.size(); ++i) {
        if (run[i] != kON) continue;
        if (const char32_t closing = closingBracket(text[i])) {
            if (open.size() == kMaxOpen) break;
            open.push_back({closing, i});
            continue;
        }
        const char32_t c = text[i] == kOldClosingAngle ? kClosingAngle : text[i];
        // The innermost opener that fits wins, and what was opened after it is dropped: in ( [ )
        // the round brackets pair and the square one is forgotten.
        const auto match = std::find_if(open.rbegin(), open.rend(), [&](auto& o) { return o.first == c; });
        if (match == open.rend()) continue;
        pairs.push_back({match->second, i});
        open.erase(std::prev(match.base()), open.end());
    }
    // Pairs were found in the order of their ends. Sorted by their starts, an outer pair is
    // settled before an inner one looks back at it.
    std::ranges::sort(pairs);

    const auto strength = [&](size_t i) { return run[i] == kEN || run[i] == kAN ? kR : run[i]; };
    const BidiClass own = directionOf(level), other = directionOf(level + 1);
    for (const auto& [first, last] : pairs) {
        bool hasOwn = false, hasOther = false;
        for (size_t i = first + 1; i < last && !hasOwn; ++i) {
            hasOwn = strength(i) == own;
            hasOther |= strength(i) == other;
        }
        if (!hasOwn && !hasOther) continue;
        size_t before = first - 1;
        while (!hasOwn && strength(before) != kL && strength(before) != kR) --before;
        // With only the other direction inside, the text before decides: at level 1, Latin letters
        // in brackets make these kL after kL, but kR after kR.
        const BidiClass direction = !hasOwn && strength(before) == other ? other : own;
        // Marks after a bracket follow it. resolveWeak has rewritten their kNSM, so `originals` is
        // asked; the eor stops the loop.
        for (size_t bracket : {first, last}) {
            run[bracket] = direction;
            while (originals[++bracket] == kNSM) run[bracket] = direction;
        }
    }
}

// N1 and N2.
void resolveNeutral(std::span<BidiClass> run, int level) {
    const auto side = [](BidiClass c) { return c == kEN || c == kAN ? kR : c; };
    resolveSequences(
        run, [](BidiClass c) { return c == kB || c == kWS || c == kON; },
        [&](BidiClass before, BidiClass after) {
            // kS is not resolved here and can stand on both sides; then the level decides.
            return side(before) == side(after) && after != kS ? side(after) : directionOf(level);
        });
}

// I1 and I2.
int implicitLevel(BidiClass c, int level) {
    if (level & 1) return c == kR ? level : level + 1;
    return level + (c == kR ? 1 : c == kL ? 0 : 2);
}

}  // namespace

std::vector<uint8_t> resolveBidiLevels(std::vector<BidiClass> classes, uint8_t paragraphLevel,
                                       std::span<const char32_t> text) {
    std::vector<uint8_t> levels = explicitLevels(classes, paragraphLevel);
    std::vector<BidiClass> run, originals;
    std::vector<char32_t> runText;
    uint8_t levelBefore = paragraphLevel;
    for (size_t start = 0, end = 0; start < levels.size(); start = end) {
        const uint8_t level = levels[start];
        // `levelBefore` is the explicit level of the run before, since `levels` already holds
        // final values there.
        run = {directionOf(std::max(level, levelBefore))};
        runText = {0};
        for (; end < levels.size() && levels[end] == level; ++end) {
            if (classes[end] == kBN) continue;
            run.push_back(classes[end]);
            if (!text.empty()) runText.push_back(text[end]);
        }
        run.push_back(directionOf(std::max(level, end < levels.size() ? levels[end] : paragraphLevel)));
        originals = run;
        resolveWeak(run);
        if (!text.empty()) resolveBrackets(run, runText, originals, level);
        resolveNeutral(run, level);
        for (size_t i = start, k = 0; i < end; ++i) {
            if (classes[i] != kBN) ++k;
            // `k` counts the kept characters, so a kBN repeats the level of the one before it.
            // Those at the start of a run have k == 0 and keep the explicit level.
            if (k > 0) levels[i] = run[k] == kS ? paragraphLevel : uint8_t(implicitLevel(run[k], level));
        }
        levelBefore = level;
    }
    return levels;
}

}  // namespace fonts
