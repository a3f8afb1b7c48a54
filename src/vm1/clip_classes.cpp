#include <ranges>

#include "display/action_queue.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "player/core/player.h"
#include "player/core/rights.h"
#include "player/core/script_run.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "security/scoped_context.h"
#include "vm1/object/ork1_hashtable.h"
#include "vm1/ork1_machine.h"

// The script side of clips that come to the stage: the class of their script object and its constructor.

using ClassTable = Ork1Hashtable<Ork1Object>;

namespace {

DomainRecord* currentDomain(Player& player) {
    return player.rights.asker ? player.rights.asker->domainRecord() : nullptr;
}

ClassTable* classesOf(DomainRecord* domain) {
    return domain ? static_cast<ClassTable*>(domain->clipClasses.get()) : nullptr;
}

}  // namespace

// For sprites that the movie exports under that name. A constructor that is replaced, as when a movie plays
// its first frame again, keeps the name: its objects are saved and sent as before.
bool Ork1Machine::registerClass(const char* linkageName, Ork1Object* constructor) {
    DomainRecord* domain = currentDomain(player);
    if (!domain) return false;
    if (!domain->clipClasses) domain->clipClasses = gcNew<ClassTable>(player.gc, 0);
    ClassTable* classes = classesOf(domain);
    if (!classes) return false;

    Ork1String* name = makeName(linkageName).text();
    classes->remove(name, caseSensitive());
    if (!constructor) return true;
    if (!classes->put(name, constructor, caseSensitive())) return false;
    constructor->setRegisteredName(linkageName);
    return true;
}

Ork1Object* Ork1Machine::registeredClass(Ork1Atom linkageName) {
    ClassTable* classes = classesOf(currentDomain(player));
    return classes ? classes->find(linkageName.text(), caseSensitive()) : nullptr;
}

// Null: the clip is an instance of MovieClip, or of no class.
Ork1Object* Ork1Machine::classOfClip(const DisplayObject& object) {
    const char* globalClass;
    switch (object.character->kind) {
        case kSpriteKind:
            for (const char* name :
                 object.character->movie->exportNamesOf(*object.character) | std::views::reverse) {
                if (Ork1Object* found = registeredClass(makeName(name))) return found;
            }
            return nullptr;
        case kButtonKind:
            globalClass = "Button";
            break;
        case kEditTextKind:
            globalClass = "TextField";
            break;
        case kVideoKind:
            globalClass = "Video";
            break;
        default:
            return nullptr;
    }
    Ork1Object* global = object.name.get().isUndefined() ? nullptr : getGlobalObject(true);
    Ork1Property* record = global ? global->findPropertyByCString(globalClass) : nullptr;
    return record && record->value.get().isObject() ? record->value.get().object() : nullptr;
}

void Ork1Machine::initClipClass(Timeline* clip) {
    DisplayObject* const object = clip->displayObject;
    Ork1Object* const scriptObject = clip->scriptObject;
    if (!object || !object->character || !scriptObject) return;
    ExactRights rights(player, scriptObject->securityContext);
    const bool isClip = object->isClip();
    Ork1Object* const constructor = classOfClip(*object);
    if (!constructor) {
        if (isClip) setPrototypeFromClass(scriptObject, names.movieClipClass);
        clip->runConstructEvent();
        if (object->timeline == clip) clip->applyInitObject();
        return;
    }

    const bool onLoadQueued = (clip->state & Timeline::kLoadSent) && (scriptObject->eventFlags & kLoadEvent);
    Call call;
    call.function = constructor;
    call.thisObject = scriptObject;
    call.clip = clip;
    call.construct = call.runConstructEvent = true;
    callFunctionAndRun(call);
    operandStack.pop();
    // The constructor may have removed the clip.
    if (object->timeline != clip || !isClip || onLoadQueued) return;
    const bool hasOnLoad = scriptObject->cacheEventFlags() & kLoadEvent;
    if (!(clip->state & Timeline::kLoadSent)) {
        clip->state |= Timeline::kLoadSent;
        clip->dispatchClipEvent(kLoadEvent);
    } else if (hasOnLoad) {
        // The event came when the clip was placed, before it had the methods of its class.
        DisplayList& list = player.displayList;
        list.queueActions(list.actions.actionQueues[Ork1Actions::kMainQueue], nullptr, 0, clip, 0, nullptr,
                          nullptr, ActionEntry::kOpenEnd);
    }
}

// What attachMovie and its like were given for the clip: the members of an object.
void Ork1Machine::applyInitObject(Timeline* clip) {
    Ork1Object* const from = clip->pendingInitObject;
    // Whoever gave it may be of another site than the clip, which need not be able to read it.
    const auto pushNames = [&] {
        const ExactRights giver(player, from->securityContext);
        return pushMemberNames(from);
    };
    // By name, because setters may change both objects.
    for (uint32_t left = pushNames(); left && !player.scriptRun.abortScripts; --left) {
        const Ork1Atom name = operandStack.pop();
        Ork1Property* record = name.isNonEmptyName() ? from->findRecordCaseSensitive(name) : nullptr;
        if (!record) continue;
        if (const int32_t property = clipPropertyIndexByName(name); property >= 0) {
            setClipMemberByName(clip, property, record->value);
        } else if (clip->scriptObject) {
            clip->scriptObject->putMember(name, record->value);
        }
    }
}
