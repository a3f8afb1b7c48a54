// The small functions of several packages.

#include "api/utils/functions.natives.h"

#include "api/integration/toplevel.h"
#include "debug/profiler/profiler_output.h"
#include "display/display_list.h"
#include "foundation/clock.h"
#include "foundation/strings/url_text.h"
#include "net/io/loaded_text.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "vm2/core/debugger.h"
#include "vm2/core/unicode_utils.h"
#include "vm2/exec/exception.h"
#include "vm2/exec/foreign_objects.h"

namespace ork2 {
namespace {

// The null check comes first, as the next line reads the string. Null and empty raise different
// errors.
void checkAlias(const PlayerToplevel& top, const String* alias) {
    top.checkNullArgument(alias, "aliasName");
    if (alias->empty()) top.throwArgumentError(ErrorId::kEmptyParameter, "aliasName");
}

// The tests run left to right and stop at the first failure, so a text that ends in "%" or "%4" is
// not read past its zero byte. The cast keeps bytes above 127 from reaching isxdigit as negative
// numbers.
bool isEscape(const char* text) {
    return text[0] == '%' && std::isxdigit(uint8_t(text[1])) && std::isxdigit(uint8_t(text[2]));
}

// Up to the first zero unit. A text of many millions takes a while, in which the script's time goes on.
void writeLine(OrkCore& core, Text line) {
    constexpr size_t kUnitsAtOnce = 1 << 16;
    // Runs when the scope is left, so an empty text still gives its line break.
    const Finally end([&] { core.console.writeChar('\n'); });
    for (line = line.substr(0, line.find(u'\0')); !line.empty();) {
        // A piece is 65536 units, or 65537 when a surrogate pair begins at its last unit, so that
        // no pair is torn between two writes. The last piece may be shorter than count, hence the
        // min below.
        const size_t count = kUnitsAtOnce + UnicodeUtils::isPairAt(line, kUnitsAtOnce - 1);
        core.console.writeText(line.substr(0, count));
        line.remove_prefix(std::min(count, line.size()));
        core.checkInterrupt();
    }
}

}  // namespace

// All values become text first: their toString may trace too.
void FunctionsNatives::trace(NativeCall& call, ScriptObject*, Rest values) {
    StringBuilder line(call.gc());
    for (size_t i = 0; i < values.size(); ++i) {
        if (i) line.append(u' ');
        line.append(call.core.string(values[i]));
    }
    writeLine(call.core, line.view());
}

int32_t FunctionsNatives::getTimer(NativeCall& call, ScriptObject*) {
    // The mask keeps the number from turning negative: after 2^31 milliseconds, about 24.9 days,
    // it starts again at 0.
    return int32_t(millisecondsSince(PlayerToplevel::of(call).creationTime) & INT32_MAX);
}

String* FunctionsNatives::getQualifiedClassName(NativeCall& call, ScriptObject*, Atom value) {
    return call.core.traitsOf(value)->getQualifiedName();
}

String* FunctionsNatives::getQualifiedSuperclassName(NativeCall& call, ScriptObject*, Atom value) {
    const Traits* type = call.core.traitsOf(value);
    // For a class object the question is about its instances, so a class and an instance of it
    // give the same answer. A type without a base gives null.
    if (type->itraits && type->isSubtypeOf(call.core.traits.classType)) type = type->itraits;
    return type->base ? type->base->getQualifiedName() : nullptr;
}

Atom FunctionsNatives::getDefinitionByName(NativeCall& call, ScriptObject*, String* name) {
    const auto* context = static_cast<const PlayerCodeContext*>(currentCodeContext(call.core));
    // The name is looked up in the domain of the code that is running. Without such code, or when
    // the lookup gives undefined, the script gets null.
    const Atom found =
        context ? context->toplevel().getDefinitionByName(*context->domainEnv, name) : Atom::null();
    return found.isUndefined() ? Atom::null() : found;
}

String* FunctionsNatives::escapeMultiByte(NativeCall& call, ScriptObject*, String* value) {
    const Player& player = PlayerVmCore::of(call.core).player;
    Unwound<CharBuffer> escaped;
    // A null value is escaped as the word null, and unescapeMultiByte treats it the same way.
    escaped->appendUrlEncoded(value ? value->toUTF8().c_str() : "null", player.movieVersion(), false,
                              player.scriptRun.useCodepage);
    return call.core.newString(escaped->text());
}

String* FunctionsNatives::unescapeMultiByte(NativeCall& call, ScriptObject*, String* value) {
    const Player& player = PlayerVmCore::of(call.core).player;
    const UrlDecodeOptions options{.movieVersion = player.movieVersion(),
                                   .convertEscapes = player.scriptRun.useCodepage};
    Unwound<std::string> text(value ? value->toUTF8() : "null");
    Unwound<CharBuffer> plain;
    for (const char* position = text->c_str(); *position;) {
        // Only a percent sign with two hex digits is decoded, and urlDecodeStep returns where to
        // go on. All else is copied byte by byte, so "100%" comes out unchanged.
        if (isEscape(position)) {
            position = urlDecodeStep(position, &*plain, options);
        } else {
            plain->appendChar(*position++);
        }
    }
    *text = withOldLetters(plain->text());
    return call.core.newString(*text);
}

void FunctionsNatives::registerClassAlias(NativeCall& call, ScriptObject*, String* aliasName,
                                          ClassClosure* classObject) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    // The class is checked before the alias, so with both null the error names classObject. It
    // also has to come before the class is asked for its toplevel below.
    top.checkNullArgument(classObject ? classObject->ivtable() : nullptr, "classObject");
    checkAlias(top, aliasName);
    // A class may be open to a guest, and the movies that share its library closed.
    PlayerToplevel& library = PlayerToplevel::of(classObject);
    // The alias goes to the toplevel of the class if that is open to the caller, else to the
    // caller's own.
    const bool isOpen = isOpenToCaller(*library.vtable);
    (isOpen ? library : PlayerToplevel::of(callersToplevel(top))).registerClassAlias(aliasName, classObject);
}

