/*
 * Writes an object's members out as URL-encoded pairs and stores such pairs back as members. Once
 * the running script is aborted both loops stop, so the text or the object may hold just the pairs
 * handled so far.
 */
#include <memory>

#include "foundation/strings/byte_text.h"
#include "foundation/strings/char_buffer.h"
#include "foundation/strings/url_text.h"
#include "net/io/loaded_text.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "vm1/ork1_machine.h"

// Behind a "?" or as the body of a request: "name=value&name=value". Names with a "$" in front stay here.
void Ork1Machine::appendUrlVariables(Ork1Object* object, int32_t movieVersion, bool toUrl, CharBuffer* out) {
    if (!canAccessObject(object, Access::kUse)) return;
    // Zero means that nothing goes in front of the first pair, as in a request's body. For a URL,
    // "a" continues with '?' and "a?x=1" with '&'; after one pair it is '&' in both cases.
    char separator = toUrl ? (findChar(out->text(), '?') ? '&' : '?') : 0;
    // The names wait on the operand stack, so each pass has to pop one before it may skip it.
    for (uint32_t left = pushMemberNames(object); left && !player.scriptRun.abortScripts; --left) {
        const Ork1Atom name = operandStack.pop();
        if (!name.isNonEmptyName() || name.text()->chars()[0] == u'$') continue;
        Ork1Atom value;
        getMemberOrVariable(object, name, &value);
        OwnedText nameText(toCString(name)), valueText(toCString(value));
        if (separator) out->appendChar(separator);
        out->appendUrlEncoded(nameText.get(), movieVersion, true, player.scriptRun.useCodepage);
        out->appendChar('=');
        out->appendUrlEncoded(valueText.get(), movieVersion, true, player.scriptRun.useCodepage);
        separator = '&';
    }
}

void Ork1Machine::decodeVariables(Ork1Object* object, const char* text, int32_t movieVersion) {
    UrlDecodeOptions options;
    options.movieVersion = movieVersion;
    options.convertEscapes = movieVersion > 5 && (player.scriptRun.useCodepage || asksForCodePage(text));
    for (const auto& [name, value] : decodeUrlVariables(text, options)) {
        if (player.scriptRun.abortScripts) return;
        if (name.empty()) continue;
        // Movies up to version 5 get the decoded value unchanged.
        const std::string letters = movieVersion > 5 ? withOldLetters(value) : value;
        object->putMember(makeName(name.c_str(), movieVersion), this->text(letters.c_str(), movieVersion));
    }
}
