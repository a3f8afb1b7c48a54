/*
 * Turns texts such as "_root.menu.item" or "/menu:item" into clips, objects and frames, and clips
 * back into text. PathTokens cuts a path into names, and PathWalk follows them through existing
 * clips and the members of objects. The machine's methods build on this: findTargetOrLevel splits
 * off the last name, and findTarget walks the part in front of it. VariablePlace follows the names
 * as text alone. Whether the running code is legacy decides which separators and special names
 * count, and scriptRun.ignoreLockroot, set by findTargetOutward and read by rootClipOf, decides
 * how far up a root lies.
 */
#include <algorithm>
#include <cstring>
#include <iterator>
#include <memory>
#include <string>
#include <vector>

#include "display/action_queue.h"
#include "display/clip_names.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "foundation/strings/byte_text.h"
#include "foundation/strings/char_buffer.h"
#include "foundation/strings/number_text.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "vm1/code_place.h"
#include "vm1/guest_movies.h"
#include "vm1/ork1_machine.h"

namespace {

// Gives "?" for a clip without a proper name and an empty text if the name could not be copied, so
// the result can be used in a path without a check.
std::string nameOf(const DisplayObject& clip) {
    const Ork1Atom name = clip.name.get().plain();
    if (name.tag() != Ork1Atom::kName) return "?";
    OwnedText text = name.text()->toCStringCopy();
    return text ? text.get() : "";
}

// Of a child of the stage. Its depth would not do: scripts can change that.
int32_t levelOf(const DisplayObject& root) {
    // The clip must have a timeline with a movie; neither is checked here.
    return root.timeline->movie->levelNumber;
}

void appendLevelName(int32_t level, CharBuffer* out) {
    if (level == Movie::kGlobalLevel) return out->append("_global");
    out->append("_level");
    out->appendInt(level);
}

// The names in a path, one after the other.
class PathTokens {
  public:
    // Whether dots separate can change on the way: the first slash turns them into ordinary
    // characters for the rest of the path. "a.b" gives "a" and "b", but "a/b.c" gives "a" and
    // "b.c".
    PathTokens(const char* path, bool dotsSeparate, bool colonsSeparate)
        : rest_(path), dotsSeparate_(dotsSeparate), colonsSeparate_(colonsSeparate) {}

    bool skipLeadingSlash() {
        if (*rest_ != '/') return false;
        ++rest_;
        dotsSeparate_ = false;
        return true;
    }

    // False at the end. Empty names are passed over, long ones are taken in pieces.
    bool read() {
        do {
            if (!*rest_) return false;
            readOne();
        } while (!*token);
        return true;
    }

    // Holds 127 characters and the closing zero. The next read() overwrites it, so a name that is
    // needed longer has to be copied.
    char token[128];

  private:
    void readOne() {
        char* to = token;
        // When the token is full the loop stops without passing over the next character, so the
        // following call goes on exactly there.
        for (; *rest_ && to != std::end(token) - 1; ++rest_) {
            const char c = *rest_;
            if (c == '/') {
                dotsSeparate_ = false;
                ++rest_;
                break;
            }
            // Colons in front of a name are skipped. One directly before a slash does not separate
            // and stays in the name.
            if (c == ':' && rest_[1] != '/' && colonsSeparate_) {
                if (to == token) continue;
                ++rest_;
                break;
            }
            // Two dots in a row are kept together as the name "..", and from then on dots no
            // longer separate: "../x" gives ".." and "x".
            if (c == '.' && dotsSeparate_) {
                if (rest_[1] != '.') {
                    ++rest_;
                    break;
                }
                dotsSeparate_ = false;
            }
            *to++ = c;
        }
        *to = 0;
    }

    const char* rest_;
    bool dotsSeparate_;
    const bool colonsSeparate_;
};

// One way through a path, from clip to clip, or from object to object once it has left the clips.
class PathWalk {
  public:
    PathWalk(Ork1Machine& machine, const char* path, uint32_t flags)
        : machine_(machine),
          player_(machine.player),
          legacy_(machine.isLegacyCode()),
          flags_(flags),
          tokens_(path, !legacy_, !(flags & Ork1Machine::kColonIsOrdinary)) {}