ClassClosure* FunctionsNatives::getClassByAlias(NativeCall& call, ScriptObject*, String* aliasName) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    checkAlias(top, aliasName);
    ClassClosure* found = top.findClassForAlias(aliasName);
    // The script gets an error and never null for an unknown alias.
    if (!found) top.throwReferenceError(ErrorId::kClassNotFound, aliasName);
    return found;
}

void FunctionsNatives::enterDebugger(NativeCall& call, ScriptObject*) {
    // Does nothing when no debugger is there.
    if (call.core.debugger) call.core.debugger->breakpoint();
}

void FunctionsNatives::profile(NativeCall& call, ScriptObject*, bool on) {
    if (ProfilerOutput* output = PlayerVmCore::of(call.core).player.profilerOutput)
        output->writeProfileSwitch(on);
}

void FunctionsNatives::showRedrawRegions(NativeCall& call, ScriptObject*, bool on, uint32_t color) {
    Player& player = PlayerVmCore::of(call.core).player;
    // The top byte is forced to full, whatever the script passes there: 0x00FF00 is stored as
    // 0xFF00FF00.
    player.displayList.redrawOutlineColor = 0xFF000000 | color;
    player.setDisplayListDirty(on);
}

String* FunctionsNatives::BVExecute(NativeCall& call, ScriptObject*, Rest) {
    // The throw does not come back, so no value is returned.
    PlayerToplevel::of(call).throwIllegalOperationError(ErrorId::kAuthoringOnly);
}

void FunctionsNatives::BVEndCommand(NativeCall& call, ScriptObject*, Rest) {
    PlayerToplevel::of(call).throwIllegalOperationError(ErrorId::kAuthoringOnly);
}

}  // namespace ork2
