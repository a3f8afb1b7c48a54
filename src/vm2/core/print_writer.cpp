/*
 * Turns texts, numbers and templates into UTF-8 and passes them on through write(), the one place
 * that calls the virtual put(). There the column is counted as well, which padToColumn() relies
 * on. Templates go through formatV(), which takes the arguments in order and leaves their types to
 * writeArgument().
 */
#include "vm2/core/print_writer.h"

#include <algorithm>

#include "vm2/core/number_text.h"
#include "vm2/core/unicode_utils.h"

namespace ork2 {

PrintWriter& PrintWriter::write(std::string_view bytes) {
    constexpr int kTabWidth = 8;
    // Bytes that went nowhere do not move the column.
    if (!put(bytes)) return *this;
    for (const char byte : bytes) {
        // A tab leads to the next multiple of eight: from column 3 to 8, and from 8 to 16.
        column_ = byte == '\n' ? 0 : byte == '\t' ? (column_ / kTabWidth + 1) * kTabWidth : column_ + 1;
    }
    return *this;
}

PrintWriter& PrintWriter::writeText(Text units) {
    constexpr size_t kUnitsAtOnce = 1024;
    char bytes[(kUnitsAtOnce + 1) * UnicodeUtils::kMaxUtf8Bytes];
    while (!units.empty()) {
        // A part is one unit longer when a surrogate pair would be cut at its end. The buffer has
        // room for that unit.
        const Text part = units.substr(0, kUnitsAtOnce + UnicodeUtils::isPairAt(units, kUnitsAtOnce - 1));
        UnicodeUtils::utf16ToUtf8(part, bytes);
        write({bytes, UnicodeUtils::utf16Length(part)});
        units.remove_prefix(part.size());
    }
    return *this;
}

PrintWriter& PrintWriter::writeString(const String* text) {
    return text ? writeText(text->view().substr(0, text->view().find(u'\0'))) : *this;
}

PrintWriter& PrintWriter::padToColumn(int target) {
    // From column 5 with target 8 it writes four blanks and ends at column 9.
    for (int blanks = target + 1 - column_; blanks > 0; --blanks) writeChar(' ');
    return *this;
}

PrintWriter& PrintWriter::writeInt(int64_t value) {
    return writeText(NumberText::ofInteger(value));
}

PrintWriter& PrintWriter::writeDouble(double value) {
    return writeText(NumberText(value));
}

PrintWriter& PrintWriter::writeOneDecimal(double value) {
    if (value < 10) writeChar(' ');
    const NumberText number(value);
    const Text text = number;
    // 12.34 has its point at 2, so four characters remain: "12.3". Without a point the whole text
    // is written.
    return writeText(text.substr(0, std::min(text.find('.'), text.size()) + 2));
}

// The highest digit comes first: with two digits, 0x3F is shifted by 4 and then by 0, which gives
// "3F".
PrintWriter& PrintWriter::writeHex(uint32_t value, int digits) {
    while (digits--) writeChar("0123456789ABCDEF"[value >> digits * 4 & 15]);
    return *this;
}

PrintWriter& PrintWriter::formatV(std::string_view pattern, std::initializer_list<Argument> arguments) {
    constexpr std::string_view kCodes = "2ANSacdfmnost";
    const Argument* next = arguments.begin();
    for (size_t at = 0; at < pattern.size(); ++at) {
        if (pattern[at] != '%') {
            // A '%' that is the last character writes nothing, and so does a known code once the
            // arguments have run out.
            writeChar(pattern[at]);
        } else if (++at < pattern.size() && kCodes.find(pattern[at]) != kCodes.npos &&
                   next != arguments.end()) {
            writeArgument(pattern[at], *next++);
        }
    }
    return *this;
}

bool ConsoleOutput::put(std::string_view bytes) {
    if (sink) sink->write(bytes);
    return sink;
}

}  // namespace ork2
