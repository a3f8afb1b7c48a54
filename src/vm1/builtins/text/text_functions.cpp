/*
 * Implements the global text and number functions of scripts and the case change of byte texts.
 * The functions on a first argument mostly fetch it with textArgument and leave the result
 * untouched when there is none. parseInt chooses a radix from the look of the text and leaves the
 * digits to parseIntegerText. Movies after version 5 are treated as UTF-8, unless the running
 * script asks for the system code page.
 */
#include <cstring>
#include <memory>

#include "foundation/numbers.h"
#include "foundation/strings/char_buffer.h"
#include "foundation/strings/number_text.h"
#include "foundation/strings/url_text.h"
#include "foundation/strings/utf.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "vm1/author_text.h"
#include "vm1/builtins/native_call.h"
#include "vm1/builtins/xml_node.h"
#include "vm1/ork1_machine.h"

// The global functions escape, unescape, parseInt, parseFloat and trace, and case conversion of byte texts.
namespace {

// The text of the first argument; null without one.
OwnedText textArgument(Ork1NativeCall& call) {
    // The copy made by toCString belongs to the OwnedText, which frees it when the native returns.
    return OwnedText(call.argumentCount ? call.machine().toCString(call.arguments[0]) : nullptr);
}

bool usesCodePage(Ork1NativeCall& call) {
    return call.machine().version() > 5 && call.player.scriptRun.useCodepage;
}

void escape(Ork1NativeCall& call) {
    const auto text = textArgument(call);
    if (!text) return;
    CharBuffer escaped;
    escaped.appendUrlEncoded(text.get(), call.machine().version(), false, usesCodePage(call));
    call.result = call.machine().text(escaped.text());
}

void unescape(Ork1NativeCall& call) {
    const auto text = textArgument(call);
    if (!text) return;
    const UrlDecodeOptions options{.movieVersion = call.machine().version()};
    CharBuffer decoded;
    // Each step decodes one piece and answers where the next begins.
    for (const char* at = text.get(); *at;) at = urlDecodeStep(at, &decoded, options);
    if (usesCodePage(call)) {
        // The decoded bytes are in the system's code page and become UTF-8 here; if that fails
        // they are kept as they are.
        if (OwnedText utf8 = convertToUtf8(decoded.text(), kEncodingSystemScript); utf8) {
            decoded.assign(utf8.get());
        }
    }
    call.result = call.machine().text(decoded.text());
}

// --- Numbers

const char* skipSign(const char* text) {
    // Passes over one sign at most; the comparison adds 0 or 1.
    return text + (*text == '+' || *text == '-');
}

bool isHexNumberText(const char* text) {
    text = skipSign(text);
    // Setting bit 0x20 makes "X" and "x" equal.
    return text[0] == '0' && (text[1] | 0x20) == 'x';
}

bool isOctalNumberText(const char* text) {
    text = skipSign(text);
    // Octal needs a leading 0 and digits up to 7 right to the end: "017" is octal and gives 15,
    // while "018" and "017 " are read as decimal.
    return *text == '0' && !text[std::strspn(text, "01234567")];
}

int32_t digitValue(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    c |= 0x20;
    // 36 is no digit in any allowed radix, so other characters, the final zero included, end the
    // loop in parseIntegerText.
    return c >= 'a' && c <= 'z' ? c - 'a' + 10 : 36;
}

double parseIntegerText(const char* text, int32_t radix) {
    if (radix < 2 || radix > 36) return makeNaN();
    text += std::strspn(text, " \t\r\n");
    const bool negative = *text == '-';
    text = skipSign(text);
    const char* const digits = text;
    double value = 0;
    // Summed as a double, so long numbers lose precision instead of overflowing. Reading stops at
    // the first foreign character: "12px" gives 12.
    for (; digitValue(*text) < radix; ++text) value = value * radix + digitValue(*text);
    // Without a single digit, as in "" or "-", the answer is NaN and not 0.
    if (text == digits) return makeNaN();
    return negative ? -value : value;
}

void parseInt(Ork1NativeCall& call) {
    const auto text = textArgument(call);
    if (!text) return;
    const bool hex = isHexNumberText(text.get());
    int32_t radix = hex ? 16 : isOctalNumberText(text.get()) ? 8 : 10;
    // A given radix replaces the guessed one, but a hex prefix is still skipped: "0x1F" with radix
    // 10 reads "1F" and gives 1.
    if (call.argumentCount > 1) radix = call.machine().toInt32(call.arguments[1]);
    // A sign in front of the prefix is passed over with it, and "x" is then no digit.
    call.result = call.machine().number(parseIntegerText(text.get() + (hex ? 2 : 0), radix));
}

void parseFloat(Ork1NativeCall& call) {
    const auto text = textArgument(call);
    if (!text) return;
    // NaN remains the answer if the parser stores nothing.
    double value = makeNaN();
    parseNumberString(text.get(), &value, false);
    call.result = call.machine().number(value);
}

void escapeXml(Ork1NativeCall& call) {
    if (!call.argumentCount) return;
    std::u16string escaped;
    appendXmlEscaped(call.machine().toString(call.arguments[0])->chars(), &escaped);
    call.result =
        Ork1Atom::string(Ork1String::fromUtf16(call.player, escaped.c_str(), call.machine().version()));
}

// The function as a value, as in "vars.onData = trace"; what is called by its name is an action.
void trace(Ork1NativeCall& call) {
    // The qualifier is needed, as the plain name means this native here.
    if (call.argumentCount) ::trace(call.machine(), call.arguments[0]);
}

// --- Case of byte texts: characters of more than one byte stay

template <char first, char last>
void changeCase(Ork1NativeCall& call) {
    const OwnedText text = call.machine().toCString(call.thisValue);
    if (!text) return;
    const bool utf8 = call.machine().version() > 5;
    for (char* at = text.get(); *at;) {
        // Upper and lower case differ in bit 0x20 alone: "a" is 0x61, "A" is 0x41.
        if (*at >= first && *at <= last) *at ^= 0x20;
        // Moves on by whole characters, because the second byte of a double-byte character can
        // look like a letter. The loop below also stops at the final zero, in case the last
        // character is cut short.
        int length = utf8 ? utf8SequenceLength(uint8_t(*at)) : isDoubleByteLead(*at) ? 2 : 1;
        while (length-- && *at) ++at;
    }
    call.result = call.machine().text(text.get());
}

constexpr Ork1NativeMethod kMethods[] = {{0, escape},     {1, unescape}, {2, parseInt},
                                         {3, parseFloat}, {4, trace},    {5, escapeXml}};
// Method 0 turns a to z into capitals, method 1 does the reverse.
constexpr Ork1NativeMethod kCaseMethods[] = {{0, changeCase<'a', 'z'>}, {1, changeCase<'A', 'Z'>}};

}  // namespace

const Ork1NativeClass textFunctionsClass{100, kMethods};
const Ork1NativeClass textCaseClass{102, kCaseMethods};