    Ork1Object* run(Ork1Object* base) {
        if (Timeline* clip = base->getDisplayObject()) {
            // A timeline without a display object stands for the stage, so the walk starts at the
            // stage root.
            clip_ = clip->displayObject ? clip->displayObject.get() : player_.displayList.stageRoot.get();
        } else {
            object_ = base;
        }
        bool first = true;
        // A leading slash means the root as the starting clip sees it. After it a level name is no
        // longer recognized, since that is tried for the first name only.
        if (clip_ && tokens_.skipLeadingSlash()) {
            clip_ = machine_.rootClipOf(clip_);
            first = false;
        }
        while (tokens_.read()) {
            if (!(clip_ ? stepFromClip(first) : stepFromObject())) return nullptr;
            first = false;
        }
        return clip_ ? scriptObjectOf(clip_) : object_;
    }

  private:
    bool is(const char* word) const { return stringsEqual(tokens_.token, word, machine_.caseSensitive()); }

    // To code whose own has gone. What is around it was around their movie, not around the code.
    bool isLent(const DisplayObject& clip) const {
        // Looks at the place of the running code itself, whatever clip the walk began with.
        const CodePlace code(machine_, nullptr);
        return !code.lendsWay() && code.clip.displayObject == &clip;
    }

    // Not by the clip's own reference: that may be looking for its clip by this very path.
    Ork1Object* scriptObjectOf(DisplayObject* clip) {
        // The script object is made on demand, since a clip may not have needed one before. The
        // result is null if there is no timeline, no object could be had, or access is refused.
        if (!clip->timeline) return nullptr;
        Timeline& timeline = *referredTo(*clip).timeline;
        if (!timeline.scriptObject) timeline.ensureScriptObject(timeline.movie, true);
        Ork1Object* const object = timeline.scriptObject;
        return object && machine_.canAccessObject(object, Access::kName) ? object : nullptr;
    }

    bool stepFromClip(bool first) {
        // The order decides who wins: level names, "_root", the parent, "_global", then a child
        // clip, and a member last. A child called "_root" is therefore not reached by that name,
        // except from legacy code.
        if (const int32_t level = first ? player_.levelNumber(tokens_.token) : -1; level >= 0)
            return (clip_ = levelSeenFrom(clip_, level));
        if (!legacy_ && is("_root")) return (clip_ = machine_.rootClipOf(clip_));
        if (!std::strcmp(tokens_.token, "..") || (!legacy_ && is("_parent"))) {
            // Only the first step is barred. Once the walk has moved to a different clip, going up
            // is allowed again.
            return !(first && isLent(*clip_)) && (clip_ = parentSeenFrom(*clip_));
        }
        const Ork1ActionContext* context = player_.displayList.actions.currentContext;
        // Under a context of version 5 or lower "_global" has no special meaning and is looked up
        // like any other name.
        if (is("_global") && !(context && context->version <= 5)) {
            clip_ = nullptr;
            return (object_ = machine_.getGlobalObject(true));
        }
        if (DisplayObject* child = machine_.childClip(clip_, machine_.makeName(tokens_.token), flags_))
            return (clip_ = child);

        // No child has this name, so the same token is tried as a member of the clip's script
        // object. The walk must leave clip_ first, because stepFromObject() works on object_.
        object_ = scriptObjectOf(clip_);
        clip_ = nullptr;
        return object_ && stepFromObject();
    }

    bool stepFromObject() {
        Ork1Atom value;
        if ((flags_ & Ork1Machine::kNoMembers) || !machine_.getMemberByName(object_, tokens_.token, &value))
            return false;
        // The member's value is converted to an object, and the walk ends if that gives none.
        object_ = machine_.toObject(&value);
        if (!object_) return false;
        Timeline* clip = object_->getDisplayObject();
        if (clip && clip->displayObject) {
            clip_ = clip->displayObject;
            object_ = nullptr;
        }
        return true;
    }

    Ork1Machine& machine_;
    Player& player_;
    // Has to be declared before tokens_, whose construction reads it.
    const bool legacy_;
    const uint32_t flags_;
    PathTokens tokens_;
    DisplayObject* clip_ = nullptr;  // where the walk is; or
    Ork1Object* object_ = nullptr;
};

}  // namespace

// --- Clips by name

// A clip may close off what is around it: for its own code it is "_root". Older movies do not know that.
DisplayObject* Ork1Machine::rootClipOf(DisplayObject* clip) {
    // A closed clip ends the climb if its own movie or that of its parent has version 7 or higher;
    // between older movies the flag is ignored. The climb also ends below the stage and at an old
    // guest.
    auto isNew = [](DisplayObject* object) {
        return object && object->timeline && getMovieVersion(object->timeline->movie) >= 7;
    };
    DisplayObject* const stage = player.displayList.stageRoot;
    while (clip->parent && clip->parent != stage && !isOldGuest(*clip)) {
        const bool closed = clip->hasFlag(DisplayObject::kLevelRoot) && !player.scriptRun.ignoreLockroot;
        if (closed && (isNew(clip) || isNew(clip->parent))) break;
        clip = clip->parent;
    }
    return clip;
}

