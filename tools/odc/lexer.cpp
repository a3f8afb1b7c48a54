#include "odc/lexer.h"

#include <charconv>

namespace odc {
namespace {

// Longer signs first: the first one that fits is taken.
constexpr std::string_view kSigns[] = {
    ">>>=", "===", "!==", ">>>", "<<=", ">>=", "==", "!=", "<=", ">=", "&&", "||", "++", "--", "+=", "-=",
    "*=",   "/=",  "%=",  "&=",  "|=",  "^=",  "<<", ">>", "{",  "}",  "(",  ")",  "[",  "]",  ";",  ",",
    "<",    ">",   "+",   "-",   "*",   "/",   "%",  "&",  "|",  "^",  "!",  "~",  "?",  ":",  "=",  "."};

bool isDigit(char c) {
    return c >= '0' && c <= '9';
}
bool isNameStart(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || c == '$';
}

class Lexer {
  public:
    Lexer(std::string_view source, int line, bool byteStrings, std::vector<Expectation>* expected)
        : rest_(source), line_(line), byteStrings_(byteStrings), expected_(expected) {}

    std::vector<Token> run() {
        std::vector<Token> tokens;
        do {
            skipBlanks();
            tokens.push_back(next());
        } while (tokens.back().kind != Token::End);
        return tokens;
    }

  private:
    void skipBlanks() {
        while (!rest_.empty()) {
            if (rest_.starts_with("//")) {
                lineComment();
            } else if (rest_.starts_with("/*")) {
                const size_t end = rest_.find("*/", 2);
                if (end == rest_.npos) throw Error(line_, "this comment has no end");
                for (char c : rest_.substr(0, end)) line_ += c == '\n';
                rest_.remove_prefix(end + 2);
            } else if (std::string_view(" \t\r\n").find(rest_[0]) != std::string_view::npos) {
                line_ += rest_[0] == '\n';
                rest_.remove_prefix(1);
            } else {
                return;
            }
        }
    }

    void lineComment() {
        std::string_view comment = take(std::min(rest_.find('\n'), rest_.size())).substr(2);
        if (comment.ends_with('\r')) comment.remove_suffix(1);
        const bool prefix = comment.starts_with('~');
        if (!prefix && !comment.starts_with('=')) return;
        comment.remove_prefix(1);
        if (comment.starts_with(' ')) comment.remove_prefix(1);
        expected_->push_back({line_, std::string(comment), prefix});
    }

    Token next() {
        if (rest_.empty()) return {Token::End, "the end", 0, line_};
        if (isDigit(rest_[0]) || (rest_[0] == '.' && rest_.size() > 1 && isDigit(rest_[1]))) return number();
        if (rest_[0] == '"' || rest_[0] == '\'') return {Token::String, quoted(), 0, line_};
        if (isNameStart(rest_[0])) {
            size_t n = 1;
            while (n < rest_.size() && (isNameStart(rest_[n]) || isDigit(rest_[n]))) n++;
            return {Token::Name, std::string(take(n)), 0, line_};
        }
        for (std::string_view sign : kSigns)
            if (rest_.starts_with(sign)) return {Token::Sign, std::string(take(sign.size())), 0, line_};
        throw Error(line_, "unknown character '" + std::string(1, rest_[0]) + "'");
    }

    Token number() {
        double value = 0;
        const char* end = nullptr;
        if (rest_.starts_with("0x") || rest_.starts_with("0X")) {
            uint64_t digits = 0;
            end = std::from_chars(rest_.data() + 2, rest_.data() + rest_.size(), digits, 16).ptr;
            if (end == rest_.data() + 2) throw Error(line_, "0x without digits");
            value = double(digits);
        } else {
            end = std::from_chars(rest_.data(), rest_.data() + rest_.size(), value).ptr;
        }
        Token token{Token::Number, std::string(take(size_t(end - rest_.data()))), value, line_};
        if (!rest_.empty() && isNameStart(rest_[0])) throw Error(line_, "a name right behind a number");
        return token;
    }

    std::string quoted() {
        const char quote = take(1)[0];
        std::string value;
        for (;;) {
            if (rest_.empty() || rest_[0] == '\n') throw Error(line_, "this text has no closing quote");
            const char c = take(1)[0];
            if (c == quote) return value;
            if (c == '\\' && !rest_.empty()) {
                escape(&value);
            } else {
                value += c;
            }
        }
    }

    void escape(std::string* value) {
        constexpr std::string_view kLetters = "ntrbf\\\"'", kValues = "\n\t\r\b\f\\\"'";
        const char c = take(1)[0];
        const size_t simple = kLetters.find(c);
        if (simple != kLetters.npos) {
            *value += kValues[simple];
        } else if (c == 'x' || c == 'u') {
            uint32_t code = hexDigits(c == 'x' ? 2 : 4);
            if (code >= 0xD800 && code < 0xDC00 && rest_.starts_with("\\u")) {  // first half of a pair
                take(2);
                code = 0x10000 + ((code - 0xD800) << 10) + ((hexDigits(4) - 0xDC00) & 0x3FF);
            }
            if (c == 'x' && byteStrings_) {
                *value += char(code);
            } else {
                appendUtf8(code, value);
            }
        } else {
            throw Error(line_, std::string("unknown escape \\") + c);
        }
    }

    uint32_t hexDigits(size_t count) {
        uint32_t code = 0;
        const char* start = rest_.data();
        if (rest_.size() < count || std::from_chars(start, start + count, code, 16).ptr != start + count)
            throw Error(line_, "this escape needs " + std::to_string(count) + " hexadecimal digits");
        take(count);
        return code;
    }

    static void appendUtf8(uint32_t code, std::string* out) {
        if (code < 0x80) {
            *out += char(code);
        } else if (code < 0x800) {
            *out += {char(0xC0 | code >> 6), char(0x80 | (code & 63))};
        } else if (code < 0x10000) {
            *out += {char(0xE0 | code >> 12), char(0x80 | (code >> 6 & 63)), char(0x80 | (code & 63))};
        } else {
            *out += {char(0xF0 | code >> 18), char(0x80 | (code >> 12 & 63)), char(0x80 | (code >> 6 & 63)),
                     char(0x80 | (code & 63))};
        }
    }

    std::string_view take(size_t n) {
        const std::string_view taken = rest_.substr(0, n);
        rest_.remove_prefix(n);
        return taken;
    }

    std::string_view rest_;
    int line_;
    bool byteStrings_;
    std::vector<Expectation>* expected_;
};

}  // namespace

std::vector<Token> readTokens(std::string_view source, int firstLine, bool byteStrings,
                              std::vector<Expectation>* expected) {
    return Lexer(source, firstLine, byteStrings, expected).run();
}

}  // namespace odc
