#include <iterator>
#include <memory>

#include "foundation/strings/byte_text.h"
#include "player/core/player.h"
#include "player/core/rendering.h"
#include "player/core/stage_view.h"
#include "security/asker.h"
#include "vm1/builtins/geometry_objects.h"
#include "vm1/ork1_machine.h"

// Stage: how the movie lies in its window.
namespace {

// --- Scaling and alignment

constexpr const char* kScaleModes[] = {"showAll", "noBorder", "exactFit", "noScale"};  // by number

void getScaleMode(Ork1NativeCall& call) {
    call.result = call.machine().text(kScaleModes[call.player.stageView.stageMode.scale]);
}

void setScaleMode(Ork1NativeCall& call) {
    if (!call.argumentCount) return;
    const OwnedText text = call.machine().toCString(call.arguments[0]);
    uint32_t mode = std::size(kScaleModes) - 1;
    while (mode > 0 && !equalsNoCase(text.get(), kScaleModes[mode])) --mode;
    call.player.setStageMode({StageMode::Scale(mode), call.player.stageView.stageMode.alignment});
}

void getAlign(Ork1NativeCall& call) {
    char text[sizeof "LTRB"] = {};
    char* end = text;
    for (const char letter : {'L', 'T', 'R', 'B'}) {
        if (call.player.stageView.stageMode.alignment & StageMode::sideOf(letter)) *end++ = letter;
    }
    call.result = call.machine().text(text);
}

void setAlign(Ork1NativeCall& call) {
    if (!call.argumentCount) return;
    const OwnedText text = call.machine().toCString(call.arguments[0]);
    uint8_t flags = 0;
    for (const char* c = text.get(); c && *c; ++c) flags |= StageMode::sideOf(*c);
    call.player.setStageMode({call.player.stageView.stageMode.scale, flags});
}

void getWidth(Ork1NativeCall& call) {
    call.result = call.machine().integer(call.player.rendering.stageWidth);
}

void getHeight(Ork1NativeCall& call) {
    call.result = call.machine().integer(call.player.rendering.stageHeight);
}

void readOnly(Ork1NativeCall&) {}

// --- The window around it

void getShowMenu(Ork1NativeCall& call) {
    call.result = Ork1Atom::boolean(call.player.stageView.showMenu);
}

void setShowMenu(Ork1NativeCall& call) {
    if (call.argumentCount) call.player.setShowMenu(call.machine().toBoolean(call.arguments[0]));
}

void getDisplayState(Ork1NativeCall& call) {
    call.result = call.machine().text(call.player.isFullScreen() ? "fullScreen" : "normal");
}

void setDisplayState(Ork1NativeCall& call) {
    if (!call.argumentCount) return;
    const OwnedText text = call.machine().toCString(call.arguments[0]);
    const bool fullScreen = equalsNoCase(text.get(), "fullScreen");
    SecurityContext* const asker = call.asker();
    if (fullScreen && !mayCommand(call.player, asker, "fullscreen")) return;
    if (fullScreen || equalsNoCase(text.get(), "normal")) call.player.requestFullScreen(fullScreen, asker);
}

void getSourceRect(Ork1NativeCall& call) {
    const Rect& rect = call.player.stageView.fullScreenSourceRect;
    call.result = Ork1Atom::null();
    Ork1Object* object = rect.isEmpty() ? nullptr : call.machine().newPlainObject();
    if (!object) return;
    object->setNumberMemberByName("xMin", rect.xmin);
    object->setNumberMemberByName("xMax", rect.xmax);
    object->setNumberMemberByName("yMin", rect.ymin);
    object->setNumberMemberByName("yMax", rect.ymax);
    call.result = Ork1Atom::rawObject(object);
}

void setSourceRect(Ork1NativeCall& call) {
    if (!call.argumentCount || call.player.isFullScreen()) return;
    Rect rect;
    readRectangleObject(call.machine(), call.arguments[0], &rect);
    rect.normalize();
    call.player.stageView.fullScreenSourceRect = rect;
}

void getScreenHeight(Ork1NativeCall& call) {
    call.result = call.machine().integer(call.player.screenRect().height());
}

void getScreenWidth(Ork1NativeCall& call) {
    call.result = call.machine().integer(call.player.screenRect().width());
}

constexpr Ork1NativeMethod kMethods[] = {
    {1, getScaleMode},     {2, setScaleMode},    {3, getAlign},          {4, setAlign},
    {5, getWidth},         {6, readOnly},        {7, getHeight},         {8, readOnly},
    {9, getShowMenu},      {10, setShowMenu},    {11, getDisplayState},  {12, setDisplayState},
    {100, getSourceRect},  {101, setSourceRect}, {102, getScreenHeight}, {103, readOnly},
    {104, getScreenWidth}, {105, readOnly},
};

}  // namespace

const Ork1NativeClass stageClass{666, kMethods};