// One that only waits for its handlers to see it go leaves its name to the next one. They still find it.
DisplayObject* Ork1Machine::childClip(DisplayObject* clip, Ork1Atom name, uint32_t flags) {
    static constexpr CharacterKind kSeenByScripts[] = {kSpriteKind, kLoadedMovieKind, kButtonKind,
                                                       kEditTextKind, kVideoKind};
    // Names that no clip can have are turned away before the children are searched.
    if (!mayNameClip(name)) return nullptr;
    DisplayObject* leaving = nullptr;
    DisplayObject* const staying = findNamedChild(*clip, name, [&](DisplayObject& child) {
        const Ork1Atom own = child.name.get().plain();
        if (own.tag() != Ork1Atom::kName || !isSameName(own.text(), name)) return false;
        // A child without a character counts as a shape, which is not in the list, so scripts do
        // not find it.
        const CharacterKind kind = child.character ? child.character->kind : kShapeKind;
        if (!std::ranges::count(kSeenByScripts, kind)) return false;
        // A child that stays is taken at once. A leaving one is too if it sees itself go, unless
        // kOfNext asks for its successor; otherwise the first leaving one is remembered and used
        // only when the search finds nothing better.
        if (!isLeaving(child) || (!(flags & kOfNext) && seesItselfGo(child))) return true;
        if (!leaving) leaving = &child;
        return false;
    });
    return staying ? staying : leaving;
}

// --- Paths

Ork1Object* Ork1Machine::resolveTargetPath(Ork1Object* base, const char* path, uint32_t flags) {
    // An empty path leads nowhere; it does not mean the base itself.
    if (!base || !path || !*path) return nullptr;
    Ork1Object* object = PathWalk(*this, path, flags).run(base);
    return object && canAccessObject(object, Access::kName) ? object : nullptr;
}

Timeline* Ork1Machine::findTarget(Timeline* base, const char* path, Access access) {
    // The walk starts from the clip that CodePlace gives for base, which need not be base. In
    // legacy code colons stay part of the names.
    Ork1Atom reference = clipAtom(&CodePlace(*this, base).clip);
    const uint32_t flags = isLegacyCode() ? kColonIsOrdinary : 0;
    Ork1Object* object = resolveTargetPath(toObject(&reference), path, flags);
    return object && canAccessObject(object, access) ? object->getDisplayObject() : nullptr;
}

// Climbs to the nearest clip marked as a root, whatever its version, or to the top, and is true if
// the movie there or around it has version 8 or higher. A timeline without a display object gives
// false.
bool Ork1Machine::staysInside(const Timeline* clip) const {
    auto isNew = [](const DisplayObject* object) {
        return object && object->timeline && getMovieVersion(object->timeline->movie) >= 8;
    };
    const DisplayObject* const stage = player.displayList.stageRoot;
    const DisplayObject* around = clip->displayObject;
    while (around && !around->hasFlag(DisplayObject::kLevelRoot) && around->parent &&
           around->parent != stage && !isOldGuest(*around)) {
        around = around->parent;
    }
    return around && (isNew(around) || isNew(around->parent));
}

Timeline* Ork1Machine::findTargetOutward(Timeline* base, const char* path, Access access) {
    // CodePlace holds its clip by reference, so the timeline can still be used after the temporary
    // is gone.
    Timeline& place = CodePlace(*this, base).clip;
    // Lets rootClipOf climb past closed clips during this one search. The flag is shared by the
    // whole player, so it has to be off again before anything else asks for a root.
    player.scriptRun.ignoreLockroot = !staysInside(&place);
    Timeline* clip = findTarget(&place, path, access);
    player.scriptRun.ignoreLockroot = false;
    return clip;
}

