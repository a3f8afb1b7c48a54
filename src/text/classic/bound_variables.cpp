/*
 * Keeps text fields and the script variables they are bound to in step. A store into a variable
 * reaches onVariableChanged, which only marks the fields concerned; the update functions show the
 * new values later. In the other direction, text goes out through storeToVariable. Fields that
 * size themselves may hang on variables that tell of no changes, so these are read anew and
 * compared. All of it shares the player's BoundText, whose bare pointers hold good only because
 * unbindVariable takes a field out of every list.
 */
#include "text/classic/bound_variables.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <iterator>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include "display/tree_walk.h"
#include "foundation/strings/byte_text.h"
#include "player/core/devices.h"
#include "player/core/input.h"
#include "player/core/player.h"
#include "player/core/rights.h"
#include "player/movie/movie.h"
#include "security/quiet_check.h"
#include "text/classic/editing/selection.h"
#include "text/classic/field_scope.h"
#include "text/classic/html/html_writer.h"
#include "text/classic/lines/auto_size.h"
#include "text/classic/lines/scrolling.h"
#include "text/classic/script_properties.h"
#include "text/classic/set_text.h"
#include "text/classic/text_bytes.h"
#include "text/classic/text_field.h"
#include "vm1/clip_properties.h"
#include "vm1/guest_movies.h"
#include "vm1/object/lent_classes.h"
#include "vm1/ork1_machine.h"

// Plain memory that names its fields weakly: they leave when they are unbound.
struct BoundText {
    // By the name alone, in lower case: most stores into a clip can be told from those that count without
    // working out a path.
    std::unordered_multimap<std::string, TextField*> byName;
    // A field is in here exactly while its variableChanged is set, and only once.
    std::deque<TextField*> marked;
    std::vector<TextField*> quiet;  // size themselves, and their variables may tell of no changes
    std::deque<TextField*> toRead;  // while variables are read anew
    // Set while fields are read or shown. Scripts that run by that can't start a second round.
    bool updating = false;

    struct SavedTextFocus {
        std::string variablePath;
        int32_t depth, selectionStart, selectionEnd, scroll, hscroll;
        bool mouseSelecting;
    };
    std::optional<SavedTextFocus> savedFocus;
    int32_t seeks = 0;  // under way
};

namespace {

BoundText& boundTextOf(Player& player) {
    if (!player.boundText) player.boundText = std::make_shared<BoundText>();
    return *player.boundText;
}

std::string keyOf(const std::string& path) {
    // "/menu:Score" gives "score". Without a colon, npos + 1 is 0 and the whole path is the name.
    // The key only narrows the search; isBoundTo has the last word.
    std::string name = path.substr(path.rfind(':') + 1);
    lowercaseAscii(name.data());
    return name;
}

std::string fullPath(Player& player, Timeline* base, const char* variable) {
    const OwnedText path = player.ork1->normalizeTargetPath(base, variable);
    return path ? path.get() : "";
}

bool isBoundTo(const TextField& field, const std::string& path) {
    return stringsEqual(field.boundVariablePath.c_str(), path.c_str(), field.movieVersion() >= 7);
}

// Old guests use the same paths.
bool isSharedWith(const TextField& field, const Timeline* clip) {
    return !clip || oldGuestAround(field.displayObject) == oldGuestAround(clip->displayObject);
}

// A script of another site, which a movie lets in, can name the variable of that movie's field. It must not
// see or change by that what only the movie may, so variables are used with its rights.
struct ChooserRights final : ExactRights {
    explicit ChooserRights(const TextField& field)
        : ExactRights(field.player,
                      field.variableChooser ? field.variableChooser.get() : field.player.rights.asker) {}
};

// Two have to be allowed: whoever asks now, and whoever chose the variable's name. The second
// question falls away if no chooser is recorded.
bool mayUse(const TextField& field, Ork1Object& owner) {
    const QuietCheck quiet(field.player);
    if (!field.player.ork1->canAccessObject(&owner, Access::kUse)) return false;
    const ChooserRights rights(field);
    return !field.variableChooser || mayChange(owner);
}

// The object that has a field's variable, and the variable's name.
struct Variable {
    // Splits the path at its last colon into the owner's path and the name. The owner stays null
    // when the field has no clip, the path doesn't lead to an object or the rights don't suffice,
    // so users have to test it first.
    Variable(const TextField& field, const FieldScope& scope) {
        const std::string& path = field.boundVariablePath;
        const size_t colon = path.rfind(':');
        if (!scope.clip || colon == path.npos) return;
        Ork1Machine& machine = *field.player.ork1;
        name = machine.makeName(path.c_str() + colon + 1);
        const std::string ownerPath = path.substr(0, colon);
        Ork1Atom clip = machine.clipAtom(scope.clip);
        owner = machine.resolveTargetPath(machine.toObject(&clip), ownerPath.c_str(), Ork1Machine::kOfNext);
        if (owner && !mayUse(field, *owner)) owner = nullptr;
    }

