#include <algorithm>
#include <cstring>
#include <string>

#include "display/display_object.h"
#include "foundation/byte_text.h"
#include "foundation/char_buffer.h"
#include "foundation/number_text.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/movie_thread.h"
#include "vm1/ork1_machine.h"

namespace {

// Code of movies up to version 4 writes paths with slashes only.
bool isLegacyCode(Player& player) {
    const Ork1ActionContext* context = player.displayList.currentContext;
    return context && context->legacyRules;
}

// One way through a path, from clip to clip, or from object to object once it has left the clips.
class PathWalk {
  public:
    PathWalk(Ork1Machine& machine, const char* path, uint32_t flags)
        : machine_(machine),
          player_(machine.player),
          rest_(path),
          flags_(flags),
          legacy_(isLegacyCode(machine.player)),
          dotsSeparate_(!legacy_) {}

    Ork1Object* run(Ork1Object* base) {
        if (TimelineThread* clip = base->getDisplayObject()) {
            clip_ = clip->displayObject ? clip->displayObject.get() : player_.displayList.stageRoot.get();
        } else {
            object_ = base;
        }
        bool first = true;
        if (clip_ && *rest_ == '/') {
            clip_ = machine_.rootClipOf(clip_);
            ++rest_;
            dotsSeparate_ = first = false;
        }
        while (readToken()) {
            if (!*token_) continue;
            if (!(clip_ ? stepFromClip(first) : stepFromObject())) return nullptr;
            first = false;
        }
        return clip_ ? scriptObjectOf(clip_) : object_;
    }

  private:
    // Longer names are taken in pieces.
    static constexpr size_t kMaxToken = 127;