// The last ":" or "."; in legacy code a "." only splits off the two scroll variables of text fields.
template <class Unit>
static const Unit* findSeparator(const Unit* text, bool legacy) {
    // For "a:b.c" the dot is the later one and wins, so "c" is split off. In legacy code the colon
    // wins, leaving "b.c", while "field.scroll" is still split at its dot.
    const Unit *colon = nullptr, *dot = nullptr;
    for (; *text; ++text) {
        if (*text == ':') colon = text;
        if (*text == '.') dot = text;
    }
    if (!legacy) return std::max(colon, dot);
    auto is = [dot](const char* word) {
        // Compares from the dot to the end of the text without regard to case, so ".scrollbar"
        // does not pass for ".scroll".
        const Unit* at = dot;
        for (; *word && (*at | 0x20) == (*word | 0x20); ++at) ++word;
        return !*word && !*at;
    };
    return dot && (is(".scroll") || is(".maxscroll")) ? dot : colon;
}

const char16_t* Ork1Machine::findVariableSeparator(Ork1String* name) {
    // The name's stored info spares the scan for names without a separator. The result points into
    // the name's own characters.
    return name->nameInfo(player).hasSeparator ? findSeparator(name->chars(), isLegacyCode()) : nullptr;
}

Timeline* Ork1Machine::findTargetOrLevel(const char* text, Timeline* base, const char** rest) {
    const char* separator = findSeparator(text, isLegacyCode());
    *rest = separator ? separator + 1 : text;
    // Without a separator, or with nothing in front of it as in ":x", the variable belongs to the
    // clip of the code itself. For "_root.a.b" the path is "_root.a" and rest is "b". The rest is
    // set even when the path leads nowhere and null comes back.
    if (!separator || separator == text) return &CodePlace(*this, base).clip;
    CharBuffer target;
    target.append(std::string(text, separator).c_str());
    return findTarget(base, target.text());
}

namespace {

// A variable's place, worked out from the text alone: the clips in it need not exist.
class VariablePlace {
  public:
    VariablePlace(Ork1Machine& machine, Timeline* base, const char* text) : machine_(machine) {
        Player& player = machine.player;
        const bool legacy = machine.isLegacyCode();
        const Ork1ActionContext* context = player.displayList.actions.currentContext;
        startAt(base);
        PathTokens path(text, !legacy, true);
        bool mayNameLevel = true;
        if (path.skipLeadingSlash()) {
            toRoot();
            mayNameLevel = false;
        }
        for (; path.read(); mayNameLevel = false) {
            const char* token = path.token;
            if (const int32_t level = mayNameLevel ? player.levelNumber(token) : -1; level >= 0) {
                level_ = level;
                names_.clear();
                namesToRoot_ = 0;
            } else if (!legacy && is(token, "_root")) {
                toRoot();
            } else if (is(token, "_global") && !(context && context->version <= 5)) {
                level_ = Movie::kGlobalLevel;
                names_.clear();
            } else if (!std::strcmp(token, "..") || (!legacy && is(token, "_parent"))) {
                // Going up from the top of a level changes nothing, so surplus ".." tokens are
                // ignored.
                if (!names_.empty()) names_.pop_back();
            } else if (names_.size() < kMostNames) {
                names_.push_back(token);
            }
        }
    }

    OwnedText text() const {
        CharBuffer out;
        appendLevelName(level_, &out);
        for (size_t i = 0; i < names_.size(); ++i) {
            // The last name is the variable and gets the colon; the names before it are clips.
            // "menu" and "item" on level 0 give "_level0/menu:item".
            out.appendChar(i + 1 < names_.size() ? '/' : ':');
            out.append(names_[i].c_str());
        }
        return copyString(out.text());
    }

  private:
    static constexpr size_t kMostNames = 256;

    bool is(const char* token, const char* word) const {
        return stringsEqual(token, word, machine_.caseSensitive());
    }

    // What the code around calls its root may be a clip further down.
    void toRoot() { names_.resize(std::min(names_.size(), namesToRoot_)); }

    void startAt(Timeline* base) {
        if (!base) return;
        const DisplayObject* object = base->displayObject;
        const DisplayObject* const stage = machine_.player.displayList.stageRoot;
        const DisplayObject* const root = object ? machine_.rootClipOf(base->displayObject) : nullptr;
        size_t belowRoot = 0;
        if (!object && base->movie) level_ = base->movie->levelNumber;
        for (; object && object->parent && object->parent != stage && !isOldGuest(*object) &&
               names_.size() < kMostNames;
             object = object->parent) {
            // Names are collected from the inside out, so the count at this moment is the number
            // of clips below the root. For a/b/c with b as the root it is 1, and 3 - 1 = 2 names,
            // "a" and "b", lead to the root.
            if (object == root) belowRoot = names_.size();
            names_.insert(names_.begin(), nameOf(*object));
        }
        namesToRoot_ = object == root ? 0 : names_.size() - belowRoot;
        // The climb ended at a child of the stage, whose movie knows the level. If it ended
        // elsewhere, level 0 remains.
        if (object && object->parent == stage) level_ = levelOf(*object);
    }