    // A plain value, such as `false` until somebody logs in, has members but takes none.
    bool canBeMade() const { return owner && !owner->isWrapper(); }

    Ork1Object* owner = nullptr;  // null: there is none
    Ork1Atom name;
};

Ork1Atom read(const TextField& field, const Variable& variable, bool* isThere = nullptr) {
    Ork1Atom value;
    const ChooserRights rights(field);
    const bool found = field.player.ork1->getMemberOrVariable(variable.owner, variable.name, &value);
    if (isThere) *isThere = found;
    return value;
}

void unmark(TextField& field) {
    // The flag spares the search through the queue for fields that aren't in it.
    if (std::exchange(field.variableChanged, false)) std::erase(field.player.boundText->marked, &field);
}

void show(TextField& field, Ork1Atom value) {
    const OwnedText text = field.player.ork1->toCString(value.plain());
    field.isWritten = false;
    if (setText(field, text ? text.get() : "", true)) showChange(field);
}

void store(TextField& field, const Variable& variable, const std::string& text) {
    if (!variable.owner) return;
    const Ork1Atom value = field.player.ork1->text(text.c_str());
    const ChooserRights rights(field);
    // The store may come back through onVariableChanged, which marks this very field. It shows the
    // text already, so the mark is taken off again if the value is still the one stored; otherwise
    // the mark stays and the watcher's value will be shown.
    variable.owner->putMember(variable.name, value);
    if (field.variableValue.get() == value) return unmark(field);  // unless a watcher has changed it
    // An accessor may have refused it: whoever reads the variable anew compares it with what is shown.
    if (field.autoSize != TextField::kFixedSize && !field.variableChanged)
        field.variableValue = Ork1Atom::undefined();
}

// --- "scroll" and "maxscroll" of a variable are those of its field
//
// A script has only the variable's value in hand by then. So each field keeps that, and no two variables with
// fields hold the very same string.

TextField* fieldShowing(Player& player, Ork1Atom value, const TextField* butNotLike = nullptr) {
    // Strings match only as the same object, numbers by value. Two variables that hold the same
    // number can't be told apart, and either field may be found.
    for (const auto& [name, field] : player.boundText->byName) {
        const Ork1Atom shown = field->variableValue;
        const bool same = value.isText()
                              ? shown.isText() && shown.text() == value.text()
                              : value.isNumber() && shown.isNumber() && shown.number() == value.number();
        if (same && !(butNotLike && isBoundTo(*field, butNotLike->boundVariablePath))) return field;
    }
    return nullptr;
}

// After `a = b` both variables hold one string object, and fieldShowing could not tell their
// fields apart. The variable whose field comes second then gets a copy of its own. Fields of the
// same variable may share, and empty strings are left as they are. If no copy can be made, the
// string stays shared.
void keepValue(TextField& field, Ork1Object& owner, Ork1Atom name, Ork1Atom value) {
    const bool isShared =
        value.isText() && value.text()->length() && fieldShowing(field.player, value, &field);
    if (Ork1Property* record = isShared ? owner.findProperty(name) : nullptr;
        record && record->value.get() == value) {
        Ork1String* text = value.text();
        if (Ork1String* copy =
                Ork1String::copyOf(field.player.gc, text->chars(), text->length(), text->isLegacy()))
            record->setValue(value = Ork1Atom::string(copy));
    }
    field.variableValue = value;
}

TextField* fieldOfWrapper(Ork1Object& wrapper) {
    Player& player = wrapper.player();
    const Ork1String* text = wrapper.nativeString();
    Ork1Atom value = Ork1Atom::string(text);
    if (!text) player.ork1->toPrimitive(Ork1Atom::rawObject(&wrapper), &value, Ork1Machine::kNumberHint);
    TextField* const field = fieldShowing(player, value);
    SecurityContext *const own = player.rights.asker, *const its = field ? rightsOfField(*field) : nullptr;
    // A script that may not reach the field's owner gets the same answer as if there were no
    // field.
    if (!field || (own && its && player.ork1->domainsDiffer && !own->canAccess(its))) return nullptr;
    // The scroll range depends on the text and its layout, so both must be up to date before a
    // caller reads or sets it.
    updateBoundTextField(*field);
    validateSizeAndLayout(*field);
    return field;
}

bool isNamed(Ork1Atom name, const char* word) {
    return equalsNoCase(name.text()->utf8(), word);
}

bool getScrollOfVariable(Ork1Object& wrapper, Ork1Atom name, Ork1Atom* value) {
    const bool asksForMost = isNamed(name, "maxscroll");
    TextField* field = asksForMost || isNamed(name, "scroll") ? fieldOfWrapper(wrapper) : nullptr;
    // Scripts count lines from 1, fields from 0.
    if (field) *value = field->player.ork1->integer((asksForMost ? getMaxScroll(*field) : field->scroll) + 1);
    return field;
}

bool setScrollOfVariable(Ork1Object& wrapper, Ork1Atom name, Ork1Atom value) {
    TextField* field = isNamed(name, "scroll") ? fieldOfWrapper(wrapper) : nullptr;
    if (!field) return false;
    // A script's 3 becomes 2. Zero and negative numbers become 1 first, and so the top line.
    setScroll(*field, std::max(field->player.ork1->toInt32(value), 1) - 1);
    if (field->displayObject) field->displayObject->invalidate();
    return true;
}

// --- What the machine tells

bool mayShow(const TextField& field, Ork1Object& owner) {
    const ExactRights rights(field.player, rightsOfField(field));
    return mayUse(field, owner);
}

void onVariableChanged(Ork1Object& owner, Ork1Atom name, Ork1Atom value) {
    Player& player = owner.player();
    BoundText& bound = *player.boundText;
    std::string variable =
        name.text()->isLegacy() ? codesToBytes(name.text()->chars(), 5) : name.text()->utf8();
    const auto [first, end] = bound.byName.equal_range(keyOf(variable));
    if (first == end) return;

    Timeline* clip = owner.getDisplayObject();
    if (clip && clip->displayObject && hasPassedOnName(*clip->displayObject)) return;
    // An owner that is no clip is taken for the global object.
    const std::string path = fullPath(player, clip, (clip ? variable : "_global:" + variable).c_str());
    const Ork1Property* record = owner.findProperty(name);
    for (auto each = first; each != end; ++each) {
        TextField& field = *each->second;
        if (!isBoundTo(field, path) || !isSharedWith(field, clip) || !mayShow(field, owner)) continue;
        if (record) {
            keepValue(field, owner, name, value);
            // keepValue may have put a copy into the variable. The next field of the same variable
            // must keep that copy, not the string that came in.
            value = field.variableValue;
        } else {
            // The owner has no such property any more, so the field is to become empty.
            field.variableValue = Ork1Atom::string(player.ork1->emptyString);
        }
        if (!std::exchange(field.variableChanged, true)) bound.marked.push_back(&field);
    }
}

void onClipRenamed(DisplayObject& clip) {
    const auto isBound = [](const DisplayObject& object) {
        const TextField* field = TextField::of(object);
        return field && !field->boundVariablePath.empty();
    };
    forEachThatStays(clip, isBound, [](DisplayObject& object) {
        TextField& field = *TextField::of(object);
        // The bound path is stored as text and contains the old name, so the field is bound again
        // from its own variable name and then shows what the new path leads to.
        setVariableName(field, field.variableName);
    });
}

// The machine is spared all this while no field is bound.
void listen(Ork1Machine& machine, bool on) {
    machine.onClipVariable = on ? onVariableChanged : nullptr;
    machine.onClipRenamed = on ? onClipRenamed : nullptr;
    machine.getMemberOfWrapper = on ? getScrollOfVariable : nullptr;
    machine.setMemberOfWrapper = on ? setScrollOfVariable : nullptr;
}

void restoreFocus(TextField& field) {
    Player& player = field.player;
    const auto* saved =
        player.boundText && player.boundText->savedFocus ? &*player.boundText->savedFocus : nullptr;
    // The field counts as the one that had the focus if depth and path agree, the path without
    // regard to case. A focus that something else has gained is left alone.
    if (!saved || player.input.focus.object || !field.displayObject ||
        field.displayObject->depth != saved->depth ||
        !equalsNoCase(field.boundVariablePath.c_str(), saved->variablePath.c_str()))
        return;
    // The selection is set without scrolling, and the two scroll positions come after it, so that
    // the saved ones stand.
    setSelection(field, saved->selectionStart, saved->selectionEnd, kNoScroll);
    field.mouseSelecting = saved->mouseSelecting;
    field.overwriteMode = player.devices.overwritesText;
    setHScroll(field, saved->hscroll);
    setScroll(field, saved->scroll);
    player.input.focus.object = field.displayObject;  // for scripts it has never left
}

}  // namespace

