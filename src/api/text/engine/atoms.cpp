// Atoms are the parts of a line that a caret cannot enter.
#include <algorithm>

#include "api/geom/values.h"
#include "api/text/engine/text_line.h"
#include "api/text/engine/text_line.natives.h"
#include "text/layout/line_runs.h"

namespace ork2 {
namespace {

using fonts::Rotation;
using LineAtom = TextLineObject::LineAtom;

const LineAtom& atomAt(NativeCall& call, TextLineObject* self, int32_t index) {
    const std::vector<LineAtom>& atoms = self->atoms();
    // The cast turns a negative index into a huge one, so a single comparison catches both ends:
    // -1 becomes 4294967295.
    if (uint32_t(index) >= atoms.size()) call.toplevel().throwRangeError(ErrorId::kIndexOutOfBounds);
    return atoms[uint32_t(index)];
}

// Where atoms meet, a place belongs to the one that begins there.
bool spans(const LineAtom& atom, layout::Offset place) {
    // Widened to 64 bits, since the difference of two 32-bit places can overflow, as can its
    // negation below.
    const int64_t x = int64_t(place.x) - atom.origin.x, y = int64_t(place.y) - atom.origin.y;
    // The distance from the atom's origin along its direction of writing, picked by the rotation's
    // number: with number 1 it is y, with number 2 it is -x. The order must match the enumerators
    // of Rotation.
    const int64_t along[] = {x, y, -x, -y};
    const int64_t at = along[size_t(atom.rotation)];
    // The left edge is in and the right one is out: of atoms from 0 to 100 and from 100 to 200,
    // place 100 hits only the second.
    return at >= atom->left && at < atom.table->rightOf(atom.index);
}

}  // namespace

// Flattens nested groups into one list, in order. A group's atoms take its place, with its pen
// position turned by the outer rotation and its own rotation added on top. groups must hold one
// entry for each atom marked isGroup, as the iterator moves on in step with them.
void TextLineObject::Atoms::add(const fonts::AtomTable& from, layout::Offset origin, Rotation rotation) {
    auto group = from.groups.begin();
    for (size_t i = 0; i < from.atoms.size(); ++i) {
        if (from.atoms[i].isGroup) {
            add(*group, origin.moved(group->penX, group->penY, rotation), rotation + group->rotation);
            ++group;
        } else {
            // Keeps a pointer to the table, so tables must neither move nor change while the list
            // lives.
            list.push_back({&from, i, origin, rotation});
        }
    }
}

const std::vector<LineAtom>& TextLineObject::atoms() {
    // Without its block or context a line is static and its atoms cannot be asked for. Callers
    // that must not throw test validity first.
    if (!textBlock || !context) PlayerToplevel::of(this).throwIllegalOperationError(ErrorId::kStaticTextLine);
    // Unpacked on first use and kept until flushAtoms. The table is stored in its final place
    // before add runs, because the list points into it.
    if (!atoms_) {
        atoms_ = std::make_unique<Atoms>();
        atoms_->table = packedAtoms_.unpack();
        // The outer table takes its height from the line's baselines. Tables of groups keep their
        // own.
        atoms_->table.top = line.baselines.top;
        atoms_->table.bottom = line.baselines.bottom;
        atoms_->add(atoms_->table, {}, lineRotation);
    }
    return atoms_->list;
}

void TextLineObject::flushAtoms() {
    // Only the unpacked form goes, and the next atoms() builds it again from packedAtoms_.
    // References from an earlier atoms() are dead after this.
    atoms_ = nullptr;
}

void TextLineObject::keepRecords(fonts::GlyphRun& run) {
    packedAtoms_ = fonts::PackedAtoms(fonts::AtomTable::build(run, line.start, line.end));
    // Needs a context. The walk over the run is spared when the block has no graphics.
    if (!context->graphics.empty()) keepGraphics(run, line.start, line.end);
}

void TextLineObject::dropRecords() {
    flushAtoms();
    packedAtoms_ = {};
    // Assigning a new vector gives the memory back, which clear() would keep.
    graphics_ = std::vector<Graphic>();
}

void TextLineObject::keepGraphics(const fonts::GlyphRun& run, int start, int end) {
    for (int i = start; i < end; ++i) {
        const fonts::GlyphRecord& record = run[i];
        if (const fonts::GlyphRun* const group = record.group()) {
            // A group is walked in full, since start and end count records of the outer run only.
            keepGraphics(*group, 0, group->count());
        } else if (record.kind == fonts::RecordKind::kGraphic) {
            const fonts::InlineBox box = record.extras->box.rotated(record.rotation);
            // For a graphic, the record's format is its number in context->graphics, which
            // graphicAt uses as the index. Top and bottom are moved by penY to be measured like
            // the line's.
            graphics_.push_back(
                {run.boundary(i).index, record.format, box.top + record.penY, box.bottom + record.penY});
        }
    }
}

const TextLineObject::Graphic* TextLineObject::findGraphic(uint32_t charIndex) const {
    const auto found = std::ranges::find(graphics_, charIndex, &Graphic::charIndex);
    return hasGraphicElement && found != graphics_.end() ? &*found : nullptr;
}

TextLineObject::Bounds TextLineObject::boundsOf(const LineAtom& atom) const {
    int32_t top = atom.table->top, bottom = atom.table->bottom;
    if (const Graphic* const graphic = findGraphic(atom->textBegin)) {
        // Layout y grows upwards, so this widens the box to hold both line and graphic. With a
        // line from 800 down to -200 and a graphic from 1000 to 0, the result is 1000 to -200.
        top = std::max(top, graphic->top);
        bottom = std::min(bottom, graphic->bottom);
    }
    const layout::Offset from = atom.origin.moved(atom->left, bottom, atom.rotation),
                         to = atom.origin.moved(atom.table->rightOf(atom.index), top, atom.rotation);
    // Rotation can swap the two corners, so they are sorted before use.
    const auto [left, right] = std::minmax(from.x, to.x);
    const auto [low, high] = std::minmax(from.y, to.y);
    // Pixels grow downwards, so the high edge becomes the top. Subtracting from 0 gives 0 for a
    // zero edge, where a plain minus would give -0.
    return {layout::toPixels(left), 0 - layout::toPixels(high), layout::toPixels(right),
            0 - layout::toPixels(low)};
}

GraphicElementObject* TextLineObject::graphicAt(uint32_t charIndex) const {
    const Graphic* const graphic = findGraphic(charIndex);
    return graphic ? context->graphics[graphic->number].get() : nullptr;
}

int32_t TextLineNatives::get_atomCount(NativeCall&, TextLineObject* self) {
    // A static line answers 0 here, where atoms() could throw.
    return self->validity == TextLineObject::Validity::kStatic ? 0 : int32_t(self->atoms().size());
}

void TextLineNatives::flushAtomData(NativeCall&, TextLineObject* self) {
    self->flushAtoms();
}

ScriptObject* TextLineNatives::getAtomBounds(NativeCall& call, TextLineObject* self, int32_t atomIndex) {
    const TextLineObject::Bounds b = self->boundsOf(atomAt(call, self, atomIndex));
    return newRectangle(PlayerToplevel::of(call), b.left, b.top, b.right - b.left, b.bottom - b.top);
}

double TextLineNatives::getAtomCenter(NativeCall& call, TextLineObject* self, int32_t atomIndex) {
    return layout::toPixels(atomAt(call, self, atomIndex)->center);
}

int32_t TextLineNatives::getAtomTextBlockBeginIndex(NativeCall& call, TextLineObject* self,
                                                    int32_t atomIndex) {
    return int32_t(atomAt(call, self, atomIndex)->textBegin);
}

int32_t TextLineNatives::getAtomTextBlockEndIndex(NativeCall& call, TextLineObject* self, int32_t atomIndex) {
    return int32_t(atomAt(call, self, atomIndex)->textEnd);
}

int32_t TextLineNatives::getAtomBidiLevel(NativeCall& call, TextLineObject* self, int32_t atomIndex) {
    return atomAt(call, self, atomIndex)->level;
}

String* TextLineNatives::getAtomTextRotation(NativeCall& call, TextLineObject* self, int32_t atomIndex) {
    return PlayerToplevel::of(call).enumName(kRotations, "rotation", atomAt(call, self, atomIndex).rotation);
}

bool TextLineNatives::getAtomWordBoundaryOnLeft(NativeCall& call, TextLineObject* self, int32_t atomIndex) {
    return atomAt(call, self, atomIndex)->wordBoundaryOnLeft;
}

DisplayObjectObject* TextLineNatives::getAtomGraphic(NativeCall& call, TextLineObject* self,
                                                     int32_t atomIndex) {
    // The graphic is found by the text index at which the atom begins, so an atom that holds plain
    // text gives null.
    const GraphicElementObject* const element = self->graphicAt(atomAt(call, self, atomIndex)->textBegin);
    return element ? element->graphic.get() : nullptr;
}

int32_t TextLineNatives::doGetAtomIndexAtPoint(NativeCall&, TextLineObject* self, double x, double y) {
    const std::vector<LineAtom>& atoms = self->atoms();
    // Negated in 64 bits and then saturated, because the lowest 32-bit value has no positive
    // counterpart.
    const layout::Offset place{layout::toLayoutUnits(x), fonts::saturate(-int64_t(layout::toLayoutUnits(y)))};
    const auto found = std::ranges::find_if(atoms, [&](const LineAtom& atom) {
        // spans settles who owns a shared edge. The bounds below include both their edges, so
        // alone they would match two neighbours.
        if (!spans(atom, place)) return false;
        const TextLineObject::Bounds b = self->boundsOf(atom);
        return x >= b.left && x <= b.right && y >= b.top && y <= b.bottom;
    });
    return found == atoms.end() ? -1 : int32_t(found - atoms.begin());
}

}  // namespace ork2
