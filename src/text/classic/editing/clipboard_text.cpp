/*
 * Moves text between the fields and the desktop's clipboard, as plain text and optionally as rich
 * text. Copied text is kept in one lasting object, which hands it out when a program asks.
 */
#include "text/classic/editing/clipboard_text.h"

#include <algorithm>

#include "platform/host/clipboard.h"
#include "platform/host/system.h"

namespace {

constexpr char kPlainText[] = "text/plain", kRichText[] = "ZMVR";

// One for the program's life: what is copied outlasts the movie that it came from.
struct CopiedText final : host::ClipboardSource {
    std::string provide(const std::string& type) override { return type == kRichText ? richText : text; }
    void lost() override {}

    std::string text, richText;
};

}  // namespace

void setClipboardText(const std::string& text, const std::optional<std::string>& richText) {
    static CopiedText* const copied = new CopiedText;
    if (text.empty()) return;
    copied->text = text;
    // Emptied when there is no rich text, so that what was copied earlier does not linger beside
    // the new text.
    copied->richText = richText.value_or("");
    std::vector<std::string> types = {kPlainText};
    if (richText) types.push_back(kRichText);
    host::offerClipboard(types, copied);
}

// Some programs answer with plain text whatever they are asked for.
static bool isOffered(const char* type) {
    return std::ranges::count(host::clipboardTypes(), type) > 0;
}

bool clipboardHasText() {
    return isOffered(kPlainText);
}

std::string getClipboardText() {
    std::string data, text;
    if (!host::readClipboard(kPlainText, &data)) return text;
    // Stops at the first zero byte. Both a pair of return and line feed and a lone return become
    // one line feed: "a\r\nb\rc" gives "a\nb\nc".
    for (const char* c = data.c_str(); *c; ++c) {
        if (*c == '\r' && c[1] == '\n') continue;
        text += *c == '\r' ? '\n' : *c;
    }
    return host::normalizeUnicodeString(text);
}

std::optional<std::string> getClipboardRichText() {
    std::string data;
    return isOffered(kRichText) && host::readClipboard(kRichText, &data) ? std::optional(data) : std::nullopt;
}
