/*
 * Sorts the characters of a syllable into the categories that shaping goes by. After split vowels
 * are decomposed, analyse walks the range atom by atom: what shows as a space becomes one record,
 * invisible characters go, and Syllable takes the rest, consonants first, then their forms, then
 * the signs. Joiners are removed on the way and live on as ligature levels, from which markForms
 * works. The run changes length throughout, so callers must go on with the returned end.
 */
#include <utility>

#include "fonts/layout/indic.h"

namespace fonts::indic {
namespace {

struct CategoryRange {
    char32_t first, last;
    uint8_t bits;
};

constexpr CategoryRange kCategories[] = {
#include "fonts/layout/indic_categories.inc"
};

constexpr Decomposition kSplitVowels[] = {
#include "fonts/layout/split_vowels.inc"
};

constexpr char32_t kNoBreakSpace = 0xA0, kDottedCircle = 0x25CC;

// The table must ascend without overlaps, as only the first range that ends at or after the
// character is looked at. No match gives 0, which is Type::kOther.
Category categoryOf(char32_t c) {
    if (c == ' ' || c == kNoBreakSpace || c == kDottedCircle) return Category::of(Type::kConsonant);
    const auto range = std::ranges::lower_bound(kCategories, c, {}, &CategoryRange::last);
    return {range != std::end(kCategories) && range->first <= c ? range->bits : uint8_t(0)};
}

class Syllable {
  public:
    Syllable(GlyphRun& run, int start, int end) : run_(run), start_(start), end_(run, end) {}

    int analyse() {
        int i = start_, part = start_;
        while (i < end_ && !endsConsonants(character(i).type())) {
            i = takeConsonant(i);
            if (isParted(run_, i)) markForms(std::exchange(part, i), i);
        }
        markForms(part, i);
        if (shifter_) {
            run_.moveRecords(*shifter_, *shifter_ + 1, i);
            const Category moved = Category::of(run_[i - 1]);
            shifter_ =
                moved.type() == Type::kNukta && moved.isNearBase() ? std::optional(i - 1) : std::nullopt;
        }
        for (; i < end_; ++i) takeSign(i);
        return end_;
    }

  private:
    static bool endsConsonants(Type type) {
        return type == Type::kOther || type == Type::kMatra || type == Type::kSign;
    }

    // Goes by the code, so markForms still finds the full category after takeConsonant has stored
    // a plain one.
    Category character(int i) const { return categoryOf(i < end_ ? run_[i].code : 0); }
    LigatureLevel& joint(int i) { return run_.boundary(i).ligatureLevel; }
    void assign(int i, Category category) { run_[i].engineScratch = category.bits; }

    // Some keyboards write several, of which the first counts.
    LigatureLevel takeJoiner(int i) {
        const auto isJoiner = [&](char32_t c) { return c == kJoiner || c == kNonJoiner; };
        const char32_t c = i < end_ ? run_[i].code : 0;
        if (!isJoiner(c)) return kPlain;
        while (i < end_ && isJoiner(run_[i].code)) run_.removeRecord(i);
        // Removing a joiner takes the boundary before it along, so the flag and the caller's level
        // are written only afterwards.
        run_.boundary(i).joiner = c == kJoiner;
        return c == kJoiner ? kAfterJoiner : kAfterNonJoiner;
    }

    // With its nukta and its virama.
    int takeConsonant(int i) {
        assign(i++, Category::of(Type::kConsonant));
        LigatureLevel joiner = takeJoiner(i);
        if (const Category nukta = character(i); nukta.type() == Type::kNukta) {
            if (nukta.isNearBase()) shifter_ = i;
            joint(i) = kPlain;
            // After a non-joiner it loses kNearBase, so analyse drops it as shifter_ and no vowel
            // can turn it to kBelow.
            assign(i++, joiner == kAfterNonJoiner ? Category::of(Type::kNukta, Side::kAbove) : nukta);
            joiner = kPlain;
        }
        joint(i) = joiner;
        if (character(i).type() != Type::kVirama) return i;
        assign(i, Category::of(Type::kVirama));
        joiner = takeJoiner(i + 1);
        // The level before the virama tells which joiner followed it. A joiner leaves kAfterJoiner
        // before and kAfterNonJoiner behind; a non-joiner leaves kAfterNonJoiner on both sides,
        // which is what isParted looks for.
        if (joiner != kPlain) joint(i) = joiner;
        joint(i + 1) = joiner == kPlain ? kPlain : kAfterNonJoiner;
        return i + 1;
    }

    // A virama that stays visible, the reph, and the consonants that hang on the base.
    void markForms(int first, int end) {
        const auto isVirama = [&](int i) { return character(i).type() == Type::kVirama; };
        if (shifter_ == end - 1) --end;
        if (end - first < 2) return;
        // Has to precede the test for a reph: a Ra with nothing but its virama gets a level here
        // that the test refuses, and stays a letter.
        if (isVirama(end - 1) && joint(end - 1) == kPlain && joint(end) == kPlain)
            joint(end - 1) = kAfterNonJoiner;
        // Sinhala writes one only where a joiner asks for it.
        const LigatureLevel reph = run_[first].script == Script::kSinhala ? kAfterJoiner : kPlain;
        if (const Category ra = character(first);
            first == start_ && ra.isRa() && isVirama(first + 1) && joint(first + 1) == reph) {
            assign(first++, ra);
            assign(first++, ra);
            joint(first) = kPlain;
        }
        if (isVirama(end - 1) && joint(--end) == kAfterJoiner) return;
        // Goes backwards by pairs of virama and consonant until one cannot hang; that one and all
        // before it are the base. With consonants at 0, 2 and 4 that can all hang, 3-4 and then
        // 1-2 are marked, end goes 5, 3, 1, and 0 stays the base.
        for (; end - first > 1; end -= 2) {
            // With kRa left in, shaping would take a hanging Ra for a reph.
            const Category last{uint8_t(character(end - 1).bits & ~Category::kRa)};
            if (last.form() == Form::kNone || !isVirama(end - 2) || joint(end - 1) != kPlain) break;
            assign(end - 2, last);
            assign(end - 1, last);
        }
    }

    void takeSign(int i) {
        const Category sign = character(i);
        if (shifter_ && sign.is(Type::kMatra, Side::kAbove))
            assign(*shifter_, Category::of(Type::kNukta, Side::kBelow));
        assign(i, sign);
        const LigatureLevel joiner = takeJoiner(i + 1);
        joint(i + 1) = joiner;
    }

    GlyphRun& run_;
    const int start_;
    const MovingEnd end_;
    std::optional<int> shifter_;  // Khmer's register shifter, which makes way for a vowel above
};

}  // namespace

int analyse(GlyphRun& run, int start, int rangeEnd) {
    const MovingEnd end(run, Shaping::decompose(run, start, rangeEnd, kSplitVowels));
    for (int i = start; i < end;) {
        if (Shaping::isShownAsSpace(run[i].code)) {
            run.mergeRecords(i, run.nextAtom(i, end), ' ');
            run[i++].engineScratch = 0;
        } else if (Shaping::isInvisible(run[i].code)) {
            // The next record moves into this place, so i stays.
            run.removeRecord(i);
        } else {
            i = Syllable(run, i, run.nextAtom(i, end)).analyse();
        }
    }
    return end;
}

}  // namespace fonts::indic
