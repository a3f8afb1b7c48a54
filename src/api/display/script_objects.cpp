/*
 * Makes the script objects of what the player places and makes them known to their parents. While
 * a class is being constructed, its native object waits in a slot of the virtual machine, from
 * which takePendingDisplayObject hands it out once. createScriptObjectFor chooses the context and
 * class, constructs, and then sends the events; nameIn afterwards sets the property on the parent.
 */
#include "api/display/script_objects.h"

#include <optional>
#include <utility>

#include "api/display/default_classes.h"
#include "api/display/display_object.natives.h"
#include "api/display/movie_clip.natives.h"
#include "api/display/objects.h"
#include "api/display/stage.natives.h"
#include "api/events/raise.h"
#include "api/integration/enter.h"
#include "api/integration/toplevel.h"
#include "display/display_list.h"
#include "player/core/player.h"
#include "player/movie/movie.h"

namespace ork2 {
namespace {

struct UnderConstruction : ApiService {
    using ApiService::ApiService;

    DisplayObject* object = nullptr;
};

DisplayObjectObject* constructFor(DisplayObject& object, ClassClosure* type) {
    DisplayObject*& pending = PlayerVmCore::of(object.player()).service<UnderConstruction>().object;
    // Empties the slot even when the constructor throws. Otherwise the next object that a script
    // constructs would be given this native object.
    const Finally clear([&] { pending = nullptr; });
    pending = &object;
    return PlayerToplevel::of(type).make<DisplayObjectObject>(type);
}

}  // namespace

DisplayObject* takePendingDisplayObject(PlayerVmCore& core) {
    // Emptied as it is read, so that objects which the constructor goes on to create find null and
    // count as made by a script.
    return std::exchange(core.service<UnderConstruction>().object, nullptr);
}

void createStage(PlayerCodeContext& context) {
    PlayerVmCore& core = context.toplevel().vm();
    const PseudoFrame frame(core, nullptr, &context);
    core.stage = constructFor(*core.player.displayList.stageRoot,
                              context.toplevel().playerClass(StageNatives::kClass));
}

PlayerCodeContext* contextFor(const DisplayObject& object) {
    // The movie whose timeline placed the object comes before the one that defines its character.
    Movie* movie = object.timeline ? object.timeline->movie.get() : object.character->movie;
    if (!movie || movie->usesOrk2()) return movie ? PlayerCodeContext::of(*movie) : nullptr;
    if (movie->parentMovie) return PlayerCodeContext::of(*movie->parentMovie);
    // Imported from a movie of the first machine.
    const DisplayObject* const parent = object.parent;
    // Climbs from parent to parent until one of them gives an answer, or gives null at the top.
    return parent && parent->character ? contextFor(*parent) : nullptr;
}

DisplayObjectObject* createScriptObjectFor(DisplayObject& object, AddedEvents events) {
    PlayerCodeContext* context = object.character ? contextFor(object) : nullptr;
    if (!context) return nullptr;
    PlayerToplevel& top = context->toplevel();
    DisplayObjectObject* made = nullptr;
    enterScripts(top.vm(), nullptr, context, [&] {
        ClassClosure* type = context->classForCharacter(*object.character);
        if (!type) {
            const std::optional<ApiClass> id = defaultClassOf(object);
            if (!id) return;
            type = top.playerClass(*id);
        }
        // Checked before any constructor runs, as constructFor treats the result as a
        // DisplayObjectObject.
        if (!type->instanceTraits()->isSubtypeOf(top.vm().classTraits(DisplayObjectNatives::kClass))) {
            top.throwTypeError(ErrorId::kSymbolNotDisplayObject, type->instanceTraits());
        }
        // Assigned only when the constructor has returned, so a failure leaves null for the
        // caller.
        made = constructFor(object, type);
        if (events == AddedEvents::kSend) {
            dispatchEventOfType(*made, top.vm().name<"added">(), Flow::kBubbles);
            // Asked after the listeners of "added" have run, as they may have taken the object off
            // the stage.
            if (made->isOnStage()) dispatchEventOfType(*made, top.vm().name<"addedToStage">());
        }
        // The main timeline of the first movie plays on, whatever its class.
        const bool isMovieClip = top.vm().isA(made->atom(), MovieClipNatives::kClass);
        if (!isMovieClip && object.isClip() && object.isOrk2Content() && made->timeline())
            made->timeline()->stop();
    });
    return made;
}

bool hasLeftAgain(const DisplayObject& object) {
    // An object at the depth of the script list counts as present even without a parent.
    if (object.parent || object.depth == DisplayObject::kScriptListDepth) return false;
    // A jump in a movie up to version 9 makes no next one yet. There it stays known, as when it leaves later.
    const bool staysKnown = DisplayObjectObject::parentOf(object) && object.timeline &&
                            getMovieVersion(object.timeline->movie) <= 9;
    return !staysKnown;
}

void nameIn(DisplayObjectObject* parent, const DisplayObject& child) {
    const DisplayObjectObject* made = DisplayObjectObject::of(&child);
    // A child that has left must not be named: its property could hide the next child of the same
    // name.
    if (!parent || !made || hasLeftAgain(child)) return;
    enterScripts(PlayerToplevel::of(made).vm(), nullptr, contextFor(child),
                 [&] { parent->nameChild(child, made->atom()); });
}

}  // namespace ork2