void bindVariable(TextField& field) {
    // Keeps a field to a single entry. Each early return below leaves it unbound, which an empty
    // boundVariablePath stands for.
    unbindVariable(field);
    if (field.variableName.empty()) return;
    const FieldScope scope(field);
    if (!scope.clip) return;
    field.boundVariablePath = fullPath(field.player, scope.clip, field.variableName.c_str());
    if (field.boundVariablePath.empty()) return;
    boundTextOf(field.player).byName.emplace(keyOf(field.boundVariablePath), &field);
    // Counts as quiet until readVariablesAnew finds out whether its variable tells of changes.
    boundTextOf(field.player).quiet.push_back(&field);
    listen(*field.player.ork1, true);
}

void unbindVariable(TextField& field) {
    if (field.boundVariablePath.empty()) return;
    auto& byName = field.player.boundText->byName;
    const auto [first, end] = byName.equal_range(keyOf(field.boundVariablePath));
    // Needs the path under which the field was entered, so the path is cleared only afterwards. A
    // path that isn't empty means that the entry exists; erasing the end would be undefined.
    byName.erase(std::find_if(first, end, [&](const auto& entry) { return entry.second == &field; }));
    unmark(field);
    std::erase(field.player.boundText->quiet, &field);
    std::erase(field.player.boundText->toRead, &field);
    field.boundVariablePath.clear();
    field.variableValue = Ork1Atom::undefined();
    field.isWritten = false;
    // The last field switches the hooks off, if there still is a machine.
    if (byName.empty() && field.player.ork1) listen(*field.player.ork1, false);
}

