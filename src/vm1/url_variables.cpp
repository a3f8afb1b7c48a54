#include <memory>

#include "foundation/byte_text.h"
#include "foundation/char_buffer.h"
#include "player/core/player.h"
#include "vm1/ork1_machine.h"

// Behind a "?" or as the body of a request: "name=value&name=value". Names with a "$" in front stay here.
void Ork1Machine::appendUrlVariables(Ork1Object* object, int32_t movieVersion, bool toUrl, CharBuffer* out) {
    char separator = toUrl ? (findChar(out->text(), '?') ? '&' : '?') : 0;
    for (uint32_t left = pushMemberNames(object); left && !player.abortScripts; --left) {
        const Ork1Atom name = operandStack.pop();
        if (name.text()->chars()[0] == u'$') continue;
        Ork1Atom value;
        getMemberOrVariable(object, name, &value);
        std::unique_ptr<char[]> nameText(toCString(name)), valueText(toCString(value));
        if (separator) out->appendChar(separator);
        out->appendUrlEncoded(nameText.get(), movieVersion, true, player.useCodepage);
        out->appendChar('=');
        out->appendUrlEncoded(valueText.get(), movieVersion, true, player.useCodepage);
        separator = '&';
    }
}
