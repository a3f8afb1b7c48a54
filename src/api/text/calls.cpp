// What classic text asks of scripts.
#include "api/display/display_object.natives.h"
#include "api/display/loading/loader.h"
#include "api/display/loading/loader.natives.h"
#include "api/display/loading/loader_info.h"
#include "api/display/shape.natives.h"
#include "api/events/raise.h"
#include "api/net/url_request.natives.h"
#include "api/text/font.h"
#include "api/text/text_field.h"
#include "display/clip_names.h"
#include "player/calls/api_text.h"
#include "player/core/player.h"
#include "text/classic/inline_images.h"

using namespace ork2;

namespace {

// The text fields that still owe their listeners a scroll event, in the order in which they
// scrolled. queueScrollEvent fills it and deliverScrollEvents empties it.
class ScrollEvents final : public ApiService {
  public:
    explicit ScrollEvents(PlayerVmCore& core) : ApiService(core), due(core.gc) {}

    CollectedList<Member<TextFieldObject>> due;
    // True while deliverScrollEvents runs, so that a listener that leads back into it does not
    // start a second round.
    bool isDelivering = false;
};

DisplayObjectObject& scriptObject(const DisplayObject& field) {
    return *DisplayObjectObject::of(&field);
}

PlayerVmCore& vmOf(const DisplayObject& field) {
    return PlayerVmCore::of(scriptObject(field).core());
}

// Runs `body(top)` for the movie that defines the field.
template <class Body>
bool enterFor(DisplayObject& field, Body body) {
    PlayerCodeContext* const context = PlayerCodeContext::of(*field.character->movie);
    // False when the movie has no code context, in which case the body never runs. Callers preset
    // their results for that.
    return context && enterScripts(vmOf(field), nullptr, context, [&] { body(context->toplevel()); });
}

// What `make(top)` answers, as a child of the field. It may fail without a word.
template <class Make>
DisplayObject* addImage(DisplayObject& field, std::string_view name, Make make) {
    DisplayObject* added = nullptr;
    enterFor(field, [&](PlayerToplevel& top) {
        // An exception in make or in the cast is swallowed and leaves added null, so the field
        // just goes without the image.
        tryScript(top.core(), Catch::kSwallow, [&] {
            const auto* const image = top.as<DisplayObjectObject>(make(top), DisplayObjectNatives::kClass);
            // An object that already has a parent is refused, so an image is never pulled out of
            // another place in the display list.
            if (image && image->nativeObject && !image->nativeObject->parent) added = image->nativeObject;
        });
        // Named before it is added, so it enters the field with its name in place.
        if (added && !name.empty())
            setClipName(*added, toInstanceName(top.player(), top.core().newString(name)));
    });
    if (added) field.addChildAt(added, UINT32_MAX);
    // Reports the object only if it really is the field's child after the call.
    return added && added->parent == &field ? added : nullptr;
}

void imageArrived(LoaderObject& loader) {
    // The loader may have been taken out of the field, or put elsewhere, before its content came.
    // Then there is no field to tell.
    DisplayObject* const parent = loader.nativeObject ? loader.nativeObject->parent.get() : nullptr;
    if (TextField* const field = parent ? TextField::of(*parent) : nullptr)
        onImageLoaded(*field, *loader.nativeObject, loader.contentLoaderInfo->load->width,
                      loader.contentLoaderInfo->load->height);
}

}  // namespace