    Ork1Machine& machine_;
    int32_t level_ = 0;
    std::vector<std::string> names_;
    size_t namesToRoot_ = 0;  // as many of them lead to it
};

}  // namespace

// "/menu:item", "_root.menu.item" and the like become "_level0/menu:item", the one text for the one variable.
OwnedText Ork1Machine::normalizeTargetPath(Timeline* base, const char* text) {
    const char* variable;
    // If the front part leads to a clip, its real place is used, so different paths to one clip
    // give the same text. If not, the whole text is worked out from the base by names alone.
    Timeline* clip = findTargetOrLevel(text, base, &variable);
    return clip ? VariablePlace(*this, clip, variable).text() : VariablePlace(*this, base, text).text();
}

bool Ork1Machine::getTargetPath(Timeline* clip, char separator, CharBuffer* out, bool toStage) {
    out->assign("");
    if (!clip) return false;
    // The timeline has no clip of its own here, so it is named by its level, and level 0 is "/" in
    // slash notation.
    if (!clip->displayObject) {
        const int32_t level = clip->movie ? clip->movie->levelNumber : 0;
        if (level == 0 && separator == '/') {
            out->append("/");
        } else {
            appendLevelName(level, out);
        }
        return true;
    }

    constexpr int kMaxDepth = 256;
    DisplayObject* clips[kMaxDepth];
    int count = 0;
    DisplayObject* const stage = player.displayList.stageRoot;
    DisplayObject* object = clip->displayObject;
    // Clips are gathered from the innermost outward and written in reverse below. The clip where
    // the climb stops is not among them: it is the level, or with toStage the nearest clip marked
    // as a root.
    for (; object && object->parent && object->parent != stage && !isOldGuest(*object) && count < kMaxDepth;
         object = object->parent) {
        if (toStage && object->hasFlag(DisplayObject::kLevelRoot)) break;
        clips[count++] = object;
    }
    const bool isLevel = object && (object->parent == stage || isOldGuest(*object));
    // Slash notation leaves out level 0: clips a and b give "/a/b" there, "_level2/a/b" on level
    // 2, and "_level0.a.b" with dots.
    if (isLevel && (levelOf(*object) || separator != '/')) {
        appendLevelName(levelOf(*object), out);
    }
    // The climb ended at a marked clip rather than a level, so the dotted path starts from
    // "_root".
    if (count && separator == '.' && !*out->text()) out->append("_root");
    while (count) {
        out->appendChar(separator);
        out->append(nameOf(*clips[--count]).c_str());
    }
    if (!*out->text()) out->append(separator == '/' ? "/" : "_root");
    return true;
}

// --- Frames

Timeline* Ork1Machine::resolveFrame(const char* text, Timeline* base, int32_t* frame) {
    double number;
    const char* label = text;
    const CodePlace place(*this, base);
    Timeline* clip = &place.clip;
    // Numbers are recognized before any splitting, since the dot in "12.5" would otherwise be
    // taken for the end of a clip path.
    if (!parseNumberString(text, &number, false)) clip = findTargetOrLevel(text, clip, &label);
    // The text named no clip, so the frame would be one of the code's own clip, and that is
    // refused unless the place lends its way.
    if (label == text && !place.lendsWay()) return nullptr;
    if (!clip || (clip->scriptObject && !canAccessObject(clip->scriptObject, Access::kUse))) return nullptr;

    const char* digits = label + std::strspn(label, " \t\r\n");
    const bool negative = *digits == '-';
    digits += negative || *digits == '+';
    // The number must be whole and reach to the end of the text. "12.5" and "3a" are therefore
    // looked up as labels.
    const bool isNumber = *digits && !digits[std::strspn(digits, "0123456789")];
    // Frames are numbered from 1 in the text and from 0 in the result: "5" gives 4. "0" and
    // negative numbers give -1 and so fail below.
    if (isNumber) {
        *frame = negative ? -1 : parseDecimalInt(digits) - 1;
    } else {
        *frame = clip->findFrameLabel(label, 0, false);
    }
    // A negative frame also stands for a label that was not found, so callers need to check only
    // the returned clip.
    return *frame < 0 ? nullptr : clip;
}
