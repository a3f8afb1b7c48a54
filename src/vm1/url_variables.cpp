#include <cstring>
#include <memory>

#include "foundation/strings/byte_text.h"
#include "foundation/strings/char_buffer.h"
#include "foundation/strings/url_text.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "vm1/ork1_machine.h"

// Behind a "?" or as the body of a request: "name=value&name=value". Names with a "$" in front stay here.
void Ork1Machine::appendUrlVariables(Ork1Object* object, int32_t movieVersion, bool toUrl, CharBuffer* out) {
    if (!canAccessObject(object, Access::kUse)) return;
    char separator = toUrl ? (findChar(out->text(), '?') ? '&' : '?') : 0;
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

namespace {

// A text may say of itself that it is in the system's code page.
bool asksForCodePage(const char* text) {
    for (; *text; ++text) {
        const char* rest = matchPrefixNoCase(text, "useCodepage");
        if (rest && *rest && matchPrefixNoCase(rest + 1, "true")) return true;
    }
    return false;
}

// Up to one of the characters `ends`.
CharBuffer decodePart(const char*& at, const char* ends, const UrlDecodeOptions& options) {
    CharBuffer part;
    while (!std::strchr(ends, *at)) at = urlDecodeStep(at, &part, options);
    return part;
}

}  // namespace

void Ork1Machine::decodeVariables(Ork1Object* object, const char* text, int32_t movieVersion) {
    UrlDecodeOptions options;
    options.movieVersion = movieVersion;
    options.convertEscapes = movieVersion > 5 && (player.scriptRun.useCodepage || asksForCodePage(text));
    for (const char* at = text; *at && !player.scriptRun.abortScripts; at += *at == '&') {
        const CharBuffer name = decodePart(at, "&=", options);
        at += *at == '=';
        const CharBuffer value = decodePart(at, "&", options);
        if (name.isEmpty()) continue;
        object->putMember(makeName(name.text(), movieVersion), this->text(value.text(), movieVersion));
    }
}
