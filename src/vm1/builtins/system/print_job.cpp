#include <optional>
#include <string>
#include <utility>

#include "display/display_object.h"
#include "foundation/numbers.h"
#include "player/calls/text.h"
#include "player/core/player.h"
#include "player/core/printing.h"
#include "player/movie/timeline.h"
#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"

// PrintJob: a script prints clips, page by page.

namespace {

constexpr uint32_t kClass = 111, kFirstAccessor = 1;

bool isCurrent(Ork1NativeCall& call) {
    const Ork1Object* const object = call.openThis();
    return object && object->kind == kPrintJobObject && call.player.print && call.player.print->isOf(object);
}

// What an object does while the player's job is its own. Later, all is undefined.
template <void (*method)(Ork1NativeCall&)>
void ofJob(Ork1NativeCall& call) {
    if (isCurrent(call)) method(call);
}

void construct(Ork1NativeCall& call) {
    Ork1Object* const object = call.construct ? call.thisObject() : nullptr;
    if (!object) return;
    object->addNativeAccessors("paperHeight\0paperWidth\0pageHeight\0pageWidth\0orientation\0", kClass,
                               kFirstAccessor);
    if (print_jobs::begin(call.player, *object, false)) object->kind = kPrintJobObject;
}

// --- The paper. Before the job has started everything is 0

template <int32_t PrintSession::Paper::*side>
void paperSide(Ork1NativeCall& call) {
    const PrintSession* const session = call.player.print->session.get();
    const PrintSession::Paper* const paper = session ? &session->paper() : nullptr;
    call.result = call.machine().integer(paper ? paper->points(paper->*side) : 0);
}

void orientation(Ork1NativeCall& call) {
    const PrintSession* const session = call.player.print->session.get();
    call.result = session ? call.machine().text(session->paper().isPortrait ? "portrait" : "landscape")
                          : call.machine().integer(0);
}

void setNothing(Ork1NativeCall&) {}

// --- The job

// Those that tell whether they succeed: from version 9 on they fail when the job has ended.
template <void (*method)(Ork1NativeCall&)>
void answer(Ork1NativeCall& call) {
    constexpr int kFirstWithAnswers = 9;
    const Ork1Object* const object = call.thisObject();
    if (!object || object->kind != kPrintJobObject) return;
    if (call.player.movieVersion() >= kFirstWithAnswers) call.result = Ork1Atom::boolean(false);
    ofJob<method>(call);
}

void start(Ork1NativeCall& call) {
    const SecurityContext* const asker = call.asker();
    call.result = Ork1Atom::boolean(asker && print_jobs::start(call.player, *asker));
}

// Of an object with all four sides as numbers.
std::optional<Rect> printArea(Ork1NativeCall& call) {
    const Ork1Atom value = call.argument(1);
    if (!value.isObject()) return {};
    Rect area;
    const std::pair<const char*, int32_t*> sides[] = {
        {"xMin", &area.xmin}, {"xMax", &area.xmax}, {"yMin", &area.ymin}, {"yMax", &area.ymax}};
    for (const auto& [name, side] : sides) {
        const Ork1Property* const member = value.object()->findPropertyByCString(name);
        if (!member || !member->value.get().isNumber()) return {};
        *side = saturateToInt32(int64_t{call.machine().toInt32(member->value)} * kTwipsPerPixel);
    }
    if (area.xmax < area.xmin || area.ymax < area.ymin) return {};
    return area;
}

void addPage(Ork1NativeCall& call) {
    Ork1Machine& machine = call.machine();
    const Ork1Atom target = call.argument(0), options = call.argument(2), number = call.argument(3);
    const std::optional<Rect> area = printArea(call);
    Ork1Atom wanted = Ork1Atom::undefined();
    if (options.isObject()) machine.getMemberByName(options.object(), "printAsBitmap", &wanted);
    const bool asBitmap = machine.toBoolean(wanted);
    int32_t frame = -1;
    if (number.isNumber()) frame = std::max(machine.toInt32(number) - 1, 0);
    text_calls::updateAllFields(call.player);  // may run scripts

    DisplayObject* clip = nullptr;
    if (target.isNumber()) {
        const std::string level = "_level" + std::to_string(machine.toInt32(target));
        Timeline* const found = machine.findTarget(call.clip, level.c_str());
        clip = found ? found->displayObject.get() : nullptr;
    } else {
        clip = call.clipNamedBy(target);
    }
    if (!isCurrent(call)) return;  // a conversion has ended it
    if (!clip) print_jobs::end(call.player);
    call.result = Ork1Atom::boolean(
        clip && print_jobs::addPage(call.player, *clip, area ? &*area : nullptr, asBitmap, frame));
}

void send(Ork1NativeCall& call) {
    print_jobs::end(call.player);
}

using Paper = PrintSession::Paper;
constexpr Ork1NativeMethod kMethods[] = {
    {0, construct},         {1, ofJob<paperSide<&Paper::height>>},
    {2, setNothing},        {3, ofJob<paperSide<&Paper::width>>},
    {4, setNothing},        {5, ofJob<paperSide<&Paper::height>>},
    {6, setNothing},        {7, ofJob<paperSide<&Paper::width>>},
    {8, setNothing},        {9, ofJob<orientation>},
    {10, setNothing},       {100, answer<start>},
    {101, answer<addPage>}, {102, ofJob<send>},
};

}  // namespace

const Ork1NativeClass printJobClass{kClass, kMethods};