void setVariableName(TextField& field, const std::string& name) {
    field.variableName = name;
    bindVariable(field);
    updateFromVariable(field);
}

void updateFromVariable(TextField& field) {
    if (field.boundVariablePath.empty()) {
        // Only once: from now on the text belongs to scripts and to the user.
        if (const auto text = std::exchange(field.initialText, std::nullopt))
            setText(field, *text, true, {field, LinkWriters::kMovie});
        return;
    }
    const FieldScope scope(field);
    const Variable variable(field, scope);
    // Comes before the reading: an accessor may run a script that marks the field again, and that
    // mark must last.
    unmark(field);
    const Ork1Atom value = variable.owner ? read(field, variable) : Ork1Atom::undefined();
    if (!value.isUndefined()) {
        // The script of an accessor may have unbound the field during the reading. It still shows
        // the value but must not keep it.
        if (!field.boundVariablePath.empty()) keepValue(field, *variable.owner, variable.name, value);
        show(field, value);
    } else if (const std::optional<std::string> text = field.initialText) {
        // The initial text is copied, not taken, so that it can also fill an owner that appears
        // later; see readVariableAnew.
        setText(field, *text, true);
        store(field, variable, *text);
    }
    restoreFocus(field);
}

void storeToVariable(TextField& field) {
    if (field.boundVariablePath.empty()) return;
    const FieldScope scope(field);
    if (const std::optional<std::string> text = getHtmlTextProperty(field))
        store(field, Variable(field, scope), *text);
    // From now on a missing variable is no longer filled with the initial text, which would undo
    // what was written.
    field.isWritten = true;
}

