/*
 * Reads the text of a policy file into the grants and site control of a PolicyFile. Reader steps
 * through the tokens and keeps the current one, on which its tests and readChildren() work.
 * parse() accepts a document only if the prolog, the one root element and the end of the text
 * follow each other without a fault, while looksLikePolicy() judges the beginning alone.
 */
#include <string_view>
#include <utility>

#include "net/io/xml_tokenizer.h"
#include "player/core/messages.h"
#include "security/policy_file.h"

// The grammar is strict, so that no page or image that a stranger has put on a server passes for a policy.

namespace {

using Token = XmlToken<char>;

constexpr std::string_view kRoot = "cross-domain-policy";

class Reader {
  public:
    explicit Reader(const char* text) : tokenizer_(text, {.movieVersion = 6, .ignoreWhite = true}) {}

    // False both at the end of the text and on an error; result tells which, and parse() accepts
    // only kEnd.
    bool next() { return (result = tokenizer_.next(&token)) == XmlResult::kToken; }

    // Passes what may stand before the root. False: no token follows.
    bool skipProlog() {
        if (!next() || (isByteOrderMark() && !next())) return false;
        while (token.kind == Token::kDeclaration || token.kind == Token::kDocType) {
            if (!next()) return false;
        }
        return true;
    }

    bool isTag(std::string_view name) const { return token.kind == Token::kTag && token.text == name; }
    bool isEndTag() const { return token.text.starts_with('/'); }

    // From a start tag to its end. False: it is not well formed.
    bool skipElement() {
        // Holds the names of the elements still open. For "<a><b/></a>" it gets "a", ignores the
        // empty tag and is empty again at "/a", where the loop stops with that end tag as the
        // current token.
        std::vector<std::string> open;
        do {
            if (token.kind == Token::kDeclaration || token.kind == Token::kDocType) return false;
            if (token.kind != Token::kTag) continue;
            if (isEndTag()) {
                // Compares from the second character on, to leave out the slash of the end tag.
                if (open.empty() || token.text.compare(1, token.text.npos, open.back()) != 0) return false;
                open.pop_back();
            } else if (!token.isEmptyTag) {
                open.push_back(token.text);
            }
        } while (!open.empty() && next());
        return open.empty();
    }

    Token token;
    XmlResult result = XmlResult::kToken;

  private:
    bool isByteOrderMark() const {
        for (std::string_view mark : {"\xEF\xBB\xBF", "\xFE\xFF", "\xFF\xFE"}) {
            if (token.kind != Token::kText || !token.text.starts_with(mark)) continue;
            return token.text.find_first_not_of(" \t\n\r", mark.size()) == token.text.npos;
        }
        return false;
    }

    XmlTokenizer<char> tokenizer_;
};

// Up to the root's end tag.
bool readChildren(Reader& reader, PolicyFile& file) {
    // A reference, so it shows the new token after each next(), also after those that
    // skipElement() makes.
    const Token& token = reader.token;
    std::string openGrant;  // its end tag
    bool hasSiteControl = false;
    while (reader.next() && token.kind == Token::kTag) {
        const bool isAccess = token.text == "allow-access-from";
        if (token.text == "/cross-domain-policy") return openGrant.empty();
        if (token.text == "site-control") {
            // Site control may stand only once, as an empty tag and outside a grant. Anything else
            // makes the whole file invalid.
            if (!openGrant.empty() || !token.isEmptyTag || std::exchange(hasSiteControl, true)) return false;
            if (const std::string* rule = token.attribute("permitted-cross-domain-policies")) {
                file.applySiteControl(*rule);
            }
        } else if (isAccess || token.text == "allow-http-request-headers-from") {
            if (!openGrant.empty()) return false;
            // A grant written with a separate end tag stays open until that tag:
            // "allow-access-from" makes "/allow-access-from" the text to wait for. Until then
            // another grant, or the root's end tag, is an error.
            if (!token.isEmptyTag) openGrant.append("/").append(token.text);
            const std::string* domain = token.attribute("domain");
            // A grant that is not accepted is only logged, and reading goes on; it does not spoil
            // the others.
            if (!file.addGrant(isAccess ? PolicyFile::kAccess : PolicyFile::kHeaders, domain,
                               token.attribute("secure"), token.attribute("headers"),
                               isAccess ? token.attribute("to-ports") : nullptr)) {
                file.log(Player::kWarning, Message::kPolicyGrantIgnored, token.text, domain ? *domain : "");
            }
        } else if (token.text == openGrant) {
            openGrant.clear();
        } else if (!reader.skipElement()) {
            return false;
        }
    }
    return false;
}

}  // namespace

bool PolicyFile::parse(const char* text) {
    Reader reader(text);
    const bool valid = reader.skipProlog() && reader.isTag(kRoot) &&
                       (reader.token.isEmptyTag || readChildren(reader, *this)) && !reader.next() &&
                       reader.result == XmlResult::kEnd;
    if (!valid) {
        // readChildren() adds grants as it meets them, so those from before the fault would
        // otherwise still count.
        for (auto& list : grants_) list.clear();
        return false;
    }
    return true;
}

bool PolicyFile::looksLikePolicy(const char* start) {
    Reader reader(start);
    // A start that breaks off within the prolog also counts, since the root may yet follow.
    return !reader.skipProlog() || reader.isTag(kRoot);
}