    bool readToken() {
        if (!*rest_) return false;
        char* to = token_;
        for (; *rest_ && to != token_ + kMaxToken; ++rest_) {
            const char c = *rest_;
            if (c == '/') {
                dotsSeparate_ = false;
                ++rest_;
                break;
            }
            if (c == ':' && rest_[1] != '/' && !(flags_ & Ork1Machine::kColonIsOrdinary)) {
                if (to == token_) continue;
                ++rest_;
                break;
            }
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
        return true;
    }

    bool is(const char* word) const { return stringsEqual(token_, word, machine_.caseSensitive()); }

    Ork1Object* scriptObjectOf(DisplayObject* clip) {
        if (!clip->timeline) return nullptr;
        Ork1Atom reference = machine_.clipAtom(clip->timeline);
        return machine_.toObject(&reference);
    }

    bool stepFromClip(bool first) {
        if (const int32_t level = first ? player_.levelNumber(token_) : -1; level >= 0) {
            MovieThread* movie = player_.findLevel(level);
            return (clip_ = movie ? movie->displayObject.get() : nullptr);
        }
        if (!legacy_ && is("_root")) return (clip_ = machine_.rootClipOf(clip_));
        if (!std::strcmp(token_, "..") || (!legacy_ && is("_parent"))) {
            clip_ = clip_->parent;
            return clip_ && clip_->timeline;
        }
        const Ork1ActionContext* context = player_.displayList.currentContext;
        if (is("_global") && !(context && context->version <= 5)) {
            clip_ = nullptr;
            return (object_ = machine_.getGlobalObject(true));
        }
        if (DisplayObject* child = machine_.childClip(clip_, machine_.makeName(token_)))
            return (clip_ = child);

        object_ = scriptObjectOf(clip_);
        clip_ = nullptr;
        return object_ && stepFromObject();
    }

    bool stepFromObject() {
        Ork1Atom value;
        if ((flags_ & Ork1Machine::kNoMembers) || !machine_.getMemberByName(object_, token_, &value))
            return false;
        object_ = machine_.toObject(&value);
        if (!object_) return false;
        TimelineThread* clip = object_->getDisplayObject();
        if (clip && clip->displayObject) {
            clip_ = clip->displayObject;
            object_ = nullptr;
        }
        return true;
    }

    Ork1Machine& machine_;
    Player& player_;
    const char* rest_;
    const uint32_t flags_;
    const bool legacy_;
    bool dotsSeparate_;
    char token_[kMaxToken + 1];
    DisplayObject* clip_ = nullptr;  // where the walk is; or
    Ork1Object* object_ = nullptr;
};

}  // namespace

// --- Clips by name

// A clip may close off what is around it: for its own code it is "_root". Older movies do not know that.
DisplayObject* Ork1Machine::rootClipOf(DisplayObject* clip) {
    auto isNew = [](DisplayObject* object) {
        return object && object->timeline && getMovieVersion(object->timeline->movie) >= 7;
    };
    DisplayObject* const stage = player.displayList.stageRoot;
    while (clip->parent && clip->parent != stage) {
        const bool closed = clip->hasFlag(DisplayObject::kLevelRoot) && !player.ignoreLockroot;
        if (closed && (isNew(clip) || isNew(clip->parent))) break;
        clip = clip->parent;
    }
    return clip;
}

DisplayObject* Ork1Machine::childClip(DisplayObject* clip, Ork1Atom name) {
    for (DisplayObject* child = clip->firstChild; child; child = child->nextSibling) {
        const CharacterKind kind = child->character ? child->character->kind : kShapeKind;
        if (kind != kButtonKind && kind != kSpriteKind && kind != kEditTextKind && kind != kLoadedMovieKind) {
            continue;
        }
        const Ork1Atom own = child->name;
        if (own.plain().tag() == Ork1Atom::kName && isSameName(own.text(), name)) return child;
    }
    return nullptr;
}

// --- Paths

Ork1Object* Ork1Machine::resolveTargetPath(Ork1Object* base, const char* path, uint32_t flags) {
    if (!base || !path || !*path) return nullptr;
    Ork1Object* object = PathWalk(*this, path, flags).run(base);
    return object && canAccessObject(object, 0) ? object : nullptr;
}

TimelineThread* Ork1Machine::findTarget(TimelineThread* base, const char* path) {
    if (!base) base = player.rootMovie;
    Ork1Atom reference = clipAtom(base);
    const uint32_t flags = isLegacyCode(player) ? kColonIsOrdinary : 0;
    Ork1Object* object = resolveTargetPath(toObject(&reference), path, flags);
    return object ? object->getDisplayObject() : nullptr;
}

TimelineThread* Ork1Machine::findTargetOutward(TimelineThread* base, const char* path) {
    auto isOld = [](DisplayObject* clip) {
        return !clip || !clip->timeline || getMovieVersion(clip->timeline->movie) < 8;
    };
    DisplayObject* const stage = player.displayList.stageRoot;
    DisplayObject* around = base ? base->displayObject.get() : nullptr;
    while (around && !around->hasFlag(DisplayObject::kLevelRoot) && around->parent &&
           around->parent != stage) {
        around = around->parent;
    }
    player.ignoreLockroot = around && isOld(around) && isOld(around->parent);
    TimelineThread* clip = findTarget(base, path);
    player.ignoreLockroot = false;
    return clip;
}

// The last ":" or "."; in legacy code a "." only splits off the two scroll variables of text fields.
template <class Unit>
static const Unit* findSeparator(const Unit* text, bool legacy) {
    const Unit *colon = nullptr, *dot = nullptr;
    for (; *text; ++text) {
        if (*text == ':') colon = text;
        if (*text == '.') dot = text;
    }
    if (!legacy) return std::max(colon, dot);
    auto is = [dot](const char* word) {
        const Unit* at = dot;
        for (; *word && (*at | 0x20) == (*word | 0x20); ++at) ++word;
        return !*word && !*at;
    };
    return dot && (is(".scroll") || is(".maxscroll")) ? dot : colon;
}

const char16_t* Ork1Machine::findVariableSeparator(Ork1String* name) {
    return name->nameInfo(player).hasSeparator ? findSeparator(name->chars(), isLegacyCode(player)) : nullptr;
}

TimelineThread* Ork1Machine::findTargetOrLevel(const char* text, TimelineThread* base, const char** rest) {
    if (!base) base = player.rootMovie;
    const char* separator = findSeparator(text, isLegacyCode(player));
    *rest = separator ? separator + 1 : text;
    if (!separator || separator == text) return base;
    CharBuffer target;
    target.append(std::string(text, separator).c_str());
    return findTarget(base, target.text());
}

// "/menu:item" and the like become "_level0/menu:item", the one text for the one variable.
char* Ork1Machine::normalizeTargetPath(TimelineThread* base, const char* text) {
    const char* rest;
    TimelineThread* clip = findTargetOrLevel(text, base, &rest);
    CharBuffer path, result;
    if (!clip || !getTargetPath(clip, '/', &path)) return copyString(text);
    if (path.text()[0] == '/') result.append("_level0");
    result.append(path.text());
    result.append(":");
    result.append(rest);
    return copyString(result.text());
}

bool Ork1Machine::getTargetPath(TimelineThread* clip, char separator, CharBuffer* out, bool toStage) {
    out->assign("");
    if (!clip) return false;
    auto appendLevel = [out](int32_t level) {
        if (level == MovieThread::kGlobalLevel) return out->append("_global");
        out->append("_level");
        out->appendInt(level, 10);
    };
    if (!clip->displayObject) {
        const int32_t level = clip->movie ? clip->movie->levelNumber : 0;
        if (level == 0 && separator == '/') {
            out->append("/");
        } else {
            appendLevel(level);
        }
        return true;
    }

    constexpr int kMaxDepth = 256;
    DisplayObject* clips[kMaxDepth];
    int count = 0;
    DisplayObject* const stage = player.displayList.stageRoot;
    DisplayObject* object = clip->displayObject;
    for (; object && object->parent && object->parent != stage && count < kMaxDepth;
         object = object->parent) {
        if (toStage && object->hasFlag(DisplayObject::kLevelRoot)) break;
        clips[count++] = object;
    }
    if (object && object->parent == stage && (object->depth || separator != '/')) appendLevel(object->depth);
    while (count) {
        const Ork1Atom name = clips[--count]->name;
        out->appendChar(separator);
        out->append(name.isNonEmptyName() ? name.text()->utf8() : "?");
    }
    if (!*out->text()) out->append(separator == '/' ? "/" : "_root");
    return true;
}

// --- Frames

TimelineThread* Ork1Machine::resolveFrame(const char* text, TimelineThread* base, int32_t* frame) {
    if (!base) base = player.rootMovie;
    double number;
    const char* label = text;
    TimelineThread* clip = base;
    if (!parseNumberString(text, &number, false)) clip = findTargetOrLevel(text, base, &label);
    if (!clip || (clip->scriptObject && !canAccessObject(clip->scriptObject, 0))) return nullptr;

    const char* digits = label + std::strspn(label, " \t\r\n");
    const bool negative = *digits == '-';
    digits += negative || *digits == '+';
    const bool isNumber = *digits && !digits[std::strspn(digits, "0123456789")];
    if (isNumber) {
        *frame = negative ? -1 : parseDecimalInt(digits) - 1;
    } else {
        *frame = clip->findFrameLabel(label, 0, false);
    }
    return *frame < 0 ? nullptr : clip;
}