SecurityContext* ownerOfVariable(TextField& field) {
    const FieldScope scope(field);
    const Variable variable(field, scope);
    return variable.owner ? variable.owner->securityContext : nullptr;
}

// A clip tells under its own path, not under that of a variable that holds it.
static bool tellsOfStores(const TextField& field, const Variable& variable) {
    Timeline* const clip = variable.owner->getDisplayObject();
    const Ork1Property* record = clip ? variable.owner->findProperty(variable.name) : nullptr;
    const std::string& path = field.boundVariablePath;
    return record && !(record->attributes() & kHasHooks) &&
           isBoundTo(field, fullPath(field.player, clip, path.c_str() + path.rfind(':') + 1));
}

// NaN is unequal to itself, so without this a variable that holds it would seem changed at each
// reading.
static bool isSame(Ork1Machine& machine, Ork1Atom a, Ork1Atom b) {
    const bool areNoNumbers =
        a.isNumber() && b.isNumber() && std::isnan(a.number()) && std::isnan(b.number());
    return areNoNumbers || machine.strictEquals(a, b);
}

void storeTypedText(TextField& field) {
    storeToVariable(field);
    if (field.boundVariablePath.empty() || field.autoSize == TextField::kFixedSize) return;
    const FieldScope scope(field);
    const Variable variable(field, scope);
    // Remembers what the variable gives back after the store, be it the typed text or what an
    // accessor made of it. The next reading then finds no change and leaves the typed text alone.
    if (variable.owner && !tellsOfStores(field, variable)) field.variableValue = read(field, variable);
}

// False: it tells of its changes, and need not be read.
static bool readVariableAnew(TextField& field) {
    const FieldScope scope(field);
    const Variable variable(field, scope);
    // The owner may still come into being, so the field stays among those to be read.
    if (!variable.owner) return true;
    if (tellsOfStores(field, variable)) return false;
    bool isThere = false;
    const Ork1Atom value = read(field, variable, &isThere);
    // Only a missing variable is filled, not one that holds undefined, and only while nothing has
    // been written to it from the field.
    if (!isThere && field.initialText && !field.isWritten && variable.canBeMade()) {
        updateFromVariable(field);  // an object that has come after the field gets its text, too
        showChange(field);
    }
    if (value.isUndefined() || isSame(*field.player.ork1, value, field.variableValue)) return true;
    const OwnedText text = field.player.ork1->toCString(value.plain());
    if (field.boundVariablePath.empty() || !text) return true;  // a script has taken the field away
    keepValue(field, *variable.owner, variable.name, value);
    if (getHtmlTextProperty(field) != text.get()) show(field, value);  // else the user has typed it
    return true;
}

// Fields in `toRead`. `quiet`, or null, gets those that will have to be read again.
static void readVariables(BoundText& bound, std::vector<TextField*>* quiet) {
    bound.updating = true;
    while (!bound.toRead.empty()) {
        TextField& field = *bound.toRead.front();
        // Taken out before it is read, since the script of an accessor may unbind this field or
        // others and so change the queue.
        bound.toRead.pop_front();
        // A field that was unbound while being read must not go back into the list: nothing would
        // take it out again before it dies.
        const bool isQuiet = readVariableAnew(field) && !field.boundVariablePath.empty();
        if (isQuiet && quiet) quiet->push_back(&field);
    }
    bound.updating = false;
}

