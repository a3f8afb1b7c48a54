// A button whose four states are display objects of its own. The stage follows the mouse
// (display/buttons.cpp) and asks for each new state to be shown; that state's object is then the button's
// only child.
#pragma once

#include "api/display/objects.h"
#include "display/display_list.h"

struct ButtonCharacter;

namespace ork2 {

// A container in C++ only.
class SimpleButtonObject final : public DisplayObjectContainerObject {
  public:
    SimpleButtonObject(VTable* vtable, ScriptObject* prototype);

    // Both report their errors themselves.
    void showState(ButtonState state);
    void rebuild();  // its timeline has given it another definition
    void describeMouse(MouseRules* rules) const override;

    Member<DisplayObjectObject> upState, overState, downState, hitTestState;

  private:
    friend struct SimpleButtonNatives;
    using StateField = Member<DisplayObjectObject> SimpleButtonObject::*;

    static StateField fieldOf(ButtonState state);
    void setState(StateField field, DisplayObjectObject* object);
    void buildStates(const ButtonCharacter& definition);
    DisplayObjectObject* makePart(PlacementRecord& record);
};

}  // namespace ork2
