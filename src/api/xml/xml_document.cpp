/*
 * Feeds an XML text to script one token at a time. Starting stores the text and rewinds; each
 * later call tokenizes from the saved position and passes the token to the script object through
 * its `reset` and `addAttribute` methods. A nonzero result is the status that ended the call, and
 * then the tag is untouched.
 */
#include "api/xml/xml_document.h"

#include "api/xml/xml_document.natives.h"
#include "vm2/classes/xml/xml_tokenizer.h"
#include "vm2/exec/exception.h"

namespace ork2 {

void XMLParserNatives::start(NativeCall&, XMLParserObject* self, String* text, bool ignoreWhite) {
    self->text = text;
    self->position = 0;
    self->ignoreWhite = ignoreWhite;
}

int32_t XMLParserNatives::nextToken(NativeCall& call, XMLParserObject* self, ScriptObject* tag) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    String* const text = self->text;
    if (!text) return int32_t(XMLStatus::kEnd);
    XMLTokenizer tokenizer(text->view().substr(self->position), self->ignoreWhite);
    Unwound<XMLParseToken> token;
    const XMLStatus status = tokenizer.getNext(&*token);
    // The tokenizer saw only the rest of the text, so its remainder is subtracted from the full
    // length. This precedes the status check, so the position is updated on failure too.
    self->position = text->view().size() - tokenizer.rest().size();
    if (status != XMLStatus::kToken) return int32_t(status);

    String* const value =
        token->type == XMLParseToken::kText ? decodeXml(text, token->text) : call.core.newString(token->text);
    top.callMethod(tag->atom(), top.vm().name<"reset">(), uint32_t(token->type), value, token->isEmptyTag);
    for (const auto& [name, content] : token->attributes)
        top.callMethod(tag->atom(), top.vm().name<"addAttribute">(), call.core.newString(name),
                       decodeXml(text, content));
    return 0;
}

}  // namespace ork2