namespace api_calls {

// --- The user's work

bool allowsTextInput(DisplayObject& field, std::string_view text) {
    // dispatchTextEvent answers true for a cancelled event, hence the negation: a listener that
    // cancels keeps the text out.
    return !dispatchTextEvent(scriptObject(field), vmOf(field).name<"textInput">(), Flow::kBubblesCancelable,
                              text);
}

void textChanged(DisplayObject& field) {
    dispatchEventOfType(scriptObject(field), vmOf(field).name<"change">(), Flow::kBubbles);
}

void linkActivated(DisplayObject& field, std::string_view text) {
    dispatchTextEvent(scriptObject(field), vmOf(field).name<"link">(), Flow::kBubbles, text);
}

std::optional<std::string> copyRichText(DisplayObject& field) {
    const String* text = nullptr;
    enterFor(field, [&](PlayerToplevel&) {
        // The first slot is the receiver and is not counted, so two slots go with call(1, argv),
        // and the three in pasteRichText with call(2, argv).
        Atom argv[] = {Atom::null(), scriptObject(field).atom()};
        // The copy function comes from the toplevel of the field's own script object, which need
        // not be that of the movie defining the field.
        text = PlayerToplevel::of(argv[1].object()).state<RichTextExchange>().copy->call(1, argv).string();
    });
    return text ? std::optional(text->toUTF8()) : std::nullopt;
}

bool pasteRichText(DisplayObject& field, std::string_view richText) {
    return enterFor(field, [&](PlayerToplevel& top) {
        Atom argv[] = {Atom::null(), scriptObject(field).atom(), top.toAtom(richText)};
        PlayerToplevel::of(argv[1].object()).state<RichTextExchange>().paste->call(2, argv);
    });
}

// --- Scrolling

bool watchesScrolling(const DisplayObject& field) {
    // ork2 is tested first because vmOf needs a script object, and with it a running VM.
    return field.player().ork2 && anybodyListens(vmOf(field), vmOf(field).name<"scroll">());
}

void queueScrollEvent(DisplayObject& field) {
    TextFieldObject* const object = TextFieldObject::of(field);
    // The flag takes the answer of add, and while it is true more scrolling adds nothing: three
    // scrolls before a delivery make one event.
    if (object && !object->scrollEventIsDue)
        object->scrollEventIsDue = vmOf(field).service<ScrollEvents>().due.add(object);
}

// What a listener scrolls waits for the next time.
void deliverScrollEvents(Player& player) {
    // The queue is left as it is, so the events wait until scripts can run.
    if (!player.ork2 || !player.ork2->canRunScripts()) return;
    ScrollEvents& events = player.ork2->service<ScrollEvents>();
    if (std::exchange(events.isDelivering, true)) return;
    // The count is taken once. With two fields due, if the first one's listener scrolls that field
    // again, it goes to the end, the second is served, and the loop stops with the first still
    // queued.
    for (uint32_t count = events.due.size(); count > 0; --count) {
        TextFieldObject* const object = events.due[0];
        events.due.removeAt(0);
        // Cleared before the dispatch, or a scroll made by the listener would find the flag set
        // and be lost.
        object->scrollEventIsDue = false;
        dispatchEventOfType(*object, player.ork2->name<"scroll">());
    }
    events.isDelivering = false;
}

// --- Inline images

DisplayObject* imageFromClass(DisplayObject& field, std::string_view className, std::string_view name) {
    return addImage(field, name, [&](PlayerToplevel& top) {
        Atom argv[] = {Atom::null()};
        return top.getClassByName(top.currentDomainEnv(), top.core().newString(className))
            ->construct(0, argv);
    });
}

DisplayObject* imageFromUrl(DisplayObject& field, std::string_view url, std::string_view name,
                            bool checkPolicyFile) {
    return addImage(field, name, [&](PlayerToplevel& top) {
        auto* const loader = top.make<LoaderObject>(LoaderNatives::kClass);
        // Set before load is called, so that the arrival cannot come before there is somebody to
        // take it.
        loader->onInit = imageArrived;
        top.callMethod(loader->atom(), top.vm().name<"load">(), top.make(URLRequestNatives::kClass, url),
                       top.make(LoaderContextNatives::kClass, checkPolicyFile));
        // The loader itself becomes the field's child at once. Its size reaches the field later,
        // through imageArrived.
        return loader->atom();
    });
}

DisplayObject* imageMask(DisplayObject& field) {
    return addImage(field, "", [](PlayerToplevel& top) { return top.make(ShapeNatives::kClass)->atom(); });
}

FontCharacter* registeredFont(const Movie& movie, const char* name, uint8_t style) {
    // ifMade creates no context, so a movie that has none yet simply has no registered fonts.
    const PlayerCodeContext* const context = PlayerCodeContext::ifMade(movie);
    return context ? findRegisteredFont(context->toplevel(), name, style, FontTechnique::kClassic) : nullptr;
}

}  // namespace api_calls
