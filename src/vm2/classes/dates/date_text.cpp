// Dates as text, and the few forms of text that are read as dates.

#include <algorithm>
#include <optional>

#include "foundation/calendar.h"
#include "vm2/classes/dates/date_time.h"

namespace ork2 {

namespace {

// Position in this table is the month number, counted from 0; both the parser and format() rely on
// that order.
constexpr std::string_view kMonths[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                        "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
constexpr std::string_view kWeekdays[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};

// Meant for 0 to 99: 7 gives "07", while 100 would put a character beyond '9' in the first place.
std::string twoDigits(int value) {
    return {char('0' + value / 10), char('0' + value % 10)};
}

bool isDigit(char16_t unit) {
    return unit >= '0' && unit <= '9';
}

bool isLetter(char16_t unit) {
    return (unit >= 'A' && unit <= 'Z') || (unit >= 'a' && unit <= 'z');
}

bool isBlankOrComma(char16_t unit) {
    return unit <= ' ' || unit == ',';
}

// The whole word has to match, case included: neither "jan" nor "January" spells "Jan".
bool spells(std::u16string_view word, std::string_view name) {
    return std::ranges::equal(word, name, [](char16_t unit, unsigned char letter) { return unit == letter; });
}

// Numbers and words in any order; what a number means follows from the marks around it and from what is
// known.
class DateParser {
  public:
    explicit DateParser(std::u16string_view text) : rest_(text) {}

    // One failing step makes the whole text NaN. Year, month and day are required, whereas missing
    // parts of the clock count as 0. Without an offset the fields are read as local time.
    double parse() {
        while (!rest_.empty()) {
            if (!step()) return makeNaN();
        }
        if (!year_ || !month_ || !date_) return makeNaN();
        const DateTime::Fields fields = {double(*year_),
                                         double(*month_),
                                         double(*date_),
                                         double(hours_.value_or(0)),
                                         double(minutes_.value_or(0)),
                                         double(seconds_.value_or(0))};
        if (!offset_) return DateTime::compose(fields, DateTime::Zone::kLocal);
        // For 12:00 GMT+0200 the offset is -120, so the result is 10:00 UTC.
        return DateTime::compose(fields, DateTime::Zone::kUtc) + *offset_ * kMsPerMinute;
    }

  private:
    using Part = std::optional<int>;

    // The false for a part already filled lets readNumber() chain calls with ||, so that a number
    // falls through to the next free part, or fails when none is left.
    static bool setOnce(Part& part, int value) {
        if (part) return false;
        part = value;
        return true;
    }

    // The first unit, and those behind it that pass the test.
    std::u16string_view take(bool (*test)(char16_t)) {
        // The search starts behind the first unit, so at least one unit is consumed and parse()
        // ends. A unit that is neither digit nor letter thus reaches readWord(), which refuses it.
        // The text must not be empty.
        const auto taken =
            rest_.substr(0, std::find_if_not(rest_.begin() + 1, rest_.end(), test) - rest_.begin());
        rest_.remove_prefix(taken.size());
        return taken;
    }

    bool step() {
        const char16_t unit = rest_[0];
        const bool isMark = unit == '/' || unit == ':' || unit == '+';
        if (isMark || isBlankOrComma(unit) || unit == '-') {
            rest_.remove_prefix(1);
            // A minus counts as a mark only directly before a digit. Blanks and commas leave an
            // earlier mark standing.
            if (isMark || (unit == '-' && !rest_.empty() && isDigit(rest_[0]))) mark_ = unit;
            return true;
        }
        const bool valid = isDigit(unit) ? readNumber(take(isDigit)) : readWord(take(isLetter));
        // A mark applies to one number or word only.
        mark_ = 0;
        return valid;
    }

    bool readNumber(std::u16string_view digits) {
        constexpr size_t kMaxDigits = 9;
        constexpr int kFirstShortYear = 70;
        // Nine digits stay below 1000000000, which an int can hold.
        if (digits.size() > kMaxDigits) return false;
        int number = 0;
        for (const char16_t digit : digits) number = number * 10 + (digit - '0');
        const char16_t next = rest_.empty() ? ' ' : rest_[0];

        if (mark_ == '+' || mark_ == '-') return readOffset(number);
        // In 1/5/20 the first two numbers become month and day, so 20 is taken as the year
        // although it is below 70, and gives 1920. The end of the text counts as a blank. A year
        // directly before a minus is refused, so 2020-01-05 gives NaN.
        if (number >= kFirstShortYear || (mark_ == '/' && month_ && date_ && !year_)) {
            return (isBlankOrComma(next) || next == '/') &&
                   setOnce(year_, number < 100 ? number + 1900 : number);
        }
        if (next == '/') return setOnce(month_, number - 1) || setOnce(date_, number);
        // In 12:30:45 the colon behind 12 and 30 makes them hours and minutes; 45 has none and is
        // handled below.
        if (next == ':') return setOnce(hours_, number) || setOnce(minutes_, number);
        if (!isBlankOrComma(next) && next != '-') return false;
        // Once the hours are known, a plain number fills the minutes, then the seconds, and only
        // then the day.
        return (hours_ && (setOnce(minutes_, number) || setOnce(seconds_, number))) || setOnce(date_, number);
    }

    // Hours, or hours and minutes as four digits.
    bool readOffset(int number) {
        // The 0 set by GMT or UTC may be replaced, another offset may not.
        if (offset_.value_or(0) != 0) return false;
        // 0530 arrives as 530 and gives 5 * 60 + 30 = 330; a lone 5 gives 300.
        const int minutes = number < 24 ? number * 60 : number / 100 * 60 + number % 100;
        // Local time east of Greenwich is ahead of UTC, so a plus has to be subtracted.
        offset_ = mark_ == '+' ? -minutes : minutes;
        return true;
    }

    bool readWord(std::u16string_view word) {
        const auto isWord = [word](std::string_view name) { return spells(word, name); };
        if (isWord("AM") || isWord("PM")) {
            if (!hours_ || *hours_ > 12) return false;
            // The remainder turns 12 AM into 0 and keeps 12 PM at 12; 1 PM becomes 13. The hours
            // must already have been read.
            hours_ = *hours_ % 12 + (isWord("PM") ? 12 : 0);
        } else if (const auto* month = std::ranges::find_if(kMonths, isWord); month != std::end(kMonths)) {
            month_ = int(month - kMonths);
        } else if (isWord("UTC")) {
            offset_ = 0;
        } else if (isWord("GMT")) {
            if (!offset_) offset_ = 0;  // unless more follows
        } else {
            // A weekday is accepted but not compared with the date.
            return std::ranges::any_of(kWeekdays, isWord);
        }
        return true;
    }

    std::u16string_view rest_;
    char16_t mark_ = 0;  // the last of - + / : since the last number or word
    Part year_, month_, date_, hours_, minutes_, seconds_;
    Part offset_;  // minutes to add to the fields, read as UTC
};

}  // namespace

double DateTime::parse(std::u16string_view text) {
    return DateParser(text).parse();
}

std::string DateTime::format(Form form) const {
    // Comes first because the fields of an invalid date are NaN, which must not be converted to
    // int.
    if (!isValid()) return "Invalid Date";
    const Zone zone = form == Form::kUtc ? Zone::kUtc : Zone::kLocal;
    const auto field = [&](Field which) { return int(get(which, zone)); };
    const auto clock = [&](int hours) {
        return twoDigits(hours) + ':' + twoDigits(field(kMinutes)) + ':' + twoDigits(field(kSeconds));
    };

    const int hours = field(kHours), west = int(getTimezoneOffset());
    const std::string year = std::to_string(field(kYear));
    const std::string day = std::string(kWeekdays[int(weekday(zone))]) + ' ' +
                            std::string(kMonths[field(kMonth)]) + ' ' + std::to_string(field(kDate));
    // The offset is west positive, so the sign turns round: -330 is written as GMT+0530.
    const std::string time = clock(hours) + (west > 0 ? " GMT-" : " GMT+") + twoDigits(std::abs(west) / 60) +
                             twoDigits(std::abs(west) % 60);
    // Hour 0 becomes 12 AM, 12 stays 12 PM, and 13 becomes 1 PM.
    const std::string localeTime = clock((hours + 11) % 12 + 1) + (hours < 12 ? " AM" : " PM");

    switch (form) {
        case Form::kFull:
            return day + ' ' + time + ' ' + year;
        case Form::kDate:
        case Form::kLocaleDate:
            return day + ' ' + year;
        case Form::kTime:
            return time;
        case Form::kLocale:
            return day + ' ' + year + ' ' + localeTime;
        case Form::kLocaleTime:
            return localeTime;
        case Form::kUtc:
            return day + ' ' + clock(hours) + ' ' + year + " UTC";
    }
    return {};
}

}  // namespace ork2