void updateBoundTextField(TextField& field) {
    BoundText* const bound = field.player.boundText.get();
    if (bound && !bound->updating && field.autoSize != TextField::kFixedSize &&
        std::ranges::count(bound->quiet, &field) > 0) {
        // Reads just this one field. The list of quiet fields stays as it is, since null is
        // passed.
        bound->toRead.push_back(&field);
        readVariables(*bound, nullptr);
    }
    if (!field.variableChanged) return;
    // Unmarked first, so that a script run by the conversion to text can mark it anew. Without a
    // clip the mark is dropped and nothing is shown.
    unmark(field);
    const FieldScope scope(field);
    if (scope.clip) show(field, field.variableValue);
}

template <class Test>
static void updateMarkedFields(Player& player, Test isMeant) {
    BoundText* bound = player.boundText.get();
    if (!bound || bound->updating) return;
    bound->updating = true;
    // Turning a value into text may run a script that marks fields again; these wait for the next time.
    for (size_t left = bound->marked.size(); left > 0; --left) {
        // Searched from the front each time, because updateBoundTextField removes the field from
        // this very queue and scripts may add to it or unbind others.
        const auto next = std::ranges::find_if(bound->marked, isMeant);
        if (next == bound->marked.end()) break;
        updateBoundTextField(**next);
    }
    bound->updating = false;
}

void updateBoundTextFields(Player& player) {
    updateMarkedFields(player, [](const TextField*) { return true; });
}

// A variable may have got an accessor since, and a field another way to size itself.
void readVariablesAnew(Player& player) {
    BoundText* const bound = player.boundText.get();
    if (!bound || bound->updating) return;
    // Built up again from all bound fields: those of a fixed size drop out, and so do those whose
    // variables turn out to tell of changes.
    bound->quiet.clear();
    for (const auto& [name, field] : bound->byName) {
        // Only collected here. Reading may bind or unbind fields, which would upset a walk through
        // byName.
        if (field->autoSize != TextField::kFixedSize) bound->toRead.push_back(field);
    }
    readVariables(*bound, &bound->quiet);
}

void updateSelfSizingFields(const DisplayObject& around) {
    const auto isMeant = [&around](const TextField* field) {
        return field->autoSize != TextField::kFixedSize && field->displayObject &&
               field->displayObject->isSelfOrDescendantOf(&around);
    };
    BoundText* const bound = around.player().boundText.get();
    if (!bound || bound->updating) return;
    // Copied first, as reading may change the quiet list itself.
    std::ranges::copy_if(bound->quiet, std::back_inserter(bound->toRead), isMeant);
    readVariables(*bound, nullptr);
    // Follows the reading, so that fields marked by scripts during it are shown in the same call.
    updateMarkedFields(around.player(), isMeant);
}

TextField* findBoundField(Player& player, Timeline* base, const char* variable) {
    const std::string path = fullPath(player, base, variable);
    const auto [first, end] = boundTextOf(player).byName.equal_range(keyOf(path));
    const auto found = std::find_if(first, end, [&](const auto& entry) {
        return isBoundTo(*entry.second, path) && isSharedWith(*entry.second, base);
    });
    return found == end ? nullptr : found->second;
}

// Clips that a seek places run seeks of their own; only the outermost counts.
void saveTextFocus(Player& player) {
    BoundText& bound = boundTextOf(player);
    // Counts even if no bound field has the focus, so every call needs its forgetSavedTextFocus.
    if (bound.seeks++ > 0) return;
    const DisplayObject* object = player.input.focus.object;
    const TextField* field = object ? TextField::of(*object) : nullptr;
    if (!field || field->boundVariablePath.empty()) return;
    // The path and the depth are kept rather than the field, which the seek may replace by another
    // object. restoreFocus recognises the successor by them.
    bound.savedFocus = {field->boundVariablePath, object->depth, field->selectionStart,
                        field->selectionEnd,      field->scroll, field->hscroll,
                        field->mouseSelecting};
}

void forgetSavedTextFocus(Player& player) {
    if (--player.boundText->seeks == 0) player.boundText->savedFocus.reset();
}
