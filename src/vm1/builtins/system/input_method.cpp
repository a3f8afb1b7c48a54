#include "player/core/input_method.h"

#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"

// System.IME
namespace {

void getEnabled(Ork1NativeCall& call) {
    call.result = Ork1Atom::boolean(InputMethod::isEnabled());
}

void setEnabled(Ork1NativeCall& call) {
    const Ork1Atom enabled = call.argument(0);
    const bool done = enabled.type() == Ork1Atom::kBoolean && InputMethod::setEnabled(enabled.isTrue());
    call.result = Ork1Atom::boolean(done);
}

void getConversionMode(Ork1NativeCall& call) {
    call.result = call.machine().text(InputMethod::conversionMode());
}

void setConversionMode(Ork1NativeCall& call) {
    const Ork1Atom mode = call.argument(0);
    const bool done = mode.type() == Ork1Atom::kString && InputMethod::setConversionMode(mode.text()->utf8());
    call.result = Ork1Atom::boolean(done);
}

// This platform's input methods cannot be handed a text, nor told to convert it.
void refuse(Ork1NativeCall& call) {
    call.result = Ork1Atom::boolean(false);
}

constexpr Ork1NativeMethod kMethods[] = {{0, getEnabled},        {1, setEnabled}, {2, getConversionMode},
                                         {3, setConversionMode}, {4, refuse},     {5, refuse}};

}  // namespace

const Ork1NativeClass inputMethodClass{13, kMethods};
