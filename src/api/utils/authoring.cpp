/*
 * Refuses script calls meant for an authoring tool: they end in an illegal operation error and do
 * no work. Where arguments are checked for null, that comes first, so a null gets its own error
 * instead.
 */
#include "api/integration/abstract_class.h"
#include "api/integration/toplevel.h"
#include "api/utils/authoring.natives.h"

namespace ork2 {

namespace {

// Since it does not return, callers with a String* or ArrayObject* result need no return
// statement.
[[noreturn]] void refuse(NativeCall& call) {
    PlayerToplevel::of(call).throwIllegalOperationError(ErrorId::kAuthoringOnly);
}

}  // namespace

String* CustomActionsNatives::getActions(NativeCall& call, AbstractClass*, String* name) {
    PlayerToplevel::of(call).checkNullArgument(name, "name");
    refuse(call);
}

void CustomActionsNatives::installActions(NativeCall& call, AbstractClass*, String* name, String* data) {
    // With both arguments null the error names this one, as the first check throws.
    PlayerToplevel::of(call).checkNullArgument(name, "name");
    PlayerToplevel::of(call).checkNullArgument(data, "data");
    refuse(call);
}

void CustomActionsNatives::uninstallActions(NativeCall& call, AbstractClass*, String* name) {
    PlayerToplevel::of(call).checkNullArgument(name, "name");
    refuse(call);
}

ArrayObject* CustomActionsNatives::get_actionsList(NativeCall& call, AbstractClass*) {
    refuse(call);
}

// The argument is ignored, so a null gets the same refusal.
String* XMLUINatives::getProperty(NativeCall& call, AbstractClass*, String*) {
    refuse(call);
}

void XMLUINatives::setProperty(NativeCall& call, AbstractClass*, String*, String*) {
    refuse(call);
}

void XMLUINatives::accept(NativeCall& call, AbstractClass*) {
    refuse(call);
}

void XMLUINatives::cancel(NativeCall& call, AbstractClass*) {
    refuse(call);
}

}  // namespace ork2
