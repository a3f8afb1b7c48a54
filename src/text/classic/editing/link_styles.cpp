/*
 * Gives the link under the mouse its hover or active style and takes the style away again.
 * updateLinkStyle() finds the link, removes an earlier style, saves the link's cells and then
 * formats the range; removeLinkStyle() writes the saved cells back and lays out their lines anew.
 * The state, the range and the saved cells in the field belong together and are reset together by
 * forgetLinkStyle(). That one leaves the text as it is, so it suits text that is about to go.
 */
#include "text/classic/editing/link_styles.h"

#include <algorithm>

#include "player/core/devices.h"
#include "player/core/player.h"
#include "text/classic/editing/links.h"
#include "text/classic/lines/reflow.h"
#include "text/classic/script_text_format.h"
#include "text/classic/text_field.h"
#include "text/classic/text_hit_test.h"

namespace {

// All characters around one that link to the same place, whatever their formats.
TextRange linkAround(const TextField& field, int32_t index) {
    // The index must be that of an existing cell, as there is no check for null here. Neighbouring
    // links with equal addresses count as one link.
    const std::string& url = field.formats[field.cellAt(index)->format].url;
    const auto belongs = [&](int32_t at) {
        const TextCell* cell = field.cellAt(at);
        return cell && field.formats[cell->format].url == url;
    };
    TextRange link{index, index + 1};
    while (belongs(link.begin - 1)) --link.begin;
    while (belongs(link.end)) ++link.end;
    return link;
}

// Walks the lines along with the saved cells, passing over line ends and empty lines. With five
// cells saved from offset 8 of a line of 10, two go there and three to the start of the next line.
// If the text runs out first, the rest is dropped.
void restoreCells(TextField& field) {
    TextPosition at = field.findLineOfChar(field.linkStyleStart);
    for (const TextCell& cell : field.linkStyleSavedCells) {
        while (at.line < field.lineCount() && at.offset >= field.lineLength(at.line)) at = {at.line + 1, 0};
        if (at.line == field.lineCount()) break;
        field.line(at.line).cells[at.offset++] = cell;
        field.line(at.line).invalidate();
    }
}

}  // namespace

void updateLinkStyle(TextField& field, FloatPoint mouse) {
    if (!field.styleSheet) return;
    const int32_t index = imageAtPoint(field, mouse) ? -1 : linkedCharacterAt(field, mouse);
    if (index < 0) return removeLinkStyle(field);
    const TextRange link = linkAround(field, index);
    const bool pressed = field.player.devices.mouseIsDown;
    const TextField::LinkStyle state = pressed ? TextField::kActiveStyle : TextField::kHoverStyle;
    // Spares the field a new layout for every mouse move within the same link.
    if (state == field.linkStyleState && link == TextRange{field.linkStyleStart, field.linkStyleEnd}) return;

    // Must come before the copy below. Otherwise a change from hover to active would save the
    // hover cells as the link's own, and the link would never look plain again.
    removeLinkStyle(field);
    field.linkStyleState = state;
    field.linkStyleStart = link.begin;
    field.linkStyleEnd = link.end;
    field.linkStyleSavedCells = field.copyCells(link.begin, link.end);
    // Without such a style the state is still noted, so the check above ends the next call early.
    if (const ScriptTextFormat* style = field.styleSheet->getStyle(pressed ? "a:active" : "a:hover"))
        setTextFormatOfRange(field, ScriptTextFormat(*style), link.begin, link.end);
    field.changed = true;
}

void removeLinkStyle(TextField& field) {
    if (field.linkStyleState == TextField::kNoLinkStyle) return;
    // The lines are looked up before forgetLinkStyle() sets the range to -1. Restoring replaces
    // cells in place, so the line numbers still hold for the layout.
    const int32_t firstLine = field.findLineOfChar(field.linkStyleStart).line;
    const int32_t lastLine = field.findLineOfChar(field.linkStyleEnd).line;
    restoreCells(field);
    forgetLinkStyle(field);
    field.changed = true;
    relayoutLines(field, firstLine, lastLine);
}

void forgetLinkStyle(TextField& field) {
    field.linkStyleState = TextField::kNoLinkStyle;
    field.linkStyleStart = field.linkStyleEnd = -1;
    field.linkStyleSavedCells.clear();
}
