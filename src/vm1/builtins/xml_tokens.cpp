#include "net/io/xml_tokenizer.h"
#include "player/core/script_run.h"
#include "security/scoped_context.h"
#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"

// A native without a name, (text, array, ignoreWhite): cuts XML into a record for each token.
namespace {

Ork1Atom recordOf(Ork1Machine& machine, const XmlToken<char>& token) {
    Ork1Object *record = machine.newPlainObject(), *attributes = machine.newPlainObject();
    if (!record || !attributes) return Ork1Atom::undefined();
    record->setNumberMemberByName("type", token.kind);
    record->setStringMemberByName("value", token.text.c_str());
    record->setMemberByName("empty", Ork1Atom::boolean(token.isEmptyTag));
    record->setMemberByName("attrs", machine.objectAtom(attributes));
    for (const auto& [name, value] : token.attributes)
        attributes->setStringMemberByName(name.c_str(), value.c_str());
    return machine.objectAtom(record);
}

void tokenize(Ork1NativeCall& call) {
    Ork1Machine& machine = call.machine();
    if (call.argumentCount != 3 || !call.arguments[1].isObject()) return;
    Ork1Object *const records = call.arguments[1].object(), *const self = call.thisObject();
    const bool ignoreWhite = machine.toBoolean(call.arguments[2]);
    const OwnedText text = machine.toCString(call.arguments[0]);
    if (!text || (self && !machine.canAccessObject(self, Access::kUse))) return;
    const CalleeRights rights(call.player, self ? self->securityContext.get() : call.asker());
    XmlTokenizer<char> tokenizer(text.get(),
                                 {machine.version(), call.player.scriptRun.useCodepage, ignoreWhite});
    XmlToken<char> token;
    XmlResult result;
    for (int32_t n = 0; (result = tokenizer.next(&token)) == XmlResult::kToken && !machine.isOutOfTime();
         ++n) {
        records->putMember(machine.indexName(n), recordOf(machine, token));
    }
    call.result = machine.integer(result == XmlResult::kEnd ? 0 : int32_t(result));
}

}  // namespace

const Ork1NativeClass xmlTokensClass{300, {}, tokenize};
