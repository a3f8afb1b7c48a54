/*
 * Carries what a line does once its block has made it: it keeps its validity, takes part in event
 * dispatch and answers scripts about its measures. Leaving the valid state flushes the atoms, and
 * a static line also gives up its block, context and records. Events reach the line's own
 * listeners first and then the mirrors of its regions. Measures come from the stored layout
 * result, turned from layout units into pixels, so they need no context.
 */
#include "api/text/engine/text_line.h"

#include <algorithm>

#include "api/text/engine/mirror_regions.h"
#include "api/text/engine/text_line.natives.h"
#include "text/layout/dump.h"
#include "text/layout/line_display.h"
#include "vm2/exec/exception.h"

namespace ork2 {

using Validity = TextLineObject::Validity;

static constexpr Choice<Validity> kValidities[] = {{"valid", Validity::kValid},
                                                   {"possiblyInvalid", Validity::kPossiblyInvalid},
                                                   {"invalid", Validity::kInvalid},
                                                   {"static", Validity::kStatic}};

TextLineObject::TextLineObject(VTable* vtable, ScriptObject* prototype)
    : DisplayObjectContainerObject(vtable, prototype), mirrorRegions(gc()) {
    // Raises an error unless the line is made internally, as createLine does it.
    PlayerToplevel::of(this).requireInternalConstruction(traits());
}

void TextLineObject::setValidity(Validity value) {
    if (validity == Validity::kStatic) return;  // for good
    validity = value;
    // Becoming valid again keeps the atoms; each other state drops them.
    if (value == Validity::kValid) return;
    flushAtoms();
    if (value != Validity::kStatic) return;
    // The measures and the links to the neighbouring lines stay, so a static line still answers
    // for its widths and heights while its dump is null.
    textBlock = nullptr;
    context = nullptr;
    dropRecords();
}

uint64_t TextLineObject::size() const {
    const auto* const display = static_cast<const layout::LineDisplay*>(nativeObject.get());
    return DisplayObjectContainerObject::size() + (display ? display->size() : 0);
}

bool TextLineObject::hasListenersFor(const String* type, Reader reader) {
    if (DisplayObjectContainerObject::hasListenersFor(type, reader)) return true;
    if (mirrorRegions.empty()) return false;
    // By these two the line learns which regions the mouse is over.
    if (type->equalsLatin1("mouseMove") || type->equalsLatin1("rollOut")) return true;
    // A mirror may be a line, even this one: its own mirrors hear nothing.
    return std::ranges::any_of(mirrorRegions, [&](const TextLineMirrorRegionObject* region) {
        // The qualified name switches off virtual dispatch. A plain call would come back here
        // without end if the line were its own mirror.
        return region->mirror->EventDispatcherObject::hasListenersFor(type, reader);
    });
}

void TextLineObject::invokeListeners(EventObject& event) {
    DisplayObjectContainerObject::invokeListeners(event);
    // A listener that stops the event also keeps it from the mirrors, and the capturing phase does
    // not reach them.
    if (!event.isStopped() && event.currentTarget == this &&
        event.eventPhase != EventObject::Phase::kCapturing)
        routeToMirrors(*this, event);
}

// --- Natives

TextBlockObject* TextLineNatives::get_textBlock(NativeCall&, TextLineObject* self) {
    return self->textBlock;
}

TextLineObject* TextLineNatives::get_previousLine(NativeCall&, TextLineObject* self) {
    return self->previousLine;
}

TextLineObject* TextLineNatives::get_nextLine(NativeCall&, TextLineObject* self) {
    return self->nextLine;
}

String* TextLineNatives::get_validity(NativeCall& call, TextLineObject* self) {
    return PlayerToplevel::of(call).enumName(kValidities, "validity", self->validity);
}

// Scripts can only take validity away.
void TextLineNatives::set_validity(NativeCall& call, TextLineObject* self, String* value) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    const Validity wanted = top.enumValue(kValidities, "validity", value);
    // Setting the present state again is no error, not even for a valid line.
    if (wanted == self->validity) return;
    // Rests on the order of the enumeration, from valid over possiblyInvalid and invalid to
    // static. A valid line may become invalid or static and an invalid one static, but nothing
    // leads back, and possiblyInvalid is left to the block.
    if (wanted < Validity::kInvalid || wanted < self->validity)
        top.throwArgumentError(ErrorId::kNotAcceptedValue, "validity");
    self->setValidity(wanted);
    if (self->textBlock) self->textBlock->linesChanged();  // a static line has left it
}

double TextLineNatives::get_ascent(NativeCall&, TextLineObject* self) {
    return layout::toPixels(self->line.baselines.top);
}

double TextLineNatives::get_descent(NativeCall&, TextLineObject* self) {
    // The bottom is negative below the baseline, so the sign is turned. Subtracting from 0 gives a
    // plain 0 where negation would give -0.
    return 0 - layout::toPixels(self->line.baselines.bottom);
}

double TextLineNatives::get_textHeight(NativeCall&, TextLineObject* self) {
    // With a top of 9 and a bottom of -3 the height is 12.
    return layout::toPixels(self->line.baselines.top) - layout::toPixels(self->line.baselines.bottom);
}

double TextLineNatives::get_textWidth(NativeCall&, TextLineObject* self) {
    return layout::toPixels(self->line.width);
}

double TextLineNatives::get_specifiedWidth(NativeCall&, TextLineObject* self) {
    return self->specifiedWidth;
}

double TextLineNatives::get_unjustifiedTextWidth(NativeCall&, TextLineObject* self) {
    return layout::toPixels(self->line.naturalWidth);
}

int32_t TextLineNatives::get_textBlockBeginIndex(NativeCall&, TextLineObject* self) {
    return self->textBlockBeginIndex;
}

int32_t TextLineNatives::get_rawTextLength(NativeCall&, TextLineObject* self) {
    return self->rawTextLength;
}

bool TextLineNatives::get_hasGraphicElement(NativeCall&, TextLineObject* self) {
    return self->hasGraphicElement;
}

double TextLineNatives::getBaselinePosition(NativeCall& call, TextLineObject* self, String* baseline) {
    const fonts::Baseline wanted = PlayerToplevel::of(call).enumValue(kBaselines, "baseline", baseline);
    // The layout counts upwards and the display downwards, hence the turned sign.
    return 0 - layout::toPixels(self->line.baselines[wanted]);
}

String* TextLineNatives::dump(NativeCall& call, TextLineObject* self) {
    if (!self->context) return nullptr;
    Unwound<std::string> text(layout::dumpLine(self->context->paragraph, self->line));
    return call.core.newString(*text);
}

ObjectVectorObject* TextLineNatives::get_mirrorRegions(NativeCall& call, TextLineObject* self) {
    // A line without regions answers null, not an empty vector.
    if (self->mirrorRegions.empty()) return nullptr;
    PlayerToplevel& top = PlayerToplevel::of(call);
    // A new vector on each call, so a script that changes it does not touch the line's own list.
    // The regions in it are the line's own.
    auto* const copy = ObjectVectorObject::make(top, top.playerClass(TextLineMirrorRegionNatives::kClass));
    for (const TextLineMirrorRegionObject* region : self->mirrorRegions) copy->elements.push(region->atom());
    return copy;
}

}  // namespace ork2
