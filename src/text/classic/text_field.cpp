/*
 * Sets up a field, ties it to the scripts of its movie, and drops cached layout values once they
 * no longer hold. A field comes either from a character's definition or, for measuring, from a
 * bare format. Invalidation has two depths: invalidateExtent() forgets line totals from one line
 * on, and invalidateMetrics() also forgets what was measured of fonts and lines.
 */
#include "text/classic/text_field.h"

#include "display/action_queue.h"
#include "display/display_list.h"
#include "player/calls/api_text.h"
#include "player/core/lifetime.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "text/classic/bound_variables.h"
#include "text/classic/field_definition.h"

TextField::TextField(DisplayObject& object)
    : FieldLooks{object.character->shapeBounds},
      player(object.player()),
      displayObject(&object),
      textRect(bounds),
      linkWriters(player.gc),
      movieVersion_(getMovieVersion(object.character->movie)) {
    setLayoutMatrices();
    const FieldDefinition definition(*object.character);
    flags = definition.flags;
    // The definition has no bit for the background, so it follows the border at first.
    setFlag(kBackground, hasFlag(kBorder));
    if (hasFlag(kAutoSize)) autoSize = kSizeFromLeft;
    maxChars = definition.maxLength;
    definition.applyLayout(&defaultParagraphFormat);
    // This must come after applyLayout(), whose alignment it replaces.
    if (hasFlag(kHtml)) defaultParagraphFormat.align = ParagraphFormat::kLeft;
    if (definition.variableName) variableName = definition.variableName;
    if (definition.initialText) initialText = definition.initialText;
    defaultFormatFromDefinition(*this, &defaultFormat, nullptr);
}

TextField::TextField(Movie& movie, const TextFormatRecord& format)
    : player(*movie.player), linkWriters(player.gc), movieVersion_(player.movieVersion()) {
    // displayObject stays null, so movie() gives null and the version is the player's.
    setLayoutMatrices();
    defaultFormat = format;
}

TextField::~TextField() {
    if (!player.lifetime.onlyFinalizersLeft) unbindVariable(*this);
}

Movie* TextField::movie() const {
    return displayObject && displayObject->character ? displayObject->character->movie : nullptr;
}

void TextField::announceChange() {
    constexpr int32_t kChangedEvent = 19;
    // A field with an object in the second script machine is told by a direct call; for the others
    // an event is queued on their own timeline, if they have one.
    if (DisplayObject* object = ork2Field()) return api_calls::textChanged(*object);
    if (!displayObject || !displayObject->hasOwnTimeline()) return;
    DisplayList& list = player.displayList;
    list.queueActions(list.actions.actionQueues[Ork1Actions::kMainQueue], nullptr, 0, displayObject->timeline,
                      kChangedEvent, nullptr, nullptr, ActionEntry::kOpenEnd);
}

void TextField::invalidateExtent(int32_t firstLine) {
    autoSizeValid = false;
    widths.forgetFrom(firstLine);
    margins.forgetFrom(firstLine);
    heights.forgetFrom(firstLine);
    // No real scroll position is -1, so the next comparison with it fails and the values are
    // worked out anew.
    cachedReach.scroll = cachedCuts.scroll = -1;
    hasLeftward.reset();
}

void TextField::invalidateMetrics() {
    isAsSet = false;
    for (TextFormatRecord& format : formats) format.clearExtras();
    // The default format is not an entry of the table, so the loop misses it.
    defaultFormat.clearExtras();
    for (int32_t i = 0; i < lineCount(); ++i) line(i).invalidate();
    invalidateExtent();
}

void TextField::setLayoutMatrices() {
    if (player.version8RulesApply()) {
        deviceMatrix.setScaleFloat(0.05f, 0.05f);
    } else {
        constexpr int32_t kTwentieth = 0xCCD;  // rounded up: sizes are cut to whole pixels
        // 65536 / 20 is 3276.8. With 3277, 400 twips give just over 20 pixels; 3276 would give
        // 19.995, cut to 19.
        deviceMatrix.setScale(kTwentieth, kTwentieth);
    }
    deviceMatrix.invert(&inverseDeviceMatrix);
}

void TextField::setAutoSize(AutoSize mode) {
    if (mode == autoSize) return;
    autoSize = mode;
    // Lines are measured anew too, not just their totals.
    invalidateMetrics();
}
