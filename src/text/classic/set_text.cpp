/*
 * Puts a new text into a field, as HTML or plain. `setText` drops the link style, brings the
 * layout up to date, replaces the text and then fits the old selection to the new length. Under a
 * style sheet the field also keeps the source, so that `reapplyStyleSheet` can read it again
 * through `setText` when the styles change.
 */
#include "text/classic/set_text.h"

#include <algorithm>
#include <utility>

#include "text/classic/editing/link_styles.h"
#include "text/classic/editing/selection.h"
#include "text/classic/html/html_reader.h"
#include "text/classic/html/html_writer.h"
#include "text/classic/lines/reflow.h"
#include "text/classic/lines/scrolling.h"
#include "text/classic/text_bytes.h"
#include "text/classic/text_field.h"
#include "text/classic/text_insertion.h"

namespace {

// New HTML does not go on in the format that the caret has last picked up.
void resetTypingFormat(TextField& field) {
    if (field.movieVersion() < 9 || !field.formatFromSelection || !field.boundVariablePath.empty()) return;
    field.defaultFormat.init("Times Roman", -240, 0, 0xFF000000, field.movieVersion());
    field.defaultParagraphFormat = {};
}

void clear(TextField& field) {
    if (field.textLength() == 0) return;
    deleteText(field, 0, field.textLength());
    field.selectionStart = field.selectionEnd = field.savedSelectionStart = field.savedSelectionEnd = 0;
}

bool setPlainText(TextField& field, const std::string& text) {
    std::u16string codes = bytesToCodes(text, field.movieVersion());
    std::ranges::replace(codes, u'\r', u'\n');
    if (field.images) clear(field);
    return replaceAllText(field, codes);
}

}  // namespace

bool setText(TextField& field, const std::string& text, bool html, const LinkWriters& links) {
    if (html) {
        // Done before the comparison, so new text loses the default link even when the HTML proves
        // to be the same.
        field.defaultFormat.setUrl("", true);
        if (getHtmlTextProperty(field) == text) return false;
        resetTypingFormat(field);
    }
    forgetLinkStyle(field);
    field.styledSourceText = field.styleSheet ? std::optional(text) : std::nullopt;
    validateLayout(field);

    // Read before `clear` sets them to 0. A selection from 4 to 9 becomes 4 to 6 when the new text
    // has 6 characters.
    const int32_t start = field.selectionStart, end = field.selectionEnd;
    if (field.styleSheet || (html && field.hasFlag(TextField::kHtml))) {
        clear(field);
        readHtml(field, text.c_str(), links);
    } else {
        if (!setPlainText(field, text)) return false;
    }
    field.selectionStart = std::min(start, field.textLength());
    field.selectionEnd = std::min(end, field.textLength());
    keepTextInView(field);
    field.changed = true;
    return true;
}

void setStyleSheet(TextField& field, TextStyleSheetRef* sheet) {
    removeLinkStyle(field);
    field.styleSheet = sheet;
    field.invalidateExtent();  // the caret needs room again, or no more
    if (field.isEditable()) takeWaitingFormat(field);
    reapplyStyleSheet(field);
}

void reapplyStyleSheet(TextField& field) {
    if (!field.styleSheet) return;
    // Moved to a local, for `setText` assigns this member from the string it is given. Text that
    // came in before the sheet has no source; its HTML is then written from the field.
    const std::optional<std::string> source = std::exchange(field.styledSourceText, std::nullopt);
    setText(field, source ? *source : getHtmlText(field, 0, field.textLength()), true,
            LinkWriters::ofRunningScript(field));
}
